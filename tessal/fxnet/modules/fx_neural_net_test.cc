/*
 * Checks the network module against outputs that can be worked out by hand. Model describes a tiny
 * linear network, Module loads it and sends utterances through a harness, and ExpectedOutput
 * computes the same results straight from the input values. The tests vary step, batch, coarse and
 * prompt modes, and compare every frame or the stretch for which the result is known.
 */
#include "tessal/fxnet/modules/fx_neural_net.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "tessal/authoring/front_end_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/model_sections.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::uint32_t kLeft = 4, kRight = 3, kWindow = kLeft + 1 + kRight;
constexpr std::uint32_t kUsed[] = {101, 7};  // values of a frame that the network sees

// Gives the first used value of the frame in the middle, and the difference of the second ones at
// both ends of the window, plus 100.
struct Model {
  explicit Model(std::uint32_t batchSize = 4, NNType outputType = NNType::U8,
                 std::uint32_t format = 0) {
    const std::uint32_t size = format == 0 ? 2 : 4;
    // One row of weights for each output. With two values in a frame the places set are 8, 17 and
    // 31: the first value of frame 4 for output 0, and the second values of frames 0 and 7 for
    // output 1.
    weights.resize(2 * kWindow * size);
    weights[kLeft * size] = 1;
    weights[kWindow * size + 1] = -1;
    weights[(2 * kWindow - 1) * size + 1] = 1;
    if (format != 0) weights[kLeft * size + 3] = 1;  // the second extra byte
    NNLayer layer;
    layer.inputs = kWindow * size;
    layer.outputs = 2;
    layer.weights = weights;
    layer.biases = biases;
    spec.network.emplace();
    spec.network->valuesPerFrame = size;
    spec.network->leftContext = kLeft;
    spec.network->rightContext = kRight;
    spec.network->nbrOutputs = 2;
    spec.network->format = format;
    spec.network->selection.assign(std::begin(kUsed), std::end(kUsed));
    spec.network->info.batchSize = batchSize;
    spec.network->info.hasFrameStep = true;
    spec.network->info.outputType = outputType;
    spec.network->layers = {layer};
  }
  std::vector<std::int16_t> weights;
  std::vector<std::int32_t> biases = {0, 100};
  authoring::FrontEndSpec spec;
};

struct Module {
  Module() { module.SetActive(true); }
  void Load(const Model& model) {
    const Ref<const FxNNDescriptor> read = testing::ReadModelSections(model.spec);
    module.SetModel(read->network, read->networkInput);
  }
  // Frames with these values at both places.
  void Hear(const std::vector<std::uint8_t>& values) {
    harness.ResetQueues();
    for (const std::uint8_t value : values) {
      // The places that are not selected hold 99, so that reading a wrong one shows in the output.
      std::vector<std::uint8_t> frame(102, 99);
      for (const std::uint32_t i : kUsed) frame[i] = value;
      harness.Push<std::uint8_t>(0, std::span<const std::uint8_t>(frame));
      // Only the second byte has a weight: 3 is added to the first output, and 77 must leave no
      // trace.
      if (module.IsInputAttached(1)) harness.Push<std::uint8_t>(1, {77, 3});
      harness.Run();
    }
  }
  // An utterance of such frames.
  std::vector<std::vector<std::uint8_t>> Run(const std::vector<std::uint8_t>& values) {
    Hear(values);
    harness.End();
    for (std::size_t i = 0; i < values.size() + 2; ++i) harness.Run();
    std::vector<std::vector<std::uint8_t>> result;
    // An empty read means that nothing is left; that entry is taken off again below.
    while (true) {
      result.push_back(harness.Read<std::uint8_t>(0));
      if (result.back().empty()) break;
    }
    result.pop_back();
    EXPECT_TRUE(harness.HasEnded(0));
    return result;
  }

  FxNeuralNet module{FxRate::Hz16000};
  testing::ModuleHarness harness{module};
};

// The frame for which output `t` was computed holds for `step` frames.
std::vector<std::uint8_t> ExpectedOutput(const std::vector<std::uint8_t>& values, std::size_t t,
                                         std::size_t step) {
  // With step 3, frame 5 has the output of frame 3, whose second value is 100 + v[6] - v[0]:
  // places outside the utterance take its first or last value, as the module repeats those frames.
  const auto at = static_cast<std::ptrdiff_t>(t / step * step);
  const auto valueAt = [&](std::ptrdiff_t i) {
    return int{
        values[static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(i, 0, std::ssize(values) - 1))]};
  };
  return {static_cast<std::uint8_t>(valueAt(at)),
          static_cast<std::uint8_t>(std::clamp(
              100 + valueAt(at + kRight) - valueAt(at - std::ptrdiff_t{kLeft}), 0, 255))};
}

TEST(FxNeuralNetTest, GivesAnOutputForEveryFrameInEveryMode) {
  std::mt19937 random(testing::Seed(1));
  Module m;
  for (const std::uint32_t batchSize : {1u, 4u, 5u}) {
    m.Load(Model(batchSize));
    for (const std::uint32_t step : {1u, 2u, 3u}) {
      for (int mode = 0; mode < 8; ++mode) {
        NetworkOptions options;
        options.step = step;
        options.isBatched = (mode & 1) != 0;
        options.isCoarse = (mode & 2) != 0;
        options.isAlwaysPrompt = (mode & 4) != 0;
        options.threshold = 0;  // everything is a change, so that the coarse step shows nowhere
        m.module.SetOptions(options);
        // Each length from 1 to 9 occurs, then they thin out. With fewer than 4 frames not even
        // one window is full before the end, and all outputs come from Flush.
        for (std::size_t nbrFrames = 1; nbrFrames < 60; nbrFrames += 1 + nbrFrames / 9) {
          SCOPED_TRACE(std::to_string(batchSize) + ' ' + std::to_string(step) + ' ' +
                       std::to_string(mode) + ' ' + std::to_string(nbrFrames));
          std::vector<std::uint8_t> values(nbrFrames);
          // Below 100 the second output stays between 1 and 199, so nothing saturates.
          for (std::uint8_t& value : values) value = static_cast<std::uint8_t>(random() % 100);
          if (nbrFrames % 3 == 0) m.Hear(values);  // and is broken off
          // Both restarts must lead to the same outputs; they may differ only in when these come.
          if (nbrFrames % 2 == 0) {
            m.module.RestartSame();
          } else {
            m.module.Restart();
          }
          const auto output = m.Run(values);
          ASSERT_EQ(output.size(), nbrFrames);
          for (std::size_t t = 0; t < nbrFrames; ++t) {
            ASSERT_EQ(output[t], ExpectedOutput(values, t, step)) << t;
          }
        }
      }
    }
  }
}

TEST(FxNeuralNetTest, SparesWorkWhereNothingChanges) {
  Module m;
  m.Load(Model());
  NetworkOptions options;
  options.isCoarse = true;
  m.module.SetOptions(options);
  // A slow fall: differences of bytes must not wrap.
  std::vector<std::uint8_t> values(41);
  for (std::size_t i = 0; i < values.size(); ++i) values[i] = static_cast<std::uint8_t>(90 - i);
  const auto output = m.Run(values);
  ASSERT_EQ(output.size(), values.size());
  // A coarse batch covers 8 frames, and the first four are ready after 10, 18, 26 and 34 frames. A
  // fifth would need 42, one more than there are, so from 32 on Flush gives each frame its own
  // output.
  for (std::size_t t = 0; t < 32; ++t) EXPECT_EQ(output[t], ExpectedOutput(values, t, 2)) << t;

  // With a frame limit nothing comes behind it.
  m.module.Restart();
  // Has to follow Restart, which lifts the limit.
  m.module.EndBefore(11);
  EXPECT_EQ(m.Run(values).size(), 11u);
}

// Of the four outputs in a batch, one pair of neighbours must differ by much, or two by less.
TEST(FxNeuralNetTest, LooksCloserWhereMuchChanges) {
  constexpr std::size_t kBatch = 4, kFrames = 30;
  // kMuchMore is the gap between the two thresholds for outputs of one byte.
  constexpr int kScale = 3, kMuchMore = 5000;
  Model model(kBatch);
  model.spec.network->scale = kScale;
  Module m;
  m.Load(model);
  std::mt19937 random(testing::Seed(2));
  int nbrCloser = 0, nbrTrials = 0;
  for (int trial = 0; trial < 2000; ++trial) {
    std::vector<std::uint8_t> values(kFrames);
    // Values below 12 change by at most (11 * 11 + 22 * 22) / 9, about 67, so only the wide range
    // can reach the second threshold.
    const std::uint32_t range = trial % 5 == 0 ? 250 : 12;
    for (std::uint8_t& value : values) value = static_cast<std::uint8_t>(random() % range);
    NetworkOptions options;
    options.step = 1;
    options.isCoarse = true;
    options.threshold = static_cast<std::int32_t>(random() % 30);
    m.module.SetOptions(options);
    int nbrChanged = 0;
    bool isCloser = false;
    // The three pairs of the first coarse pass, which sees windows 0, 2, 4 and 6.
    for (std::size_t t = 2; t < 2 * kBatch; t += 2) {
      const auto a = ExpectedOutput(values, t - 2, 1), b = ExpectedOutput(values, t, 1);
      const double distance = std::hypot(a[0] - b[0], a[1] - b[1]) / kScale;
      const long change = std::lround(distance * distance);
      nbrChanged += change >= options.threshold;
      isCloser |= change >= options.threshold + kMuchMore;
    }
    isCloser |= nbrChanged >= 2;
    nbrCloser += isCloser;
    ++nbrTrials;
    const auto output = m.Run(values);
    ASSERT_EQ(output.size(), kFrames);
    // Only the first batch is compared, since each later one decides for itself.
    for (std::size_t t = 0; t < 2 * kBatch; ++t) {
      ASSERT_EQ(output[t], ExpectedOutput(values, t, isCloser ? 1 : 2)) << trial << ' ' << t;
    }
  }
  // Both outcomes must be frequent, or the loop above would test only one of the two paths.
  EXPECT_GT(nbrCloser, nbrTrials / 5);
  EXPECT_LT(nbrCloser, nbrTrials * 4 / 5);
}

TEST(FxNeuralNetTest, TakesExtraBytesAndSaturatesOutputs) {
  Module m;
  m.Load(Model(4, NNType::I16, 2));
  ASSERT_TRUE(m.module.IsInputAttached(1));
  const auto output = m.Run({254, 254, 0, 0, 0, 0, 0, 0, 0, 0});
  ASSERT_EQ(output.size(), 10u);
  // 254 + 3 is cut to 255, and 100 + 0 - 254 to 0. In the last frame 0 + 3 and 100 + 0 - 0 fit as
  // they are.
  EXPECT_EQ(output[0], (std::vector<std::uint8_t>{255, 0}));
  EXPECT_EQ(output[9], (std::vector<std::uint8_t>{3, 100}));
}

TEST(FxNeuralNetTest, RefusesNetworksThatDoNotFit) {
  Module m;
  const auto refuses = [&m](auto change) {
    Model model;
    change(*model.spec.network);
    EXPECT_THROW(m.Load(model), DataError);
  };
  // A frame has 102 values, so 101 is the last place that can be selected.
  refuses([](auto& n) { n.selection[0] = 102; });
  refuses([](auto& n) { n.selection.pop_back(); });
  refuses([](auto& n) { n.selection.clear(); });  // two values are no three blocks
  // Nine frames of two values would be 18 inputs, but the network has 16.
  refuses([](auto& n) { n.leftContext = 5; });
  refuses([](auto& n) { n.leftContext = 0xffffffff; });
  refuses([](auto& n) { n.nbrOutputs = 3; });
  // The low 16 bits of 256 * 256 are 0, which can't serve as a divisor.
  refuses([](auto& n) { n.scale = 256; });
  refuses([](auto& n) { n.info.outputType = NNType::I32; });
  refuses([](auto& n) { n.info.inputType = NNType::I16; });
}

}  // namespace
}  // namespace tessal
