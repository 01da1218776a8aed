/*
 * Computes the triangular weights that gather values of a spectrum into bands spaced evenly in
 * mel, for each rate and layout. MakeBands places the edges, MakeBand turns three of them into
 * whole-number weights with a shift, and GetBands builds the whole table on its first call and
 * hands out views of it.
 */
#include "fxnet/modules/band_layout.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace tessal {
namespace {

struct Range {
  std::uint16_t first, last;  // values of the spectrum
};
// Indexed by rate, as are the rows below, so both depend on the order of the FxRate values.
constexpr std::size_t kNbrBands[] = {24, 30, 34};
constexpr Range kRanges[3][kNbrBandLayouts] = {{{9, 118}, {9, 112}, {10, 123}, {12, 128}},
                                               {{4, 128}, {4, 121}, {4, 128}, {5, 128}},
                                               {{3, 128}, {3, 128}, {3, 128}, {4, 128}}};

// Speech detectors compare levels with fixed thresholds, so this decides what counts as quiet.
constexpr double kPeak = 22;
// Sums of products of weights and powers stay within 32 bits: powers have 24.
constexpr double kMostWeight = 256;
constexpr int kMostShift = 5;

// Pitch as people hear it.
double ToMel(double hz) { return 1127 * std::log1p(hz / 700); }
double ToHz(double mel) { return 700 * std::expm1(mel / 1127); }

// Edges are in values of the spectrum and may be fractional. The weight rises from `left` to its
// peak at `centre` and falls to zero at `right`, which is itself left out.
Band MakeBand(double left, double centre, double right) {
  Band band{};
  std::vector<double> triangle;
  double sum = 0;
  for (auto bin = static_cast<std::uint32_t>(std::ceil(left)); bin < right && bin < kSpectrumSize;
       ++bin) {
    const double height =
        bin < centre ? (bin - left) / (centre - left) : (right - bin) / (right - centre);
    if (triangle.empty()) band.start = static_cast<std::uint16_t>(bin);
    triangle.push_back(kPeak * height);
    sum += triangle.back();
  }
  // Rounding adds up to half for each weight.
  while (band.shift < kMostShift &&
         sum * (2 << band.shift) + static_cast<double>(triangle.size()) / 2 <= kMostWeight) {
    // The condition looked at the sum one shift further on. Two weights with a sum of 22 give 45,
    // 89 and 177, which pass, then 353, which doesn't: the shift is 3.
    ++band.shift;
  }
  for (const double weight : triangle) {
    band.weights.push_back(static_cast<std::uint16_t>(std::lround(weight * (1 << band.shift))));
  }
  band.padded.assign(band.weights.begin(), band.weights.end());
  // Filled with zeros up to a multiple of kPadding, which leaves sums unchanged; `weights` keeps
  // the true count.
  band.padded.resize((band.padded.size() + Band::kPadding - 1) / Band::kPadding * Band::kPadding);
  return band;
}

std::vector<Band> MakeBands(std::size_t rate, std::size_t layout) {
  // At 16000 Hz a value is 62.5 Hz wide, so value 128 lies at 8000 Hz, half the rate.
  const double hzPerValue = HzOf(static_cast<FxRate>(rate)) / 256.0;
  const Range range = kRanges[rate][layout];
  // Starting 0.1 below `first` gives that value a small weight instead of zero; ending at `last +
  // 1` keeps `last` inside.
  const double low = ToMel((range.first - 0.1) * hzPerValue);
  const double high = ToMel((range.last + 1) * hzPerValue);
  const std::size_t nbrBands = kNbrBands[rate];
  // Band i uses edges i to i + 2, so neighbours overlap: 24 bands need 26 edges, 25 equal steps in
  // mel.
  const auto edge = [&](std::size_t i) {
    return ToHz(low + (high - low) * static_cast<double>(i) / static_cast<double>(nbrBands + 1)) /
           hzPerValue;
  };
  std::vector<Band> bands;
  for (std::size_t i = 0; i < nbrBands; ++i) {
    // The lowest bands would fall between two values.
    const double centre = edge(i + 1);
    // At least 1.2 to either side makes a width of 2.4 or more, which spans at least two whole
    // values.
    bands.push_back(
        MakeBand(std::min(edge(i), centre - 1.2), centre, std::max(edge(i + 2), centre + 1.2)));
  }
  return bands;
}

}  // namespace

// `layout` isn't checked and must be below kNbrBandLayouts. The table is static, so the spans stay
// good until the program exits.
std::span<const Band> GetBands(FxRate rate, std::size_t layout) {
  static const auto bands = [] {
    std::array<std::array<std::vector<Band>, kNbrBandLayouts>, 3> all;
    for (std::size_t r = 0; r < all.size(); ++r) {
      for (std::size_t l = 0; l < kNbrBandLayouts; ++l) all[r][l] = MakeBands(r, l);
    }
    return all;
  }();
  return bands[static_cast<std::size_t>(rate)][layout];
}

}  // namespace tessal
