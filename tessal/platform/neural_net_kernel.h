// The inner loop of neural networks: sums of products of 16-bit weights and inputs.
//
// The sums must be exact, and 64 bits wide, because a row of large weights can exceed 32 bits. But
// the fast instruction multiplies eight pairs of 16-bit numbers at once and adds them into 32 bits.
// So, when a network is loaded, LongestSafeRun finds how many vectors of 16 weights can be added up
// in 32 bits whatever the inputs are; after so many, the kernels carry the partial sums over into
// 64 bits. For weights as training gives them that is rarely more than once or twice a row.
//
// Several rows and inputs are worked on together: each weight is loaded once for two inputs, each
// input once for four rows, and a group of rows stays in the first cache while all inputs of the
// batch pass by.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tessal {

// Weights and inputs are read in vectors of this many values. Rows of inputs are padded with zeros
// to whole vectors; rows of weights are not, so up to kNNVector - 1 values behind a row are read
// and multiplied by zero.
inline constexpr std::size_t kNNVector = 16;
inline constexpr std::size_t kNNMaxBatch = 24;
inline constexpr std::size_t kNNMaxRows = 4;

struct NNSums {
  std::int64_t values[kNNMaxRows][kNNMaxBatch];
};

// Sets sums->values[r][i] to the product of row r of `weights` (`size` values each) and input i.
// REQUIRES: rows <= kNNMaxRows, count <= kNNMaxBatch, inputs `stride` values apart.
using NNSumKernel = void (*)(const std::int16_t* weights, std::size_t rows, std::size_t size,
                             const std::int16_t* inputs, std::size_t stride, std::size_t count,
                             std::size_t safeRun, NNSums* sums);

// The number of vectors that can be added up in 32 bits, for inputs of at most `maxInput` either
// way; 0 when not even one can.
std::size_t LongestSafeRun(const std::int16_t* weights, std::size_t rows, std::size_t size,
                           std::uint32_t maxInput) noexcept;

// The fastest kernel for a layer on a machine with the given vector instructions (SimdSupport()).
// All give the same sums.
NNSumKernel ChooseNNSumKernel(std::uint32_t simd, std::size_t safeRun) noexcept;

}  // namespace tessal
