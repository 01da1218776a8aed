/*
 * Turns a share of a whole into a capped logarithmic cost.
 */
#include "tessal/treectx/spelling/letters.h"

#include "tessal/platform/fx_math.h"

namespace tessal {

std::uint32_t LetterCost(std::uint32_t part, std::uint32_t whole) noexcept {
  // This also keeps a `part` of zero away from the logarithm.
  if (part <= std::uint64_t{whole} * 66 >> 16) return kMaxLetterCost;
  const std::int32_t log = FxMath_Log(part, 0) - FxMath_Log(whole, 0);
  return static_cast<std::uint32_t>((log >> 15) * -868 >> 10);
}

}  // namespace tessal
