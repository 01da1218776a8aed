#include "fxnet/modules/fx_matrix.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace tessal {
namespace {

// Row by row, most of the time would go into adding up the parts of a vector. So these hold the sums
// of as many rows, and the columns are added one after the other: two at a time, since one
// instruction multiplies pairs and adds both products. The weights stand in the order of their use.
constexpr std::size_t kTile = 40;

void MultiplyPlain(const std::int16_t* weights, std::size_t nbrPairs, const std::int16_t* values,
                   std::int32_t* sums) noexcept {
  std::uint32_t tile[kTile] = {};
  for (std::size_t pair = 0; pair < nbrPairs; ++pair, weights += 2 * kTile) {
    const std::int32_t first = values[2 * pair], second = values[2 * pair + 1];
    for (std::size_t row = 0; row < kTile; ++row) {
      tile[row] += static_cast<std::uint32_t>(weights[2 * row] * first) +
                   static_cast<std::uint32_t>(weights[2 * row + 1] * second);
    }
  }
  for (std::size_t row = 0; row < kTile; ++row) sums[row] = static_cast<std::int32_t>(tile[row]);
}

#if defined(__x86_64__)

[[gnu::target("avx2")]] void MultiplyAvx2(const std::int16_t* weights, std::size_t nbrPairs,
                                          const std::int16_t* values, std::int32_t* sums) noexcept {
  constexpr std::size_t kNbrVectors = kTile / 8;
  __m256i tile[kNbrVectors];
#pragma GCC unroll 5
  for (__m256i& vector : tile) vector = _mm256_setzero_si256();
  const auto* column = reinterpret_cast<const __m256i*>(weights);
  for (std::size_t pair = 0; pair < nbrPairs; ++pair, column += kNbrVectors) {
    const __m256i both = _mm256_broadcastd_epi32(_mm_loadu_si32(values + 2 * pair));
#pragma GCC unroll 5
    for (std::size_t i = 0; i < kNbrVectors; ++i) {
      const __m256i products = _mm256_madd_epi16(_mm256_loadu_si256(column + i), both);
      tile[i] = _mm256_add_epi32(tile[i], products);
    }
  }
#pragma GCC unroll 5
  for (std::size_t i = 0; i < kNbrVectors; ++i) {
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(sums) + i, tile[i]);
  }
}

#endif

}  // namespace

FxMatrix::FxMatrix(std::span<const std::int16_t> weights, std::size_t nbrColumns,
                   std::uint32_t simd)
    : nbrRows_(weights.size() / nbrColumns),
      nbrPairs_((nbrColumns + 1) / 2),
      hasAvx2_((simd & kSimdAvx2) != 0),
      sums_((nbrRows_ + kTile - 1) / kTile * kTile) {
  weights_.resize(sums_.size() * 2 * nbrPairs_);
  for (std::size_t row = 0; row < nbrRows_; ++row) {
    std::int16_t* const tile = &weights_[row / kTile * kTile * 2 * nbrPairs_];
    for (std::size_t column = 0; column < nbrColumns; ++column) {
      tile[(column / 2 * kTile + row % kTile) * 2 + column % 2] =
          weights[row * nbrColumns + column];
    }
  }
}

std::span<const std::int32_t> FxMatrix::Multiply(const std::int16_t* values) noexcept {
  auto* multiply = MultiplyPlain;
#if defined(__x86_64__)
  if (hasAvx2_) multiply = MultiplyAvx2;
#endif
  for (std::size_t row = 0; row < nbrRows_; row += kTile) {
    multiply(&weights_[row * 2 * nbrPairs_], nbrPairs_, values, &sums_[row]);
  }
  return {sums_.data(), nbrRows_};
}

}  // namespace tessal
