// Tells whether the speech has changed since a reference frame.
//
// While it has not, kernels may go on with the mixture components that were best in that frame.
#pragma once

#include <array>
#include <cstdint>
#include <cstring>

#include "tessal/distance/scoring/squared_distance.h"

namespace tessal {

class ChangeDetector {
 public:
  static constexpr std::uint32_t kFeatures = 16;  // the first ones are compared

  // The squared distance from which on a frame of the recording pass counts as changed.
  std::int32_t limit() const noexcept { return limit_; }
  void SetLimit(std::int32_t limit) noexcept { limit_ = limit; }
  // Puts the limit of the other passes in its place, or what was there before.
  void ForceLimit(bool on) noexcept {
    if (on) savedLimit_ = limit_;
    limit_ = on ? kOtherLimit : savedLimit_;
  }

  // True when the frame has changed, or does not follow the last one (`adjacent`). It is then the
  // new reference.
  [[nodiscard]] bool Check(const std::uint8_t* features, bool recording, bool adjacent) noexcept {
    const auto distance =
        static_cast<std::int32_t>(SquaredDistance(features, reference_.data(), kFeatures));
    if (adjacent && distance < (recording ? limit_ : kOtherLimit)) return false;
    std::memcpy(reference_.data(), features, kFeatures);
    return true;
  }

  std::array<std::uint8_t, kFeatures>& reference() noexcept { return reference_; }
  const std::array<std::uint8_t, kFeatures>& reference() const noexcept { return reference_; }

 private:
  static constexpr std::int32_t kOtherLimit = 3000;

  std::int32_t limit_ = 7000;
  std::int32_t savedLimit_ = 7000;
  std::array<std::uint8_t, kFeatures> reference_{};
};

}  // namespace tessal
