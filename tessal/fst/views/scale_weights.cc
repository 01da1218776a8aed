/*
 * Multiplies the weights of arcs and final states by a factor in 128ths as they are asked for.
 * Rewrite and GetFinalStateWeight both use Scale, so a final weight is the same either way.
 */
#include "tessal/fst/views/scale_weights.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "tessal/fst/stored.h"

namespace tessal::fst {

FSTScaleWeights::FSTScaleWeights(Ref<FST> source, std::int32_t scale)
    : FSTRewriteOperator(FSTKIND_SCALEWEIGHTS, std::move(source)), factor(scale) {}

Weight FSTScaleWeights::Scale(Weight weight) const noexcept {
  if (weight == kWeightBlocked) return weight;
  // The product needs 64 bits. With factor 64, -5 becomes -320 >> 7 = -3.
  const std::int64_t scaled = (std::int64_t{weight} * factor) >> 7;
  return static_cast<Weight>(
      std::clamp<std::int64_t>(scaled, std::numeric_limits<Weight>::min(), kWeightBlocked - 1));
}

void FSTScaleWeights::Rewrite(FSTStateDraft& draft) const {
  for (FSTArc& arc : draft.Arcs()) arc.weight = Scale(arc.weight);
  draft.SetFinalWeight(Scale(draft.finalWeight()));
}

Weight FSTScaleWeights::GetFinalStateWeight(StateId id) {
  return Scale(source().GetFinalStateWeight(id));
}

FSTMemoryInfo FSTScaleWeights::GetMemoryInfo() {
  return source().GetMemoryInfo() + FSTMemoryInfo{sizeof factor, 0};
}

}  // namespace tessal::fst
