#include "tessal/fst/views/patched.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/stored.h"
#include "tessal/fst/stored_reader.h"

namespace tessal::fst {

FSTPatched::FSTPatched(Ref<FST> base, Ref<FST> patch, StateId firstId, std::vector<Replacement> map)
    : FSTUnaryOperator(FSTKIND_OPERATOR, std::move(base)),
      patch_(std::move(patch)),
      firstId_(firstId),
      map_(std::move(map)) {
  const auto isDisordered = [](const Replacement& a, const Replacement& b) {
    return a.state >= b.state;
  };
  CheckFSTBuffer(std::adjacent_find(map_.begin(), map_.end(), isDisordered) == map_.end());
  CheckFSTBuffer(map_.empty() || map_.back().state < firstId_);
}

bool FSTPatched::HasDeltaArcs(const FSTState& state) noexcept {
  const auto arcs = state.EpsilonArcs();
  return std::find(arcs.begin(), arcs.end(), kDeltaArc) != arcs.end();
}

FSTState FSTPatched::MergeStates(const FSTState& state, const FSTState& delta) {
  FSTStateDraft draft(FSTState(state), delta.Arcs().size());
  for (const FSTArc& arc : delta.Arcs()) {
    if (arc != kDeltaArc) draft.AddArc(arc);
  }
  draft.SetFlags(state.flags() | delta.flags());
  if (delta.IsFinal()) draft.SetFinalWeight(delta.finalWeight());
  return std::move(draft).Finish();
}

StateId FSTPatched::FindInPatch(StateId id) const noexcept {
  if (id >= firstId_) return id - firstId_;
  const auto found =
      std::lower_bound(map_.begin(), map_.end(), id,
                       [](const Replacement& entry, StateId state) { return entry.state < state; });
  return found != map_.end() && found->state == id ? found->replaced : kNoState;
}

FSTState FSTPatched::FetchState(StateId id, FSTQuery query) {
  const StateId inPatch = FindInPatch(id);
  if (inPatch == kNoState) return id < firstId_ ? source().FetchState(id, query) : FSTState();
  FSTState state = patch_->FetchState(inPatch, kQueryAny);
  if (!state) return {};
  if (HasDeltaArcs(state)) {
    const FSTState old = id < firstId_ ? source().FetchState(id, kQueryAny) : FSTState();
    // Without a state to be added to, the delta is all there is.
    state = MergeStates(old ? old : FSTStateDraft(*statePool(), id).Finish(), state);
  }
  state.SetId(id);
  return CheckQuery(state.flags(), query) ? state : FSTState();
}

std::uint32_t FSTPatched::GetStateFlags(StateId id) {
  const bool isInBase = id < firstId_ && FindInPatch(id) == kNoState;
  return isInBase ? source().GetStateFlags(id) : FST::GetStateFlags(id);
}

Weight FSTPatched::GetFinalStateWeight(StateId id) {
  const bool isInBase = id < firstId_ && FindInPatch(id) == kNoState;
  return isInBase ? source().GetFinalStateWeight(id) : FST::GetFinalStateWeight(id);
}

StateId FSTPatched::GetMaxStateId() {
  const StateId last = patch_->GetMaxStateId();
  return last < kNoState - firstId_ ? firstId_ + last : kNoState;
}

std::uint32_t FSTPatched::GetMaxBranchFactor() {
  return source().GetMaxBranchFactor() + patch_->GetMaxBranchFactor();
}

void FSTPatched::Reset() {
  source().Reset();
  patch_->Reset();
}

FST* FSTPatched::BorrowComponentFst(std::uint32_t index) {
  return index == 1 ? patch_.get() : FSTUnaryOperator::BorrowComponentFst(index);
}

FSTMemoryInfo FSTPatched::GetMemoryInfo() {
  const FSTMemoryInfo own{map_.capacity() * sizeof(Replacement), 0};
  return source().GetMemoryInfo() + patch_->GetMemoryInfo() + own;
}

}  // namespace tessal::fst
