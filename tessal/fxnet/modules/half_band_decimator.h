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
  static constexpr std::size_t kReach = 2 * kPairs - 1;  // outputs that a sample still changes
  static constexpr std::size_t kChunk = 96;

  void RunChunk(const std::int16_t* samples, std::size_t count, std::int16_t* output) noexcept;

  // The last samples of both kinds, and room for a chunk.
  std::array<std::int32_t, kReach + kChunk> even_{};
  std::array<std::int32_t, kPairs + kChunk> odd_{};
};

}  // namespace tessal
