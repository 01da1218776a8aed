/*
 * Checks SegmentScoreDP, and the result builder behind it, against a slower reckoning of its own.
 * The fixture holds the model, the score matrix and the search; a test fills matrix_ and scores_
 * first, because CostOf reads the one and MakeSearch the other. CostOf prices one phone over a
 * stretch of frames, and from that the first test builds the cheapest cut of a random utterance
 * and the share of each letter. The other tests cover the end by silence and the set-ups that are
 * refused.
 */
#include "tessal/search/spelling/segment_score_dp.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <span>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/context/layered_fst_context.h"
#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/spelled_letters_result.h"
#include "tessal/search/spelling/spelled_letters_result_builder.h"
#include "tessal/testing/decoder_setup.h"
#include "tessal/testing/letter_double.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;

// Stands for a way that doesn't exist. The dearest real one has 23 frames of at most 19999, about
// 460000, so none comes near it, and sums of a few still fit 64 bits easily.
constexpr std::int64_t kNever = 1'000'000'000;

class SegmentScoreTest : public ::testing::Test {
 protected:
  std::unique_ptr<SegmentScoreDP> MakeSearch(ResultType type) {
    const auto letters = NewRef<LetterDouble>(model_, std::vector<PhoneId>{1, 2, 3, 4}, type);
    // The search takes 50 when the context lacks the parameter, so leaving it out tests that
    // default as well.
    if (penalty_ != 50) {
      letters->params().AddPrivateParam(kLetterPenalty, penalty_, ParameterCheck_NoCheck);
    }
    return std::make_unique<SegmentScoreDP>(testing::SetupFor(letters, *scores_));
  }
  Ref<IResult> Search(ResultType type) {
    search_ = MakeSearch(type);
    // The same search decodes the utterance twice, so anything the first round leaves behind can
    // show in the result.
    for (int round = 0; round < 2; ++round) testing::Decode(*search_, *scores_);
    return SpelledLettersResultBuilder().Build(*search_, 1, kNoFrame);
  }

  // Those of a phone on its own.
  std::vector<UnitId> StatesOf(PhoneId phone) const {
    const PhoneticTree& tree = model_->BorrowPhoneticTree();
    std::pmr::vector<UnitId> states;
    tree.MapPhonesToUnitsInContext({&phone, 1}, tree.nbrPhones, tree.nbrPhones,
                                   kStartsWord | kEndsWord, states, nullptr);
    return {states.begin(), states.end()};
  }
  // What the phone costs in these frames, whatever the search thinks.
  std::int64_t CostOf(PhoneId phone, std::size_t begin, std::size_t end) const {
    const std::vector<UnitId> states = StatesOf(phone);
    std::vector<std::int64_t> costs(states.size() + 1, kNever);  // by the number of states begun
    costs[0] = 0;
    for (std::size_t t = begin; t < end; ++t) {
      // Counts down so that costs[k - 1] is still that of the frame before. Upwards, one frame
      // could pass through several states.
      for (std::size_t k = states.size(); k > 0; --k) {
        costs[k] = std::min(costs[k], costs[k - 1]) + matrix_[t][states[k - 1]];
      }
      // Only the first frame may enter the first state from nothing, so the phone starts exactly
      // at `begin`.
      costs[0] = kNever;
    }
    // With three states and two frames, the last entry still stems from kNever and has grown by
    // the matrix, so it is cut back to kNever.
    return std::min(costs.back(), kNever);
  }

  Ref<AcMod> model_ = testing::LoadNeighbourModel("abcd");
  std::uint32_t penalty_ = 50;  // of a letter
  MatrixScores::Matrix matrix_;
  std::unique_ptr<MatrixScores> scores_;
  // Declared last, so it is destroyed before scores_ and model_, with which it was made.
  std::unique_ptr<SegmentScoreDP> search_;
};

// All ways to cut the utterance into phones are tried, and all letters weighed in floating point.
TEST_F(SegmentScoreTest, FindsTheBestLettersAndHowLikelyTheOthersAre) {
  for (std::uint32_t seed = 0; seed < 100 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    // Also letters that cost more than 16 bits hold.
    const std::uint32_t highest = seed % 4 == 0 ? 20000 : 150;
    matrix_.assign(4 + random() % 20, {});
    for (auto& row : matrix_) {
      for (std::uint32_t i = 0; i < model_->GetHeader().NbrStates(); ++i) {
        row.push_back(static_cast<Score>(random() % highest));
      }
    }
    scores_ = std::make_unique<MatrixScores>(matrix_);

    std::vector<std::int64_t> best(matrix_.size() + 1, kNever);  // up to a boundary
    // Seeds divisible by 4 are even, so the large scores run with 50, and 10 meets only scores
    // below 150.
    penalty_ = seed % 2 == 0 ? 50 : 10;
    // Each unit adds the penalty, but the first one is free: two units at 50 pay 50, not 100.
    best[0] = -std::int64_t{penalty_};
    for (std::size_t end = 1; end < best.size(); ++end) {
      for (std::size_t begin = 0; begin < end; ++begin) {
        for (PhoneId phone = 0; phone <= 4; ++phone) {
          best[end] = std::min(best[end], best[begin] + penalty_ + CostOf(phone, begin, end));
        }
      }
    }

    const Ref<IResult> sentence = Search(ResultType::NBest);
    const auto& items = sentence->As<NBestResult>()->GetNbrHypotheses() == 0
                            ? std::vector<NBestItem>()
                            : sentence->As<NBestResult>()->BorrowHypothesis(0).items;
    // Prices the sentence from its frames alone. The items leave out pauses, so a gap before a
    // letter or at the end is charged as one pause.
    std::int64_t cost = -std::int64_t{penalty_};
    std::uint32_t at = 0;
    for (const NBestItem& item : items) {
      if (at < item.beginFrame) cost += penalty_ + CostOf(0, at, item.beginFrame);
      const auto phone = static_cast<PhoneId>(1 + (item.text->front() - 'a'));
      cost += penalty_ + CostOf(phone, item.beginFrame, item.endFrame);
      at = item.endFrame;
    }
    if (at < matrix_.size()) cost += penalty_ + CostOf(0, at, matrix_.size());
    // Compares costs and not letters, since two different cuts may cost the same.
    EXPECT_EQ(cost, best.back());

    const Ref<IResult> spelled = Search(ResultType::SpelledLetters);
    const std::span segments = spelled->As<SpelledLettersResult>()->BorrowSegments();
    // The scores and the penalty are the same, so both kinds of result must come from the same
    // segments.
    ASSERT_EQ(segments.size(), items.size());
    for (std::size_t i = 0; i < segments.size(); ++i) {
      const LetterSegment& segment = segments[i];
      EXPECT_EQ(segment.begin, items[i].beginFrame);
      EXPECT_EQ(segment.end, items[i].endFrame);
      ASSERT_EQ(segment.letters.size(), 4u);
      std::vector<double> shares;
      std::int64_t lowest = kNever;
      for (PhoneId phone = 1; phone <= 4; ++phone) {
        lowest = std::min(lowest, CostOf(phone, segment.begin, segment.end));
      }
      double sum = 0;
      for (PhoneId phone = 1; phone <= 4; ++phone) {
        const auto above = CostOf(phone, segment.begin, segment.end) - lowest;
        sum += shares.emplace_back(std::exp(-0.015 * static_cast<double>(above)));
      }
      for (const SpelledLetter& letter : segment.letters) {
        // The builder rounds down in its table and again in its division, so it can't match
        // floating point exactly.
        EXPECT_NEAR(letter.normalizedScore, 10000 * shares[letter.id - 1] / sum, 1.5)
            << letter.text;
      }
    }
  }
}

// It counts anew behind each letter, and in each utterance.
TEST_F(SegmentScoreTest, EndsAfterEnoughSilence) {
  // A letter, a pause too short to end the search, another letter, and a pause that is long
  // enough.
  for (const auto& [phone, nbrFrames] : {std::pair(1, 6), {0, 4}, {2, 6}, {0, 9}}) {
    std::vector<Score> row(model_->GetHeader().NbrStates(), Score{150});
    for (const UnitId state : StatesOf(static_cast<PhoneId>(phone))) row[state] = 20;
    matrix_.insert(matrix_.end(), static_cast<std::size_t>(nbrFrames), row);
  }
  scores_ = std::make_unique<MatrixScores>(matrix_);
  const auto letters =
      NewRef<LetterDouble>(model_, std::vector<PhoneId>{1, 2}, ResultType::SpelledLetters);
  letters->Config().SetParam(ZR_CTX_PARAM_MAXDURATION, 50);
  SegmentScoreDP search(testing::SetupFor(letters, *scores_));
  for (int utterance = 0; utterance != 2; ++utterance) {
    search.Start(0);
    EXPECT_FALSE(search.IsFinished());
    std::uint32_t nbrFrames = 0;
    testing::ForEachStep(*scores_, 1, false, [&](std::uint32_t) {
      // Counts the frames given to a search that wasn't finished yet; the later ones are still
      // processed, but not counted.
      nbrFrames += search.IsFinished() ? 0 : 1;
      search.ProcessFrame();
    });
    // The limit of 50 comes to 5 frames here. The first pause has only 4, and the letter behind it
    // resets the count; if it were kept, the search would end after 16 + 1 frames.
    EXPECT_EQ(nbrFrames, 16u + 5);
  }
}

TEST_F(SegmentScoreTest, RefusesOtherResults) {
  // One frame with one score will do: MakeSearch needs scores_ to exist, but nothing is decoded.
  scores_ = std::make_unique<MatrixScores>(MatrixScores::Matrix(1, {0}));
  EXPECT_THROW(MakeSearch(ResultType::Lattice), NotSupportedError);
}

// A model needn't name its phones. Then nobody can tell letters, nor find the boundary of words;
// wake-up words need neither.
TEST_F(SegmentScoreTest, RefusesPhonesWithoutNames) {
  authoring::ModelSpec spec;
  spec.rawSections = {{ac_mod_sections::kPhoneSymbols, 0x10000, std::nullopt}};
  // Takes the place of the fixture's model, so it has to come before MakeSearch, which builds its
  // letters on model_.
  model_ = authoring::LoadModel(spec);
  scores_ = std::make_unique<MatrixScores>(MatrixScores::Matrix(1, {0}));
  EXPECT_THROW(MakeSearch(ResultType::SpelledLetters), DataError);
  EXPECT_THROW(authoring::MakeGrammar(model_, {.words = {{"on", {"on"}}}, .phrases = {"on"}}),
               std::runtime_error);
  EXPECT_NO_THROW(NewRef<LayeredFstContext>(model_, WuwType(), std::nullopt, std::nullopt));
}

}  // namespace
}  // namespace tessal
