#include "tessal/distance/scoring/nn_block.h"

#include <algorithm>
#include <cstring>

#include "tessal/platform/system.h"
#include "tessal/platform/wrap.h"

#if defined(__x86_64__)
// GCC 12 reports the deliberately undefined values inside its own intrinsics.
#pragma GCC diagnostic ignored "-Wuninitialized"
#include <immintrin.h>
#endif

namespace tessal {
namespace {

constexpr std::size_t kSumBytes = kNNBlockComponents * sizeof(std::int32_t);
// Of one pair of dimensions.
constexpr std::size_t kPrecisionBytes = kNNBlockComponents * 2 * sizeof(std::uint16_t);
constexpr std::size_t kMeanBytes = kNNBlockComponents * 2;

// Two pairs lie together, so that a block is read from its start to its end: the machine then
// fetches ahead what comes next.
constexpr std::size_t kTwoPairsBytes = 2 * (kPrecisionBytes + kMeanBytes);

constexpr std::size_t PrecisionsAt(std::size_t pair) {
  return 2 * kSumBytes + pair / 2 * kTwoPairsBytes + pair % 2 * kPrecisionBytes;
}
constexpr std::size_t MeansAt(std::size_t pair) {
  return 2 * kSumBytes + pair / 2 * kTwoPairsBytes + 2 * kPrecisionBytes + pair % 2 * kMeanBytes;
}
// With what a number of rows begins.
constexpr std::size_t SumsAt(int rows) { return rows == 1 ? kSumBytes : 0; }

// Components that far apart don't influence each other, not even through one between them.
constexpr std::int32_t kClearDistance = 2 * kNNSoftRange;

// The sum of lanes without a component. Those of components stay below, at a clear distance.
constexpr std::int32_t kNoComponent = 0x7FFFFFFF;
constexpr std::int64_t kLargestSum =
    kNoComponent - (std::int64_t{kClearDistance + 1} << kNNDistanceShift);

// Of dimensions; an even number.
constexpr std::uint32_t NbrPairs(std::uint32_t dims) { return (dims + 3) / 4 * 2; }

// Where the numbers of far pairs begin in an expanded row.
constexpr std::uint32_t FarPairsBegin(std::uint32_t dims) { return (dims + 15) / 16 * 16; }

}  // namespace

std::size_t NNRowSize(std::uint32_t dims) noexcept {
  return FarPairsBegin(dims) + (1 + NbrPairs(dims) + 15) / 16 * 16;
}

std::size_t NNBlockSize(std::uint32_t dims) noexcept { return PrecisionsAt(NbrPairs(dims)); }

bool NNBlockFits(const NNMixture& mixture) noexcept {
  const std::uint8_t* mean = mixture.means;
  const std::uint16_t* precision = mixture.precisions;
  for (std::uint32_t c = 0; c < mixture.components; c++) {
    std::uint32_t all = 0;
    std::int64_t total = 0;
    for (std::uint32_t i = 0; i < mixture.dims; i++) {
      all |= precision[i];
      total += precision[i];
    }
    if (all > 0x7FFF) return false;
    // Without its sign, so that a sum that lacks what AddFarPairs() adds does not wrap either.
    const std::int64_t start = std::abs(std::int64_t{mixture.constants[c]}) << kNNDistanceShift;
    // In most cases the largest difference of all could occur everywhere.
    if (start + total * 255 * 255 > kLargestSum) {
      std::int64_t sum = start;
      for (std::uint32_t i = 0; i < mixture.dims; i++) {
        const std::int64_t difference = std::max<std::int64_t>(mean[i], 255 - mean[i]);
        sum += precision[i] * difference * difference;
      }
      if (sum > kLargestSum) return false;
    }
    mean += mixture.dims;
    precision += mixture.dims;
  }
  return true;
}

void LayOutNNBlock(const NNMixture& mixture, std::uint32_t first, std::byte* block) noexcept {
  std::memset(block, 0, NNBlockSize(mixture.dims));
  auto* const sums = reinterpret_cast<std::int32_t*>(block);
  std::fill_n(sums, kNNBlockComponents, kNoComponent);
  const std::uint32_t count = std::min(kNNBlockComponents, mixture.components - first);
  for (std::uint32_t c = 0; c < count; c++) {
    sums[c] = mixture.constants[first + c] * (1 << kNNDistanceShift);
  }
  for (std::uint32_t i = 0; i < mixture.dims; i++) {
    auto* const means = reinterpret_cast<std::uint8_t*>(block + MeansAt(i / 2)) + i % 2;
    auto* const precisions = reinterpret_cast<std::uint16_t*>(block + PrecisionsAt(i / 2)) + i % 2;
    std::size_t from = std::size_t{first} * mixture.dims + i;
    for (std::uint32_t c = 0; c < count; c++, from += mixture.dims) {
      means[2 * c] = mixture.means[from];
      precisions[2 * c] = mixture.precisions[from];
    }
  }
  // These may wrap around: what is added brings them back.
  std::int32_t* const sumsOfOne = sums + kNNBlockComponents;
  std::copy_n(sums, kNNBlockComponents, sumsOfOne);
  const std::uint16_t* precision = mixture.precisions + std::size_t{first} * mixture.dims;
  for (std::uint32_t c = 0; c < count; c++) {
    for (std::uint32_t i = 0; i < mixture.dims; i++) {
      sumsOfOne[c] = WrapAdd(sumsOfOne[c], *precision++ * 32768);
    }
  }
}

namespace {

// --- plain loops, for machines without the vector instructions below ---

// The compiler makes vector code only of loops of constant length with no other loop in them. Here
// these go over lanes, in which the components' first and second dimensions of a pair take turns,
// as they do in the block: both have sums of their own until the end.
template <int kRows>
void CombinePlain(const std::byte* block, std::uint32_t dims, const std::uint16_t* features,
                  std::size_t stride, std::int32_t* values) {
  constexpr std::uint32_t kLanes = 2 * kNNBlockComponents;
  const std::byte* const end = block + NbrPairs(dims) / 2 * kTwoPairsBytes;
  for (int k = 0; k < kRows; k++) {
    std::uint32_t sums[kLanes] = {};
    const std::uint16_t* row = features + k * stride;
    for (const std::byte* at = block; at != end; at += kTwoPairsBytes) {
#pragma GCC unroll 2
      for (std::uint32_t pair = 0; pair < 2; pair++, row += 2) {
        const auto* const means = reinterpret_cast<const std::uint8_t*>(at + MeansAt(pair));
        const auto* const precisions =
            reinterpret_cast<const std::uint16_t*>(at + PrecisionsAt(pair));
        std::uint16_t x[kLanes / 2];
        for (std::uint32_t i = 0; i < kLanes / 2; i += 2) std::memcpy(x + i, row, 2 * sizeof *x);
#pragma GCC unroll 2
        for (std::uint32_t half = 0; half < kLanes; half += kLanes / 2) {
          // -O3 would unroll this loop before it could make vector code of it.
#pragma GCC unroll 1
          for (std::uint32_t i = 0; i < kLanes / 2; i++) {
            // In 16 bits, as they fit: a vector then holds more of them.
            const auto difference = static_cast<std::uint16_t>(means[half + i] - x[i]);
            const auto square = static_cast<std::uint16_t>(std::uint32_t{difference} * difference);
            sums[half + i] += std::uint32_t{square} * precisions[half + i];
          }
        }
      }
    }
    std::int32_t distances[kNNBlockComponents];
    std::memcpy(distances, block, sizeof distances);
    for (std::uint32_t c = 0; c < kNNBlockComponents; c++) {
      distances[c] += static_cast<std::int32_t>(sums[2 * c] + sums[2 * c + 1]);
    }
    std::int32_t value = values[k];
    for (const std::int32_t sum : distances) {
      const std::int32_t distance = sum >> kNNDistanceShift;
      // Most are too far away to count.
      if (distance < value + kNNSoftRange) value = NNSoftMinimum(value, distance);
    }
    values[k] = value;
  }
}

void ExpandPlain(const std::uint8_t* features, std::uint32_t dims, const std::uint8_t*,
                 const std::uint8_t*, std::uint16_t* __restrict row) {
  for (std::uint32_t i = 0; i < dims; i += 16) std::copy_n(features + i, 16, row + i);
}

constexpr NNBlockKernels kPlain = {
    {CombinePlain<1>, CombinePlain<2>, CombinePlain<3>, CombinePlain<4>, CombinePlain<5>,
     CombinePlain<6>, CombinePlain<7>, CombinePlain<8>, CombinePlain<9>, CombinePlain<10>},
    ExpandPlain};

}  // namespace

#if defined(__x86_64__)

#define TESSAL_AVX2 [[gnu::target("avx2")]]
#define TESSAL_VNNI [[gnu::target("avx512f,avx512bw,avx512vl,avx512vnni")]]

namespace {

constexpr int kVectorRows = 8;

// The distances of a block's components from each row.
using Distances = std::int32_t[NNBlockKernels::kMaxRows][kNNBlockComponents];

// --- soft minima ---

TESSAL_AVX2 inline unsigned LanesBelow(std::int32_t limit, __m256i low, __m256i high) {
  const __m256i limits = _mm256_set1_epi32(limit);
  const __m256i lowBelow = _mm256_cmpgt_epi32(limits, low);
  const __m256i highBelow = _mm256_cmpgt_epi32(limits, high);
  return static_cast<unsigned>(_mm256_movemask_ps(_mm256_castsi256_ps(lowBelow))) |
         static_cast<unsigned>(_mm256_movemask_ps(_mm256_castsi256_ps(highBelow))) << 8;
}

// NNSoftMinimum in every lane.
TESSAL_AVX2 inline __m256i SoftMinima(__m256i a, __m256i b) {
  // The corrections for the differences 1 to 16; 0 has that of 1, and a difference above 16 sets
  // the top bit of its index, which gives 0. So do the upper bytes of each lane.
  const __m256i corrections =
      _mm256_broadcastsi128_si256(_mm_setr_epi8(4, 4, 3, 3, 2, 2, 2, 2, 1, 1, 1, 1, 1, 1, 1, 1));
  const __m256i difference =
      _mm256_min_epu32(_mm256_abs_epi32(_mm256_sub_epi32(a, b)), _mm256_set1_epi32(31));
  const __m256i index = _mm256_add_epi32(_mm256_subs_epu16(difference, _mm256_set1_epi32(1)),
                                         _mm256_set1_epi32(static_cast<std::int32_t>(0x80808070)));
  return _mm256_sub_epi32(_mm256_min_epi32(a, b), _mm256_shuffle_epi8(corrections, index));
}

// The least value up to each lane. Lanes with nothing so far before them look at the first one.
TESSAL_AVX2 inline __m256i LeastSoFar(__m256i values) {
  for (const __m256i before :
       {_mm256_setr_epi32(0, 0, 1, 2, 3, 4, 5, 6), _mm256_setr_epi32(0, 0, 0, 1, 2, 3, 4, 5),
        _mm256_setr_epi32(0, 0, 0, 0, 0, 1, 2, 3)}) {
    values = _mm256_min_epi32(values, _mm256_permutevar8x32_epi32(values, before));
  }
  return values;
}

// For a single row, with the distances of its components. Most of them don't count: those that are
// kNNSoftRange or more above one before them, and those before one that is kClearDistance below all
// before it, so that even their soft minimum is out of its reach. With trained models, one is left
// in half of the cases, and more than three in an eighth. No processor can foresee how many, so
// three are combined in any case.
[[gnu::always_inline]] TESSAL_AVX2 inline std::int32_t CombineRow(std::int32_t value, __m256i low,
                                                                  __m256i high) {
  // The value, the components, and one that is too far away to count.
  alignas(32) std::int32_t room[7 + 1 + kNNBlockComponents + 1];
  std::int32_t* const all = room + 7;
  all[0] = value;
  _mm256_store_si256(reinterpret_cast<__m256i*>(all + 1), low);
  _mm256_store_si256(reinterpret_cast<__m256i*>(all + 9), high);
  all[1 + kNNBlockComponents] = kNNFarAway;

  // How far each component is above the least one before it.
  const __m256i turn = _mm256_setr_epi32(7, 0, 1, 2, 3, 4, 5, 6);
  const __m256i lowTurned = _mm256_permutevar8x32_epi32(low, turn);
  const __m256i highTurned = _mm256_permutevar8x32_epi32(high, turn);
  const __m256i beforeLow = LeastSoFar(_mm256_blend_epi32(lowTurned, _mm256_set1_epi32(value), 1));
  const __m256i beforeHigh =
      _mm256_min_epi32(LeastSoFar(_mm256_blend_epi32(highTurned, lowTurned, 1)),
                       _mm256_permutevar8x32_epi32(beforeLow, _mm256_set1_epi32(7)));
  low = _mm256_sub_epi32(low, beforeLow);
  high = _mm256_sub_epi32(high, beforeHigh);

  const unsigned startsAfresh = LanesBelow(1 - kClearDistance, low, high) << 1 | 1;
  const int first = 31 - __builtin_clz(startsAfresh);
  unsigned left = LanesBelow(kNNSoftRange, low, high) << 1 & (~1u << first);
  __m256i combined = _mm256_set1_epi32(all[first]);
  for (int i = 0; i < 2 || left != 0; i++, left &= left - 1) {
    const int next = __builtin_ctz(left | 2u << kNNBlockComponents);
    combined = SoftMinima(combined, _mm256_set1_epi32(all[next]));
  }
  return _mm256_cvtsi256_si32(combined);
}

// Turns `rows` rows of eight values: columns[i] holds value i of each row. Further lanes repeat the
// last row.
TESSAL_AVX2 inline void Transpose(const std::int32_t* values, int rows, __m256i (&columns)[8]) {
  __m256i a[8], b[8];
#pragma GCC unroll 8
  for (int k = 0; k < 8; k++) {
    b[k] = _mm256_load_si256(
        reinterpret_cast<const __m256i*>(values + std::min(k, rows - 1) * int{kNNBlockComponents}));
  }
#pragma GCC unroll 8
  for (int k = 0; k < 8; k += 2) {
    a[k] = _mm256_unpacklo_epi32(b[k], b[k + 1]);
    a[k + 1] = _mm256_unpackhi_epi32(b[k], b[k + 1]);
  }
#pragma GCC unroll 8
  for (int k = 0; k < 8; k += 4) {
    b[k] = _mm256_unpacklo_epi64(a[k], a[k + 2]);
    b[k + 1] = _mm256_unpackhi_epi64(a[k], a[k + 2]);
    b[k + 2] = _mm256_unpacklo_epi64(a[k + 1], a[k + 3]);
    b[k + 3] = _mm256_unpackhi_epi64(a[k + 1], a[k + 3]);
  }
#pragma GCC unroll 8
  for (int i = 0; i < 4; i++) {
    columns[i] = _mm256_permute2x128_si256(b[i], b[4 + i], 0x20);
    columns[4 + i] = _mm256_permute2x128_si256(b[i], b[4 + i], 0x31);
  }
}

// For several rows: each lane combines the components of its own row, one after the other. That
// takes the same time whatever the distances are.
template <int kRows>
TESSAL_AVX2 void CombineRows(const Distances& distances, std::int32_t* values) {
  constexpr int kVectors = (kRows + kVectorRows - 1) / kVectorRows;
  __m256i columns[kNNBlockComponents][kVectors];
#pragma GCC unroll 2
  for (int v = 0; v < kVectors; v++) {
#pragma GCC unroll 2
    for (int half = 0; half < 2; half++) {
      __m256i turned[8];
      Transpose(distances[v * kVectorRows] + half * 8, kRows - v * kVectorRows, turned);
#pragma GCC unroll 8
      for (int i = 0; i < 8; i++) columns[half * 8 + i][v] = turned[i];
    }
  }
  auto* const vectors = reinterpret_cast<__m256i*>(values);
  __m256i value[kVectors];
#pragma GCC unroll 2
  for (int v = 0; v < kVectors; v++) value[v] = _mm256_loadu_si256(vectors + v);
#pragma GCC unroll 16
  for (auto& column : columns) {
#pragma GCC unroll 2
    for (int v = 0; v < kVectors; v++) value[v] = SoftMinima(value[v], column[v]);
  }
#pragma GCC unroll 2
  for (int v = 0; v < kVectors; v++) _mm256_storeu_si256(vectors + v, value[v]);
}

// --- distances ---

TESSAL_AVX2 inline __m256i SpreadPair(const std::uint16_t* features) {
  std::int32_t pair;
  std::memcpy(&pair, features, sizeof pair);
  return _mm256_set1_epi32(pair);
}

// Of one half of the components.
TESSAL_AVX2 inline __m256i LoadMeans(const std::byte* block, std::size_t pair, int half) {
  const auto* const means = reinterpret_cast<const __m128i*>(block + MeansAt(pair));
  return _mm256_cvtepu8_epi16(_mm_load_si128(means + half));
}
TESSAL_AVX2 inline __m256i LoadPrecisions(const std::byte* block, std::size_t pair, int half) {
  return _mm256_load_si256(reinterpret_cast<const __m256i*>(block + PrecisionsAt(pair)) + half);
}

// Adds what the kernels below leave out of the distances: 65536 times the precision wherever a
// square is 32768 or more.
TESSAL_AVX2 void AddFarPairs(const std::byte* block, std::uint32_t dims, const std::uint16_t* row,
                             std::int32_t* distances) {
  const std::uint16_t* const pairs = row + FarPairsBegin(dims);
  for (int half = 0; half < 2; half++) {
    __m256i sum = _mm256_setzero_si256();
    for (std::uint32_t i = 1; i <= pairs[0]; i++) {
      const __m256i mean = LoadMeans(block, pairs[i], half);
      const __m256i precision = LoadPrecisions(block, pairs[i], half);
      const __m256i difference = _mm256_sub_epi16(mean, SpreadPair(row + 2 * pairs[i]));
      const __m256i topBit = _mm256_srli_epi16(_mm256_mullo_epi16(difference, difference), 15);
      sum = _mm256_add_epi32(sum, _mm256_madd_epi16(topBit, precision));
    }
    auto* const to = reinterpret_cast<__m256i*>(distances) + half;
    _mm256_store_si256(
        to, _mm256_add_epi32(_mm256_load_si256(to), _mm256_slli_epi32(sum, 16 - kNNDistanceShift)));
  }
}

template <int kRows>
TESSAL_AVX2 inline void CombineDistances(const std::byte* block, std::uint32_t dims,
                                         const std::uint16_t* features, std::size_t stride,
                                         Distances& distances, std::int32_t* values) {
  for (int k = 0; kRows != 1 && k < kRows; k++) {  // a single row lacks nothing
    const std::uint16_t* const row = features + k * stride;
    if (row[FarPairsBegin(dims)] != 0) AddFarPairs(block, dims, row, distances[k]);
  }
  if constexpr (kRows <= 2) {
    for (int k = 0; k < kRows; k++) {
      const auto* const vectors = reinterpret_cast<const __m256i*>(distances[k]);
      values[k] = CombineRow(values[k], _mm256_load_si256(vectors), _mm256_load_si256(vectors + 1));
    }
  } else {
    CombineRows<kRows>(distances, values);
  }
}

template <int kRows>
TESSAL_AVX2 void CombineAvx2(const std::byte* block, std::uint32_t dims,
                             const std::uint16_t* features, std::size_t stride,
                             std::int32_t* values) {
  const std::byte* const end = block + NbrPairs(dims) / 2 * kTwoPairsBytes;
  alignas(64) Distances distances;
  // Both halves at once if there are registers for their sums.
  constexpr int kHalves = kRows <= 4 ? 2 : 1;
  for (int first = 0; first < 2; first += kHalves) {
    __m256i sums[kHalves][kRows];
#pragma GCC unroll 2
    for (int h = 0; h < kHalves; h++) {
#pragma GCC unroll 16
      for (__m256i& sum : sums[h]) {
        sum =
            _mm256_load_si256(reinterpret_cast<const __m256i*>(block + SumsAt(kRows)) + first + h);
      }
    }
    const std::uint16_t* row = features;
    for (const std::byte* at = block; at != end; at += kTwoPairsBytes, row += 4) {
#pragma GCC unroll 4
      for (int i = 0; i < 2 * kHalves; i++) {
        const std::size_t pair = i / kHalves;
        const int h = i % kHalves;
        const __m256i mean = LoadMeans(at, pair, first + h);
        const __m256i precision = LoadPrecisions(at, pair, first + h);
#pragma GCC unroll 16
        for (int k = 0; k < kRows; k++) {
          const __m256i difference =
              _mm256_sub_epi16(mean, SpreadPair(row + k * stride + 2 * pair));
          __m256i square = _mm256_mullo_epi16(difference, difference);
          if (kRows == 1) square = _mm256_xor_si256(square, _mm256_set1_epi16(-32768));
          sums[h][k] = _mm256_add_epi32(sums[h][k], _mm256_madd_epi16(square, precision));
        }
      }
    }
#pragma GCC unroll 2
    for (int h = 0; h < kHalves; h++) {
#pragma GCC unroll 16
      for (int k = 0; k < kRows; k++) {
        _mm256_store_si256(reinterpret_cast<__m256i*>(distances[k]) + first + h,
                           _mm256_srai_epi32(sums[h][k], kNNDistanceShift));
      }
    }
  }
  CombineDistances<kRows>(block, dims, features, stride, distances, values);
}

template <int kRows>
TESSAL_VNNI void CombineVnni(const std::byte* block, std::uint32_t dims,
                             const std::uint16_t* features, std::size_t stride,
                             std::int32_t* values) {
  // With few rows, a single sum for each would wait for its last addition.
  constexpr int kSums = kRows <= 2 ? 2 : 1;
  const std::byte* const end = block + NbrPairs(dims) / 2 * kTwoPairsBytes;
  __m512i sums[kSums][kRows];
#pragma GCC unroll 16
  for (int k = 0; k < kRows; k++) {
    sums[0][k] = _mm512_load_si512(block + SumsAt(kRows));
    if (kSums == 2) sums[1][k] = _mm512_setzero_si512();
  }
  const std::uint16_t* row = features;
  for (const std::byte* at = block; at != end; at += kTwoPairsBytes, row += 4) {
#pragma GCC unroll 2
    for (std::uint32_t p = 0; p < 2; p++) {
      const __m512i mean = _mm512_cvtepu8_epi16(
          _mm256_load_si256(reinterpret_cast<const __m256i*>(at + MeansAt(p))));
      const __m512i precision = _mm512_load_si512(at + PrecisionsAt(p));
#pragma GCC unroll 16
      for (int k = 0; k < kRows; k++) {
        std::int32_t pair;
        std::memcpy(&pair, row + k * stride + 2 * p, sizeof pair);
        const __m512i difference = _mm512_sub_epi16(mean, _mm512_set1_epi32(pair));
        __m512i square = _mm512_mullo_epi16(difference, difference);
        if (kRows == 1) square = _mm512_xor_si512(square, _mm512_set1_epi16(-32768));
        __m512i& sum = sums[p % kSums][k];
        sum = _mm512_dpwssd_epi32(sum, square, precision);
      }
    }
  }
#pragma GCC unroll 16
  for (int k = 0; k < kRows; k++) {
    if (kSums == 2) sums[0][k] = _mm512_add_epi32(sums[0][k], sums[1][k]);
  }
  if (kRows == 1) {
    const __m512i e = _mm512_srai_epi32(sums[0][0], kNNDistanceShift);
    values[0] = CombineRow(values[0], _mm512_castsi512_si256(e), _mm512_extracti64x4_epi64(e, 1));
    return;
  }
  alignas(64) Distances distances;
#pragma GCC unroll 16
  for (int k = 0; k < kRows; k++) {
    _mm512_store_si512(distances[k], _mm512_srai_epi32(sums[0][k], kNNDistanceShift));
  }
  CombineDistances<kRows>(block, dims, features, stride, distances, values);
}

TESSAL_AVX2 void Expand(const std::uint8_t* features, std::uint32_t dims,
                        const std::uint8_t* lowest, const std::uint8_t* highest,
                        std::uint16_t* row) {
  const auto load = [](const std::uint8_t* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
  };
  std::uint16_t* const pairs = row + FarPairsBegin(dims);
  std::uint16_t count = 0;
  for (std::uint32_t i = 0; i < dims; i += 16) {
    const __m128i bytes = load(features + i);
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(row + i), _mm256_cvtepu8_epi16(bytes));
    const __m128i inRange = _mm_min_epu8(_mm_max_epu8(bytes, load(lowest + i)), load(highest + i));
    const unsigned far = ~static_cast<unsigned>(_mm_movemask_epi8(_mm_cmpeq_epi8(bytes, inRange)));
    for (unsigned left = (far | far >> 1) & 0x5555; left != 0; left &= left - 1) {
      pairs[++count] = static_cast<std::uint16_t>((i + __builtin_ctz(left)) / 2);
    }
  }
  pairs[0] = count;
}

constexpr NNBlockKernels kAvx2 = {
    {CombineAvx2<1>, CombineAvx2<2>, CombineAvx2<3>, CombineAvx2<4>, CombineAvx2<5>, CombineAvx2<6>,
     CombineAvx2<7>, CombineAvx2<8>, CombineAvx2<9>, CombineAvx2<10>},
    Expand};
constexpr NNBlockKernels kVnni = {
    {CombineVnni<1>, CombineVnni<2>, CombineVnni<3>, CombineVnni<4>, CombineVnni<5>, CombineVnni<6>,
     CombineVnni<7>, CombineVnni<8>, CombineVnni<9>, CombineVnni<10>},
    Expand};

}  // namespace

#endif

const NNBlockKernels& ChooseNNBlockKernels([[maybe_unused]] std::uint32_t simd) noexcept {
#if defined(__x86_64__)
  if ((simd & kSimdAvx2) != 0) return (simd & kSimdVnni) != 0 ? kVnni : kAvx2;
#endif
  return kPlain;
}

}  // namespace tessal
