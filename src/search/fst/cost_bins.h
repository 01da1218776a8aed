// Finds out from which cost on there are too many paths, without sorting them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace tessal {

// Counts costs in bins of 2^Shift each. The first one also takes all below it, the last one all
// above it.
template <std::uint32_t Shift>
class CostBins {
 public:
  void Clear() noexcept {
    std::ranges::fill(bins_, 0u);
    count_ = 0;
  }
  void Add(std::int32_t cost, bool counts = true) noexcept {
    const std::uint32_t bin = static_cast<std::uint32_t>(std::max(cost, 0)) >> Shift;
    ++bins_[counts ? std::min(bin, kNbrBins - 1) : kNbrBins];
    count_ += counts;
  }
  std::uint64_t count() const noexcept { return count_; }

  // Up to which cost there are about `wanted`, as if costs lay evenly in their bin. REQUIRES:
  // 0 < wanted < count().
  std::int32_t FindCost(std::uint32_t wanted) const noexcept {
    const Place place = Find(wanted);
    const std::uint64_t part = ((wanted - place.before) << Shift) / bins_[place.bin];
    return static_cast<std::int32_t>((place.bin << Shift) + part);
  }
  // How many there are up to the end of its bin.
  std::uint64_t CountToBinEnd(std::uint32_t wanted) const noexcept {
    const Place place = Find(wanted);
    return place.before + bins_[place.bin];
  }
  // The same cost, with the whole bin.
  std::int32_t FindBinEnd(std::uint32_t wanted) const noexcept {
    return static_cast<std::int32_t>((Find(wanted).bin + 1) << Shift);
  }

 private:
  static constexpr std::uint32_t kNbrBins = 94;

  struct Place {
    std::uint32_t bin;
    std::uint64_t before;
  };
  Place Find(std::uint32_t wanted) const noexcept {
    Place place{0, 0};
    while (place.before + bins_[place.bin] < wanted) place.before += bins_[place.bin++];
    return place;
  }

  std::uint32_t bins_[kNbrBins + 1] = {};  // and one for what doesn't count
  std::uint64_t count_ = 0;
};

}  // namespace tessal
