// Compiled with -O3 -ffast-math: the compiler turns the sum into vector instructions.
#include "float_mixtures.h"

#include <algorithm>

namespace tessal::bench {

FloatMixtures::FloatMixtures(const AcModHeader& header)
    : offset_(header.scoreOffset),
      scale_(18350.0f / static_cast<float>(1u << (header.scoreShift + 14))) {
  const std::size_t dims = header.featureDim;
  // Running totals of components: states with 2 and 3 of them give 0, 2, 5, and state 1 owns rows
  // 2 to 4.
  firstComponents_.push_back(0);
  for (std::uint32_t j = 0; j < header.nbrDirectStates; j++) {
    for (std::uint32_t c = 0; c < header.ComponentCount(j, 0); c++) {
      const std::size_t from = header.stateMeanOffsets[j] + c * dims;
      for (std::size_t i = 0; i < kRow; i++) {
        means_.push_back(i < dims ? header.means[from + i] : 0.0f);
        precisions_.push_back(i < dims ? static_cast<float>(header.precisions[from + i]) / 4096
                                       : 0.0f);
      }
      // The last column has mean 0 and every converted frame has 1 there, so the squared
      // difference is 1 and the sum picks up the constant without an extra step.
      precisions_.back() = header.componentConstants[header.stateComponentOffsets[j] + c];
    }
    firstComponents_.push_back(means_.size() / kRow);
  }
}

void FloatMixtures::Convert(const std::uint8_t* features, std::size_t dims, float* row) {
  // Padding is zero in frames, means and precisions alike, so it adds nothing to a distance.
  std::fill(std::copy_n(features, dims, row), row + kRow, 0.0f);
  row[kRow - 1] = 1;
}

void FloatMixtures::Score(std::uint32_t state, const float* rows, std::size_t n,
                          std::uint16_t* scores) const {
  for (std::size_t k = 0; k < n; k++) {
    const float* const x = rows + k * kRow;
    float best = 1e9f;
    for (std::size_t c = firstComponents_[state]; c < firstComponents_[state + 1]; c++) {
      const float* const mean = means_.data() + c * kRow;
      const float* const precision = precisions_.data() + c * kRow;
      float sum = 0;
#pragma omp simd reduction(+ : sum)
      // Runs over the full padded row, so the length is fixed whatever the model's dimensions.
      for (std::size_t i = 0; i < kRow; i++) {
        const float difference = x[i] - mean[i];
        sum += difference * difference * precision[i];
      }
      best = sum < best ? sum : best;
    }
    // Clamped before the cast so that the value fits 16 bits; the fraction is cut off, not
    // rounded.
    scores[k] = static_cast<std::uint16_t>(std::clamp((offset_ + best) * scale_, 0.0f, 1020.0f));
  }
}

}  // namespace tessal::bench
