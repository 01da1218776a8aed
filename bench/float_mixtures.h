// The mixtures of a model of type 1 in floating point, as one would write them first: a baseline
// for the calculator.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "tessal/distance/model/ac_mod_header.h"

namespace tessal::bench {

class FloatMixtures {
 public:
  // Rows of means and precisions are padded to 40 values; the last of them holds the constant.
  static constexpr std::size_t kRow = 40;

  // REQUIRES: one parameter set, at most 39 dimensions.
  explicit FloatMixtures(const AcModHeader& header);

  // A frame as a row of floats.
  static void Convert(const std::uint8_t* features, std::size_t dims, float* row);

  // The scores of a state in `n` frames, from the nearest component alone: no soft minimum.
  void Score(std::uint32_t state, const float* rows, std::size_t n, std::uint16_t* scores) const;

 private:
  std::vector<std::size_t> firstComponents_;  // of the states, and the end
  std::vector<float> means_;
  std::vector<float> precisions_;
  float offset_;
  float scale_;
};

}  // namespace tessal::bench
