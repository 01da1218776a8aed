#include "fxnet/modules/real_transform.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
#include <numbers>

#include "platform/system.h"
#include "platform/wrap.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace tessal {
namespace {

constexpr std::size_t kSize = kNbrTransformBins;
constexpr std::size_t kNbrSteps = 7;
constexpr std::size_t kHalf = kSize / 2;

// sin(2 pi i / 256) * 32768, cut to 32767. A few entries differ from the rounded ones by one; sound
// analysed with them must stay comparable.
class SineTable {
 public:
  SineTable() {
    for (std::size_t i = 0; i < values_.size(); ++i) {
      const double sine = std::sin(2 * std::numbers::pi * static_cast<double>(i) / 256);
      values_[i] = Saturate<std::int16_t>(std::lround(32768 * sine));
    }
    const auto set = [&](std::initializer_list<std::size_t> places, std::int16_t value) {
      for (const std::size_t place : places) values_[place] = value;
    };
    set({9, 119}, 7179);
    set({56, 72}, 32139);
    set({58, 70}, 32414);
    set({60, 68}, 32611);
    set({61, 67}, 32680);
    set({137}, -7179);
    set({184}, -32139);
    set({186}, -32414);
    set({188}, -32611);
    set({189}, -32680);
  }
  std::int16_t Sin(std::size_t i) const noexcept { return values_[i]; }
  std::int16_t Cos(std::size_t i) const noexcept { return values_[i + 64]; }

 private:
  std::array<std::int16_t, 192> values_;
};

std::int16_t Cut(std::int32_t value) noexcept { return static_cast<std::int16_t>(value); }

// Where the steps leave a bin: its bits are reversed.
std::size_t PlaceOf(std::size_t bin) noexcept {
  std::size_t place = 0;
  for (std::size_t bit = 0; bit < kNbrSteps; ++bit) {
    place |= ((bin >> bit) & 1) << (kNbrSteps - 1 - bit);
  }
  return place;
}

void TransformPlain(const std::int16_t* values, TransformBin* bins) {
  static const SineTable table;
  std::array<TransformBin, kSize> z;
  for (std::size_t i = 0; i < kSize; ++i) z[i] = {values[2 * i], values[2 * i + 1]};
  for (std::size_t step = 0; step < kNbrSteps; ++step) {
    const std::size_t half = kHalf >> step;
    for (std::size_t j = 0; j < half; ++j) {
      const std::int32_t c = table.Cos(j << (step + 1));
      const std::int32_t w = table.Sin(j << (step + 1));
      for (std::size_t group = 0; group < kSize; group += 2 * half) {
        TransformBin& a = z[group + j];
        TransformBin& b = z[group + j + half];
        const std::int32_t re = (a.re - b.re) >> 1;
        const std::int32_t im = (a.im - b.im) >> 1;
        a = {Cut((a.re + b.re) >> 1), Cut((a.im + b.im) >> 1)};
        b = {Cut((c * re + w * im) >> 15), Cut((c * im - w * re) >> 15)};
      }
    }
  }
  bins[0] = {Cut(z[0].re + z[0].im), 0};
  for (std::size_t k = 1; k < kSize; ++k) {
    const TransformBin here = z[PlaceOf(k)];
    const TransformBin mirror = z[PlaceOf(kSize - k)];
    const std::int32_t c = table.Cos(k);
    const std::int32_t w = table.Sin(k);
    const std::int32_t a = (here.im + mirror.im) >> 1;
    const std::int32_t b = (here.re - mirror.re) >> 1;
    bins[k] = {Cut(((c * a - w * b) >> 15) + ((mirror.re + here.re) >> 1)),
               Cut(((here.im - mirror.im) >> 1) - ((w * a + c * b) >> 15))};
  }
}

#if defined(__x86_64__)

// For vectors the steps above have one flaw: the partners of a pair move closer together, until
// they share a vector. So here every step reads pairs that are half of all values apart, and writes
// them side by side. That turns the bits of all places by one, which brings the next partners to
// the same distance, and after seven steps everything is where it belongs.
//
// A complex value takes 32 bits. One instruction multiplies it with a pair of factors and adds both
// products.
struct VectorTables {
  VectorTables() {
    const SineTable table;
    for (std::size_t step = 0; step < kNbrSteps; ++step) {
      for (std::size_t i = 0; i < kHalf; ++i) {
        const std::size_t angle = i >> step << (step + 1);
        steps[step].re[i] = {table.Cos(angle), table.Sin(angle)};
        steps[step].im[i] = {Cut(-table.Sin(angle)), table.Cos(angle)};
      }
    }
    for (std::size_t k = 0; k < kSize; ++k) {
      split.re[k] = {table.Cos(k), Cut(-table.Sin(k))};
      split.im[k] = {table.Sin(k), table.Cos(k)};
      places[k] = static_cast<std::uint8_t>(PlaceOf(k));
    }
  }

  template <std::size_t n>
  struct Factors {
    alignas(32) TransformBin re[n], im[n];
  };
  Factors<kHalf> steps[kNbrSteps];
  Factors<kSize> split;
  std::uint8_t places[kSize];
};

#define TESSAL_AVX2 [[gnu::target("avx2")]]

TESSAL_AVX2 __m256i Load(const void* from) {
  return _mm256_loadu_si256(static_cast<const __m256i*>(from));
}
TESSAL_AVX2 void Store(void* to, __m256i values) {
  _mm256_storeu_si256(static_cast<__m256i*>(to), values);
}
// Complex values from their parts, of which the lower 16 bits count.
TESSAL_AVX2 __m256i Join(__m256i re, __m256i im) {
  return _mm256_blend_epi16(re, _mm256_slli_epi32(im, 16), 0xaa);
}

TESSAL_AVX2 void TransformAvx2(const std::int16_t* values, TransformBin* bins) {
  static const VectorTables tables;
  constexpr std::size_t kVector = 8;
  TransformBin buffers[2][kSize];
  const void* from = values;
  for (std::size_t step = 0; step < kNbrSteps; ++step) {
    const auto* const z = static_cast<const TransformBin*>(from);
    TransformBin* const to = buffers[step % 2];
    for (std::size_t i = 0; i < kHalf; i += kVector) {
      const __m256i a = Load(z + i);
      const __m256i b = Load(z + i + kHalf);
      // (a + b) >> 1 and (a - b) >> 1 without a 17th bit.
      const __m256i half = _mm256_srai_epi16(_mm256_xor_si256(a, b), 1);
      const __m256i sum = _mm256_add_epi16(_mm256_and_si256(a, b), half);
      const __m256i difference = _mm256_sub_epi16(half, _mm256_andnot_si256(a, b));
      const __m256i re = _mm256_madd_epi16(difference, Load(&tables.steps[step].re[i]));
      const __m256i im = _mm256_madd_epi16(difference, Load(&tables.steps[step].im[i]));
      const __m256i turned = Join(_mm256_srai_epi32(re, 15), _mm256_srai_epi32(im, 15));
      const __m256i low = _mm256_unpacklo_epi32(sum, turned);
      const __m256i high = _mm256_unpackhi_epi32(sum, turned);
      Store(to + 2 * i, _mm256_permute2x128_si256(low, high, 0x20));
      Store(to + 2 * i + kVector, _mm256_permute2x128_si256(low, high, 0x31));
    }
    from = to;
  }
  // In order, with the first one again at the end: the mirror of bin k is bin 128 - k.
  TransformBin z[kSize + 1];
  for (std::size_t k = 0; k < kSize; ++k) {
    z[k] = static_cast<const TransformBin*>(from)[tables.places[k]];
  }
  z[kSize] = z[0];
  const __m256i backwards = _mm256_setr_epi32(7, 6, 5, 4, 3, 2, 1, 0);
  for (std::size_t k = 0; k < kSize; k += kVector) {
    const __m256i here = Load(z + k);
    const __m256i mirror =
        _mm256_permutevar8x32_epi32(Load(z + kSize + 1 - kVector - k), backwards);
    const __m256i hereRe = _mm256_srai_epi32(_mm256_slli_epi32(here, 16), 16);
    const __m256i hereIm = _mm256_srai_epi32(here, 16);
    const __m256i mirrorRe = _mm256_srai_epi32(_mm256_slli_epi32(mirror, 16), 16);
    const __m256i mirrorIm = _mm256_srai_epi32(mirror, 16);
    const __m256i a = _mm256_srai_epi32(_mm256_add_epi32(hereIm, mirrorIm), 1);
    const __m256i b = _mm256_srai_epi32(_mm256_sub_epi32(hereRe, mirrorRe), 1);
    const __m256i ab = Join(a, b);
    const __m256i re =
        _mm256_add_epi32(_mm256_srai_epi32(_mm256_madd_epi16(ab, Load(&tables.split.re[k])), 15),
                         _mm256_srai_epi32(_mm256_add_epi32(hereRe, mirrorRe), 1));
    const __m256i im =
        _mm256_sub_epi32(_mm256_srai_epi32(_mm256_sub_epi32(hereIm, mirrorIm), 1),
                         _mm256_srai_epi32(_mm256_madd_epi16(ab, Load(&tables.split.im[k])), 15));
    Store(bins + k, Join(re, im));
  }
  bins[0] = {Cut(z[0].re + z[0].im), 0};
}

#endif

}  // namespace

RealTransform ChooseRealTransform(std::uint32_t simd) noexcept {
#if defined(__x86_64__)
  if ((simd & kSimdAvx2) != 0) return TransformAvx2;
#endif
  static_cast<void>(simd);
  return TransformPlain;
}

}  // namespace tessal
