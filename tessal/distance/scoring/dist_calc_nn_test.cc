/*
 * Checks the scores of precision mixtures against references worked out independently:
 * floating-point likelihoods, sums done by hand, and the same model scored frame by frame or
 * without a network. Other tests watch memory through counting resources, to show that calculators
 * share tables and that scoring allocates nothing, and run several threads on one model. Most
 * build a ModelSpec from seeded random mixtures with Spec, load it, and read one frame's scores
 * through ScoresOf.
 */
#include "tessal/distance/scoring/dist_calc_nn.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <numbers>
#include <random>
#include <thread>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/score_windows.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::LoadModel;
using authoring::ModelSpec;
using authoring::RandomMixtures;

using Vector = std::vector<std::uint8_t>;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

ModelSpec Spec(const RandomMixtures& mixtures, std::uint16_t scoreShift) {
  ModelSpec spec;
  spec.type = 1;
  mixtures.FillIn(spec);
  spec.scoreShift = scoreShift;
  return spec;
}

// The scores of all direct states in one frame.
std::vector<Score> ScoresOf(DistCalc& calculator, const Vector& frame) {
  const std::uint8_t* const vectors[] = {frame.data()};
  // The window must shrink to one frame first, because only one vector is handed over.
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 1);
  calculator.SetFrameFeatures({.vectors = vectors});
  std::vector<Score> scores;
  // State 0 is left out, so entry j of the result belongs to state id j + 1.
  for (std::uint32_t s = 1; s < calculator.GetStateCount(); s++) {
    scores.push_back(calculator.GetStateScore(0, s));
  }
  return scores;
}

TEST(DistCalcNNTest, WindowsDoNotShowInScores) {
  const RandomMixtures mixtures(1, 24, 9, 39);
  ModelSpec spec = Spec(mixtures, 3);
  EXPECT_EQ(testing::CompareWindowsWithSingleFrames(LoadModel(spec), 1), "");

  // States with features of their own, and with several parameter sets.
  spec.nbrTransformSets = 2;
  spec.transformSetOfState = Vector(24, 1);
  spec.adaptedStates = {3, 12};
  // There is a count for each parameter set of each state: 8 states with 3 sets make 24 counts,
  // each of 3 components.
  const Vector counts(3 * 8, 3);
  spec.nbrDirectStates = 8;
  spec.componentCounts = counts;
  spec.transformSetOfState.resize(8);
  spec.adaptedStates = {3, 7};
  // The sets start at dimensions 0, 13 and 26, which cuts the 39 dimensions into three runs of 13.
  spec.paramSets = {{.dimStart = 0, .weight = 7}, {.dimStart = 13, .weight = 9}, {.dimStart = 26}};
  EXPECT_EQ(testing::CompareWindowsWithSingleFrames(LoadModel(spec), 2), "");
}

// A state's score is the negative log-likelihood of its mixture. The reference takes the model's
// own constants; each component that is combined may be off by one unit, and the sum once more.
TEST(DistCalcNNTest, ScoresAreLogLikelihoods) {
  // Four units stand for a factor of two in likelihood, so one nat is 4 / ln 2, about 5.77 units.
  constexpr double kUnitsPerNat = 4 / std::numbers::ln2;
  constexpr std::uint32_t kDims = 39, kComponents = 6, kStates = 40;
  RandomMixtures mixtures(3, kStates, kComponents, kDims);
  std::mt19937 random(testing::Seed(3));
  std::normal_distribution<double> normal;
  // Components that overlap: most of them count.
  for (std::size_t i = 0; i < mixtures.means.size(); i++) {
    // Finds the same dimension in the first component of the same state. A state has 6 * 39 = 234
    // means, so i = 300 lies in state 1 at dimension 27, and first is 234 + 27 = 261. The first
    // component is changed before the others read it, so they start from its final means.
    const std::size_t first = i / (kComponents * kDims) * kComponents * kDims + i % kDims;
    mixtures.means[i] = static_cast<std::uint8_t>(mixtures.means[first] + random() % 5);
    mixtures.varianceCodes[i] = mixtures.varianceCodes[first];
  }
  const ModelSpec spec = Spec(mixtures, 0);
  const Ref<AcMod> model = LoadModel(spec);
  const AcModHeader& header = model->GetHeader();
  DistCalcNN calculator(model, kMemory);
  int combined = 0;
  for (std::uint32_t speaker = 0; speaker < kStates; speaker++) {
    Vector frame(kDims);
    for (std::uint32_t i = 0; i < kDims; i++) {
      const std::size_t at = header.stateMeanOffsets[speaker] + i;
      // A precision p adds p * d^2 / 4096 units and a Gaussian d^2 / (2 * variance) nats; setting
      // them equal gives variance = kUnitsPerNat * 2048 / p. For p = 8 that is about 1477, a
      // deviation of about 38.
      const double deviation = std::sqrt(kUnitsPerNat * 2048 / header.precisions[at]);
      // The frame is drawn around the first component of one state, then scored against all
      // states, which gives both close and distant matches.
      frame[i] = static_cast<std::uint8_t>(
          std::clamp(header.means[at] + deviation * normal(random), 0.0, 255.0));
    }
    const std::vector<Score> scores = ScoresOf(calculator, frame);
    for (std::uint32_t j = 0; j < kStates; j++) {
      double likelihood = 0;
      double best = 0;
      for (std::uint32_t c = 0; c < kComponents; c++) {
        const std::size_t at = header.stateMeanOffsets[j] + c * kDims;
        double nats = header.componentConstants[header.stateComponentOffsets[j] + c] / kUnitsPerNat;
        for (std::uint32_t i = 0; i < kDims; i++) {
          const double variance = kUnitsPerNat * 2048 / header.precisions[at + i];
          nats += std::pow(frame[i] - header.means[at + i], 2) / (2 * variance);
        }
        likelihood += std::exp(-nats);
        best = std::max(best, std::exp(-nats));
      }
      // A scoreShift of 0 leaves a shift of 14, hence the division by 16384. If every term
      // underflows, the likelihood is 0 and the expected score infinite, which the branch for the
      // worst score accepts.
      const double expected = -std::log(likelihood) * kUnitsPerNat * 18350 / 16384;
      if (scores[j] == kWorstScore) {
        // A clamped score only says that the true one is at least about this high, so there is no
        // upper bound to check.
        EXPECT_GT(expected, kWorstScore - 10);
      } else {
        EXPECT_NEAR(scores[j], expected, kComponents + 1) << "state " << j;
        // Counts the matches in which the other components add more than 30 percent to the best
        // one.
        combined += likelihood > 1.3 * best ? 1 : 0;
      }
    }
  }
  // Without enough such matches among the 1600 pairs of frame and state, the test would say little
  // about how components are combined.
  EXPECT_GT(combined, 20);
}

// In 32 bits, distances from 117,030 on gave negative scores, which counted as the best.
TEST(DistCalcNNTest, TheWorstMatchHasTheWorstScore) {
  ModelSpec spec;
  spec.type = 1;
  spec.featureDim = 2;
  spec.nbrDirectStates = 1;
  const Vector count = {1}, means = {0, 0}, weight = {0}, codes = {0, 0};
  spec.componentCounts = count;
  spec.means = means;
  spec.weights = weight;
  spec.varianceCodes = codes;
  DistCalcNN calculator(LoadModel(spec), kMemory);
  Score last = 0;
  // Both means are 0, so the distance can only grow with the feature. A sum that wrapped around
  // would show as a score lower than the one before.
  for (int feature = 0; feature < 256; feature++) {
    const auto x = static_cast<std::uint8_t>(feature);
    const Score score = ScoresOf(calculator, {x, x})[0];
    EXPECT_GE(score, last) << feature;
    last = score;
  }
  EXPECT_EQ(last, kWorstScore);
}

TEST(DistCalcNNTest, ParameterSetsAreAddedUpInTenths) {
  // One dimension and component for each set; means 100, precision 8 / 4096.
  ModelSpec spec;
  spec.type = 1;
  spec.featureDim = 2;
  spec.nbrDirectStates = 1;
  const Vector counts = {1, 1}, means = {100, 100}, weights = {50, 90}, codes = {63, 63};
  spec.componentCounts = counts;
  spec.means = means;
  spec.weights = weights;
  spec.varianceCodes = codes;
  // The first set covers only dimension 0, where the feature equals the mean and adds nothing. The
  // second covers dimension 1, where 8 * 100^2 >> 12 adds 19.
  spec.paramSets = {{.dimStart = 0, .weight = 5}, {.dimStart = 1, .weight = 7}};
  // Constants are 13 more than the weights: ((50 + 13) * 5 + (90 + 13 + 19) * 7) / 10 = 116.
  DistCalcNN two(LoadModel(spec), kMemory);
  // The division cuts 1169 / 10 to 116, and the scaling then gives a score of 129.
  EXPECT_EQ(ScoresOf(two, {100, 200})[0], 116 * 18350 >> 14);
  // A single set counts its weight too, if it is stored. (50 + 26 + 19) * 5 / 10 = 47.
  spec.paramSets.pop_back();
  DistCalcNN one(LoadModel(spec), kMemory);
  // The remaining set now spans both dimensions, so its constant grows by 13 twice. 475 / 10 is
  // cut to 47, and the score is 52.
  EXPECT_EQ(ScoresOf(one, {100, 200})[0], 47 * 18350 >> 14);
}

TEST(DistCalcNNTest, CalculatorsForAModelShareItsTables) {
  const RandomMixtures mixtures(5, 200, 16, 39);
  const Vector frame(mixtures.means.begin(), mixtures.means.begin() + 39);
  testing::CountingResource memory, elsewhere;
  const Ref<AcMod> model = LoadModel(Spec(mixtures, 3), &memory);
  const std::size_t ofModel = memory.bytesInUse();
  // What has memory of its own leaves nothing behind.
  const std::vector<Score> expected =
      ScoresOf(*std::make_unique<DistCalcNN>(model, &elsewhere), frame);
  // The calculator was a temporary and is gone by the end of its statement, so all that it took
  // must have been returned.
  EXPECT_EQ(elsewhere.bytesInUse(), 0u);
  EXPECT_EQ(memory.bytesInUse(), ofModel);

  auto first = std::make_unique<DistCalcNN>(model, &memory);
  const std::size_t ofFirst = memory.bytesInUse() - ofModel;
  DistCalcNN second(model, &memory);
  // The first calculator's share includes the tables that it left to the model; the second should
  // need less than a quarter of that.
  EXPECT_LT(memory.bytesInUse() - ofModel - ofFirst, ofFirst / 4);
  EXPECT_EQ(ScoresOf(*first, frame), expected);
  // The first calculator goes before the second scores again, because the shared tables must
  // outlive the one that made them.
  first.reset();
  EXPECT_EQ(ScoresOf(second, frame), expected);
}

TEST(DistCalcNNTest, NetworkFeaturesHaveNoScoresBelow300) {
  const RandomMixtures mixtures(4, 10, 2, 8);
  ModelSpec spec = Spec(mixtures, 1);
  const Vector frame(mixtures.means.begin(), mixtures.means.begin() + 8);
  DistCalcNN plain(LoadModel(spec), kMemory);
  const std::vector<Score> expected = ScoresOf(plain, frame);
  // At least one plain score must lie below 300, or the clamp would have nothing to change.
  EXPECT_LT(expected[0], 300);

  const auto bytes = [](const auto& values) {
    const auto span = std::as_bytes(std::span(values));
    return std::vector<std::byte>(span.begin(), span.end());
  };
  const std::vector<std::uint32_t> input = {1, 2, 1, 1, 2, 0, 9, 0};
  const std::vector<std::int16_t> weights(6 * 2);
  const std::vector<std::int32_t> biases(2);
  const NNLayer layer{6, 2, NNActivation::Linear, 0, weights, biases};
  // The sections are added to the same spec, so the mixtures stay equal and the two calculators
  // can be compared state by state.
  spec.rawSections = {
      {0x531967ba, 0x10000, bytes(input)},
      {0x50143210, 0x10000, bytes(NeuralNet::Write({}, {&layer, 1}, kMemory).bytes())}};
  DistCalcNN network(LoadModel(spec), kMemory);
  const std::vector<Score> scores = ScoresOf(network, frame);
  for (std::size_t j = 0; j < scores.size(); j++) {
    EXPECT_EQ(scores[j], std::max<Score>(300, expected[j])) << j;
  }
}

TEST(DistCalcNNTest, OnlyModelsWithPrecisionsAreTaken) {
  const RandomMixtures mixtures(5, 5, 2, 39);
  ModelSpec spec;
  mixtures.FillIn(spec);
  DistCalcProxy proxy(false, nullptr, kMemory);
  // The type is asked for explicitly, so it does not depend on the one in the model's header.
  EXPECT_THROW(proxy.AttachAcMod(LoadModel(spec), 1), NotSupportedError);
  proxy.AttachAcMod(LoadModel(Spec(mixtures, 0)));
  // The proxy passes on its stored window of 0, and the calculator still works with its default of
  // 10 frames.
  EXPECT_EQ(proxy.GetScoreCallbacks().GetBatchSize(), 10u);
}

TEST(DistCalcNNTest, ScoringAFrameAllocatesNothing) {
  testing::CountingResource resource;
  const RandomMixtures mixtures(6, 30, 18, 39);
  const Ref<AcMod> model = LoadModel(Spec(mixtures, 2));
  {
    DistCalcNN calculator(model, &resource);
    calculator.BeginUse();
    // All ten entries of the window point at the same feature vector.
    const std::vector<const std::uint8_t*> vectors(10, mixtures.means.data());
    // The counts are taken after construction, BeginUse and the vector above, so that only scoring
    // itself is measured.
    const std::size_t before = resource.allocations();
    const std::size_t globalBefore = testing::GlobalAllocations();
    std::uint32_t sum = 0;
    for (std::uint32_t f = 0; f < 30; f++) {
      calculator.SetFrameFeatures({.vectors = vectors, .frameIndex = f, .flags = kFrameRecording});
      // State 0 and the 30 direct states are all asked for.
      for (std::uint32_t s = 0; s < 31; s++) sum += calculator.GetStateScore(f, s);
    }
    EXPECT_EQ(resource.allocations(), before);
    EXPECT_EQ(testing::GlobalAllocations(), globalBefore);
    EXPECT_GT(sum, 0u);
    calculator.EndUse();
  }
  // The calculator has left its scope here, so nothing of it may remain in the resource.
  EXPECT_EQ(resource.bytesInUse(), 0u);
}

TEST(DistCalcNNTest, ThreadsShareAModel) {
  const RandomMixtures mixtures(7, 12, 5, 39);
  const Ref<AcMod> model = LoadModel(Spec(mixtures, 3));
  std::vector<std::thread> threads;
  std::vector<std::string> differences(4);
  for (std::uint32_t i = 0; i < 4; i++) {
    // Each thread writes only to its own string, in a vector that already has its full size, so no
    // lock is needed. The index is captured by value because the loop goes on changing it.
    threads.emplace_back([&model, &differences, i] {
      differences[i] = testing::CompareWindowsWithSingleFrames(model, i);
    });
  }
  // Joining comes before the strings are read, and before the locals that the threads refer to go
  // out of scope.
  for (std::thread& thread : threads) thread.join();
  EXPECT_THAT(differences, ::testing::Each(""));
}

}  // namespace
}  // namespace tessal
