/*
 * Checks that FrameArray leaves items where they were first put, across its blocks of 100 and
 * through DropFirst and Clear, by comparing pointers as well as contents.
 */
#include "tessal/distance/utterance/frame_array.h"

#include <gtest/gtest.h>

#include <cstring>

namespace tessal {
namespace {

TEST(FrameArrayTest, ItemsNeverMove) {
  FrameArray frames(5, std::pmr::new_delete_resource());
  std::vector<std::byte*> items;
  // 250 items need three blocks, and every number still fits the single byte with which its item
  // is filled.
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
  frames.Clear();
  EXPECT_EQ(frames.size(), 0u);
  EXPECT_EQ(frames.Append(), items[0]);
}

TEST(FrameArrayTest, ForgetsItsFirstItems) {
  FrameArray frames(4, std::pmr::new_delete_resource());
  std::uint32_t first = 0;
  std::uint32_t end = 0;
  // After the drops of 30 and 75, item 0 stands at place 105, so one block goes to the back and
  // the place becomes 5. The next 100 items take places 150 to 249, the last 50 of them in that
  // reused block. The last step drops all 255 items that are left.
  for (const auto& [added, dropped] : {std::pair{250u, 30u}, {0u, 75u}, {100u, 0u}, {10u, 255u}}) {
    for (std::uint32_t i = 0; i < added; ++i, ++end) std::memcpy(frames.Append(), &end, 4);
    std::byte* const last = frames.ItemN(frames.size() - 1);
    frames.DropFirst(dropped);
    first += dropped;
    ASSERT_EQ(frames.size(), end - first);
    for (std::uint32_t i = 0; i < frames.size(); ++i) {
      std::uint32_t item = 0;
      std::memcpy(&item, frames.ItemN(i), 4);
      ASSERT_EQ(item, first + i);
    }
    if (frames.size() != 0) {
      EXPECT_EQ(frames.ItemN(frames.size() - 1), last);
    }
  }
  EXPECT_EQ(frames.size(), 0u);
}

}  // namespace
}  // namespace tessal
