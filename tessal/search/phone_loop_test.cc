/*
 * Holds the loop search against a plain recursion over all cuts of short random utterances. The
 * search may begin a new chain after one or two frames of pause, so its score is held between two
 * exact ones: that for pauses of at least two frames, and that for at least one. One loop object
 * serves all rounds, which also shows that Start() forgets the utterance before.
 */
#include "tessal/search/phone_loop.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>

#include "tessal/authoring/model_builder.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;

constexpr std::uint32_t kBoundary = 1;

// Tries every way to cut the utterance into chains and pauses.
struct AllCuts {
  const MatrixScores::Matrix& scores;
  const authoring::PhoneLoopSpec& groups;
  std::uint32_t firstUnit;    // of phone 0
  std::size_t framesBetween;  // of pause between two chains, at least

  std::int64_t Sum(std::uint32_t state, std::size_t begin, std::size_t end) const {
    std::int64_t sum = 0;
    for (std::size_t frame = begin; frame < end; ++frame) {
      // Scores count as signed 16-bit numbers here.
      sum += static_cast<std::int16_t>(scores[frame][state]);
    }
    return sum;
  }
  std::int64_t SayChain(std::span<const PhoneId> phones, std::size_t begin, std::size_t end) const {
    // The last phone takes all the frames that are left.
    if (phones.size() == 1) return Sum(firstUnit + phones[0], begin, end);
    std::int64_t best = std::numeric_limits<std::int32_t>::max();
    // Each phone gets at least one frame: two phones in frames 0 to 3 are cut at 1 or at 2. Where
    // there are too few frames, no cut is tried and the huge value stays.
    for (std::size_t cut = begin + 1; cut < end; ++cut) {
      best = std::min(
          best, Sum(firstUnit + phones[0], begin, cut) + SayChain(phones.subspan(1), cut, end));
    }
    return best;
  }
  // Up to `end`, the last `pause` frames in a pause.
  std::int64_t Best(std::size_t end, std::size_t pause) const {
    // Without any chain, the whole time is a pause. With an `end` of 0 this is the start score
    // alone, so a chain may begin in the very first frame.
    std::int64_t best = groups.startScore + Sum(kBoundary, 0, end);
    for (const auto& chain : groups.groups[groups.group]) {
      for (std::size_t from = 0; from < end; ++from) {
        // A chain needs a frame for each phone and must leave `pause` frames behind it. Of 5
        // frames with a pause of 1, a chain of two phones from frame 1 may end at 3 or 4.
        for (std::size_t to = from + chain.size(); to + pause <= end; ++to) {
          best = std::min(best, Best(from, framesBetween) + groups.entryPenalty +
                                    SayChain(chain, from, to) + Sum(kBoundary, to, end));
        }
      }
    }
    return best;
  }
};

TEST(PhoneLoopTest, ScoresTheBestSequenceOfChains) {
  authoring::ModelSpec spec;
  spec.phones = {"a", "e", "k", "#"};
  spec.nbrDirectStates = 4;
  const authoring::RandomMixtures mixtures(1, 4, 1, spec.featureDim);
  mixtures.FillIn(spec);
  // The model has no loop yet.
  EXPECT_FALSE(PhoneLoopDP::IsOfferedBy(*authoring::LoadModel(spec)));
  // Group 0 is there to be passed over: only the chains of group 1 may be run through, and they
  // have two, one and three phones.
  spec.phoneLoop = {.boundaryState = kBoundary,
                    .entryPenalty = 30,
                    .startScore = 7,
                    .group = 1,
                    .groups = {{{2}}, {{0, 1}, {2}, {1, 2, 0}}}};
  const Ref<AcMod> model = authoring::LoadModel(spec);
  ASSERT_TRUE(PhoneLoopDP::IsOfferedBy(*model));

  std::mt19937 random(testing::Seed(5));
  int nbrWithChains = 0;
  constexpr std::uint32_t kShift = 2;
  MatrixScores scores(MatrixScores::Matrix(1, {0}));
  DecoderSetup setup;
  setup.model = model.get();
  setup.scores = &scores;
  setup.frames = &scores.frames();
  // The loop keeps references to the scores and their frames, so every round assigns to the same
  // object instead of making another.
  PhoneLoopDP loop(setup);
  for (int round = 0; round < 70; ++round) {
    SCOPED_TRACE(round);
    // One to seven frames, few enough to try all cuts.
    MatrixScores::Matrix matrix(1 + round % 7);
    const std::size_t end = matrix.size();
    for (auto& row : matrix) {
      for (std::uint32_t i = 0; i < model->GetHeader().NbrStates(); ++i) {
        row.push_back(static_cast<Score>(random() % 200));
      }
    }
    // Whatever was said before costs nothing.
    scores = MatrixScores(MatrixScores::Matrix(3, std::vector<Score>(matrix[0].size())));
    testing::Decode(loop, scores);
    loop.Stop();
    // So do the frames before the utterance, of which the search hears nothing.
    const auto first = static_cast<std::uint32_t>(round % 3);
    // These rows of 9 would show in the score if they were heard.
    MatrixScores::Matrix stream(first, std::vector<Score>(matrix[0].size(), 9));
    stream.insert(stream.end(), matrix.begin(), matrix.end());
    scores = MatrixScores(stream, 1, kShift);
    loop.Start(first);
    EXPECT_FALSE(loop.IsStopped());
    EXPECT_EQ(loop.GetLoopScore(), 7u << kShift) << "no frames yet";
    std::uint32_t taken = 0;  // off the scores
    for (std::uint32_t frame = first; frame < stream.size(); ++frame) {
      const auto value = static_cast<std::uint32_t>(random() % 50);
      // The matrix is not lowered by these values, but the loop adds them to its score; they are
      // taken off again before the comparison.
      taken += value;
      scores.SetFrameFeatures({.vectors = {}, .frameIndex = frame, .frameValue = value});
      loop.ProcessFrame();
    }
    loop.ProcessFrame();  // there are no more frames

    // A pause between chains lasts two frames, or one where a better chain ends a frame later.
    const std::uint32_t firstUnit = model->GetHeader().nbrGroupStates;
    // The shift leaves the two lowest bits empty.
    EXPECT_EQ(loop.GetLoopScore() % (1 << kShift), 0u);
    const std::int64_t score = std::int64_t{loop.GetLoopScore() >> kShift} - taken;
    // The last chain needs only one frame of pause behind it, since the end node counts as soon as
    // it has had a frame.
    const std::int64_t most = AllCuts{matrix, spec.phoneLoop, firstUnit, 2}.Best(end, 1);
    EXPECT_LE(score, most);
    EXPECT_GE(score, (AllCuts{matrix, spec.phoneLoop, firstUnit, 1}.Best(end, 1)));
    // Only a chain can make it cheaper than one long pause. Counting these rounds shows that the
    // test is not passed by silence alone.
    if (most < 7 + AllCuts{matrix, spec.phoneLoop, firstUnit, 1}.Sum(kBoundary, 0, end)) {
      ++nbrWithChains;
    }
  }
  EXPECT_GT(nbrWithChains, 10);
}

}  // namespace
}  // namespace tessal
