/*
 * Works out which units can come right behind an arc of a search network, and how the arc goes on
 * for each of them. Collect answers from a cache of index ranges. For a new question AddAll walks
 * the arcs of the target state, through epsilon arcs and, in one mode, silent null arcs, while Add
 * appends each new pair of unit and flags to the shared list. The cache key does not name the
 * network, so Reset must come before a change of network.
 */
#include "tessal/fst/operators/right_contexts.h"

#include "tessal/fst/arc_set.h"
#include "tessal/fst/operators/label_unit.h"

namespace tessal::fst {

std::uint16_t RightContexts::UnitOf(Label label) const {
  return UnitOfLabel(units_, label, neutral_.anyPhone);
}

std::span<const FSTContextUnit> RightContexts::Collect(FST& network, bool fromTagged, Label input,
                                                       const FSTState& target) {
  // Nothing else matters about the arc.
  const std::uint64_t kind = input == FST_LABEL_EPSILON ? 2 : input == kLabelNoInput ? 1 : 0;
  // Bit 0 tells whether the arc leaves a word boundary, bits 1 and 2 hold the kind, and the state
  // id sits above them: state 5 behind an epsilon arc from a boundary gives 40 + 4 + 1 = 45.
  const std::uint64_t question = std::uint64_t{target.id()} << 3 | kind << 1 | (fromTagged ? 1 : 0);
  auto answer = answers_.find(question);
  if (answer == answers_.end()) {
    const std::size_t first = list_.size();
    AddAll(network, fromTagged, input, target);
    answer = answers_.try_emplace(question, first, list_.size()).first;
  }
  // Positions are stored instead of spans, since a later answer can make list_ grow and move.
  const auto [first, end] = answer->second;
  return std::span(list_).subspan(first, end - first);
}

void RightContexts::Reset() {
  list_.clear();
  answers_.clear();
}

void RightContexts::AddAll(FST& network, bool fromTagged, Label input, const FSTState& target) {
  const std::size_t first = list_.size();
  known_.Clear();
  allNeutral_ = true;
  const bool crosses = target.IsTagged() && !target.Arcs().empty() && input != FST_LABEL_EPSILON &&
                       input != kLabelNoInput;
  for (const FSTArc& arc : target.EpsilonArcs()) {
    AddBehindEpsilon(network, crosses, target, arc.target);
  }
  const bool isInsideWord =
      !target.IsTagged() && !target.HasEpsilonArcs() && !fromTagged && input != FST_LABEL_EPSILON;
  for (const FSTArc& arc : target.OtherArcs()) {
    AddArc(network, crosses, isInsideWord ? CTXUNIT_NOTUPLE : 0, target, arc);
  }
  if (list_.size() == first) Add(neutral_.pausePhone, CTXUNIT_NOTUPLE);
  // When no unit tells one neighbour from another, the entries need no context state. Those with
  // CTXUNIT_KEEPCONTEXT are left alone, among them the ones from AddBehindNullArc, which does not
  // touch allNeutral_.
  if (allNeutral_) {
    for (FSTContextUnit& entry : std::span(list_).subspan(first)) {
      if ((entry.flags & CTXUNIT_KEEPCONTEXT) == 0) entry.flags |= CTXUNIT_NOTUPLE;
    }
  }
}

void RightContexts::Add(std::uint16_t unit, std::uint16_t flags) {
  // The flags are part of the key: unit 3 with flags 0x0008 is 0x00030008, and the same unit with
  // other flags is an entry of its own.
  const std::uint32_t entry = static_cast<std::uint32_t>(unit) << 16 | flags;
  if (known_.FindOrAdd(entry).second) list_.push_back({unit, flags});
}

// The word may end in silence, with a null arc before the next one.
void RightContexts::AddSilence() {
  Add(neutral_.pausePhone, CTXUNIT_KEEPCONTEXT | CTXUNIT_NULLONLY | CTXUNIT_PASSTHROUGH);
}

void RightContexts::AddArc(FST& network, bool crosses, std::uint16_t flags, const FSTState& target,
                           const FSTArc& arc) {
  const bool isLoop = arc.target == target.id();
  if ((mode_ & CTXEXPAND_MODE_BOUNDARYUNIT) != 0) {
    // The mark of a word boundary.
    if (isLoop && arc.input == 0 && arc.output == 0 && arc.weight == 0) return;
    if (crosses && SignedLabel(arc.input) > 0) AddSilence();
  }
  // The arcs behind the null arc are added here, and the null arc still gets its own entry below.
  if ((mode_ & CTXEXPAND_MODE_NULLARCS) != 0 && IsSilentNullArc(arc) && !isLoop &&
      target.IsTagged()) {
    AddBehindNullArc(network, target, arc.target);
  }
  const bool hasNoInput = arc.input == kLabelNoInput;
  if (hasNoInput) flags |= CTXUNIT_KEEPCONTEXT | CTXUNIT_MINUSONEONLY;
  if (arc.input == 0) flags |= CTXUNIT_KEEPCONTEXT | CTXUNIT_NULLONLY;
  if (isLoop && (hasNoInput || arc.input == 0)) flags |= CTXUNIT_SELFLOOP;
  const std::uint16_t unit = UnitOf(arc.input);
  if (!neutral_.Has(unit)) allNeutral_ = false;
  Add(unit, flags);
}

void RightContexts::AddBehindEpsilon(FST& network, bool crosses, const FSTState& target,
                                     StateId next) {
  if (next == target.id()) return;
  bool hasUnits = false;
  StateIdSet visited;
  visited.FindOrAdd(target.id());
  visited.FindOrAdd(next);
  open_.assign(1, next);
  while (!open_.empty()) {
    const FSTState state = network.FetchState(open_.back(), kQueryAny);
    open_.pop_back();
    if (!state) continue;
    // The utterance ends here.
    if (state.Arcs().empty()) Add(neutral_.pausePhone, 0);
    for (const FSTArc& arc : state.EpsilonArcs()) {
      // States are marked when pushed, so each is opened at most once and circles of epsilon arcs
      // end.
      if (visited.FindOrAdd(arc.target).second) open_.push_back(arc.target);
    }
    for (const FSTArc& arc : state.OtherArcs()) {
      const std::uint16_t unit = UnitOf(arc.input);
      if (!neutral_.Has(unit)) allNeutral_ = false;
      if (state.IsTagged() && arc.input < FST_LABEL_EPSILON) crosses = true;
      Add(unit, 0);
      hasUnits = true;
    }
  }
  // Decided after the walk, because the boundary and the units may turn up in different states, in
  // either order.
  if ((mode_ & CTXEXPAND_MODE_BOUNDARYUNIT) != 0 && crosses && hasUnits) AddSilence();
}

void RightContexts::AddBehindNullArc(FST& network, const FSTState& target, StateId next) {
  StateIdSet visited;
  visited.FindOrAdd(target.id());
  visited.FindOrAdd(next);
  open_.assign(1, next);
  while (!open_.empty()) {
    const FSTState state = network.FetchState(open_.back(), kQueryAny);
    open_.pop_back();
    if (!state) continue;
    for (const FSTArc& arc : state.Arcs()) {
      // A null arc back to its own state is not followed but becomes an entry.
      if (arc.IsEpsilon() || (IsSilentNullArc(arc) && arc.target != state.id())) {
        if (visited.FindOrAdd(arc.target).second) open_.push_back(arc.target);
      } else {
        Add(UnitOf(arc.input), CTXUNIT_KEEPCONTEXT | CTXUNIT_TAGSTATE | CTXUNIT_NULLTOEPSILON);
      }
    }
  }
}

}  // namespace tessal::fst
