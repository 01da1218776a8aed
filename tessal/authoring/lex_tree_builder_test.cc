/*
 * Builds small lexical-tree grammars over a model loaded for the letters a to f, writes them as
 * search networks and checks the cost and words of the best path. The fixture gathers one row of
 * scores per frame in `scores_`, and a search runs over all rows said so far. So the order of the
 * calls to Say is the order of the sound, and a check between two calls covers only the frames
 * before it.
 */
#include "tessal/authoring/lex_tree_builder.h"

#include <gtest/gtest.h>

#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/reference_search.h"

namespace tessal::authoring {
namespace {

using testing::FindBestPath;
using testing::LoadNeighbourModel;
using testing::MatrixScores;
using testing::ReferencePath;
using testing::ReferenceWord;

class LexTreeBuilderTest : public ::testing::Test {
 protected:
  // Adds a frame for each unit, in which that unit costs 0 and the other states 100. Without word
  // penalties, a path of cost 0 must therefore pass through exactly the units said.
  void Say(const std::vector<UnitId>& units) {
    for (const UnitId unit : units) {
      scores_.emplace_back(model_->GetHeader().NbrStates(), Score{100})[unit] = 0;
    }
  }
  // Takes the first pronunciation that the grammar's own phrases have for the word, and adds no
  // frame if the word isn't found.
  void Say(LexTreeContext& ctx, const std::string& text) {
    for (const LexTreePhrase& phrase : PhrasesOfRule(ctx, {"grammar", "phrases"})) {
      for (const LexTreePhraseWord& word : phrase) {
        if (word.text == text) return Say(*word.pronunciations.begin());
      }
    }
  }

  const Ref<AcMod> model_ = LoadNeighbourModel("abcdef");
  const UnitId silence_ = static_cast<UnitId>(model_->GetHeader().silenceState);
  MatrixScores::Matrix scores_;
};

TEST_F(LexTreeBuilderTest, PausesBelongToTheWordsBeforeThem) {
  const auto ctx = MakeLexTree(
      model_, {{{"fade", {"fade"}}, {"bed", {"bed"}}}, {"fade bed", "fade", "bed fade"}});
  const UnitId boundary = ctx->GetHmmDict()[0].units()[0];
  Say({boundary, boundary, silence_});
  Say(*ctx, "fade");
  Say({silence_, silence_});
  Say(*ctx, "bed");

  const LexTreeFst fst = WriteAsFst(*ctx, *model_, 7);
  const ReferencePath best = FindBestPath(*fst.network, *fst.dictionary, scores_);
  EXPECT_EQ(best.cost, 2 * 7);
  const auto isSaid = [&](const ReferenceWord& word, const char* text, std::uint32_t begin,
                          std::uint32_t end) {
    return ctx->FetchString(ctx->GetNetwork().GetText(word.label - 1)) == text &&
           word.begin == begin && word.end == end;
  };
  ASSERT_EQ(best.words.size(), 3u);
  EXPECT_TRUE(isSaid(best.words[0], ".START", 0, 3));
  // Four frames of the word and two of silence: 3 + 4 + 2 = 9.
  EXPECT_TRUE(isSaid(best.words[1], "fade", 3, 9));
  EXPECT_TRUE(isSaid(best.words[2], "bed", 9, 12));
}

TEST_F(LexTreeBuilderTest, OnlyLoopsTakePhraseAfterPhrase) {
  GrammarSpec spec = {{{"fade", {"fade"}, 7}, {"bed", {"bed"}}}, {"fade", "bed"}};
  const auto once = MakeLexTree(model_, spec);
  spec.isLoop = true;
  const auto loop = MakeLexTree(model_, spec);
  for (const LexTreePhrase& phrase : PhrasesOfRule(*once, {"grammar", "phrases"})) {
    ASSERT_EQ(phrase.size(), 1u);
    EXPECT_EQ(phrase[0].userId, phrase[0].text == "fade" ? 7 : WordNetwork::kNoId);
  }
  const auto costOf = [this](LexTreeContext& ctx) {
    const LexTreeFst fst = WriteAsFst(ctx, *model_);
    return FindBestPath(*fst.network, *fst.dictionary, scores_).cost;
  };
  Say({once->GetHmmDict()[0].units()[0]});
  EXPECT_EQ(costOf(*once), testing::kNoWay);  // silence is no sentence
  for (const char* const word : {"fade", "bed", "fade"}) Say(*once, word);
  // One phrase of `once` must cover the frames of three words, so it pays for wrong ones; `loop`
  // says three phrases for nothing, as the word penalty is left at 0.
  EXPECT_GT(costOf(*once), 0);
  EXPECT_EQ(costOf(*loop), 0);
}

}  // namespace
}  // namespace tessal::authoring
