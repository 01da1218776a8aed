/*
 * Checks the network calculator against a floating-point forward pass. NetworkModel makes a random
 * network of three layers, describes it in a ModelSpec for LoadModel and recomputes in Forward
 * what each state should score. The tests fill a FrameArray, lead a calculator through it with
 * SetFrame and compare its scores with Forward of the frame that should have been evaluated,
 * within kRounding. They vary batching, repetition, settings and utterances, and also check what
 * is refused and that threads can share a model.
 */
#include "tessal/distance/scoring/dist_calc_gen6.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <thread>

#include "tessal/authoring/model_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::LoadModel;
using authoring::ModelSpec;

using Vector = std::vector<std::uint8_t>;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

constexpr std::uint32_t kDims = 20, kOutputs = 9, kDirectStates = 12, kGroupStates = 2;
constexpr std::uint32_t kInputsAtOnce = 4;

// Three layers and 12 states: 9 outputs, two states with lists, one whose list is empty.
struct NetworkModel {
  struct Layer {
    std::uint32_t inputs, outputs;
    std::vector<std::int16_t> weights;
    std::vector<std::int32_t> biases;
  };
  std::vector<Layer> layers = {{kDims, 16, {}, {}}, {16, 14, {}, {}}, {14, kOutputs, {}, {}}};
  ModelSpec spec;

  explicit NetworkModel(bool singleOutputs) {
    std::mt19937 random(testing::Seed(5));
    for (Layer& layer : layers) {
      const bool last = &layer == &layers.back();
      for (std::uint32_t i = 0; i < layer.inputs * layer.outputs; i++) {
        // The cast comes before the subtraction because the generator's numbers are unsigned and
        // would wrap below zero. Weights lie between -100 and 100, in the last layer between -70
        // and 130.
        layer.weights.push_back(static_cast<std::int16_t>(random() % 201) - (last ? 70 : 100));
      }
      for (std::uint32_t i = 0; i < layer.outputs; i++) {
        layer.biases.push_back(static_cast<std::int32_t>(random() % 20000) - 5000);
      }
      spec.networkLayers.push_back({layer.inputs, layer.outputs,
                                    last ? NNActivation::Linear : NNActivation::Relu, kShift,
                                    layer.weights, layer.biases});
    }
    spec.type = 2;
    spec.featureDim = kDims;
    spec.nbrDirectStates = kDirectStates;
    spec.networkInfo = NNInfo{.batchSize = kInputsAtOnce, .scoresSingleOutputs = singleOutputs};
    for (std::uint32_t j = 0; j < kDirectStates; j++) {
      // Neighbouring offsets differ by 7, which is more than kRounding, so a state scored with the
      // offset of another one fails the comparison unless both scores are clamped.
      spec.nnMap.push_back(static_cast<std::uint16_t>(300 + 7 * j));
    }
    spec.nnLists = {{1, 5}, {0, 2, 8}, {}};
    // Members are state numbers, which count the two group states first: 2 to 4 are outputs 0 to
    // 2, and 11 is the first state with a list. So the second group depends on a list too.
    spec.groups = {{2, 3, 4}, {5, 6, 11}};
    spec.groupStates = {{{.group = 0, .offset = 700}}, {{.group = 0, .offset = -9}, {.group = 1}}};
  }
  NetworkModel(const NetworkModel&) = delete;

  // What each state scores, in floating point.
  std::vector<double> Forward(const Vector& frame) const {
    std::vector<double> values(frame.begin(), frame.end());
    for (const Layer& layer : layers) {
      std::vector<double> next;
      for (std::uint32_t o = 0; o < layer.outputs; o++) {
        double sum = layer.biases[o];
        for (std::uint32_t i = 0; i < layer.inputs; i++) {
          sum += layer.weights[o * layer.inputs + i] * values[i];
        }
        // Divides by 512 and keeps the fraction, which integer arithmetic has to round; kRounding
        // allows for the difference.
        sum /= 1 << kShift;
        next.push_back(&layer == &layers.back() ? sum : std::max(sum, 0.0));
      }
      values = next;
    }
    const auto clamp = [](double score) { return std::clamp(score, 0.0, 1020.0); };
    std::vector<double> scores(kGroupStates);
    for (std::uint32_t u = 0; u < kOutputs; u++) scores.push_back(clamp(values[u] + spec.nnMap[u]));
    for (const auto& list : spec.nnLists) {
      double best = 1e9;
      for (const std::uint16_t u : list) {
        // Starts from the clamped scores, as the calculator does when it reads an output back from
        // the ring.
        best = std::min(best, scores[kGroupStates + u] - spec.nnMap[u]);
      }
      // The number of scores so far tells which state comes next: after 11 of them it is direct
      // state 9. The empty list leaves 1e9, which clamps to 1020.
      scores.push_back(clamp(best + spec.nnMap[scores.size() - kGroupStates]));
    }
    const double first = std::min({scores[2], scores[3], scores[4]});
    const double second = std::min({scores[5], scores[6], scores[11]});
    scores[0] = std::min(first + 700, 1020.0);
    // There is no lower limit here: with a best score of 0 in the first group, this state scores
    // -9 or less than nothing else in the model can.
    scores[1] = std::min(first - 9, second);
    return scores;
  }

  static constexpr std::uint32_t kShift = 9;
};

// A rounding error of half a unit in the first layers grows by less than 1.5 in each later one.
constexpr double kRounding = 3;

Vector RandomFrame(std::mt19937& random) {
  Vector frame(kDims);
  for (std::uint8_t& value : frame) value = static_cast<std::uint8_t>(random());
  return frame;
}

// Append() gives the room for one more item, which takes the kDims bytes of the frame.
void Append(FrameArray& frames, const Vector& frame) {
  std::ranges::copy(std::as_bytes(std::span(frame)), frames.Append());
}

void SetFrame(DistCalcGen6& calculator, std::uint32_t f, std::uint32_t flags = 0,
              std::uint32_t frameValue = 0) {
  // One entry is needed even though it is null, since SetFrameFeatures returns false for an empty
  // list before it looks at the frame index.
  const std::uint8_t* const vectors[] = {nullptr};  // not read
  calculator.SetFrameFeatures(
      {.vectors = vectors, .frameIndex = f, .flags = flags, .frameValue = frameValue});
}

std::vector<double> ScoresOf(DistCalcGen6& calculator, std::uint32_t f) {
  std::vector<double> scores;
  for (std::uint32_t s = 0; s < calculator.GetStateCount(); s++) {
    const auto score =
        static_cast<Score>(calculator.GetStateScore(f, s) + calculator.GetFrameValue());
    // Read as a signed number, because group state 1 may score as low as -9.
    scores.push_back(static_cast<std::int16_t>(score));
  }
  return scores;
}

// Every way to evaluate the network against a forward pass of its own for each frame.
TEST(DistCalcGen6Test, ScoresAreThoseOfTheNetwork) {
  std::mt19937 random(testing::Seed(6));
  std::vector<Vector> inputs;
  FrameArray frames(kDims, kMemory);
  // The last batch reaches beyond the last frame, and beyond the memory of the frame array.
  for (std::uint32_t f = 0; f < 100; f++) {
    // Some stretches of equal frames, so that some batches repeat.
    inputs.push_back(f % 32 > 0 && f % 32 < 17 ? inputs.back() : RandomFrame(random));
    // Frames 0 to 16 are equal, and so are 32 to 48, 64 to 80 and 96 to 99. Those between are
    // drawn one by one, so batches with and without repetition both occur.
    Append(frames, inputs.back());
  }
  int inRange = 0;
  for (const bool singleOutputs : {false, true}) {
    const NetworkModel network(singleOutputs);
    const Ref<AcMod> model = LoadModel(network.spec);
    for (const std::uint32_t frameStep : {1u, 2u, 3u}) {
      for (const std::uint32_t repeatFactor : {1u, 2u}) {
        for (const bool batching : {true, false}) {
          DistCalcGen6 calculator(model, &frames, kMemory);
          calculator.SetParam(DISTCALC_PARAM_FRAMESTEP, frameStep);
          // The parameter is a switch: 1 gives a repeat factor of 2, and 0 a factor of 1.
          calculator.SetParam(DISTCALC_PARAM_REPEATFACTOR, repeatFactor - 1);
          calculator.SetParam(DISTCALC_PARAM_NETWORKBATCHING, batching);
          const std::uint32_t n = batching ? kInputsAtOnce * frameStep * repeatFactor : 1;
          ASSERT_EQ(calculator.GetBatchSize(), n);
          ASSERT_TRUE(calculator.FetchProfileTransform().empty());
          int repeated = 0;
          std::uint32_t evaluated = 0;
          // A later pass over the same frames finds the groups scored.
          for (std::uint32_t i = 0; i < 2 * inputs.size(); i++) {
            const auto f = static_cast<std::uint32_t>(i % inputs.size());
            const std::uint32_t flags = i != f ? 0 : f == 0 ? 9 : 1;
            // The value changes every 20 frames and differs between the passes, for frame 0 from 0
            // to 1000. Group scores kept from the first pass must therefore hold for any frame
            // value.
            const std::uint32_t frameValue = i / 20 % 3 * 500;
            SetFrame(calculator, f, flags, frameValue);
            // A batch keeps the frame value it was started with: in a batch of 24, frame 20 brings
            // 500 but is still scored with the 0 of frame 0. Single frames take each new value at
            // once.
            if (!batching) {
              ASSERT_EQ(calculator.GetFrameValue(), frameValue);
            }
            if (batching) {
              // Follows the calculator's choice of input. At a step of 2 with frames 0 and 2
              // equal, the step becomes 4, and frame 7 gets the scores of frame 0 + 7 / 4 * 4 = 4.
              const std::uint32_t batch = f / n * n;
              std::uint32_t step = frameStep;
              if (repeatFactor == 2 && batch + frameStep < inputs.size() &&
                  inputs[batch] == inputs[batch + frameStep]) {
                step *= 2;
                repeated++;
              }
              evaluated = batch + (f - batch) / step * step;
            } else if (f == 0 || (f % frameStep == 0 && inputs[f] != inputs[evaluated])) {
              // Frames between two steps share the scores even if their inputs differ: at a step
              // of 3, frames 19 and 20 get those of frame 18.
              evaluated = f;
            }
            const std::vector<double> expected = network.Forward(inputs[evaluated]);
            const std::vector<double> scores = ScoresOf(calculator, f);
            for (std::uint32_t s = 0; s < scores.size(); s++) {
              ASSERT_NEAR(scores[s], expected[s], kRounding)
                  << "state " << s << ", frame " << i << ", step " << frameStep << ", repeat "
                  << repeatFactor << ", batching " << batching << ", single " << singleOutputs;
              inRange += scores[s] > 0 && scores[s] < kWorstScore ? 1 : 0;
            }
          }
          // Makes sure that the inputs really lead to repetition wherever it is switched on, so
          // that this path doesn't go untested.
          EXPECT_EQ(repeated > 0, batching && repeatFactor == 2);
        }
      }
    }
  }
  // Clamped scores agree too easily, as 0 or 1020 hides how far off a value is. Of the 67200
  // comparisons, more than 10000 must lie between the limits.
  EXPECT_GT(inRange, 10000);
}

// Digital silence, for longer than the history of group scores first reaches.
TEST(DistCalcGen6Test, EqualFramesAreServedByOneEvaluation) {
  const NetworkModel network(true);
  FrameArray frames(kDims, kMemory);
  // The history starts with 1024 steps and grows at steps 1024 and 2048, so 2100 frames make it
  // grow twice.
  for (int f = 0; f < 2100; f++) Append(frames, Vector(kDims, 77));
  const std::vector<double> expected = network.Forward(Vector(kDims, 77));
  const Ref<AcMod> model = LoadModel(network.spec);
  // 1 evaluates single frames, 0 leaves batches of the 4 inputs that the network takes at once.
  for (const ParamValue window : {1, 0}) {
    DistCalcGen6 calculator(model, &frames, kMemory);
    calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, window);
    for (std::uint32_t f = 0; f < frames.size(); f++) {
      SetFrame(calculator, f, f == 0 ? 9 : 1);
      if (window == 1 && f > 0) {
        // Nothing was cleared: what the frame before has computed is there.
        ASSERT_NE(calculator.FetchFrameScores().currentRow[10], SCORE_NOT_COMPUTED);
      }
      // State 10 is output 8, and computing it here leaves the score that the next round expects
      // in the ring. State 1 is a group state, which comes from the history.
      ASSERT_NEAR(calculator.GetStateScore(f, 10), expected[10], kRounding) << f;
      ASSERT_NEAR(calculator.GetStateScore(f, 1), expected[1], kRounding) << f;
    }
  }
}

// The next utterance lies in the same memory, under the same indexes. It is told by its first frame,
// or by another use.
TEST(DistCalcGen6Test, ANewUtteranceForgetsTheLast) {
  const NetworkModel network(true);
  const Ref<AcMod> model = LoadModel(network.spec);
  std::mt19937 random(testing::Seed(8));
  for (const ParamValue window : {1, 0}) {
    FrameArray frames(kDims, kMemory);
    DistCalcGen6 calculator(model, &frames, kMemory);
    calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, window);
    for (int utterance = 0; utterance < 5; utterance++) {
      const bool isOtherUse = utterance % 2 != 0;
      if (isOtherUse) calculator.BeginUse();
      frames.Clear();
      std::vector<Vector> inputs;
      // The later ones consist of frame 1 alone.
      const std::uint32_t begin = utterance == 0 ? 0 : 1;
      const std::uint32_t length = utterance == 0 ? 9 : 2;
      for (std::uint32_t f = 0; f < length; f++) {
        inputs.push_back(RandomFrame(random));
        Append(frames, inputs.back());
      }
      for (std::uint32_t f = begin; f < length; f++) {
        // After BeginUse the first frame comes without the restart flag, so the calculator has to
        // forget the history for the other reason, that it has no last frame.
        SetFrame(calculator, f, f == begin && !isOtherUse ? 9 : 1);
        const std::vector<double> expected = network.Forward(inputs[f]);
        const std::vector<double> scores = ScoresOf(calculator, f);
        for (std::uint32_t s = 0; s < scores.size(); s++) {
          ASSERT_NEAR(scores[s], expected[s], kRounding) << "state " << s << ", frame " << f;
        }
      }
      if (isOtherUse) calculator.EndUse();
    }
  }
}

// Every setting changes which frames are evaluated together. Each frame comes twice, so that all
// that share an evaluation are equal.
TEST(DistCalcGen6Test, SettingsMayChangeBetweenFrames) {
  const NetworkModel network(true);
  const Ref<AcMod> model = LoadModel(network.spec);
  constexpr ParamId kSettings[] = {DISTCALC_PARAM_BATCHSIZE, DISTCALC_PARAM_NETWORKBATCHING,
                                   DISTCALC_PARAM_REPEATFACTOR, DISTCALC_PARAM_FRAMESTEP};
  std::mt19937 random(testing::Seed(10));
  for (int round = 0; round < 50; round++) {
    FrameArray frames(kDims, kMemory);
    std::vector<Vector> inputs;
    for (std::uint32_t f = 0; f < 40; f++) {
      inputs.push_back(f % 2 == 1 ? inputs.back() : RandomFrame(random));
      Append(frames, inputs.back());
    }
    DistCalcGen6 calculator(model, &frames, kMemory);
    for (std::uint32_t f = 0; f < inputs.size(); f++) {
      // About half of the frames change nothing, the others one setting or more. The frame step
      // becomes 1 or 2, each other setting 0 or 1.
      while (random() % 2 == 0) {
        const ParamId id = kSettings[random() % 4];
        calculator.SetParam(id, random() % 2 + (id == DISTCALC_PARAM_FRAMESTEP ? 1 : 0));
      }
      SetFrame(calculator, f, 1);
      // The frame's own input is right for each setting: a step of 2 joins frames 0 and 1, and so
      // does repetition at a step of 1. At a step of 2, repetition compares frames 0 and 2, which
      // are drawn separately.
      const std::vector<double> expected = network.Forward(inputs[f]);
      const std::vector<double> scores = ScoresOf(calculator, f);
      for (std::uint32_t s = 0; s < scores.size(); s++) {
        ASSERT_NEAR(scores[s], expected[s], kRounding)
            << "state " << s << ", frame " << f << ", round " << round;
      }
    }
  }
}

TEST(DistCalcGen6Test, WhatCannotBeEvaluatedIsRefused) {
  const NetworkModel network(false);
  const Ref<AcMod> model = LoadModel(network.spec);
  // One byte less than the network reads is enough to be refused.
  FrameArray frames(kDims, kMemory), shortFrames(kDims - 1, kMemory);
  EXPECT_THROW(DistCalcGen6(model, nullptr, kMemory), NotSupportedError);
  EXPECT_THROW(DistCalcGen6(model, &shortFrames, kMemory), NotSupportedError);

  DistCalcGen6 calculator(model, &frames, kMemory);
  EXPECT_FALSE(calculator.SetFrameFeatures({}));
  // The array is still empty, so even frame 0 is out of range.
  EXPECT_THROW(SetFrame(calculator, 0), ArgError);
  EXPECT_EQ(calculator.GetBatchSize(), 4u);
  EXPECT_THROW(calculator.SetParam(DISTCALC_PARAM_FRAMESTEP, 0), ArgError);
  // Only the low 16 bits count, which makes this a step of 0 as well. The batch size below shows
  // that refused values change no setting.
  EXPECT_THROW(calculator.SetParam(DISTCALC_PARAM_FRAMESTEP, 0x10000), ArgError);
  EXPECT_THROW(calculator.SetParam(77, 0), NotSupportedError);
  EXPECT_EQ(calculator.GetBatchSize(), 4u);
  // A step of 256 with 4 inputs spans 1024 frames but still needs just 4 rows.
  calculator.SetParam(DISTCALC_PARAM_FRAMESTEP, 256);
  EXPECT_EQ(calculator.GetBatchSize(), 1024u);
  calculator.SetParam(DISTCALC_PARAM_FRAMESTEP, 2);
  calculator.SetParam(DISTCALC_PARAM_REPEATFACTOR, 1);
  EXPECT_EQ(calculator.GetBatchSize(), 16u);
  calculator.SetParam(DISTCALC_PARAM_REPEATFACTOR, 2);  // only 1 switches it on
  EXPECT_EQ(calculator.GetBatchSize(), 8u);
  calculator.SetParam(DISTCALC_PARAM_REPEATFACTOR, 1);
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 1);
  EXPECT_EQ(calculator.GetBatchSize(), 1u);
  // Any value but 1 returns to the batches of the network: the 30 itself is not used, and 4
  // inputs, a step of 2 and repetition give 16 again.
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 30);
  EXPECT_EQ(calculator.GetBatchSize(), 16u);
}

TEST(DistCalcGen6Test, ThreadsShareAModelAndScoreWithoutAllocating) {
  const NetworkModel network(false);
  const Ref<AcMod> model = LoadModel(network.spec);
  std::vector<std::thread> threads;
  std::vector<std::vector<double>> sums(4);
  // The vector has its full size before the threads start, so the references stay valid and each
  // thread writes to a sum of its own.
  for (std::vector<double>& sum : sums) {
    threads.emplace_back([&model, &sum] {
      // Each thread takes the same seed and so draws the same frames, which is why the sums can be
      // compared at the end.
      std::mt19937 random(testing::Seed(9));
      testing::CountingResource resource;
      FrameArray frames(kDims, kMemory);
      for (int f = 0; f < 40; f++) Append(frames, RandomFrame(random));
      DistCalcGen6 calculator(model, &frames, &resource);
      calculator.BeginUse();
      // Counted after construction, which allocates the ring and the history. The 40 frames stay
      // below 1024 steps, so the history need not grow, and `sum` and `frames` take their memory
      // elsewhere.
      const std::size_t before = resource.allocations();
      for (std::uint32_t f = 0; f < 40; f++) {
        SetFrame(calculator, f, kFrameRecording);
        for (std::uint32_t s = 0; s < 14; s++) sum.push_back(calculator.GetStateScore(f, s));
      }
      EXPECT_EQ(resource.allocations(), before);
      calculator.EndUse();
    });
  }
  // Joined before the sums are read, since the threads write them without a lock.
  for (std::thread& thread : threads) thread.join();
  EXPECT_THAT(sums, ::testing::Each(sums[0]));
}

}  // namespace
}  // namespace tessal
