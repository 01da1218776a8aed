// The nodes of a recogniser's search network. Each does one job during an utterance, step by step:
// it searches a grammar, prepares a second search, or learns the speaker's voice. Nodes know
// neither each other nor the recogniser: they get commands and leave reports.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/recognizer/net/node_events.h"

namespace tessal {

// Hears when nodes work, for timing.
class IStepObserver {
 public:
  virtual ~IStepObserver() = default;
  enum class Pass : std::uint8_t { None, First, Second, Adaptation };
  virtual void NodeStepBegin(std::uint32_t index, Pass pass) = 0;
  virtual void NodeStepEnd(std::uint32_t index, Pass pass) = 0;
};

class SearchNode : public RefCounted {
 public:
  enum class Type : std::uint8_t { Other, Forward, Backward, Result, SecondPass, Adapt, Plugin };

  // Both must outlive the node. `observer` may be null.
  SearchNode(Type type, IStepObserver::Pass pass, NodeReports& reports, IStepObserver* observer);

  // Does a step; the first one starts the node, and a finished node starts anew with its next.
  void Step();
  void Post(const NodeCommand& command) { commands_.push_back(command); }

  Type type() const noexcept { return type_; }
  bool IsFinished() const noexcept { return isFinished_; }
  bool IsStarted() const noexcept { return isStarted_; }

  // Only the nodes with the highest priority are stepped.
  std::uint32_t priority() const noexcept { return priority_; }
  void SetPriority(std::uint32_t priority) noexcept { priority_ = priority; }
  // The place of its grammar in the recogniser.
  std::uint32_t index() const noexcept { return index_; }
  void SetIndex(std::uint32_t index) noexcept { index_ = index; }
  // Where trailing silence began; kOpenEnd: nowhere yet.
  std::uint32_t silenceStart() const noexcept { return silenceStart_; }
  void SetSilenceStart(std::uint32_t frame) noexcept { silenceStart_ = frame; }

 protected:
  virtual void Start();
  virtual void Handle(const NodeCommand& command) = 0;
  virtual void Process() = 0;
  virtual void Finish() { isFinishDone_ = true; }
  virtual bool IsReadyToReport() { return isEndWanted_ && !isFinished_; }
  virtual void Report() = 0;

  template <class What>
  void Send(What what) {
    reports_.push_back({std::move(what), position_, Ref<SearchNode>(this)});
  }

  std::uint32_t position_ = 0;  // the frame that comes next
  std::uint32_t silenceStart_ = kOpenEnd;
  bool isFinished_ = false;
  bool isEndWanted_ = false;
  bool isFinishDone_ = false;

 private:
  Type type_;
  IStepObserver::Pass pass_;
  NodeReports& reports_;
  IStepObserver* observer_;
  // Both keep their memory: when there is no more, the search must still hear that it is over.
  std::vector<NodeCommand> commands_;
  std::vector<NodeCommand> handled_;  // those of this step
  std::uint32_t priority_ = 1;
  std::uint32_t index_ = 0;
  bool isStarted_ = false;
};

// Of a second search that goes before all first ones.
inline constexpr std::uint32_t kSecondPassPriority = 2;

// The nodes that take part in the utterance.
class SearchNodeList {
 public:
  void Add(Ref<SearchNode> node) { nodes_.push_back(std::move(node)); }
  void Remove(const SearchNode& node) noexcept;
  bool empty() const noexcept { return nodes_.empty(); }
  // Steps the nodes of the highest priority, unless that is below `least`, and lets go of the
  // finished ones.
  void Step(std::uint32_t least = 0);
  // A last step for all of them; then the list is empty. The first failure comes at the end.
  void FinishAll();
  void Broadcast(const NodeCommand& command) {
    for (const Ref<SearchNode>& node : nodes_) node->Post(command);
  }

 private:
  std::vector<Ref<SearchNode>> nodes_;
  std::vector<const SearchNode*> finished_;
};

}  // namespace tessal
