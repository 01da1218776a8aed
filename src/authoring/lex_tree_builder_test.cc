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

TEST(LexTreeBuilderTest, PausesBelongToTheWordsBeforeThem) {
  const Ref<AcMod> model = LoadNeighbourModel("abcdef");
  const auto ctx = MakeLexTree(
      model, {{{"fade", {"fade"}}, {"bed", {"bed"}}}, {"fade bed", "fade", "bed fade"}});
  const auto unitsOf = [&](const std::string& text) {
    for (const LexTreePhrase& phrase : PhrasesOfRule(*ctx, {"grammar", "phrases"})) {
      for (const LexTreePhraseWord& word : phrase) {
        if (word.text == text) return *word.pronunciations.begin();
      }
    }
    return std::vector<UnitId>();
  };
  MatrixScores::Matrix scores;
  const auto say = [&](const std::vector<UnitId>& units) {
    for (const UnitId unit : units) {
      scores.emplace_back(model->GetHeader().NbrStates(), Score{100})[unit] = 0;
    }
  };
  const UnitId boundary = ctx->GetHmmDict()[0].units()[0];
  const auto silence = static_cast<UnitId>(model->GetHeader().silenceState);
  say({boundary, boundary, silence});
  say(unitsOf("fade"));
  say({silence, silence});
  say(unitsOf("bed"));

  const LexTreeFst fst = WriteAsFst(*ctx, *model, 7);
  const ReferencePath best = FindBestPath(*fst.network, *fst.dictionary, scores);
  EXPECT_EQ(best.cost, 2 * 7);
  const auto isSaid = [&](const ReferenceWord& word, const char* text, std::uint32_t begin,
                          std::uint32_t end) {
    return ctx->FetchString(ctx->GetNetwork().GetText(word.label - 1)) == text &&
           word.begin == begin && word.end == end;
  };
  ASSERT_EQ(best.words.size(), 3u);
  EXPECT_TRUE(isSaid(best.words[0], ".START", 0, 3));
  EXPECT_TRUE(isSaid(best.words[1], "fade", 3, 9));
  EXPECT_TRUE(isSaid(best.words[2], "bed", 9, 12));
}

}  // namespace
}  // namespace tessal::authoring
