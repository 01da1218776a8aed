#include "tessal/fst/views/partial.h"

#include <algorithm>
#include <memory>
#include <tuple>
#include <utility>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/stored.h"

namespace tessal::fst {

FSTPartial::FSTPartial(Ref<FST> source) : FSTUnaryOperator(FSTKIND_OPERATOR, std::move(source)) {}

void FSTPartial::ModifyState(StateId state, std::uint32_t cleared, std::uint32_t set,
                             bool isClosed) {
  Record& record = records_[records_.FindOrAdd(state).first];
  record.cleared = cleared;
  record.set = set;
  record.isClosed = isClosed;
}

const FSTPartial::Record* FSTPartial::FindRecord(StateId id) const noexcept {
  const std::uint32_t index = records_.Find(id);
  return index != records_.kNone ? &records_[index] : nullptr;
}

const FSTPartial::Record* FSTPartial::RecordOf(StateId id) {
  static const Record kBlocked = [] {
    Record record(kNoState);
    record.cleared = FSTFlagStateIsFinal;
    record.isClosed = true;
    return record;
  }();
  return blocksStart_ && id == source().GetInitialStateId() ? &kBlocked : FindRecord(id);
}

bool FSTPartial::CheckFlagsOfModifiedState(StateId state, std::uint32_t cleared, std::uint32_t set,
                                           bool isClosed, bool isInitial) const {
  if (isInitial && initialStates_.Find(state) == initialStates_.kNone) return false;
  const Record* record = FindRecord(state);
  if (record == nullptr) return isInitial && cleared == 0 && set == 0 && !isClosed;
  return (record->cleared & cleared) == cleared && (record->set & set) == set &&
         (record->isClosed || !isClosed);
}

void FSTPartial::AddInitialStates(std::span<const StateId> states) {
  initialStates_.Reserve(initialStates_.size() + static_cast<std::uint32_t>(states.size()));
  for (const StateId state : states) initialStates_.FindOrAdd(state);
  virtualStart_ = kNoState;
}

std::function<void()> FSTPartial::MakeUndo() {
  const auto kept =
      std::make_shared<std::tuple<decltype(records_), StateIdSet, bool, bool, StateId>>(
          records_, initialStates_, keepsInitialState_, blocksStart_, virtualStart_);
  return [this, kept] {
    std::tie(records_, initialStates_, keepsInitialState_, blocksStart_, virtualStart_) =
        std::move(*kept);
  };
}

template <class Visit>
void FSTPartial::ForEachInitialState(const Visit& visit) {
  StateId own = source().GetInitialStateId();
  if (!keepsInitialState_ && !initialStates_.empty()) own = kNoState;
  if (own != kNoState) visit(own);
  for (const StateId state : initialStates_) {
    if (state != own) visit(state);
  }
}

std::uint32_t FSTPartial::NbrInitialStates() {
  std::uint32_t count = 0;
  ForEachInitialState([&count](StateId) { ++count; });
  return count;
}

StateId FSTPartial::VirtualStart() {
  if (virtualStart_ == kNoState) {
    virtualStart_ = FirstFreeStateId(source(), {initialStates_.begin(), initialStates_.end()});
  }
  return virtualStart_;
}

StateId FSTPartial::GetInitialStateId() {
  if (NbrInitialStates() > 1) return VirtualStart();
  StateId initial = kNoState;
  ForEachInitialState([&initial](StateId state) { initial = state; });
  return initial;
}

FSTState FSTPartial::FetchState(StateId id, FSTQuery query) {
  if (id == virtualStart_ && id != kNoState) {
    FSTStateDraft draft(*statePool(), id, NbrInitialStates());
    ForEachInitialState([&draft](StateId state) {
      draft.AddArc({state, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
    });
    return std::move(draft).Finish(query);
  }
  const Record* record = RecordOf(id);
  if (record == nullptr) return source().FetchState(id, query);

  FSTState state = source().FetchState(id, kQueryAny);
  if (!state) return {};
  // What a state weighs that wasn't final means nothing.
  if (!state.IsFinal()) state.SetFinalWeight(0);
  state.SetFlags(record->Apply(state.flags()));
  if (!record->isClosed) return CheckQuery(state.flags(), query) ? state : FSTState();
  FSTStateDraft closed(*statePool(), id);
  if (state.IsFinal()) {
    for (const FSTArc& arc : state.Arcs()) {
      if (arc.target == id && arc.input == 0 && arc.output == 0) closed.AddArc(arc);
    }
  }
  closed.SetFlags(state.flags());
  closed.SetFinalWeight(state.finalWeight());
  return std::move(closed).Finish(query);
}

std::uint32_t FSTPartial::GetStateFlags(StateId id) {
  const bool isAsInSource = id != virtualStart_ && RecordOf(id) == nullptr;
  return isAsInSource ? source().GetStateFlags(id) : FST::GetStateFlags(id);
}

Weight FSTPartial::GetFinalStateWeight(StateId id) {
  const bool isAsInSource = id != virtualStart_ && RecordOf(id) == nullptr;
  return isAsInSource ? source().GetFinalStateWeight(id) : FST::GetFinalStateWeight(id);
}

StateId FSTPartial::GetMaxStateId() {
  return NbrInitialStates() > 1 ? VirtualStart() : source().GetMaxStateId();
}

std::uint32_t FSTPartial::GetMaxBranchFactor() {
  return std::max(source().GetMaxBranchFactor(), NbrInitialStates());
}

void FSTPartial::Reset() {
  virtualStart_ = kNoState;
  source().Reset();
}

FSTMemoryInfo FSTPartial::GetMemoryInfo() {
  return source().GetMemoryInfo() +
         FSTMemoryInfo{records_.MemoryInUse() + initialStates_.MemoryInUse(), 0};
}

}  // namespace tessal::fst
