#include "tessal/fxnet/modules/real_transform.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <initializer_list>
#include <numbers>

#include "tessal/platform/system.h"
#include "tessal/platform/wrap.h"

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
// groups of results, twice as long in each step, in turn: first the sums of a group, then what was
// turned. That brings the next partners to the same distance, and the last step leaves the bins in
// their order.
//
// A complex value takes 32 bits. One instruction multiplies it with a pair of factors and adds both
// products. Between the steps a value x is kept as 32767 - x: then the instruction for a mean of
// unsigned values, which rounds up, gives the sum of two halved and rounded down.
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
      split.re[k] = {Cut(-table.Sin(k)), table.Cos(k)};
      split.im[k] = {table.Cos(k), table.Sin(k)};
    }
  }

  template <std::size_t n>
  struct Factors {
    alignas(32) TransformBin re[n], im[n];
  };
  Factors<kHalf> steps[kNbrSteps];
  Factors<kSize> split;
};

#define TESSAL_AVX2 [[gnu::target("avx2")]]

constexpr std::size_t kVector = 8;

TESSAL_AVX2 __m256i Load(const void* from) {
  return _mm256_loadu_si256(static_cast<const __m256i*>(from));
}
TESSAL_AVX2 void Store(void* to, __m256i values) {
  _mm256_storeu_si256(static_cast<__m256i*>(to), values);
}
// x becomes 32767 - x, and that x.
TESSAL_AVX2 __m256i Flip(__m256i values) {
  return _mm256_xor_si256(values, _mm256_set1_epi16(0x7fff));
}
// Real parts from one, imaginary parts from the other.
TESSAL_AVX2 __m256i Join(__m256i re, __m256i im) { return _mm256_blend_epi16(re, im, 0xaa); }

template <std::size_t step>
TESSAL_AVX2 inline void RunStep(const TransformBin* from, const VectorTables& tables,
                                TransformBin* to) {
  for (std::size_t i = 0; i < kHalf; i += kVector) {
    __m256i a = Load(from + i);
    __m256i b = Load(from + i + kHalf);
    if (step == 0) {
      a = Flip(a);
      b = Flip(b);
    }
    const __m256i sum = _mm256_avg_epu16(a, b);
    // (a + b) / 2 - b, and no longer flipped.
    const __m256i difference = _mm256_sub_epi16(b, sum);
    const __m256i re = _mm256_madd_epi16(difference, Load(&tables.steps[step].re[i]));
    const __m256i im = _mm256_madd_epi16(difference, Load(&tables.steps[step].im[i]));
    const __m256i turned = Flip(Join(_mm256_srli_epi32(re, 15), _mm256_slli_epi32(im, 1)));
    constexpr std::size_t kGroup = 1 << step;
    if constexpr (kGroup >= kVector) {
      TransformBin* const group = to + i + i / kGroup * kGroup;
      Store(group, sum);
      Store(group + kGroup, turned);
    } else {
      __m256i low = sum, high = turned;
      if (kGroup == 1) {
        low = _mm256_unpacklo_epi32(sum, turned);
        high = _mm256_unpackhi_epi32(sum, turned);
      } else if (kGroup == 2) {
        low = _mm256_unpacklo_epi64(sum, turned);
        high = _mm256_unpackhi_epi64(sum, turned);
      }
      Store(to + 2 * i, _mm256_permute2x128_si256(low, high, 0x20));
      Store(to + 2 * i + kVector, _mm256_permute2x128_si256(low, high, 0x31));
    }
  }
}

TESSAL_AVX2 void TransformAvx2(const std::int16_t* values, TransformBin* bins) {
  static const VectorTables tables;
  TransformBin z[kSize + 1], other[kSize];
  RunStep<0>(reinterpret_cast<const TransformBin*>(values), tables, z);
  RunStep<1>(z, tables, other);
  RunStep<2>(other, tables, z);
  RunStep<3>(z, tables, other);
  RunStep<4>(other, tables, z);
  RunStep<5>(z, tables, other);
  RunStep<6>(other, tables, z);
  z[kSize] = z[0];  // the mirror of bin k is bin 128 - k
  const __m256i backwards = _mm256_setr_epi32(7, 6, 5, 4, 3, 2, 1, 0);
  for (std::size_t k = 0; k < kSize; k += kVector) {
    const __m256i here = Load(z + k);
    const __m256i mirror =
        _mm256_permutevar8x32_epi32(Load(z + kSize + 1 - kVector - k), backwards);
    const __m256i flippedSum = _mm256_avg_epu16(here, mirror);
    const __m256i difference = _mm256_sub_epi16(mirror, flippedSum);
    const __m256i sum = Flip(flippedSum);
    const __m256i ba = Join(difference, sum);
    const __m256i rest = Join(sum, difference);
    const __m256i re = _mm256_madd_epi16(ba, Load(&tables.split.re[k]));
    const __m256i im = _mm256_madd_epi16(ba, Load(&tables.split.im[k]));
    Store(bins + k, Join(_mm256_add_epi16(rest, _mm256_srli_epi32(re, 15)),
                         _mm256_sub_epi16(rest, _mm256_slli_epi32(im, 1))));
  }
  bins[0] = {Cut(2 * 32767 - z[0].re - z[0].im), 0};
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
