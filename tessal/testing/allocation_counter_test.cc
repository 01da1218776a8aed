/*
 * Checks that a CountingResource and the global operator new count apart from each other, and that
 * a resource fails after its limit.
 */
#include "tessal/testing/allocation_counter.h"

#include <gtest/gtest.h>

#include <new>
#include <vector>

namespace tessal::testing {
namespace {

TEST(AllocationCounterTest, TellGlobalAllocationsFromOthers) {
  CountingResource memory;
  const std::size_t before = GlobalAllocations();
  {
    const std::pmr::vector<int> values(100, &memory);
    EXPECT_EQ(memory.bytesInUse(), 400u);
  }
  EXPECT_EQ(memory.bytesInUse(), 0u);
  EXPECT_EQ(GlobalAllocations(), before);
#ifndef __SANITIZE_ADDRESS__
  const std::pmr::vector<int> inDefaultResource(100);
  EXPECT_EQ(GlobalAllocations(), before + 1);
#endif
  memory.FailAfter(1);
  // Uses up the one allocation left. The limit counts calls, not live blocks, so freeing this
  // wouldn't allow another.
  const std::pmr::vector<int> last(1, &memory);
  EXPECT_THROW(std::pmr::vector<int>(1, &memory), std::bad_alloc);
}

}  // namespace
}  // namespace tessal::testing
