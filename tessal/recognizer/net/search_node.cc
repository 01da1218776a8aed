#include "tessal/recognizer/net/search_node.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/first_failure.h"

namespace tessal {

SearchNode::SearchNode(Type type, IStepObserver::Pass pass, NodeReports& reports,
                       IStepObserver* observer)
    : type_(type), pass_(pass), reports_(reports), observer_(observer) {
  constexpr std::size_t kMostCommands = 16;  // that usually come between two steps
  commands_.reserve(kMostCommands);
  handled_.reserve(kMostCommands);
}

void SearchNode::Start() {
  isStarted_ = true;
  isFinished_ = false;
  isEndWanted_ = false;
  isFinishDone_ = false;
  position_ = 0;
}

void SearchNode::Step() {
  if (observer_ != nullptr) observer_->NodeStepBegin(index_, pass_);
  if (!isStarted_) Start();
  handled_.clear();
  std::swap(handled_, commands_);
  for (const NodeCommand& command : handled_) Handle(command);
  if (!isFinished_ && !isFinishDone_) Process();
  if (isEndWanted_ && !isFinishDone_) Finish();
  if (IsReadyToReport()) Report();
  if (isFinished_) {
    isStarted_ = false;
    priority_ = 1;
    commands_.clear();  // what came meanwhile isn't for the next utterance
  }
  if (observer_ != nullptr) observer_->NodeStepEnd(index_, pass_);
}

void SearchNodeList::Remove(const SearchNode& node) noexcept {
  const auto found = std::ranges::find(nodes_, &node, &Ref<SearchNode>::get);
  if (found != nodes_.end()) nodes_.erase(found);
}

void SearchNodeList::Step(std::uint32_t least) {
  std::uint32_t highest = 0;
  for (const Ref<SearchNode>& node : nodes_) highest = std::max(highest, node->priority());
  if (highest < least) return;
  finished_.clear();
  // Also when one fails: a finished node that stayed would begin anew.
  struct RemoveAtEnd {
    SearchNodeList& list;
    ~RemoveAtEnd() {
      for (const SearchNode* const node : list.finished_) list.Remove(*node);
    }
  } const removeAtEnd{*this};
  for (const Ref<SearchNode>& node : nodes_) {
    if (node->priority() != highest) continue;
    node->Step();
    if (node->IsFinished()) finished_.push_back(node.get());
  }
}

void SearchNodeList::FinishAll() {
  const std::vector<Ref<SearchNode>> nodes = std::exchange(nodes_, {});
  FirstFailure failure;
  for (const Ref<SearchNode>& node : nodes) failure.Try([&] { node->Step(); });
  failure.Throw();
}

}  // namespace tessal
