#include "fxnet/modules/half_band_decimator.h"

#include "platform/wrap.h"

namespace tessal {
namespace {

// The taps at distance 11, 9, ... 1 from the middle, of 4096: sin(pi k / 2) / (pi k) under a
// Hamming window, scaled so that a constant signal stays as it is. The tap in the middle is 2048.
constexpr std::int32_t kTaps[] = {-11, 31, -79, 172, -377, 1288};
constexpr int kShift = 12;

}  // namespace

void FxHalfbandDecimator::Run(std::span<const std::int16_t> samples,
                              std::span<std::int16_t> output) noexcept {
  for (std::size_t i = 0; i < samples.size() / 2; ++i) {
    const std::int64_t even = samples[2 * i];
    for (std::size_t j = 0; j < kPairs; ++j) {
      line_[(next_ + kLine - 1 - j) % kLine] += even * kTaps[j];
      line_[(next_ + j) % kLine] += even * kTaps[j];
    }
    output[i] = Saturate<std::int16_t>(line_[next_] >> kShift);
    line_[next_] = 0;
    next_ = (next_ + 1) % kLine;
    line_[(next_ + kPairs - 1) % kLine] += std::int64_t{samples[2 * i + 1]} << (kShift - 1);
  }
}

void FxHalfbandDecimator::Reset() noexcept {
  line_.fill(0);
  next_ = 0;
}

}  // namespace tessal
