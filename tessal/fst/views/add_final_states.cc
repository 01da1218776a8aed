/*
 * Changes states on their way out of the source. The designated state, if there are extra arcs,
 * gets them appended; the listed ones get the final flag, and the rest pass through untouched.
 * Changed states have their flags computed anew from the fetched result, so that flags and
 * FetchState agree.
 */
#include "tessal/fst/views/add_final_states.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/stored.h"

namespace tessal::fst {

FSTAddFinalStates::FSTAddFinalStates(Ref<FST> source, const std::vector<StateId>& finalStates,
                                     StateId epsilonState, std::vector<FSTArc> extraArcs)
    : FSTUnaryOperator(FSTKIND_OPERATOR, std::move(source)),
      epsilonState_(epsilonState),
      extraArcs_(std::move(extraArcs)) {
  for (const StateId state : finalStates) finalStates_.FindOrAdd(state);
}

FSTState FSTAddFinalStates::FetchState(StateId id, FSTQuery query) {
  if (HasExtraArcs(id)) {
    // The query waits until the arcs are added: a source state without epsilon arcs would fail
    // kQueryHasEpsilonArcs although it has some afterwards.
    FSTState state = source().FetchState(id, kQueryAny);
    if (!state) return {};
    FSTStateDraft draft(std::move(state), extraArcs_.size());
    draft.AddArcs(extraArcs_);
    return std::move(draft).Finish(query);
  }
  if (!BecomesFinal(id)) return source().FetchState(id, query);
  FSTState state = source().FetchState(id, kQueryAny);
  if (!state) return {};
  // Many FSTs say so of all states that aren't final.
  if (!state.IsFinal() && state.finalWeight() == kWeightBlocked) state.SetFinalWeight(0);
  state.SetFlags(state.flags() | FSTFlagStateIsFinal);
  return CheckQuery(state.flags(), query) ? state : FSTState();
}

std::uint32_t FSTAddFinalStates::GetStateFlags(StateId id) {
  if (HasExtraArcs(id) || BecomesFinal(id)) return FST::GetStateFlags(id);
  return source().GetStateFlags(id);
}

std::uint32_t FSTAddFinalStates::GetMaxBranchFactor() {
  // Only the designated state gains arcs. With one of its own and one extra it has 2, which may
  // exceed the source's maximum.
  const FSTState widened = FetchState(epsilonState_, kQueryAny);
  const std::size_t nbrArcs = widened ? widened.Arcs().size() : 0;
  return std::max(source().GetMaxBranchFactor(), static_cast<std::uint32_t>(nbrArcs));
}

FSTMemoryInfo FSTAddFinalStates::GetMemoryInfo() {
  const std::size_t own = finalStates_.MemoryInUse() + extraArcs_.capacity() * sizeof(FSTArc);
  return source().GetMemoryInfo() + FSTMemoryInfo{own, 0};
}

}  // namespace tessal::fst
