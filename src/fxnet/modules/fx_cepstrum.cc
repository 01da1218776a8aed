#include "fxnet/modules/fx_cepstrum.h"

#include <cmath>
#include <numbers>

#include "platform/wrap.h"

namespace tessal {

FxCepstrum::FxCepstrum(const FxParams& params)
    : FxModule(1, 1),
      firstBand_(params.GetUnsigned(3, 1) - 1),
      nbrBands_(params.GetUnsigned(1, 21) - firstBand_),
      nbrCoefficients_(params.GetUnsigned(2, 12) + 1),
      shift_(params.Get(5)) {
  SetInputSize(0, static_cast<std::uint32_t>(2 * (firstBand_ + nbrBands_)));
  SetOutputSize(0, static_cast<std::uint32_t>(2 * nbrCoefficients_));
  // A quarter wave, from which all other values follow, so that equal angles have equal weights.
  const std::size_t m = nbrBands_;
  const auto cosine = [m](std::size_t i) {
    const double angle = std::numbers::pi * static_cast<double>(i) / (2.0 * static_cast<double>(m));
    return static_cast<std::int16_t>(
        std::lround(65536.0 / static_cast<double>(m) * std::cos(angle)));
  };
  for (std::size_t k = 0; k < nbrCoefficients_; ++k) {
    for (std::size_t j = 0; j < m; ++j) {
      const std::size_t i = k * (2 * j + 1) % (4 * m);
      std::int16_t weight = 0;
      if (k == 0) {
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
  }
}

void FxCepstrum::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    if (auto* const out = Append<std::int16_t>(0)) {
      const std::int16_t* const bands = inputs.As<std::int16_t>(0) + firstBand_;
      const std::int16_t* weight = weights_.data();
      for (std::size_t k = 0; k < nbrCoefficients_; ++k) {
        std::int32_t sum = shift_ > 0 ? 1 << (shift_ - 1) : 0;
        for (std::size_t j = 0; j < nbrBands_; ++j) sum = WrapAdd(sum, *weight++ * bands[j]);
        out[k] = Saturate<std::int16_t>(sum >> shift_);
      }
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal
