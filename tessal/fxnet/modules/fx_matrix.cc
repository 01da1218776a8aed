#include "tessal/fxnet/modules/fx_matrix.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace tessal {
namespace {

void MultiplyRows(const std::int16_t* weights, std::size_t nbrColumns, const std::int16_t* values,
                  std::span<std::int32_t> sums) noexcept {
  for (std::int32_t& result : sums) {
    std::uint32_t sum = 0;
    for (std::size_t i = 0; i < nbrColumns; ++i) {
      sum += static_cast<std::uint32_t>(weights[i] * values[i]);
    }
    result = static_cast<std::int32_t>(sum);
    weights += nbrColumns;
  }
}

// Row by row, most of the time goes into adding up the parts of a vector. So here these hold the
// sums of as many rows, and the columns are added one after the other: two at a time, since one
// instruction multiplies pairs and adds both products. The weights stand in the order of their use.
constexpr std::size_t kTile = 40;

#if defined(__x86_64__)

[[gnu::target("avx2")]] void MultiplyTile(const std::int16_t* weights, std::size_t nbrPairs,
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

FxMatrix::FxMatrix(std::size_t nbrRows, std::size_t nbrColumns,
                   std::span<const std::int16_t> weights, std::uint32_t simd)
    : nbrRows_(nbrRows),
      nbrColumns_(nbrColumns),
      hasTiles_((simd & kSimdAvx2) != 0),
      sums_((nbrRows_ + kTile - 1) / kTile * kTile) {
  if (!hasTiles_) {
    weights_.assign(weights.begin(), weights.end());
    return;
  }
  const std::size_t width = (nbrColumns + 1) / 2 * 2;
  weights_.resize(sums_.size() * width);
  for (std::size_t row = 0; row < nbrRows_; ++row) {
    std::int16_t* const tile = weights_.data() + row / kTile * kTile * width;
    for (std::size_t column = 0; column < nbrColumns; ++column) {
      tile[(column / 2 * kTile + row % kTile) * 2 + column % 2] =
          weights[row * nbrColumns + column];
    }
  }
}

std::span<const std::int32_t> FxMatrix::Multiply(const std::int16_t* values) noexcept {
  const std::span sums = std::span(sums_).first(nbrRows_);
#if defined(__x86_64__)
  if (hasTiles_) {
    const std::size_t nbrPairs = (nbrColumns_ + 1) / 2;
    for (std::size_t row = 0; row < nbrRows_; row += kTile) {
      MultiplyTile(weights_.data() + row * 2 * nbrPairs, nbrPairs, values, &sums_[row]);
    }
    return sums;
  }
#endif
  MultiplyRows(weights_.data(), nbrColumns_, values, sums);
  return sums;
}

}  // namespace tessal
