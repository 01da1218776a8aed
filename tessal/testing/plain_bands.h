// Spectral bands in floating point, as their definition says.
#pragma once

#include <cmath>
#include <complex>
#include <numbers>
#include <span>
#include <vector>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/fxnet/modules/band_layout.h"
#include "tessal/fxnet/modules/fx_filterbank.h"

namespace tessal::testing {

// The energies of a segment of samples, from its first one on.
template <class Sample>
std::vector<double> FindBandEnergies(FxRate rate, std::size_t layout,
                                     const AnalysisWindowSection& window, const Sample* segment) {
  const std::size_t size = FactsOf(rate).windowSize;
  std::vector<double> powers(kSpectrumSize);  // the last one isn't used
  for (std::size_t k = 0; k + 1 < kSpectrumSize; ++k) {
    std::complex<double> sum = 0;
    for (std::size_t j = 0; j < size; ++j) {
      const double angle = -2 * std::numbers::pi * static_cast<double>(j * k % 256) / 256;
      sum += window.values[j] / 32768.0 * segment[j] * std::polar(1.0, angle);
    }
    powers[k] = std::norm(sum);
  }
  const FilterbankSettings settings{rate};
  std::vector<double> energies;
  for (const Band& band : GetBands(rate, layout)) {
    double energy = 0;
    for (std::size_t i = 0; i < band.weights.size(); ++i) {
      energy += std::ldexp(band.weights[i], -band.shift) * powers[band.start + i];
    }
    energies.push_back(std::ldexp(energy, -settings.exponent) + settings.energyFloor);
  }
  return energies;
}

}  // namespace tessal::testing
