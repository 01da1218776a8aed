/*
 * Packs rows in memory and then writes them as one section. The constructor does all the work, and
 * its steps build on each other: id columns are linked to text columns, cells become codes, the
 * special and the varying column are chosen, rows are grouped into patterns, and blocks are filled
 * with bits. A mask says in which columns a row has codes, and the layout made from it gives the
 * order and width of the fields. Write only puts a header and the tables around the finished
 * blocks.
 */
#include "tessal/tablectx/store/packed_row_writer.h"

#include <algorithm>
#include <array>
#include <bit>
#include <functional>
#include <map>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/bits.h"
#include "tessal/tablectx/store/column_packer.h"
#include "tessal/tablectx/store/packed_rows.h"
#include "tessal/tablectx/store/stored_rows.h"

namespace tessal {
namespace {

// Reserved: ChoosePatterns gives no group of rows this number, so in a block it can only mean a
// repeated row or a slot behind the last row.
constexpr std::uint32_t kRepeated = 0;
// For rows that have a pattern of their own: all columns that these have.
constexpr std::uint32_t kRarePatterns = 15;

// Arrays are excluded because a linked list has room for just one integer before its texts.
bool CanBeIdColumn(std::uint32_t attributes) noexcept {
  constexpr std::uint32_t kIntegers =
      ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER | ZR_FUZZYMATCHCTXCPL_COLUMN_INT64;
  constexpr std::uint32_t kOthers =
      ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE | ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY;
  return (attributes & kIntegers) != 0 && (attributes & kOthers) == 0;
}

// An INT64 column can be the id side of a link but never the text side, whatever HoldsTexts says
// of it.
bool HasTexts(std::uint32_t attributes) noexcept {
  return HoldsTexts(attributes) && (attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_INT64) == 0;
}

class PackedRowWriter {
 public:
  PackedRowWriter(const ColumnRowStore& rows, std::span<const ColumnDefinition> columns);

  void Write(BlockStreamWriter& to) const;

 private:
  void LinkColumns(std::span<const ColumnDefinition> definitions);
  void ChooseColumns();
  void ChoosePatterns();
  ColumnMask MaskOf(std::uint32_t row) const;
  bool IsRepeated(std::uint32_t row) const;
  void PackBlocks();
  void PackSpecialValues(std::uint32_t firstRow);
  void PackRow(std::uint32_t row, std::uint32_t pattern);

  std::uint32_t nbrRows_;
  // kNoColumn here means that the column isn't an id column and has codes of its own.
  std::vector<std::uint32_t> textColumns_;  // of each id column, and the other way round
  std::vector<std::uint32_t> idColumns_;
  std::vector<PackedCells> cells_;  // an id column has no codes
  std::uint32_t specialColumn_ = kNoColumn;
  std::uint32_t varyingColumn_ = kNoColumn;  // the one with most different lists

  std::array<ColumnMask, kNbrPatterns> masks_;
  std::array<std::uint32_t, kNbrPatterns> nbrRowsOf_{};
  std::array<PatternLayout, kNbrPatterns> layouts_;
  // Never kRepeated, even where the block says so: IsRepeated needs the real pattern of the row
  // before.
  std::vector<std::uint8_t> patterns_;  // of each row
  BitWriter blocks_;
  std::vector<std::uint32_t> places_;
};

PackedRowWriter::PackedRowWriter(const ColumnRowStore& rows,
                                 std::span<const ColumnDefinition> columns)
    : nbrRows_(rows.GetNbrRows()),
      textColumns_(columns.size(), kNoColumn),
      idColumns_(columns.size(), kNoColumn) {
  // Must come before any mask is made, as ColumnMask has 128 bits and doesn't check the column
  // number.
  if (columns.size() > kMaxPackedColumns) throw LimitError("Too many columns must be <= 128");
  LinkColumns(columns);
  for (std::uint32_t column = 0; column < columns.size(); ++column) {
    const bool isOwner = textColumns_[column] == kNoColumn;
    cells_.push_back(isOwner ? PackCells(rows, column, idColumns_[column]) : PackedCells());
  }
  // Needs a second pass, because a text column may stand behind its id column and is packed only
  // then. The copied record names the text column as owner, which keeps the id column out of the
  // layouts.
  for (std::uint32_t column = 0; column < columns.size(); ++column) {
    const std::uint32_t owner = textColumns_[column];
    if (owner != kNoColumn) cells_[column].packed = cells_[owner].packed;
  }
  ChooseColumns();
  ChoosePatterns();
  PackBlocks();
}

void PackedRowWriter::LinkColumns(std::span<const ColumnDefinition> definitions) {
  const auto nbrColumns = static_cast<std::uint32_t>(definitions.size());
  const auto findIdColumn = [&](const std::string& name) {
    // The suffix decides before the position: if both "name_id" and "name_id64" are suitable,
    // "name" gets "name_id", even when the other stands first.
    for (const std::string_view suffix : {"_id", "_id64"}) {
      for (std::uint32_t column = 0; column < nbrColumns; ++column) {
        if (definitions[column].name == name + std::string(suffix) &&
            CanBeIdColumn(definitions[column].attributes)) {
          return column;
        }
      }
    }
    return kNoColumn;
  };
  for (std::uint32_t column = 0; column < nbrColumns; ++column) {
    if (!HasTexts(definitions[column].attributes)) continue;
    const std::uint32_t idColumn = findIdColumn(definitions[column].name);
    // Two columns may have one name.
    if (idColumn == kNoColumn || textColumns_[idColumn] != kNoColumn) continue;
    idColumns_[column] = idColumn;
    textColumns_[idColumn] = column;
  }
}

void PackedRowWriter::ChooseColumns() {
  const auto nbrColumns = static_cast<std::uint32_t>(cells_.size());
  const auto special = std::ranges::find_if(cells_, &PackedCells::isSpecial);
  if (special != cells_.end()) {
    specialColumn_ = static_cast<std::uint32_t>(special - cells_.begin());
  }
  // Starting from 0 with a strict comparison, the first of equal columns wins, and a column
  // without lists is never chosen. If there is none, varyingColumn_ stays kNoColumn and no row is
  // stored as repeated.
  std::uint32_t mostLists = 0;
  for (std::uint32_t column = 0; column < nbrColumns; ++column) {
    if (column == specialColumn_ || textColumns_[column] != kNoColumn) continue;
    if (cells_[column].packed.nbrLists > mostLists) {
      mostLists = cells_[column].packed.nbrLists;
      varyingColumn_ = column;
    }
  }
}

ColumnMask PackedRowWriter::MaskOf(std::uint32_t row) const {
  ColumnMask mask;
  for (std::uint32_t column = 0; column < cells_.size(); ++column) {
    // The special column is stored for each row in any case, and an id column has no codes to look
    // at; its bit is set together with that of its text column.
    if (column == specialColumn_ || textColumns_[column] != kNoColumn) continue;
    if (cells_[column].codes[row] == PackedCells::kNoCode) continue;
    mask.Add(column);
    if (idColumns_[column] != kNoColumn) mask.Add(idColumns_[column]);
  }
  return mask;
}

// The 14 most frequent masks get patterns of their own, the others share one.
void PackedRowWriter::ChoosePatterns() {
  // The map orders the masks, and the stable sort keeps this order among equally frequent ones, so
  // the same rows give the same patterns each time.
  std::map<ColumnMask, std::uint32_t> nbrRows;
  for (std::uint32_t row = 0; row < nbrRows_; ++row) ++nbrRows[MaskOf(row)];
  std::vector<std::pair<ColumnMask, std::uint32_t>> groups(nbrRows.begin(), nbrRows.end());
  std::ranges::stable_sort(groups, std::greater<>(), &std::pair<ColumnMask, std::uint32_t>::second);

  std::map<ColumnMask, std::uint8_t> patternOf;
  // A mask that only one row has isn't worth a pattern. The groups are sorted by falling count, so
  // those counted here are the first ones.
  const auto nbrGroups = static_cast<std::uint32_t>(
      std::ranges::count_if(groups, [](const auto& group) { return group.second > 1; }));
  const std::uint32_t nbrOwn = std::min(nbrGroups, kRarePatterns - 1);
  // With groups of 50, 20, 3, 1 and 1 rows, nbrOwn is 3: the first group gets pattern 3, the
  // second 1, the third 2, and both single rows get 15.
  for (std::uint32_t i = 0; i < groups.size(); ++i) {
    // The most frequent one comes last.
    const std::uint32_t pattern = i >= nbrOwn ? kRarePatterns : i == 0 ? nbrOwn : i;
    // Pattern 15 collects the columns of all its groups. Its rows therefore also have fields for
    // columns in which they are empty.
    masks_[pattern].Add(groups[i].first);
    nbrRowsOf_[pattern] += groups[i].second;
    patternOf[groups[i].first] = static_cast<std::uint8_t>(pattern);
  }
  // A pattern that nobody needed has no columns, like a row without values.
  const auto withoutValues = patternOf.find(ColumnMask());
  // In pattern 15 a row without values would still spend bits on every field. If nbrOwn is below
  // 14, the number after it is free and its mask is empty, so that such a row takes no bits there.
  if (withoutValues != patternOf.end() && withoutValues->second == kRarePatterns &&
      nbrOwn + 1 < kRarePatterns) {
    withoutValues->second = static_cast<std::uint8_t>(nbrOwn + 1);
  }
  if (varyingColumn_ != kNoColumn) {
    masks_[kRepeated].Add(varyingColumn_);
    if (idColumns_[varyingColumn_] != kNoColumn) masks_[kRepeated].Add(idColumns_[varyingColumn_]);
  }

  std::vector<PackedColumn> columns;
  for (const PackedCells& cells : cells_) columns.push_back(cells.packed);
  // Layouts are made from the masks as they are now, so nothing may be added to a mask after this.
  for (std::uint32_t pattern = 0; pattern < kNbrPatterns; ++pattern) {
    layouts_[pattern] = MakePatternLayout(masks_[pattern], columns, specialColumn_);
  }
  // Each mask was counted above and is found. For an unknown one the operator would insert 0,
  // which is the reserved pattern.
  for (std::uint32_t row = 0; row < nbrRows_; ++row) patterns_.push_back(patternOf[MaskOf(row)]);
}

bool PackedRowWriter::IsRepeated(std::uint32_t row) const {
  // The first row of a block is always given in full, so that a block can be read without the one
  // before it.
  if (varyingColumn_ == kNoColumn || row % kRowsPerBlock == 0) return false;
  // A repeated row doesn't name its pattern, so it must share that of the row before.
  if (patterns_[row] != patterns_[row - 1]) return false;
  return std::ranges::all_of(
      layouts_[patterns_[row]].fields, [&](const PatternLayout::Field& field) {
        const std::vector<std::uint32_t>& codes = cells_[field.column].codes;
        // If the pattern lacks the varying column, both rows are without a value there, and the
        // repeated row stores that as a field of ones.
        return field.column == varyingColumn_ || codes[row] == codes[row - 1];
      });
}

void PackedRowWriter::PackBlocks() {
  std::array<std::uint32_t, kRowsPerBlock> patterns;
  for (std::uint32_t first = 0; first < nbrRows_; first += kRowsPerBlock) {
    // Exact, since every block ends on a whole byte.
    places_.push_back(StoredOffset(blocks_.position() / 8));
    const std::uint32_t count = std::min(kRowsPerBlock, nbrRows_ - first);
    // The patterns always take 16 * 4 bits, or 8 bytes, so an incomplete last block needs
    // something in its unused slots.
    patterns.fill(0);
    for (std::uint32_t i = 0; i < count; ++i) {
      patterns[i] = IsRepeated(first + i) ? kRepeated : patterns_[first + i];
    }
    for (const std::uint32_t pattern : patterns) blocks_.Put(pattern, 4);
    if (specialColumn_ != kNoColumn) PackSpecialValues(first);
    for (std::uint32_t i = 0; i < count; ++i) PackRow(first + i, patterns[i]);
    blocks_.AlignTo(1);
  }
  // Taken before the padding, so that it is the true end of the last block. 40 rows give three
  // blocks and four places.
  places_.push_back(StoredOffset(blocks_.position() / 8));
  // The places follow directly and are read as 32-bit words.
  blocks_.AlignTo(4);
}

void PackedRowWriter::PackSpecialValues(std::uint32_t firstRow) {
  // Rows behind the last one count as 0.
  std::array<std::uint32_t, kRowsPerBlock> values{};
  const std::span codes = std::span(cells_[specialColumn_].codes).subspan(firstRow);
  std::ranges::copy(codes.first(std::min(values.size(), codes.size())), values.begin());
  const auto [smallest, largest] = std::ranges::minmax(values);
  // Values from 1000 to 1015 give a width of 4, and 1003 is stored as 12. In an incomplete block
  // the smallest value is 0, so the width is that of the largest value itself.
  const auto width = static_cast<unsigned>(std::bit_width(largest - smallest));
  blocks_.Put(largest, cells_[specialColumn_].packed.codeWidth);
  blocks_.Put(width, 5);
  for (const std::uint32_t value : values) blocks_.Put(largest - value, width);
}

void PackedRowWriter::PackRow(std::uint32_t row, std::uint32_t pattern) {
  for (const PatternLayout::Field& field : layouts_[pattern].fields) {
    // The mask cuts kNoCode down to the field, where all bits set mean no value: 7 in a field of 3
    // bits.
    blocks_.Put(cells_[field.column].codes[row] & AllOnes(field.width), field.width);
  }
}

void PackedRowWriter::Write(BlockStreamWriter& to) const {
  const auto nbrColumns = static_cast<std::uint32_t>(cells_.size());
  // Nothing follows the header then, so both sizes must be 0, although places_ has an entry even
  // without rows.
  const bool isEmpty = nbrRows_ == 0 || nbrColumns == 0;
  ByteWriter head;
  head.U32(nbrRows_);
  head.U32(nbrColumns);
  head.U32(isEmpty ? 0 : StoredOffset(blocks_.bytes().size()));
  head.U32(isEmpty ? 0 : static_cast<std::uint32_t>(4 * places_.size()));
  head.U32(IStoredRows::kPackedFlag);
  head.U32(specialColumn_);
  to.Write(head.bytes());
  if (isEmpty) return;

  to.Write(blocks_.bytes());
  to.Write(std::as_bytes(std::span(places_)));
  ByteWriter tables;
  const std::size_t maskWords = ColumnMask::StoredWords(nbrColumns);
  // For 33 columns a mask takes 2 words, which makes 4 * 16 * 3 = 192 bytes.
  tables.U32(static_cast<std::uint32_t>(4 * kNbrPatterns * (1 + maskWords)));
  for (std::uint32_t pattern = 0; pattern < kNbrPatterns; ++pattern) {
    tables.U32(nbrRowsOf_[pattern]);
    tables.Array(masks_[pattern].words().first(maskWords));
  }
  tables.Array(std::span(textColumns_));
  tables.Array(std::span(idColumns_));
  tables.U32(sizeof(PackedColumn));
  for (const PackedCells& cells : cells_) tables.Bytes(AsBytes(&cells.packed, sizeof cells.packed));
  for (const PackedCells& cells : cells_) {
    // Skipped columns leave no mark here; id columns are among them, since they got only the
    // packed record of their owner.
    if (cells.dictionaries.empty()) continue;
    tables.U32(sizeof(PackedList));
    for (const PackedCells::Dictionary& dictionary : cells.dictionaries) {
      tables.Bytes(AsBytes(&dictionary.list, sizeof dictionary.list));
      tables.Bytes(dictionary.entries);
    }
  }
  to.Write(tables.bytes());
}

}  // namespace

bool CanPackRows(const ColumnRowStore& rows) {
  for (std::uint32_t column = 0; column < rows.GetNbrColumns(); ++column) {
    // Codes can be the values themselves, and then this one would look like a missing value.
    const std::span values = rows.GetValues(column);
    if (std::ranges::find(values, 0xFFFFFFFF) != values.end()) return false;
  }
  return true;
}

void WritePackedRows(const ColumnRowStore& rows, std::span<const ColumnDefinition> columns,
                     BlockStreamWriter& to) {
  // All packing happens before the first byte is written, so a LimitError leaves the section
  // without partial content.
  PackedRowWriter(rows, columns).Write(to);
}

}  // namespace tessal
