// Overlapping bands of a spectrum of 129 values, narrow ones for low frequencies. Each rate has
// four layouts, for speakers with longer and shorter vocal tracts.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/fx_rate.h"

namespace tessal {

inline constexpr std::uint32_t kSpectrumSize = 129;
inline constexpr std::size_t kNbrBandLayouts = 4;

struct Band {
  std::uint16_t start;
  // Of the values from there on. Divided by 2^shift they are a triangle.
  std::vector<std::uint16_t> weights;
  std::uint8_t shift;

  // The weights again, with zeros behind them. No band is wider, and a loop that always takes as
  // many steps is faster than a shorter one.
  static constexpr std::size_t kMostWeights = 24;
  std::array<std::uint32_t, kMostWeights> padded;
};

// As many bands as the rate has channels. REQUIRES: layout < kNbrBandLayouts.
std::span<const Band> GetBands(FxRate rate, std::size_t layout);

}  // namespace tessal
