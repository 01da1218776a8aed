// Smooths one value a frame, by the median of three.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

namespace tessal {

class LastThree {
 public:
  // `empty` is the value of frames that have none.
  explicit LastThree(std::uint32_t empty) noexcept : empty_(empty) { Clear(); }

  void Clear() noexcept { values_.fill(empty_); }
  // The frame has no value until Set.
  void BeginFrame() noexcept { values_ = {values_[1], values_[2], empty_}; }
  void Set(std::uint32_t value) noexcept { values_[2] = value; }
  std::uint32_t Median() const noexcept {
    const auto [low, high] = std::minmax(values_[0], values_[1]);
    return std::clamp(values_[2], low, high);
  }

 private:
  std::uint32_t empty_;
  std::array<std::uint32_t, 3> values_;
};

}  // namespace tessal
