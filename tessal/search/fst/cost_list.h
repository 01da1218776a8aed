// Finds out from which cost on there are too many paths, as CostBins does, when all costs stand in
// one list. It counts a few times how many lie below some cost: a processor compares eight at once,
// but puts only one at a time into its bin.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "tessal/search/fst/cost_bins.h"

namespace tessal {

std::uint32_t CountBelow(std::span<const std::int32_t> costs, std::int32_t limit) noexcept;

template <std::uint32_t Shift>
class CostList {
 public:
  // `count`: how many costs there are. What else stands in the list is larger than any of them.
  CostList(std::span<const std::int32_t> costs, std::uint32_t count) noexcept
      : costs_(costs), count_(count) {}

  std::uint64_t count() const noexcept { return count_; }
  CostPlace<Shift> Find(std::uint32_t wanted) const noexcept {
    constexpr std::uint32_t kLast = CostBins<Shift>::kNbrBins - 1;
    std::uint32_t before = 0;   // in the bins before `first`
    std::uint32_t to = count_;  // up to the end of `last`
    std::uint32_t first = 0;
    std::uint32_t last = kLast;
    while (first < last) {
      const std::uint32_t middle = (first + last) / 2;
      const std::uint32_t nbr =
          CountBelow(costs_, static_cast<std::int32_t>((middle + 1) << Shift));
      if (nbr < wanted) {
        first = middle + 1;
        before = nbr;
      } else {
        last = middle;
        to = nbr;
      }
    }
    return {first, before, to - before};
  }

 private:
  std::span<const std::int32_t> costs_;
  std::uint32_t count_;
};

}  // namespace tessal
