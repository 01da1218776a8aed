/*
 * Checks the priors, windows and tables by taking them on into the data and graphs that use them.
 * Priors measured on some phrases must normalise the features of others, and the window and
 * dimension lists must match values worked out beforehand. A stream for two rates is also cut
 * short and altered: reading a shortened one must throw, while an altered one may be refused or
 * must carry a graph through a few frames.
 */
#include "tessal/authoring/fx_config_builder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/model_sections.h"
#include "tessal/testing/seed.h"
#include "tessal/testing/test_sound.h"

namespace tessal::authoring {
namespace {

using testing::GetSpokenPhrases;
using testing::ReadModelSections;
using testing::TestSound;

constexpr FxRate kRate = FxRate::Hz8000;
// 96 samples at 8000 Hz are 12 ms, the estimator's own default at this rate.
constexpr std::size_t kShift = 96;

// Features of what is surely speech, normalised with statistics of other speech, vary around the
// middle of a byte.
TEST(FxConfigBuilderTest, MeasuresStatisticsThatNormaliseFeatures) {
  PriorEstimator estimator(kRate);
  // Phrases from 6 on are measured here, and 0 to 5 are kept for the check below, so the priors
  // don't come from the speech they are judged by.
  for (std::size_t phrase = 6; phrase < GetSpokenPhrases().size(); ++phrase) {
    TestSound sound(HzOf(kRate), static_cast<std::uint32_t>(phrase));
    sound.Pause(300);
    sound.Phrase(phrase);
    estimator.Add(sound.samples());
  }
  EXPECT_GT(estimator.nbrFrames(), 100u);
  FrontEndGraph graph(kRate, MakeFxConfigData({.rate = kRate, .priors = estimator.Finish()}));
  FrontEndSpec model;
  model.samplingFrequency = HzOf(kRate);
  model.frameShift = kShift;
  graph.Configure(ReadModelSections(model));
  using FeatureBit = FrontEndGraph::FeatureBit;
  // The count covers the normalised bytes alone, so it is also the index of the speech probability
  // that follows them.
  const std::size_t nbrValues =
      graph.SelectOutputs(FeatureBit::Normalised | FeatureBit::SpeechProb, {}).front().count;
  graph.Start();
  TestSound sound(HzOf(kRate), 1);
  for (std::size_t phrase = 0; phrase < 6; ++phrase) sound.Phrase(phrase);
  std::vector<double> sums(nbrValues), squares(sums.size());
  double nbrFrames = 0;
  // Whole shifts alone are appended, and the end isn't marked: what the graph still holds after
  // the last one isn't counted.
  for (std::size_t at = 0; at + kShift <= sound.samples().size(); at += kShift) {
    std::memcpy(graph.Append(HostInput::Samples), &sound.samples()[at], 2 * kShift);
    graph.Run();
    while (const std::byte* const frame = graph.Pull(HostOutput::Features)) {
      if (std::to_integer<int>(frame[nbrValues]) < 250) continue;  // maybe a pause
      for (std::size_t i = 0; i < sums.size(); ++i) {
        const double value = std::to_integer<int>(frame[i]);
        sums[i] += value;
        squares[i] += value * value;
      }
      ++nbrFrames;
    }
  }
  // Stops the test here, since the averages below divide by this count.
  ASSERT_GT(nbrFrames, 10);
  for (std::size_t i = 0; i < sums.size(); ++i) {
    const double mean = sums[i] / nbrFrames;
    // Means from 82 to 172 and deviations from 23 to 73 pass. The bounds are wide because the
    // phrases differ from those measured.
    EXPECT_NEAR(mean, 127, 45) << i;
    EXPECT_NEAR(std::sqrt(squares[i] / nbrFrames - mean * mean), 48, 25) << i;
  }
}

TEST(FxConfigBuilderTest, GraphsGetWindowsAndWhatWasGiven) {
  const std::vector<std::int16_t> weights = {1};
  const std::vector<std::int32_t> biases = {0};
  FxConfigSpec spec = {.rate = kRate};
  // The three tables get different numbers, 3, 5 and 7, so that one put in the place of another
  // would show.
  spec.codebook.emplace().identity = 3;
  spec.warpSelector.emplace().defaultClass = 5;
  spec.detector = {.info = {.identity = 7},
                   .layers = {{1, 1, NNActivation::Linear, 0, weights, biases}}};
  const FxConfigData data = MakeFxConfigData(spec);
  EXPECT_EQ(data.codebook->identity, 3u);
  EXPECT_EQ(data.warpSelector->defaultClass, 5);
  EXPECT_EQ(data.detector->net.info().identity, 7u);

  // A Hamming window: its ends lie at 8 %, and halves that stand one upon the other add up to 108 %.
  const std::span<const std::int16_t> window = data.window->values;
  // 200 samples at 8000 Hz are 25 ms.
  ASSERT_EQ(window.size(), 200u);
  EXPECT_EQ(window.front(), 2621);
  EXPECT_EQ(window.back(), 2621);
  for (std::size_t i = 0; i < 100; ++i) {
    EXPECT_EQ(window[i], window[199 - i]);
    // The cosine's period is 199 samples, not 200, so samples 100 apart aren't exactly opposite.
    // Their sums stray from 35388 by up to about 238, which the 300 allows for.
    EXPECT_NEAR(window[i] + window[i + 100], 1.08 * 32767, 300) << i;
  }

  // 23 cepstra with their derivatives, then the energy and its own.
  const PriorStatisticsSection& priors = *data.priors;
  EXPECT_EQ(priors.means.size(), 72u);
  const std::span<const std::uint16_t> kinds[] = {priors.staticDimensions, priors.firstDerivatives,
                                                  priors.secondDerivatives};
  for (std::uint16_t kind = 0; kind < 3; ++kind) {
    // For kind 2 this makes 46 to 68, followed by 71.
    std::vector<std::uint16_t> expected(23);
    std::iota(expected.begin(), expected.end(), static_cast<std::uint16_t>(23 * kind));
    expected.push_back(static_cast<std::uint16_t>(69 + kind));
    EXPECT_TRUE(std::ranges::equal(kinds[kind], expected)) << kind;
  }
}

TEST(FxConfigBuilderTest, DamagedDataIsRefused) {
  MemoryResource* const memory = std::pmr::get_default_resource();
  const FxConfigSpec specs[] = {{.rate = kRate}, {.rate = FxRate::Hz16000}};
  std::vector<std::byte> bytes = BuildFxConfig(specs);
  const auto read = [memory](std::span<const std::byte> data, FxRate rate) {
    const BlockStreamReader stream(OpenMemoryReader(data, memory), memory);
    return FxConfigData::FromStream(stream, rate, memory);
  };
  EXPECT_TRUE(read(bytes, kRate));
  // A rate that isn't in the stream gives an empty result, not an exception.
  EXPECT_FALSE(read(bytes, FxRate::Hz11000));
  // The step is 1 for the first 50 sizes and then grows to about 2 % of the size, so the beginning
  // is tried byte by byte without the rest taking long.
  for (std::size_t size = 0; size < bytes.size(); size += 1 + size / 50) {
    EXPECT_THROW(read(std::span(bytes).first(size), kRate), Error) << size;
  }
  std::mt19937 random(testing::Seed(1));
  // Error alone is caught, so a different exception fails the test.
  for (int i = 0; i < 3000; ++i) {
    std::vector<std::byte> damaged = bytes;
    // The mask is 1 to 255 and never 0, so the chosen byte really changes.
    damaged[random() % damaged.size()] ^= static_cast<std::byte>(1 + random() % 255);
    // What still can be read must be good enough to make a graph, or be refused then.
    try {
      const auto data = read(damaged, kRate);
      if (!data) continue;
      FrontEndGraph graph(kRate, *data);
      FrontEndSpec model;
      model.samplingFrequency = HzOf(kRate);
      model.frameShift = kShift;
      graph.Configure(ReadModelSections(model));
      graph.SelectOutputs(1 << 3, {});
      graph.Start();
      for (int frame = 0; frame < 5; ++frame) {
        // The samples within a frame are all alike, made of the byte 0, 37, 74, 111 or 148.
        std::memset(graph.Append(HostInput::Samples), frame * 37, 2 * kShift);
        graph.Run();
      }
    } catch (const Error&) {
    }
  }
}

}  // namespace
}  // namespace tessal::authoring
