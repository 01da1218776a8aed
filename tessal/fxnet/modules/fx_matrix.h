// A matrix of 16-bit weights, to be multiplied with one vector after another.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/platform/system.h"

namespace tessal {

class FxMatrix {
 public:
  FxMatrix() = default;  // without rows
  // `weights`: row by row. `simd`: which vector instructions may be used; all give the same.
  FxMatrix(std::size_t nbrRows, std::size_t nbrColumns, std::span<const std::int16_t> weights,
           std::uint32_t simd = SimdSupport());

  // The sum of each row, weights times values, modulo 2^32. Good until the next call.
  // REQUIRES: a value for each column, and one more to be read when their number is odd.
  std::span<const std::int32_t> Multiply(const std::int16_t* values) noexcept;

 private:
  std::size_t nbrRows_ = 0, nbrColumns_ = 0;
  bool hasTiles_ = false;
  std::vector<std::int16_t> weights_;  // row by row, or in tiles
  std::vector<std::int32_t> sums_;
};

}  // namespace tessal
