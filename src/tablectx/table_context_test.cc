#include "tablectx/table_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <tuple>

#include "tablectx/compiled_table.h"
#include "testing/allocation_counter.h"

namespace tessal {
namespace {

using fst::TestRandom;
using ::testing::ElementsAre;

using Rows = std::set<std::uint32_t>;

Rows RowsOf(std::span<const std::uint32_t> words) {
  Rows rows;
  for (const RowRange range : RowRangeView(words)) {
    for (std::uint32_t row = range.first; row <= range.last; ++row) rows.insert(row);
  }
  return rows;
}

// All that a table tells, with texts instead of ids, so that tables can be compared.
struct Answers {
  std::vector<PlainTable::Row> rows;
  // By word: column, length of the value and position in it, and the rows.
  using Places = std::map<std::tuple<std::string, int, int>, Rows>;
  std::map<std::string, Places> words;
  std::map<std::string, Rows> domains;  // by value
  std::vector<std::string> spoken;      // by the speech context, if there is one

  friend bool operator==(const Answers&, const Answers&) = default;
};

std::string TextOf(TableContext& context, std::uint32_t attributes, std::uint32_t value) {
  return HoldsTexts(attributes) ? context.FetchString(value).value_or("?") : std::to_string(value);
}

Answers AnswersOf(TableContext& context, const std::set<std::string>& words) {
  Answers answers;
  FuzzySearchContext& search = context.BorrowFuzzySearchCtx();
  const IColumnSet& main = *context.BorrowColumnSet("main");
  for (std::uint32_t row = 0; row < search.GetNbrEntries(); ++row) {
    PlainTable::Row& cells = answers.rows.emplace_back();
    for (std::uint32_t column = 0; column < search.GetNbrColumns(); ++column) {
      PlainTable::Cell& cell = cells.emplace_back();
      for (const std::uint32_t value : search.FetchCell(row, column)) {
        cell.push_back(TextOf(context, main.GetColumnAttributes(column), value));
      }
    }
  }
  for (const std::string& word : words) {
    const auto id = search.FindWord(word);
    if (!id) continue;
    for (const WordGroup& group : search.GetWordGroups(*id)) {
      const auto column = search.FindColumn(group.keyWord);
      Rows& rows =
          answers.words[word][{main.GetColumnName(column.value()), group.length, group.position}];
      for (const std::uint32_t entry : RowsOf(group.entries)) {
        rows.insert(entry - search.GetNbrDomains());
      }
    }
    EXPECT_EQ(search.GetWordLength(*id), answers.words.contains(word) ? 1 : 0) << word;
  }
  search.ResetWordCache();
  for (std::uint32_t i = 0; i < search.GetNbrDomainValues(); ++i) {
    const Rows rows = RowsOf(search.GetDomainValueRows(i));
    answers.domains[context.FetchString(*search.GetDomainValue(*rows.begin())).value()] = rows;
  }
  if (auto* const speech = dynamic_cast<TreeContext*>(context.BorrowSubCtx())) {
    for (const std::uint32_t id : speech->BorrowIdMap()) {
      answers.spoken.push_back(context.FetchString(id).value_or("?"));
    }
    std::ranges::sort(answers.spoken);
  }
  return answers;
}

constexpr char kEmpty[] = "__EMPTY_COLUMN_DUMMY__";

// The same, by looking at each cell of the plain table.
Answers ExpectedAnswers(const PlainTable& table, const CompileOptions& options) {
  Answers answers;
  answers.rows = table.rows;
  std::set<std::string> spoken;
  for (std::uint32_t row = 0; row < table.rows.size(); ++row) {
    for (std::size_t column = 0; column < table.columns.size(); ++column) {
      const auto& [name, attributes] = table.columns[column];
      if (name == "domain") answers.domains[table.rows[row][column].at(0)].insert(row);
      if ((attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE) == 0) continue;
      PlainTable::Cell cell = table.rows[row][column];
      spoken.insert(cell.begin(), cell.end());
      if (cell.empty() && options.knowsPositions && options.bufferVersion >= 26) cell = {kEmpty};
      for (std::size_t i = 0; i < cell.size(); ++i) {
        const int length = options.knowsPositions ? static_cast<int>(cell.size()) : 15;
        const int position = options.knowsPositions ? static_cast<int>(i) : 15;
        answers.words[cell[i]][{name, length, position}].insert(row);
      }
    }
  }
  if (options.hasTree) answers.spoken.assign(spoken.begin(), spoken.end());
  return answers;
}

std::set<std::string> AllTexts(const PlainTable& table) {
  std::set<std::string> texts = {kEmpty};
  for (std::size_t column = 0; column < table.columns.size(); ++column) {
    texts.merge(table.ValuesOf(column));
    texts.insert(table.columns[column].name);
  }
  return texts;
}

TEST(TableContextTest, AnswersLikeThePlainTable) {
  const IndexLoading modes[] = {IndexLoading::All, IndexLoading::OnDemand,
                                IndexLoading::LeastMemory};
  std::uint32_t seed = 0;
  for (const std::uint32_t bufferVersion : {20, 21, 26}) {
    for (const bool isPacked : {false, true}) {
      for (const IndexLoading loading : modes) {
        const CompileOptions options{.isPacked = isPacked,
                                     .knowsPositions = ++seed % 3 != 0,
                                     .bufferVersion = bufferVersion,
                                     .loading = loading,
                                     .hasTree = seed % 2 == 0};
        SCOPED_TRACE(seed);
        TestRandom random(seed);
        PlainTable table = MakePlainTable(random, {.nbrDomains = seed % 4});
        if (bufferVersion == 20) {
          // There are no such columns.
          for (int i = 0; i < 2; ++i) {
            table.columns.pop_back();
            for (PlainTable::Row& row : table.rows) row.pop_back();
          }
        }
        const std::vector<std::byte> bytes = CompileTable(table, options);
        const Ref<TableContext> context =
            LoadTable(bytes, options.hasTree ? TableModel() : nullptr);
        ASSERT_EQ(AnswersOf(*context, AllTexts(table)), ExpectedAnswers(table, options));
        EXPECT_EQ(context->GetStartRuleName(), "start");
      }
    }
  }
}

}  // namespace
}  // namespace tessal
