// Streams often begin with digital silence: zeros, or a value that is stuck. It is no background to
// learn noise from.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "tessal/fxnet/modules/equal_samples.h"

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
    if (!HasRunOfEqualSamples(samples)) {
      isDetecting_ = false;
      return nbrConstant_;
    }
    if (++nbrConstant_ <= kMostFrames) return std::nullopt;
    isDetecting_ = false;
    return 0;
  }

 private:
  static constexpr std::uint32_t kMostFrames = 15;

  bool isDetecting_ = false;
  std::uint32_t nbrConstant_ = 0;
};

}  // namespace tessal
