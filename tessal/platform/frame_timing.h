// Frames, samples and milliseconds of a stream, and how they convert into each other.
//
// All conversions round to the nearest, with MulDivRound: whoever compares times must use the same
// arithmetic.
#pragma once

#include <cstdint>

namespace tessal {

// a * b / c, rounded to the nearest; 0 when one of them is 0. Keeps to 32 bits on the way, so for
// large products it may differ by 1 from the exact quotient.
std::uint32_t MulDivRound(std::uint32_t a, std::uint32_t b, std::uint32_t c) noexcept;

struct FrameTiming {
  std::uint32_t samplingFrequency = 0;  // Hz
  std::uint32_t frameShift = 0;         // samples from one frame to the next

  std::uint32_t FramesToMs(std::uint32_t frames) const noexcept {
    return MulDivRound(frames, frameShift * 1000, samplingFrequency);
  }
  std::uint32_t MsToFrames(std::uint32_t ms) const noexcept {
    return MulDivRound(ms, samplingFrequency, frameShift * 1000);
  }
  // Times begin anew after 49 days: of all frames with this time, the one nearest to `current`.
  std::uint32_t MsToNearestFrame(std::uint32_t ms, std::uint32_t current) const noexcept {
    const std::uint32_t now = FramesToMs(current);
    const std::uint32_t passed = now - ms;
    return passed <= 0x80000000 ? current - MsToFrames(passed) : current + MsToFrames(ms - now);
  }
  std::uint32_t SamplesToMs(std::uint32_t samples) const noexcept {
    return MulDivRound(samples, 1000, samplingFrequency);
  }
  std::uint32_t MsToSamples(std::uint32_t ms) const noexcept {
    return MulDivRound(ms, samplingFrequency, 1000);
  }
  // 32 bits would hold the samples of three days only.
  std::uint64_t FramesToSamples(std::uint32_t frames) const noexcept {
    return std::uint64_t{frames} * frameShift;
  }
  // Whole frames only; 0 without a frame shift.
  std::uint32_t SamplesToFrames(std::uint64_t samples) const noexcept {
    return frameShift == 0 ? 0 : static_cast<std::uint32_t>(samples / frameShift);
  }

  friend bool operator==(const FrameTiming&, const FrameTiming&) = default;
};

}  // namespace tessal
