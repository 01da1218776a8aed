/*
 * Checks what the table compiler refuses, what it says about it and what ends up in the stream. A
 * test sets parameters, then calls CreateTable, AddColumn, AddRow, EndTable and Compile in this
 * order, and where the result matters loads the written bytes again as a TableContext. The first
 * AddRow only closes the list of columns; later ones end a row whose cells were set before.
 * Messages arrive through a callback and are compared by full text and order, so rewording one in
 * the compiler breaks tests here.
 */
#include "tessal/tablectx/compiler/fuzzy_match_ctx_cpl.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/list/list_context.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/compiled_table.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using ::testing::UnorderedElementsAre;
using enum CompileStatus;

constexpr std::uint32_t kSpeakable = ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE;
constexpr std::uint32_t kActivatable = ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE;
constexpr std::uint32_t kInteger = ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER;
constexpr std::uint32_t kArray = ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY;
constexpr std::uint32_t kInt64 = ZR_FUZZYMATCHCTXCPL_COLUMN_INT64;
constexpr std::uint32_t kUnique = ZR_FUZZYMATCHCTXCPL_COLUMN_UNIQUE;

// A compiler and what it has said.
class FuzzyMatchCtxCplTest : public ::testing::Test {
 protected:
  // Empties the stream and the messages first, so a test may call it in a loop. The compiler of an
  // earlier round must not be used afterwards, because it writes to the same out_. It also holds
  // the address of the fixture, so it must not outlive the test.
  std::unique_ptr<FuzzyMatchCtxCpl> MakeCompiler(const CompileOptions& options = {}) {
    out_ = MemoryOutputStream();
    messages_.clear();
    auto compiler =
        std::make_unique<FuzzyMatchCtxCpl>(options.hasTree ? TableModel() : nullptr, &out_);
    // Options go in before CreateTable, after which SetParam throws, and before the callback is
    // set, so messages_ has nothing from this step.
    SetOptions(*compiler, options);
    compiler->SetMessageCallback([this](const std::string& text) { messages_.push_back(text); });
    return compiler;
  }
  // The span covers the parameter itself and ends with this call, so nobody may keep it.
  static void SetText(FuzzyMatchCtxCpl& compiler, std::uint32_t column, std::string_view text) {
    compiler.SetColumnStrings(column, std::span(&text, 1));
  }
  static void Say(FuzzyMatchCtxCpl& compiler, std::uint32_t column, std::string_view text) {
    // phones, item and data build on one another, so each has a name and lives until the call is
    // over. A temporary in place of phones could be gone before the compiler reads it.
    const std::string phones = PronunciationOf(std::string(text));
    const TranscriptionItem item{TranscriptionType::Text, phones, {}};
    const SpeakableData data{text, std::span(&item, 1)};
    compiler.SetColumnSpeakableData(column, std::span(&data, 1));
  }
  static void SetNumber(FuzzyMatchCtxCpl& compiler, std::uint32_t column, std::uint32_t number) {
    compiler.SetColumnInt(column, std::span(&number, 1));
  }

  MemoryOutputStream out_;
  std::vector<std::string> messages_;
};

// Each case needs a compiler of its own, since a wrong column spoils the whole table and not just
// one row. The result of AddColumn is not looked at; what counts is the status of the AddRow that
// closes the columns, and that there is exactly one message.
TEST_F(FuzzyMatchCtxCplTest, RefusesWrongColumns) {
  // One byte more than the 1023 allowed; the empty name covers the lower end.
  const std::string tooLong(1024, 'x');
  const struct {
    std::vector<PlainTable::Column> columns;
    std::string message;
    FuzzyMatchTable table = FuzzyMatchTable::Main;
    // With 20 a 64-bit column is refused even when it is the only attribute, so that case
    // overrides the 26 of the others.
    std::uint32_t bufferVersion = 26;
  } cases[] = {
      {{{"a\xFF", 0}}, "The column name is not a valid utf8 string."},
      {{{"", 0}}, "The column name should have 1 to 1023 bytes."},
      {{{tooLong, 0}}, "The column name should have 1 to 1023 bytes."},
      {{{"a", kSpeakable | kInteger}}, "A column was set with incompatible attributes."},
      {{{"a", kSpeakable | kInt64}}, "A column was set with incompatible attributes."},
      {{{"a", kInteger | kInt64}}, "A column was set with incompatible attributes."},
      {{{"a", 0x80}}, "A column was set with incompatible attributes."},
      {{{"a", kArray | kUnique}},
       "Some column attribute cannot be combined with ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY."},
      {{{"a", kArray | kInt64}},
       "Some column attribute cannot be combined with ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY."},
      {{{"a", kInt64}},
       "Invalid attribute for ZR_FUZZYMATCHCTXCPL_PRIVPARAM_BUFFERVERSION=20.",
       FuzzyMatchTable::Main,
       20},
      {{{"a", 0}, {"a", 0}}, "The column names should be unique"},
      {{{"entry_id", 0}}, "Some expected column attributes have not been set."},
      {{{"entry_id", kInteger | kArray}}, "Some unexpected column attributes have been set."},
      {{{"domain", kSpeakable}}, "Some unexpected column attributes have been set."},
      {{{"domain", 0}, {"category", kActivatable}},
       "Some unexpected column attributes have been set.",
       FuzzyMatchTable::Second},
      {{{"orthography", 0}},
       "Some expected column attributes have not been set.",
       FuzzyMatchTable::Second},
      {{{"domain", 0}}, "Some expected columns have not been created.", FuzzyMatchTable::Second},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.message);
    const auto compiler = MakeCompiler({.bufferVersion = c.bufferVersion});
    compiler->CreateTable(c.table);
    for (const auto& [name, attributes] : c.columns) compiler->AddColumn(name, attributes);
    EXPECT_EQ(compiler->AddRow(), DefinitionError);
    EXPECT_THAT(messages_, ElementsAre(c.message));
    // From now on nothing happens.
    SetText(*compiler, 7, "a");
    // The error sticks: the same status comes back from AddRow, EndTable and Compile, nothing is
    // thrown or written, and even the column 7 that doesn't exist brings no second message.
    EXPECT_EQ(compiler->AddRow(), DefinitionError);
    EXPECT_EQ(compiler->EndTable(), DefinitionError);
    EXPECT_EQ(compiler->Compile(), DefinitionError);
    EXPECT_TRUE(out_.bytes().empty());
    EXPECT_EQ(messages_.size(), 1u);
  }
}

// Good and bad rows take turns, so that whatever a refused row left behind would show in the good
// one after it. Good rows are numbered without gaps, and the loaded table must have just these: 11
// from the cases and 3 from below, 14 in all.
TEST_F(FuzzyMatchCtxCplTest, LeavesOutWrongRows) {
  const auto compiler = MakeCompiler({.hasTree = true});
  FuzzyMatchCtxCpl& c = *compiler;
  c.CreateTable(FuzzyMatchTable::Main);
  const std::uint32_t domain = c.AddColumn("domain", 0);
  const std::uint32_t id = c.AddColumn("entry_id", kInteger);
  const std::uint32_t name = c.AddColumn("name", kSpeakable | kArray);
  // Good rows leave it out, so it is optional. As its only values are in refused rows, it brings
  // the message at the end that it will not be activatable.
  const std::uint32_t town = c.AddColumn("town", kActivatable);
  const std::uint32_t key = c.AddColumn("key", kInt64);
  EXPECT_EQ(c.AddRow(), Done);

  const std::string tooLong(1024, 'x');
  // One more than the 255 values that a column may have in a row.
  const std::vector<SpeakableData> many(256, SpeakableData{"a", {}});
  const std::string_view two[] = {"a", "b"};
  const std::uint64_t number = 1;
  const struct {
    std::function<void()> change;  // to a good row
    std::string message;
    CompileStatus status = Warning;
  } cases[] = {
      {[&] { SetText(c, 9, "a"); }, "Invalid columnID specified. The row will be ignored."},
      {[&] { SetNumber(c, town, 1); },
       "The function called is not compatible with the column attributes, integers expected. The "
       "row will be ignored."},
      {[&] { c.SetColumnInt64(town, std::span(&number, 1)); },
       "The function called is not compatible with the column attributes, 64-bit integers expected."
       " The row will be ignored."},
      {[&] { SetText(c, key, "1"); },
       "The function called is not compatible with the column attributes. The row will be "
       "ignored."},
      {[&] { Say(c, town, "a"); },
       "The function called is not compatible with the column attributes. The row will be "
       "ignored."},
      {[&] { c.SetColumnStrings(town, two); },
       "The function called is not compatible with the column attributes, array not expected . The "
       "row will be ignored."},
      {[&] { SetText(c, town, "\xC3"); },
       "pszValues should contain utf-8 character. The row will be ignored."},
      {[&] { Say(c, name, "\xC3"); },
       "SpeakableData szText should contain utf-8 character. The row will be ignored."},
      {[&] { SetText(c, town, tooLong); },
       "A value has more than 1023 bytes. The row will be ignored."},
      {[&] { c.SetColumnSpeakableData(name, many); },
       "A column has more than 255 values. The row will be ignored."},
      {[&] { SetText(c, domain, "people"); },
       "The column has already been added for this row. The row will be ignored."},
  };
  std::uint32_t nbrRows = 0;
  const auto addGoodRow = [&](std::string_view inDomain) {
    SetText(c, domain, inDomain);
    // The id is set before nbrRows++ in the next line, so id and text get the same number: the
    // first row has id 0 and the text "row0".
    SetNumber(c, id, nbrRows);
    Say(c, name, "row" + std::to_string(nbrRows++));
    // ASSERT_EQ needs a function that returns void, and on failure it leaves only this lambda, not
    // the test.
    ASSERT_EQ(c.AddRow(), Done);
  };
  // ElementsAre wants exactly one message. As messages_ is emptied only here, a message from the
  // good row before would fail the check, too.
  const auto addBadRow = [&](CompileStatus status, const std::string& message) {
    EXPECT_EQ(c.AddRow(), status);
    EXPECT_THAT(messages_, ElementsAre(message));
    messages_.clear();
  };
  for (const auto& [change, message, status] : cases) {
    addGoodRow("people");
    SetText(c, domain, "people");
    // No good row has 77, so the check of the ids at the end would notice a refused row that got
    // in.
    SetNumber(c, id, 77);
    change();
    addBadRow(status, message);
  }
  // What only shows when the row is complete.
  SetText(c, domain, "people");
  // Only the domain is set. The id and the speakable data are both missing, yet just one message
  // comes: the mandatory column is checked first.
  addBadRow(Warning, "The row is missing a mandatory column. The row will be ignored.");
  SetNumber(c, id, 5);
  addBadRow(Warning, "The domain column was not provided. The row will be ignored.");
  // If this refused row had opened the domain "places", the good row for "people" below would be
  // interleaved and refused.
  SetText(c, domain, "places");  // it must not count as a domain
  SetNumber(c, id, 5);
  SetText(c, town, "");  // and this not as a value
  addBadRow(Warning, "The row has not speakable data. The row will be ignored.");
  addGoodRow("people");
  addGoodRow("places");
  SetText(c, domain, "people");
  SetNumber(c, id, 5);
  Say(c, name, "late");
  // People, places, people: a domain must be finished before the next one starts, and breaking
  // this rule gives NoRows instead of Warning. The good "places" row that follows shows that the
  // current domain hasn't changed.
  addBadRow(NoRows, "Interleaved domains is not supported. The row will be ignored.");
  addGoodRow("places");

  // Refused rows don't spoil the table, so EndTable is Done. What is left to warn about is the
  // column without data and the missing start rule.
  EXPECT_EQ(c.EndTable(), Done);
  EXPECT_EQ(c.Compile(), Warning);
  EXPECT_THAT(messages_, ElementsAre("Column 'town' will not be activatable because it has no data",
                                     "Start rule name has not been set."));
  const Ref<TableContext> table = LoadTable(out_.bytes(), TableModel());
  FuzzySearchContext& search = table->BorrowFuzzySearchCtx();
  ASSERT_EQ(search.GetNbrEntries(), nbrRows);
  EXPECT_EQ(search.GetNbrDomains(), 2u);
  // The name a table answers with when none was set in the compiler.
  EXPECT_EQ(table->GetStartRuleName(), "__ROOT__");
  for (std::uint32_t row = 0; row < nbrRows; ++row) {
    const std::string text = "row" + std::to_string(row);
    const auto groups = search.GetWordGroups(search.FindWord(text).value());
    ASSERT_EQ(groups.size(), 1u);
    // Entries 0 and 1 are the two domains, so row 0 is entry 2. GetNbrEntries and FetchCell count
    // only rows and have no such offset.
    EXPECT_THAT(groups[0].entries, ElementsAre(row + 2));
    EXPECT_THAT(search.FetchCell(row, id), ElementsAre(row));
  }
  EXPECT_FALSE(search.FindWord("late"));
}

// A wrong order of calls is thrown as StateError, whereas wrong data comes back as a status.
// Parameters are fixed by CreateTable and columns by the first AddRow, and EndTable needs that
// AddRow, too.
TEST_F(FuzzyMatchCtxCplTest, KeepsTheOrderOfCalls) {
  const auto compiler = MakeCompiler();
  EXPECT_THROW(compiler->AddRow(), StateError);
  EXPECT_THROW(compiler->Compile(), StateError);
  compiler->CreateTable(FuzzyMatchTable::Main);
  EXPECT_THROW(compiler->SetParam(kIsTablePacked, 0), StateError);
  EXPECT_THROW(compiler->EndTable(), StateError);
  compiler->AddColumn("a", 0);
  compiler->AddRow();
  EXPECT_THROW(compiler->AddColumn("b", 0), StateError);
  // A table without rows is no StateError: NoRows comes with a message from EndTable and is
  // repeated by Compile.
  EXPECT_EQ(compiler->EndTable(), NoRows);
  EXPECT_THAT(messages_, ElementsAre("The table did not receive any valid row."));
  EXPECT_EQ(compiler->Compile(), NoRows);
  EXPECT_EQ(compiler->GetState(), 0x793125fbu);

  // With neither model nor stream, CreateTable already refuses. The test of failing rows below
  // gets past it without a model by setting ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX to 0 first.
  FuzzyMatchCtxCpl withoutModel(nullptr, nullptr);
  EXPECT_THROW(withoutModel.CreateTable(FuzzyMatchTable::Main), InconsistentError);
}

// Also after a reset.
TEST_F(FuzzyMatchCtxCplTest, TablesKeepTheSettingsOfTheirCompiler) {
  const auto compiler = MakeCompiler({.hasTree = true});
  // These values must differ from the built-in defaults, or the test would pass without the
  // settings being stored.
  const std::pair<ParamId, ParamValue> settings[] = {{ZR_CTX_PARAM_MAXNBEST_SECONDPASS, 77},
                                                     {kMaxRowsOfInterpretation, 5}};
  for (const auto& [id, value] : settings) compiler->SetParam(id, value);
  compiler->CreateTable(FuzzyMatchTable::Main);
  compiler->AddColumn("a", kSpeakable);
  compiler->AddRow();
  Say(*compiler, 0, "x");
  compiler->AddRow();
  compiler->EndTable();
  compiler->Compile();
  const Ref<TableContext> table = LoadTable(out_.bytes(), TableModel());
  // Round 0 sees the values as loaded, round 1 those after the reset. Both must be the same, so
  // what was set in the compiler has become the factory setting of the table.
  for (int round = 0; round != 2; ++round) {
    for (const auto& [id, value] : settings) EXPECT_EQ(table->Config().GetParam(id), value) << id;
    table->Config().ResetAllParamsToFactorySetting();
  }
}

// Both rows have the value "1". The column entry_id comes without kUnique and must be checked all
// the same.
TEST_F(FuzzyMatchCtxCplTest, SaysWhichColumnsArentUnique) {
  for (const PlainTable::Column& column :
       {PlainTable::Column{"domain", kUnique}, {"name", kUnique}, {"entry_id", kInteger}}) {
    CompileTable({{column}, {{{"1"}}, {{"1"}}}}, {}, &messages_);
    EXPECT_THAT(messages_, ElementsAre("Column is not unique.")) << column.name;
    // MakeCompiler isn't used here, so the messages of one column are dropped by hand before the
    // next.
    messages_.clear();
  }
}

// Neither does it cost another row, nor is there half a row.
TEST_F(FuzzyMatchCtxCplTest, AFailureWhileARowIsMadeCostsOnlyThisRow) {
  MemoryOutputStream out;
  FuzzyMatchCtxCpl compiler(nullptr, &out);
  compiler.SetParam(ZR_FUZZYMATCHCTXCPL_PARAM_CREATE_ASRCTX, 0);
  std::size_t nbrRefused = 0;
  // Throws at each message about a row, to see that an exception from the callback gets out
  // through AddRow. Its type, std::size_t, can't be mixed up with the std::bad_alloc further down.
  compiler.SetMessageCallback([&](const std::string& text) {
    if (text.find("row") != std::string::npos) throw ++nbrRefused;
  });
  compiler.SetStartRuleName("start");
  compiler.CreateTable(FuzzyMatchTable::Main);
  compiler.AddColumn("name", kSpeakable | kArray);
  compiler.AddColumn("domain", ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE);
  compiler.AddRow();
  SetText(compiler, 0, "without domain");
  // The row must be forgotten although AddRow throws, or column 0 would count as already filled in
  // the loop below.
  EXPECT_THROW(compiler.AddRow(), std::size_t);

  // Forces a failure at each allocation of a call.
  const std::vector<std::string_view> names(9,
                                            "a name that is too long for a string without memory");
  // Counts the tries and is at the same time the number of allocations that may succeed: the first
  // try fails at the first allocation, the next at the second, until the call needs no more than
  // it may have.
  std::size_t nbrRows = 0;
  for (bool isDone = false; !isDone;) {
    // Set before failures are switched on, so the domain is good in each row and only the names
    // can be incomplete.
    SetText(compiler, 1, "people");
    testing::FailGlobalAfter(nbrRows);
    try {
      compiler.SetColumnStrings(0, names);
      isDone = true;
    } catch (const std::bad_alloc&) {
    }
    // Switched off before AddRow and the test macros, which may allocate as well.
    testing::FailGlobalAfter(SIZE_MAX);
    // After std::bad_alloc some of the nine names may already be in the row. It has to be refused
    // as a whole, and the next try must start with an empty one.
    EXPECT_EQ(compiler.AddRow(), isDone ? CompileStatus::Done : CompileStatus::Warning);
    ++nbrRows;
  }
#ifndef __SANITIZE_ADDRESS__
  // The last try succeeds, so more than nine tries mean at least nine failures, as many as there
  // are names.
  EXPECT_GT(nbrRows, 9u);
#endif
  compiler.EndTable();
  compiler.Compile();
  const Ref<TableContext> table = LoadTable(out.bytes());
  // Of all the tries only the last, complete one is in the table.
  EXPECT_EQ(table->BorrowColumnSet("main")->GetNbrEntries(), 1u);
}

// A column's name and a text that isn't said are known texts, and may still be said.
TEST_F(FuzzyMatchCtxCplTest, EverySpokenTextIsHeard) {
  for (const std::uint32_t bufferVersion : {20, 26}) {
    const auto compiler = MakeCompiler({.bufferVersion = bufferVersion, .hasTree = true});
    compiler->CreateTable(FuzzyMatchTable::Main);
    compiler->AddColumn("town", 0);
    compiler->AddColumn("song", kSpeakable | kArray);
    compiler->AddRow();
    // The first row says the name of its own column, the second the text in the town column, and
    // the third repeats the second.
    for (const std::string_view text : {"song", "Paris", "Paris"}) {
      SetText(*compiler, 0, "Paris");
      Say(*compiler, 1, text);
      EXPECT_EQ(compiler->AddRow(), Done);
    }
    compiler->EndTable();
    compiler->Compile();
    const Ref<TableContext> table = LoadTable(out_.bytes(), TableModel());
    // A cast to a reference throws std::bad_cast when the speech part is no tree, which fails the
    // test.
    const auto& speech = dynamic_cast<TreeContext&>(*table->BorrowSubCtx());
    std::vector<std::string> heard;
    for (const std::uint32_t id : speech.BorrowIdMap()) {
      heard.push_back(table->FetchString(id).value());
    }
    // Two texts from three rows: "Paris" is said twice but listed once, and neither text is lost
    // for being known already.
    EXPECT_THAT(heard, UnorderedElementsAre("song", "Paris"));
  }
}

// The second table gives hints: a word with a category points at a domain of the main table. The
// main rows one, two and soup are entries 2 to 4, behind the domains music (0) and food (1).
TEST_F(FuzzyMatchCtxCplTest, WordsHintAtDomains) {
  for (const std::uint32_t bufferVersion : {20, 26}) {
    const auto compiler = MakeCompiler({.bufferVersion = bufferVersion});
    compiler->CreateTable(FuzzyMatchTable::Main);
    compiler->AddColumn("domain", 0);
    compiler->AddColumn("name", kSpeakable | kActivatable);
    compiler->AddRow();
    for (const auto& [domain, name] :
         {std::pair("music", "one"), {"music", "two"}, {"food", "soup"}}) {
      SetText(*compiler, 0, domain);
      Say(*compiler, 1, name);
      EXPECT_EQ(compiler->AddRow(), Done);
    }
    // A wrong row that is never added costs the other table nothing.
    SetText(*compiler, 7, "music");
    // Drops what was said so far, so that the check after the hints sees only messages from
    // EndTable on.
    messages_.clear();
    EXPECT_EQ(compiler->EndTable(), Done);
    compiler->CreateTable(FuzzyMatchTable::Second);
    // Columns of the second table have fixed numbers: domain is 0, category 1 and orthography 2,
    // although orthography is added first.
    EXPECT_EQ(compiler->AddColumn("orthography", kSpeakable | kArray), 2u);
    compiler->AddColumn("domain", 0);
    compiler->AddColumn("category", 0);
    compiler->AddRow();
    for (const auto& [domain, category, word] : {std::tuple("food", "verb", "eat"),
                                                 {"food", "verb", "one"},
                                                 {"music", "verb", "play"},
                                                 {"sports", "verb", "play"},
                                                 {"music", "name", "one"}}) {
      SetText(*compiler, 0, domain);
      SetText(*compiler, 1, category);
      Say(*compiler, 2, word);
      // domain is a const char*, so without the string_view this would compare addresses. No row
      // of the main table has "sports".
      const bool isKnown = std::string_view(domain) != "sports";
      EXPECT_EQ(compiler->AddRow(), isKnown ? Done : Warning);
    }
    EXPECT_THAT(messages_, ElementsAre("The row contains unused domain. The row will be ignored."));
    EXPECT_EQ(compiler->EndTable(), Done);
    compiler->Compile();

    const Ref<TableContext> table = LoadTable(out_.bytes());
    FuzzySearchContext& search = table->BorrowFuzzySearchCtx();
    // Lists the groups of a word as pairs of name and entries, where the name is that of a
    // category or a column. value() throws when the word is unknown.
    const auto placesOf = [&](std::string_view word) {
      std::vector<std::pair<std::string, std::vector<std::uint32_t>>> places;
      for (const WordGroup& group : search.GetWordGroups(search.FindWord(word).value())) {
        places.push_back({table->FetchString(group.keyWord).value(),
                          {group.entries.begin(), group.entries.end()}});
      }
      return places;
    };
    using Places = std::vector<std::pair<std::string, std::vector<std::uint32_t>>>;
    // Entries 0 and 1 are the domains. A kind of hints and a column have the same name.
    EXPECT_EQ(placesOf("eat"), (Places{{"verb", {1}}}));
    // Only music (0) is left, since the hint for sports was refused.
    EXPECT_EQ(placesOf("play"), (Places{{"verb", {0}}}));
    // "one" comes from three rows. Under "name" the hint for music gives 0 and the first main row
    // gives 2; under "verb" the hint for food gives 1. The order of the groups is left open, that
    // of the entries is not.
    EXPECT_THAT(placesOf("one"),
                UnorderedElementsAre(Places{{"name", {0, 2}}}[0], Places{{"verb", {1}}}[0]));
    IColumnSet& hints = *table->BorrowColumnSet("nlu");
    TableRow row;
    // Counted from 0, the fifth hint is entry 3, because the refused one got no number.
    ASSERT_TRUE(hints.FetchEntry(3, row));
    EXPECT_EQ(table->FetchString(row[0][0]), "music");
    EXPECT_EQ(table->FetchString(row[1][0]), "name");
    EXPECT_EQ(table->FetchString(row[2][0]), "one");
    // Even a second table loaded from the same bytes doesn't count as compatible.
    EXPECT_FALSE(table->CheckMergeCompatible(*LoadTable(out_.bytes())));
  }
}

// The compiler gets a stored grammar instead of making a tree. For a word that the table lacks,
// the grammar is stored, loaded, given a list in its slot and stored again.
TEST_F(FuzzyMatchCtxCplTest, TakesAnotherGrammarThatHearsTheWords) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const auto store = [&](ICtx& grammar) {
    MemoryOutputStream stored;
    BlockStreamWriter writer(stored, memory);
    dynamic_cast<IArchivable&>(grammar).Archive(writer);
    writer.Close();
    return stored;
  };
  const MemoryOutputStream withoutList = store(
      *authoring::MakeGrammar(TableModel(), {.words = {{"one\uFFFDa", {"ab"}}, {"please", {"ae"}}},
                                             .phrases = {"one\uFFFDa please", "<other>"}}));
  CtxFactory factory;
  AddLayeredFstContext(factory);
  const Ref<ICtx> grammar = factory.Create(
      BlockStreamReader(OpenMemoryReader(withoutList.bytes(), memory), memory), TableModel());
  const auto list = NewRef<ListContext>(TableModel(), ListIds::Spellings, 32u);
  const TranscriptionItem ba{TranscriptionType::Text, "ba", {}};
  // No row has "gone", and only the list in the slot knows it, so the warning about it shows that
  // the words of guests are checked as well.
  const ListCtxEntry gone{"gone\uFFFDb", {}, {&ba, 1}};
  list->AddEntries({&gone, 1});
  list->Commit();
  grammar->QueryInterface<ICtxHostSlots>()->AddGuest("other", list, false);
  const MemoryOutputStream stored = store(*grammar);
  const BlockStreamReader stream(OpenMemoryReader(stored.bytes(), memory), memory);

  MemoryOutputStream out;
  FuzzyMatchCtxCpl compiler(TableModel(), &out);
  compiler.SetMessageCallback([this](const std::string& text) { messages_.push_back(text); });
  EXPECT_THROW(compiler.SetInputStream(1, stream), NotSupportedError);
  compiler.SetInputStream(ZR_FUZZYMATCHCTXCPL_INPUTSTREAMTYPE_ASRCONTEXT, stream);
  // The right kind of stream is taken only once.
  EXPECT_THROW(compiler.SetInputStream(ZR_FUZZYMATCHCTXCPL_INPUTSTREAMTYPE_ASRCONTEXT, stream),
               ArgError);
  // Without a name there would be a third message.
  compiler.SetStartRuleName("start");
  compiler.CreateTable(FuzzyMatchTable::Main);
  compiler.AddColumn("name", kSpeakable);
  compiler.AddRow();
  // Plain texts without a pronunciation will do, as the speech comes from the other grammar.
  for (const std::string_view text : {"one", "two"}) {
    SetText(compiler, 0, text);
    EXPECT_EQ(compiler.AddRow(), Done);
  }
  compiler.EndTable();
  EXPECT_EQ(compiler.Compile(), Warning);
  // The words of the grammar are gone through before those of the table, hence "gone" before
  // "two".
  EXPECT_THAT(messages_, ElementsAre("WARNING: ASR context word \"gone\" not found in DB.",
                                     "WARNING: DB word \"two\" not found in ASR context."));

  const Ref<TableContext> table = LoadTable(out.bytes(), TableModel());
  ASSERT_NE(table->BorrowSubCtx(), nullptr);
  EXPECT_EQ(table->BorrowSubCtx()->GetKind(), CTXKIND_FST);
  EXPECT_EQ(table->BorrowSubCtx()->FetchString(1), grammar->FetchString(1));
  EXPECT_FALSE(table->BorrowFuzzySearchCtx().HasCompiledTree());
}

}  // namespace
}  // namespace tessal
