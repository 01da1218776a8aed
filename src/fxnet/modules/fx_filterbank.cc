#include "fxnet/modules/fx_filterbank.h"

#include <algorithm>
#include <limits>

#include "platform/fx_math.h"
#include "platform/wrap.h"

namespace tessal {

FxFilterbank::FxFilterbank(const FxParams& params, Outputs outputs)
    : FxModule(1, outputs == Outputs::Three ? 3 : 2),
      rate_(params.rate()),
      energyFloor_(params.GetUnsigned(3, 10)),
      referenceExponent_(params.Get(4)) {
  SetInputSize(0, 4 * (kSpectrumSize + 1));
  SetOutputSize(0, static_cast<std::uint32_t>(4 * GetBands(rate_, 0).size()));
  SetOutputSize(1, 1);
  if (outputs == Outputs::Three) SetOutputSize(2, 4);
}

void FxFilterbank::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    auto* const bands = Append<std::int32_t>(0);
    auto* const layout = Append<std::uint8_t>(1);
    auto* const total = nbrOutputs() == 3 ? Append<std::int32_t>(2) : nullptr;
    if (bands != nullptr) {
      const auto* const in = inputs.As<std::uint32_t>(0);
      // The floor is scaled like the powers. What it has no room for is taken from them.
      const int room = 30 - FxMath_BitLength(energyFloor_);
      const std::int32_t wanted = static_cast<std::int16_t>(in[0]) - referenceExponent_;
      const std::int32_t exponent = std::max(wanted, -room);
      const auto shift = static_cast<std::uint32_t>(exponent - wanted);
      const std::uint32_t floor = exponent >= 0 ? (exponent < 32 ? energyFloor_ >> exponent : 0)
                                                : energyFloor_ << -exponent;
      std::int32_t sum = kLogOfZero;
      std::int32_t* out = bands;
      for (const Band& band : GetBands(rate_, layout_)) {
        std::uint32_t energy = 0;
        for (std::size_t i = 0; i < band.weights.size(); ++i) {
          const std::uint32_t power = in[1 + band.start + i];
          energy += band.weights[i] * (shift < 32 ? power >> shift : 0);
        }
        energy >>= band.shift;
        constexpr std::uint32_t kMost = std::numeric_limits<std::uint32_t>::max();
        energy = energy >= kMost - floor ? kMost : std::max(energy + floor, 1u);
        *out = FxMath_Log(energy, exponent);
        sum = FxMath_LogAddMax(sum, *out++);
      }
      if (layout != nullptr) *layout = static_cast<std::uint8_t>(layout_);
      if (total != nullptr) *total = sum;
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal
