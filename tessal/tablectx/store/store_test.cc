// Stored tables answer like the plain ones from which they were made.
#include <gtest/gtest.h>

#include <algorithm>
#include <charconv>
#include <map>
#include <memory>
#include <optional>
#include <tuple>

#include "tessal/platform/block_stream.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/store/activation_indexer.h"
#include "tessal/tablectx/store/column_set.h"
#include "tessal/tablectx/store/column_set_builder.h"
#include "tessal/tablectx/store/merged_table_data.h"
#include "tessal/tablectx/store/table_data.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/plain_table.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();
constexpr SectionId kSetSection = 1;

// Hides that the bytes lie in memory.
class PiecewiseReader final : public RandomReader {
 public:
  explicit PiecewiseReader(Ref<RandomReader> source) : source_(std::move(source)) {}
  std::uint64_t Size() const noexcept override { return source_->Size(); }
  void ReadAt(std::uint64_t position, std::span<std::byte> to) override {
    source_->ReadAt(position, to);
    // Counted only after the read has succeeded, and for the whole request.
    bytesRead += to.size();
  }

  std::size_t bytesRead = 0;

 private:
  Ref<RandomReader> source_;
};

std::uint32_t NumberOf(const std::string& text) {
  // Stays 0 if the text doesn't begin with a number or if the number needs more than 32 bits.
  std::uint32_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

struct Form {
  bool isPacked;
  bool hasOtherStrings;  // a second string table
};

// The streams of a table: its texts, and one column set in a section.
std::vector<std::byte> Store(const PlainTable& table, const Form& form,
                             std::vector<std::string>* messages = nullptr) {
  TableStringBuilder first;
  TableStringBuilder others;
  ColumnSetBuilder set("main", true, [&](const std::string& text) {
    if (messages != nullptr) messages->push_back(text);
  });
  std::vector<ColumnDefinition> columns;
  std::vector<std::uint32_t> flags;
  for (const PlainTable::Column& column : table.columns) {
    columns.push_back({column.name, column.attributes});
    const bool isUnique = (column.attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_UNIQUE) != 0;
    const bool isActivatable = (column.attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE) != 0;
    // Columns that can't activate rows get no index, unique ones get an index that also checks
    // uniqueness, and the others one that lists rows.
    flags.push_back(!isActivatable ? 0 : isUnique ? kUniqueIndexer | kCheckUnique : kListIndexer);
  }
  set.SetColumns(columns, flags);
  TableRow row;
  for (const PlainTable::Row& cells : table.rows) {
    row.Reset(static_cast<std::uint32_t>(cells.size()));
    for (std::uint32_t column = 0; column < cells.size(); ++column) {
      const std::uint32_t attributes = table.columns[column].attributes;
      // Texts of the other kind go into the second table only if the form has one; the
      // renumberings and WriteTableData below must follow the same choice.
      const bool isOther = HoldsTexts(attributes) && TextKindOf(attributes) == TextKind::Other;
      TableStringBuilder& strings = isOther && form.hasOtherStrings ? others : first;
      std::ranges::transform(cells[column], row.Add(column, cells[column].size()).begin(),
                             [&](const std::string& text) {
                               return HoldsTexts(attributes) ? strings.AddString(text).id
                                                             : NumberOf(text);
                             });
    }
    EXPECT_TRUE(set.AddRow(row));
  }
  // Both builders have all texts by now. They are finished before their renumberings are taken,
  // and the set needs these before it is written, because its cells hold ids from AddString.
  first.Finish();
  others.Finish();
  std::vector<std::span<const std::uint32_t>> renumberings{first.GetRenumbering()};
  if (form.hasOtherStrings) renumberings.push_back(others.GetRenumbering());
  set.CheckColumns(renumberings);

  MemoryOutputStream out(kMemory);
  BlockStreamWriter writer(out, kMemory, 1, 1);
  WriteTableData(first, form.hasOtherStrings ? &others : nullptr, writer);
  BlockStreamWriter setWriter(writer.BeginSubStream(kSetSection, 1), kMemory);
  set.Write(setWriter, form.isPacked);
  // The inner stream lies in a section of the outer one, so it is closed before that section ends.
  setWriter.Close();
  writer.EndSection();
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

struct Access {
  IndexLoading mode;
  bool isInMemory;  // else the stream is read piece by piece
};
// Each loading mode is tried on a stream that is read piece by piece; memory is tried only with
// everything loaded.
constexpr Access kAccesses[] = {{IndexLoading::All, true},
                                {IndexLoading::All, false},
                                {IndexLoading::OnDemand, false},
                                {IndexLoading::LeastMemory, false}};

// Opens a stream from Store and translates ids and numbers back into texts, so that its answers
// can be compared with those of a PlainTable.
class StoredTable {
 public:
  StoredTable(std::span<const std::byte> bytes, const Access& access) {
    Ref<RandomReader> reader = OpenMemoryReader(bytes, kMemory);
    const auto piecewise = MakeRef<PiecewiseReader>(kMemory, reader);
    if (!access.isInMemory) reader = piecewise;
    const BlockStreamReader stream(reader, kMemory);
    // The strings are opened first, because the column set needs to know where the ids of the
    // other texts start.
    strings_.emplace(stream, access.mode == IndexLoading::All);
    const auto set = stream.OpenSubStream(kSetSection, 0);
    if (!set) throw DataError("No column set");
    set_.emplace(*set, strings_->GetOtherStart(), access.mode);
    // Counts what opening alone has read; later fetches don't change it. In memory the whole
    // stream counts as loaded.
    bytesLoaded_ = access.isInMemory ? bytes.size() : piecewise->bytesRead;
  }

  TableData& strings() { return *strings_; }
  ColumnSet& set() { return *set_; }
  std::size_t bytesLoaded() const { return bytesLoaded_; }

  std::optional<PlainTable::Row> FetchRow(std::uint32_t index) {
    if (!set_->FetchEntry(index, row_)) return std::nullopt;
    PlainTable::Row cells(row_.NbrColumns());
    for (std::uint32_t column = 0; column < cells.size(); ++column) {
      for (const std::uint32_t value : row_[column]) cells[column].push_back(TextOf(column, value));
    }
    return cells;
  }
  std::set<std::uint32_t> RowsWith(std::uint32_t column, const std::string& text) {
    const std::uint32_t attributes = set_->GetColumnAttributes(column);
    // Both branches become an optional, so the test below asks whether the text is known, not
    // whether the number is 0. A number is always looked up.
    const auto value = HoldsTexts(attributes) ? strings_->FindString(text, TextKindOf(attributes))
                                              : NumberOf(text);
    std::set<std::uint32_t> rows;
    IRowFinder* const finder = set_->GetRowFinder(column);  // null where no row has a value
    if (!value || finder == nullptr) return rows;
    finder->Lookup(*value, found_);
    for (const RowRange range : found_.View()) {
      // The last row belongs to the range: 3 to 5 gives the rows 3, 4 and 5.
      for (std::uint32_t row = range.first; row <= range.last; ++row) rows.insert(row);
    }
    return rows;
  }
  // Everything that there is, wherever it leads.
  void ReadAll() {
    std::string text;
    // Goes past the 60 rows of the table that is damaged below, so that rows behind the end are
    // asked for as well.
    for (std::uint32_t row = 0; row < 70; ++row) {
      if (!set_->FetchEntry(row, row_)) continue;
      for (std::uint32_t column = 0; column < row_.NbrColumns(); ++column) {
        for (const std::uint32_t value : row_[column]) {
          // Every value is tried as a text id, even in number columns. In a damaged table it may
          // be any number, and the calls must cope with it.
          if (strings_->FetchString(value, text)) strings_->FindString(text, TextKind::Speakable);
          if (IRowFinder* finder = set_->GetRowFinder(column)) finder->Lookup(value, found_);
        }
      }
    }
  }

 private:
  std::string TextOf(std::uint32_t column, std::uint32_t value) {
    // The inverse of NumberOf for plain decimal numbers, which lets cells of both sorts be
    // compared as texts.
    if (!HoldsTexts(set_->GetColumnAttributes(column))) return std::to_string(value);
    std::string text;
    EXPECT_TRUE(strings_->FetchString(value, text));
    return text;
  }

  std::optional<TableData> strings_;
  std::optional<ColumnSet> set_;
  std::size_t bytesLoaded_;
  TableRow row_;
  RowRanges found_;
};

// A failed ASSERT only leaves this function; a caller that wants to stop as well must check for
// it.
void ExpectEqual(StoredTable& stored, const PlainTable& table) {
  ASSERT_EQ(stored.set().GetNbrEntries(), table.rows.size());
  ASSERT_EQ(stored.set().GetNbrColumns(), table.columns.size());
  for (std::uint32_t row = 0; row < table.rows.size(); ++row) {
    ASSERT_EQ(stored.FetchRow(row), table.rows[row]) << "row " << row;
  }
  // The first row behind the end must be refused, not read.
  EXPECT_FALSE(stored.FetchRow(static_cast<std::uint32_t>(table.rows.size())));
  for (std::uint32_t column = 0; column < table.columns.size(); ++column) {
    ASSERT_EQ(stored.set().FindColumn(table.columns[column].name), column);
    if ((table.columns[column].attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE) == 0) {
      EXPECT_EQ(stored.set().GetRowFinder(column), nullptr);
      continue;
    }
    for (const std::string& value : table.ValuesOf(column)) {
      ASSERT_EQ(stored.RowsWith(column, value), table.RowsWith(column, value)) << value;
    }
    // Asks for something that is expected in no row. As a number it still fits into 32 bits, so
    // NumberOf passes it on instead of giving 0.
    EXPECT_TRUE(stored.RowsWith(column, "4000000000").empty());
  }
}

TEST(StoreTest, AnswersLikeThePlainTable) {
  // The fixed seed gives the same tables in each run, so a failing round can be repeated.
  fst::TestRandom random(1);
  for (int round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    const PlainTable table =
        MakePlainTable(random, {.nbrRows = random() % 300 + 1, .hasAnyBytes = random.Percent(30)});
    for (const Form& form :
         {Form{false, false}, Form{true, false}, Form{false, true}, Form{true, true}}) {
      // One stream serves all ways of access, so a difference between them can't come from the
      // writing.
      const std::vector<std::byte> bytes = Store(table, form);
      for (const Access& access : kAccesses) {
        StoredTable stored(bytes, access);
        ASSERT_NO_FATAL_FAILURE(ExpectEqual(stored, table));
      }
    }
  }
}

// The patterns in the blocks of packed rows, each named once.
std::set<std::uint32_t> PatternsIn(std::span<const std::byte> table) {
  // Reads the stored bytes directly, as the public classes don't tell which pattern a row has.
  const BlockStreamReader stream(OpenMemoryReader(table, kMemory), kMemory);
  const Buffer rows = stream.OpenSubStream(kSetSection, 0)
                          ->FetchSection(BINBLOCKCOLUMNSET_SECTIONID_COLUMNINDEX, 0, 0x10000)
                          .value();
  const std::span words = rows.as<std::uint32_t>();
  const std::uint32_t nbrRows = words[0];
  // The places begin behind the header of 24 bytes and the blocks, whose size is words[2]. The
  // blocks are padded to whole words, so the division is exact.
  const std::span places = words.subspan((24 + words[2]) / 4, words[3] / 4);
  std::set<std::uint32_t> patterns;
  for (std::uint32_t row = 0; row < nbrRows; ++row) {
    const auto byte =
        std::to_integer<std::uint32_t>(rows.data()[24 + places[row / 16] + row % 16 / 2]);
    patterns.insert(row % 2 == 0 ? byte & 15 : byte >> 4);
  }
  return patterns;
}

// Small tables never need some of what packed rows can do.
TEST(StoreTest, PackedRowsTakeTheirRarePaths) {
  constexpr std::uint32_t kInteger = ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER;
  PlainTable table;
  // The names of the first two columns let the writer link them, so their cells share one
  // dictionary.
  table.columns = {
      {"name", 0}, {"name_id64", ZR_FUZZYMATCHCTXCPL_COLUMN_INT64}, {"long", kInteger | 8}};
  for (int i = 0; i < 5; ++i) table.columns.push_back({"c" + std::to_string(i), kInteger});
  fst::TestRandom random(1);
  for (int row = 0; row < 1200; ++row) {
    // 32 ways to leave columns empty, of which only 14 can have patterns of their own.
    const std::uint32_t used = row % 50 == 0 ? random() % 32 : 3;
    // The first 1100 rows get 255 values each. The top bit is set in all of them, so they need 32
    // bits, and the lists come to 1100 * 255 * 4 = 1,122,000 bytes.
    PlainTable::Row cells(8);
    if (random.Percent(70)) cells[0] = {"n" + std::to_string(row % 7)};
    if (random.Percent(70)) cells[1] = {"1" + std::to_string(row % 5)};
    // Its lists need a dictionary of more than a million bytes.
    for (int i = 0; row < 1100 && i < 255; ++i)
      cells[2].push_back(std::to_string(random() | 1u << 31));
    for (std::uint32_t i = 0; i < 5; ++i) {
      if ((used >> i & 1) != 0) cells[3 + i] = {"7"};
    }
    // Like the row before in all but one column.
    if (row % 4 == 1 && row < 1100) {
      // The long lists differ from row to row, which makes theirs the varying column, and keeping
      // the new list makes this row a repeated one. Row 1, 5, 9 or 13 of a block is never its
      // first, where repeating isn't allowed.
      const PlainTable::Cell changed = cells[2];
      cells = table.rows.back();
      cells[2] = changed;
    }
    table.rows.push_back(cells);
  }
  const std::vector<std::byte> bytes = Store(table, {true, true});
  const std::set<std::uint32_t> patterns = PatternsIn(bytes);
  // PatternsIn looks only at real rows, so a 0 comes from a repeated row and not from the filling
  // of the last block.
  EXPECT_TRUE(patterns.contains(0));
  EXPECT_TRUE(patterns.contains(15));
  for (const Access& access : kAccesses) {
    StoredTable stored(bytes, access);
    ExpectEqual(stored, table);
    // The big dictionary must stay in the stream unless everything is to be loaded.
    EXPECT_EQ(stored.bytesLoaded() < 1'000'000, access.mode != IndexLoading::All);
  }
}

TEST(StoreTest, FetchingRowsAllocatesNothing) {
  fst::TestRandom random(2);
  const PlainTable table = MakePlainTable(random, {.nbrRows = 500});
  for (const bool isPacked : {false, true}) {
    const std::vector<std::byte> bytes = Store(table, {isPacked, true});
    for (const Access& access : kAccesses) {
      StoredTable stored(bytes, access);
      TableRow row;
      const auto fetchAll = [&] {
        for (std::uint32_t i = 0; i < 500; ++i) ASSERT_TRUE(stored.set().FetchEntry(i, row));
      };
      // The first pass may allocate, while the row and the table's buffers grow to what the
      // largest row needs. The second pass fetches the same rows and must do with that.
      fetchAll();
      const std::size_t before = testing::GlobalAllocations();
      fetchAll();
      EXPECT_EQ(testing::GlobalAllocations(), before);
    }
  }
}

// Whatever the damage does, it ends in an error or in a table that can be read, and takes no more
// memory than some times the stream.
TEST(StoreTest, DamagedTablesGiveErrorsOrTables) {
  fst::TestRandom random(3);
  const PlainTable table = MakePlainTable(random, {.nbrRows = 60});
  std::map<bool, int> outcomes;
  for (const Form& form : {Form{false, false}, Form{true, true}}) {
    const std::vector<std::byte> sound = Store(table, form);
    for (int round = 0; round < 3000; ++round) {
      std::vector<std::byte> damaged = sound;
      // Changes one to three bytes. Half of the new ones are 0xFF, since all bits set gives the
      // largest sizes and the marks for no value or no column.
      for (std::uint32_t i = random() % 3 + 1; i != 0; --i) {
        damaged[random() % damaged.size()] =
            static_cast<std::byte>(random.Percent(50) ? random() : 0xFF);
      }
      // Cuts off the end now and then, possibly down to an empty stream.
      if (random.Percent(5)) damaged.resize(random() % damaged.size());
      const std::size_t before = testing::GlobalBytes();
      bool isSound = true;
      try {
        StoredTable stored(damaged, kAccesses[random() % std::size(kAccesses)]);
        // Measured before any row is read, so it limits what opening allocates: a damaged size
        // mustn't be believed before it is checked against the stream.
        ASSERT_LT(testing::GlobalBytes() - before, 50 * sound.size());
        stored.ReadAll();
      } catch (const Error&) {
        isSound = false;
      }
      ++outcomes[isSound];
    }
  }
  // There are 6000 rounds. If nearly all ended alike, the damage would be too weak or too strong
  // to test both outcomes.
  EXPECT_GT(outcomes[true], 500);
  EXPECT_GT(outcomes[false], 500);
}

// Merged tables, a few or many, and the plain one that has all their rows.
class MergedTables {
 public:
  explicit MergedTables(fst::TestRandom& random) {
    const std::uint32_t nbrParts = random.Percent(50) ? 3 : 12;
    for (std::uint32_t part = 0; part < nbrParts; ++part) {
      const PlainTable table =
          MakePlainTable(random, {.nbrRows = random() % 40 + 1, .nbrWords = 8});
      // The parts are taken to have the same columns, so those of the last one stand for all.
      all.columns = table.columns;
      all.rows.insert(all.rows.end(), table.rows.begin(), table.rows.end());
      if (random.Percent(20)) {
        // One that couldn't stay.
        const auto bytes = Store(MakePlainTable(random, {.nbrRows = 5}), {true, true});
        StoredTable passing(bytes, kAccesses[0]);
        // The part is removed before its table goes out of scope and before the next one is added,
        // since only the last can be removed. Indexing in between makes sure that the index
        // forgets its texts too.
        strings.AddPart(passing.strings());
        strings.IndexTexts();
        strings.RemoveLastPart();
      }
      streams_.push_back(Store(table, {random.Percent(50), random.Percent(70)}));
      parts.push_back(std::make_unique<StoredTable>(streams_.back(), kAccesses[0]));
      // Strings and rows are added in step, so that a part has the same number in both.
      strings.AddPart(parts.back()->strings());
      rows.AddPart(parts.back()->set(), 0);
    }
    // Answers must be the same with and without the index, so both cases occur.
    if (random.Percent(70)) strings.IndexTexts();
  }

  // Where each part has the text.
  std::vector<TableOccurrence> FindInParts(const std::string& text, TextKind kind) {
    std::vector<TableOccurrence> places;
    for (std::uint32_t part = 0; part < parts.size(); ++part) {
      // Asks each part by itself, which gives the expected places without using the merged data.
      if (const auto id = parts[part]->strings().FindString(text, kind)) {
        places.push_back({part, *id});
      }
    }
    return places;
  }

  PlainTable all;
  std::vector<std::unique_ptr<StoredTable>> parts;
  MergedTableData strings;
  // Takes the strings by reference and so is declared after them.
  ActivationIndexer rows{strings};

 private:
  // When this vector grows, the inner ones are moved and their bytes stay in place for the tables
  // that read them.
  std::vector<std::vector<std::byte>> streams_;
};

TEST(StoreTest, MergedTablesAnswerLikeOne) {
  fst::TestRandom random(4);
  for (int round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    MergedTables merged(random);
    // Equal texts have equal ids, as far as they are of one kind.
    std::map<std::pair<TextKind, std::string>, std::uint32_t> ids;
    std::vector<TableOccurrence> places;
    // Checks an id in all directions before giving its text: from id to text and back, against
    // earlier ids of the same text, and against the places in the parts.
    const auto textOf = [&](std::uint32_t id, TextKind kind) {
      std::string text;
      EXPECT_TRUE(merged.strings.FetchString(id, text));
      EXPECT_EQ(merged.strings.FindString(text, kind), id);
      // try_emplace keeps the first id seen for this kind and text, so a second, different id
      // shows up here.
      EXPECT_EQ(ids.try_emplace({kind, text}, id).first->second, id);
      merged.strings.FindOccurrences(id, kind, places);
      EXPECT_EQ(places, merged.FindInParts(text, kind));
      return text;
    };

    TableRow row;
    ASSERT_EQ(merged.rows.GetNbrEntries(), merged.all.rows.size());
    for (std::uint32_t i = 0; i < merged.all.rows.size(); ++i) {
      ASSERT_TRUE(merged.rows.FetchEntry(i, row));
      for (std::uint32_t column = 0; column < merged.all.columns.size(); ++column) {
        const std::uint32_t attributes = merged.all.columns[column].attributes;
        PlainTable::Cell cell;
        for (const std::uint32_t value : row[column]) {
          cell.push_back(HoldsTexts(attributes) ? textOf(value, TextKindOf(attributes))
                                                : std::to_string(value));
        }
        ASSERT_EQ(cell, merged.all.rows[i][column]);
      }
    }
    // The end is that of all parts together, not of the last one.
    EXPECT_FALSE(merged.rows.FetchEntry(merged.rows.GetNbrEntries(), row));
  }
}

TEST(StoreTest, OnlyAlikeTablesAreMerged) {
  fst::TestRandom random(5);
  const PlainTable first = MakePlainTable(random, {.nbrRows = 4});
  PlainTable flagged = first;
  // Flips just this attribute, so the table differs from the first in nothing else that is
  // compared.
  flagged.columns[1].attributes ^= ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE;
  PlainTable renamed = first;
  renamed.columns[1].name += "s";
  const PlainTable narrower = MakePlainTable(random, {.nbrRows = 4, .nbrDomains = 0});

  MergedTableData strings;
  ActivationIndexer merged(strings);
  const std::vector<std::byte> bytes = Store(first, {true, true});
  StoredTable stored(bytes, kAccesses[0]);
  merged.AddPart(stored.set(), 0);
  const struct {
    const PlainTable& table;
    std::uint32_t ignored;  // attributes
    bool isAlike;
  } kCases[] = {{flagged, 0, false}, {flagged, 2, true}, {renamed, 2, false}, {narrower, 2, false}};
  for (const auto& [table, ignored, isAlike] : kCases) {
    const std::vector<std::byte> otherBytes = Store(table, {true, true});
    StoredTable other(otherBytes, kAccesses[0]);
    EXPECT_EQ(merged.IsCompatible(other.set(), ignored), isAlike);
    if (!isAlike) {
      // AddPart must check for itself and not rely on the caller having asked IsCompatible.
      EXPECT_THROW(merged.AddPart(other.set(), ignored), InternalError);
    }
  }
  // Refused parts must leave no trace. The alike table was only asked about, so the first part is
  // still the only one.
  EXPECT_EQ(merged.GetNbrParts(), 1u);
  EXPECT_THROW(merged.GetRowFinder(0), NotSupportedError);
}

}  // namespace
}  // namespace tessal
