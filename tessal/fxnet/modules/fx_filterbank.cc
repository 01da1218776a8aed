/*
 * Sums the powers of a spectrum into weighted bands, adds a floor and takes logarithms. The first
 * word of a frame is the exponent that its powers share. Process brings powers and floor to one
 * scale, ShiftPowers copies the powers, SumBands adds them up, and FxMath_Log is given the
 * exponent. The number of the layout goes out with the bands of each frame.
 */
#include "tessal/fxnet/modules/fx_filterbank.h"

#include <algorithm>
#include <array>
#include <limits>

#include "tessal/platform/fx_math.h"
#include "tessal/platform/vector_clones.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr std::size_t kMostBands = 34;
using Powers = std::array<std::uint32_t, kSpectrumSize + Band::kMostWeights>;
using Energies = std::array<std::uint32_t, kMostBands>;

TESSAL_VECTOR_CLONES
void ShiftPowers(const std::uint32_t* from, std::uint32_t shift, Powers& to) noexcept {
  for (std::size_t i = 0; i < kSpectrumSize; ++i) to[i] = shift < 32 ? from[i] >> shift : 0;
  // SumBands reads kMostWeights values for each band, however narrow. Near the end of the spectrum
  // it reads these zeros and not past the array.
  for (std::size_t i = kSpectrumSize; i < to.size(); ++i) to[i] = 0;
}

TESSAL_VECTOR_CLONES
void SumBands(const Powers& powers, std::span<const Band> bands, Energies& energies) noexcept {
  for (std::size_t c = 0; c < bands.size(); ++c) {
    const std::uint32_t* const power = &powers[bands[c].start];
    std::uint32_t sum = 0;
    for (std::size_t i = 0; i < Band::kMostWeights; ++i) sum += bands[c].padded[i] * power[i];
    energies[c] = sum;
  }
}

}  // namespace

FxFilterbank::FxFilterbank(FxRate rate, Outputs outputs)
    : FxModule(1, outputs == Outputs::Three ? 3 : 2), settings_{rate} {
  SetInputSize(0, 4 * (kSpectrumSize + 1));
  SetOutputSize(0, 4 * FactsOf(rate).nbrBands);
  SetOutputSize(1, 1);
  if (outputs == Outputs::Three) SetOutputSize(2, 4);
}

void FxFilterbank::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    if (auto* const bands = Append<std::int32_t>(0)) {
      auto* const layout = Append<std::uint8_t>(1);
      auto* const total = nbrOutputs() == 3 ? Append<std::int32_t>(2) : nullptr;
      const auto* const in = inputs.As<std::uint32_t>(0);
      const std::span<const Band> layoutBands = GetBands(settings_.rate, layout_);
      // The floor is scaled like the powers. What it has no room for is taken from them.
      const int room = 30 - FxMath_BitLength(settings_.energyFloor);
      const std::int32_t wanted = static_cast<std::int16_t>(in[0]) - settings_.exponent;
      // With in[0] at -20 and a settings exponent of 5, wanted is -25. If the floor of 1000 takes
      // 10 bits, room is 20: the powers lose 5 bits and the floor becomes 1000 << 20, below 2^30.
      const std::int32_t exponent = std::max(wanted, -room);
      const auto shift = static_cast<std::uint32_t>(exponent - wanted);
      const std::uint32_t floor = exponent >= 0
                                      ? (exponent < 32 ? settings_.energyFloor >> exponent : 0)
                                      : settings_.energyFloor << -exponent;
      Powers powers;
      ShiftPowers(in + 1, shift, powers);
      Energies energies;
      SumBands(powers, layoutBands, energies);
      std::int32_t* out = bands;
      for (std::size_t c = 0; c < layoutBands.size(); ++c) {
        constexpr std::uint32_t kMost = std::numeric_limits<std::uint32_t>::max();
        std::uint32_t energy = energies[c] >> layoutBands[c].shift;
        // Compared before adding, so that the sum stops at the most and does not wrap. At least 1
        // is kept, as 0 has no logarithm.
        energy = energy >= kMost - floor ? kMost : std::max(energy + floor, 1u);
        *out++ = FxMath_Log(energy, exponent);
      }
      if (layout != nullptr) *layout = static_cast<std::uint8_t>(layout_);
      // Made from the finished logarithms, so the floor of each band is in the total.
      if (total != nullptr) *total = FxMath_LogSum({bands, layoutBands.size()});
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal
