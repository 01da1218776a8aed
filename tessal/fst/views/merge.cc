/*
 * Shows several FSTs as one whose start has an epsilon arc to each part that isn't empty. States
 * of the first part keep their ids, while MemberStates numbers the start and the states of the
 * others. FetchState finds the part behind an id, fetches there, and rewrites labels and targets.
 */
#include "tessal/fst/views/merge.h"

#include <algorithm>
#include <utility>

#include "tessal/fst/stored.h"

namespace tessal::fst {

// REQUIRES: at least one part. The first is the host of states_, which refers to it.
FSTMerge::FSTMerge(std::vector<Part> parts)
    : FST(FSTKIND_OPERATOR, parts.front().fst->statePool()),
      parts_(std::move(parts)),
      states_(*parts_.front().fst) {
  SetKindVersion(parts_.front().fst->kindVersion());
}

StateId FSTMerge::GetInitialStateId() {
  if (parts_.size() == 1) return parts_.front().fst->GetInitialStateId();
  const bool hasStates = std::any_of(parts_.begin(), parts_.end(), [](const Part& part) {
    return part.fst->GetInitialStateId() != kNoState;
  });
  // The start has no state in any part, so the pair {0, kNoState} stands for it.
  return hasStates ? states_.IdOf({0, kNoState}) : kNoState;
}

FSTState FSTMerge::FetchStart(StateId id, FSTQuery query) {
  FSTStateDraft draft(*statePool(), id, parts_.size());
  for (std::uint32_t i = 0; i < parts_.size(); ++i) {
    const StateId initial = parts_[i].fst->GetInitialStateId();
    if (initial == kNoState) continue;
    const StateId target = i == 0 ? initial : states_.IdOf({i, initial});
    draft.AddArc({target, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
  }
  return std::move(draft).Finish(query);
}

FSTState FSTMerge::FetchFirst(StateId id, FSTQuery query) {
  const Part& part = parts_.front();
  FSTState state = part.fst->FetchState(id, query);
  if (!state || part.labels.ChangesNothing()) return state;
  FSTStateDraft draft(std::move(state));
  part.labels.Apply(draft);
  return std::move(draft).Finish(query);
}

FSTState FSTMerge::FetchState(StateId id, FSTQuery query) {
  const MemberStates::State* found = states_.Find(id);
  if (found == nullptr) return FetchFirst(id, query);
  // A copy, because Renumber gets new ids from IdOf, after which the pointer is no longer good.
  const MemberStates::State member = *found;
  if (member.id == kNoState) return FetchStart(id, query);
  const Part& part = parts_[member.member];
  // Neither labels nor ids decide what the query asks for.
  FSTState state = part.fst->FetchState(member.id, query);
  if (!state) return {};
  FSTStateDraft draft(std::move(state));
  draft.SetId(id);
  part.labels.Apply(draft);
  states_.Renumber(draft, member.member);
  return std::move(draft).Finish(query);
}

StateId FSTMerge::GetMaxStateId() {
  const StateId maxId = parts_.front().fst->GetMaxStateId();
  if (parts_.size() == 1) return maxId;
  StateId nbrStates = 1;  // the start
  for (std::size_t i = 1; i < parts_.size(); ++i) {
    // Counts ids from 0 to the part's largest. With largest ids 9 and 4, the start and five states
    // follow the host's, which gives 15.
    nbrStates = MemberStates::AddMember(nbrStates, parts_[i].fst->GetMaxStateId());
  }
  return MemberStates::AddStates(maxId, nbrStates);
}

std::uint32_t FSTMerge::GetMaxBranchFactor() {
  // The start may have one arc for each part.
  auto result = static_cast<std::uint32_t>(parts_.size());
  for (const Part& part : parts_) result = std::max(result, part.fst->GetMaxBranchFactor());
  return result;
}

void FSTMerge::Reset() {
  // Ids given out for the start and for other parts' states mean nothing after this.
  states_.Clear();
  for (const Part& part : parts_) part.fst->Reset();
}

std::uint32_t FSTMerge::GetMaxNbrComponentFsts() {
  return static_cast<std::uint32_t>(parts_.size());
}

FST* FSTMerge::BorrowComponentFst(std::uint32_t index) {
  return index < parts_.size() ? parts_[index].fst.get() : nullptr;
}

void FSTMerge::SetStatePool(Ref<FSTStatePool> pool) {
  // The first part shares its pool with the merge, as in the constructor; the others keep theirs.
  parts_.front().fst->SetStatePool(pool);
  FST::SetStatePool(std::move(pool));
}

FSTMemoryInfo FSTMerge::GetMemoryInfo() {
  FSTMemoryInfo info{states_.MemoryInUse(), 0};
  for (const Part& part : parts_) {
    const FSTMemoryInfo used = part.fst->GetMemoryInfo();
    // Whatever the parts use counts as shared; only the ids and the label tables are the merge's
    // own.
    info =
        info + FSTMemoryInfo{part.labels.units.capacity() * sizeof(Label), used.own + used.shared};
  }
  return info;
}

}  // namespace tessal::fst
