// Halves the sampling rate of 16-bit samples.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace tessal {

// A half-band filter: every second of its 23 taps is 0, but for the one in the middle, and they lie
// symmetrically. So it takes six multiplications for two samples. Passes 3400 of 16000 Hz within
// 1 dB and dampens by 40 dB from 5000 Hz on.
class FxHalfbandDecimator {
 public:
  // Writes one sample for every two; an odd one at the end is ignored.
  // REQUIRES: room for samples.size() / 2.
  void Run(std::span<const std::int16_t> samples, std::span<std::int16_t> output) noexcept;
  void Reset() noexcept;

 private:
  static constexpr std::size_t kPairs = 6;
  static constexpr std::size_t kLine = 2 * kPairs;

  // Sums of outputs that are not complete yet, the next one at next_.
  std::array<std::int64_t, kLine> line_{};
  std::size_t next_ = 0;
};

}  // namespace tessal
