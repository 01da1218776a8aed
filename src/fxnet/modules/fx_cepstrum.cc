#include "fxnet/modules/fx_cepstrum.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "platform/vector_clones.h"
#include "platform/wrap.h"

namespace tessal {
namespace {

TESSAL_VECTOR_CLONES
void Round(std::span<const std::int32_t> sums, std::int16_t* rounded) noexcept {
  constexpr int kShift = 15;
  for (std::size_t k = 0; k < sums.size(); ++k) {
    rounded[k] = Saturate<std::int16_t>((sums[k] + (1 << (kShift - 1))) >> kShift);
  }
}

}  // namespace

FxCepstrum::FxCepstrum(FxRate rate) : FxModule(1, 1) {
  SetInputSize(0, 2 * FactsOf(rate).nbrBands);
  SetOutputSize(0, 2 * FactsOf(rate).nbrCepstra);
  // A quarter wave, from which all other values follow, so that equal angles have equal weights.
  const std::size_t m = FactsOf(rate).nbrCepstra;
  const auto cosine = [m](std::size_t i) {
    const double angle = std::numbers::pi * static_cast<double>(i) / (2.0 * static_cast<double>(m));
    return static_cast<std::int16_t>(
        std::lround(65536.0 / static_cast<double>(m) * std::cos(angle)));
  };
  std::vector<std::int16_t> weights;
  for (std::size_t k = 0; k < m; ++k) {
    weights.resize(weights.size() + FactsOf(rate).nbrBands - m);  // bands that don't count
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
      weights.push_back(weight);
    }
  }
  weights_ = FxMatrix(weights, FactsOf(rate).nbrBands);
}

void FxCepstrum::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    if (auto* const out = Append<std::int16_t>(0)) {
      Round(weights_.Multiply(inputs.As<std::int16_t>(0)), out);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal
