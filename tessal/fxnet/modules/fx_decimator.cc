#include "tessal/fxnet/modules/fx_decimator.h"

#include <algorithm>

#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

// A half-band filter of seven taps, of 65536: every second one is 0, but for the one in the middle.
// An output lies two samples back.
constexpr std::int64_t kMiddle = 32768, kInner = 20805, kOuter = -6787;
constexpr std::size_t kReach = 5;

}  // namespace

FxDecimator::FxDecimator(FxRate rate) : FxModule(1, 1), isHalving_(rate == FxRate::Hz16000) {
  SetFrameShift(FactsOf(rate).frameShift);
}

void FxDecimator::SetFrameShift(std::uint32_t samples) {
  frameSize_ = samples;
  samples_.assign(kReach + frameSize_, 0);
  SetInputSize(0, 2 * frameSize_);
  SetOutputSize(0, 2 * (isHalving_ ? frameSize_ / 2 : frameSize_));
}

void FxDecimator::Restart() noexcept { std::ranges::fill(samples_, std::int16_t{0}); }

void FxDecimator::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    const std::int16_t* const in = inputs.As<std::int16_t>(0);
    if (auto* const out = Append<std::int16_t>(0)) {
      if (isHalving_) {
        const std::size_t nbrPairs = frameSize_ / 2;
        std::copy_n(in, 2 * nbrPairs, samples_.begin() + kReach);
        for (std::size_t k = 0; k < nbrPairs; ++k) {
          const std::int16_t* const s = &samples_[2 * k];  // five samples before the pair
          out[k] = Saturate<std::int16_t>(
              (kMiddle * s[3] + kInner * (s[2] + s[4]) + kOuter * (s[0] + s[6])) >> 16);
        }
        std::copy_n(samples_.begin() + static_cast<std::ptrdiff_t>(2 * nbrPairs), kReach,
                    samples_.begin());
      } else {
        std::copy_n(in, frameSize_, out);
      }
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal
