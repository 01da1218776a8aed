#include "tessal/distance/scoring/change_detector.h"

#include <gtest/gtest.h>

namespace tessal {
namespace {

TEST(ChangeDetectorTest, ComparesWithTheLastReference) {
  ChangeDetector changes;
  std::uint8_t frame[16] = {};
  EXPECT_TRUE(changes.Check(frame, true, false));
  // 83 * 83 + 10 * 10 + 3 * 3 + 1 = 6999.
  frame[0] = 83;
  frame[5] = 10;
  frame[14] = 3;
  frame[15] = 1;
  EXPECT_FALSE(changes.Check(frame, true, true));
  EXPECT_TRUE(changes.Check(frame, false, true));  // the limit of other passes is 3000
  EXPECT_FALSE(changes.Check(frame, false, true));
  EXPECT_TRUE(changes.Check(frame, true, false));  // equal, but after a jump
  frame[0] = 0;
  frame[1] = 10;
  EXPECT_FALSE(changes.Check(frame, true, true));  // 6989
  frame[2] = 1;
  frame[5] = 13;
  frame[15] = 2;
  EXPECT_TRUE(changes.Check(frame, true, true));  // 7000

  changes.SetLimit(5000);
  changes.ForceLimit(true);
  EXPECT_EQ(changes.limit(), 3000);
  changes.ForceLimit(false);
  EXPECT_EQ(changes.limit(), 5000);
}

}  // namespace
}  // namespace tessal
