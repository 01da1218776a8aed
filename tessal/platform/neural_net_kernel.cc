/*
 * Adds up products of weights and inputs exactly, for a few rows and a batch of inputs at a time.
 * LongestSafeRun studies a layer's weights once and says how many vectors may be summed in 32
 * bits; ChooseNNSumKernel uses that number to pick between a plain loop and an AVX2 version. The
 * AVX2 version gets the same number back with each call and moves its partial sums into 64 bits
 * after so many vectors. Both write the same values into NNSums, so callers need not know which
 * one runs.
 */
#include "tessal/platform/neural_net_kernel.h"

#include <algorithm>

#include "tessal/platform/system.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace tessal {
namespace {

// At the usual level the compiler leaves this loop without vectors, and three times slower.
[[gnu::optimize("O3")]] void SumPlain(const std::int16_t* weights, std::size_t rows,
                                      std::size_t size, const std::int16_t* inputs,
                                      std::size_t stride, std::size_t count, std::size_t,
                                      NNSums* sums) {
  for (std::size_t r = 0; r < rows; r++) {
    const std::int16_t* row = weights + r * size;
    for (std::size_t i = 0; i < count; i++) {
      const std::int16_t* input = inputs + i * stride;
      std::int64_t sum = 0;
      // A product is at most 2^30 in size, from -32768 * -32768, so it fits in 32 bits; the sum is
      // 64 bits wide from the start. That is why this kernel has no use for the safe run and can
      // serve layers where it is 0.
      for (std::size_t k = 0; k < size; k++) sum += std::int32_t{row[k]} * input[k];
      sums->values[r][i] = sum;
    }
  }
}

#if defined(__x86_64__)

// Allows AVX2 in the marked functions only, so the rest of the file still runs on processors
// without it.
#define TESSAL_AVX2 [[gnu::target("avx2")]]

// Keeps one sum for each pair of row and input. Four rows by two inputs are 8 sums, which together
// with two input vectors and one of weights fit in the 16 vector registers.
template <int kRows, int kInputs>
TESSAL_AVX2 void SumTile(const std::int16_t* weights, std::size_t size, const std::int16_t* inputs,
                         std::size_t stride, std::size_t safeRun, std::int64_t* sums) {
  const std::size_t end = (size + kNNVector - 1) / kNNVector * kNNVector;
  __m256i wide[kRows][kInputs];
#pragma GCC unroll 8
  for (auto& row : wide) {
#pragma GCC unroll 8
    for (__m256i& sum : row) sum = _mm256_setzero_si256();
  }
  // The inner loop advances k. A safeRun of 0 would make `stop` equal to k and never end, so
  // ChooseNNSumKernel does not pick this kernel then. With 64 inputs, a run of 4 carries over once
  // and a run of 1 four times.
  for (std::size_t k = 0; k < end;) {
    const std::size_t stop = std::min(end, k + safeRun * kNNVector);
    __m256i narrow[kRows][kInputs];
#pragma GCC unroll 8
    for (auto& row : narrow) {
#pragma GCC unroll 8
      for (__m256i& sum : row) sum = _mm256_setzero_si256();
    }
    for (; k < stop; k += kNNVector) {
      __m256i x[kInputs];
#pragma GCC unroll 8
      for (int i = 0; i < kInputs; i++) {
        x[i] = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(inputs + i * stride + k));
      }
#pragma GCC unroll 8
      for (int r = 0; r < kRows; r++) {
        __m256i w = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(weights + r * size + k));
        // Keeps the compiler from loading it again for each input: loads are what limits the loop.
        if constexpr (kInputs > 1) asm("" : "+x"(w));
#pragma GCC unroll 8
        for (int i = 0; i < kInputs; i++) {
          // Multiplies 16 pairs and adds neighbours, which gives eight 32-bit lanes. IsSafeRun
          // bounds these same lanes.
          narrow[r][i] = _mm256_add_epi32(narrow[r][i], _mm256_madd_epi16(w, x[i]));
        }
      }
    }
#pragma GCC unroll 8
    for (int r = 0; r < kRows; r++) {
#pragma GCC unroll 8
      for (int i = 0; i < kInputs; i++) {
        // The eight lanes are widened with their sign in two halves of four. It doesn't matter
        // which lanes meet in `wide`, since all are added up at the end.
        const __m256i low = _mm256_cvtepi32_epi64(_mm256_castsi256_si128(narrow[r][i]));
        const __m256i high = _mm256_cvtepi32_epi64(_mm256_extracti128_si256(narrow[r][i], 1));
        wide[r][i] = _mm256_add_epi64(wide[r][i], _mm256_add_epi64(low, high));
      }
    }
  }
#pragma GCC unroll 8
  for (int r = 0; r < kRows; r++) {
#pragma GCC unroll 8
    for (int i = 0; i < kInputs; i++) {
      const __m128i half = _mm_add_epi64(_mm256_castsi256_si128(wide[r][i]),
                                         _mm256_extracti128_si256(wide[r][i], 1));
      // Steps of kNNMaxBatch lead from row to row of NNSums::values.
      sums[r * kNNMaxBatch + i] = _mm_cvtsi128_si64(half) + _mm_extract_epi64(half, 1);
    }
  }
}

template <int kRows>
void SumRows(const std::int16_t* weights, std::size_t size, const std::int16_t* inputs,
             std::size_t stride, std::size_t count, std::size_t safeRun, std::int64_t* sums) {
  std::size_t i = 0;
  // Five inputs are done as 2, 2 and 1. A tile counts its inputs from 0, so both `inputs` and
  // `sums` are moved on to input i.
  for (; i + 2 <= count; i += 2) {
    SumTile<kRows, 2>(weights, size, inputs + i * stride, stride, safeRun, sums + i);
  }
  if (i < count) SumTile<kRows, 1>(weights, size, inputs + i * stride, stride, safeRun, sums + i);
}

void SumAvx2(const std::int16_t* weights, std::size_t rows, std::size_t size,
             const std::int16_t* inputs, std::size_t stride, std::size_t count, std::size_t safeRun,
             NNSums* sums) {
  if (rows == kNNMaxRows) {
    SumRows<kNNMaxRows>(weights, size, inputs, stride, count, safeRun, sums->values[0]);
    return;
  }
  // One to three rows are left at the end of a layer, or a single one for ForwardOne, and are done
  // one at a time.
  for (std::size_t r = 0; r < rows; r++) {
    SumRows<1>(weights + r * size, size, inputs, stride, count, safeRun, sums->values[r]);
  }
}

#endif

// Whether each run of `run` vectors can be added up. A vector's pairs of neighbours are summed in
// eight lanes of 32 bits, so it is these lanes that must not overflow.
bool IsSafeRun(const std::int16_t* weights, std::size_t rows, std::size_t size, std::size_t run,
               std::uint64_t limit) noexcept {
  constexpr std::size_t kLanes = kNNVector / 2;
  for (std::size_t r = 0; r < rows; r++, weights += size) {
    // Runs start at the same multiples as in SumTile; a check with other borders would say nothing
    // about the sums formed there.
    for (std::size_t begin = 0; begin < size; begin += run * kNNVector) {
      const std::size_t end = std::min(size, begin + run * kNNVector);
      std::uint64_t lanes[kLanes] = {};
      for (std::size_t k = begin; k < end; k++) {
        const std::int32_t weight = weights[k];
        // Weights 0 and 1 go to lane 0, 14 and 15 to lane 7, 16 and 17 to lane 0 again. Absolute
        // values cover the worst signs that the inputs can have.
        lanes[k / 2 % kLanes] += static_cast<std::uint32_t>(weight < 0 ? -weight : weight);
      }
      if (*std::max_element(lanes, lanes + kLanes) > limit) return false;
    }
  }
  return true;
}

}  // namespace

std::size_t LongestSafeRun(const std::int16_t* weights, std::size_t rows, std::size_t size,
                           std::uint32_t maxInput) noexcept {
  // A lane of weights up to this limit, times maxInput, stays within 2^31 - 1. For 32768 the limit
  // is 65535, so a single pair of weights -32768 is already too much.
  const std::uint64_t limit = 0x7FFFFFFFu / maxInput;
  // Starts with the whole row and halves until the check passes, so the result may be shorter than
  // the longest possible run: after 4 comes 2, not 3. A shorter run only carries over more often.
  std::size_t run = (size + kNNVector - 1) / kNNVector;
  while (run != 0 && !IsSafeRun(weights, rows, size, run, limit)) run /= 2;
  return run;
}

NNSumKernel ChooseNNSumKernel([[maybe_unused]] std::uint32_t simd,
                              [[maybe_unused]] std::size_t safeRun) noexcept {
#if defined(__x86_64__)
  // Both are needed: the processor must have the instructions, and at least one vector must fit in
  // 32 bits.
  if ((simd & kSimdAvx2) != 0 && safeRun != 0) return SumAvx2;
#endif
  return SumPlain;
}

}  // namespace tessal
