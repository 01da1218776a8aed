// Finds out from which cost on there are too many paths, without sorting them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace tessal {

// The bin in which there get to be too many paths.
template <std::uint32_t Shift>
struct CostPlace {
  std::uint32_t bin;
  std::uint64_t before;  // how many there are in the bins before it
  std::uint64_t inside;

  // Up to which cost there are about `wanted`, as if costs lay evenly in their bin.
  std::int32_t CostOf(std::uint32_t wanted) const noexcept {
    return static_cast<std::int32_t>((bin << Shift) + ((wanted - before) << Shift) / inside);
  }
  // Where the next bin begins.
  std::int32_t end() const noexcept { return static_cast<std::int32_t>((bin + 1) << Shift); }
};

// Counts costs in bins of 2^Shift each. The first one also takes all below it, the last one all
// above it.
template <std::uint32_t Shift>
class CostBins {
 public:
  static constexpr std::uint32_t kNbrBins = 94;

  void Clear() noexcept {
    std::ranges::fill(bins_, 0u);
    count_ = 0;
  }
  void Add(std::int32_t cost) noexcept {
    const std::uint32_t bin = static_cast<std::uint32_t>(std::max(cost, 0)) >> Shift;
    ++bins_[std::min(bin, kNbrBins - 1)];
    ++count_;
  }
  std::uint64_t count() const noexcept { return count_; }

  // REQUIRES: 0 < wanted < count().
  CostPlace<Shift> Find(std::uint32_t wanted) const noexcept {
    CostPlace<Shift> place{0, 0, bins_[0]};
    while (place.before + place.inside < wanted) {
      place.before += place.inside;
      place.inside = bins_[++place.bin];
    }
    return place;
  }

 private:
  std::uint32_t bins_[kNbrBins] = {};
  std::uint64_t count_ = 0;
};

}  // namespace tessal
