/*
 * Checks UnpackMeans against plain arithmetic, without vector instructions and with those the
 * machine has, so that both paths must agree.
 */
#include "tessal/distance/model/mixture_unpacking.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "tessal/distance/model/variance_codes.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

TEST(MixtureUnpackingTest, BlocksAndSingleValuesGiveTheSame) {
  std::mt19937 random(testing::Seed(3));
  // Sizes up to 199 cover tails of 0 to 15 values behind up to 12 blocks of 16.
  for (std::size_t size = 0; size < 200; size++) {
    std::vector<std::uint16_t> packed(size);
    for (std::uint16_t& value : packed) value = random() & 0x7FFF;
    for (const std::uint32_t simd : {0u, SimdSupport()}) {
      std::vector<std::uint16_t> precisions = packed;
      std::vector<std::uint8_t> means(size);
      ASSERT_TRUE(UnpackMeans(precisions, means, simd));
      for (std::size_t i = 0; i < size; i++) {
        ASSERT_EQ(precisions[i], PRECISION_TABLE[packed[i] >> 9]) << size << ' ' << i;
        ASSERT_EQ(means[i], (256 - (packed[i] & 0xFF)) % 256) << size << ' ' << i;
      }
      if (size == 0) continue;
      std::vector<std::uint16_t> damaged = packed;
      // Bit 15 lifts the code to 64 or more, which is unknown; one such value must fail the call.
      damaged[random() % size] |= 0x8000;
      ASSERT_FALSE(UnpackMeans(damaged, means, simd));
    }
  }
}

}  // namespace
}  // namespace tessal
