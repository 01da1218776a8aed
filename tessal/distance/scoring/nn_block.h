// Sixteen components of a mixture, laid out for vector instructions.
//
// The obvious way takes 16 dimensions of one component at a time, and must then add up the lanes of
// every sum. So the tables are turned: a vector holds the same two neighbouring dimensions of all
// 16 components. A pair of features is spread over all lanes, and each 32-bit lane adds up the
// distance of its own component:
//
//     difference = mean - feature                                       16 bits
//     square     = difference * difference                              16 bits, without sign
//     sum       += square[0] * precision[0] + square[1] * precision[1]  one multiply-add
//
// The sum begins with 4096 times the component's constant, so that one shift at the end gives the
// distance. It must fit in 32 bits: NNBlockFits() says whether it does for all features. Precisions
// as training gives them fit.
//
// The multiply-add takes numbers with a sign, so squares of differences of 182 and more count 65536
// too little. When a feature is that far from any mean of the model, the number of its pair is
// noted in its row, and what is missing for these pairs is added at the end. Squares less 32768
// always fit, and the sum can begin with what they lack. But that takes one more instruction for
// each square, which makes several rows slower by a sixth. A single row waits for memory anyway,
// and is done so.
//
// Machines without these vector instructions run plain loops over the same blocks, in 32 bits and
// so without far pairs. Compilers make vector code of them, too: on 64-bit ARM it takes an eighth
// of the instructions of one component after the other.
//
// The two multiplications alone would allow about twice the speed that bench/distance_bench.cc
// shows. With ten frames in the window, the rest goes mainly to the soft minimum, in which each
// component waits for the one before it; with one frame, to reading 2 KB for every state.
//
// A block begins with its 16 sums of 32 bits, and 16 more for a single row. For every two pairs of
// dimensions follow 16 pairs of precisions and 16 more, then 16 pairs of means and 16 more. Where
// there is no component or no dimension, the precisions are 0.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstdlib>

namespace tessal {

inline constexpr std::uint32_t kNNDistanceShift = 12;

// The distance of a mixture without components; no mixture has a larger one.
inline constexpr std::int32_t kNNFarAway = 1000000;

// Components whose distances differ by this much or more don't influence each other.
inline constexpr std::int32_t kNNSoftRange = 17;

// min(a, b), less a correction where both are near each other: two components that fit equally well
// make a state more likely than one.
inline std::int32_t NNSoftMinimum(std::int32_t a, std::int32_t b) noexcept {
  static constexpr std::array<std::int8_t, kNNSoftRange + 1> kCorrections = {
      4, 4, 4, 3, 3, 2, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1, 1, 0};
  const std::int32_t difference = std::abs(a - b);
  return (a < b ? a : b) - kCorrections[difference < kNNSoftRange ? difference : kNNSoftRange];
}

// The components of a state in one parameter set.
struct NNMixture {
  std::uint32_t dims = 0;
  std::uint32_t components = 0;
  const std::uint8_t* means = nullptr;        // components * dims
  const std::uint16_t* precisions = nullptr;  // components * dims
  const std::int16_t* constants = nullptr;    // components
};

inline constexpr std::uint32_t kNNBlockComponents = 16;
inline constexpr std::uint32_t kNNBlockAlignment = 64;

constexpr std::uint32_t NbrNNBlocks(const NNMixture& mixture) {
  return (mixture.components + kNNBlockComponents - 1) / kNNBlockComponents;
}
// A multiple of kNNBlockAlignment.
std::size_t NNBlockSize(std::uint32_t dims) noexcept;

// 16-bit values in a row of features, as the kernels take it: the features, the number of far
// pairs, and which these are.
std::size_t NNRowSize(std::uint32_t dims) noexcept;

// Differences whose squares have 15 bits.
inline constexpr std::int32_t kNNNearDifference = 181;

// Whether the distances of all components can be added up in 32 bits, whatever the features are.
bool NNBlockFits(const NNMixture& mixture) noexcept;

// Lays out the components from `first` on, as far as they exist.
void LayOutNNBlock(const NNMixture& mixture, std::uint32_t first, std::byte* block) noexcept;

struct NNBlockKernels {
  static constexpr std::uint32_t kMaxRows = 10;

  // Combines values[k] with the distances of the block's components from row k, by soft minima in
  // the components' order. Rows lie `stride` values apart.
  // REQUIRES: values has room for 16.
  using Combine = void (*)(const std::byte* block, std::uint32_t dims, const std::uint16_t* rows,
                           std::size_t stride, std::int32_t* values);
  Combine combine[kMaxRows];  // for 1, 2, ... rows

  // Makes a row, NNRowSize() values, from 8-bit features. `lowest` and `highest` say for each
  // dimension which features are less than 182 away from all means. All three are read up to a
  // multiple of 16 dimensions.
  void (*expand)(const std::uint8_t* features, std::uint32_t dims, const std::uint8_t* lowest,
                 const std::uint8_t* highest, std::uint16_t* row);
};

// The fastest kernels for the given vector instructions (SimdSupport()).
const NNBlockKernels& ChooseNNBlockKernels(std::uint32_t simd) noexcept;

}  // namespace tessal
