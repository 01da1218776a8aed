// The squared Euclidean distance of two rows of 8-bit values, on which plain mixtures, the filler
// and the change detector are built.
//
// On x86 it is summed in four lanes with instructions that every 64-bit machine has. Summed up
// after each block, as compilers do with the plain loop, it takes twice the time.
#pragma once

#include <cstdint>

#if defined(__x86_64__)
#include <emmintrin.h>
#endif

namespace tessal {

#if defined(__x86_64__)
// The squared differences of 16 values, added up in groups of four.
inline __m128i SquaredDifferences(__m128i a, __m128i b) noexcept {
  const __m128i zero = _mm_setzero_si128();
  const __m128i low = _mm_sub_epi16(_mm_unpacklo_epi8(a, zero), _mm_unpacklo_epi8(b, zero));
  const __m128i high = _mm_sub_epi16(_mm_unpackhi_epi8(a, zero), _mm_unpackhi_epi8(b, zero));
  return _mm_add_epi32(_mm_madd_epi16(low, low), _mm_madd_epi16(high, high));
}
#endif

// Exact for up to 65535 dimensions. `dims` may be an integral_constant, which unrolls the loop.
template <class Dims>
std::uint32_t SquaredDistance(const std::uint8_t* a, const std::uint8_t* b, Dims dims) noexcept {
  std::uint32_t sum = 0;
  std::uint32_t i = 0;
#if defined(__x86_64__)
  const auto load16 = [](const std::uint8_t* p) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(p));
  };
  const auto load8 = [](const std::uint8_t* p) {
    return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(p));
  };
  __m128i sums = _mm_setzero_si128();
  for (; i + 16 <= dims; i += 16) {
    sums = _mm_add_epi32(sums, SquaredDifferences(load16(a + i), load16(b + i)));
  }
  if (i + 8 <= dims) {
    sums = _mm_add_epi32(sums, SquaredDifferences(load8(a + i), load8(b + i)));
    i += 8;
  }
  if (i < dims && dims >= 8) {
    // The last 8 once more, without those that were counted.
    const __m128i counted = _mm_cvtsi32_si128(static_cast<int>((i + 8 - dims) * 8));
    sums = _mm_add_epi32(sums, SquaredDifferences(_mm_srl_epi64(load8(a + dims - 8), counted),
                                                  _mm_srl_epi64(load8(b + dims - 8), counted)));
    i = dims;
  }
  sums = _mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0x4E));
  sums = _mm_add_epi32(sums, _mm_shuffle_epi32(sums, 0xB1));
  sum = static_cast<std::uint32_t>(_mm_cvtsi128_si32(sums));
#endif
  for (; i < dims; i++) {
    const std::int32_t difference = a[i] - b[i];
    sum += static_cast<std::uint32_t>(difference * difference);
  }
  return sum;
}

}  // namespace tessal
