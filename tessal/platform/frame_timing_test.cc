/*
 * Checks MulDivRound and the FrameTiming conversions built on it against identities, 64-bit
 * arithmetic and worked numbers. Random inputs come from a seeded generator, and the first miss in
 * a loop ends its test and prints the inputs.
 */
#include "tessal/platform/frame_timing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <random>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

TEST(MulDivRoundTest, FollowsTheExactQuotient) {
  EXPECT_EQ(MulDivRound(1, 1, 2), 1u);
  // The whole part is already 0xFFFFFFFF and the rest 0, so the recursive call must add nothing.
  EXPECT_EQ(MulDivRound(0xFFFFFFFF, 0xFFFFFFFF, 0xFFFFFFFF), 0xFFFFFFFFu);
  for (const auto& [a, b, c] : {std::array{0u, 5u, 7u}, {5u, 0u, 7u}, {5u, 7u, 0u}}) {
    EXPECT_EQ(MulDivRound(a, b, c), 0u);
  }
  std::mt19937 random(testing::Seed(1));
  for (int i = 0; i < 20000; ++i) {
    const auto a = static_cast<std::uint32_t>(random()) >> random() % 32;
    // The shift varies the magnitude, and `| 1` keeps the divisor from being 0, which would give 0
    // instead of `a`.
    const auto b = static_cast<std::uint32_t>(random()) >> random() % 31 | 1;
    ASSERT_EQ(MulDivRound(a, b, b), a) << b;
    ASSERT_EQ(MulDivRound(b, a, b), a) << b;
  }
  // Milliseconds and frames of the usual rates: exact up to a minute, within 1 for hours.
  for (const std::uint32_t rate : {8000u, 11025u, 16000u, 44100u, 48000u}) {
    const FrameTiming timing{rate, rate / 100};
    for (int i = 0; i < 20000; ++i) {
      const std::uint32_t ms = random() % 10'000'000;
      // Half the divisor, frameShift * 500, is added to round to the nearest.
      const std::uint64_t exact = (std::uint64_t{ms} * rate + timing.frameShift * 500) /
                                  (std::uint64_t{timing.frameShift} * 1000);
      const std::int64_t error = std::int64_t{timing.MsToFrames(ms)} - std::int64_t(exact);
      ASSERT_LE(std::abs(error), ms < 60'000 ? 0 : 1) << rate << " Hz, " << ms << " ms";
    }
  }
}

// Of a time that lies less than a minute away, also in the 50th day.
TEST(FrameTimingTest, FindsTheFrameNearby) {
  std::mt19937 random(testing::Seed(2));
  for (const std::uint32_t rate : {8000u, 11025u, 16000u, 44100u, 48000u}) {
    const FrameTiming timing{rate, rate / 100};
    for (int i = 0; i < 20000; ++i) {
      // Odd rounds reach far past 2^32 ms, about 429 million frames of 10 ms, where times have
      // begun anew.
      const std::uint32_t frame = i % 2 == 0 ? random() % 10000 : random() % 4'000'000'000u;
      // From 5000 frames before `frame` to 4999 after it, about 50 s, but never below frame 0.
      const std::uint32_t current = frame + random() % 10000 - std::min(frame, 5000u);
      ASSERT_EQ(timing.MsToNearestFrame(timing.FramesToMs(frame), current), frame)
          << rate << " Hz, at frame " << current;
    }
  }
}

TEST(FrameTimingTest, ConvertsBothWays) {
  const FrameTiming timing{16000, 160};
  EXPECT_EQ(timing.MsToFrames(1000), 100u);
  EXPECT_EQ(timing.FramesToMs(3), 30u);
  EXPECT_EQ(timing.MsToSamples(10), 160u);
  // 168 samples are 10.5 ms and round up.
  EXPECT_EQ(timing.SamplesToMs(168), 11u);
  EXPECT_EQ(timing.SamplesToFrames(479), 2u);
  EXPECT_EQ(FrameTiming{}.SamplesToFrames(479), 0u);
}

}  // namespace
}  // namespace tessal
