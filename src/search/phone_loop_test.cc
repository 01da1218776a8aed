/*
 * Decodes random score matrices with the phone loop and holds each result between two exhaustive
 * searches. In AllCuts, Best picks the last chain and recurses for what comes before it, SayChain
 * splits the chain's frames among its phones, and Sum adds up one state's scores. The decoder's
 * rule for pauses lies between a gap of one frame and one of two, so the test checks bounds
 * instead of an exact value.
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
      sum += static_cast<std::int16_t>(scores[frame][state]);
    }
    return sum;
  }
  // Each phone gets at least one frame. Where too few are left, no cut is found and the 32-bit
  // maximum comes back: it loses against the small sums here and can still be added to in 64 bits.
  std::int64_t SayChain(std::span<const PhoneId> phones, std::size_t begin, std::size_t end) const {
    if (phones.size() == 1) return Sum(firstUnit + phones[0], begin, end);
    std::int64_t best = std::numeric_limits<std::int32_t>::max();
    for (std::size_t cut = begin + 1; cut < end; ++cut) {
      best = std::min(
          best, Sum(firstUnit + phones[0], begin, cut) + SayChain(phones.subspan(1), cut, end));
    }
    return best;
  }
  // Up to `end`, the last `pause` frames in a pause.
  std::int64_t Best(std::size_t end, std::size_t pause) const {
    // A pause throughout is the fallback and ends the recursion: Best(0, 2) is just the start
    // score. So the pause before the first chain may have any length, even none.
    std::int64_t best = groups.startScore + Sum(kBoundary, 0, end);
    for (const auto& chain : groups.groups[groups.group]) {
      for (std::size_t from = 0; from < end; ++from) {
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
  EXPECT_FALSE(PhoneLoopDP::IsOfferedBy(*authoring::LoadModel(spec)));
  spec.phoneLoop = {.boundaryState = kBoundary,
                    .entryPenalty = 30,
                    .startScore = 7,
                    .group = 1,
                    .groups = {{{2}}, {{0, 1}, {2}, {1, 2, 0}}}};
  const Ref<AcMod> model = authoring::LoadModel(spec);
  ASSERT_TRUE(PhoneLoopDP::IsOfferedBy(*model));

  std::mt19937 random(testing::Seed(5));
  int nbrWithChains = 0;
  for (int round = 0; round < 50; ++round) {
    SCOPED_TRACE(round);
    MatrixScores::Matrix matrix(7);
    for (auto& row : matrix) {
      for (std::uint32_t i = 0; i < model->GetHeader().NbrStates(); ++i) {
        row.push_back(static_cast<Score>(random() % 200));
      }
    }
    MatrixScores scores(matrix);
    FrameArray frames(1, std::pmr::new_delete_resource());
    DecoderSetup setup;
    setup.model = model.get();
    setup.scores = &scores;
    setup.frames = &frames;
    PhoneLoopDP loop(setup);
    testing::Decode(loop, scores);
    EXPECT_EQ(loop.GetLoopScore(), 7u) << "no frames yet";
    for (std::size_t i = 0; i < matrix.size(); ++i) *frames.Append() = std::byte{0};
    testing::Decode(loop, scores);

    // A pause between chains lasts two frames, or one where a better chain ends a frame later.
    const std::uint32_t firstUnit = model->GetHeader().nbrGroupStates;
    const std::int64_t score = loop.GetLoopScore();
    // A longer minimum gap leaves fewer cuts to choose from, so two frames give the upper bound
    // and one frame the lower. In both, the last of the seven frames must be a pause.
    const std::int64_t most = AllCuts{matrix, spec.phoneLoop, firstUnit, 2}.Best(7, 1);
    EXPECT_LE(score, most);
    EXPECT_GE(score, (AllCuts{matrix, spec.phoneLoop, firstUnit, 1}.Best(7, 1)));
    // Counts the rounds in which a chain beats a pause of seven frames. Without them, the bounds
    // could hold for a loop that never enters a chain.
    if (most < 7 + AllCuts{matrix, spec.phoneLoop, firstUnit, 1}.Sum(kBoundary, 0, 7)) {
      ++nbrWithChains;
    }
  }
  EXPECT_GT(nbrWithChains, 10);
}

}  // namespace
}  // namespace tessal
