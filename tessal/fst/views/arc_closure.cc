#include "tessal/fst/views/arc_closure.h"

#include <optional>
#include <utility>
#include <vector>

#include "tessal/fst/indexed_set.h"
#include "tessal/fst/stored.h"

namespace tessal::fst {
namespace {

// Arcs are the same when target and labels are: the weight of the first one counts. The ways that
// are still to be followed are kept in the same form.
struct LabelHash {
  std::uint64_t operator()(const FSTArc& arc) const noexcept {
    return HashWords(arc.target, arc.input, arc.output);
  }
};
struct SameLabels {
  bool operator()(const FSTArc& a, const FSTArc& b) const noexcept {
    return a.target == b.target && a.input == b.input && a.output == b.output;
  }
};
using ArcSet = IndexedSet<FSTArc, LabelHash, SameLabels>;

bool IsBoundary(const FSTState& state) { return state.IsTagged() || state.IsFinal(); }

class Closure {
 public:
  Closure(FST& fst, const GrammarInfo* info) : fst_(fst), info_(info) {}

  // Whether all states on the way exist.
  bool Run(const FSTState& start) {
    if (!Expand(start, {start.id(), 0, 0, 0})) return false;
    while (!open_.empty()) {
      const FSTArc way = open_.back();
      open_.pop_back();
      const FSTState state = fst_.FetchState(way.target, kQueryAny);
      if (!state) return false;
      if (IsBoundary(state)) {
        arcs_.FindOrAdd(way.input != 0 ? way : FSTArc{way.target, way.output, 0, way.weight});
      } else if (!Expand(state, way)) {
        return false;
      }
    }
    return true;
  }

  const ArcSet& arcs() const noexcept { return arcs_; }

 private:
  bool Expand(const FSTState& state, const FSTArc& way) {
    // Whoever comes here again with the same labels finds the same arcs. This also ends cycles.
    if (!expanded_.FindOrAdd(way).second) return true;
    const std::optional<FSTState> end = SkipChain(state);
    if (!end) return false;
    if (!*end) return true;
    for (const FSTArc& arc : end->Arcs()) {
      if (arc.weight == kWeightBlocked) continue;
      if (arc.target == end->id()) {
        AddLoop(arc);
      } else {
        open_.push_back(Follow(way, arc));
      }
    }
    return true;
  }

  // The last state before a boundary or a choice; an empty one when the chain leads nowhere, and
  // nothing when it leads to a missing state.
  std::optional<FSTState> SkipChain(FSTState state) {
    // A chain that closes on itself comes back to the landmark, which moves on ever more rarely.
    StateId landmark = state.id();
    for (std::uint64_t steps = 1; state.Arcs().size() == 1; ++steps) {
      const FSTArc& arc = state.Arcs()[0];
      if (arc.target == state.id()) break;
      if (arc.weight == kWeightBlocked) return FSTState();
      FSTState next = fst_.FetchState(arc.target, kQueryAny);
      if (!next) return std::nullopt;
      if (IsBoundary(next)) break;
      if (next.id() == landmark) return FSTState();
      state = std::move(next);
      if ((steps & (steps - 1)) == 0) landmark = state.id();
    }
    return state;
  }

  bool IsSlot(Label label) const { return info_ != nullptr && info_->FindSlot(label).has_value(); }

  // Of the arcs from a state to itself, only tags and slots say something.
  void AddLoop(const FSTArc& arc) {
    if (arc.input != kLabelNoInput) return;
    arcs_.FindOrAdd(IsSlot(arc.output) ? FSTArc{arc.target, arc.output, 0, 0}
                                       : FSTArc{arc.target, kLabelNoInput, arc.output, 0});
  }

  FSTArc Follow(const FSTArc& way, const FSTArc& arc) const {
    FSTArc next{arc.target, 0, arc.output == FST_LABEL_EPSILON ? way.output : arc.output,
                AddWeights(way.weight, arc.weight)};
    if (info_ == nullptr) return next;
    if (arc.IsEpsilon()) {
      next.input = FST_LABEL_EPSILON;
    } else if (arc.input == kLabelNoInput) {
      if (IsSlot(arc.output)) {
        next.input = arc.output;
        next.output = 0;
      } else {
        next.input = info_->IsTag(arc.output) ? FST_LABEL_EPSILON : kLabelNoInput;
      }
    }
    return next;
  }

  FST& fst_;
  const GrammarInfo* info_;
  std::vector<FSTArc> open_;
  ArcSet expanded_;
  ArcSet arcs_;
};

}  // namespace

FSTArcClosure::FSTArcClosure(Ref<FST> source, const GrammarInfo* info)
    : FSTUnaryOperator(FSTKIND_OPERATOR, std::move(source)), info_(info) {}

FSTState FSTArcClosure::FetchState(StateId id, FSTQuery query) {
  const FSTState start = source().FetchState(id, kQueryAny);
  if (!start) return {};
  Closure closure(source(), info_);
  if (!closure.Run(start)) return {};
  FSTStateDraft draft(*statePool(), id, closure.arcs().size());
  draft.SetFlags(start.flags() & FSTFlagStateIsFinal);
  draft.SetFinalWeight(start.finalWeight());
  for (const FSTArc& arc : closure.arcs()) draft.AddArc(arc);
  return std::move(draft).Finish(query);
}

FSTMemoryInfo FSTArcClosure::GetMemoryInfo() {
  return source().GetMemoryInfo() + FSTMemoryInfo{sizeof info_, 0};
}

}  // namespace tessal::fst
