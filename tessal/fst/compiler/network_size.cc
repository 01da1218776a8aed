/*
 * Works out upper bounds for the network of a grammar by counting instead of building.
 * MeasureNetwork walks depth-first from the initial state, then from the entry states. For a state
 * that is found, DiscoverState goes through its pronunciation tree, and the callbacks add up arcs
 * and tree states. The counters run on from walk to walk.
 */
#include "tessal/fst/compiler/network_size.h"

#include <algorithm>
#include <boost/unordered/unordered_flat_set.hpp>
#include <vector>

#include "tessal/fst/compiler/pronunciation_tree.h"
#include "tessal/fst/depth_first.h"

namespace tessal::fst {
namespace {

class SizeWalk final : public FSTDfsContext {
 public:
  SizeWalk(const GrammarSource& source, bool tagArcs)
      : FSTDfsContext(*source.grammar), source_(source), tagArcs_(tagArcs) {}

  // Goes on from a state that has an id whether the grammar has it or not.
  void WalkFrom(StateId state) {
    // Must come before NoteTarget, which would otherwise take a state that is about to be found
    // for a missing one and count it twice.
    Dfs(state);
    NoteTarget(state);
  }

  std::uint64_t nbrGrammarStates() const noexcept { return nbrFound_ + missing_.size(); }
  std::uint64_t nbrTreeStates() const noexcept { return nbrTreeStates_; }
  std::uint32_t maxBranchFactor() const noexcept { return maxBranchFactor_; }

  // For VisitPronunciationArcs.
  void OnEpsilon(const PronunciationEntry&, Weight) { nbrArcs_++; }
  void OnEnd(const PronunciationEntry&, std::uint16_t, Weight) { nbrArcs_++; }
  void OnTail(const PronunciationEntry& entry, std::uint16_t, Weight) {
    nbrArcs_++;
    // A tail needs a state between two symbols: an entry of 5 symbols that leaves a node at level
    // 1 has 4 symbols to go, which makes 5 - 1 - 1 = 3 states.
    nbrTreeStates_ += entry.nbrSymbols - level_ - 1;
  }
  void OnNode(const PronunciationNode& node, std::uint16_t, Weight) {
    nbrArcs_++;
    nbrTreeStates_++;
    open_.push_back(node);
  }

 private:
  void NoteTarget(StateId state) {
    if (!IsReached(state)) missing_.insert(state);
  }
  void ExploreNonTreeArc(StateId, const FSTArc& arc) override { NoteTarget(arc.target); }
  void DiscoverState(const FSTState& state) override {
    nbrFound_++;
    const Ref<GrammarRecord> record = BuildGrammarRecord(source_, state.id());
    const std::uint32_t selfArcs = tagArcs_ && state.IsTagged() ? 1 : 0;
    open_.push_back({0, static_cast<std::uint32_t>(record->entries.size()), 0, 0});
    // The self arc counts at the root alone, since nbrArcs_ starts again from 0 for the nodes
    // below it.
    for (nbrArcs_ = selfArcs; !open_.empty(); nbrArcs_ = 0) {
      const PronunciationNode node = open_.back();
      // Popped before the visit, because OnNode pushes the children onto the same stack.
      open_.pop_back();
      // OnTail isn't told the node, so it finds the level here.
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
  std::uint64_t nbrFound_ = 0;
  boost::unordered_flat_set<StateId> missing_;  // named by arcs, but not there
  std::uint64_t nbrTreeStates_ = 0;
  std::uint32_t maxBranchFactor_ = 0;
};

}  // namespace

NetworkSize MeasureNetwork(const GrammarSource& source, std::span<const StateId> entryStates,
                           bool tagArcs) {
  SizeWalk walk(source, tagArcs);
  walk.WalkFrom(source.grammar->GetInitialStateId());
  for (const StateId state : entryStates) walk.WalkFrom(state);

  const std::uint64_t nbrGrammarStates =
      std::max<std::uint64_t>(FirstFreeStateId(*source.grammar), walk.nbrGrammarStates());
  // Ids start at 0, so 10 grammar states and 4 tree states give 13 as the highest. The initial
  // state was either found or noted as missing, so the count is at least 1 and the subtraction
  // can't wrap.
  const std::uint64_t bound = nbrGrammarStates - 1 + walk.nbrTreeStates();
  // Stays below kNoState, so that the bound is itself a possible id.
  return {static_cast<std::uint32_t>(std::min<std::uint64_t>(bound, kNoState - 1)),
          walk.maxBranchFactor()};
}

}  // namespace tessal::fst
