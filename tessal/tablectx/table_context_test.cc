#include "tessal/tablectx/table_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <set>
#include <tuple>

#include "tessal/context/layers/guest_merge.h"
#include "tessal/tablectx/fuzzy_search_params.h"
#include "tessal/tablectx/search/fuzzy_search.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/compiled_table.h"
#include "tessal/testing/line_log.h"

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
  std::set<std::string> spoken;         // what the speech context hears, if there is one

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
      const std::string text = context.FetchString(id).value_or("?");
      // Whoever says it, however he says it: cells know the text by one id.
      EXPECT_EQ(search.FindWord(text), id) << text;
      answers.spoken.insert(text);
    }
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
  if (options.hasTree) answers.spoken = spoken;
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

// --- parameters and states ---

TEST(TableContextTest, EachParameterHasOneOwner) {
  TestRandom random(1);
  const PlainTable table = MakePlainTable(random);
  for (const bool hasTree : {false, true}) {
    const std::vector<std::byte> bytes = CompileTable(table, {.hasTree = hasTree});
    const Ref<TableContext> context = LoadTable(bytes, hasTree ? TableModel() : nullptr);
    IConfig& config = context->Config();
    ICtx* const speech = context->BorrowSubCtx();
    IConfig& rows = context->BorrowFuzzySearchCtx().Config();
    ASSERT_EQ(speech != nullptr, hasTree);

    config.SetParam(ZR_CTX_PARAM_MAXNBEST, 77);
    EXPECT_EQ((hasTree ? speech->Config() : rows).GetParam(ZR_CTX_PARAM_MAXNBEST), 77u);
    EXPECT_FALSE(context->Params().HasParam(ZR_CTX_PARAM_MAXNBEST));
    config.SetParam(kMaxRowsOfInterpretation, 5);
    EXPECT_EQ(config.GetParam(kMaxRowsOfInterpretation), 5u);
    config.ResetAllParamsToFactorySetting();
    EXPECT_EQ(config.GetParam(kMaxRowsOfInterpretation), 100u);
    EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_MAXNBEST), 3u);
    EXPECT_THROW(config.SetParam(ZR_TABLECTX_PRIVPARAM_64BITID_STRINGENCODING, 16),
                 NotSupportedError);

    // The results are rows, unless there is no second search.
    EXPECT_EQ(config.GetParam(ZR_CTX_PRIVPARAM_RESULTTYPE), 0x74eeddf5u);
    if (hasTree) {
      config.SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
      EXPECT_EQ(config.GetParam(ZR_CTX_PRIVPARAM_RESULTTYPE), 0x13d9d4aeu);
      config.SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 0);
    }
    config.SetParam(ZR_CTX_PRIVPARAM_RESULTTYPE, 0x13d9d4ae);
    config.ResetParamToFactorySetting(ZR_CTX_PRIVPARAM_RESULTTYPE);
    EXPECT_EQ(config.GetParam(ZR_CTX_PRIVPARAM_RESULTTYPE), 0x74eeddf5u);
    std::pmr::vector<ParamId> ids = config.ListSupportedParams();
    std::ranges::sort(ids);
    EXPECT_EQ(std::ranges::adjacent_find(ids), ids.end());
    EXPECT_TRUE(std::ranges::binary_search(ids, kMaxRowsOfInterpretation));
  }
}

TEST(TableContextTest, StatesFollowEachOther) {
  TestRandom random(1);
  const std::vector<std::byte> bytes = CompileTable(MakePlainTable(random), {.hasTree = true});
  const Ref<TableContext> context = LoadTable(bytes, TableModel());
  EXPECT_THROW(context->CommitUpdate(), StateError);
  context->BeginUpdate();
  EXPECT_THROW(context->BeginUpdate(), StateError);
  context->LoadOnRecognizer();
  EXPECT_EQ(context->GetState(), TABLECTX_STATE_LOADED);
  EXPECT_TRUE(context->BorrowSubCtx()->IsLoadedOnRecognizer());
  EXPECT_THROW(context->LoadOnRecognizer(), StateError);
  EXPECT_THROW(context->CommitUpdate(), StateError);
  context->UnloadFromRecognizer();
  EXPECT_FALSE(context->BorrowSubCtx()->IsLoadedOnRecognizer());
  EXPECT_EQ(context->GetState(), TABLECTX_STATE_UPDATE);
  context->CommitUpdate();
  EXPECT_EQ(context->GetState(), TABLECTX_STATE_READY);
}

TEST(TableContextTest, SearchContextOutlivesItsTable) {
  TestRandom random(1);
  const PlainTable table = MakePlainTable(random);
  const std::vector<std::byte> bytes = CompileTable(table);
  Ref<TableContext> context = LoadTable(bytes);
  const Ref<FuzzySearchContext> search(&context->BorrowFuzzySearchCtx());
  EXPECT_EQ(search->BorrowParentCtx(), context.get());
  EXPECT_EQ(context->GetRefCount(), 1u) << "nothing inside may keep it";
  context = nullptr;
  EXPECT_EQ(search->BorrowParentCtx(), nullptr);
  EXPECT_EQ(search->GetNbrEntries(), table.rows.size());
}

// --- activation ---

// Rows as a host would select them: by looking at each.
struct Clause {
  std::size_t column;
  std::string value;
};
using Clauses = std::vector<Clause>;

Rows SelectedRows(const PlainTable& table, const Clauses& clauses) {
  Rows rows;
  for (std::uint32_t row = 0; row < table.rows.size(); ++row) {
    const auto fits = [&](const Clause& clause) {
      return std::ranges::count(table.rows[row][clause.column], clause.value) != 0;
    };
    if (std::ranges::all_of(clauses, fits)) rows.insert(row);
  }
  return rows;
}

Clauses MakeClauses(TestRandom& random, const PlainTable& table) {
  Clauses clauses;
  for (std::uint32_t i = 1 + random() % 2; i != 0;) {
    const std::size_t column = random() % table.columns.size();
    if ((table.columns[column].attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE) == 0) continue;
    // Of any row, or of none.
    const PlainTable::Cell& cell = table.rows[random() % table.rows.size()][column];
    clauses.push_back({column, cell.empty() ? "17" : cell[random() % cell.size()]});
    --i;
  }
  return clauses;
}

std::string ToExpression(TestRandom& random, const PlainTable& table, const Clauses& clauses) {
  std::string text;
  for (const Clause& clause : clauses) {
    if (!text.empty()) text += random.Percent(50) ? " and " : "  AND ";
    const PlainTable::Column& column = table.columns[clause.column];
    std::string value = clause.value;
    if ((column.attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_INT64) != 0) value = "0x" + value;
    text += column.name + (random.Percent(50) ? "=" : " = ");
    text += random.Percent(50) ? value : '"' + value + '"';
  }
  return text;
}

// The rules of activation over plain sets of rows.
struct PlainActivation {
  std::optional<Rows> restriction;
  std::vector<std::pair<std::int32_t, Rows>> groups;
  std::int32_t defaultScore = 0;

  void Reset(std::uint32_t weight) {
    *this = {};
    if (weight != 10000) defaultScore = ActivationGroups::ConfidenceToScore(weight);
  }
  ActivationStatus Add(std::uint32_t weight, const Rows& rows) {
    if (weight != 10000) {
      groups.push_back({ActivationGroups::ConfidenceToScore(weight), rows});
      return ActivationStatus::Done;
    }
    if (defaultScore == IFuzzySearchCtx::kExcluded) defaultScore = 0;
    if (!restriction) {
      restriction = rows;
      if (!groups.empty()) {
        groups.push_back(groups.front());
        groups.erase(groups.begin());
      }
      return ActivationStatus::Done;
    }
    std::erase_if(*restriction, [&](std::uint32_t row) { return !rows.contains(row); });
    const bool excludes = std::ranges::any_of(
        groups, [](const auto& group) { return group.first == IFuzzySearchCtx::kExcluded; });
    if (excludes) groups.push_back({defaultScore, rows});
    return restriction->empty() ? ActivationStatus::NoRow : ActivationStatus::Done;
  }

  // For each row that may be found the scores that it gets, one after the other.
  std::map<std::uint32_t, std::vector<std::int32_t>> ScoresByRow(std::uint32_t nbrRows) const {
    std::map<std::uint32_t, std::vector<std::int32_t>> scores;
    for (std::uint32_t row = 0; row < nbrRows; ++row) {
      if (restriction && !restriction->contains(row)) continue;
      scores[row] = {defaultScore};
      for (const auto& [score, rows] : groups) {
        if (rows.contains(row)) scores[row].push_back(score);
      }
    }
    return scores;
  }
};

std::map<std::uint32_t, std::vector<std::int32_t>> ScoresByRow(FuzzySearchContext& search) {
  Rows allowed;
  bool isRestricted = false;
  for (std::uint32_t table = 0; table < search.GetNbrTables(); ++table) {
    const auto rows = search.GetRestriction(table);
    if (!rows) continue;
    isRestricted = true;
    allowed.merge(RowsOf(*rows));
  }
  std::map<std::uint32_t, std::vector<std::int32_t>> scores;
  for (std::uint32_t row = 0; row < search.GetNbrEntries(); ++row) {
    if (!isRestricted || allowed.contains(row)) scores[row] = {search.GetDefaultScore()};
  }
  for (std::uint32_t i = 0; i < search.GetNbrActivationGroups(); ++i) {
    const ActivationGroup group = search.GetActivationGroup(i);
    for (const std::uint32_t row : RowsOf(group.rows)) {
      if (scores.contains(row)) scores[row].push_back(group.score);
    }
  }
  search.ResetWordCache();
  return scores;
}

// Activates at random, and compares with the plain rules after each step.
void ActivateAtRandom(TableContext& context, const PlainTable& table, TestRandom& random,
                      int nbrSteps) {
  const std::uint32_t weights[] = {0, 10000, 10000, 7500, 9000, 100};
  PlainActivation expected;
  context.Activate(std::nullopt, 10000);
  for (int step = 0; step < nbrSteps; ++step) {
    const std::uint32_t weight = weights[random() % std::size(weights)];
    if (random.Percent(15)) {
      EXPECT_EQ(context.Activate(std::nullopt, weight), ActivationStatus::Done);
      expected.Reset(weight);
    } else {
      const Clauses clauses = MakeClauses(random, table);
      const std::string expression = ToExpression(random, table, clauses);
      const Rows rows = SelectedRows(table, clauses);
      SCOPED_TRACE(expression);
      const ActivationStatus status = context.Activate(expression, weight);
      if (rows.empty()) {
        ASSERT_TRUE(status == ActivationStatus::NoRow || status == ActivationStatus::UnknownValue);
      } else {
        ASSERT_EQ(status, expected.Add(weight, rows));
      }
    }
    ASSERT_EQ(ScoresByRow(context.BorrowFuzzySearchCtx()),
              expected.ScoresByRow(static_cast<std::uint32_t>(table.rows.size())));
  }
}

TEST(TableContextTest, ActivationEqualsTestingEachRow) {
  for (std::uint32_t seed = 0; seed < 30; ++seed) {
    SCOPED_TRACE(seed);
    TestRandom random(seed);
    const PlainTable table = MakePlainTable(random, {.nbrRows = 60});
    const std::vector<std::byte> bytes = CompileTable(table, {.isPacked = seed % 2 == 0});
    const Ref<TableContext> context = LoadTable(bytes);
    ActivateAtRandom(*context, table, random, 40);
    if (HasFatalFailure()) return;
  }
}

TEST(TableContextTest, SaysWhatIsWrongWithAnExpression) {
  constexpr std::uint32_t kActivatable = ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE;
  const PlainTable table = {
      .columns = {{"city", kActivatable},
                  {"zip", kActivatable | ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER},
                  {"key", kActivatable | ZR_FUZZYMATCHCTXCPL_COLUMN_INT64},
                  {"note", 0},
                  {"none", kActivatable},
                  {"region", kActivatable},
                  {"said", ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE}},
      .rows = {{{"New York"}, {"1"}, {"ff"}, {"x"}, {}, {"Paris"}, {"Paris"}},
               {{"York"}, {"4294967295"}, {"0"}, {"x"}, {}, {"Berlin"}, {"Rome"}}}};
  const std::vector<std::byte> bytes = CompileTable(table);
  const Ref<TableContext> context = LoadTable(bytes);
  using enum ActivationStatus;
  const std::string longest = "city=" + std::string(250, ' ');
  const struct {
    std::string expression;
    ActivationStatus status;
  } cases[] = {
      {R"(city="New York")", Done},
      {"city=New York", SyntaxError},
      {R"(  city  =  "New York"  )", Done},
      {R"(city="New York" and zip=1)", Done},
      {R"(city="New York"AND zip=1)", Done},
      {R"(city="New York" And zip=1)", SyntaxError},
      {R"(city="New York" and)", SyntaxError},
      {R"(city="New York)", SyntaxError},
      {"city=York and zip=1", NoRow},
      {"", SyntaxError},
      {"city", SyntaxError},
      {"city=", UnknownValue},
      {"city=Rome", UnknownValue},  // a text that is said
      {"city=Paris", NoRow},        // a text of another column
      {"region=Paris", Done},       // both
      {"note=x", UnknownColumn},
      {"town=x", UnknownColumn},
      {"none=x", NoRow},
      {"zip=0x1", Done},
      {"zip=1x", SyntaxError},
      {"zip=1x1", SyntaxError},
      {"zip=0x", SyntaxError},
      {"zip=031", NoRow},  // which isn't 1 either
      {"zip=+1", Done},
      {"zip=4294967295", Done},
      {"zip=-1", Done},
      {"zip=-4294967295", NoRow},  // which isn't 1
      {"zip=-", SyntaxError},
      {"zip=4294967297", NoRow},
      {"zip=99999999999999999999999", NoRow},
      {"zip=", NoRow},  // 0
      {"key=0x00000000000000FF", Done},
      {"key=0x000000000000000FF", UnknownValue},
      {"key=255", Done},
      {"key=0", Done},
      {"key=1", NoRow},
      {"key=99999999999999999999", SyntaxError},
      {"key=100000000000000000000", UnknownValue},
      {longest, UnknownValue},
      {longest + " ", SyntaxError},
  };
  for (const auto& [expression, status] : cases) {
    EXPECT_EQ(context->Activate(expression, 5000), status) << expression;
  }
  EXPECT_EQ(context->Activate("zip=1", 10001), UnknownValue);
}

TEST(ActivationGroupsTest, ScoresAreLogOdds) {
  for (std::uint32_t weight = 1; weight < 10000; ++weight) {
    const double odds = weight / (10000.0 - weight);
    const double expected =
        weight >= 2500 && weight <= 7500 ? weight - 5000.0 : 2500 / std::log(3.0) * std::log(odds);
    const std::int32_t score = ActivationGroups::ConfidenceToScore(weight);
    // Between steps of 10 it is interpolated, which tells only for the largest weights.
    const double distance = std::min(weight, 10000 - weight);
    EXPECT_NEAR(score, expected, 1.5 + 2e5 / (distance * distance)) << weight;
    EXPECT_EQ(ActivationGroups::ConfidenceToScore(10000 - weight), -score);
  }
  const std::pair<std::uint32_t, std::int32_t> exact[] = {
      {0, INT32_MIN}, {10000, INT32_MAX}, {5000, 0}, {7500, 2500}, {7501, 2501}, {9999, 20959}};
  for (const auto& [weight, score] : exact) {
    EXPECT_EQ(ActivationGroups::ConfidenceToScore(weight), score);
  }
}

TEST(ActivationGroupsTest, TakesListsThatTouchAndRefusesDisorder) {
  constexpr std::uint32_t kTo = kRangeStart;
  ActivationGroups groups;
  groups.Add(9000, std::vector{3 | kTo, 5u, 5 | kTo, 9u});
  groups.Add(9000, std::vector{4u, 4u});
  EXPECT_THAT(groups.GetGroup(0).rows, ElementsAre(3 | kTo, 9));
  EXPECT_THAT(groups.GetGroup(1).rows, ElementsAre(4));
  EXPECT_THROW(groups.Add(9000, std::vector{5u, 3u}), DataError);
  EXPECT_THROW(groups.Add(10000, std::vector{6 | kTo, 6 | kTo, 9u}), DataError);
  EXPECT_EQ(groups.GetNbrGroups(), 2u);
  EXPECT_FALSE(groups.GetRestriction());
}

// --- merged tables ---

class MergedTablesTest : public ::testing::Test {
 protected:
  // One table, and the same rows in three.
  void Make(std::uint32_t seed, const CompileOptions& options) {
    TestRandom random(seed);
    whole_ = MakePlainTable(random, {.nbrRows = 90});
    whole_.rows[0][2] = {"street"};  // which other tables know only as the name of a column
    const std::uint32_t ends[] = {0, 25, 60, 90};
    for (int i = 0; i < 3; ++i) {
      PlainTable& part = parts_[i];
      part = {whole_.columns, {whole_.rows.begin() + ends[i], whole_.rows.begin() + ends[i + 1]}};
      bytes_[i] = CompileTable(part, options);
      tables_[i] = LoadTable(bytes_[i], options.hasTree ? TableModel() : nullptr);
    }
  }

  PlainTable whole_;
  PlainTable parts_[3];
  std::vector<std::byte> bytes_[3];
  Ref<TableContext> tables_[3];
};

TEST_F(MergedTablesTest, AnswerLikeOneTable) {
  for (std::uint32_t seed = 0; seed < 8; ++seed) {
    SCOPED_TRACE(seed);
    const CompileOptions options{.isPacked = seed % 2 == 0,
                                 .knowsPositions = seed % 4 < 2,
                                 .bufferVersion = seed < 6 ? 26u : 21u,
                                 .hasTree = seed % 3 == 0};
    Make(seed, options);
    const std::set<std::string> texts = AllTexts(whole_);
    // What was asked before isn't the answer later.
    const auto ask = [&] {
      FuzzySearchContext& search = tables_[0]->BorrowFuzzySearchCtx();
      search.GetNbrDomainValues();
      for (const std::string& text : texts) {
        if (const auto word = search.FindWord(text)) search.GetWordGroups(*word);
      }
    };
    ask();
    tables_[0]->AddMergeCtx(tables_[1]);
    ask();
    // Whoever has borrowed the rows finds those of later tables there, too.
    const IColumnSet* const main = tables_[0]->BorrowColumnSet("main");
    tables_[0]->AddMergeCtx(tables_[2]);
    EXPECT_EQ(main->GetNbrEntries(), whole_.rows.size());
    ASSERT_EQ(AnswersOf(*tables_[0], texts), ExpectedAnswers(whole_, options));
    TestRandom random(seed);
    ActivateAtRandom(*tables_[0], whole_, random, 60);
    if (HasFatalFailure()) return;

    // Some recogniser has the table, or has had it.
    tables_[0]->LoadOnRecognizer();
    if (seed % 2 == 0) tables_[0]->UnloadFromRecognizer();
    FuzzySearchContext& search = tables_[0]->BorrowFuzzySearchCtx();
    EXPECT_FALSE(search.FetchCell(88, 0).empty());
    tables_[0]->ClearMerge();
    EXPECT_TRUE(search.FetchCell(88, 0).empty());
    if (seed % 2 != 0) tables_[0]->UnloadFromRecognizer();
    if (options.hasTree) {
      EXPECT_FALSE(tables_[0]->BorrowSubCtx()->IsLoadedOnRecognizer());
    }
    for (int i = 0; i < 3; ++i) {
      ASSERT_EQ(AnswersOf(*tables_[i], texts), ExpectedAnswers(parts_[i], options)) << i;
    }
    // The last one comes first now.
    PlainTable turned = parts_[0];
    for (const int i : {2, 1}) {
      tables_[0]->AddMergeCtx(tables_[i]);
      turned.rows.insert(turned.rows.end(), parts_[i].rows.begin(), parts_[i].rows.end());
    }
    ASSERT_EQ(AnswersOf(*tables_[0], texts), ExpectedAnswers(turned, options));
  }
}

// What the weights of each row add up to; nothing of rows that can't be found.
std::map<std::uint32_t, std::int64_t> WeightsOf(TableContext& table, std::uint32_t firstRow = 0) {
  std::map<std::uint32_t, std::int64_t> weights;
  for (const auto& [row, scores] : ScoresByRow(table.BorrowFuzzySearchCtx())) {
    if (std::ranges::count(scores, IFuzzySearchCtx::kExcluded) != 0) continue;
    weights[firstRow + row] = std::accumulate(scores.begin(), scores.end(), std::int64_t{0});
  }
  return weights;
}

TEST_F(MergedTablesTest, KeepTheWeightsThatTheyHad) {
  for (const auto& weights : {std::array{0u, 5000u, 7000u}, std::array{6000u, 0u, 6000u}}) {
    Make(2, {});
    std::map<std::uint32_t, std::int64_t> expected;
    std::uint32_t firstRow = 0;
    for (int i = 0; i < 3; ++i) {
      tables_[i]->Activate(std::nullopt, weights[i]);
      tables_[i]->Activate("open=1", 8000);
      expected.merge(WeightsOf(*tables_[i], firstRow));
      firstRow += static_cast<std::uint32_t>(parts_[i].rows.size());
    }
    tables_[0]->AddMergeCtx(tables_[1]);
    tables_[0]->AddMergeCtx(tables_[2]);
    EXPECT_EQ(WeightsOf(*tables_[0]), expected);
    EXPECT_LT(expected.size(), firstRow);
  }
}

// Says some words of a row one after the other, and other words beside them.
Ref<NBestResult> SpeakAbout(const PlainTable& table, TestRandom& random) {
  constexpr std::uint32_t kWordFrames = 20;
  const PlainTable::Row& meant = table.rows[random() % table.rows.size()];
  auto result = NewRef<NBestResult>(2, nullptr);
  std::vector<std::uint32_t> anySpeech = {0};
  for (int i = 0; i < 200; ++i) anySpeech.push_back(anySpeech.back() + 50);
  result->AddFrameScores(RESULT_FRAMESCORES_ANYSPEECH, 0, anySpeech);
  for (const bool isRight : {true, false}) {
    const PlainTable::Row& row = isRight ? meant : table.rows[random() % table.rows.size()];
    NBestHypothesis hypothesis;
    for (std::size_t column = 0; column < table.columns.size(); ++column) {
      if ((table.columns[column].attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE) == 0) continue;
      for (const std::string& text : row[column]) {
        NBestItem& item = hypothesis.items.emplace_back();
        item.text = text;
        item.score = 600 + random() % 100;  // any speech costs 1000
        item.beginFrame = hypothesis.endFrame;
        item.endFrame = hypothesis.endFrame += kWordFrames;
      }
    }
    EXPECT_TRUE(result->AddHypothesis(hypothesis));
  }
  return result;
}

std::map<std::uint32_t, std::int32_t> FindRows(TableContext& context, Ref<NBestResult> heard) {
  const Ref<FuzzySearchContext> ctx(&context.BorrowFuzzySearchCtx());
  ctx->Config().SetParam(kFuzzyBeam, 0);
  context.Config().SetParam(ZR_CTX_PARAM_MAXNBEST, 1000);
  ctx->BorrowFirstPass().MatchResult(std::move(heard), PassFlag::Table, CTXKIND_FST, nullptr);
  FuzzySearch search(ctx);
  search.Start();
  search.Run();
  std::map<std::uint32_t, std::int32_t> rows;
  for (const FuzzySearchCandidate& candidate : search.GetCandidates()) {
    for (const std::uint32_t row : candidate.rows) {
      EXPECT_TRUE(rows.emplace(row, candidate.score).second);
    }
  }
  search.ReleaseSearchData();
  return rows;
}

TEST_F(MergedTablesTest, AreSearchedLikeOneTable) {
  std::size_t nbrRowsFound = 0;
  for (std::uint32_t seed = 0; seed < 12; ++seed) {
    SCOPED_TRACE(seed);
    const CompileOptions options{.knowsPositions = seed % 2 == 0};
    Make(seed, options);
    tables_[0]->AddMergeCtx(tables_[1]);
    tables_[0]->AddMergeCtx(tables_[2]);
    const std::vector<std::byte> bytes = CompileTable(whole_, options);
    const Ref<TableContext> whole = LoadTable(bytes);
    TestRandom random(seed);
    for (int i = 0; i < 10; ++i) {
      const Clauses clauses = MakeClauses(random, whole_);
      const std::string expression = ToExpression(random, whole_, clauses);
      const std::uint32_t weight = i % 3 == 0 ? 10000 : 6000;
      whole->Activate(std::nullopt, 5000);
      tables_[0]->Activate(std::nullopt, 5000);
      ASSERT_EQ(tables_[0]->Activate(expression, weight) == ActivationStatus::Done,
                whole->Activate(expression, weight) == ActivationStatus::Done)
          << expression;
      const Ref<NBestResult> heard = SpeakAbout(whole_, random);
      const auto rows = FindRows(*whole, heard);
      ASSERT_EQ(FindRows(*tables_[0], heard), rows) << expression;
      nbrRowsFound += rows.size();
    }
  }
  EXPECT_GT(nbrRowsFound, 500u);
}

TEST_F(MergedTablesTest, SayWhyNothingIsSelected) {
  constexpr std::uint32_t kActivatable = ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE;
  constexpr std::uint32_t kSpeakable = ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE;
  const std::vector<std::byte> bytes[] = {
      CompileTable(
          {{{"city", kActivatable}, {"food", kActivatable}, {"tea", 0}, {"said", kSpeakable}},
           {{{"York"}, {"toast"}, {"green"}, {"a"}}}}),
      CompileTable(
          {{{"city", kActivatable}, {"food", 0}, {"tea", kActivatable}, {"said", kSpeakable}},
           {{{"Rome"}, {"salad"}, {"black"}, {"b"}}}})};
  using enum ActivationStatus;
  const struct {
    const char* expression;
    ActivationStatus first, second, merged;
  } kCases[] = {
      {"city=York", Done, UnknownValue, Done},
      {"city=Rome", UnknownValue, Done, Done},
      // A table that knows column and value replaces the answer of others, nobody else does.
      {"city=toast", NoRow, UnknownValue, NoRow},
      {"city=salad", UnknownValue, NoRow, NoRow},
      {"food=green", NoRow, UnknownColumn, NoRow},
      {"food=black", UnknownValue, UnknownColumn, UnknownValue},
      {"tea=green", UnknownColumn, UnknownValue, UnknownColumn},
      {"city=York and city=Rome", UnknownValue, UnknownValue, UnknownValue},
      {"city", SyntaxError, SyntaxError, SyntaxError},
  };
  const Ref<TableContext> merged = LoadTable(bytes[0]);
  merged->AddMergeCtx(LoadTable(bytes[1]));
  for (const auto& c : kCases) {
    EXPECT_EQ(LoadTable(bytes[0])->Activate(c.expression, 5000), c.first) << c.expression;
    EXPECT_EQ(LoadTable(bytes[1])->Activate(c.expression, 5000), c.second) << c.expression;
    EXPECT_EQ(merged->Activate(c.expression, 5000), c.merged) << c.expression;
  }
}

TEST_F(MergedTablesTest, FailuresChangeNothing) {
  Make(1, {.hasTree = true});
  const std::set<std::string> texts = AllTexts(whole_);
  tables_[0]->AddMergeCtx(tables_[1]);
  const Answers before = AnswersOf(*tables_[0], texts);
  // Forces a failure at each allocation, until there are enough.
  std::size_t nbrFailures = 0;
  for (std::size_t count = 0; tables_[0]->GetNbrMergedCtx() == 1; count += 1 + count / 16) {
    testing::FailGlobalAfter(count);
    try {
      tables_[0]->AddMergeCtx(tables_[2]);
      testing::FailGlobalAfter(SIZE_MAX);
    } catch (const std::bad_alloc&) {
      testing::FailGlobalAfter(SIZE_MAX);
      ++nbrFailures;
      ASSERT_EQ(AnswersOf(*tables_[0], texts), before) << count;
    }
  }
  // Rows are activated in all tables or in none.
  FuzzySearchContext& search = tables_[0]->BorrowFuzzySearchCtx();
  tables_[0]->Activate("open=0", 7000);
  const auto scores = ScoresByRow(search);
  for (std::size_t count = 0; ScoresByRow(search) == scores; ++count) {
    testing::FailGlobalAfter(count);
    try {
      tables_[0]->Activate("open=1", 10000);
    } catch (const std::bad_alloc&) {
      ++nbrFailures;
    }
    testing::FailGlobalAfter(SIZE_MAX);
  }
  EXPECT_EQ(search.GetNbrTables(), 3u);
  for (std::uint32_t table = 0; table < 3; ++table) EXPECT_TRUE(search.GetRestriction(table));
#ifndef __SANITIZE_ADDRESS__
  EXPECT_GT(nbrFailures, 30u);
#endif
}

TEST_F(MergedTablesTest, RefuseWhatDoesntFit) {
  LineLog log;
  Make(1, {});
  TableContext& first = *tables_[0];
  first.SetLogger(&log);
  EXPECT_THROW(first.AddMergeCtx(tables_[0]), DataError);
  first.AddMergeCtx(tables_[1]);
  EXPECT_THROW(first.AddMergeCtx(tables_[1]), DataError);
  EXPECT_THAT(log.lines,
              ElementsAre("Cannot merge the same context.", "Context already in merge."));
  EXPECT_EQ(first.QueryInterface<ICtxGuestMerge>(), nullptr) << "that is how grammars are joined";
  EXPECT_FALSE(tables_[2]->CheckMergeCompatible(first)) << "it has taken others";
  EXPECT_FALSE(tables_[1]->CheckMergeCompatible(*tables_[2])) << "it was taken by another";
  for (TableContext* const used : {&first, tables_[2].get()}) {
    for (const bool isInSlots : {false, true}) {
      isInSlots ? used->BeginUpdate() : used->LoadOnRecognizer();
      try {
        first.AddMergeCtx(tables_[2]);
        ADD_FAILURE();
      } catch (const DataError& error) {
        EXPECT_THAT(error.what(), ::testing::HasSubstr("a recogniser or a grammar has one"));
      }
      isInSlots ? used->CommitUpdate() : used->UnloadFromRecognizer();
      EXPECT_TRUE(first.CheckMergeCompatible(*tables_[2]));
    }
  }
  // An utterance that was broken off between its passes holds nobody.
  first.LoadOnRecognizer();
  TestRandom random(1);
  first.BorrowFuzzySearchCtx().BorrowFirstPass().MatchResult(SpeakAbout(whole_, random),
                                                             PassFlag::Table, CTXKIND_FST, nullptr);
  EXPECT_THROW(first.ClearMerge(), StateError);
  first.UnloadFromRecognizer();
  Ref<RefCounted> search = first.LeaseForSearch();
  EXPECT_THROW(first.ClearMerge(), StateError);
  search = nullptr;
  first.ClearMerge();
  EXPECT_EQ(first.GetNbrMergedCtx(), 0u);

  for (const CompileOptions& options :
       {CompileOptions{.knowsPositions = false}, CompileOptions{.hasTree = true}}) {
    const std::vector<std::byte> bytes = CompileTable(parts_[2], options);
    EXPECT_FALSE(
        first.CheckMergeCompatible(*LoadTable(bytes, options.hasTree ? TableModel() : nullptr)));
  }
  // Some have words to be said, some have the model for them.
  const std::vector<std::byte> silent = CompileTable(parts_[1]);
  const std::vector<std::byte> spoken = CompileTable(parts_[2], {.hasTree = true});
  const Ref<TableContext> tables[] = {LoadTable(silent, TableModel()),
                                      LoadTable(spoken, TableModel()), LoadTable(spoken, nullptr)};
  for (const auto& one : tables) {
    for (const auto& other : tables) EXPECT_FALSE(one->CheckMergeCompatible(*other));
  }
  PlainTable renamed = parts_[2];
  renamed.columns[2].name = "another";
  const std::vector<std::byte> bytes = CompileTable(renamed);
  EXPECT_FALSE(first.CheckMergeCompatible(*LoadTable(bytes)));
}

// --- damage ---

// Whatever a damaged table says, it says it without reading outside, and takes no more memory than
// a good one of some more bytes.
TEST(TableContextTest, DamageGivesErrorsOrAUsableTable) {
  TestRandom random(3);
  const PlainTable table = MakePlainTable(random, {.nbrRows = 30});
  const std::set<std::string> texts = AllTexts(table);
  for (const CompileOptions& options :
       {CompileOptions{.isPacked = false}, CompileOptions{.hasTree = true},
        CompileOptions{.knowsPositions = false, .loading = IndexLoading::OnDemand},
        CompileOptions{.loading = IndexLoading::LeastMemory}}) {
    const std::vector<std::byte> good = CompileTable(table, options);
    for (int i = 0; i < 800; ++i) {
      std::vector<std::byte> bytes = good;
      const std::size_t place = (random() | random() << 10) % bytes.size();
      if (i % 16 == 0) {
        bytes.resize(place);
      } else if (i % 16 == 1) {
        // Two sections of the same stream change places.
        const auto count = LoadLe<std::uint32_t>(&bytes[bytes.size() - 8]);
        const std::size_t directory = bytes.size() - 16 - count * std::size_t{24};
        std::byte* const a = &bytes[directory + random() % count * 24];
        std::byte* const b = &bytes[directory + random() % count * 24];
        std::swap_ranges(a, a + 8, b);
      } else {
        bytes[place] ^= static_cast<std::byte>(1 + random() % 255);
      }
      const std::size_t before = testing::GlobalBytes();
      try {
        const Ref<TableContext> context =
            LoadTable(bytes, options.hasTree ? TableModel() : nullptr);
        FuzzySearchContext& search = context->BorrowFuzzySearchCtx();
        context->Activate(ToExpression(random, table, MakeClauses(random, table)), 10000);
        for (const std::string& text : texts) {
          const auto id = search.FindWord(text);
          if (id) search.GetWordGroups(*id);
        }
        for (std::uint32_t row = 0; row < std::min(search.GetNbrEntries(), 100u); ++row) {
          for (std::uint32_t column = 0; column < search.GetNbrColumns(); ++column) {
            for (const std::uint32_t value : search.FetchCell(row, column)) {
              context->FetchString(value);
            }
          }
        }
        search.GetNbrDomainValues();
      } catch (const Error&) {
      }
      ASSERT_LT(testing::GlobalBytes() - before, 60'000'000u) << i;
    }
  }
}

}  // namespace
}  // namespace tessal
