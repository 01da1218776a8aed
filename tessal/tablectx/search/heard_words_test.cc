#include "tessal/tablectx/search/heard_words.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/indexed_table.h"

namespace tessal {
namespace {

using testing::IndexedTable;

constexpr std::int32_t kBonus = 20;

NBestItem Word(std::uint32_t label, std::uint32_t begin, std::uint32_t end, std::uint32_t score,
               std::optional<std::string> text = std::nullopt) {
  NBestItem item;
  item.label = label;
  item.beginFrame = begin;
  item.endFrame = end;
  item.score = score;
  item.text = std::move(text);
  return item;
}

NBestItem Marker(std::string name) {
  NBestItem item = Word(fst::kLabelTagBit, 0, 0, 0, std::move(name));
  item.kind = ItemKind::Tag;
  return item;
}

// Any speech costs 10 for each frame.
class HeardWordsTest : public ::testing::Test {
 protected:
  HeardWordsTest()
      : table_(
            NewRef<IndexedTable>(IndexedTable::Spec{.nbrWords = 100, .keyWords = {}, .rows = {}})) {
    for (std::uint32_t frame = 0; frame <= 100; ++frame) anySpeech_.push_back(frame * 10);
  }

  HeardWords Hear(std::vector<std::vector<NBestItem>> sentences, PassFlag passFlag,
                  std::uint32_t kind, Ref<ICtx> context = nullptr) {
    const auto result = NewRef<NBestResult>(sentences.size(), context);
    for (auto& items : sentences) {
      NBestHypothesis hypothesis;
      for (const NBestItem& item : items) {
        hypothesis.score += item.score;
        hypothesis.endFrame = std::max(hypothesis.endFrame, item.endFrame);
      }
      hypothesis.items = std::move(items);
      EXPECT_TRUE(result->AddHypothesis(std::move(hypothesis)));
    }
    if (!anySpeech_.empty()) result->AddFrameScores(RESULT_FRAMESCORES_ANYSPEECH, 0, anySpeech_);
    table_->firstPass.ReleaseSearchRecords();
    table_->firstPass.MatchResult(result, passFlag, kind, context.get());
    HeardWords words(std::pmr::get_default_resource());
    words.AddFirstPassResult(table_->firstPass.BorrowFirstPassRecords().front(), *table_, kBonus);
    words.ScoreWords(kBonus);
    return words;
  }

  Ref<IndexedTable> table_;
  std::vector<std::uint32_t> anySpeech_;
};

// The score of a word list's hypothesis is that of the utterance, with any speech around the word.
TEST_F(HeardWordsTest, TakesWordsOfAWordListFromTheTree) {
  const auto tree = NewRef<CtxDouble>(CTXKIND_TREE);
  tree->words = {{1, {std::nullopt, {0, 70}}}, {2, {std::nullopt, {0, 71}}}};
  const HeardWords words = Hear({{Word(1, 20, 30, 950)},
                                 {Word(2, 20, 24, 900)},   // too short
                                 {Word(2, 40, 45, 1101)},  // worse than any speech
                                 {Word(2, 40, 45, 1000)},
                                 {Word(2, 40, 45, 1000)}},  // the same once more
                                PassFlag::Table, CTXKIND_TREE, tree);
  ASSERT_EQ(words.rowWords.size(), 2u);
  const FuzzySearchWord& word = words.rowWords[0];
  EXPECT_EQ(word.wordId, 70u);
  EXPECT_EQ(word.duration, 10u);
  EXPECT_EQ(word.evidence, 10 * kBonus + 1000 - 950);
  EXPECT_EQ(word.wordScore, 950 + 300 - 190 - 1000);
  EXPECT_EQ(words.rowWords[1].wordId, 71u);
  EXPECT_EQ(words.earliestStart, 20u);
  EXPECT_EQ(words.latestEnd, 45u);
  EXPECT_EQ(words.frameCount, 101u);
}

TEST_F(HeardWordsTest, TakesBackSentencesThatFitWorseThanAnySpeech) {
  table_->texts = {{"one", 1}, {"two", 2}};
  // "two" is the same word both times, and must be taken from the sentence that stays.
  const HeardWords words = Hear({{Word(1, 0, 10, 501, "one"), Word(2, 10, 20, 100, "two")},
                                 {Word(3, 30, 40, 100, "three")},  // no word of the table
                                 {Word(2, 10, 20, 100, "two")}},
                                PassFlag::Table, CTXKIND_FST);
  ASSERT_EQ(words.rowWords.size(), 1u);
  EXPECT_EQ(words.rowWords[0].wordId, 2u);
  // Frames of grammars are counted from 1.
  EXPECT_EQ(words.rowWords[0].startFrame, 11u);
  EXPECT_EQ(words.rowWords[0].duration, 10u);
  EXPECT_EQ(words.rowWords[0].evidence, 10 * kBonus);
  EXPECT_EQ(words.earliestStart, 11u);
  EXPECT_EQ(words.largestOwnEndFrame, 40u);
}

TEST_F(HeardWordsTest, JoinsWhatATagEnclosesToAValue) {
  struct Host final : CtxDouble, ICtxSyntaxFstCache {
    Syntax FetchFst() const override { return {}; }
    void* QueryInterfaceById(InterfaceId) override {
      return static_cast<ICtxSyntaxFstCache*>(this);
    }
  };
  const auto host = NewRef<Host>();
  const FuzzyFirstPass::SlotAssignment tags[] = {{7, "size#x"}};
  table_->firstPass.SetFirstPassContext(*host, *table_, {}, tags, {});
  const std::vector<NBestItem> sentence{
      Word(1, 0, 10, 50, "a"),    Marker("size#x"), Word(2, 10, 20, 50, "big"), Marker("other"),
      Word(3, 20, 30, 50, "red"), Marker("size#x"), Word(4, 30, 40, 50, "car")};
  const HeardWords words = Hear({sentence, sentence}, PassFlag::Grammar, CTXKIND_FST);
  ASSERT_EQ(words.values.size(), 1u);
  EXPECT_EQ(words.values[0], (ValueSequence{7, {0, 1}}));
  EXPECT_EQ(words.parts.size(), 2u);
  ASSERT_EQ(words.extraWords.size(), 3u);
  EXPECT_EQ(words.extraWords[1].text, "car");
  const FuzzySearchWord& value = words.extraWords[2];
  EXPECT_EQ(value.firstPassWordId, kValueWord);
  EXPECT_EQ(value.startFrame, 11u);
  EXPECT_EQ(value.endFrame, 30u);
  EXPECT_EQ(value.duration, 20u);
  EXPECT_EQ(value.evidence, 2 * (100 + 10 * kBonus - 50));
}

TEST_F(HeardWordsTest, FindsWordsOfTheHostByTextAndUserId) {
  testing::GrammarData data;
  data.AddWord("to", 10);  // the pause, whatever it is called
  const std::uint32_t first = data.AddWord("to", 11);
  const std::uint32_t second = data.AddWord("to", 12);
  data.fst.AddState(0);
  data.fst.SetInitialState(0);
  data.fst.AddState(1, fst::FSTFlagStateIsFinal);
  for (const std::uint32_t word : {first, second}) data.AddWordArc(0, word, 1);
  const Ref<LayeredFstContext> host =
      testing::LoadGrammar(testing::StoreGrammar(std::move(data), testing::Form::Words));
  HostWords words;
  EXPECT_EQ(words.Find(*host, "to").size(), 2u);
  EXPECT_TRUE(words.Find(*host, "t").empty());
  EXPECT_EQ(words.Find(*host, "to", host->GetUserId(second)), second);
  EXPECT_EQ(words.Find(*host, "to", {0, 99}), std::nullopt);
}

TEST_F(HeardWordsTest, ReadsNoTotalsThatArentThere) {
  table_->texts = {{"one", 1}};
  anySpeech_.resize(6);
  EXPECT_EQ(Hear({{Word(1, 2, 10, 10, "one")}}, PassFlag::Table, CTXKIND_FST).rowWords[0].evidence,
            50 - 20 + 8 * kBonus - 10);
  anySpeech_.clear();
  EXPECT_EQ(Hear({{Word(1, 2, 10, 10, "one")}}, PassFlag::Table, CTXKIND_FST).rowWords[0].evidence,
            8 * kBonus - 10);
  EXPECT_TRUE(Hear({{Word(1, 2, 1, 10, "one")}}, PassFlag::Table, CTXKIND_FST).rowWords.empty());
  EXPECT_THROW(Hear({{Word(1, 2, kNoFrame, 10, "one")}}, PassFlag::Table, CTXKIND_FST),
               InternalError);
}

}  // namespace
}  // namespace tessal
