#include "tessal/fst/operators/context_expand.h"

#include <utility>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/operators/label_unit.h"
#include "tessal/fst/stored.h"
#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

// What makes two context states different: all that decides about their arcs. One state for both
// would have the arcs that suit whoever came first.
constexpr std::uint16_t kIdentityFlags = 0x00FF | CTXUNIT_VIAEPSILON;

}  // namespace

std::uint64_t FSTContextExpand::TupleHash::operator()(const FSTContextTuple& tuple) const noexcept {
  return HashWords(tuple.sourceState,
                   static_cast<std::uint32_t>(tuple.expectedUnit) << 16 | tuple.leftUnit,
                   tuple.flags & kIdentityFlags);
}

bool FSTContextExpand::SameTuple::operator()(const FSTContextTuple& a,
                                             const FSTContextTuple& b) const noexcept {
  return a.sourceState == b.sourceState && a.expectedUnit == b.expectedUnit &&
         a.leftUnit == b.leftUnit && ((a.flags ^ b.flags) & kIdentityFlags) == 0;
}

FSTContextExpand::FSTContextExpand(Ref<FST> source, ContextUnits& units, NeutralUnits neutral,
                                   std::uint32_t mode)
    : FSTUnaryOperator(FSTKIND_CONTEXTEXPAND, std::move(source)),
      units_(units),
      neutral_(neutral),
      mode_(mode),
      nbrSourceStates_(FirstFreeStateId(this->source())),
      rightContexts_(units, neutral, mode) {
  leftUnits_[this->source().GetInitialStateId()] = neutral.pausePhone;
}

FSTState FSTContextExpand::FetchState(StateId id, FSTQuery query) {
  std::optional<FSTContextTuple> context;
  if (id >= nbrSourceStates_) {
    if (id - nbrSourceStates_ >= contextStates_.size()) return {};
    context = contextStates_[id - nbrSourceStates_];
  }
  const FSTState state = source().FetchState(context ? context->sourceState : id, kQueryAny);
  if (!state) return {};

  arcs_.Clear();
  std::uint32_t flags = state.flags();
  if (context && (context->flags & CTXUNIT_PASSTHROUGH) != 0) {
    context->flags = 0;
    arcs_.FindOrAdd(FSTArc{ContextStateId(*context), 0, 0, 0});
  } else {
    if (context && (context->flags & CTXUNIT_TAGSTATE) != 0) flags |= FSTFlagStateIsTagged;
    const Origin from{id, state, context, (flags & FSTFlagStateIsTagged) != 0};
    for (const FSTArc& arc : state.Arcs()) ExpandArc(from, arc);
  }

  FSTStateDraft draft(*statePool(), id, arcs_.size());
  draft.SetFlags(flags);
  draft.SetFinalWeight(state.finalWeight());
  for (const FSTArc& arc : arcs_) draft.AddArc(arc);
  return std::move(draft).Finish(query);
}

Weight FSTContextExpand::GetFinalStateWeight(StateId id) {
  if (id < nbrSourceStates_) return source().GetFinalStateWeight(id);
  if (id - nbrSourceStates_ >= contextStates_.size()) return kWeightBlocked;
  return source().GetFinalStateWeight(contextStates_[id - nbrSourceStates_].sourceState);
}

void FSTContextExpand::Reset() {
  contextStates_ = ContextStates();
  leftUnits_.clear();
  allReached_ = true;
  arcs_ = ArcSet();
  rightContexts_.Reset();
  FSTUnaryOperator::Reset();
}

FSTMemoryInfo FSTContextExpand::GetMemoryInfo() {
  const std::uint64_t own = sizeof *this + contextStates_.MemoryInUse() + arcs_.MemoryInUse() +
                            leftUnits_.bucket_count() * sizeof(std::pair<StateId, std::uint16_t>) +
                            rightContexts_.MemoryInUse();
  return source().GetMemoryInfo() + FSTMemoryInfo{own, 0};
}

// Units and contexts.

std::optional<std::uint16_t> FSTContextExpand::LeftUnitOf(StateId sourceState) const {
  const auto found = leftUnits_.find(sourceState);
  if (found != leftUnits_.end()) return found->second;
  return allReached_ ? std::optional(neutral_.pausePhone) : std::nullopt;
}

std::uint16_t FSTContextExpand::LeftUnitOf(const Origin& from) const {
  if (from.context) return from.context->leftUnit;
  return LeftUnitOf(from.source.id()).value_or(neutral_.anyPhone);
}

// Labels that stand for no unit, epsilon among them, hand on the one before them.
std::uint16_t FSTContextExpand::UnitOf(const Origin& from, Label label) const {
  if (label == kLabelNoInput) return neutral_.anyPhone;
  return SignedLabel(label) < 0 ? LeftUnitOf(from) : UnitOfLabel(units_, label, 0);
}

bool FSTContextExpand::UnitMatches(std::uint16_t unit,
                                   const FSTContextTuple& context) const noexcept {
  const std::uint16_t expected = context.expectedUnit;
  if (unit == expected || unit == neutral_.anyPhone || expected == neutral_.anyPhone) return true;
  return context.leftUnit == neutral_.pausePhone &&
         (unit == neutral_.pausePhone || expected == neutral_.pausePhone);
}

bool FSTContextExpand::LabelMatches(Label label, const FSTContextTuple& context) const {
  const bool viaEpsilon = (context.flags & CTXUNIT_VIAEPSILON) != 0;
  if ((context.flags & CTXUNIT_SELFLOOP) != 0) return true;
  if ((context.flags & CTXUNIT_MINUSONEONLY) != 0) return label == kLabelNoInput;
  if (label == kLabelNoInput && !viaEpsilon) return false;
  if ((context.flags & CTXUNIT_NULLONLY) != 0) return label == 0;
  if (label == 0 && !viaEpsilon) return false;
  return UnitMatches(UnitOfLabel(units_, label, neutral_.anyPhone), context);
}

// Where arcs lead to.

StateId FSTContextExpand::ContextStateId(const FSTContextTuple& tuple) {
  const std::uint32_t index = contextStates_.FindOrAdd(tuple).first;
  if (index >= kNoState - nbrSourceStates_) throw LimitError("Too many FST states");
  return nbrSourceStates_ + index;
}

// Whether the target can't be used under its own id: it is already, behind another unit, and has
// arcs for which that makes a difference.
bool FSTContextExpand::NeedsCopy(StateId target, const FSTState* state, std::uint16_t unit) const {
  const std::optional<std::uint16_t> left = LeftUnitOf(target);
  if (!left || *left == unit) return false;
  const FSTState fetched = state != nullptr ? *state : source().FetchState(target, kQueryAny);
  if (!fetched) return true;
  if (fetched.Arcs().size() != 1) return !fetched.Arcs().empty();
  const FSTArc& arc = fetched.Arcs()[0];
  return arc.input != 0 || arc.output != 0 || arc.target != target;
}

// `state` may be null.
StateId FSTContextExpand::ReachBehind(std::uint16_t unit, StateId target, const FSTState* state) {
  if (NeedsCopy(target, state, unit)) {
    return ContextStateId({target, neutral_.anyPhone, unit, CTXUNIT_VIAEPSILON});
  }
  leftUnits_[target] = unit;
  return target;
}

StateId FSTContextExpand::ReachInContext(std::uint16_t unit, StateId target, const FSTState& state,
                                         const FSTContextUnit& next, bool viaEpsilon) {
  if ((next.flags & CTXUNIT_NOTUPLE) != 0) return ReachBehind(unit, target, &state);
  std::uint16_t left = unit;
  if ((next.flags & CTXUNIT_SELFLOOP) != 0) {
    left = next.unit;
  } else if ((next.flags & CTXUNIT_NULLONLY) != 0) {
    left = neutral_.pausePhone;
  } else if ((next.flags & CTXUNIT_MINUSONEONLY) != 0) {
    left = neutral_.anyPhone;
  }
  const std::uint16_t via = viaEpsilon ? CTXUNIT_VIAEPSILON : 0;
  return ContextStateId({target, next.unit, left, static_cast<std::uint16_t>(next.flags | via)});
}

// The arcs of a state.

void FSTContextExpand::AddArc(StateId target, Label input, const FSTArc& arc) {
  arcs_.FindOrAdd(FSTArc{target, input, arc.output, arc.weight});
}

void FSTContextExpand::ExpandArc(const Origin& from, FSTArc arc) {
  if (from.context) {
    if ((from.context->flags & CTXUNIT_NULLTOEPSILON) != 0 && IsSilentNullArc(arc)) {
      // As an epsilon arc, the mark of the word boundary would lead in a circle.
      if (arc.target == from.source.id()) return;
      arc.input = FST_LABEL_EPSILON;
      if (arc.output == 0) arc.output = FST_LABEL_EPSILON;
    }
    if (!LabelMatches(arc.input, *from.context)) return;
  }
  if (arc.input == 0 || arc.input == kLabelNoInput) {
    if (from.isTagged && arc.target == from.source.id()) {
      ExpandLoop(from, arc);
    } else {
      const std::uint16_t unit = UnitOfLabel(units_, arc.input, neutral_.anyPhone);
      AddArc(ReachBehind(unit, arc.target, nullptr), arc.input, arc);
    }
    return;
  }
  if (arc.IsEpsilon() && neutral_.Has(UnitOf(from, arc.input))) {
    const std::uint16_t unit = UnitOf(from, arc.input);
    AddArc(ContextStateId({arc.target, neutral_.anyPhone, unit, CTXUNIT_VIAEPSILON}), arc.input,
           arc);
    return;
  }
  ExpandUnit(from, arc);
}

// An arc from a word boundary to itself.
void FSTContextExpand::ExpandLoop(const Origin& from, const FSTArc& arc) {
  const bool stays = (mode_ & CTXEXPAND_MODE_BOUNDARYUNIT) == 0 ||
                     from.source.id() == source().GetInitialStateId() ||
                     from.source.Arcs().size() == 1;
  if (stays) AddArc(from.id, arc.input, arc);
}

void FSTContextExpand::ExpandUnit(const Origin& from, const FSTArc& arc) {
  const FSTState target = source().FetchState(arc.target, kQueryAny);
  if (!target) return;
  const bool viaEpsilon = from.context && (from.context->flags & CTXUNIT_VIAEPSILON) != 0;
  if (viaEpsilon || from.isTagged || target.IsTagged() || target.HasEpsilonArcs()) {
    ExpandAtBoundary(from, arc, target);
  } else {
    const std::uint16_t unit = UnitOfLabel(units_, arc.input, neutral_.anyPhone);
    AddArc(ReachBehind(unit, arc.target, &target), arc.input, arc);
  }
}

// One arc for each unit that can follow.
void FSTContextExpand::ExpandAtBoundary(const Origin& from, const FSTArc& arc,
                                        const FSTState& target) {
  const std::uint16_t unit = UnitOf(from, arc.input);
  const bool namesUnit = SignedLabel(arc.input) > 0 && unit != ContextUnits::kNoPhone;
  const auto known = [&](std::uint16_t neighbour) {
    return neighbour == ContextUnits::kNoPhone ? neutral_.anyPhone : neighbour;
  };
  const std::uint16_t left = known(LeftUnitOf(from));
  const auto position =
      static_cast<PhonePosition>((from.isTagged ? 1 : 0) + (target.IsTagged() ? 2 : 0));
  for (const FSTContextUnit& next :
       rightContexts_.Collect(source(), from.isTagged, arc.input, target)) {
    if (from.context && arc.IsEpsilon() && !UnitMatches(next.unit, *from.context)) continue;
    const Label input =
        namesUnit ? units_.GetContextUnitEntry(left, unit, known(next.unit), position) : arc.input;
    AddArc(ReachInContext(unit, arc.target, target, next, arc.IsEpsilon()), input, arc);
  }
}

}  // namespace tessal::fst
