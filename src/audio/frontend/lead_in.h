// Streams often begin with digital silence: zeros, or a value that is stuck. It is no background to
// learn noise from.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace tessal {

class LeadInDetector {
 public:
  // `isOff`: everything counts as sound.
  void Start(bool isOff) noexcept {
    isDetecting_ = !isOff;
    nbrConstant_ = 0;
  }
  bool isDetecting() const noexcept { return isDetecting_; }

  // Says, once, how many frames of nothing came before the sound, or before it gave up.
  // REQUIRES: isDetecting().
  std::optional<std::uint32_t> Push(std::span<const std::int16_t> samples) noexcept {
    if (!HasRun(samples)) {
      isDetecting_ = false;
      return nbrConstant_;
    }
    if (++nbrConstant_ <= kMostFrames) return std::nullopt;
    isDetecting_ = false;
    return 0;
  }

 private:
  static constexpr std::uint32_t kMostFrames = 15;

  // Of equal samples, a quarter of the frame long.
  static bool HasRun(std::span<const std::int16_t> samples) noexcept {
    const std::size_t needed = samples.size() / 4;
    std::size_t run = 1;
    for (std::size_t i = 1; i < samples.size() && run < needed; ++i) {
      run = samples[i] == samples[i - 1] ? run + 1 : 1;
    }
    return run >= needed;
  }

  bool isDetecting_ = false;
  std::uint32_t nbrConstant_ = 0;
};

}  // namespace tessal
