#include "tessal/search/tree/tree_second_pass.h"

#include <gtest/gtest.h>

#include <cctype>
#include <memory_resource>
#include <random>
#include <string>
#include <string_view>
#include <utility>

#include "tessal/authoring/model_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/list/list_context.h"
#include "tessal/result/n_best_result.h"
#include "tessal/search/search_factory.h"
#include "tessal/testing/hear.h"
#include "tessal/testing/matrix_scores.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::MatrixScores;

using testing::Hear;
using testing::Heard;
using testing::kGood;
using testing::Say;

// The tree knows its phones among those of a word at best, and wants a pause between words. The
// second search hears everything as it was said.
TEST(TreeSecondPassTest, HearsWordsBesideEachOther) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdefgh");
  const authoring::GrammarSpec spec{
      .words = {{"one", {"a b c", "a b"}},
                {"two", {"d e"}},
                {"three", {"f", "g h"}},
                {"four", {"d a f"}}},
      .phrases = {"one two", "one", "two three", "four", "one two one"}};
  const std::pair<const char*, const char*> sentences[] = {{"#abc#", "one"},
                                                           {"#ab#", "one"},
                                                           {"#abc de#", "one two"},
                                                           {"#ab#de#", "one two"},
                                                           {"#de gh#", "two three"},
                                                           {"#de#f#", "two three"},
                                                           {"#ab de abc#", "one two one"},
                                                           {"#daf#", "four"}};
  for (std::uint32_t treeType = 0; treeType < 3; ++treeType) {
    const Ref<TreeContext> list = authoring::MakeWordList(model, spec, 0, treeType);
    for (const auto& [said, words] : sentences) {
      SCOPED_TRACE(std::to_string(treeType) + said);
      MatrixScores scores(Say(*model, said));
      EXPECT_EQ(Hear(*list, scores, true), (Heard{words, kGood * scores.nbrFrames()}));
    }
  }
}

// With a model that doesn't ask for neighbours, a tree and a grammar hear exactly the same.
TEST(TreeSecondPassTest, HearsWhatAGrammarOfTheSameWordsHears) {
  authoring::ModelSpec spec;
  spec.phones.clear();
  for (char letter = 'a'; letter <= 'z'; ++letter) spec.phones.emplace_back(1, letter);
  spec.phones.emplace_back("#");
  spec.AddWakeUpSymbols();
  const authoring::RandomMixtures mixtures(1, 28, 1, spec.featureDim);
  mixtures.FillIn(spec);
  const Ref<AcMod> model = authoring::LoadModel(spec);

  std::mt19937 random(testing::Seed(1));
  const auto grammar = NewRef<ListContext>(model, ListIds::Spellings, 32u);
  authoring::GrammarSpec words;
  while (words.words.size() < 1000) {
    std::string word;
    for (std::size_t i = 3 + random() % 4; i > 0; --i) {
      const auto letter = static_cast<char>('a' + random() % 6);
      if (!word.ends_with(letter)) word.push_back(letter);  // twice would cost the same as once
    }
    if (word.size() < 3 ||
        std::ranges::find(words.words, word, &authoring::GrammarWord::text) != words.words.end()) {
      continue;
    }
    words.words.push_back({word, {word}});
    const TranscriptionItem item{TranscriptionType::Text, word, {}};
    const ListCtxEntry entry{word, {}, {&item, 1}};
    ASSERT_TRUE(grammar->AddEntries({&entry, 1}).complete);
  }
  grammar->Commit();
  const Ref<TreeContext> list = authoring::MakeWordList(model, words);
  for (const Ref<ICtx>& context : {Ref<ICtx>(grammar), Ref<ICtx>(list)}) {
    context->Config().SetParam(ZR_CTX_PARAM_BEAM, 10000);
  }

  int nbrMisheard = 0;
  int nbrOthers = 0;
  for (int i = 0; i < 40; ++i) {
    const std::string& said = words.words[random() % 1000].text;
    SCOPED_TRACE(said);
    MatrixScores::Matrix matrix;
    for (const char letter : "#" + said + "#") {
      const std::size_t unit = letter == '#' ? 27 : static_cast<std::size_t>(letter - 'a') + 1;
      for (int frame = 0; frame < 3; ++frame) {
        std::vector<Score>& row = matrix.emplace_back(model->GetHeader().NbrStates());
        // In noise, but for the pauses.
        for (Score& score : row) {
          score = static_cast<Score>(letter == '#' ? 2000 : 300 + random() % 900);
        }
        row[unit] = static_cast<Score>(row[unit] - 300);
        if (letter == '#') row[unit] = 0;
      }
    }
    MatrixScores scores(matrix);
    const Heard exact = Hear(*grammar, scores, false);
    for (const Heard& heard :
         {Hear(*list, scores, false), Hear(*list, scores, true), Hear(*grammar, scores, true)}) {
      EXPECT_EQ(heard.score, exact.score);
      nbrOthers += heard.text != exact.text;
    }
    nbrMisheard += exact.text != said;
  }
  EXPECT_GT(nbrMisheard, 2) << "not only what was said is compared";
  // Of 120: where two words cost the same, each search takes its own. That happens to one of 300.
  EXPECT_LT(nbrOthers, 10);
}

}  // namespace
}  // namespace tessal
