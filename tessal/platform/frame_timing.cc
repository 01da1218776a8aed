#include "tessal/platform/frame_timing.h"

#include <algorithm>

namespace tessal {

std::uint32_t MulDivRound(std::uint32_t a, std::uint32_t b, std::uint32_t c) noexcept {
  if (a == 0 || b == 0 || c == 0) return 0;
  std::uint32_t small = std::min(a, b);
  const std::uint32_t large = std::max(a, b);
  const std::uint32_t whole = large / c * small;
  std::uint32_t rest = large % c;
  if (rest < (0xFFFFFFFF - c / 2) / small) return (rest * small + c / 2) / c + whole;
  if (small >= c) return MulDivRound(small, rest, c) + whole;
  // Too large for 32 bits: halve both sides of the quotient until it fits.
  while (rest > 0xFFFFFFFF / small) {
    std::uint32_t& larger = rest <= small ? small : rest;
    larger = larger / 2 + larger % 2;
    c = c / 2 + c % 2;
  }
  return rest * small / c + whole;
}

}  // namespace tessal
