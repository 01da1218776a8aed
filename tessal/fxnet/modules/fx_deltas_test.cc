/*
 * Compares the module with a second, simpler computation that sees all frames at once.
 * ExpectedDeltas builds the output for a whole utterance; the test feeds the same random frames
 * one by one, ends the input and expects equal frames and then the end. One module serves all
 * lengths, so Restart is tested as well.
 */
#include "tessal/fxnet/modules/fx_deltas.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using Frame = std::vector<std::int16_t>;

std::int16_t Clamp(std::int64_t value) {
  return static_cast<std::int16_t>(std::clamp<std::int64_t>(value, -32768, 32767));
}

// Works on the whole utterance: no rings and no flushing.
std::vector<Frame> ExpectedDeltas(const std::vector<Frame>& frames) {
  const std::size_t nbr = frames.size();
  const std::size_t size = nbr != 0 ? frames[0].size() : 0;
  std::vector<Frame> first(nbr, Frame(size)), result;
  // Without two frames on each side the derivative stays 0.
  for (std::size_t t = 2; t + 2 < nbr; ++t) {
    for (std::size_t i = 0; i < size; ++i) {
      const std::int64_t slope =
          frames[t + 1][i] - frames[t - 1][i] + 2 * (frames[t + 2][i] - frames[t - 2][i]);
      // 12288 / 32768 is 3 / 8, the module's factor, and both shifts round down, so results agree
      // to the bit.
      first[t][i] = Clamp(slope * 12288 >> 15);
    }
  }
  for (std::size_t t = 0; t < nbr; ++t) {
    // Both neighbours need derivatives of their own, which the first two and the last two frames
    // lack.
    const bool hasSecond = t >= 3 && t + 3 < nbr;
    const auto second = [&](std::size_t i) {
      return hasSecond ? Clamp(first[t + 1][i] - first[t - 1][i]) : std::int16_t{0};
    };
    Frame frame(frames[t].begin() + 1, frames[t].end());
    frame.insert(frame.end(), first[t].begin() + 1, first[t].end());
    for (std::size_t i = 1; i < size; ++i) frame.push_back(second(i));
    const auto scale = [](std::int32_t value, std::int32_t factor) {
      return static_cast<std::int16_t>(value * factor >> 16);
    };
    frame.push_back(scale(frames[t][0], 13107));
    frame.push_back(scale(first[t][0], 34953));
    frame.push_back(scale(second(0), 34953));
    for (std::size_t i = 1; i <= 3; ++i) {
      // After the end the last energy is repeated.
      frame.push_back(scale(frames[std::min(t + i, nbr - 1)][0], 13107));
    }
    result.push_back(frame);
  }
  return result;
}

TEST(FxDeltasTest, AddsDerivatives) {
  std::mt19937 random(testing::Seed(1));
  FxDeltas deltas(FxRate::Hz8000);
  testing::ModuleHarness harness(deltas);
  deltas.SetActive(true);
  // Short utterances end before the module has the five or seven frames for its derivatives, or
  // even the four for its first output.
  for (const std::size_t nbrFrames : {1u, 2u, 3u, 4u, 5u, 6u, 7u, 8u, 50u}) {
    for (const std::uint32_t end : {~0u, 2u}) {
      deltas.Restart();
      deltas.EndBefore(end);
      harness.ResetQueues();
      std::vector<Frame> frames(nbrFrames, Frame(24));
      for (Frame& frame : frames) {
        for (std::int16_t& value : frame) value = static_cast<std::int16_t>(random());
        harness.Push<std::int16_t>(0, std::span<const std::int16_t>(frame));
        harness.Run();
      }
      harness.End();
      // Up to three frames are still held back, and each run gives one.
      for (int i = 0; i < 4; ++i) harness.Run();
      std::vector<Frame> expected = ExpectedDeltas(frames);
      if (end < expected.size()) expected.resize(end);
      for (const Frame& frame : expected) {
        ASSERT_EQ(harness.Read<std::int16_t>(0), frame) << nbrFrames;
      }
      EXPECT_TRUE(harness.HasEnded(0)) << nbrFrames;
    }
  }
}

}  // namespace
}  // namespace tessal
