/*
 * Tests small modules that move, choose, filter or rescale frames, each through a harness that
 * feeds its inputs and reads its outputs. Expected values are either written out or worked out
 * beside the module in a slower, plainer way, as for the median and the decimator. Several tests
 * use one module again after a Restart or a new setting, so the order of their steps matters.
 */
#include "tessal/fxnet/modules/fx_byte_streams.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "tessal/fxnet/modules/fx_concat.h"
#include "tessal/fxnet/modules/fx_decimator.h"
#include "tessal/fxnet/modules/fx_demux.h"
#include "tessal/fxnet/modules/fx_feature_quantiser.h"
#include "tessal/fxnet/modules/fx_running_median.h"
#include "tessal/fxnet/modules/fx_selector.h"
#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using Bytes = std::vector<std::uint8_t>;
using Words = std::vector<std::uint16_t>;

// Feeds the values one per pass, then signals the end and collects the rest. The stream must have
// ended when it returns.
template <class T>
std::vector<T> RunAll(FxModule& module, const std::vector<T>& values) {
  testing::ModuleHarness harness(module);
  std::vector<T> result;
  const auto read = [&] {
    for (const T value : harness.Read<T>(0)) result.push_back(value);
  };
  for (const T value : values) {
    harness.Push<T>(0, {value});
    harness.Run();
    read();
  }
  harness.End();
  // Values held back come out one per pass after the end. There can't be more of them than went
  // in, so this many passes are enough.
  for (std::size_t i = 0; i < values.size(); ++i) {
    harness.Run();
    read();
  }
  EXPECT_TRUE(harness.HasEnded(0));
  return result;
}

TEST(FxByteStreamsTest, TurnBytesIntoFlags) {
  FxHysteresis hysteresis;
  // The thresholds themselves change nothing: 192 leaves it off and 193 turns it on, 96 leaves it
  // on and 95 turns it off.
  EXPECT_EQ(RunAll<std::uint8_t>(hysteresis, {192, 100, 193, 150, 96, 95, 192}),
            (Bytes{0, 0, 255, 255, 255, 0, 0}));
  FxFlag sign(FxFlag::Kind::Sign), nonZero(FxFlag::Kind::NonZero);
  EXPECT_EQ(RunAll<std::uint8_t>(sign, {0, 127, 128, 255}), (Bytes{0, 0, 1, 1}));
  EXPECT_EQ(RunAll<std::uint8_t>(nonZero, {0, 1, 255}), (Bytes{0, 255, 255}));
}

TEST(FxByteStreamsTest, ValuesThatComeLateMoveToTheirFrames) {
  FxDelayAlign align;
  // Two values lead, so two 0x8000 follow at the end. The last 0xffff comes after a real value and
  // passes through as one.
  EXPECT_EQ(RunAll<std::uint16_t>(align, {0xffff, 0xffff, 0x1234, 0xffff}),
            (Words{0x1234, 0xffff, 0x8000, 0x8000}));
  align.Restart();
  // This has to follow Restart, which takes any earlier limit away.
  align.EndBefore(2);
  EXPECT_EQ(RunAll<std::uint16_t>(align, {1, 2, 3, 4}), (Words{1, 2}));

  // More has come out already.
  align.Restart();
  testing::ModuleHarness harness(align);
  for (const std::uint16_t value : {1, 2, 3}) {
    harness.Push<std::uint16_t>(0, {value});
    harness.Run();
    EXPECT_EQ(harness.Read<std::uint16_t>(0), Words{value});
  }
  // Three values are out, past the new limit of 2, so the next pass ends the stream without any
  // input.
  align.EndBefore(2);
  harness.Run();
  EXPECT_TRUE(harness.HasEnded(0));
}

TEST(FxRunningMedianTest, IsTheMedianOfTheLastNine) {
  FxRunningMedian median;
  testing::ModuleHarness harness(median);
  median.SetActive(true);
  std::mt19937 random(testing::Seed(1));
  std::vector<std::int32_t> all;
  for (int i = 0; i < 200; ++i) {
    // With just 50 different values, the nine often hold equal ones.
    all.push_back(static_cast<std::int32_t>(random() % 50));
    harness.Push<std::int32_t>(0, {all.back()});
    harness.Run();
    // Until nine values have come, the median is that of all so far.
    std::vector<std::int32_t> last(all.end() - std::min<std::ptrdiff_t>(9, std::ssize(all)),
                                   all.end());
    std::ranges::sort(last);
    const std::size_t middle = last.size() / 2;
    // For an even number, both middle values are halved before they are added: 3 and 5 give 1 + 2
    // = 3, not 4. The sum can't overflow that way.
    const std::int32_t expected =
        last.size() % 2 != 0 ? last[middle] : last[middle - 1] / 2 + last[middle] / 2;
    ASSERT_EQ(harness.Read<std::int32_t>(0).at(0), expected) << i;
  }
}

TEST(FxConcatTest, PutsChosenFramesTogether) {
  FxConcat concat(4);
  testing::ModuleHarness harness(concat);
  // Input i has frames of i + 1 bytes, so choosing input 2 twice and input 0 once gives 3 + 1 + 3
  // = 7 bytes.
  for (std::size_t i = 0; i < 4; ++i) harness.SetQueueSize(i, static_cast<std::uint32_t>(i + 1));
  EXPECT_EQ(concat.Select(std::vector<std::size_t>{2, 0, 2}), 7u);
  harness.Push<std::uint8_t>(0, {1});
  harness.Push<std::uint8_t>(2, {5, 6, 7});
  // Inputs 1 and 3 are not chosen, and the pass goes ahead without data from them.
  harness.Run();
  EXPECT_EQ(harness.Read<std::uint8_t>(0), (Bytes{5, 6, 7, 1, 5, 6, 7}));
}

TEST(FxDemuxTest, TakesFramesApart) {
  FxDemux demux;
  testing::ModuleHarness harness(demux);
  EXPECT_THROW(demux.SetLayout(std::vector<FxComponent>{{22, 1}}), ArgError);
  // The sizes cut the eight bytes in order into 1 to 4, 5 and 6, 7, and 8. The third part is the
  // single byte that output 5 is expected to have.
  demux.SetLayout(std::vector<FxComponent>{{11, 4}, {0, 2}, {5, 1}, {2, 1}});
  demux.Disable(7);
  harness.Push<std::uint8_t>(0, {1, 2, 3, 4, 5, 6, 7, 8});
  harness.End();
  harness.Run();
  EXPECT_EQ(harness.Read<std::uint8_t>(0), (Bytes{1, 2, 3, 4}));
  EXPECT_EQ(harness.Read<std::uint8_t>(5), (Bytes{7}));
  EXPECT_EQ(harness.Read<std::uint8_t>(7), Bytes{});
  EXPECT_TRUE(harness.HasEnded(0));
  EXPECT_FALSE(harness.HasEnded(7));  // another module fills it
}

TEST(FxSelectorTest, FollowsTheChoiceUntilItIsLocked) {
  FxSelector selector(FxRate::Hz8000);
  testing::ModuleHarness harness(selector);
  // The number of the input whose frame came out; -1: none.
  const auto run = [&](std::uint8_t choice) {
    for (std::size_t i = 0; i < 4; ++i) {
      // Each input sends 100 plus its own number, so a frame tells where it came from, and the
      // number on output 1 can be checked against it.
      if (selector.IsInputAttached(i)) harness.Push<std::uint16_t>(i, {Words::value_type(100 + i)});
    }
    if (selector.IsInputAttached(4)) harness.Push<std::uint8_t>(4, {choice});
    harness.Run();
    const Words frame = harness.Read<std::uint16_t>(0);
    const Bytes number = harness.Read<std::uint8_t>(1);
    EXPECT_EQ(frame.empty(), number.empty());
    if (frame.empty()) return -1;
    EXPECT_EQ(frame[0], 100 + number.at(0));
    return int{number.at(0)};
  };
  selector.SetAvailable(0x1f, 0);
  selector.Restart();
  EXPECT_EQ(run(0x21), 1);
  EXPECT_TRUE(selector.IsOtherBetter());
  // From here input 0 comes out whatever the choice byte is, until the next Restart. After that,
  // 0x30 brings no frame at all.
  selector.RestartWithOther();
  EXPECT_EQ(run(0x84), 0);  // stays with it
  EXPECT_EQ(run(0x30), 0);
  selector.Restart();
  EXPECT_EQ(run(0x30), -1);
  EXPECT_EQ(run(0x88), 3);

  selector.SetAvailable(0x06, 0);
  EXPECT_EQ(run(0), 1);
  selector.SetAvailable(0x06, 4);
  EXPECT_EQ(run(0), 2);
  // A refused call changes nothing: input 2 still comes out afterwards.
  EXPECT_THROW(selector.SetAvailable(0x03, 4), ArgError);
  EXPECT_EQ(run(0), 2);
}

// Beside the convolution of the whole signal with its filter.
TEST(FxDecimatorTest, HalvesTheRate) {
  constexpr std::size_t kFrame = 192, kFrames = 5;
  FxDecimator decimator(FxRate::Hz16000);
  testing::ModuleHarness harness(decimator);
  decimator.SetFrameShift(kFrame);
  std::vector<std::int16_t> samples(kFrame * kFrames);
  // When an edge of the wave leaves just one outer coefficient on the other side, the weights add
  // up to 60804 + 2 * 6787 = 74378. That is more than 65536, so the output has to be cut; it is
  // also why the sum needs 64 bits.
  for (std::size_t i = 0; i < samples.size(); ++i) {  // square waves at full scale
    samples[i] = i / 7 % 2 == 0 ? 32767 : -32768;
  }
  constexpr std::int64_t kFilter[] = {-6787, 0, 20805, 32768, 20805, 0, -6787};
  std::size_t at = 0;
  for (std::size_t frame = 0; frame < kFrames; ++frame) {
    harness.Push<std::int16_t>(0, std::span(samples).subspan(frame * kFrame, kFrame));
    harness.Run();
    for (const std::int16_t output : harness.Read<std::int16_t>(0)) {
      std::int64_t sum = 0;
      for (std::size_t j = 0; j < 7; ++j) {
        // Samples before the beginning count as 0.
        if (at + 1 >= j) sum += kFilter[j] * samples[at + 1 - j];
      }
      ASSERT_EQ(output, std::clamp<std::int64_t>(sum >> 16, -32768, 32767)) << at;
      // One output stands for two samples, and the newest it uses is the second of them. The check
      // after the loop thus shows that half as many came out as went in.
      at += 2;
    }
  }
  EXPECT_EQ(at, samples.size());
}

TEST(FxFeatureQuantiserTest, ScalesBandsAboveTheLevel) {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz16000}) {
    const std::size_t size = FactsOf(rate).nbrBands;
    FxFeatureQuantiser quantiser(rate);
    testing::ModuleHarness harness(quantiser);
    for (const std::int32_t level : {1000, 900}) {
      std::vector<std::int16_t> bands(size, 300);
      harness.Push<std::int16_t>(0, std::span<const std::int16_t>(bands));
      // The level has 16 fraction bits, the bands have none.
      harness.Push<std::int32_t>(1, {level << 16});
      harness.Run();
      if (rate == FxRate::Hz8000) {
        std::vector<std::int16_t> expected(size, static_cast<std::int16_t>(300 - level));
        // Behind the bands comes one more value: 0 at the first level, then the drop from it, 1000
        // - 900 = 100.
        expected.push_back(static_cast<std::int16_t>(level == 1000 ? 0 : 100));
        EXPECT_EQ(harness.Read<std::int16_t>(0), expected);
      } else {
        const std::vector<std::int8_t> output = harness.Read<std::int8_t>(0);
        ASSERT_EQ(output.size(), size + 1);
        // A level of 1000 gives (-700 * 594 + 2231156) / 16384 = 110.8, rounded to 111; a level of
        // 900 gives 114.
        EXPECT_EQ(output[0], std::lround(((300 - level) * 594 + 2231156) / 16384.));
        // This one is cut, not rounded: 509471 >> 14 is 31. At the first level it is plain 0,
        // without the offset.
        EXPECT_EQ(output[size], level == 1000 ? 0 : (100 * 906 + 418871) >> 14);
      }
    }
  }
}

}  // namespace
}  // namespace tessal
