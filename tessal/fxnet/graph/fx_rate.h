// What modules take from the sampling rate.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

namespace tessal {

enum class FxRate : std::uint8_t { Hz8000, Hz11000, Hz16000 };

// One of three values.
template <class T>
constexpr T ByRate(FxRate rate, T at8000, T at11000, T at16000) noexcept {
  return rate == FxRate::Hz8000 ? at8000 : rate == FxRate::Hz11000 ? at11000 : at16000;
}

// What several modules need to know.
struct RateFacts {
  std::uint32_t hz;
  std::uint32_t frameShift;  // samples, until a model says otherwise
  std::uint32_t windowSize;  // samples, around each frame
  std::uint32_t nbrBands;    // of the spectrum
  std::uint32_t nbrCepstra;  // values of a cepstrum, the mean of the bands first
  std::int32_t loudest;      // level of the loudest sound: a natural logarithm in Q25
};

constexpr RateFacts FactsOf(FxRate rate) noexcept {
  return ByRate<RateFacts>(rate, {8000, 96, 200, 24, 24, 862348902},
                           {11000, 110, 256, 30, 29, 875770675},
                           {16000, 192, 400, 34, 34, 895903334});
}

constexpr std::uint32_t HzOf(FxRate rate) noexcept { return FactsOf(rate).hz; }

// Nothing for a rate that no graph works at.
constexpr std::optional<FxRate> RateOf(std::uint32_t hz) noexcept {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    if (HzOf(rate) == hz) return rate;
  }
  return std::nullopt;
}

}  // namespace tessal
