#include "tessal/distance/model/mixture_unpacking.h"

#include <cstring>

#include "tessal/distance/model/variance_codes.h"

#if defined(__x86_64__)
#include <immintrin.h>
#endif

namespace tessal {
namespace {

// Codes have seven bits, of which valid ones use six; the tables hold all of them, so that values
// can be looked up before they are checked.
struct WideTables {
  std::uint16_t precisions[128] = {};
  std::int8_t logVariances[128] = {};
  constexpr WideTables() {
    for (std::uint32_t code = 0; code < kVarianceCodes; code++) {
      precisions[code] = PRECISION_TABLE[code];
      logVariances[code] = LOGVAR_TABLE[code];
    }
  }
};
constexpr WideTables kTables;

#if defined(__x86_64__)

// The two bytes of the precisions apart, as a shuffle looks them up.
struct ByteTables {
  alignas(16) std::uint8_t low[kVarianceCodes] = {};
  alignas(16) std::uint8_t high[kVarianceCodes] = {};
  constexpr ByteTables() {
    for (std::uint32_t code = 0; code < kVarianceCodes; code++) {
      low[code] = PRECISION_TABLE[code] & 0xFF;
      high[code] = PRECISION_TABLE[code] >> 8;
    }
  }
};
constexpr ByteTables kByteTables;

// Unpacks whole blocks of 16 values and returns how many values these were. A loop over single
// values takes two and a half times as long.
[[gnu::target("sse4.1")]] std::size_t UnpackBlocks(std::span<std::uint16_t> packed,
                                                   std::span<std::uint8_t> means,
                                                   std::uint16_t& allBits) {
  const auto table = [](const std::uint8_t* bytes, std::uint32_t part) {
    return _mm_load_si128(reinterpret_cast<const __m128i*>(bytes) + part);
  };
  const __m128i lowByte = _mm_set1_epi16(0xFF);
  __m128i all = _mm_setzero_si128();
  std::size_t i = 0;
  for (; i + 16 <= packed.size(); i += 16) {
    auto* const at = reinterpret_cast<__m128i*>(packed.data() + i);
    const __m128i a = _mm_loadu_si128(at);
    const __m128i b = _mm_loadu_si128(at + 1);
    all = _mm_or_si128(all, _mm_or_si128(a, b));
    const __m128i negated = _mm_packus_epi16(_mm_and_si128(a, lowByte), _mm_and_si128(b, lowByte));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(means.data() + i),
                     _mm_sub_epi8(_mm_setzero_si128(), negated));

    // A shuffle looks up 16 entries by the low four bits and gives 0 where the top bit is set. For
    // each quarter of the table the saturated sum sets it in the codes of the other quarters.
    const __m128i codes = _mm_packus_epi16(_mm_srli_epi16(a, 9), _mm_srli_epi16(b, 9));
    __m128i low = _mm_setzero_si128();
    __m128i high = _mm_setzero_si128();
    for (std::uint32_t part = 0; part < kVarianceCodes / 16; part++) {
      const __m128i inPart = _mm_sub_epi8(codes, _mm_set1_epi8(static_cast<char>(16 * part)));
      const __m128i index = _mm_adds_epu8(inPart, _mm_set1_epi8(0x70));
      low = _mm_or_si128(low, _mm_shuffle_epi8(table(kByteTables.low, part), index));
      high = _mm_or_si128(high, _mm_shuffle_epi8(table(kByteTables.high, part), index));
    }
    _mm_storeu_si128(at, _mm_unpacklo_epi8(low, high));
    _mm_storeu_si128(at + 1, _mm_unpackhi_epi8(low, high));
  }
  std::uint16_t lanes[8];
  std::memcpy(lanes, &all, sizeof lanes);
  for (const std::uint16_t lane : lanes) allBits |= lane;
  return i;
}

#endif

}  // namespace

void UnpackConstants(const AcModHeader& header, std::span<const std::uint16_t> packed,
                     std::span<const std::uint8_t> weights, std::span<std::int16_t> constants) {
  // Missing tables: no state has components.
  if (header.stateComponentCounts.empty() || header.stateMeanOffsets.empty() ||
      header.stateComponentOffsets.empty()) {
    return;
  }
  for (std::uint32_t state = 0; state < header.nbrMixtureStates; state++) {
    std::size_t value = header.stateMeanOffsets[state];
    std::size_t component = header.stateComponentOffsets[state];
    for (std::uint32_t set = 0; set < header.nbrParamSets; set++) {
      const std::uint32_t size = header.SetSize(set);
      const std::uint32_t count = header.ComponentCount(state, set);
      for (std::uint32_t i = 0; i < count; i++, component++) {
        std::int32_t sum = weights[component];
        for (const std::uint16_t code : packed.subspan(value, size)) {
          sum += kTables.logVariances[code >> 9];
        }
        value += size;
        constants[component] = static_cast<std::int16_t>(sum);
      }
    }
  }
}

bool UnpackMeans(std::span<std::uint16_t> packed, std::span<std::uint8_t> means,
                 [[maybe_unused]] std::uint32_t simd) {
  std::uint16_t all = 0;
  std::size_t i = 0;
#if defined(__x86_64__)
  if ((simd & kSimdSse) != 0) i = UnpackBlocks(packed, means, all);
#endif
  for (; i < packed.size(); i++) {
    const std::uint16_t value = packed[i];
    all |= value;
    means[i] = static_cast<std::uint8_t>(-value);
    packed[i] = kTables.precisions[value >> 9];
  }
  return all >> 9 < kVarianceCodes;
}

}  // namespace tessal
