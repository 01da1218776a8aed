/*
 * Checks that growing a FrameArray leaves earlier items at their addresses with their bytes
 * intact.
 */
#include "distance/utterance/frame_array.h"

#include <gtest/gtest.h>

#include <cstring>

namespace tessal {
namespace {

TEST(FrameArrayTest, ItemsNeverMove) {
  FrameArray frames(5, std::pmr::new_delete_resource());
  std::vector<std::byte*> items;
  for (std::uint32_t f = 0; f < 250; f++) {
    items.push_back(frames.Append());
    std::memset(items.back(), static_cast<int>(f), 5);
  }
  ASSERT_EQ(frames.size(), 250u);
  for (std::uint32_t f = 0; f < 250; f++) {
    EXPECT_EQ(frames.ItemN(f), items[f]);
    EXPECT_EQ(items[f][0], std::byte(f));
    EXPECT_EQ(items[f][4], std::byte(f));
  }
  // Clearing drops the items but keeps the memory, so the next Append returns the first address
  // again.
  frames.Clear();
  EXPECT_EQ(frames.size(), 0u);
  EXPECT_EQ(frames.Append(), items[0]);
}

}  // namespace
}  // namespace tessal
