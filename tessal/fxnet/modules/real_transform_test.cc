/*
 * Feeds the same 2000 random inputs, from quiet to full scale, to the plain transform and to the
 * one chosen for this machine, and requires equal integers in all bins.
 */
#include "tessal/fxnet/modules/real_transform.h"

#include <gtest/gtest.h>

#include <random>

#include "tessal/platform/system.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// That it is the right transform is shown where the bands are.
TEST(RealTransformTest, AllVersionsGiveTheSame) {
  const RealTransform plain = ChooseRealTransform(0);
  const RealTransform fast = ChooseRealTransform(SimdSupport());
  std::mt19937 random(testing::Seed(1));
  for (int i = 0; i < 2000; ++i) {
    std::int16_t values[kRealTransformSize];
    for (std::int16_t& value : values) {
      // Every fourth round uses the whole allowed range, every eighth only its two extremes; the
      // others go by powers of two: i = 3 gives -8 to 8.
      const int size = i % 4 == 0 ? 16383 : 1 << (i % 14);
      const int sample = static_cast<int>(random() % (2 * static_cast<unsigned>(size) + 1)) - size;
      value = static_cast<std::int16_t>(i % 8 == 4 ? (sample > 0 ? 16383 : -16383) : sample);
    }
    TransformBin expected[kNbrTransformBins], bins[kNbrTransformBins];
    plain(values, expected);
    fast(values, bins);
    for (std::size_t k = 0; k < kNbrTransformBins; ++k) {
      ASSERT_EQ(bins[k].re, expected[k].re) << i << ' ' << k;
      ASSERT_EQ(bins[k].im, expected[k].im) << i << ' ' << k;
    }
  }
}

}  // namespace
}  // namespace tessal
