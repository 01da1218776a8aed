// From distances to scores, for models of plain mixtures.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>

#include "tessal/distance/model/ac_mod_header.h"

namespace tessal {

// The distance of a mixture without components.
inline constexpr std::int32_t kFarAway = 0x1000000;

// What a weight term adds to a squared distance.
inline constexpr std::uint32_t kWeightFactor = 80;
inline constexpr std::uint32_t kDistanceShift = 4;

// min(a, b), less a correction where both are near each other: two components that fit equally well
// make a state more likely than one.
inline std::int32_t SoftMinimum(std::int32_t a, std::int32_t b) noexcept {
  static constexpr auto kCorrections = [] {
    std::array<std::int8_t, 76> table{};
    for (std::size_t i = 0; i < table.size(); i++) {
      table[i] = i < 11 ? 20 : i < 24 ? 15 : i < 43 ? 10 : 5;
    }
    return table;
  }();
  const auto difference = static_cast<std::uint32_t>(std::abs(a - b));
  return std::min(a, b) - (difference < kCorrections.size() ? kCorrections[difference] : 0);
}

// The score of a distance, 0 to 1020. Sums are wide: a huge distance must not wrap around and
// become the best score.
class MixtureScale {
 public:
  explicit MixtureScale(const AcModHeader& header) noexcept
      : offset_(header.scoreOffset), shift_((header.scoreShift + 14u) & 31u) {}

  std::int32_t Score(std::int64_t distance) const noexcept {
    return static_cast<std::int32_t>(
        std::clamp<std::int64_t>((offset_ + distance) * 3670 >> shift_, 0, 1020));
  }

 private:
  std::int64_t offset_;
  std::uint32_t shift_;
};

}  // namespace tessal
