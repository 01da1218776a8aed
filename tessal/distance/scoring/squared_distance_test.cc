/*
 * Compares SquaredDistance() with a plain sum on random rows of every length below 100, and then
 * at the largest length for which it is exact.
 */
#include "tessal/distance/scoring/squared_distance.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

TEST(SquaredDistanceTest, EveryLengthIsThePlainSum) {
  std::mt19937 random(testing::Seed(1));
  // Covers each mix of blocks and rest: 29, for example, is 16 + 8 and a rest of 5.
  for (std::uint32_t dims = 0; dims < 100; dims++) {
    // Of exactly this size, so that the sanitizer sees every byte read beyond them.
    std::vector<std::uint8_t> a(dims);
    std::vector<std::uint8_t> b(dims);
    std::uint32_t expected = 0;
    for (std::uint32_t i = 0; i < dims; i++) {
      a[i] = static_cast<std::uint8_t>(random());
      b[i] = static_cast<std::uint8_t>(random());
      expected += static_cast<std::uint32_t>((a[i] - b[i]) * (a[i] - b[i]));
    }
    EXPECT_EQ(SquaredDistance(a.data(), b.data(), dims), expected) << dims;
  }
  // The largest possible sum, 4261413375, fits 32 bits only without a sign.
  const std::vector<std::uint8_t> black(65535, 0);
  const std::vector<std::uint8_t> white(65535, 255);
  EXPECT_EQ(SquaredDistance(black.data(), white.data(), 65535u), 65535u * 65025u);
}

}  // namespace
}  // namespace tessal
