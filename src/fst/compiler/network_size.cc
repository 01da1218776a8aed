/*
 * Bounds the size of a network without building it. A depth-first walk of the grammar, continued
 * from the entry states, expands the pronunciation tree of each state that it discovers, with a
 * stack of open nodes in place of recursion. VisitPronunciationArcs reports the arcs of one node
 * through the On... callbacks, which count them and push inner nodes for later. MeasureNetwork
 * then adds the tree states to the grammar's own ids.
 */
#include "fst/compiler/network_size.h"

#include <algorithm>
#include <vector>

#include "fst/compiler/pronunciation_tree.h"
#include "fst/depth_first.h"

namespace tessal::fst {
namespace {

class SizeWalk final : public FSTDfsContext {
 public:
  SizeWalk(const GrammarSource& source, bool tagArcs)
      : FSTDfsContext(*source.grammar), source_(source), tagArcs_(tagArcs) {}

  std::uint64_t nbrTreeStates() const noexcept { return nbrTreeStates_; }
  std::uint32_t maxBranchFactor() const noexcept { return maxBranchFactor_; }

  // For VisitPronunciationArcs.
  void OnEpsilon(const PronunciationEntry&, Weight) { nbrArcs_++; }
  void OnEnd(const PronunciationEntry&, std::uint16_t, Weight) { nbrArcs_++; }
  void OnTail(const PronunciationEntry& entry, std::uint16_t, Weight) {
    nbrArcs_++;
    // An entry of 5 symbols met at level 2 still needs 5 - 2 - 1 = 2 states for the rest of its
    // chain.
    nbrTreeStates_ += entry.nbrSymbols - level_ - 1;
  }
  void OnNode(const PronunciationNode& node, std::uint16_t, Weight) {
    nbrArcs_++;
    nbrTreeStates_++;
    open_.push_back(node);
  }

 private:
  void DiscoverState(const FSTState& state) override {
    const Ref<GrammarRecord> record = BuildGrammarRecord(source_, state.id());
    const std::uint32_t selfArcs = tagArcs_ && state.IsTagged() ? 1 : 0;
    open_.push_back({0, static_cast<std::uint32_t>(record->entries.size()), 0, 0});
    // Only the root gets the self arc; the count starts from 0 for each further node.
    for (nbrArcs_ = selfArcs; !open_.empty(); nbrArcs_ = 0) {
      const PronunciationNode node = open_.back();
      open_.pop_back();
      level_ = node.level;
      VisitPronunciationArcs(*record, node, *this);
      maxBranchFactor_ = std::max(maxBranchFactor_, nbrArcs_);
    }
  }

  const GrammarSource& source_;
  bool tagArcs_;
  std::vector<PronunciationNode> open_;
  std::uint32_t level_ = 0;
  std::uint32_t nbrArcs_ = 0;
  std::uint64_t nbrTreeStates_ = 0;
  std::uint32_t maxBranchFactor_ = 0;
};

}  // namespace

NetworkSize MeasureNetwork(const GrammarSource& source, std::span<const StateId> entryStates,
                           bool tagArcs) {
  SizeWalk walk(source, tagArcs);
  walk.Dfs();
  for (const StateId state : entryStates) walk.Dfs(state);

  // Registered states have ids also when the grammar doesn't have them.
  const StateId free = FirstFreeStateId(*source.grammar);
  const auto unknown = static_cast<std::uint64_t>(
      std::ranges::count_if(entryStates, [free](StateId state) { return state >= free; }));
  // Computed in 64 bits, as the sum may exceed a StateId; with free at 0 the maximum keeps the
  // subtraction from wrapping.
  const std::uint64_t bound = std::max<StateId>(free, 1) - 1 + unknown + walk.nbrTreeStates();
  return {static_cast<std::uint32_t>(std::min<std::uint64_t>(bound, kNoState - 1)),
          walk.maxBranchFactor()};
}

}  // namespace tessal::fst
