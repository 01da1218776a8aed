// The calculator for models of type 1: mixtures with a precision for each dimension.
//
//     distance of a component  constant + ((sum_i precision[i] * (x[i] - mean[i])^2) >> 12)
//     distance of a set        the soft minimum over its components
//     distance of a state      that of its set; with stored parameter sets, the weighted sum / 10
//     score                    (scoreOffset + distance) * 18350 >> (scoreShift + 14), in 0..1020
//
// Sums are wide, so the worst match never wraps around and becomes the best. Models whose features
// come from a neural network have no scores below 300.
//
// The first calculator for a model makes a copy of its means and precisions (nn_kernel.h), and
// leaves it to the model for those that follow, if they take their memory from where the model has
// its own.
#pragma once

#include <cstdint>

#include "tessal/distance/scoring/dist_calc.h"
#include "tessal/distance/scoring/nn_kernel.h"
#include "tessal/platform/system.h"

namespace tessal {

class DistCalcNN final : public DistCalc {
 public:
  // `simd` says which vector instructions may be used; scores are the same with all. Throws a
  // NotSupportedError for a model without the tables of type 1.
  DistCalcNN(Ref<AcMod> model, MemoryResource* resource, std::uint32_t simd = SimdSupport());

  bool SetFrameFeatures(const FrameFeatures& frame) override;
  void ComputeStateScore(std::uint32_t stateId) noexcept override;

 private:
  NNMixtures mixtures_;
  std::int32_t lowerClamp_;
};

}  // namespace tessal
