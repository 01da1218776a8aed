// The running mean of the features of a speaker, and how far a frame lies from it.
//
// Speech that fits no state in particular still lies near the mean: the distance competes with one
// group as the filler score.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/scoring/mixture_score.h"
#include "tessal/distance/scoring/squared_distance.h"

namespace tessal {

class FeatureMean {
 public:
  // `penalty` is the weight term of the filler.
  FeatureMean(const AcModHeader& header, std::uint32_t penalty, MemoryResource* resource)
      : scale_(header), penalty_(penalty), mean_(header.featureDim, resource) {}

  std::span<std::uint8_t> values() noexcept { return mean_; }
  std::span<const std::uint8_t> values() const noexcept { return mean_; }

  // Moves the mean by a 25th towards a frame, less what the division cuts off.
  void Update(const std::uint8_t* features) noexcept {
    for (std::size_t d = 0; d < mean_.size(); d++) {
      mean_[d] = static_cast<std::uint8_t>((features[d] + 24u * mean_[d]) * 4 / 100);
    }
  }

  std::int32_t FillerScore(const std::uint8_t* features) const noexcept {
    const std::uint32_t distance =
        SquaredDistance(features, mean_.data(), static_cast<std::uint32_t>(mean_.size()));
    return scale_.Score((penalty_ * kWeightFactor + distance) >> kDistanceShift);
  }

 private:
  MixtureScale scale_;
  std::uint32_t penalty_;
  std::pmr::vector<std::uint8_t> mean_;
};

}  // namespace tessal
