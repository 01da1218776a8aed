#include "tessal/fxnet/modules/half_band_decimator.h"

#include <algorithm>

#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

// The taps at distance 11, 9, ... 1 from the middle, of 4096: sin(pi k / 2) / (pi k) under a
// Hamming window, scaled so that a constant signal stays as it is. The tap in the middle is 2048.
constexpr std::int32_t kTaps[] = {-11, 31, -79, 172, -377, 1288};
constexpr int kTapShift = 12;

}  // namespace

void FxHalfbandDecimator::Run(std::span<const std::int16_t> samples,
                              std::span<std::int16_t> output) noexcept {
  const std::size_t size = samples.size() / 2;
  for (std::size_t done = 0; done < size; done += kChunk) {
    RunChunk(&samples[2 * done], std::min(kChunk, size - done), &output[done]);
  }
}

// The odd samples meet the tap in the middle only.
void FxHalfbandDecimator::RunChunk(const std::int16_t* samples, std::size_t count,
                                   std::int16_t* output) noexcept {
  for (std::size_t i = 0; i < count; ++i) {
    even_[kReach + i] = samples[2 * i];
    odd_[kPairs + i] = samples[2 * i + 1];
  }
  for (std::size_t i = 0; i < count; ++i) {
    std::int32_t sum = odd_[i] * (1 << (kTapShift - 1));
    for (std::size_t j = 0; j < kPairs; ++j) {
      sum += kTaps[j] * (even_[i + j] + even_[i + kReach - j]);
    }
    output[i] = Saturate<std::int16_t>(sum >> kTapShift);
  }
  std::copy_n(even_.begin() + static_cast<std::ptrdiff_t>(count), kReach, even_.begin());
  std::copy_n(odd_.begin() + static_cast<std::ptrdiff_t>(count), kPairs, odd_.begin());
}

void FxHalfbandDecimator::Reset() noexcept {
  even_.fill(0);
  odd_.fill(0);
}

}  // namespace tessal
