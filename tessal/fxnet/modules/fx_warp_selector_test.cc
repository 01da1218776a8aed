#include "tessal/fxnet/modules/fx_warp_selector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <numeric>
#include <random>
#include <vector>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::uint16_t kDimension = 12;

// Two spectra: the first one suits class 2, the second class 4.
authoring::WarpSelectorSpec MakeTables() {
  authoring::WarpSelectorSpec spec;
  spec.defaultClass = 1;
  spec.dimension = kDimension;
  spec.fineWords.assign(2 * kDimension, -1000);
  std::fill_n(spec.fineWords.begin(), kDimension, std::int16_t{1000});
  spec.coarseWords.assign(kDimension, 0);
  spec.candidates = {{0, 1}};
  spec.scores = {{1, 1, {100, 100, 0}}, {1, 2, {0, 200, 0}}, {1, 4, {200, 0, 0}}};
  return spec;
}

struct Module {
  // `port`: where the bands come in.
  explicit Module(std::size_t port = 2, const authoring::WarpSelectorSpec& tables = MakeTables())
      : input(port),
        module(FxRate::Hz16000, authoring::MakeFxConfigData({.warpSelector = tables}).warpSelector),
        harness(module) {
    module.SetModel(1, nullptr);
    module.SetActive(true);
    module.SetInputUsed(input, true);
    module.ServeClass(input, 0);
    module.SetSwitching(true, 0);
    module.PrepareStart();
    module.Start();
    module.TakeChanges();
  }
  // The layouts that were chosen meanwhile.
  std::vector<std::uint32_t> Run(int nbrFrames, std::int16_t value, std::uint8_t speech = 255) {
    std::vector<std::uint32_t> changes;
    for (int i = 0; i < nbrFrames; ++i) {
      harness.Push<std::uint8_t>(0, {speech});
      harness.Push<std::uint8_t>(1, {4, 0});
      harness.Push<std::int16_t>(input, std::vector<std::int16_t>(34, value));
      harness.Run();
      EXPECT_EQ(harness.Read<std::uint8_t>(0).size(), 1u);
      for (const std::uint32_t layout : module.TakeChanges()) changes.push_back(layout);
    }
    return changes;
  }

  std::size_t input;
  FxWarpSelector module;
  testing::ModuleHarness harness;
};

using Layouts = std::vector<std::uint32_t>;

class FxWarpSelectorTest : public ::testing::TestWithParam<std::size_t> {};
INSTANTIATE_TEST_SUITE_P(Ports, FxWarpSelectorTest, ::testing::Values(2, 3));

TEST_P(FxWarpSelectorTest, FindsTheLayoutThatSuitsTheSpeaker) {
  Module m(GetParam());
  EXPECT_EQ(m.Run(50, 1000, 100), Layouts{});  // no speech
  EXPECT_EQ(m.Run(50, 1000), Layouts{1});
  // Another voice has to make up for what the first one said.
  EXPECT_EQ(m.Run(40, -1000), Layouts{});
  EXPECT_EQ(m.Run(100, -1000), Layouts{2});
  // A withdrawn onset leaves no trace.
  m.module.Start();
  m.Run(300, 1000);
  m.module.Restore();
  EXPECT_EQ(m.module.TakeChanges().back(), 2u);
}

// All frames are the same word, whose score is added up for each class. The lowest sum wins by more
// than 400, after 10 frames at least.
TEST(FxWarpSelectorScoreTest, ChoosesTheLowestSum) {
  const struct {
    std::uint32_t mode;
    bool hasLongHistory;
    std::uint8_t scores[4];
    std::uint8_t minSpread, bonus;  // the latter, and what is behind it, for class 8
    std::uint16_t initial;
    std::size_t layout;
    int nbrFrames;  // until it is chosen
  } kCases[] = {{6, true, {100, 0, 200, 0}, 50, 0, 0, 1, 10},
                {6, true, {30, 0, 200, 0}, 50, 0, 0, 1, 14},
                {6, true, {50, 0, 50, 0}, 49, 0, 0, 1, 10},
                {6, true, {50, 0, 50, 0}, 50, 0, 0, 0, 200},
                {6, true, {100, 60, 200, 0}, 50, 0, 0, 1, 11},
                {14, true, {100, 60, 200, 0}, 50, 0, 0, 3, 10},
                {14, true, {100, 60, 200, 0}, 50, 50, 0, 3, 41},
                {14, true, {100, 60, 100, 0}, 50, 0, 1000, 3, 24},
                {14, false, {100, 60, 100, 0}, 50, 0, 1000, 3, 14}};
  for (const auto& c : kCases) {
    authoring::WarpSelectorSpec tables = MakeTables();
    tables.fineWords.assign(kDimension, 0);
    tables.candidates = {{0}};
    tables.minSpread = c.minSpread;
    tables.class8Bonus = c.bonus;
    tables.class8Initial = c.initial;
    tables.scores.clear();
    for (std::uint16_t i = 0; i < 4; ++i) {
      tables.scores.push_back({1, static_cast<std::uint16_t>(1 << i), {c.scores[i], c.scores[i]}});
    }
    Module m(2, tables);
    m.module.SetMode(c.mode, c.hasLongHistory);
    m.module.ResetState();
    m.module.PrepareStart();
    m.module.Start();
    m.module.TakeChanges();
    EXPECT_EQ(m.Run(c.nbrFrames - 1, 0), std::vector<std::uint32_t>{});
    if (c.layout == 0) continue;
    EXPECT_EQ(m.Run(1, 0), std::vector<std::uint32_t>{static_cast<std::uint32_t>(c.layout)})
        << c.nbrFrames;
  }
}

// Spectra are compared without the mean of the last speech, which the judge takes from a list.
TEST(FxWarpSelectorScoreTest, LeavesOutTheMeanOfTheLastSpeech) {
  constexpr std::size_t kBlock = 20;
  for (const bool hasLongHistory : {true, false}) {
    authoring::WarpSelectorSpec tables = MakeTables();
    tables.initialMean.assign(kDimension, 300);
    Module m(2, tables);
    m.module.SetMode(6, hasLongHistory);
    std::mt19937 random(testing::Seed(3));
    std::vector<int> heard(kBlock, 300);
    std::array<int, 3> sums{};  // of the classes
    std::size_t current = 0, nbrCounted = 0, nbrChanges = 0;
    int value = 0;
    for (int i = 0; i < 20000; ++i) {
      if (random() % 70 == 0) {  // against the present class
        value = static_cast<int>(random() % 3000) * (current == 1 ? -1 : 1);
      }
      heard.push_back(value);
      const std::size_t inBlock = (heard.size() - 1) % kBlock + 1;
      const std::size_t size =
          std::min(heard.size(), (hasLongHistory ? 200 : 120) - kBlock + inBlock);
      const int mean =
          std::accumulate(heard.end() - static_cast<std::ptrdiff_t>(size), heard.end(), 0) /
          static_cast<int>(size);
      Layouts expected;
      // Nearer to one of the spectra than to the middle between them.
      if (std::abs(value - mean) > 500) {
        ++nbrCounted;
        sums[0] += 100;
        sums[value > mean ? 2 : 1] += 200;
        std::array<int, 3> sorted = sums;
        std::ranges::sort(sorted);
        const int rival = current == 0 ? sorted[1] : sums[current];
        if (nbrCounted >= 10 && sorted[0] + 400 < rival) {
          current = static_cast<std::size_t>(std::ranges::find(sums, sorted[0]) - sums.begin());
          expected = {static_cast<std::uint32_t>(current)};
          ++nbrChanges;
        }
      }
      ASSERT_EQ(m.Run(1, static_cast<std::int16_t>(value)), expected) << i;
      if (i % 1000 == 500) m.module.SetModel(kPlainFeatures, nullptr);  // the same tables again
      if (i % 1000 != 999) continue;
      // Another speaker in the same room.
      m.module.Forget();
      for (const std::uint32_t layout : m.module.TakeChanges()) current = layout;
      heard.assign(kBlock, mean);
      sums = {};
    }
    EXPECT_GT(nbrChanges, 10u);
  }
}

TEST(FxWarpSelectorMemoryTest, ChoosesNothingForFixedFeatures) {
  Module m;
  m.module.SetModel(kFixedFeatures, nullptr);
  m.module.SetSwitching(true, 0);
  m.module.TakeChanges();
  EXPECT_EQ(m.Run(50, 1000), Layouts{});
}

TEST(FxWarpSelectorMemoryTest, KeepsTheSpeakerOverAShortNoise) {
  authoring::WarpSelectorSpec tables = MakeTables();
  for (auto& table : tables.scores) {
    for (std::uint8_t& score : table.values) score += 50;  // no layout suits the speaker perfectly
  }
  Module m(2, tables);
  EXPECT_EQ(m.Run(50, 1000), Layouts{1});
  m.module.Start();
  EXPECT_EQ(m.Run(11, -1000), Layouts{});
}

TEST(FxWarpSelectorMemoryTest, ForgetsASpeakerWhenMemoryHasRunOut) {
  // Lists change places whenever somebody asks for changes.
  for (const int nbrFrames : {4, 5}) {
    Module m;
    EXPECT_EQ(m.Run(nbrFrames, 1000), Layouts{});  // too few to decide by
    testing::FailGlobalAfter(0);
    m.module.Forget();
    testing::FailGlobalAfter(SIZE_MAX);
    const auto changes = m.module.TakeChanges();
    EXPECT_EQ(Layouts(changes.begin(), changes.end()), Layouts{1});
  }
}

TEST(FxWarpSelectorMemoryTest, GoesOnInTheNextSession) {
  Module m, other;
  m.Run(50, 1000);
  ByteWriter state;
  m.module.SaveState(state);
  for (std::size_t size = 0; size < state.size(); size += 5) {
    ByteReader cut(state.bytes().first(size), "cut");
    EXPECT_THROW(other.module.LoadState(cut, 3), DataError) << size;
  }
  ByteReader in(state.bytes(), "state");
  other.module.LoadState(in, 3);
  EXPECT_TRUE(in.AtEnd());
  const auto changes = other.module.TakeChanges();
  EXPECT_EQ(Layouts(changes.begin(), changes.end()), Layouts{1});
  for (int i = 0; i < 200; ++i) ASSERT_EQ(m.Run(1, -1000), other.Run(1, -1000)) << i;
}

}  // namespace
}  // namespace tessal
