#include "tessal/fst/toolkit/normalize.h"

#include <algorithm>
#include <cstdint>
#include <limits>
#include <utility>
#include <vector>

#include "tessal/fst/toolkit/compact.h"

namespace tessal::fst {
namespace {

// The weight that a state gives to the arcs that enter it.
std::vector<Weight> WeightsToMove(FSTFlat& fst) {
  std::vector<Weight> moved(fst.NbrStates());
  for (StateId id = 0; id < moved.size(); ++id) {
    const FSTState state = fst.FetchState(id, kQueryFinal);
    if (state && state.finalWeight() != kWeightBlocked) moved[id] = state.finalWeight();
  }
  return moved;
}

// The weight of an arc that gives back what its first state has moved and takes what its target
// moves. As with all sums of weights, one that goes too far stops short of kWeightBlocked.
Weight MoveWeights(Weight weight, Weight givenBack, Weight taken) {
  if (weight == kWeightBlocked) return weight;
  const std::int64_t sum = std::int64_t{weight} - givenBack + taken;
  return static_cast<Weight>(
      std::clamp<std::int64_t>(sum, std::numeric_limits<Weight>::min(), kWeightBlocked - 1));
}

}  // namespace

Ref<FSTFlat> FSTNormalize(FST& source) {
  const Ref<FSTFlat> fst = FSTCompact(source);
  std::vector<Weight> moved = WeightsToMove(*fst);
  FSTFlatBuilder builder(fst->statePool());
  Weight ofEmptyPath = 0;
  if (!moved.empty()) {
    builder.SetInitialState(0);
    ofEmptyPath = std::exchange(moved[0], 0);
  }
  for (StateId id = 0; id < moved.size(); ++id) {
    const FSTState state = fst->FetchState(id, kQueryAny);
    std::uint32_t flags = state.flags();
    // What is final but blocked ends no path.
    if (state.IsFinal() && state.finalWeight() == kWeightBlocked) flags &= ~FSTFlagStateIsFinal;
    if (id == 0 && ofEmptyPath != 0) flags &= ~FSTFlagStateIsFinal;
    builder.AddState(id, flags);
    for (FSTArc arc : state.Arcs()) {
      const Weight taken = arc.target < moved.size() ? moved[arc.target] : 0;
      arc.weight = MoveWeights(arc.weight, moved[id], taken);
      builder.AddArc(id, arc);
    }
  }
  if (ofEmptyPath != 0) {
    const StateId end = fst->NbrStates();
    builder.AddState(end, fst->GetStateFlags(0) & ~FSTFlagStateLabelsSlot);
    builder.AddArc(0, {end, FST_LABEL_EPSILON, FST_LABEL_EPSILON, ofEmptyPath});
  }
  Ref<FSTFlat> normalized = builder.Finish();
  normalized->SetKindVersion(source.kindVersion());
  normalized->SortArcs();
  return normalized;
}

}  // namespace tessal::fst
