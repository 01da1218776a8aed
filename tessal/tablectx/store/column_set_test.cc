// The stored form of column sets, written out by hand, and what their builder says.
#include "tessal/tablectx/store/column_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/store/column_set_builder.h"

namespace tessal {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;
using Words = std::vector<std::uint32_t>;

MemoryResource* const kMemory = std::pmr::new_delete_resource();
constexpr std::uint32_t kArray = ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY;
constexpr std::uint32_t kInteger = ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER;
constexpr std::uint32_t kSpeakable = ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE;

// Builds a set of rows, each a list of cells.
class SetMaker {
 public:
  // Uniqueness checks are switched on here, so the flags of a column alone decide whether it is
  // checked.
  SetMaker(std::vector<ColumnDefinition> columns, std::vector<std::uint32_t> flags)
      : builder_("t", true, [this](const std::string& text) { messages.push_back(text); }) {
    builder_.SetColumns(std::move(columns), std::move(flags));
  }
  // The callback points to it.
  SetMaker(const SetMaker&) = delete;
  // Passes on the builder's answer, so that tests can also try rows that it refuses.
  bool AddRow(const std::vector<Words>& cells) {
    TableRow row;
    row.Reset(static_cast<std::uint32_t>(cells.size()));
    for (std::uint32_t i = 0; i < cells.size(); ++i) {
      std::ranges::copy(cells[i], row.Add(i, cells[i].size()).begin());
    }
    return builder_.AddRow(row);
  }
  ColumnSetBuilder& builder() { return builder_; }

  std::vector<std::byte> Write(bool isPacked) {
    MemoryOutputStream out(kMemory);
    BlockStreamWriter writer(out, kMemory);
    builder_.Write(writer, isPacked);
    writer.Close();
    // Copies the bytes, since `out` ends with this call.
    return {out.bytes().begin(), out.bytes().end()};
  }

  // Stands before builder_, whose callback writes to it, so it is made first and destroyed last.
  std::vector<std::string> messages;

 private:
  ColumnSetBuilder builder_;
};

BlockStreamReader Read(std::span<const std::byte> bytes) {
  return BlockStreamReader(OpenMemoryReader(bytes, kMemory), kMemory);
}

// An empty cell becomes an empty list, so a comparison with the rows put in also covers the number
// of values in each cell.
std::vector<Words> RowOf(ColumnSet& set, std::uint32_t index) {
  TableRow row;
  EXPECT_TRUE(set.FetchEntry(index, row));
  std::vector<Words> cells;
  for (std::uint32_t i = 0; i < row.NbrColumns(); ++i)
    cells.emplace_back(row[i].begin(), row[i].end());
  return cells;
}

Words Lookup(ColumnSet& set, std::uint32_t column, std::uint32_t value) {
  RowRanges rows;
  // There must be an indexer for the column: the finder isn't checked for null.
  set.GetRowFinder(column)->Lookup(value, rows);
  return {rows.words().begin(), rows.words().end()};
}

Words WordsOf(const BlockStreamReader& stream, SectionId id) {
  // A section that isn't there makes value() throw, which fails the test.
  const Buffer section = stream.FetchSection(id, 0, 0x10000).value();
  EXPECT_EQ(section.size() % 4, 0u);
  return {section.as<std::uint32_t>().begin(), section.as<std::uint32_t>().end()};
}

std::string TextOf(const BlockStreamReader& stream, SectionId id) {
  const Buffer section = stream.FetchSection(id, 0, 0x10000).value();
  return {reinterpret_cast<const char*>(section.data()), section.size()};
}

std::vector<std::byte> WriteSmallSet(bool isPacked) {
  // The towns 1, 2, 1 repeat and get a list indexer. The ranks 5, 9, 7 all differ, which suits a
  // unique indexer and lets the column be the special one of the packed form.
  SetMaker maker({{"town", 0x02}, {"rank", 0x46}}, {kListIndexer, kUniqueIndexer});
  EXPECT_TRUE(maker.AddRow({{1}, {5}}));
  EXPECT_TRUE(maker.AddRow({{2}, {9}}));
  EXPECT_TRUE(maker.AddRow({{1}, {7}}));
  return maker.Write(isPacked);
}

TEST(ColumnSetTest, SectionsAreAsDescribed) {
  const std::vector<std::byte> bytes = WriteSmallSet(false);
  const BlockStreamReader stream = Read(bytes);
  EXPECT_EQ(stream.Type(), 0x6a38c684u);
  EXPECT_EQ(TextOf(stream, 0x73e48751), std::string("t\0", 2));
  EXPECT_THAT(WordsOf(stream, 0x74330e16), ElementsAre(2, 0x02, 0x46));
  EXPECT_EQ(TextOf(stream, 0x74330ead), std::string("town\0rank\0", 10));
  // Each row takes 4 count bytes and two values of 4 bytes, 12 in all, hence the places 0, 12, 24
  // and the end at 36. In 0x0101 the two low bytes are the counts, one value for each column, and
  // the two high ones fill the word.
  EXPECT_THAT(WordsOf(stream, 0x74330f42),
              ElementsAreArray({3u, 2u, 1u, 4u, 0u,  // rows, columns, 1, count bytes, flags
                                0u, 12u, 24u, 36u,   // where they begin
                                0x0101u, 1u, 5u, 0x0101u, 2u, 9u, 0x0101u, 1u, 7u}));

  // The indexer of "rank" comes first although "rank" is the second column, since Write goes by
  // kind before it goes by column.
  ASSERT_EQ(stream.NbrSections(0x74330fe8), 2u);
  const BlockStreamReader unique = stream.OpenSubStream(0x74330fe8, 0).value();
  // The second word is the column, here 1 for "rank" and below 0 for "town".
  EXPECT_THAT(WordsOf(unique, 0x73e48709), ElementsAre(1, 1, 0xFFFFFFFF));
  // Three words, then 401 for a count, room for 200 values and room for 200 rows. The count 3 is
  // followed by the values in ascending order, 5, 7, 9. Their rows 0, 2, 1 begin 200 words after
  // the first value, at word 204. Unused room stays zero.
  Words tree(3 + 401);
  std::ranges::copy(Words{1, 200, 1, 3, 5, 7, 9}, tree.begin());
  std::ranges::copy(Words{0, 2, 1}, tree.begin() + 4 + 200);
  EXPECT_EQ(WordsOf(unique, 0x73e48711), tree);

  const BlockStreamReader lists = stream.OpenSubStream(0x74330fe8, 1).value();
  EXPECT_THAT(WordsOf(lists, 0x73e48709), ElementsAre(2, 0, 0xFFFFFFFF));
  EXPECT_THAT(WordsOf(lists, 0x73e48711), ElementsAre(1, 2, 1, 2, 1, 2, 0, 12));
  // Each list is a count and its rows: town 1 is in the two rows 0 and 2, town 2 in the one row 1.
  // The first list takes three words, which gives the places 0 and 12 at the end of the section
  // above.
  EXPECT_THAT(WordsOf(lists, 0x73e48719), ElementsAre(2, 0, 2, 1, 1));
}

TEST(ColumnSetTest, PackedRowsAreAsDescribed) {
  const std::vector<std::byte> bytes = WriteSmallSet(true);
  constexpr std::uint32_t kNone = 0xFFFFFFFF;
  // The differences 4, 0 and 2 from the largest turn back into the ranks 5, 9 and 7. The thirteen
  // differences of 9 stand for 0 and fill the room for sixteen values.
  Words expected{3, 2, 20, 8, 4, 1,  // "rank" is the special column
                                     // Patterns 1, 0, 0; the largest is 9; 4 bits; 9 less 4, 0 and
                                     // 2, and 9 thirteen times; towns 1, 2, 1 in two bits each.
                 0x00000001, 0x00000000, 0x33240849, 0x33333333, 0x00003333,  //
                 0, 18,                                                       // the one block
                 128, 0, 1, 3, 1};
  expected.resize(expected.size() + 14 * 2);  // patterns that nobody needs
  for (const std::uint32_t word :
       Words{kNone, kNone, kNone, kNone, 20, 2, 1, 2, 0, 3, 4, 1, 3, 1, 3}) {
    expected.push_back(word);
  }
  EXPECT_EQ(WordsOf(Read(bytes), 0x74330f42), expected);

  // A single row with nothing beside the special column takes the first pattern without columns.
  SetMaker maker({{"rank", kInteger}}, {0});
  EXPECT_TRUE(maker.AddRow({{5}}));
  const std::vector<std::byte> oneRow = maker.Write(true);
  // Word 6 is the first one behind the six words of the header.
  EXPECT_EQ(WordsOf(Read(oneRow), 0x74330f42)[6], 1u);
}

TEST(ColumnSetTest, LargeIntegersSurvivePacking) {
  // The special column has room for values below 2^31; 0xFFFFFFFF has no room at all.
  for (const std::uint32_t large : {0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFEu, 0xFFFFFFFFu}) {
    SCOPED_TRACE(large);
    SetMaker maker({{"a", kInteger}, {"b", kInteger | kArray}}, {0, 0});
    // Column "a" has one value in each row, all different, so it is a candidate for the special
    // column as long as the large value fits. Column "b" has an empty cell, one with two values
    // and one with a single value. Whichever form Write settles on, the rows must come back
    // unchanged.
    const std::vector<std::vector<Words>> rows = {{{large}, {}}, {{3}, {large, 0}}, {{0}, {1}}};
    for (const auto& row : rows) EXPECT_TRUE(maker.AddRow(row));
    const std::vector<std::byte> bytes = maker.Write(true);
    ColumnSet set(Read(bytes), 0, IndexLoading::All);
    for (std::uint32_t row = 0; row < rows.size(); ++row) EXPECT_EQ(RowOf(set, row), rows[row]);
  }
}

TEST(ColumnSetTest, TextsOfTheSecondTableAreShifted) {
  // Four columns that differ in what the offset does to them: only "other" and "key" hold ids of
  // the second string table. "said" has texts of the first one, and "number" is no text at all.
  SetMaker maker({{"said", kSpeakable | 2}, {"other", 2}, {"key", 0x22}, {"number", kInteger | 2}},
                 {kListIndexer, kListIndexer, kUniqueIndexer, kListIndexer});
  EXPECT_TRUE(maker.AddRow({{4}, {5}, {6}, {7}}));
  const std::vector<std::byte> bytes = maker.Write(true);
  ColumnSet set(Read(bytes), 100, IndexLoading::All);
  EXPECT_EQ(RowOf(set, 0), (std::vector<Words>{{4}, {105}, {106}, {7}}));
  for (const auto& [column, value] : {std::pair(0u, 4u), {1u, 105u}, {2u, 106u}, {3u, 7u}}) {
    EXPECT_THAT(Lookup(set, column, value), ElementsAre(0));
    // Had an indexer applied the offset twice, or to a column that isn't shifted, these lookups
    // would find the row.
    EXPECT_THAT(Lookup(set, column, value + 100), IsEmpty());
  }
}

TEST(ColumnSetTest, TheBuilderRefusesRowsAndComplains) {
  const struct {
    std::uint32_t attributes;
    std::uint32_t flags;
    std::vector<Words> cells;
    std::vector<std::string> messages;
  } kCases[] = {
      {kInteger,
       kListIndexer,
       {{}, {}},
       {"Column 'c' will not be activatable because it has no data"}},
      {kInteger,
       kUniqueIndexer | kCheckUnique,
       {{}},
       {"WARNING:column 'c' will not be activatable because it has no data"}},
      {kInteger, kUniqueIndexer | kCheckUnique, {{3}, {}, {4}}, {}},
      {kInteger, kUniqueIndexer | kCheckUnique, {{3}, {4}, {3}}, {"Column is not unique."}},
      {kInteger | kArray,
       kListIndexer | kCheckUnique,
       {{3}, {4, 5}},
       {"Column uniqueness cannot be checked if the column contains sequences."}},
      {kInteger, kUniqueIndexer, {{3}, {3}}, {}},
  };
  for (const auto& c : kCases) {
    SetMaker maker({{"c", c.attributes}}, {c.flags});
    for (const Words& cell : c.cells) EXPECT_TRUE(maker.AddRow({cell}));
    const Words renumbering;
    // One table without entries takes CheckColumns through to its end and changes no value.
    const std::span<const std::uint32_t> tables[] = {renumbering};
    maker.builder().CheckColumns(tables);
    EXPECT_EQ(maker.messages, c.messages);
  }
  SetMaker maker({{"single", kInteger}, {"array", kInteger | kArray}}, {0, 0});
  // Two values are too many for a column that isn't an array, and 256 are too many even for one
  // that is. 255 is the most that a count byte can hold.
  EXPECT_FALSE(maker.AddRow({{1, 2}, {}}));
  EXPECT_FALSE(maker.AddRow({{1}, Words(256, 7)}));
  EXPECT_TRUE(maker.AddRow({{1}, Words(255, 7)}));
  // The two refused rows got no number.
  EXPECT_EQ(maker.builder().GetNbrRows(), 1u);
}

TEST(ColumnSetTest, OnlySimpleRowsHaveManyColumns) {
  // None and 128 columns are packed, and 129 are one too many. After the failed attempt the same
  // maker writes the simple form, which works because Write leaves the builder as it was.
  for (const std::uint32_t nbrColumns : {0u, 128u, 129u}) {
    SetMaker maker(std::vector(nbrColumns, ColumnDefinition{"c", kInteger}), Words(nbrColumns));
    std::vector<Words> row(nbrColumns);
    // The only value is in the last column, so it comes out wrong if a column is lost or
    // miscounted on the way.
    if (nbrColumns != 0) row.back() = {5};
    EXPECT_TRUE(maker.AddRow(row));
    if (nbrColumns > 128) {
      EXPECT_THROW(maker.Write(true), LimitError);
    }
    const std::vector<std::byte> bytes = maker.Write(nbrColumns <= 128);
    ColumnSet set(Read(bytes), 0, IndexLoading::All);
    EXPECT_EQ(RowOf(set, 0), row);
  }
}

// A column set with sections that the builder never writes.
std::vector<std::byte> HandMade(const Words& attributes, const std::vector<std::byte>& rows,
                                const Words& ranges) {
  // The result only points to the words. For a braced list these are a temporary that lives to the
  // end of the statement, long enough for the WriteSection call around it.
  const auto bytesOf = [](const Words& words) { return std::as_bytes(std::span(words)); };
  MemoryOutputStream out(kMemory);
  BlockStreamWriter writer(out, kMemory, 0x6a38c684, 0x10002);
  writer.WriteSection(0x73e48751, 0x10000, AsBytes("t", 2));
  writer.WriteSection(0x74330e16, 0x10000, bytesOf(attributes));
  // The fourth byte is the NUL that closes the literal, so this makes two full names, "a" and "b".
  writer.WriteSection(0x74330ead, 0x10000, AsBytes("a\0b", 4));
  writer.WriteSection(0x74330f42, 0x10000, rows);
  BlockStreamWriter indexer(writer.BeginSubStream(0x74330fe8, 0x10000), kMemory, 0x74330fe8,
                            0x10000);
  // An indexer of ranges for column 1, which is "b".
  indexer.WriteSection(0x73e48709, 0x10000, bytesOf({3, 1, 0xFFFFFFFF}));
  indexer.WriteSection(0x73e48734, 0x10000, bytesOf(ranges));
  indexer.Close();
  writer.EndSection();
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

TEST(ColumnSetTest, ReadsWhatTheCompilerNoLongerWrites) {
  ByteWriter rows;
  // Three rows, two columns, 4 count bytes, and both flags: 1 for places in memory and 2 for
  // types.
  for (const std::uint32_t word : {3u, 2u, 1u, 4u, 3u}) rows.U32(word);
  rows.U8(1);  // "a" has three bytes a value
  rows.U8(0);
  // Row 0 has 4 count bytes, one value of three bytes and one of four, 11 in all. Rows 1 and 2 are
  // nothing but count bytes, so they end at 15 and 19.
  for (const std::uint32_t place : {0u, 11u, 15u, 19u}) rows.U32(place);
  rows.U32(0x0101);
  rows.Bytes(AsBytes("\x03\x02\x01", 3));
  rows.U32(0x01020304);
  // The zero counts of the two empty rows.
  rows.Fill(8);
  const std::vector<std::byte> section(rows.bytes().begin(), rows.bytes().end());

  // Two ranges: from 10 on the row is 1, from 20 on it is 2. The attributes make "a" an integer
  // and "b" a text that is shifted, here by 1000.
  const std::vector<std::byte> bytes = HandMade({2, kInteger, 2}, section, {2, 10, 1, 20, 2});
  ColumnSet set(Read(bytes), 1000, IndexLoading::LeastMemory);
  EXPECT_EQ(RowOf(set, 0), (std::vector<Words>{{0x010203}, {0x01020304 + 1000}}));
  EXPECT_EQ(RowOf(set, 2), (std::vector<Words>{{}, {}}));
  // Ranges take the value as it is.
  EXPECT_THAT(Lookup(set, 1, 5), IsEmpty());
  // 15 lies between the two beginnings and belongs to the lower one. The 5 above lies before both
  // and finds nothing.
  EXPECT_THAT(Lookup(set, 1, 15), ElementsAre(1));
  EXPECT_THAT(Lookup(set, 1, 25), ElementsAre(2));
  // Column 1 has an indexer, but not one with this tag.
  EXPECT_EQ(set.GetRowFinder(1, 7), nullptr);

  // 127 is the largest attribute word that is accepted, and 128 below is the first with an unknown
  // bit. An index with no ranges may be opened too.
  const std::vector<std::byte> known = HandMade({2, 127, 0}, section, {0});
  EXPECT_NO_THROW(ColumnSet(Read(known), 0, IndexLoading::All));
  const std::vector<std::byte> unknown = HandMade({2, 128, 0}, section, {0});
  EXPECT_THROW(ColumnSet(Read(unknown), 0, IndexLoading::All), DataError);
  // The range leads to row 3, but the rows end at 2. This is noticed on opening, before a lookup
  // is made.
  const std::vector<std::byte> noRow = HandMade({2, 127, 0}, section, {1, 10, 3});
  EXPECT_THROW(ColumnSet(Read(noRow), 0, IndexLoading::All), DataError);
}

}  // namespace
}  // namespace tessal
