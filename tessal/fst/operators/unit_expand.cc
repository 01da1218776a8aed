/*
 * Gathers, while the source's states are fetched for the first time, which units can stand before
 * and behind each state, and later uses these records to give arcs at word boundaries their
 * context. The bits of mode_ decide in FetchState which of the two happens. An arc adds its unit
 * to the left units of its target and to the right units of its own state, so a record is complete
 * only when all states have been seen. Right units are collected through epsilon arcs at once,
 * left units are carried over them at the first fetch of the second pass.
 */
#include "tessal/fst/operators/unit_expand.h"

#include <utility>

#include "tessal/fst/operators/label_unit.h"
#include "tessal/fst/stored.h"

namespace tessal::fst {
namespace {

constexpr auto kNoPhone = ContextUnits::kNoPhone;

}  // namespace

FSTUnitExpand::FSTUnitExpand(Ref<FST> source, ContextUnits& units, std::uint16_t finalUnit,
                             std::uint16_t neutralUnit, std::uint32_t mode)
    : FSTUnaryOperator(FSTKIND_OPERATOR, std::move(source)),
      units_(units),
      finalUnit_(finalUnit),
      neutralUnit_(neutralUnit),
      mode_(mode) {}

FSTState FSTUnitExpand::FetchState(StateId id, FSTQuery query) {
  FSTState state = source().FetchState(id, kQueryAny);
  if (!state) return {};
  if ((mode_ & UNITEXPAND_MODE_EXPAND) == 0) {
    // Comes before the query is checked, so that a state which the query refuses is recorded all
    // the same.
    Analyse(state);
    return CheckQuery(state.flags(), query) ? std::move(state) : FSTState();
  }
  CarryLeftUnits();
  // A set, because different neighbours can lead to the same arc: kNoPhone and neutralUnit_ count
  // as one neighbour in ExpandArc.
  ArcSet arcs;
  for (const FSTArc& arc : state.Arcs()) ExpandArc(state, arc, arcs);
  FSTStateDraft draft(*statePool(), id, arcs.size());
  draft.SetFlags(state.flags());
  draft.SetFinalWeight(state.finalWeight());
  for (const FSTArc& arc : arcs) draft.AddArc(arc);
  return std::move(draft).Finish(query);
}

// The first pass.

void FSTUnitExpand::Analyse(const FSTState& state) {
  // Marks the state and learns in one step whether it was marked. Without this a repeated fetch
  // would append its epsilon arcs again.
  if (std::exchange(unitRecords_[state.id()].isAnalysed, true)) return;
  for (const FSTArc& arc : state.Arcs()) {
    if (arc.IsEpsilon()) {
      // Only noted here, since arcs that lead to this state may not have been seen yet.
      epsilonArcs_.push_back({state.id(), arc.target});
      AddRightUnitsBehind(state, arc.target);
    } else {
      AddLeftUnit(arc.target, arc.input);
      AddRightUnit(state, arc.input);
    }
  }
  if (state.IsFinal()) unitRecords_[state.id()].rightUnits.FindOrAdd(finalUnit_);
}

void FSTUnitExpand::AddLeftUnit(StateId target, Label label) {
  // The tag of the target decides, as the unit then stands in front of a boundary.
  const bool isNeutral = (mode_ & UNITEXPAND_MODE_NEUTRALLEFT) != 0 &&
                         (source().GetStateFlags(target) & FSTFlagStateIsTagged) != 0;
  AddUnit(unitRecords_[target].leftUnits,
          isNeutral ? neutralUnit_ : UnitOfLabel(units_, label, neutralUnit_));
}

void FSTUnitExpand::AddRightUnit(const FSTState& state, Label label) {
  // `state` is the one that gets the unit, also when the arc was found behind epsilon arcs; the
  // tag of the state in between doesn't matter.
  const bool isNeutral = (mode_ & UNITEXPAND_MODE_NEUTRALRIGHT) != 0 && state.IsTagged();
  AddUnit(unitRecords_[state.id()].rightUnits,
          isNeutral ? neutralUnit_ : UnitOfLabel(units_, label, neutralUnit_));
}

void FSTUnitExpand::AddUnit(UnitSet& to, Unit unit) {
  to.FindOrAdd(unit);
  if ((mode_ & UNITEXPAND_MODE_FINALAFTEREACH) != 0) to.FindOrAdd(finalUnit_);
}

void FSTUnitExpand::AddRightUnitsBehind(const FSTState& state, StateId next) {
  // Holds all states to look at, each once, so that epsilon arcs may run in a circle.
  StateIdSet reached;
  reached.FindOrAdd(next);
  // The set grows while the loop runs, hence the index and the size that is read anew each time.
  for (std::uint32_t i = 0; i < reached.size(); ++i) {
    const FSTState behind = source().FetchState(reached[i], kQueryAny);
    if (!behind) continue;
    for (const FSTArc& arc : behind.EpsilonArcs()) reached.FindOrAdd(arc.target);
    for (const FSTArc& arc : behind.OtherArcs()) AddRightUnit(state, arc.input);
    if (behind.IsFinal()) unitRecords_[state.id()].rightUnits.FindOrAdd(finalUnit_);
  }
}

// The second pass.

// What stands before an epsilon arc stands before its target too. This is done for all states
// before the first one is expanded: else it would matter in which order they are fetched.
void FSTUnitExpand::CarryLeftUnits() {
  // Goes round until nothing is new, which must come because the sets only grow. With the arcs 2
  // to 3 and 1 to 2 in this order, the units of state 1 reach state 2 in the first round and state
  // 3 in the second; the third finds no change.
  for (bool hasChanged = !epsilonArcs_.empty(); hasChanged;) {
    hasChanged = false;
    for (const EpsilonArc& arc : epsilonArcs_) {
      if (arc.from == arc.to) continue;
      // Makes the record before references are taken: an insertion may move the records of a flat
      // map. That of arc.from exists since Analyse.
      unitRecords_.try_emplace(arc.to);
      const UnitSet& from = unitRecords_[arc.from].leftUnits;
      UnitSet& to = unitRecords_.find(arc.to)->second.leftUnits;
      for (const Unit unit : from) hasChanged |= to.FindOrAdd(unit).second;
    }
  }
  epsilonArcs_.clear();
}

void FSTUnitExpand::ExpandArc(const FSTState& state, const FSTArc& arc, ArcSet& arcs) {
  const std::uint32_t targetFlags = source().GetStateFlags(arc.target);
  const bool entersBoundary = (targetFlags & FSTFlagStateIsTagged) != 0;
  // A target with epsilon arcs counts here even without a tag, but adds nothing to `position`
  // below.
  const bool isAtBoundary =
      state.IsTagged() || entersBoundary || (targetFlags & FSTFlagStateHasEpsilonArcs) != 0;
  const Unit centre = SignedLabel(arc.input) > 0 && isAtBoundary
                          ? UnitOfLabel(units_, arc.input, neutralUnit_)
                          : kNoPhone;
  // Arcs inside words, and those whose input has no unit of its own, go over unchanged, whatever
  // their neighbours are.
  if (centre == kNoPhone) {
    arcs.FindOrAdd(arc);
    return;
  }
  // 1 for an arc that leaves a boundary, 2 for one that enters it, 3 for a word of a single unit,
  // 0 when only epsilon arcs follow.
  const auto position =
      static_cast<PhonePosition>((state.IsTagged() ? 1 : 0) + (entersBoundary ? 2 : 0));
  const auto known = [&](Unit unit) { return unit == kNoPhone ? neutralUnit_ : unit; };
  const auto before = unitRecords_.find(state.id());
  const auto behind = unitRecords_.find(arc.target);
  // Looks up without adding records. Two left and three right units give up to six arcs; an empty
  // set on either side gives none.
  if (before == unitRecords_.end() || behind == unitRecords_.end()) return;
  for (const Unit left : before->second.leftUnits) {
    for (const Unit right : behind->second.rightUnits) {
      const Label entry = units_.GetContextUnitEntry(known(left), centre, known(right), position);
      arcs.FindOrAdd(FSTArc{arc.target, entry, arc.output, arc.weight});
    }
  }
}

FSTMemoryInfo FSTUnitExpand::GetMemoryInfo() {
  std::uint64_t own = sizeof *this + epsilonArcs_.capacity() * sizeof(EpsilonArc) +
                      unitRecords_.bucket_count() * sizeof(std::pair<StateId, FSTUnitRecord>);
  for (const auto& [id, record] : unitRecords_) {
    own += record.leftUnits.MemoryInUse() + record.rightUnits.MemoryInUse();
  }
  return source().GetMemoryInfo() + FSTMemoryInfo{own, 0};
}

}  // namespace tessal::fst
