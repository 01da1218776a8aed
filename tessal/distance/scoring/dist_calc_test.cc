/*
 * Checks the scores of the mixture calculator against values worked out a second time in the
 * tests, and its bookkeeping against what callers can observe. Frames go in through SetFrame as a
 * whole window, with flags for a recording or a backward pass; scores come out by state number. A
 * recording pass moves the speaker's mean and records group scores, which later passes replay
 * without computing the members. EndUse hands the learnt mean back to the model, so tests that
 * look for it there put their frames between BeginUse and EndUse.
 */
#include "tessal/distance/scoring/dist_calc.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <thread>
#include <vector>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/scoring/dist_calc_mixtures.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/score_windows.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::LoadModel;
using authoring::ModelSpec;
using authoring::RandomMixtures;
using ::testing::Each;
using ::testing::ElementsAreArray;
using ::testing::Not;

using Vector = std::vector<std::uint8_t>;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// Values lie between 64 and 191. The seed decides them, so a test can ask for the same frames
// again, as LaterUsesAreLikeTheFirst does.
std::vector<Vector> RandomFrames(std::uint32_t seed, std::size_t count, std::uint32_t dim) {
  std::mt19937 random(testing::Seed(seed));
  std::vector<Vector> frames(count, Vector(dim));
  for (Vector& frame : frames) {
    for (std::uint8_t& value : frame) value = static_cast<std::uint8_t>(64 + random() % 128);
  }
  return frames;
}

// Sets frame `f` with as many frames ahead as the calculator wants; backward these run down to 0.
void SetFrame(ScoreSource& source, const std::vector<Vector>& frames, std::uint32_t f,
              std::uint32_t flags, bool noAdapt = false) {
  const std::uint8_t* vectors[kMaxBatchSize];
  // Going forward, `frames` must reach to f plus the window less one, which is why tests make more
  // frames than they score. Going backward from frame 2 with a window of 5, the positions get
  // frames 2, 1, 0, 0, 0.
  for (std::uint32_t i = 0; i < source.GetBatchSize(); i++) {
    vectors[i] = frames[(flags & kFrameBackward) != 0 ? f - std::min(f, i) : f + i].data();
  }
  source.SetFrameFeatures({.vectors = std::span(vectors, source.GetBatchSize()),
                           .frameIndex = f,
                           .flags = flags,
                           .noAdapt = noAdapt});
}

std::vector<Score> ScoresOf(ScoreSource& source, std::uint32_t f) {
  std::vector<Score> scores;
  for (std::uint32_t s = 0; s < source.GetStateCount(); s++) {
    scores.push_back(source.GetStateScore(f, s));
  }
  return scores;
}

// Three group states over overlapping groups of a model with 20 direct states.
struct GroupModel {
  // States 0 to 2 are the group states and 3 to 22 the direct ones, so {20, 22} ends with the last
  // state. State 6 belongs to two groups, and group 2 serves two group states.
  RandomMixtures mixtures{1, 20, 5, 24};
  ModelSpec spec;
  GroupModel() {
    mixtures.FillIn(spec);
    spec.scoreShift = 3;
    spec.groups = {{3, 4, 5, 6}, {6, 7, 8}, {20, 22}};
    spec.groupStates = {
        {{.group = 0, .offset = -3}},
        {{.group = 1, .offset = 5, .addUnitOffsetA = true}, {.group = 2}},
        {{.group = 2, .offset = 9, .addUnitOffsetA = true, .addUnitOffsetB = true}}};
    spec.silenceState = 1;
  }
};

TEST(DistCalcTest, WindowsDoNotShowInScores) {
  EXPECT_EQ(testing::CompareWindowsWithSingleFrames(LoadModel(GroupModel().spec), 1), "");

  const RandomMixtures mixtures(2, 20, 4, 39);
  // One count of 2 components for each of the 10 states in each of the 3 parameter sets, which
  // begin at dimensions 0, 20 and 37 of 39.
  const Vector counts(3 * 10, 2);
  ModelSpec sets;
  mixtures.FillIn(sets);
  sets.scoreShift = 2;
  sets.nbrDirectStates = 10;
  sets.componentCounts = counts;
  sets.paramSets = {{.dimStart = 0, .weight = 7}, {.dimStart = 20, .weight = 9}, {.dimStart = 37}};
  EXPECT_EQ(testing::CompareWindowsWithSingleFrames(LoadModel(sets), 2), "");
}

// In scoring mode `mode`, where the filler has this penalty.
void CheckGroupStates(std::uint16_t mode, int penalty) {
  GroupModel groups;
  groups.spec.modeWord = mode;
  const Ref<AcMod> model = LoadModel(groups.spec);
  DistCalcSingleSet calculator(model, kMemory);
  constexpr std::uint32_t kWindow = 4;
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, kWindow);
  calculator.SetParam(DISTCALC_PARAM_UNITOFFSET_A, 5);
  calculator.SetParam(DISTCALC_PARAM_UNITOFFSET_B, 100);
  // The last value set holds, and a negative one survives the cast to ParamValue: the expected
  // scores below use -30, not 5.
  calculator.SetParam(DISTCALC_PARAM_UNITOFFSET_A, static_cast<ParamValue>(-30));
  calculator.BeginUse();

  const std::vector<Vector> frames = RandomFrames(3, 100, 24);
  Vector mean(24);
  model->CopyAdaptationVector(mean);
  EXPECT_THAT(mean, Not(Each(0)));
  std::vector<int> fillers(kWindow);
  int fillerWins = 0;
  for (std::uint32_t f = 0; f + kWindow <= frames.size(); f++) {
    // The flag counts only on the first frame of a batch. Frame 0 forbids learning for frames 0 to
    // 3, although it is clear again on frames 1 to 3; so one batch in three, at 0, 12, 24 and so
    // on, leaves the mean alone.
    const bool noAdapt = f % (3 * kWindow) == 0;
    SetFrame(calculator, frames, f, kFrameRecording, noAdapt);
    if (f % kWindow == 0) {
      // The mean hears the whole batch before any of its frames is compared with it.
      for (std::uint32_t i = 0; i < kWindow && !noAdapt; i++) {
        for (std::size_t d = 0; d < 24; d++) {
          // With a mean of 150 and a value of 100 this gives (100 + 3600) * 4 / 100 = 148. The
          // division must cut off just as the calculator's does, since each result feeds the next.
          mean[d] = static_cast<std::uint8_t>((frames[f + i][d] + 24 * mean[d]) * 4 / 100);
        }
      }
      for (std::uint32_t i = 0; i < kWindow; i++) {
        int distance = penalty * 80;
        for (std::size_t d = 0; d < 24; d++) {
          distance += (frames[f + i][d] - mean[d]) * (frames[f + i][d] - mean[d]);
        }
        // The steps are done in integers, as in the calculator. With a penalty of 4 and each of
        // the 24 differences at 20, the distance is 320 + 9600 = 9920; shifted by 4 it is 620,
        // times 3670 is 2275400, and shifted by 17 it is 17. Beyond 1020 the score is capped.
        fillers[i] = std::min((distance >> 4) * 3670 >> 17, 1020);
      }
    }
    const std::vector<Score> scores = ScoresOf(calculator, f);
    const int filler = fillers[f % kWindow];
    const int first = std::min({scores[3], scores[4], scores[5], scores[6]});
    const int second = std::min({int{scores[6]}, int{scores[7]}, int{scores[8]}, filler});
    const int third = std::min(scores[20], scores[22]);
    // Offsets can take a score below zero. A best member of 2 less 3 is -1, which only shows as
    // such when the 16 bits are read as signed.
    ASSERT_EQ(static_cast<std::int16_t>(scores[0]), first - 3) << f;
    // Two alternatives compete: group 1, where the filler counts as one more member, with 5 and
    // unit offset A added, and group 2 as it is. The filler has no part in the states above and
    // below.
    ASSERT_EQ(static_cast<std::int16_t>(scores[1]), std::min(second + 5 - 30, third)) << f;
    ASSERT_EQ(static_cast<std::int16_t>(scores[2]), third + 9 - 30 + 100) << f;
    fillerWins += filler == second ? 1 : 0;
  }
  // Without a single win for the filler, the comparisons above would hold even if it were left
  // out.
  EXPECT_GT(fillerWins, 0);

  // What was learnt about the speaker goes back to the model, for the next user. Later passes teach
  // nothing.
  SetFrame(calculator, frames, 0, 0);
  calculator.EndUse();
  EXPECT_THAT(model->BorrowAdaptationVector(), ElementsAreArray(mean));

  SetFrame(calculator, frames, 7, 0);
  calculator.BeginUse();
  EXPECT_EQ(calculator.GetFrameIndex(), 0u);
  calculator.EndUse();
}

// The penalties are those of a state with 5 components.
TEST(DistCalcTest, GroupStatesAreTheBestOfTheirGroups) {
  CheckGroupStates(0, 4);
  CheckGroupStates(2, 7);
}

TEST(DistCalcTest, LaterPassesReplayTheGroups) {
  const Ref<AcMod> model = LoadModel(GroupModel().spec);
  DistCalcSingleSet calculator(model, kMemory);
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 5);
  calculator.BeginUse();
  calculator.SetParam(DISTCALC_PARAM_MEANADAPTATION, 0);
  const std::vector<Vector> frames = RandomFrames(4, 64, 24);
  std::vector<std::vector<Score>> expected;
  for (std::uint32_t f = 0; f < 50; f++) {
    if (f == 23) {  // the recording pass leaves out a few frames
      // Seven empty entries stand for frames 23 to 29, so that the index in `expected` remains the
      // frame number. `replayed` compares nothing where an entry is empty.
      expected.resize(30);
      f = 30;
    }
    SetFrame(calculator, frames, f, kFrameRecording);
    expected.push_back(ScoresOf(calculator, f));
  }
  // Whether a batch was replayed shows in the members: nobody has asked for their scores.
  const auto replayed = [&](std::uint32_t f, std::uint32_t flags) {
    SetFrame(calculator, frames, f, flags);
    // The row is read directly, as asking for a member through GetStateScore would get it computed
    // and so hide whether the batch was replayed.
    const Score* const row = calculator.FetchFrameScores().currentRow;
    for (std::uint32_t s = 0; s < 3 && !expected[f].empty(); s++) {
      EXPECT_EQ(row[s], expected[f][s]) << "frame " << f << ", flags " << flags;
    }
    return row[3] == SCORE_NOT_COMPUTED;
  };
  for (std::uint32_t f = 0; f < 50; f++) {
    // Frames 25 to 29 are not recorded; frames 20 to 24 were ahead of frame 20.
    EXPECT_EQ(replayed(f, 0), f < 25 || f >= 30) << f;
  }
  for (std::uint32_t f = 19; f < 20; f--) EXPECT_TRUE(replayed(f, kFrameBackward)) << f;
  calculator.SetParam(DISTCALC_PARAM_SCOREREPLAY, 0);
  EXPECT_FALSE(replayed(40, 0));
}

// Searches take turns: one that looks back leaves what is recorded for the others.
TEST(DistCalcTest, TheRecordingGoesOnBehindOtherPasses) {
  DistCalcSingleSet calculator(LoadModel(GroupModel().spec), kMemory);
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 5);
  const std::vector<Vector> frames = RandomFrames(9, 64, 24);
  for (std::uint32_t f = 0; f < 50; f++) {
    // The recording is broken off once at a frame that is no multiple of the window of 5 and once
    // at one that is.
    if (f == 17 || f == 35) {
      for (std::uint32_t back = 0; back < 10; back++) SetFrame(calculator, frames, back, 0);
      SetFrame(calculator, frames, 12, kFrameBackward);
    }
    SetFrame(calculator, frames, f, kFrameRecording);
  }
  for (std::uint32_t f = 0; f < 50; f++) {
    SetFrame(calculator, frames, f, 0);
    EXPECT_EQ(calculator.FetchFrameScores().currentRow[3], SCORE_NOT_COMPUTED) << f;
  }
}

TEST(DistCalcTest, BackwardPassesReplayTheGroupsOfEachUtterance) {
  DistCalcSingleSet calculator(LoadModel(GroupModel().spec), kMemory);
  for (const std::uint32_t length : {10u, 40u, 20u}) {
    const std::vector<Vector> frames = RandomFrames(length, length, 24);
    for (std::uint32_t f = 0; f < length; f++) SetFrame(calculator, frames, f, kFrameRecording);
    for (std::uint32_t f = length - 1; f < length; f--) {
      SetFrame(calculator, frames, f, kFrameBackward);
      EXPECT_EQ(calculator.FetchFrameScores().currentRow[3], SCORE_NOT_COMPUTED) << f;
    }
  }
}

// The frames of later utterances are not those that were recorded.
TEST(DistCalcTest, ARecordingPassForgetsTheOneBefore) {
  const GroupModel groups;
  DistCalcSingleSet calculator(LoadModel(groups.spec), kMemory);
  const std::vector<Vector> first = RandomFrames(5, 20, 24);
  const std::vector<Vector> second = RandomFrames(6, 20, 24);
  for (std::uint32_t f = 0; f < 20; f++) SetFrame(calculator, first, f, kFrameRecording);
  // Only even frames are recorded this time. If the groups of the first pass were still replayed
  // at the odd ones, the group score would come from other features than the members, and the
  // comparison would fail.
  for (std::uint32_t f = 0; f < 20; f += 2) SetFrame(calculator, second, f, kFrameRecording);
  for (std::uint32_t f = 0; f < 20; f++) {
    SetFrame(calculator, second, f, 0);
    const std::vector<Score> scores = ScoresOf(calculator, f);
    EXPECT_EQ(static_cast<std::int16_t>(scores[0]) + 3,
              std::min({scores[3], scores[4], scores[5], scores[6]}))
        << f;
  }
}

// Whatever a calculator has scored before, and with whom it shared the model.
TEST(DistCalcTest, LaterUsesAreLikeTheFirst) {
  GroupModel groups;
  std::mt19937 random(testing::Seed(11));
  for (const std::uint16_t mode : {0, 2, 4}) {
    groups.spec.modeWord = mode;
    const Ref<AcMod> model = LoadModel(groups.spec);
    DistCalcSingleSet used(model, kMemory);
    for (std::uint32_t use = 0; use < 30; use++) {
      DistCalcSingleSet fresh(model, kMemory);
      DistCalc* const both[] = {use % 2 == 0 ? &used : &fresh, use % 2 == 0 ? &fresh : &used};
      for (DistCalc* const calculator : both) {
        calculator->SetParam(DISTCALC_PARAM_BATCHSIZE, 1 + use % 5);
        calculator->BeginUse();
      }
      // Now and then the same is said again.
      const std::vector<Vector> frames = RandomFrames(use / 2, 60, 24);
      for (const std::uint32_t flags : {kFrameRecording, 0u, kFrameBackward}) {
        // Which groups a selection replays depends on how far former uses came.
        if (mode != 0 && flags != kFrameRecording) continue;
        // A pass may be empty. At the most it reaches frame 52, and with a window of up to 5 that
        // needs frame 56 of the 60.
        const std::uint32_t begin = random() % 5;
        const std::uint32_t end = begin + random() % 50;
        for (std::uint32_t i = begin; i < end; i++) {
          const std::uint32_t f = flags == kFrameBackward ? end - 1 - (i - begin) : i;
          for (DistCalc* const calculator : both) SetFrame(*calculator, frames, f, flags);
          ASSERT_EQ(ScoresOf(used, f), ScoresOf(fresh, f)) << mode << ", " << use << ", " << f;
        }
      }
      for (DistCalc* const calculator : both) calculator->EndUse();
    }
  }
}

// Where the utterance ends within a window.
TEST(DistCalcTest, MissingFramesTeachNothing) {
  const Ref<AcMod> model = LoadModel(GroupModel().spec);
  DistCalcSingleSet calculator(model, kMemory);
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 4);
  calculator.BeginUse();
  Vector mean(24);
  model->CopyAdaptationVector(mean);
  const std::vector<Vector> frames = RandomFrames(12, 4, 24);
  const std::uint8_t* const vectors[] = {frames[0].data(), frames[1].data(), frames[2].data(),
                                         frames[3].data()};
  // All four positions hold real frames, but the last two are declared missing. Had they been
  // learnt from, the mean would differ from the one worked out below from frames 0 and 1 alone.
  calculator.SetFrameFeatures(
      {.vectors = vectors, .nbrMissing = 2, .frameIndex = 5, .flags = kFrameRecording});
  calculator.EndUse();
  for (const std::size_t f : {0, 1}) {
    for (std::size_t d = 0; d < 24; d++) {
      mean[d] = static_cast<std::uint8_t>((frames[f][d] + 24 * mean[d]) * 4 / 100);
    }
  }
  EXPECT_THAT(model->BorrowAdaptationVector(), ElementsAreArray(mean));
}

TEST(DistCalcTest, AdaptedStatesAreScoredWithTransformedFeatures) {
  const RandomMixtures mixtures(7, 12, 3, 24);
  ModelSpec spec;
  mixtures.FillIn(spec);
  spec.nbrTransformSets = 2;
  spec.transformSetOfState = {0, 0, 1, 0, 1, 1, 0, 1, 1, 0, 1, 0};
  // For the scores the end of this range matters: `check` expects direct states 1 to 8 to be
  // transformed, and 0 and 9 to 11 to be scored plain.
  spec.adaptedStates = {3, 9};
  spec.scoreShift = 4;
  const Ref<AcMod> model = LoadModel(spec);
  DistCalcSingleSet calculator(model, kMemory);
  // This one never transforms. Given features that the test has already multiplied, it must arrive
  // at the scores the other one gets from the untouched frame.
  DistCalcSingleSet plain(model, kMemory);
  plain.SetParam(DISTCALC_PARAM_SPEAKERTRANSFORM, 0);
  EXPECT_TRUE(plain.FetchProfileTransform().empty());
  EXPECT_THAT(std::vector(calculator.FetchProfileTransform().begin(),
                          calculator.FetchProfileTransform().end()),
              ElementsAreArray(std::vector<std::uint32_t>(2 * 24, 16384)));

  const std::vector<Vector> frames = RandomFrames(8, 3, 24);
  std::vector<std::uint16_t> factors(2 * 24);
  const auto check = [&](std::uint32_t f) {
    SetFrame(calculator, frames, f, 0);
    const std::vector<Score> scores = ScoresOf(calculator, f);
    for (std::uint32_t j = 0; j < 12; j++) {
      // State 0 and those behind the range are never transformed.
      std::vector<Vector> transformed = frames;
      if (j > 0 && j < 9) {
        for (std::size_t d = 0; d < 24; d++) {
          // Each set has its row of 24 factors. Direct state 2 uses set 1, so its factors begin at
          // 24. A factor of 30000 turns 100 into 183, and would turn 191 into 349, which is capped
          // at 255.
          const int factor = factors[spec.transformSetOfState[j] * 24 + d];
          transformed[f][d] =
              static_cast<std::uint8_t>(std::min(factor * frames[f][d] / 16384, 255));
        }
      }
      // The frame number stays f while the features change with j, so the reference drops its
      // frame before it takes the next.
      plain.ResetFrame();
      SetFrame(plain, transformed, f, 0);
      EXPECT_EQ(scores[1 + j], plain.GetStateScore(f, 1 + j)) << j;
    }
  };
  // What is switched holds from the next frame on.
  const auto checkSwitching = [&](ParamValue on) {
    SetFrame(calculator, frames, 0, 0);
    const Score expected = calculator.GetStateScore(0, 4);
    calculator.SetParam(DISTCALC_PARAM_SPEAKERTRANSFORM, on);
    // Computing the state again within the same frame must still give the old score; setting the
    // frame once more brings the change.
    calculator.ComputeStateScore(4);
    EXPECT_EQ(calculator.GetStateScore(0, 4), expected);
    SetFrame(calculator, frames, 0, 0);
    EXPECT_NE(calculator.GetStateScore(0, 4), expected);
  };
  std::mt19937 random(testing::Seed(7));
  for (std::uint16_t& factor : factors) factor = static_cast<std::uint16_t>(random() % 40000);
  EXPECT_THROW(calculator.SetFeatureMatrix(std::span(factors).first(47)), ArgError);
  calculator.SetFeatureMatrix(factors);
  check(0);
  // The order matters: the first call starts with the transform on and leaves it off, as the
  // second needs it to start. The features must change under the factors, or the scores could not
  // differ.
  checkSwitching(0);
  checkSwitching(1);
  // The same frame again, but with other factors; fewer ones replace the first.
  factors[0] = 3000;
  factors[1] = 30000;
  calculator.SetFeatureMatrix(std::span(factors).first(2));
  check(0);
  // More are taken too, for what they are good.
  std::vector<std::uint16_t> more = factors;
  // The additional values are 1, far from 16384, so that they would show in the scores if one of
  // the 48 places took them.
  more.resize(5000, 1);
  calculator.SetFeatureMatrix(more);
  check(1);
  // Switched off, the window grows and moves on, and on again.
  calculator.SetParam(DISTCALC_PARAM_SPEAKERTRANSFORM, 0);
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 2);
  // Frame 1 enters the window here as the second position, while the transform is off. When it
  // becomes the current frame below, its transformed features must still be made.
  SetFrame(calculator, frames, 0, 0);
  calculator.SetParam(DISTCALC_PARAM_SPEAKERTRANSFORM, 1);
  check(1);
  // None: the profile's factors again, which are all 1.0 here.
  calculator.SetFeatureMatrix({});
  factors.assign(factors.size(), 16384);
  check(1);
}

TEST(DistCalcTest, SavedStateBringsBackTheSelections) {
  GroupModel groups;
  groups.spec.modeWord = 2;
  const Ref<AcMod> model = LoadModel(groups.spec);
  DistCalcSingleSet calculator(model, kMemory);
  calculator.SetParam(DISTCALC_PARAM_LIMIT, 15000);
  calculator.BeginUse();
  // The speech turns slowly into something else, so that what is chosen depends on where it began.
  std::vector<Vector> frames = RandomFrames(9, 1, 24);
  for (int f = 1; f < 40; f++) {
    frames.push_back(frames.back());
    for (std::uint8_t& value : frames.back()) value = static_cast<std::uint8_t>(value * 31 / 32);
  }
  const auto score = [&](std::uint32_t from) {
    std::vector<std::vector<Score>> scores;
    for (std::uint32_t f = from; f < from + 10; f++) {
      SetFrame(calculator, frames, f, kFrameRecording);
      scores.push_back(ScoresOf(calculator, f));
    }
    return scores;
  };
  score(0);
  // 16 bytes of the reference, 24 of the mean, one for each of the 23 states.
  std::vector<std::byte> state(calculator.GetStateSize());
  ASSERT_EQ(state.size(), 16u + 24u + 23u);
  calculator.SaveState(state);
  const auto expected = score(10);
  SetFrame(calculator, frames, 39, kFrameRecording);  // a jump: everything is chosen anew
  // Frame 9 comes before frame 10 as it did at the time of SaveState, so that the scoring below
  // does not open with a jump of its own.
  SetFrame(calculator, frames, 9, kFrameRecording);
  calculator.RestoreState(state);
  EXPECT_EQ(score(10), expected);
  SetFrame(calculator, frames, 39, kFrameRecording);
  SetFrame(calculator, frames, 9, kFrameRecording);
  // The same road without RestoreState gives other scores, which shows that the equality above is
  // due to the saved selections.
  EXPECT_NE(score(10), expected);
  calculator.EndUse();
}

// A kernel for models of another family, which scores nothing.
class OtherCalculator final : public DistCalc {
 public:
  explicit OtherCalculator(Ref<AcMod> model)
      : DistCalc(std::move(model), ModelFamily::PrecisionMixtures, kMemory) {}
  void ComputeStateScore(std::uint32_t stateId) noexcept override {
    for (std::uint32_t k = 0; k < windowSize(); k++) StoreScore(stateId, k, 7);
  }
};

TEST(DistCalcTest, OnlyWhoLearnsAMeanHandsItBack) {
  GroupModel groups;
  groups.spec.groupStates[2] = {};
  const Ref<AcMod> model = LoadModel(groups.spec);
  const Vector before(model->BorrowAdaptationVector().begin(),
                      model->BorrowAdaptationVector().end());
  OtherCalculator calculator(model);
  calculator.BeginUse();
  SetFrame(calculator, RandomFrames(1, 1, 24), 0, kFrameRecording);
  EXPECT_EQ(calculator.GetStateScore(0, 0), 7 - 3);
  EXPECT_EQ(calculator.GetStateScore(0, 1), 7);  // there is no filler that could be better
  EXPECT_EQ(calculator.GetStateScore(0, 2), kWorstScore);  // of no group
  calculator.EndUse();
  // The calculator got a recording frame but keeps no mean, and the model's is as it was. A second
  // EndUse without BeginUse is refused.
  EXPECT_THAT(model->BorrowAdaptationVector(), ElementsAreArray(before));
  EXPECT_THROW(calculator.EndUse(), StateError);

  // Even a user that fails to hand it back is no user any more.
  const Ref<AcMod> fresh = LoadModel(GroupModel().spec);
  DistCalcSingleSet learner(fresh, kMemory);
  learner.BeginUse();
  fresh->SetAdaptationVector(before);
  EXPECT_THROW(learner.EndUse(), InternalError);
  EXPECT_EQ(fresh->GetState(), ACMOD_STATE_SHARED);
}

TEST(DistCalcTest, BatchSizes) {
  const Ref<AcMod> model = LoadModel(GroupModel().spec);
  DistCalcSingleSet calculator(model, kMemory);
  EXPECT_EQ(calculator.GetBatchSize(), 1u);
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 24);
  EXPECT_THROW(calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 25), LimitError);
  EXPECT_EQ(calculator.GetBatchSize(), 24u);
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 10);
  // The window in force is the smaller of the size set by parameter and the fixed one, where 0
  // stands for not given: 10 and 4 give 4, 10 and 12 give 10, 0 and 12 give 12. A different fixed
  // size is only taken after the first is withdrawn with 0.
  calculator.RegisterFixedBatchSize(4);
  EXPECT_EQ(calculator.GetBatchSize(), 4u);
  calculator.RegisterFixedBatchSize(4);
  EXPECT_THROW(calculator.RegisterFixedBatchSize(5), NotSupportedError);
  EXPECT_EQ(calculator.GetBatchSize(), 4u);
  calculator.RegisterFixedBatchSize(0);
  EXPECT_THROW(calculator.RegisterFixedBatchSize(25), LimitError);
  EXPECT_EQ(calculator.GetBatchSize(), 10u);
  calculator.RegisterFixedBatchSize(12);
  EXPECT_EQ(calculator.GetBatchSize(), 10u);
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 0);
  EXPECT_EQ(calculator.GetBatchSize(), 12u);

  const Vector frame(24);
  const std::vector<const std::uint8_t*> vectors(11, frame.data());
  // The window is 12 by now, so 11 vectors are too few. An empty span is no error: the call
  // returns false and sets no frame.
  EXPECT_THROW(calculator.SetFrameFeatures({.vectors = vectors}), ArgError);
  EXPECT_FALSE(calculator.SetFrameFeatures({}));
  EXPECT_FALSE(calculator.HasFrame());

  // A larger window begins empty.
  DistCalcSingleSet growing(model, kMemory);
  EXPECT_TRUE(growing.SetFrameFeatures({.vectors = vectors}));
  EXPECT_TRUE(growing.HasFrame());
  growing.SetParam(DISTCALC_PARAM_BATCHSIZE, 24);
  EXPECT_FALSE(growing.HasFrame());
}

TEST(DistCalcTest, LimitsOfTheChangeDetector) {
  DistCalcSingleSet calculator(LoadModel(GroupModel().spec), kMemory);
  const auto limit = [&] { return static_cast<int>(calculator.GetParam(DISTCALC_PARAM_LIMIT)); };
  EXPECT_EQ(limit(), 7000);
  calculator.SetParam(DISTCALC_PARAM_LIMIT, 5000);
  // The forced limit covers the stored one without overwriting it: 5000 is back once the force is
  // off.
  calculator.SetParam(DISTCALC_PARAM_FORCELIMIT, 1);
  EXPECT_EQ(limit(), 3000);
  calculator.SetParam(DISTCALC_PARAM_FORCELIMIT, 0);
  EXPECT_EQ(limit(), 5000);
  calculator.SetParam(DISTCALC_PARAM_LIMIT, 0x1FFFF);  // 16 bits count
  EXPECT_EQ(limit(), -1);
}

TEST(DistCalcTest, TheFrameValueIsSubtracted) {
  DistCalcSingleSet calculator(LoadModel(GroupModel().spec), kMemory);
  const Vector frame = RandomFrames(1, 1, 24)[0];
  const std::uint8_t* const vectors[] = {frame.data()};
  calculator.SetFrameFeatures({.vectors = vectors, .frameIndex = 0});
  const std::vector<Score> plain = ScoresOf(calculator, 0);
  calculator.SetFrameFeatures({.vectors = vectors, .frameIndex = 1, .frameValue = 7});
  EXPECT_EQ(calculator.GetFrameValue(), 7u);
  for (std::uint32_t s = 0; s < plain.size(); s++) {
    EXPECT_EQ(calculator.GetStateScore(1, s), static_cast<Score>(plain[s] - 7)) << s;
  }
}

TEST(DistCalcTest, AWindowThatGrowsStartsAfresh) {
  DistCalcSingleSet calculator(LoadModel(GroupModel().spec), kMemory);
  calculator.RegisterFixedBatchSize(2);
  const std::vector<Vector> silence(4, Vector(24));
  SetFrame(calculator, silence, 0, 0);
  const Score expected = calculator.GetStateScore(0, 0);
  // The fixed size of 2 still bounds the batch, so four frames are enough. The frames are all
  // alike, and frame 1 must score as frame 0 did although the larger size was set in between.
  calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 9);
  SetFrame(calculator, silence, 1, 0);
  EXPECT_EQ(calculator.GetStateScore(1, 0), expected);
}

TEST(DistCalcTest, ScoringAFrameAllocatesNothing) {
  testing::CountingResource resource;
  GroupModel groups;
  for (const std::uint16_t mode : {0, 4}) {
    groups.spec.modeWord = mode;
    const Ref<AcMod> model = LoadModel(groups.spec);
    DistCalcSingleSet calculator(model, &resource);
    calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, 6);
    calculator.BeginUse();
    const std::vector<Vector> frames = RandomFrames(10, 60, 24);
    std::uint32_t sum = 0;
    // Counted from here, since building the calculator, the window and the frames may allocate.
    // What follows are 50 frames in each of three passes, read for all 23 states.
    const std::size_t before = resource.allocations();
    const std::size_t globalBefore = testing::GlobalAllocations();
    for (const std::uint32_t flags : {kFrameRecording, 0u, kFrameBackward}) {
      for (std::uint32_t f = 0; f < 50; f++) {
        const std::uint32_t frame = flags == kFrameBackward ? 49 - f : f;
        SetFrame(calculator, frames, frame, flags);
        for (std::uint32_t s = 0; s < 23; s++) sum += calculator.GetStateScore(frame, s);
      }
    }
    EXPECT_EQ(resource.allocations(), before);
    EXPECT_EQ(testing::GlobalAllocations(), globalBefore);
    EXPECT_GT(sum, 0u);
    calculator.EndUse();
  }
  EXPECT_EQ(resource.bytesInUse(), 0u);
}

TEST(DistCalcTest, ThreadsShareAModel) {
  const Ref<AcMod> model = LoadModel(GroupModel().spec);
  std::vector<std::thread> threads;
  // Sized before the threads start: each writes to its own element, nothing is moved, and the
  // results are read after the join.
  std::vector<std::string> differences(4);
  for (std::uint32_t i = 0; i < 4; i++) {
    threads.emplace_back([&model, &differences, i] {
      differences[i] = testing::CompareWindowsWithSingleFrames(model, i);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_THAT(differences, Each(""));
  EXPECT_EQ(model->GetState(), ACMOD_STATE_IDLE);
}

}  // namespace
}  // namespace tessal
