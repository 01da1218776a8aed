/*
 * Checks the mixture calculators through DistCalcProxy, mostly against SlowMixtures, a second
 * implementation that follows the rules step by step. CompareWithSlowMixtures leads both through
 * the same batches of random speech and compares score by score; because selections depend on
 * earlier batches, both sides must see the same frames in the same order. The remaining tests
 * compare scores with likelihoods worked out in floating point, look at a mixture without
 * components, and try which models can be attached.
 */
#include "tessal/distance/scoring/dist_calc_mixtures.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>
#include <set>
#include <vector>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::LoadModel;
using authoring::ModelSpec;
using authoring::RandomMixtures;

using Vector = std::vector<std::uint8_t>;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// The rules for distances, selections and changes of speech, written down one after the other: all
// components of a state as rows of numbers, selections as lists in a map, no window and no packing.
class SlowMixtures {
 public:
  // Covers dimensions begin to end - 1. The weight is in tenths; 0 marks a model without stored
  // sets, which counts once and is cut to 24 dimensions in Score.
  struct Set {
    std::uint32_t begin, end, mode, weight;
  };

  SlowMixtures(const AcModHeader& header, std::vector<Set> sets, std::set<std::uint32_t> neutral)
      : header_(header), sets_(std::move(sets)), neutral_(std::move(neutral)) {}

  // A batch starts. `follows`: it is next to the last one.
  void StartBatch(const Vector& features, bool follows) {
    int distance = 0;
    for (int i = 0; i < 16; i++) distance += Square(features[i] - reference_[i]);
    // reference_ is the frame of the last change, not of the last batch, so slow drift adds up
    // until it counts. Being 20 off in each of the 16 dimensions gives 6400 and keeps the
    // selections; 21 off gives 7056 and drops them.
    if (follows && distance < 7000) return;
    reference_ = features;
    selected_.clear();
    changes++;
  }

  // Scores direct state j. The two positions run on through all sets, since means and weights are
  // stored set after set; each component takes end - begin means and one weight.
  int Score(std::uint32_t j, const Vector& features, bool full) {
    std::int64_t sum = 0;
    std::size_t mean = header_.stateMeanOffsets[j];
    std::size_t component = header_.stateComponentOffsets[j];
    for (std::uint32_t b = 0; b < sets_.size(); b++) {
      const Set& set = sets_[b];
      std::vector<Component> components(header_.stateComponentCounts[j * sets_.size() + b]);
      for (Component& c : components) {
        c.weight = 80 * header_.componentWeights[component++];
        for (std::uint32_t d = set.begin; d < set.end; d++) {
          c.squares.push_back(Square(features[d] - header_.means[mean++]));
        }
        // Models with one set are scored on 24 dimensions.
        if (sets_.size() == 1 && set.weight == 0) c.squares.resize(24);
      }
      sum += std::int64_t{Distance(j, b, components, full ? 0 : set.mode)} *
             (set.weight == 0 ? 10 : set.weight);
    }
    // With an offset of 100, a shift of 3 and a distance of 1000 this is 1100 * 3670 >> 17 = 30.
    const std::int64_t score =
        ((header_.scoreOffset + sum / 10) * 3670) >> (14 + header_.scoreShift);
    return static_cast<int>(std::clamp<std::int64_t>(score, 0, 1020));
  }

  int changes = 0;

 private:
  struct Component {
    int weight = 0;
    std::vector<int> squares;
    int Sum(std::size_t from, std::size_t to) const {
      int sum = 0;
      for (std::size_t i = from; i < std::min(to, squares.size()); i++) sum += squares[i];
      return sum;
    }
    int Partial() const { return weight + Sum(0, 16); }
    int Full() const { return (weight + Sum(0, 1000)) >> 4; }
  };

  static int Square(int x) { return x * x; }

  // The soft minimum of two distances: the smaller one, less a bonus that fades as they move
  // apart. 100 and 108 give 80, 100 and 142 give 90, 100 and 176 give 100. The order counts for
  // more than two: 100, 100, 110 end at 70, but 100, 110, 100 at 65. So selections must agree in
  // their order too.
  static int Combine(int a, int b) {
    const int apart = std::abs(a - b);
    const int less = apart <= 10 ? 20 : apart <= 23 ? 15 : apart <= 42 ? 10 : apart <= 75 ? 5 : 0;
    return std::min(a, b) - less;
  }

  int Distance(std::uint32_t j, std::uint32_t b, const std::vector<Component>& components,
               std::uint32_t mode) {
    if (mode == 6) mode = neutral_.contains(j) ? 4 : 2;
    if ((mode == 2 || mode == 4) && components.size() < mode) mode = 0;
    std::vector<int> chosen;
    switch (mode) {
      case 0:
        for (std::size_t c = 0; c < components.size(); c++) chosen.push_back(static_cast<int>(c));
        break;
      case 1: {
        if (components.empty()) return 0x1000000;
        std::size_t best = 0;
        for (std::size_t c = 1; c < components.size(); c++) {
          if (components[c].Partial() < components[best].Partial()) best = c;
        }
        return components[best].Full();
      }
      case 2:
        chosen = Remembered(j, b, components, SelectTwo);
        break;
      case 4:
        chosen = Remembered(j, b, components, SelectFour);
        break;
      default:
        return 0;
    }
    // So far off that Combine takes the first component unchanged, as a gap above 75 earns no
    // bonus.
    int value = 0x1000000;
    for (const int c : chosen) value = Combine(value, components[c].Full());
    return value;
  }

  std::vector<int> Remembered(std::uint32_t j, std::uint32_t b,
                              const std::vector<Component>& components,
                              std::vector<int> (*select)(const std::vector<Component>&)) {
    // The entry is created empty on its first use after a change. SelectTwo and SelectFour never
    // return an empty list, so empty can stand for not chosen yet.
    std::vector<int>& chosen = selected_[{j, b}];
    if (chosen.empty()) chosen = select(components);
    return chosen;
  }

  static std::vector<int> SelectTwo(const std::vector<Component>& components) {
    int first = 0;
    int second = 1;
    for (int c = 2; c < static_cast<int>(components.size()); c++) {
      const bool secondIsWorse = components[first].Partial() < components[second].Partial();
      int& worse = secondIsWorse ? second : first;
      if (components[c].Partial() < components[worse].Partial()) worse = c;
    }
    return {first, second};
  }

  static std::vector<int> SelectFour(const std::vector<Component>& components) {
    std::vector<int> slots = {0, 1, 2, 3};
    const auto partial = [&](int slot) { return components[slots[slot]].Partial(); };
    int worst = 0;
    for (int slot = 1; slot < 4; slot++) {
      if (partial(slot) > partial(worst)) worst = slot;
    }
    for (int c = 4; c < static_cast<int>(components.size()); c++) {
      if (components[c].Partial() >= partial(worst)) continue;
      slots[worst] = c;
      // The search starts from the slot just filled, which therefore stays the worst on a tie; in
      // the first search above, the lowest of equal slots wins.
      if (partial(0) > partial(worst)) worst = 0;
      for (int slot = 1; slot < 4; slot++) {
        if (partial(slot) > partial(worst)) worst = slot;
      }
    }
    return slots;
  }

  const AcModHeader& header_;
  std::vector<Set> sets_;
  std::set<std::uint32_t> neutral_;
  Vector reference_ = Vector(16);
  std::map<std::pair<std::uint32_t, std::uint32_t>, std::vector<int>> selected_;
};

// Speech that mostly changes little from frame to frame.
std::vector<Vector> SlowSpeech(std::mt19937& random, std::uint32_t frames, std::uint32_t dim) {
  std::vector<Vector> speech(frames, Vector(dim));
  for (std::uint32_t f = 0; f < frames; f++) {
    const bool jump = f == 0 || random() % 12 == 0;
    for (std::uint32_t d = 0; d < dim; d++) {
      // A drift moves each value by -8 to 8, which is at most 16 * 64 = 1024 in the distance that
      // StartBatch compares, so a single step stays well below 7000. A jump picks 64 to 191 anew.
      speech[f][d] = static_cast<std::uint8_t>(
          jump ? 64 + random() % 128
               : std::clamp<int>(speech[f - 1][d] + random() % 17 - 8, 0, 255));
    }
  }
  return speech;
}

// Walks over whole batches, so that every score is computed anew in each step, and compares all.
void CompareWithSlowMixtures(const ModelSpec& spec, std::vector<SlowMixtures::Set> sets,
                             std::set<std::uint32_t> neutral, std::uint32_t seed) {
  const Ref<AcMod> model = LoadModel(spec);
  for (const std::uint32_t n : {1u, 4u}) {
    SCOPED_TRACE("window " + std::to_string(n) + ", seed " + std::to_string(seed));
    std::mt19937 random(testing::Seed(seed));
    const std::vector<Vector> speech = SlowSpeech(random, 200, spec.featureDim);
    SlowMixtures slow(model->GetHeader(), sets, neutral);
    DistCalcProxy proxy(false, nullptr, kMemory);
    proxy.SetParam(DISTCALCPROXY_PARAM_WINDOW, n);
    proxy.AttachAcMod(model);
    ScoreSource& source = proxy.GetScoreCallbacks();

    std::uint32_t f = 0;
    // No neighbour of frame 0 for either window size, so the first batch is a change.
    std::uint32_t last = 1000;
    int steps = 0;
    for (; steps < 100; steps++) {
      std::vector<const std::uint8_t*> vectors;
      for (std::uint32_t i = 0; i < n; i++) vectors.push_back(speech[f + i].data());
      source.SetFrameFeatures({.vectors = vectors, .frameIndex = f, .flags = kFrameRecording});
      // Only the first frame of a batch decides on a change. The batch right before the last one
      // counts as its neighbour just like the one after it.
      slow.StartBatch(speech[f], f == last + n || last == f + n);
      for (std::uint32_t j = 0; j < spec.nbrDirectStates; j++) {
        const std::uint32_t s = model->GetHeader().nbrGroupStates + j;
        // Frame f must come first: the slow side chooses its components on the first call after a
        // change, and the calculator chooses them on the first frame of the window.
        for (std::uint32_t i = 0; i < n; i++) {
          ASSERT_EQ(source.GetStateScore(f + i, s), slow.Score(j, speech[f + i], false))
              << "state " << j << ", frame " << f << "+" << i;
        }
        if (random() % 8 != 0) continue;
        // Replaces the stored score by that of all components. Both sides must keep their
        // selections through this, or later batches would differ.
        source.ComputeStateScore(s | kStateFullKernel);
        ASSERT_EQ(source.GetStateScore(f, s), slow.Score(j, speech[f], true)) << j;
      }
      // On, sometimes back to the neighbour, sometimes anywhere.
      last = f;
      const std::uint32_t way = random() % 20;
      // Of 20 values, one leads to any of the first 40 multiples of n, three lead back by a batch
      // and the others go on. The next line keeps the walk from staying in place or running past
      // the last frame.
      f = way == 0 ? random() % 40 * n : way < 4 && f > 0 ? f - n : f + n;
      if (f == last || f + n > speech.size()) f = last == 0 ? n : 0;
    }
    // Both ways were taken: new selections and remembered ones.
    EXPECT_GT(slow.changes, 1);  // the first batch always is one
    // Fewer than 80 of the 100 steps may be changes, so more than 20 batches worked with
    // remembered selections.
    EXPECT_LT(slow.changes, steps - 20);
  }
}

// Phones 2 and 5 give units 3 and 6 where the phone before them is unknown, else unit 1.
struct AskingTree : PhoneticTree {
  AskingTree() {
    nbrPhones = anyPhone = 7;
    nbrQuestions = nbrRootsPerPhone = 1;
    treesPerPhone = kTrees;
    answers = kAnswers;
    roots = kRoots;
    nodes = kNodes;
  }
  static constexpr std::uint8_t kTrees[7] = {1, 1, 1, 1, 1, 1, 1};
  static constexpr std::uint8_t kAnswers[8] = {0, 0, 0, 0, 0, 0, 0, 1};
  // Phone 5 starts at node 3 and the others at node 0, which is how phones 2 and 5 can end in
  // different units.
  static constexpr std::uint32_t kRoots[7] = {0, 0, 0, 0, 0, 3, 0};
  static constexpr PhoneticTreeNode kNodes[6] = {{-1, 0, 0, 1, 2},   {-128, 0, 1, 1, 0},
                                                 {-128, 0, 3, 1, 0}, {-1, 0, 0, 1, 2},
                                                 {-128, 0, 1, 1, 0}, {-128, 0, 6, 1, 0}};
};

TEST(DistCalcMixturesTest, OneSetIsTheSlowDefinition) {
  for (const std::uint16_t mode : {0, 2, 4, 6}) {
    SCOPED_TRACE("mode " + std::to_string(mode));
    // 20 components don't fit half a byte; some states have fewer than a selection takes.
    for (const std::uint32_t most : {7u, 20u}) {
      RandomMixtures mixtures(mode + most, 12, most, 26);
      // The first states get 0 to 4 components: none at all, too few for two, too few for four,
      // and exactly four, where nothing is left to choose.
      for (std::size_t j = 0; j < 5; j++) mixtures.counts[j] = static_cast<std::uint8_t>(j);
      // Every fourth component equals the one before it in all that the selection looks at.
      for (std::size_t c = 3; c < mixtures.weights.size(); c += 4) {
        mixtures.weights[c] = mixtures.weights[c - 1];
        // Dimensions 16 to 25 are not copied, so a wrong pick among equals can show up in the full
        // distance.
        std::copy_n(&mixtures.means[(c - 1) * 26], 16, &mixtures.means[c * 26]);
      }
      ModelSpec spec;
      mixtures.FillIn(spec);
      spec.type = mode == 4 ? 5 : 0;  // from 3 on, types are like type 0
      spec.modeWord = mode;
      spec.scoreShift = 3;
      spec.scoreOffset = 100;
      spec.tree = AskingTree();
      spec.wordPhones = {5, 2};
      // Units 3 and 6 are direct states 2 and 5, as one group state comes before them. State 2 has
      // only 2 components, so mode 6 turns into 4 for it and then into the full mixture.
      CompareWithSlowMixtures(spec, {{0, 26, mode, 0}}, {2, 5}, most);
    }
  }
}

// The sets have sizes around 16: with exactly 16 dimensions a selection leaves no rest to add,
// with 17 it leaves one dimension, and the sets of mode 1 lie on both sides of that. Mode 5 is
// unknown, so the last set adds nothing despite its weight of 30.
TEST(DistCalcMixturesTest, SeveralSetsAreTheSlowDefinition) {
  const std::vector<SlowMixtures::Set> sets = {{0, 16, 6, 9},   {16, 35, 2, 10}, {35, 43, 1, 7},
                                               {43, 60, 1, 20}, {60, 77, 4, 3},  {77, 79, 0, 11},
                                               {79, 80, 5, 30}};
  const RandomMixtures mixtures(5, 10, 60, 80);
  std::vector<std::uint8_t> counts;
  std::mt19937 random(testing::Seed(5));
  for (std::size_t i = 0; i < 10 * sets.size(); i++) {
    // Set 1 needs whole bytes for its selections.
    counts.push_back(static_cast<std::uint8_t>(random() % (i % sets.size() == 1 ? 18 : 8)));
  }
  counts[1] = 17;
  // Entries 7 and 14 belong to set 0, the one of mode 6, in states 1 and 2. With seven components,
  // taking four is a real choice.
  counts[7] = counts[14] = 7;  // the states whose neighbours are unknown choose four
  ModelSpec spec;
  mixtures.FillIn(spec);
  spec.componentCounts = counts;
  spec.scoreShift = 4;
  for (const SlowMixtures::Set& set : sets) {
    spec.paramSets.push_back({.dimStart = static_cast<std::uint8_t>(set.begin),
                              .mode = static_cast<std::uint8_t>(set.mode),
                              .weight = static_cast<std::uint8_t>(set.weight)});
  }
  spec.wordPhones = {1, 2};
  CompareWithSlowMixtures(spec, sets, {1, 2}, 3);

  // One set, but stored like several: scored like several, on all dimensions.
  spec.paramSets.resize(1);
  spec.paramSets[0] = {.mode = 0, .weight = 15};
  spec.componentCounts = mixtures.counts;
  CompareWithSlowMixtures(spec, {{0, 80, 0, 15}}, {}, 4);

  // Of components that are equally near in all that is compared, the first counts.
  RandomMixtures alike(6, 10, 5, 80);
  // Components 1, 3, 5 and so on repeat the weight and the first 16 dimensions of the one before.
  // The other 64 dimensions are not copied, so taking the later one would show.
  for (std::size_t c = 1; c < alike.weights.size(); c += 2) {
    alike.weights[c] = alike.weights[c - 1];
    std::copy_n(&alike.means[(c - 1) * 80], 16, &alike.means[c * 80]);
  }
  alike.FillIn(spec);
  spec.paramSets[0].mode = 1;
  CompareWithSlowMixtures(spec, {{0, 80, 1, 15}}, {}, 5);
}

TEST(DistCalcMixturesTest, ScoresAreLogLikelihoods) {
  // 28.85 distance units are one nat, and 6.46 score units.
  constexpr double kUnitsPerNat = 28.85;
  const RandomMixtures mixtures(9, 40, 4, 24);
  ModelSpec spec;
  mixtures.FillIn(spec);
  const Ref<AcMod> model = LoadModel(spec);
  DistCalcProxy proxy(false, nullptr, kMemory);
  proxy.SetParam(DISTCALCPROXY_PARAM_WINDOW, 1);
  proxy.AttachAcMod(model);
  ScoreSource& source = proxy.GetScoreCallbacks();

  std::mt19937 random(testing::Seed(9));
  int inside = 0;
  for (std::uint32_t f = 0; f < 200; f++) {
    // Near a component of some state, between its components, or anywhere.
    const std::size_t near = random() % (mixtures.means.size() / 24) * 24;
    Vector features(24);
    for (std::size_t d = 0; d < 24; d++) {
      // Up to 10 away from the mean in each dimension. Past 0 or 255 the value wraps around, which
      // does no harm, as the expected score is worked out from the same features.
      features[d] = static_cast<std::uint8_t>(mixtures.means[near + d] + random() % 21 - 10);
    }
    const std::uint8_t* const vectors[] = {features.data()};
    source.SetFrameFeatures({.vectors = vectors, .frameIndex = f});
    for (std::uint32_t j = 0; j < 40; j++) {
      double likelihood = 0;
      for (std::size_t c = 4 * j; c < 4 * j + 4; c++) {
        double distance = 80.0 * mixtures.weights[c];
        for (std::size_t d = 0; d < 24; d++) {
          distance += std::pow(features[d] - mixtures.means[c * 24 + d], 2);
        }
        likelihood += std::exp(-distance / 16 / kUnitsPerNat);
      }
      // With a shift of 0, one nat is 28.85 * 3670 / 16384 = 6.46 score units. A likelihood that
      // underflows to 0 makes this infinite, and the next check takes care of that.
      const double expected = -6.46 * std::log(likelihood);
      const Score score = source.GetStateScore(f, j + 1);
      if (expected > 1010) {
        ASSERT_GT(score, 1000);
        continue;
      }
      // The tolerance below is 16 * 6.46 / 28.85 + 1, about 4.6 score units. A negative
      // expectation is raised to 0, as the score is clamped there.
      inside++;
      // 5 distance units for each further component and one for cut-off fractions.
      ASSERT_NEAR(score, std::max(expected, 0.0), (5 * 3 + 1) * 6.46 / kUnitsPerNat + 1);
    }
  }
  EXPECT_GT(inside, 200);
}

// The first state has no components, so its distance is 0x1000000. Even with a weight of 10 and a
// shift of 8 this scales to 3670 * 2^24 / 2^22 = 14680, which the clamp takes to 1020. The second
// state has its only mean right at the features and a component weight of 0, so it scores 0.
TEST(DistCalcMixturesTest, AHugeDistanceIsNeverAGoodScore) {
  // Weighted four times, the distance of no components leaves 32 bits behind when it is scaled.
  const std::vector<std::uint8_t> counts = {0, 1};
  const Vector means(30, 100);
  const Vector weights(1);
  ModelSpec spec;
  spec.featureDim = 30;
  spec.nbrDirectStates = 2;
  spec.componentCounts = counts;
  spec.means = means;
  spec.weights = weights;
  for (const std::uint8_t weight : {10, 20, 40, 255}) {
    spec.paramSets = {{.weight = weight}};
    for (const std::uint16_t shift : {0, 4, 8}) {
      spec.scoreShift = shift;
      DistCalcProxy proxy(false, nullptr, kMemory);
      proxy.AttachAcMod(LoadModel(spec));
      const std::uint8_t* const vectors[] = {means.data()};
      proxy.GetScoreCallbacks().SetFrameFeatures({.vectors = vectors});
      EXPECT_EQ(proxy.GetScoreCallbacks().GetStateScore(0, 1), 1020) << int{weight} << " " << shift;
      EXPECT_EQ(proxy.GetScoreCallbacks().GetStateScore(0, 2), 0);
    }
  }
}

TEST(DistCalcMixturesTest, WhatCannotBeScoredIsRefused) {
  struct Case {
    const char* name;
    void (*change)(ModelSpec&);
    bool accepted;
  };
  static constexpr Case kCases[] = {
      {"24 dimensions", [](ModelSpec&) {}, true},
      {"23 dimensions", [](ModelSpec& spec) { spec.featureDim = 23; }, false},
      {"mode 2", [](ModelSpec& spec) { spec.modeWord = 2; }, true},
      {"mode 1 is for sets", [](ModelSpec& spec) { spec.modeWord = 1; }, false},
      {"mode 16 + 0", [](ModelSpec& spec) { spec.modeWord = 16; }, true},
      {"other table layout", [](ModelSpec& spec) { spec.modeWord = 256; }, false},
      {"no groups", [](ModelSpec& spec) { spec.withoutGroups = true; }, false},
      {"sets, 16 dimensions",
       [](ModelSpec& spec) {
         spec.featureDim = 16;
         spec.paramSets = {{.mode = 4}};
       },
       true},
      {"sets, 15 dimensions",
       [](ModelSpec& spec) {
         spec.featureDim = 15;
         spec.paramSets = {{.mode = 0}};
       },
       false},
      {"a selecting set with 15 dimensions",
       [](ModelSpec& spec) {
         // The second set starts at 15, so the first has dimensions 0 to 14, one too few to select
         // by, though the model itself has enough.
         spec.paramSets = {{.mode = 2}, {.dimStart = 15, .mode = 0}};
         spec.nbrDirectStates = 2;
       },
       false},
      {"a set of unknown mode with 15 dimensions",
       [](ModelSpec& spec) {
         spec.paramSets = {{.mode = 3}, {.dimStart = 15, .mode = 0}};
         spec.nbrDirectStates = 2;
       },
       true},
      {"precisions scored as plain mixtures",
       [](ModelSpec& spec) {
         static const RandomMixtures packed(1, 4, 2, 24);
         spec.type = 1;
         packed.FillIn(spec);
       },
       false},
  };
  const RandomMixtures mixtures(1, 4, 2, 24);
  for (const Case& c : kCases) {
    SCOPED_TRACE(c.name);
    ModelSpec spec;
    mixtures.FillIn(spec);
    c.change(spec);
    // Loading stands outside the expectations, so each of these models must load, and a refusal
    // has to come from attaching it.
    const Ref<AcMod> model = LoadModel(spec);
    DistCalcProxy proxy(false, nullptr, kMemory);
    if (c.accepted) {
      EXPECT_NO_THROW(proxy.AttachAcMod(model, 0));
    } else {
      EXPECT_THROW(proxy.AttachAcMod(model, 0), NotSupportedError);
    }
  }
}

}  // namespace
}  // namespace tessal
