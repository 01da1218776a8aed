/*
 * Checks that a vector in a CountingResource leaves the global counter alone while one in the
 * default resource raises it, and that an exhausted CountingResource throws.
 */
#include "testing/memory_probes.h"

#include <gtest/gtest.h>

#include <new>
#include <vector>

namespace tessal::testing {
namespace {

TEST(MemoryProbesTest, TellGlobalAllocationsFromOthers) {
  CountingResource memory;
  const std::uint64_t before = NbrGlobalAllocations();
  {
    // The inner scope ends the vector, so its 100 * 4 bytes are back before the check for 0.
    const std::pmr::vector<int> values(100, &memory);
    EXPECT_EQ(memory.bytesInUse, 400u);
  }
  EXPECT_EQ(memory.bytesInUse, 0u);
  EXPECT_EQ(NbrGlobalAllocations(), before);
#ifndef __SANITIZE_ADDRESS__
  const std::pmr::vector<int> inDefaultResource(100);
  EXPECT_EQ(NbrGlobalAllocations(), before + 1);
#endif
  // `last` takes the one allocation left, so the vector after it must throw.
  memory.allocationsLeft = 1;
  const std::pmr::vector<int> last(1, &memory);
  EXPECT_THROW(std::pmr::vector<int>(1, &memory), std::bad_alloc);
}

}  // namespace
}  // namespace tessal::testing
