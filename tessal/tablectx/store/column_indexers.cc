/*
 * Reads and writes the indexers that lead from a value to its rows. ReadIndexer() takes the kind
 * from the header and opens the sections this kind needs; a look-up then goes through the tree,
 * through the tree and a row list, or through ranges held in memory. The writers collect the
 * values row by row, sort them by value and write the header before the other sections. What a
 * look-up reads from the store is checked against the number of rows before the caller gets it.
 */
#include "tessal/tablectx/store/column_indexers.h"

#include <algorithm>
#include <array>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/store/column_value_tree.h"
#include "tessal/tablectx/store/column_value_tree_builder.h"
#include "tessal/tablectx/store/stored_part.h"

namespace tessal {
namespace {

constexpr SectionId BINBLOCKCOLUMNINDEXER_SECTIONID_HEADER = 0x73e48709;
constexpr SectionId BINBLOCKCOLUMNINDEXER_SECTIONID_TREE = 0x73e48711;
constexpr SectionId BINBLOCKCOLUMNINDEXER_SECTIONID_ROWLISTS = 0x73e48719;
constexpr SectionId BINBLOCKCOLUMNINDEXER_SECTIONID_RANGES = 0x73e48734;
constexpr StreamVersion kIndexerVersion = 0x10000;
constexpr char kInvalidSection[] = "Invalid indexer section";

constexpr std::uint32_t kUniqueValues = 1;
constexpr std::uint32_t kValueLists = 2;
constexpr std::uint32_t kValueRanges = 3;

constexpr std::uint32_t kFanout = 200;

class UniqueValueIndexer final : public StoredIndexer {
 public:
  UniqueValueIndexer(const Ref<RandomReader>& tree, std::uint32_t nbrRows)
      : tree_(tree), nbrRows_(nbrRows) {}

  void Lookup(std::uint32_t value, RowRanges& to) override {
    to.Clear();
    // The difference is unsigned, so a value below the offset wraps around to a large key. A key
    // that isn't in the tree leaves `to` empty.
    const auto row = tree_.Search(value - valueOffset());
    if (!row) return;
    CheckTable(*row < nbrRows_);
    to.Append(*row);
  }

 private:
  ColumnValueTree tree_;
  std::uint32_t nbrRows_;
};

class ListValueIndexer final : public StoredIndexer {
 public:
  ListValueIndexer(const Ref<RandomReader>& tree, const Ref<RandomReader>& lists,
                   std::uint32_t nbrRows)
      : tree_(tree), lists_(lists), nbrRows_(nbrRows) {}

  void Lookup(std::uint32_t value, RowRanges& to) override {
    to.Clear();
    const auto offset = tree_.Search(value - valueOffset());
    if (!offset) return;
    // The tree gave the byte offset of a list: first a count, then that many words. Both sums are
    // made in 64 bits, so neither can wrap around.
    const std::uint32_t count = lists_.ReadWord(*offset);
    const auto list = lists_.Read(std::uint64_t{*offset} + 4, std::uint64_t{count} * 4);
    const std::span<std::uint32_t> words = to.Overwrite(count);
    std::ranges::copy(list, std::as_writable_bytes(words).begin());
    // The words were read straight into `to`, so they are taken out again before the error is
    // thrown.
    if (!AreRowRanges(words, nbrRows_)) {
      to.Clear();
      throw DataError(kDamagedTable);
    }
  }

 private:
  ColumnValueTree tree_;
  StoredPart lists_;
  std::uint32_t nbrRows_;
};

class RangeValueIndexer final : public StoredIndexer {
 public:
  RangeValueIndexer(std::span<const std::byte> section, std::uint32_t nbrRows) {
    ByteReader reader(section, kInvalidSection);
    // A range takes 8 bytes, so a count of 3 needs 24 more. With fewer, ranges_ stays empty and no
    // value is found.
    const std::uint32_t count = reader.U32();
    // A table that isn't whole counts as none.
    if (count > reader.remaining() / sizeof(Range)) return;
    reader.ReadArray<Range>(count, ranges_);
    // The binary search in Lookup() relies on this order.
    reader.Check(std::ranges::is_sorted(ranges_, {}, &Range::first));
    for (const Range& range : ranges_) reader.Check(range.row < nbrRows);
  }

  void Lookup(std::uint32_t value, RowRanges& to) override {
    to.Clear();
    // `behind` is the first range that starts after the value, so the one before it holds the
    // value. With ranges from 10 and 20, 15 gives the row of the first and 25 that of the second,
    // while 5 lies before both and gets none.
    const auto behind = std::ranges::upper_bound(ranges_, value, {}, &Range::first);
    if (behind != ranges_.begin()) to.Append((behind - 1)->row);
  }

 private:
  struct Range {
    std::uint32_t first;
    std::uint32_t row;
  };
  std::vector<Range> ranges_;
};

Ref<RandomReader> OpenIndexerPart(const BlockStreamReader& stream, SectionId id) {
  auto part = stream.OpenRandomReader(id, 0, kIndexerVersion);
  if (part == nullptr) throw DataError(kInvalidSection);
  return part;
}

std::unique_ptr<StoredIndexer> OpenIndexer(const BlockStreamReader& stream, std::uint32_t kind,
                                           std::uint32_t nbrRows) {
  switch (kind) {
    case kUniqueValues:
      return std::make_unique<UniqueValueIndexer>(
          OpenIndexerPart(stream, BINBLOCKCOLUMNINDEXER_SECTIONID_TREE), nbrRows);
    case kValueLists:
      return std::make_unique<ListValueIndexer>(
          OpenIndexerPart(stream, BINBLOCKCOLUMNINDEXER_SECTIONID_TREE),
          OpenIndexerPart(stream, BINBLOCKCOLUMNINDEXER_SECTIONID_ROWLISTS), nbrRows);
    case kValueRanges:
      // Without its section, kind 3 ends like an unknown kind.
      if (const auto ranges =
              stream.FetchSection(BINBLOCKCOLUMNINDEXER_SECTIONID_RANGES, 0, kIndexerVersion)) {
        return std::make_unique<RangeValueIndexer>(ranges->bytes(), nbrRows);
      }
      [[fallthrough]];
    default:
      throw DataError(kInvalidSection);
  }
}

void WriteHeader(std::uint32_t kind, std::uint32_t column, BlockStreamWriter& to) {
  const std::array<std::uint32_t, 3> header{kind, column, IColumnSet::kIndexerTag};
  to.WriteSection(BINBLOCKCOLUMNINDEXER_SECTIONID_HEADER, kIndexerVersion,
                  std::as_bytes(std::span(header)));
}

// Sorts so that entries of one value keep their order.
void SortByKey(std::vector<ValueTreeEntry>& entries) {
  // WriteListIndexer() needs the stable order: it takes the first entry of a value for the place
  // where that value first appears.
  std::ranges::stable_sort(entries, {}, &ValueTreeEntry::key);
}

// Where the list of a value begins among all, and the place of its first row.
struct ValueList {
  std::uint32_t value;
  std::uint32_t firstPlace;
  // Points into the sorted places, which must not change while this is in use.
  std::span<const ValueTreeEntry> places;
};

}  // namespace

std::unique_ptr<StoredIndexer> ReadIndexer(const BlockStreamReader& stream, std::uint32_t nbrRows) {
  const auto section =
      stream.FetchSection(BINBLOCKCOLUMNINDEXER_SECTIONID_HEADER, 0, kIndexerVersion);
  if (!section) throw DataError(kInvalidSection);
  ByteReader header(section->bytes(), kInvalidSection);
  const std::uint32_t kind = header.U32();
  const std::uint32_t column = header.U32();
  const std::uint32_t tag = header.U32();
  auto indexer = OpenIndexer(stream, kind, nbrRows);
  indexer->column_ = column;
  indexer->tag_ = tag;
  return indexer;
}

void WriteUniqueIndexer(const ColumnRowStore& rows, std::uint32_t column, bool isPacked,
                        BlockStreamWriter& to) {
  std::vector<ValueTreeEntry> entries;
  CellCursor cells(rows, column);
  for (std::uint32_t row = 0; row < rows.GetNbrRows(); ++row) {
    const std::span values = cells.Next();
    // Rows with no value or several are left out, but Next() has still moved past them, so cells
    // and row numbers stay in step.
    if (values.size() == 1) entries.push_back({values[0], row});
  }
  SortByKey(entries);
  WriteHeader(kUniqueValues, column, to);
  to.WriteSection(BINBLOCKCOLUMNINDEXER_SECTIONID_TREE, kIndexerVersion,
                  BuildColumnValueTree(entries, kFanout, isPacked));
}

void WriteListIndexer(const ColumnRowStore& rows, std::uint32_t column, BlockStreamWriter& to) {
  // The values with their places, and for each place the row.
  std::vector<ValueTreeEntry> places;
  // A place is the running number of a value within the whole column. Rows {7, 5} and {5} give the
  // pairs (7, 0), (5, 1) and (5, 2), and here the rows 0, 0 and 1.
  std::vector<std::uint32_t> rowOf;
  CellCursor cells(rows, column);
  for (std::uint32_t row = 0; row < rows.GetNbrRows(); ++row) {
    for (const std::uint32_t value : cells.Next()) {
      places.push_back({value, static_cast<std::uint32_t>(rowOf.size())});
      rowOf.push_back(row);
    }
  }
  SortByKey(places);
  std::vector<ValueList> lists;
  for (auto first = places.begin(); first != places.end();) {
    // Equal values are neighbours now, with their lowest place in front. In the example, 5 has the
    // first place 1 and 7 the first place 0.
    const auto end =
        std::ranges::upper_bound(first, places.end(), first->key, {}, &ValueTreeEntry::key);
    lists.push_back({first->key, first->value, std::span(first, end)});
    first = end;
  }
  // Puts the lists in the order in which their values first appear, so 7 comes before 5. No two
  // lists share a first place, so this sort needn't be stable.
  std::ranges::sort(lists, {}, &ValueList::firstPlace);

  std::vector<ValueTreeEntry> offsets;
  std::vector<std::uint32_t> words;
  RowRanges listed;
  for (const ValueList& list : lists) {
    // Offsets count bytes: if the first list has w words, the second one begins at 4 * (1 + w).
    offsets.push_back({list.value, StoredOffset(4 * std::uint64_t{words.size()})});
    listed.Clear();
    for (const ValueTreeEntry& place : list.places) listed.Append(rowOf[place.value]);
    words.push_back(static_cast<std::uint32_t>(listed.words().size()));
    words.insert(words.end(), listed.words().begin(), listed.words().end());
  }
  // The lists were laid out by first appearance, but their offsets go into the tree by ascending
  // value.
  SortByKey(offsets);

  WriteHeader(kValueLists, column, to);
  // With fewer than 200 values, the fanout is just their number.
  const auto fanout = static_cast<std::uint32_t>(std::min<std::size_t>(kFanout, offsets.size()));
  to.WriteSection(BINBLOCKCOLUMNINDEXER_SECTIONID_TREE, kIndexerVersion,
                  BuildColumnValueTree(offsets, fanout, false));
  to.WriteSection(BINBLOCKCOLUMNINDEXER_SECTIONID_ROWLISTS, kIndexerVersion,
                  std::as_bytes(std::span<const std::uint32_t>(words)));
}

}  // namespace tessal
