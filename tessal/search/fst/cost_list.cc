#include "tessal/search/fst/cost_list.h"

#include "tessal/platform/vector_clones.h"

namespace tessal {

TESSAL_VECTOR_CLONES
std::uint32_t CountBelow(std::span<const std::int32_t> costs, std::int32_t limit) noexcept {
  std::uint32_t count = 0;
  for (const std::int32_t cost : costs) count += cost < limit;
  return count;
}

}  // namespace tessal
