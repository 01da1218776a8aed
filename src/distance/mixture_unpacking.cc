#include "distance/mixture_unpacking.h"

#include "distance/variance_codes.h"
#include "platform/error.h"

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

// States may share their means, so a small table can describe very many components.
constexpr std::uint64_t kMaxValues = std::uint64_t{1} << 30;

}  // namespace

void UnpackConstants(const AcModHeader& header, std::span<const std::uint16_t> packed,
                     std::span<const std::uint8_t> weights, std::span<std::int16_t> constants) {
  // Missing tables: no state has components.
  if (header.stateComponentCounts.empty() || header.stateMeanOffsets.empty()) return;
  std::uint64_t nbrValues = 0;
  for (std::uint32_t state = 0; state < header.nbrMixtureStates; state++) {
    std::size_t value = header.stateMeanOffsets[state];
    std::size_t component = header.stateComponentOffsets[state];
    for (std::uint32_t set = 0; set < header.nbrParamSets; set++) {
      const std::uint32_t size = header.SetSize(set);
      const std::uint32_t count = header.ComponentCount(state, set);
      nbrValues += std::uint64_t{size} * count;
      if (nbrValues > kMaxValues + packed.size()) throw DataError("Invalid language file");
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

bool UnpackMeans(std::span<std::uint16_t> packed, std::span<std::uint8_t> means) {
  std::uint16_t all = 0;
  for (std::size_t i = 0; i < packed.size(); i++) {
    const std::uint16_t value = packed[i];
    all |= value;
    means[i] = static_cast<std::uint8_t>(-value);
    packed[i] = kTables.precisions[value >> 9];
  }
  return all >> 9 < kVarianceCodes;
}

}  // namespace tessal
