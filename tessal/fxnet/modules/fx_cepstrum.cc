/*
 * Turns the bands of a frame into cepstral coefficients with one matrix product. The constructor
 * works out all cosine weights in fixed point; Process multiplies each frame by them, and Round
 * brings the sums back to 16 bits.
 */
#include "tessal/fxnet/modules/fx_cepstrum.h"

#include <cmath>
#include <numbers>
#include <vector>

#include "tessal/platform/vector_clones.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

TESSAL_VECTOR_CLONES
void Round(std::span<const std::int32_t> sums, std::int16_t* rounded) noexcept {
  constexpr int kShift = 15;
  for (std::size_t k = 0; k < sums.size(); ++k) {
    // The weights hold 2/m as 65536/m, so 15 bits have to go. Half a unit is added first: 16384
    // gives 1, 16383 gives 0.
    rounded[k] = Saturate<std::int16_t>((sums[k] + (1 << (kShift - 1))) >> kShift);
  }
}

}  // namespace

FxCepstrum::FxCepstrum(FxRate rate) : FxModule(1, 1) {
  SetInputSize(0, 2 * FactsOf(rate).nbrBands);
  SetOutputSize(0, 2 * FactsOf(rate).nbrCepstra);
  // A wave of four equal quarters, so that equal angles have equal weights.
  const std::size_t m = FactsOf(rate).nbrCepstra;
  // The last place is written only for symmetry, by i = 0, as reads go modulo 4m.
  std::vector<std::int16_t> wave(4 * m + 1);
  for (std::size_t i = 0; i <= m; ++i) {
    const double angle = std::numbers::pi * static_cast<double>(i) / (2.0 * static_cast<double>(m));
    wave[i] = wave[4 * m - i] =
        static_cast<std::int16_t>(std::lround(65536.0 / static_cast<double>(m) * std::cos(angle)));
    wave[2 * m - i] = wave[2 * m + i] = static_cast<std::int16_t>(-wave[i]);
  }
  std::vector<std::int16_t> weights;
  for (std::size_t k = 0; k < m; ++k) {
    weights.resize(weights.size() + FactsOf(rate).nbrBands - m);  // bands that don't count
    // For m = 4 and k = j = 3: 21 % 16 = 5, and wave[5] is -wave[3].
    for (std::size_t j = 0; j < m; ++j) weights.push_back(wave[k * (2 * j + 1) % (4 * m)]);
  }
  // Half as much as the others, which makes the first one the mean.
  for (std::size_t j = 0; j < FactsOf(rate).nbrBands; ++j) weights[j] >>= 1;
  weights_ = FxMatrix(m, FactsOf(rate).nbrBands, weights);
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
