// Stored tables answer like the plain ones from which they were made.
#include <gtest/gtest.h>

#include <algorithm>
#include <charconv>
#include <memory>
#include <optional>

#include "platform/block_stream.h"
#include "platform/error.h"
#include "tablectx/plain_table.h"
#include "tablectx/store/column_set.h"
#include "tablectx/store/column_set_builder.h"
#include "tablectx/store/table_data.h"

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
  }

 private:
  Ref<RandomReader> source_;
};

std::uint32_t NumberOf(const std::string& text) {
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
    flags.push_back(!isActivatable ? 0 : isUnique ? kUniqueIndexer | kCheckUnique : kListIndexer);
  }
  set.SetColumns(columns, flags);
  TableRow row;
  for (const PlainTable::Row& cells : table.rows) {
    row.Reset(static_cast<std::uint32_t>(cells.size()));
    for (std::uint32_t column = 0; column < cells.size(); ++column) {
      const std::uint32_t attributes = table.columns[column].attributes;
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
  setWriter.Close();
  writer.EndSection();
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

struct Access {
  IndexLoading mode;
  bool isInMemory;  // else the stream is read piece by piece
};
constexpr Access kAccesses[] = {{IndexLoading::All, true},
                                {IndexLoading::All, false},
                                {IndexLoading::OnDemand, false},
                                {IndexLoading::LeastMemory, false}};

class StoredTable {
 public:
  StoredTable(std::span<const std::byte> bytes, const Access& access) {
    Ref<RandomReader> reader = OpenMemoryReader(bytes, kMemory);
    if (!access.isInMemory) reader = MakeRef<PiecewiseReader>(kMemory, reader);
    const BlockStreamReader stream(reader, kMemory);
    strings_.emplace(stream, access.mode == IndexLoading::All);
    const auto set = stream.OpenSubStream(kSetSection, 0);
    if (!set) throw DataError("No column set");
    set_.emplace(*set, strings_->GetOtherStart(), access.mode);
  }

  TableData& strings() { return *strings_; }
  ColumnSet& set() { return *set_; }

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
    const auto value = HoldsTexts(attributes) ? strings_->FindString(text, TextKindOf(attributes))
                                              : NumberOf(text);
    std::set<std::uint32_t> rows;
    if (!value) return rows;
    set_->FindIndexer(column)->Lookup(*value, found_);
    for (const RowRange range : found_.View()) {
      for (std::uint32_t row = range.first; row <= range.last; ++row) rows.insert(row);
    }
    return rows;
  }

 private:
  std::string TextOf(std::uint32_t column, std::uint32_t value) {
    if (!HoldsTexts(set_->GetColumnAttributes(column))) return std::to_string(value);
    std::string text;
    EXPECT_TRUE(strings_->FetchString(value, text));
    return text;
  }

  std::optional<TableData> strings_;
  std::optional<ColumnSet> set_;
  TableRow row_;
  RowRanges found_;
};

void ExpectEqual(StoredTable& stored, const PlainTable& table) {
  ASSERT_EQ(stored.set().GetNbrEntries(), table.rows.size());
  ASSERT_EQ(stored.set().GetNbrColumns(), table.columns.size());
  for (std::uint32_t row = 0; row < table.rows.size(); ++row) {
    ASSERT_EQ(stored.FetchRow(row), table.rows[row]) << "row " << row;
  }
  EXPECT_FALSE(stored.FetchRow(static_cast<std::uint32_t>(table.rows.size())));
  for (std::uint32_t column = 0; column < table.columns.size(); ++column) {
    ASSERT_EQ(stored.set().FindColumn(table.columns[column].name), column);
    if ((table.columns[column].attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE) == 0) {
      EXPECT_EQ(stored.set().FindIndexer(column), nullptr);
      continue;
    }
    for (const std::string& value : table.ValuesOf(column)) {
      ASSERT_EQ(stored.RowsWith(column, value), table.RowsWith(column, value)) << value;
    }
    EXPECT_TRUE(stored.RowsWith(column, "4000000000").empty());
  }
}

TEST(StoreTest, AnswersLikeThePlainTable) {
  fst::TestRandom random(1);
  for (int round = 0; round < 40; ++round) {
    SCOPED_TRACE(round);
    const PlainTable table =
        MakePlainTable(random, {.nbrRows = random() % 300 + 1, .hasAnyBytes = random.Percent(30)});
    for (const Form& form :
         {Form{false, false}, Form{true, false}, Form{false, true}, Form{true, true}}) {
      const std::vector<std::byte> bytes = Store(table, form);
      for (const Access& access : kAccesses) {
        StoredTable stored(bytes, access);
        ASSERT_NO_FATAL_FAILURE(ExpectEqual(stored, table));
      }
    }
  }
}

}  // namespace
}  // namespace tessal
