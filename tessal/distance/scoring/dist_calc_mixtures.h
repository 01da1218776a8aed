// The calculators for plain mixtures: every component has a mean and a weight, and all dimensions
// count alike.
//
//     distance of a component  (80 * weight + sum_i (x[i] - mean[i])^2) >> 4
//     distance of a state      the soft minimum over its components
//     score                    clamp((scoreOffset + distance) * 3670 >> (scoreShift + 14), 0, 1020)
//
// That is mode 0. In modes 2 and 4 all components are compared only in the first 16 dimensions, and
// only when the speech has changed; until it changes again, the two or four that were best then
// stand for the mixture. Mode 6 takes four for states of phones in a neutral context, else two.
// Scores in these modes therefore depend on earlier frames. Mode 1, for parameter sets only, takes
// the nearest component alone.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/distance/scoring/dist_calc.h"
#include "tessal/distance/scoring/mixture_score.h"

namespace tessal {

// What the two share: the distance of one parameter set.
class DistCalcMixtures : public DistCalc {
 protected:
  // Throws a NotSupportedError for a model that these calculators can't score.
  DistCalcMixtures(Ref<AcMod> model, bool multiSet, MemoryResource* resource);

  // The components of a state in one parameter set.
  struct Mixture {
    const std::uint8_t* means;  // one row of meanStride bytes for each component
    const std::uint8_t* weights;
    std::uint32_t count;
    std::size_t meanStride;
  };

  // distances[k] becomes the distance of window position k, for features that begin at `features`.
  // `dims` is the number of dimensions: an integral_constant where it is known, for the sake of
  // speed. False when the mode is unknown.
  template <class Dims>
  bool ComputeDistances(const Mixture& mixture, std::uint32_t set, std::uint32_t stateId,
                        std::uint32_t mode, const std::uint8_t* features, Dims dims,
                        std::int32_t* distances) noexcept;

  MixtureScale scale_;

 private:
  template <std::size_t Slots, class Dims>
  void ComputeSelected(const Mixture& mixture, std::uint32_t set, std::uint32_t stateId,
                       const std::uint8_t* features, Dims dims, std::int32_t* distances) noexcept;

  void ComputeNearest(const Mixture& mixture, const std::uint8_t* features, std::uint32_t dims,
                      std::int32_t* distances) const noexcept;

  std::pmr::vector<bool> neutralStates_;  // by state id; empty unless a set has mode 6
};

// Models with one parameter set. 24 dimensions are scored, whatever the model has.
class DistCalcSingleSet final : public DistCalcMixtures {
 public:
  DistCalcSingleSet(Ref<AcMod> model, MemoryResource* resource)
      : DistCalcMixtures(std::move(model), false, resource) {}
  void ComputeStateScore(std::uint32_t stateId) noexcept override;
};

// Models that store parameter sets: the distances of the sets are added up with their weights (in
// tenths). A set of unknown mode adds nothing.
class DistCalcMultiSet final : public DistCalcMixtures {
 public:
  DistCalcMultiSet(Ref<AcMod> model, MemoryResource* resource)
      : DistCalcMixtures(std::move(model), true, resource) {}
  void ComputeStateScore(std::uint32_t stateId) noexcept override;
};

}  // namespace tessal
