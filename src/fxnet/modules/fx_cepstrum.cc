#include "fxnet/modules/fx_cepstrum.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "platform/vector_clones.h"
#include "platform/wrap.h"

namespace tessal {
namespace {

constexpr std::size_t kMostBands = 48;
constexpr int kShift = 15;

TESSAL_VECTOR_CLONES
void MultiplyRows(const std::int16_t* weights, std::size_t nbrRows,
                  const std::array<std::int16_t, kMostBands>& values,
                  std::int16_t* result) noexcept {
  // Cut in a loop of their own, which leaves this one to vectors.
  std::array<std::int32_t, kMostBands> sums;
  for (std::size_t row = 0; row < nbrRows; ++row, weights += kMostBands) {
    std::int32_t sum = 0;
    for (std::size_t j = 0; j < kMostBands; ++j) sum += weights[j] * values[j];
    sums[row] = sum;
  }
  for (std::size_t row = 0; row < nbrRows; ++row) {
    result[row] = Saturate<std::int16_t>((sums[row] + (1 << (kShift - 1))) >> kShift);
  }
}

}  // namespace

FxCepstrum::FxCepstrum(FxRate rate)
    : FxModule(1, 1),
      firstBand_(FactsOf(rate).nbrBands - FactsOf(rate).nbrCepstra),
      nbrCoefficients_(FactsOf(rate).nbrCepstra) {
  SetInputSize(0, 2 * FactsOf(rate).nbrBands);
  SetOutputSize(0, 2 * FactsOf(rate).nbrCepstra);
  // A quarter wave, from which all other values follow, so that equal angles have equal weights.
  const std::size_t m = nbrCoefficients_;
  const auto cosine = [m](std::size_t i) {
    const double angle = std::numbers::pi * static_cast<double>(i) / (2.0 * static_cast<double>(m));
    return static_cast<std::int16_t>(
        std::lround(65536.0 / static_cast<double>(m) * std::cos(angle)));
  };
  for (std::size_t k = 0; k < nbrCoefficients_; ++k) {
    for (std::size_t j = 0; j < m; ++j) {
      const std::size_t i = k * (2 * j + 1) % (4 * m);
      std::int16_t weight = 0;
      if (k == 0) {  // half as much as the others, which makes it the mean
        weight = static_cast<std::int16_t>(cosine(0) >> 1);
      } else if (i <= m) {
        weight = cosine(i);
      } else if (i <= 2 * m) {
        weight = static_cast<std::int16_t>(-cosine(2 * m - i));
      } else if (i <= 3 * m) {
        weight = static_cast<std::int16_t>(-cosine(i - 2 * m));
      } else {
        weight = cosine(4 * m - i);
      }
      weights_.push_back(weight);
    }
    weights_.resize((k + 1) * kMostBands);
  }
}

void FxCepstrum::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    if (auto* const out = Append<std::int16_t>(0)) {
      // Whole vectors: the places behind the bands have no weight.
      std::array<std::int16_t, kMostBands> bands{};
      std::copy_n(inputs.As<std::int16_t>(0) + firstBand_, nbrCoefficients_, bands.begin());
      MultiplyRows(weights_.data(), nbrCoefficients_, bands, out);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal
