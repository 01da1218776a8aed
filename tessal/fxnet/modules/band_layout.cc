#include "tessal/fxnet/modules/band_layout.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <cmath>
#include <limits>
#include <numeric>

namespace tessal {
namespace {

// The edges of the bands are evenly spaced on a scale that follows how people hear pitch: linear up
// to about `bend`, then logarithmic. All in Hz.
struct PitchScale {
  std::size_t nbrBands;
  double low, high, bend;
};
constexpr PitchScale kPitchScales[] = {
    {24, 286.3, 3709.5, 456.5}, {30, 180, 5519, 526}, {34, 177.9, 8416, 491}};

// A shorter vocal tract moves all sound up.
constexpr double kWarps[kNbrBandLayouts] = {1, 0.9466, 1.0403, 1.2398};
// Beyond this, before or after, edges are moved less and less, so that the highest one stays. Only
// the bands for 16000 Hz get there.
constexpr double kLastWarped = 6809;

// Speech detectors compare levels with fixed thresholds, so this decides what counts as quiet.
constexpr double kPeak = 26.2;
// Sums of products of weights and powers stay within 32 bits: powers have 24.
constexpr std::uint32_t kMostWeight = 256;
constexpr int kMostShift = 5;

// In values of the spectrum.
struct Triangle {
  double left, centre, right;

  // The area up to `x`.
  double AreaTo(double x) const noexcept {
    x = std::clamp(x, left, right);
    if (x <= centre) return (x - left) * (x - left) / (2 * (centre - left));
    return (right - left) / 2 - (right - x) * (right - x) / (2 * (right - centre));
  }
};

Band MakeBand(const Triangle& triangle) {
  // A value stands for all sound that is nearer to it than to others.
  std::array<double, kSpectrumSize> heights;
  for (std::size_t i = 0; i < heights.size(); ++i) {
    const auto at = static_cast<double>(i);
    heights[i] = kPeak * (triangle.AreaTo(at + 0.5) - triangle.AreaTo(at - 0.5));
  }
  Band band{};
  band.shift = kMostShift;
  std::array<std::uint16_t, kSpectrumSize> weights;
  for (double scale = 1 << kMostShift;;) {
    std::ranges::transform(heights, weights.begin(), [scale](double height) {
      return static_cast<std::uint16_t>(std::lround(scale * height));
    });
    if (std::accumulate(weights.begin(), weights.end(), 0u) <= kMostWeight) break;
    if (band.shift > 0) {
      --band.shift;
      scale /= 2;
    } else {
      scale *= 0.99;  // the widest bands
    }
  }
  const auto isUsed = [](std::uint16_t weight) { return weight != 0; };
  const auto first = std::ranges::find_if(weights, isUsed);
  const auto last = std::find_if(weights.rbegin(), weights.rend(), isUsed).base();
  band.start = static_cast<std::uint16_t>(first - weights.begin());
  if (first < last) band.weights.assign(first, last);
  assert(band.weights.size() <= band.padded.size());
  std::ranges::copy(band.weights, band.padded.begin());
  return band;
}

std::vector<Band> MakeBands(FxRate rate, std::size_t layout) {
  const PitchScale& scale = kPitchScales[static_cast<std::size_t>(rate)];
  const double hzPerValue = HzOf(rate) / 256.0;
  const double first = std::log1p(scale.low / scale.bend);
  const double last = std::log1p(scale.high / scale.bend);
  const double warp = kWarps[layout];
  const double lastWarped = scale.high > kLastWarped ? kLastWarped / std::max(warp, 1.)
                                                     : std::numeric_limits<double>::infinity();
  const auto edge = [&](std::size_t i) {
    const double part = static_cast<double>(i) / static_cast<double>(scale.nbrBands + 1);
    const double hz = scale.bend * std::expm1(first + (last - first) * part);
    if (hz <= lastWarped) return warp * hz / hzPerValue;
    const double left = (scale.high - hz) / (scale.high - lastWarped);
    return (scale.high - left * (scale.high - warp * lastWarped)) / hzPerValue;
  };
  std::vector<Band> bands;
  for (std::size_t i = 0; i < scale.nbrBands; ++i) {
    bands.push_back(MakeBand({edge(i), edge(i + 1), edge(i + 2)}));
  }
  return bands;
}

// Made when somebody first asks for the rate: most programs have one.
template <FxRate kRate>
std::span<const Band> BandsOf(std::size_t layout) {
  static const auto bands = [] {
    std::array<std::vector<Band>, kNbrBandLayouts> all;
    for (std::size_t l = 0; l < kNbrBandLayouts; ++l) all[l] = MakeBands(kRate, l);
    return all;
  }();
  return bands[layout];
}

}  // namespace

std::span<const Band> GetBands(FxRate rate, std::size_t layout) {
  if (rate == FxRate::Hz8000) return BandsOf<FxRate::Hz8000>(layout);
  if (rate == FxRate::Hz11000) return BandsOf<FxRate::Hz11000>(layout);
  return BandsOf<FxRate::Hz16000>(layout);
}

}  // namespace tessal
