/*
 * Checks results of a table in both directions, from rows and words to JSON and from JSON back to
 * a result. First, random rows go through FMSlotBuilder into an FMSemResult, whose text must equal
 * the one that ExpectedValue works out separately from all rows at once. Then
 * JSONFMSemResultBuilder reads texts that a random result wrote, that were put together by hand or
 * that were damaged, and a LineLog shows what it had to say. The random tests make a new
 * TestRandom for each seed and name the seed when they fail, so that a single case can be
 * repeated.
 */
#include "tessal/result/fm_sem_result.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory_resource>
#include <set>

#include "tessal/platform/error.h"
#include "tessal/result/json/fm_sem_builder.h"
#include "tessal/testing/line_log.h"
#include "tessal/testing/random_fst.h"

namespace tessal {
namespace {

using fst::TestRandom;
using Cell = std::vector<std::uint32_t>;

// REQUIRES: end > 0. The result serves as an index below `end`; with 0 the bounds handed to
// Between would be 0 and -1.
std::uint32_t Below(TestRandom& random, std::uint32_t end) {
  return static_cast<std::uint32_t>(random.Between(0, static_cast<int>(end) - 1));
}

// The results here have no context, which the constructor allows.
Ref<FMSemResult> NewResult() { return NewRef<FMSemResult>(nullptr); }

// Every seventh id names nothing.
const FMLookups kLookups = {.findText = [](std::uint32_t id) -> std::optional<std::string> {
                              // So 7, 14, 21 and so on take the paths for ids that aren't found;
                              // ExpectedValue repeats the same test with % 7.
                              if (id % 7 == 0) return std::nullopt;
                              return "t" + std::to_string(id);
                            },
                            .findId64 = [](std::uint32_t id) -> std::optional<std::uint64_t> {
                              if (id % 7 == 0) return std::nullopt;
                              // The halves differ, so that mixing them up would show: id 5 has 5
                              // in the high half and 6 in the low one.
                              return std::uint64_t{id} << 32 | (id + 1);
                            }};

// --- the judge: looks at all rows at once, and writes JSON by hand ---

std::string Joined(const std::vector<std::string>& parts) {
  // The comma depends on what is joined so far, so an empty first part would lose it. Numbers,
  // quoted texts and lists in brackets are never empty.
  std::string joined;
  for (const std::string& part : parts) joined += (joined.empty() ? "" : ",") + part;
  return "[" + joined + "]";
}

// A text that isn't found still takes its place in a list, as an empty one: {7, 8} gives
// ["","t8"].
std::string ListText(const Cell& values, bool areNumbers) {
  std::vector<std::string> parts;
  for (const std::uint32_t value : values) {
    const std::string text = value % 7 == 0 ? "" : "t" + std::to_string(value);
    parts.push_back(areNumbers ? std::to_string(value) : '"' + text + '"');
  }
  return Joined(parts);
}

// What stands in the object of a slot behind its name; nothing: the slot isn't there. "?": the
// value can't be told.
std::optional<std::string> ExpectedValue(const std::vector<Cell>& rows, std::uint32_t attributes) {
  // The number bit wins over the one for 64-bit ids, so a column with both is expected to write
  // its cells as they are.
  const bool areNumbers = (attributes & 0x04) != 0;
  const bool areIds = !areNumbers && (attributes & 0x20) != 0;
  const bool areLists = (attributes & 0x08) != 0;
  std::vector<Cell> different;
  for (const Cell& row : rows) {
    // Keeps the order in which the cells first came, which the written list must have, too.
    if (std::ranges::find(different, row) == different.end()) different.push_back(row);
  }
  // Rows of a collecting column add up, and empty cells add nothing. In other columns an empty
  // cell counts as a value, so the rows {5} and {} already disagree and leave nothing.
  if ((attributes & 0x10) != 0) {
    std::erase(different, Cell());
  } else if (different.size() > 1) {
    different.clear();
  }
  // The front is empty only if the rows of a column that doesn't collect agree on having nothing.
  if (different.empty() || different.front().empty()) return std::nullopt;

  // Several different lists stay apart as a list of lists: {1, 2} and {3} become [[1,2],[3]] for
  // numbers. For 64-bit ids there is no such value, hence the question mark.
  if (areLists && different.size() > 1) {
    if (areIds) return "?";
    std::vector<std::string> lists;
    for (const Cell& cell : different) lists.push_back(ListText(cell, areNumbers));
    return R"(,"_value":)" + Joined(lists);
  }
  Cell values;
  for (const Cell& cell : different) values.insert(values.end(), cell.begin(), cell.end());
  // A list column writes an array even for one value. Another column does so only when it
  // collected several: {3} alone gives 3, but {3} and {5} give [3,5].
  const bool isArray = areLists || values.size() > 1;
  if (areIds) {
    Cell high, low;
    for (const std::uint32_t value : values) {
      // An id that isn't found is left out of an array but has all bits set when it stands alone.
      // So {7, 8} gives the high halves [8] and the low ones [9], while a lone 7 gives 4294967295
      // twice.
      if (isArray && value % 7 == 0) continue;
      high.push_back(value % 7 == 0 ? 0xFFFFFFFF : value);
      low.push_back(value % 7 == 0 ? 0xFFFFFFFF : value + 1);
    }
    if (!isArray) {
      return R"(,"_value.hi32":)" + std::to_string(high[0]) + R"(,"_value.lo32":)" +
             std::to_string(low[0]);
    }
    return R"(,"_value.hi32":)" + ListText(high, true) + R"(,"_value.lo32":)" + ListText(low, true);
  }
  if (isArray) return R"(,"_value":)" + ListText(values, areNumbers);
  // Not the same as returning nothing: the slot is there, with a name but without a value, because
  // the rows agree on an id whose text isn't known.
  if (!areNumbers && values[0] % 7 == 0) return "";
  const std::string list = ListText(values, areNumbers);
  // Takes the brackets off a list of one, "[5]" to "5", so that quoting is done in one place.
  return R"(,"_value":)" + list.substr(1, list.size() - 2);
}

// The text of a whole result with one interpretation in which nothing but the slots was set.
std::string Interpretation(const std::string& slots) {
  return R"({"_resultType":"Table","_version":1,"_interpretations":[{"_score":0,)"
         R"("_beginTimeMs":0,"_endTimeMs":0,"_nbr_rows":0,"_speechCoverage":0,"_conf":0,)"
         R"("_lmScore":0,"_slots":[)" +
         slots + "]}]}";
}

// Adds some rows, compares the rest one by one, and checks the answer after each compared row as
// well as the final text.
TEST(FMSemResultTest, ValueOfAColumnIsThatOfAllRowsAtOnce) {
  for (std::uint32_t seed = 1; seed <= 4000; ++seed) {
    // Sixteen seeds in a row go through all combinations of the four bits. Seed 6, for example,
    // gives 2 << 2 and 1 << 4, together 0x18: a list column that collects. The two lowest bits are
    // random and must not matter.
    TestRandom random(seed);
    // All combinations of the four bits that matter, and others.
    const std::uint32_t attributes = (seed % 4) << 2 | (seed / 4 % 4) << 4 | Below(random, 4);
    // Without the list bit a cell may hold one value at most, which AddRow requires.
    const std::uint32_t mostValues = (attributes & 0x08) != 0 ? 3 : 1;
    // With up to 3 possible values rows often agree or repeat; with up to 30 they mostly differ,
    // and multiples of 7 come up.
    const std::uint32_t nbrValues = 1 + Below(random, Below(random, 2) != 0 ? 3 : 30);
    std::vector<Cell> rows(Below(random, 6));
    for (Cell& row : rows) {
      // Leaves about one cell in five empty.
      if (Below(random, 5) == 0) continue;
      row.resize(1 + Below(random, mostValues));
      for (std::uint32_t& value : row) value = 1 + Below(random, nbrValues);
    }

    const FMColumn columns[] = {{"c", attributes}};
    FMSlotBuilder builder(columns, kLookups);
    // Of the last rows nothing is collected, but they may differ.
    const bool collects = (attributes & 0x10) != 0;
    // At least one row is added if there are any, since comparing alone never gives a column a
    // value.
    const std::size_t nbrAdded = std::min<std::size_t>(1 + Below(random, 6), rows.size());
    for (std::size_t i = 0; i != rows.size(); ++i) {
      const std::span<const std::uint32_t> cells[] = {rows[i]};
      if (i < nbrAdded) {
        builder.AddRow(cells);
        continue;
      }
      // The row just compared belongs to those seen: if it differs, the answer must already be
      // false. A collecting column has to answer false throughout.
      const std::vector<Cell> seen(rows.begin(), rows.begin() + static_cast<std::ptrdiff_t>(i) + 1);
      EXPECT_EQ(builder.CompareRow(cells), !collects && ExpectedValue(seen, attributes)) << seed;
    }
    // Compared rows leave no trace in a collecting column, so the expectation drops them. In other
    // columns they stay, because one of them may have taken the value away.
    if (collects) rows.resize(nbrAdded);
    const std::optional<std::string> expected = ExpectedValue(rows, attributes);
    SCOPED_TRACE(::testing::Message() << "seed " << seed << ", attributes " << attributes);
    if (expected == "?") {
      EXPECT_THROW((void)std::move(builder).Finish(), NotSupportedError);
      continue;
    }
    const auto result = NewResult();
    FMInterpretation interpretation;
    interpretation.slots = std::move(builder).Finish();
    result->AddInterpretation(std::move(interpretation));
    // A column without a value and without words must not show up as a slot at all.
    ASSERT_EQ(result->BorrowJSONString(),
              Interpretation(expected ? R"({"_name":"c")" + *expected + "}" : ""));
  }
}

// Follows words to slots that come from columns, from unknown column ids and from tags, then looks
// at names, order and user ids of what Finish returns.
TEST(FMSemResultTest, WordsFindTheirSlots) {
  const FMColumn columns[] = {{"t1", 0x04}, {"t2", 0x04}, {"empty", 0x04}, {"t1", 0x04}};
  FMSlotBuilder builder(columns, kLookups);
  const std::uint32_t five = 5;
  const std::span<const std::uint32_t> cells[] = {{}, {&five, 1}, {}, {}};
  builder.AddRow(cells);
  // Only the second column has a value, and one such column is enough for the answer to be true.
  EXPECT_TRUE(builder.CompareRow(cells));
  // Hands the slot back, so that a word can be added and its slot checked in one expression.
  const auto say = [&](std::size_t slot, const char* text) {
    FMItem item;
    item.text = text;
    builder.AddItem(slot, item);
    return slot;
  };
  // Id 1 has the text "t1", which two columns bear; the first of them gets the word.
  EXPECT_EQ(say(builder.FindColumnSlot(1), "a"), 0u);
  // There are no such columns, but what was said for them stays apart.
  const std::size_t unknown = say(builder.FindColumnSlot(8), "b");
  // Id 7 has no text, so its slot ends up with an empty name, yet must not be mixed with that of
  // id 8.
  EXPECT_NE(say(builder.FindColumnSlot(7), "c"), unknown);
  EXPECT_EQ(builder.FindColumnSlot(8), unknown);
  const std::size_t tag = say(builder.FindOrAddSlot(0x40000001, "tag", {1, 2}), "d");
  // The same id finds the same slot again; the name and user id of the first call stay, and
  // "other" and {3, 4} have no effect.
  EXPECT_EQ(say(builder.FindOrAddSlot(0x40000001, "other", {3, 4}), "e"), tag);
  (void)builder.FindOrAddSlot(0x40000002, "silent");
  say(builder.FindOrAddSlot(9), "f");

  std::vector<std::string> found;
  for (const FMSlot& slot : std::move(builder).Finish()) {
    std::string& text = found.emplace_back(slot.name + ":");
    for (const FMItem& item : slot.items) text += *item.text;
    EXPECT_EQ(slot.userId, slot.name == "tag" ? CtxUserId(1, 2) : CtxUserId());
  }
  // Columns come first, then added slots in the order of their first use. "t2" stays for its value
  // and "silent" because it was asked for, while "empty" and the second "t1", with neither value
  // nor words, are gone.
  EXPECT_EQ(found,
            (std::vector<std::string>{"t1:a", "t2:", "t8:b", ":c", "tag:de", "silent:", "t9:f"}));
}

// Adds 100 so that even frame 0 gives a time other than the initial 0: frame 5 becomes 150.
struct DoublingMapper final : IFrameMapper {
  std::uint32_t FrameToMs(std::uint32_t frame) const override { return 100 + 10 * frame; }
  std::uint32_t MapFrame(std::uint32_t frame) const override { return frame; }
};

TEST(FMSemResultTest, TellsAllItKnows) {
  const auto result = NewResult();
  // Without a start rule its key is left out, not written as empty or null.
  EXPECT_EQ(result->BorrowJSONString(),
            R"({"_resultType":"Table","_version":1,"_interpretations":[]})");
  result->SetStartRule("rule");
  // The text is asked for between the changes, here and below, because each change must show even
  // if a text was made before.
  EXPECT_NE(result->BorrowJSONString().find("rule"), std::string::npos);
  FMItem word;
  word.text = "w\"";
  word.score = 7;
  word.beginFrame = 1;
  word.endFrame = 3;
  FMItem extended = word;
  // Without a text the word must be written without "_orthography"; the optional fields set below
  // must appear only for this word.
  extended.text.reset();
  extended.userId = {0xFFFFFFFF, 4};
  extended.fmScore = 10;
  extended.wordId = 11;
  extended.lexId = 12;
  extended.wordType = 1;
  result->AddInterpretation({.score = 1,
                             .nbrRows = 2,
                             .endFrame = 5,
                             .speechCoverage = 3,
                             .conf = 4,
                             .lmScore = static_cast<std::uint32_t>(-5),
                             .slots = {{"s", {8, 9}, 6u, {word, extended}}}});
  EXPECT_NE(result->BorrowJSONString().find("_slots"), std::string::npos);
  result->AddInterpretation({.score = 0xFFFFFFFF, .endFrame = 9, .slots = {}});
  EXPECT_NE(result->BorrowJSONString().find(R"("_score":4294967295)"), std::string::npos);
  // Times come from frames at all levels: frames 1 to 3 of the words become 110 to 130, and 0 to 5
  // of the first interpretation become 100 to 150.
  result->MapFrames(DoublingMapper());
  // Of the numbers here only "_lmScore" is written with a sign, as -5. A score with all bits set
  // is written as 4294967295.
  EXPECT_EQ(result->BorrowJSONString(),
            R"({"_resultType":"Table","_startRule":"rule","_version":1,"_interpretations":[)"
            R"({"_score":1,"_beginTimeMs":100,"_endTimeMs":150,"_nbr_rows":2,"_speechCoverage":3,)"
            R"("_conf":4,"_lmScore":-5,"_slots":[{"_name":"s","_value":6,"_userID.hi32":8,)"
            R"("_userID.lo32":9,"_items":[)"
            R"({"_orthography":"w\"","_score":7,"_beginTimeMs":110,"_endTimeMs":130},)"
            R"({"_score":7,"_beginTimeMs":110,"_endTimeMs":130,"_userID.hi32":4294967295,)"
            R"("_userID.lo32":4,"_FMscore":10,"_wordID":11,"_lexID":12,"_wordType":1}]}]},)"
            R"({"_score":4294967295,"_beginTimeMs":100,"_endTimeMs":190,"_nbr_rows":0,)"
            R"("_speechCoverage":0,"_conf":0,"_lmScore":0,"_slots":[]}]})");
  EXPECT_EQ(result->GetTimesMs().beginMs, 100u);
  EXPECT_EQ(result->GetTimesMs().endMs, 150u);
  EXPECT_THROW((void)result->GetFxFrameIndices(), NotSupportedError);

  // A limit of 1000 must leave the order alone, whereas 999 sorts.
  result->SortInterpretations(1000);
  EXPECT_EQ(result->BorrowInterpretation(0).score, 1u);
  const std::string unsorted = result->BorrowJSONString();
  result->SortInterpretations(999);  // scores may be negative
  // For sorting, scores count as signed: 0xFFFFFFFF is -1 and goes before 1.
  EXPECT_EQ(result->BorrowInterpretation(0).score, 0xFFFFFFFF);
  EXPECT_NE(result->BorrowJSONString(), unsorted);
}

// --- from JSON ---

std::uint32_t AnyNumber(TestRandom& random) {
  // Prefers the edges, among them the highest bit alone and all bits set, where a mix-up of signed
  // and unsigned between writing and reading would show.
  const std::uint32_t kinds[] = {0, 1, Below(random, 1000), 0x80000000, 0xFFFFFFFF};
  return kinds[Below(random, 5)];
}

template <class T, class Make>
std::vector<T> AnyList(TestRandom& random, Make make) {
  // Never empty, since [] in a text doesn't tell whether it was a list of numbers, ids or texts.
  std::vector<T> list(1 + Below(random, 3));
  for (T& value : list) value = make();
  return list;
}

// Makes only values that a text can give back unchanged. Lists of lists are missing because the
// reader refuses nested arrays, and texts are always present because a missing one would come back
// differently.
FMValue AnyValue(TestRandom& random) {
  const auto number = [&] { return AnyNumber(random); };
  const auto id = [&] { return std::uint64_t{number()} << 32 | number(); };
  const auto text = [&] { return FMText(std::to_string(number())); };
  switch (Below(random, 7)) {
    case 0:
      return number();
    case 1:
      return id();
    case 2:
      return text();
    case 3:
      return AnyList<std::uint32_t>(random, number);
    case 4:
      return AnyList<std::uint64_t>(random, id);
    case 5:
      return AnyList<FMText>(random, text);
    default:
      return {};
  }
}

// Without frames, which a text doesn't tell.
FMInterpretation AnyInterpretation(TestRandom& random) {
  FMInterpretation made;
  for (auto field :
       {&FMInterpretation::score, &FMInterpretation::nbrRows, &FMInterpretation::beginTimeMs,
        &FMInterpretation::endTimeMs, &FMInterpretation::speechCoverage, &FMInterpretation::conf,
        &FMInterpretation::lmScore}) {
    made.*field = AnyNumber(random);
  }
  made.slots.resize(Below(random, 4));
  for (std::size_t i = 0; i != made.slots.size(); ++i) {
    FMSlot& slot = made.slots[i];
    // Names differ because the reader refuses a name that was used before, except for a slot that
    // has items but no value; the end of the loop makes use of that exception.
    slot.name = "slot " + std::to_string(i);
    slot.userId = {AnyNumber(random), AnyNumber(random)};
    slot.value = AnyValue(random);
    slot.items.resize(Below(random, 3));
    for (FMItem& item : slot.items) {
      // One word in four has no text. The others hold a character of two bytes in UTF-8 and a line
      // break, which needs escaping in JSON.
      if (Below(random, 4) != 0) item.text = "\xC3\xA4\n" + std::to_string(Below(random, 9));
      for (auto field : {&FMItem::score, &FMItem::beginTimeMs, &FMItem::endTimeMs, &FMItem::fmScore,
                         &FMItem::wordId, &FMItem::lexId, &FMItem::wordType}) {
        item.*field = AnyNumber(random);
      }
      item.userId = {AnyNumber(random), AnyNumber(random)};
    }
    // Two rules of a grammar may have the same name.
    const bool hasValue = !std::holds_alternative<std::monostate>(slot.value);
    if (!hasValue && !slot.items.empty()) slot.name = "slot 0";
  }
  return made;
}

Ref<FMSemResult> AnyResult(TestRandom& random) {
  const auto result = NewResult();
  // Not optional here: the reader rejects a text without a start rule.
  result->SetStartRule("rule");
  for (std::uint32_t i = Below(random, 4); i != 0; --i) {
    result->AddInterpretation(AnyInterpretation(random));
  }
  return result;
}

TEST(JSONFMSemResultBuilderTest, ReadsWhatWasWritten) {
  for (std::uint32_t seed = 1; seed <= 300; ++seed) {
    SCOPED_TRACE(seed);
    TestRandom random(seed);
    const auto written = AnyResult(random);
    // The holder keeps the result alive while `read` below refers to it.
    const Ref<IResult> holder = JSONFMSemResultBuilder().Parse(written->BorrowJSONString());
    ASSERT_TRUE(holder);
    auto& read = *holder->As<IFMSemResult>();
    // Must change nothing: the times that were read are compared below with written ones that were
    // never mapped.
    read.MapFrames(DoublingMapper());
    ASSERT_EQ(*read.GetStartRule(), "rule");
    ASSERT_EQ(read.GetNbrInterpretations(), written->GetNbrInterpretations());
    for (std::size_t i = 0; i != read.GetNbrInterpretations(); ++i) {
      ASSERT_EQ(read.BorrowInterpretation(i), written->BorrowInterpretation(i));
    }
    // The times of the result as a whole stay 0, although its interpretations have times of their
    // own.
    EXPECT_EQ(holder->GetTimesMs().endMs, 0u);
  }
}

// An empty start rule counts as given, and the second interpretation sets a score that must not
// carry over to the third.
TEST(JSONFMSemResultBuilderTest, LeavesUnsetWhatATextDoesntTellOfWords) {
  const Ref<IResult> read = JSONFMSemResultBuilder().Parse(
      R"({"_startRule":"","_interpretations":[{"_slots":[{"_name":"a","_items":[{}]}]},)"
      R"({"_score":5,"_slots":[]},{"_slots":[]}]})");
  ASSERT_TRUE(read);
  FMItem unset;
  // For a word these three tell "not given" apart from 0. An interpretation has no such mark and
  // keeps its initial values.
  unset.score = unset.beginTimeMs = unset.endTimeMs = FMItem::kUnset;
  const FMInterpretation expected{.slots = {{"a", {}, {}, {unset}}}};
  EXPECT_EQ(read->As<IFMSemResult>()->BorrowInterpretation(0), expected);
  EXPECT_EQ(read->As<IFMSemResult>()->BorrowInterpretation(2), FMInterpretation());
}

// The helpers nest, so a case shows only the pairs that matter: Slot puts them into a slot,
// Reading into an interpretation, Table into a result. The start rule is there to keep its absence
// from being the problem reported.
std::string Table(const std::string& text) { return R"({"_startRule":"r",)" + text + "}"; }
std::string Reading(const std::string& text) {
  return Table(R"("_interpretations":[{)" + text + "}]");
}
std::string Slot(const std::string& text) { return Reading(R"("_slots":[{)" + text + "}]"); }

TEST(JSONFMSemResultBuilderTest, SaysWhatIsWrong) {
  const std::string slotSet =
      "ParseFmSlotStartElementArray: the current array has a name that has "
      "been parsed";
  // Many slots here have no name on purpose of the order: their problem must be reported where it
  // occurs, before the end of the slot, where a missing name would be noticed.
  const struct {
    std::string text;
    std::string problem;  // empty: none
  } kCases[] = {
      {Table(R"("_version":0)"), ""},
      {Table(R"("_version":1)"), ""},
      {Slot(R"("_name":"a","_value":[])"), ""},
      {Table(R"("_version":2)"), "ParseFMSemResultPairs: Wrong version"},
      {Table(R"("_version":"1")"), "ParseFMSemResultPairs: Wrong version"},
      {Table(R"("_resultType":"NBest")"), "Result type is not correct"},
      {Table(R"("x":1)"), "ParseFMSemResultPairs: Unexpected key"},
      {"{}", "ParseFMSemResult: _startRule attribute is missing"},
      {R"({"_startRule":1})",
       "ParseFMSemResultPairs: Token value type of _startRule is not STRING"},
      {"[]",
       "Received unexpected token type in JSONFMSEMRESULTBUILDER_PARSER_STATE_CONSTRUCTED state"},
      {Table(R"("_version":1)") + "{}",
       "Received token in JSONFMSEMRESULTBUILDER_PARSER_STATE_FINISHED state"},
      {Reading(R"("_conf":"1")"), "ParseFmInterpretationPairs: token value type is not INTEGER"},
      {Reading(R"("conf":1)"), "ParseFmInterpretationPairs: unknown key"},
      {Slot(R"("_value":1)"), "SetFmSlot: a FM slot must have a name"},
      {Slot(R"("_name":"a","_name":"b")"), "ParseFmSlotPairStrings: only 1 slot name allowed"},
      {Reading(R"("_slots":[{"_name":"a"},{"_name":"a"}])"),
       "SetFmSlot: cannot create a new fm slot, the slot name has already been used"},
      {Reading(R"("_slots":[{"_name":"a"},{"_name":"a","_value":1,"_items":[{}]}])"),
       "SetFmSlot: cannot create a new fm slot, the slot name has already been used"},
      {Slot(R"("_value":1,"_value":"a")"),
       "ParseFmSlotPairStrings: other value has already been set"},
      {Slot(R"("_value":"a","_value":1)"), "ParseFmSlotPairIntegers: value has already been set"},
      {Slot(R"("_value":"a","_value.lo32":1)"),
       "ParseFmSlotPairIntegers: hi32/lo32: value has already been set"},
      {Slot(R"("_value.hi32":1,"_value.hi32":1)"),
       "ParseFmSlotPairIntegers: hi32/lo32: unexpected column attribute configuration"},
      {Slot(R"("_value.hi32":[1],"_value.lo32":1)"),
       "ParseFmSlotPairIntegers: hi32/lo32: unexpected column attribute configuration"},
      {Slot(R"("_name":"a","_value.hi32":1)"),
       "Check64bitDataIntegrity: ID pointer is NULL while slot should contain 64bit integer"},
      {Slot(R"("_value.hi32":[1],"_value.lo32":[1,2])"),
       "ParseFmSlotEndElementArray: items hi32 and lo32 arrays have different sizes"},
      {Slot(R"("_value.hi32":1,"_value.lo32":[1])"), slotSet},
      {Slot(R"("_value.hi32":[1],"_value.hi32":[1])"), slotSet},
      {Slot(R"("_value":1,"_value":[2])"), slotSet},
      {Slot(R"("_value":[],"_value":[2])"), slotSet},
      {Slot(R"("_value":[[1]])"), "ParseFmSlotStartElementArray: unexpected array in the slot"},
      {Slot(R"("_value":[1,"a"])"),
       "ParseFmSlotElementArrayItem: token value type should be INTEGER or STRING"},
      {Slot(R"("_value":[{}])"), "Received token in JSONPARSER_TOKEN_TYPE_OBJECT_START state"},
      {Slot(R"("_userID.lo32":1,"_userID.lo32":2)"),
       "ParseFmSlotPairIntegers: the userId (Lo32) has already been added"},
      {Slot(R"("_userID.lo32":1,"_userID.hi32":1,"_userID.hi32":2)"),
       "ParseFmSlotPairIntegers: the userId (Hi32) has already been added"},
      {Slot(R"("_items":[{"_orthography":1}])"),
       "ParseFmItem: token value type of _orthography is not STRING"},
      {Slot(R"("_items":[{"_conf":1}])"), "ParseFmItem: received INTEGER token with unknown key"},
  };
  for (const auto& [text, problem] : kCases) {
    SCOPED_TRACE(text);
    LineLog log;
    JSONFMSemResultBuilder builder;
    builder.SetLogger(&log);
    EXPECT_EQ(static_cast<bool>(builder.Parse(text)), problem.empty());
    std::vector<std::string> expected;
    // A failure logs exactly two lines, first the problem and then the whole text; a success logs
    // none.
    if (!problem.empty()) expected = {problem, "Parsing failed; JSON = " + text};
    ASSERT_EQ(log.lines.size(), expected.size());
    for (std::size_t i = 0; i != expected.size(); ++i) {
      // Looks for a part of the line only, as the logged line may hold more.
      EXPECT_NE(log.lines[i].find(expected[i]), std::string::npos) << log.lines[i];
    }
  }
}

// Of all ways to give a slot two or three parts of a value, few make sense.
TEST(JSONFMSemResultBuilderTest, ASlotHasOneValue) {
  // Stands for a part left out, so that three places also cover slots with one part or two.
  const std::string kNone;
  const std::string kParts[] = {
      kNone,
      R"(,"_value":1)",
      R"(,"_value":"a")",
      R"(,"_value":[1,2])",
      R"(,"_value":["a"])",
      R"(,"_value":["a",1])",
      R"(,"_value.hi32":1)",
      R"(,"_value.lo32":2)",
      R"(,"_value.hi32":[1])",
      R"(,"_value.lo32":[2])",
      R"(,"_value.lo32":[2,3])",
      R"(,"_value.lo32":["a"])",
  };
  // The combinations that must be read; all others must fail. Being multisets, they accept halves
  // in either order but not a part given twice. The two halves must both be numbers or both be
  // arrays of the same length.
  const std::set<std::multiset<std::string>> kValues = {{},
                                                        {kParts[1]},
                                                        {kParts[2]},
                                                        {kParts[3]},
                                                        {kParts[4]},
                                                        {kParts[6], kParts[7]},
                                                        {kParts[8], kParts[9]}};
  for (const std::string& first : kParts) {
    for (const std::string& second : kParts) {
      for (const std::string& third : kParts) {
        std::multiset<std::string> parts = {first, second, third};
        // Removes all copies at once, so a part counts the same wherever the gaps are.
        parts.erase(kNone);
        const std::string text = Slot(R"("_name":"s")" + first + second + third);
        ASSERT_EQ(static_cast<bool>(JSONFMSemResultBuilder().Parse(text)), kValues.contains(parts))
            << text;
      }
    }
  }
}

TEST(JSONFMSemResultBuilderTest, DamagedTextsEndInLogLines) {
  for (std::uint32_t seed = 1; seed <= 3000; ++seed) {
    TestRandom random(seed);
    std::string text = AnyResult(random)->BorrowJSONString();
    const auto place = Below(random, static_cast<std::uint32_t>(text.size()));
    if (Below(random, 3) == 0) {
      // Cuts off at least the last character, so the closing brace is always missing.
      text.resize(place);
    } else {
      // The new character may equal the old one or fall inside a string, so some of these texts
      // can still be read.
      text[place] = R"({}[]",:0a)"[Below(random, 9)];
    }
    LineLog log;
    JSONFMSemResultBuilder builder;
    builder.SetLogger(&log);
    const bool isRead = static_cast<bool>(builder.Parse(text));
    // Holds in both directions: no failure without a log line, and no log line for a text that was
    // read.
    ASSERT_EQ(isRead, log.lines.empty()) << "seed " << seed << ": " << text;
  }
}

}  // namespace
}  // namespace tessal
