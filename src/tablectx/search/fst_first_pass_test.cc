#include "tablectx/search/fst_first_pass.h"

#include <gtest/gtest.h>

#include "platform/error.h"
#include "tablectx/search/first_pass.h"
#include "testing/indexed_table.h"

namespace tessal {
namespace {

// "to/10 rome/5 | ...": the words of each result that was registered, with their user ids.
std::string Split(testing::IndexedTable& table, ICtx& grammar, const NBestResult& result) {
  MatchFstResult(table, result, table);
  std::string text;
  for (const FirstPassEntry& entry : table.firstPass.BorrowFirstPassRecords()) {
    EXPECT_EQ(entry.resultCtx.get(), &grammar);
    text += entry.passFlag == PassFlag::Table ? "table:" : " grammar:";
    for (std::size_t i = 0; i < entry.result->GetNbrHypotheses(); ++i) {
      for (const NBestItem& item : entry.result->BorrowHypothesis(i).items) {
        text += " " + item.text.value_or("?") + "/" + std::to_string(item.userId.low);
      }
    }
  }
  table.firstPass.ReleaseSearchRecords();  // they hold the table
  return text;
}

TEST(FstFirstPassTest, TellsValuesOfTheTableFromWordsOfTheGrammar) {
  const auto grammar = NewRef<CtxDouble>();
  grammar->words = {{1, {"to", {0, 10}}},
                    {2,
                     {"rome\xEF\xBF\xBD"
                      "city",
                      {0, 20}}},
                    {3, {"oslo\xEF\xBF\xBD", {1, 30}}}};
  const auto table = NewRef<testing::IndexedTable>(
      testing::IndexedTable::Spec{.nbrWords = 10, .keyWords = {}, .rows = {}});
  table->texts = {{"rome", 5}};
  const auto result = NewRef<NBestResult>(1u, Ref<ICtx>(grammar));
  NBestHypothesis hypothesis;
  for (const std::uint32_t word : {1u, 2u, 3u}) {
    hypothesis.items.emplace_back().label = word;
    hypothesis.items.back().text = "w" + std::to_string(word);
  }
  ASSERT_TRUE(result->AddHypothesis(std::move(hypothesis)));

  EXPECT_EQ(Split(*table, *grammar, *result), "table: w3/30 grammar: w1/10 w2/20");
  table->hasCompiledTree = false;
  EXPECT_EQ(Split(*table, *grammar, *result), "table: rome/5 oslo/4294967295 grammar: to/10");
  table->hasCompiledTree = true;
  EXPECT_THROW(MatchFstResult(*table, *NewRef<NBestResult>(1u, nullptr), *table), InternalError);
}

}  // namespace
}  // namespace tessal
