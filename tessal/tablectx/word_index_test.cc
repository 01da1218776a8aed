/*
 * Builds fuzzy search indexes from small tables, opens the written bytes as a WordIndex and
 * compares its answers with those worked out straight from the table. MakeTable gives random
 * tables, Write and Open turn them into a reader, and ExpectedPlaces and DecodedPlaces bring table
 * and index into one form. Entries are numbered with the domains first and the rows behind them,
 * and the expected lists rely on that order. Further tests fix the stored numbers, damage the
 * bytes, replace one section, and check what the builder refuses.
 */
#include "tessal/tablectx/word_index.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <set>
#include <tuple>

#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/tablectx/compiler/fuzzy_index_builder.h"
#include "tessal/tablectx/fuzzy_search_params.h"
#include "tessal/tablectx/row_ranges.h"
#include "tessal/testing/random_fst.h"

namespace tessal {
namespace {

using Value = std::vector<std::uint32_t>;
using fst::TestRandom;

// A table as plain lists, with the words that name its columns.
struct WordTable {
  std::vector<std::uint32_t> keyWords;
  std::vector<std::vector<Value>> rows;  // by row, then by column
  struct Hint {
    std::uint32_t domain;
    std::uint32_t keyWord;
    Value words;
  };
  std::vector<Hint> hints;
  // The place in this list, not the value, becomes the entry number: with {90, 70, 80}, domain 80
  // is entry 2. A hint's domain must therefore be found here.
  std::vector<std::uint32_t> domainValues;
};

constexpr std::uint32_t kNbrWords = 40;

WordTable MakeTable(std::uint32_t seed, bool hasHints) {
  TestRandom random(seed);
  WordTable table;
  table.keyWords = {3, 17, 5};
  if (hasHints) table.domainValues = {90, 70, 80, 60, 61};
  // Lives outside the loop, so a column that isn't drawn anew keeps its value from the row before.
  // All three stay with a chance of 0.6 * 0.6 * 0.6, about one row in five.
  std::vector<Value> row(table.keyWords.size());
  for (std::uint32_t i = 0; i < 60; ++i) {
    // Equal rows in a row make ranges.
    for (Value& value : row) {
      if (random.Percent(60)) continue;
      // Lengths fall on both sides of 16, the longest for which ExpectedPlaces expects a known
      // position. Length 0 is possible too and gives no entries.
      value.resize(static_cast<std::size_t>(random.Percent(10) ? random.Between(14, 20)
                                                               : random.Between(0, 4)));
      for (std::uint32_t& word : value) {
        word = static_cast<std::uint32_t>(random.Between(0, kNbrWords - 1));
        // 7, 17, 27 and 37 move up by one, and 38 is still below kNbrWords. Hints draw from all 40
        // words and may bring them back.
        if (word % 10 == 7) ++word;  // some words stand nowhere
      }
    }
    table.rows.push_back(row);
  }
  // Key word 17 also names a column, so rows and hints meet there, while 8 occurs in hints only.
  // Braces evaluate from left to right, which keeps the draws of a seed in a fixed order.
  for (std::uint32_t i = 0; hasHints && i < 30; ++i) {
    // A kind of hints may have the name of a column.
    table.hints.push_back({table.domainValues[random() % 5],
                           random.Percent(50) ? 17u : 8u,
                           {random() % kNbrWords, random() % kNbrWords}});
  }
  return table;
}

struct IndexCase {
  std::uint32_t version;
  bool isCompressed;
  IndexLoading loadMode;
};

constexpr IndexCase kCases[] = {
    {1, false, IndexLoading::All},        {2, false, IndexLoading::All},
    {1, true, IndexLoading::All},         {2, true, IndexLoading::All},
    {1, true, IndexLoading::OnDemand},    {2, true, IndexLoading::OnDemand},
    {1, true, IndexLoading::LeastMemory}, {2, true, IndexLoading::LeastMemory}};

// Takes only the version and the compression from c; loadMode matters when the index is opened.
// The main table must come first, because the builder refuses an extra one before it.
std::vector<std::byte> Write(const WordTable& table, const IndexCase& c,
                             std::span<const std::uint32_t> remap = {}) {
  FuzzyIndexBuilder builder;
  builder.SetIndexVersion(c.version);
  builder.SetCompressed(c.isCompressed);
  builder.AddTable(FuzzyIndexBuilder::TableType::Main, table.keyWords);
  for (std::uint32_t row = 0; row < table.rows.size(); ++row) {
    builder.AddRowTokens(row, table.rows[row]);
  }
  if (!table.hints.empty()) {
    builder.AddTable(FuzzyIndexBuilder::TableType::Extra, std::vector<std::uint32_t>(3));
    for (const WordTable::Hint& hint : table.hints) {
      const std::vector<Value> row = {{hint.domain}, {hint.keyWord}, hint.words};
      builder.AddRowTokens(0, row);
    }
  }
  builder.Finish(remap, table.domainValues);
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource());
  builder.Write(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

BlockStreamReader Open(std::span<const std::byte> bytes) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  return {OpenMemoryReader(bytes, memory), memory};
}

// With 5 domains and 60 rows, row 2 is entry 7 of 65.
std::uint32_t NbrEntries(const WordTable& table) {
  return static_cast<std::uint32_t>(table.domainValues.size() + table.rows.size());
}

// Where each word stands: (key word, length, position) to entries, straight from the table.
using Places =
    std::map<std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>, std::set<std::uint32_t>>;

std::map<std::uint32_t, Places> ExpectedPlaces(const WordTable& table, std::uint32_t version) {
  std::map<std::uint32_t, Places> words;
  const auto nbrDomains = static_cast<std::uint32_t>(table.domainValues.size());
  const auto add = [&](std::uint32_t word, std::uint32_t key, std::size_t length,
                       std::size_t position, std::uint32_t entry) {
    // Version 1 tells no length or position, and version 2 none beyond 16 words. The second of
    // three words under key word 17 in row 2, behind 5 domains, gives (17, 3, 1) to entry 7 in
    // version 2, but (17, kUnknown, kUnknown) in version 1.
    if (version == 1 || length > 16) length = position = WordGroup::kUnknown;
    words[word][{key, length, position}].insert(entry);
  };
  for (std::uint32_t row = 0; row < table.rows.size(); ++row) {
    for (std::size_t column = 0; column < table.keyWords.size(); ++column) {
      const Value& value = table.rows[row][column];
      for (std::size_t i = 0; i < value.size(); ++i) {
        add(value[i], table.keyWords[column], value.size(), i, nbrDomains + row);
      }
    }
  }
  for (const WordTable::Hint& hint : table.hints) {
    const auto domain = std::ranges::find(table.domainValues, hint.domain);
    // A hint's words count one by one, each like a value of length 1, so both words of {2, 9} get
    // position 0.
    for (const std::uint32_t word : hint.words) {
      add(word, hint.keyWord, 1, 0,
          static_cast<std::uint32_t>(domain - table.domainValues.begin()));
    }
  }
  return words;
}

Places DecodedPlaces(std::span<const WordGroup> groups) {
  Places places;
  for (const WordGroup& group : groups) {
    // Groups with the same place join in one set, so their order and division don't count here.
    // The set is made even for a group without entries, which then fails the comparison.
    std::set<std::uint32_t>& entries = places[{group.keyWord, group.length, group.position}];
    for (const RowRange range : RowRangeView(group.entries)) {
      for (std::uint32_t entry = range.first; entry <= range.last; ++entry) entries.insert(entry);
    }
  }
  return places;
}

TEST(WordIndexTest, TellsWhereEachWordStands) {
  for (std::uint32_t seed = 0; seed < 20; ++seed) {
    const WordTable table = MakeTable(seed, seed % 2 == 1);
    for (const IndexCase& c : kCases) {
      SCOPED_TRACE(::testing::Message()
                   << "seed " << seed << ", version " << c.version << ", packed " << c.isCompressed
                   << ", mode " << static_cast<int>(c.loadMode));
      const std::vector<std::byte> bytes = Write(table, c);
      WordIndex index(Open(bytes), c.loadMode, NbrEntries(table));
      ASSERT_EQ(index.HasPackedKeys(), c.version == 2);
      auto expected = ExpectedPlaces(table, c.version);
      for (std::uint32_t word = 0; word < kNbrWords + 2; ++word) {
        const auto groups = index.GetGroups(word);
        ASSERT_EQ(DecodedPlaces(groups), expected[word]) << "word " << word;
        ASSERT_EQ(index.GetWordLength(word), expected[word].empty() ? 0 : 1);
        ASSERT_EQ(index.GetGroups(word).data(), groups.data()) << "decoded once";
      }
      index.ResetCache();
      ASSERT_EQ(DecodedPlaces(index.GetGroups(1)), expected[1]);
      ASSERT_TRUE(index.HasNoSuperWords());
    }
  }
}

TEST(WordIndexTest, KeepsTheOrderOfGroupsAndTheFormOfLists) {
  WordTable table;
  table.keyWords = {1};
  table.domainValues = {7, 8, 9};
  // Domains 7, 8 and 9 are entries 0, 1 and 2, and rows 0 to 7 are entries 3 to 10. Word 2 is
  // hinted for entries 0 and 1 under key word 1, and for 1 and 2 under key word 0.
  table.hints = {{7, 1, {2}}, {8, 1, {2}}, {8, 0, {2}}, {9, 0, {2}}};
  const Value longValue = {2, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3, 3};
  Value longerValue = longValue;
  longerValue.push_back(3);
  table.rows = {{{2}}, {{2}}, {{3, 2}}, {{2}}, {{2}}, {{2}}, {longerValue}, {longValue}};
  for (const bool isCompressed : {false, true}) {
    const std::vector<std::byte> bytes = Write(table, {2, isCompressed, IndexLoading::All});
    WordIndex index(Open(bytes), IndexLoading::OnDemand, NbrEntries(table));
    std::vector<std::pair<std::uint32_t, Value>> groups;
    for (const WordGroup& group : index.GetGroups(2)) {
      groups.push_back({group.key, {group.entries.begin(), group.entries.end()}});
    }
    // kRangeStart marks a first entry whose last one follows: 6 | kRangeStart, 8 means 6 to 8.
    // Domains 0 and 1 are marked this way, but rows 3 and 4 stand as plain numbers, which takes
    // the same space. The top byte of the key is 0 for a word alone and 0x11 for the second of
    // two. Of the long values the shorter comes first, so entry 10 stands before 9.
    const std::vector<std::pair<std::uint32_t, Value>> expected = {
        {0x00000000, {1 | kRangeStart, 2}},                            // two domains
        {0x00000001, {0 | kRangeStart, 1, 3, 4, 6 | kRangeStart, 8}},  // and two rows
        {0x11000001, {5}},
        {0xFE000001, {10}},  // long values of different lengths stay apart
        {0xFE000001, {9}},
    };
    EXPECT_EQ(groups, expected);
  }
}

// The example at the top of the builder.
TEST(WordIndexTest, IsStoredAsDocumented) {
  WordTable table;
  table.keyWords = {1};
  table.domainValues = {5};
  table.rows = {{{2}}, {{3, 2}}};
  std::vector<std::byte> bytes = Write(table, {2, false, IndexLoading::All});
  const auto section =
      Open(bytes).FetchSection(BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX, 0, 0x20100);
  const std::span<const std::uint32_t> words = section->as<std::uint32_t>();
  // Behind the 4 come the lists of words 0 to 3, each led by its size; words 0 and 1 have size 0.
  // Word 2 has 6 numbers: key 1 with one entry, 1 (row 0 behind one domain), and key 0x11000001
  // with one entry, 2. Word 3 has 3: key 0x01000001, as the first of two words, with one entry, 2.
  EXPECT_EQ(Value(words.begin(), words.end()),
            Value({3, 4, 0, 0, 6, 1, 1, 1, 0x11000001, 1, 2, 3, 0x01000001, 1, 2}));
}

// A changed byte may go unnoticed and give other lists, so the answers aren't compared with the
// table. Anything thrown that isn't an Error fails the test.
TEST(WordIndexTest, DamageGivesErrorsOrUsableLists) {
  const WordTable table = MakeTable(1, true);
  TestRandom random(5);
  for (const IndexCase& c : kCases) {
    const std::vector<std::byte> good = Write(table, c);
    for (int i = 0; i < 1500; ++i) {
      std::vector<std::byte> bytes = good;
      const std::size_t place = (random() | random() << 10) % bytes.size();
      // One file in ten is cut short, down to nothing if place is 0. In the others one byte is
      // sure to change, as the mask is 1 to 255 and never 0.
      if (i % 10 == 0) {
        bytes.resize(place);
      } else {
        bytes[place] ^= static_cast<std::byte>(1 + random() % 255);
      }
      try {
        WordIndex index(Open(bytes), c.loadMode, NbrEntries(table));
        for (std::uint32_t word = 0; word < kNbrWords; ++word) {
          // Caught for each word, so that one broken list doesn't keep the next words from being
          // tried on the same index.
          try {
            for (const WordGroup& group : index.GetGroups(word)) {
              ASSERT_TRUE(AreRowRanges(group.entries, NbrEntries(table)));
            }
          } catch (const Error&) {
          }
        }
      } catch (const Error&) {
      }
    }
  }
}

TEST(FuzzyIndexBuilderTest, StoresHowRowsWillBeSearched) {
  FuzzyIndexBuilder builder;
  builder.AddTable(FuzzyIndexBuilder::TableType::Main, Value{1});
  builder.Finish({}, {});
  // Set after Finish, so Write must take the parameters as they are when it runs. It runs twice
  // below and may not use them up.
  builder.Params().SetParam(kMaxFuzzyCandidates, 7);
  for (int i = 0; i < 2; ++i) {
    MemoryOutputStream out;
    BlockStreamWriter writer(out, std::pmr::new_delete_resource());
    builder.Write(writer);
    writer.Close();
    ParamDB params(std::pmr::new_delete_resource());
    AddFuzzySearchParams(params, true);
    params.LoadAllParamsFromBinaryBuffer(
        Open(out.bytes()).FetchSection(BINBLOCKCTX_SECTIONID_PARAMS, 0, 0x10000)->bytes());
    EXPECT_EQ(params.GetParam(kMaxFuzzyCandidates), 7u);
    EXPECT_EQ(params.GetParam(kEmptyColumnWord), 0xFFFFFFFFu);
  }
}

TEST(FuzzyIndexBuilderTest, RefusesWhatItCantTake) {
  const Value keyWords = {1};
  // One builder goes through all steps, so their order matters and a refused call must leave it
  // usable. The two failed AddTable calls may not count as tables, or SetIndexVersion(2) would
  // throw as it does once the main table is there.
  FuzzyIndexBuilder builder;
  EXPECT_THROW(builder.SetIndexVersion(3), NotSupportedError);
  EXPECT_THROW(builder.SetEmptyColumnWord(1), InternalError) << "index version 1";
  EXPECT_THROW(builder.AddTable(FuzzyIndexBuilder::TableType::Extra, Value(3)), ArgError);
  EXPECT_THROW(builder.AddTable(FuzzyIndexBuilder::TableType::Main, Value(65536)), LimitError);
  builder.SetIndexVersion(2);
  builder.AddTable(FuzzyIndexBuilder::TableType::Main, keyWords);
  EXPECT_THROW(builder.SetIndexVersion(2), StateError);
  EXPECT_THROW(builder.AddRowTokens(0, std::vector<Value>{Value(65536)}), LimitError);
  EXPECT_THROW(builder.AddTable(FuzzyIndexBuilder::TableType::Main, keyWords), ArgError);
  EXPECT_THROW(builder.AddTable(FuzzyIndexBuilder::TableType::Extra, Value(2)), ArgError);
  // Neither this nor the hint below may throw, though 0x1000000 needs more than 24 bits. The
  // refusal is expected from Finish, which gets domain 3 while the hint names 4.
  builder.AddRowTokens(0, std::vector<Value>{{0x1000000}});
  builder.AddTable(FuzzyIndexBuilder::TableType::Extra, Value(3));
  builder.AddRowTokens(0, std::vector<Value>{{4}, {0x1000000}, {5}});
  EXPECT_THROW(builder.Finish({}, Value{3}), InternalError) << "a hint at an unknown domain";
}

// Compilers from elsewhere say that "york" stands in "newyork", two letters behind its beginning.
TEST(WordIndexTest, KnowsInWhichOthersAWordStands) {
  const WordTable table = MakeTable(1, false);
  const std::vector<std::byte> written = Write(table, kCases[1]);
  const BlockStreamReader plain = Open(written);
  // The low 24 bits name the longer word and the top byte tells how far behind its beginning this
  // one stands: 5 | 2 << 24 is 0x02000005, word 5 at distance 2, and a plain 9 is distance 0.
  const std::map<std::uint32_t, std::vector<std::uint32_t>> superWords = {{3, {5 | 2 << 24, 9}},
                                                                          {7, {5}}};
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource(), plain.Type(), plain.Version());
  std::uint32_t nbrWords = 0;
  for (std::uint32_t i = 0; i < plain.NbrSections(); ++i) {
    const Section section = plain.OpenSectionAt(i);
    std::vector<std::byte> bytes(section.bytes().begin(), section.bytes().end());
    if (plain.GetSectionId(i) == BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_SUPERWORDS) {
      // The new lists must cover as many words as the old ones, so the number is taken over. Each
      // word then has a size and that many numbers, with size 0 where superWords has none.
      nbrWords = LoadLe<std::uint32_t>(bytes.data());
      ByteWriter lists;
      lists.U32(nbrWords);
      for (std::uint32_t word = 0; word < nbrWords; ++word) {
        const auto found = superWords.find(word);
        const auto list = found != superWords.end() ? found->second : std::vector<std::uint32_t>();
        lists.U32(static_cast<std::uint32_t>(list.size()));
        lists.Array<std::uint32_t>(list);
      }
      bytes.assign(lists.bytes().begin(), lists.bytes().end());
    }
    writer.WriteSection(plain.GetSectionId(i), section.version(), bytes);
  }
  writer.Close();
  EXPECT_TRUE(WordIndex(plain, IndexLoading::All, NbrEntries(table)).HasNoSuperWords());
  const WordIndex index(Open(out.bytes()), IndexLoading::All, NbrEntries(table));
  EXPECT_FALSE(index.HasNoSuperWords());
  ASSERT_GT(nbrWords, 9u);
  // Runs one past the last word, where the answer must be an empty list.
  for (std::uint32_t word = 0; word <= nbrWords; ++word) {
    const auto found = superWords.find(word);
    const auto list = found != superWords.end() ? found->second : std::vector<std::uint32_t>();
    EXPECT_TRUE(std::ranges::equal(index.GetSuperWords(word), list)) << word;
  }
}

}  // namespace
}  // namespace tessal
