// Where the time of an utterance goes, block by block.
//
// Every block of an audio chain, every recogniser and every result consumer has a node of its own,
// and times its work on it. Blocks link the nodes of those to whom they hand data, so that the
// nodes form the picture of the chain. A time logger gives its clock to the first node of a chain,
// from where it travels along the links, and writes the report from there when the utterance ends.
//
// A node never owns a linked one: whoever links a node removes it before that node goes.
#pragma once

#include <boost/json/fwd.hpp>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace tessal {

class ProcessingNode {
 public:
  struct Clock {
    std::uint32_t (*now)(void* user) = nullptr;  // the current tick; may wrap around
    void* user = nullptr;
    std::uint32_t ticksPerSecond = 1000;
  };
  enum class Link : std::uint8_t {
    Contains,         // a block that belongs to the owner
    Consumers,        // a block to which the owner hands its output
    ResultConsumers,  // who takes the owner's results
  };

  // `owner` only tells nodes apart in the report.
  ProcessingNode(std::string_view name, const void* owner);
  ProcessingNode(const ProcessingNode&) = delete;
  ProcessingNode& operator=(const ProcessingNode&) = delete;

  // Without a clock these do nothing, nor does a start while the timer runs or a stop while it
  // doesn't.
  void StartTimer() noexcept;
  void StopTimer() noexcept;

  // The sum of the timed intervals since the last reset; 0 while the timer runs.
  std::uint32_t GetElapsedMs() const noexcept;
  // What the clock says; 0 without one.
  std::uint32_t GetNowMs() const noexcept;

  // Forgets times and values, here and in all linked nodes.
  void Reset() noexcept;
  // Gives a clock to this node and all linked ones; one without a function takes theirs away.
  void AttachClock(const Clock& clock) noexcept;

  // Null nodes are ignored. A node that is linked while this one has a clock gets it too.
  void AddLink(ProcessingNode* node, Link link);
  void RemoveLink(const ProcessingNode* node, Link link) noexcept;

  // Values of the utterance, such as "utteranceTimeMs", which appear in the report.
  void SetValue(std::string_view name, std::uint32_t value);
  std::optional<std::uint32_t> GetValue(std::string_view name) const noexcept;

  // This node and all that hang on it, as a tree.
  boost::json::object ToJSON() const;

 private:
  enum class TimerState : std::uint8_t { NoClock, Idle, Timing };

  std::string name_;
  std::string id_;
  Clock clock_;
  TimerState state_ = TimerState::NoClock;
  std::uint32_t startTick_ = 0;
  std::uint32_t ticks_ = 0;
  std::vector<ProcessingNode*> links_[3];
  std::vector<std::pair<std::string, std::uint32_t>> values_;
};

// Times a scope.
class NodeTimer {
 public:
  explicit NodeTimer(ProcessingNode& node) noexcept : node_(node) { node_.StartTimer(); }
  NodeTimer(const NodeTimer&) = delete;
  NodeTimer& operator=(const NodeTimer&) = delete;
  ~NodeTimer() { node_.StopTimer(); }

 private:
  ProcessingNode& node_;
};

}  // namespace tessal
