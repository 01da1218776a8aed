/*
 * Reads single rows out of blocks of bit-packed codes. Loading goes from the header to the pattern
 * and column tables and then to the dictionaries, each step starting where the one before it
 * ended. FetchEntry finds the block of a row through the places, gets the row's pattern, skips the
 * rows before it and lets Decode turn each code into values, directly or through a dictionary. The
 * ranges checked while loading are what FetchEntry and Decode build on.
 */
#include "tessal/tablectx/store/packed_row_reader.h"

#include <algorithm>

#include "tessal/platform/bytes.h"

namespace tessal {
namespace {

// In bytes. With OnDemand, only the lists above this size are left to be read when needed.
constexpr std::uint32_t kLargeDictionary = 1000000;

// Each row has 4 bits, the first row the lowest: in 0x321, slot 2 has pattern 3.
std::uint32_t PatternOf(std::uint64_t patterns, std::uint32_t slot) noexcept {
  return patterns >> 4 * slot & 15;
}

}  // namespace

PackedRowReader::PackedRowReader(const Ref<RandomReader>& section, std::uint32_t nbrColumns,
                                 IndexLoading mode) {
  StoredPart all(section);
  ByteReader header(all.Read(0, kPackedHeaderSize), kDamagedTable);
  nbrRows_ = header.U32();
  header.Check(nbrRows_ <= kMaxRow && header.U32() == nbrColumns);
  const std::uint32_t blocksSize = header.U32();
  const std::uint32_t placesSize = header.U32();
  header.Skip(4);
  specialColumn_ = header.U32();
  columns_.resize(nbrColumns);
  // Nothing else is set up then. FetchEntry returns before it reads a place, with false if there
  // are no rows and with an empty row if there are no columns.
  if (nbrRows_ == 0 || nbrColumns == 0) return;

  const std::uint32_t nbrBlocks = (nbrRows_ + kRowsPerBlock - 1) / kRowsPerBlock;
  // There is one place more than blocks, so that the last block has an end too: 3 blocks take 4
  // places, or 16 bytes.
  CheckTable(nbrColumns <= kMaxPackedColumns && placesSize == 4 * (std::uint64_t{nbrBlocks} + 1));
  CheckTable(specialColumn_ == kNoColumn || specialColumn_ < nbrColumns);
  std::uint64_t next = kPackedHeaderSize;
  blocks_ = StoredPart(section, next, blocksSize, mode != IndexLoading::All);
  next += blocksSize;
  places_ = StoredPart(section, next, placesSize, mode == IndexLoading::LeastMemory);
  next += placesSize;

  ReadTables(section, next, mode);
}

// All that follows the places. Up to the dictionaries it has a known size.
void PackedRowReader::ReadTables(const Ref<RandomReader>& section, std::uint64_t position,
                                 IndexLoading mode) {
  const auto nbrColumns = static_cast<std::uint32_t>(columns_.size());
  const std::size_t maskWords = ColumnMask::StoredWords(nbrColumns);
  const std::size_t patternsSize = kNbrPatterns * 4 * (1 + maskWords);
  // In order: a size word, the patterns, two words for each column, another size word and a record
  // of 20 bytes for each column. Ten columns take 80 bytes for the words and 200 for the records.
  const std::size_t tablesSize = 4 + patternsSize + 2 * 4 * nbrColumns + 4 + 20 * nbrColumns;
  StoredPart all(section);
  ByteReader tables(all.Read(position, tablesSize), kDamagedTable);
  tables.Check(tables.U32() == patternsSize);
  std::array<ColumnMask, kNbrPatterns> masks;
  for (ColumnMask& mask : masks) {
    tables.Skip(4);
    for (std::uint32_t& word : mask.words().first(maskWords)) word = tables.U32();
  }
  tables.Skip(4 * std::uint64_t{nbrColumns});
  for (Column& column : columns_) {
    column.idColumn = tables.U32();
    // Decode adds values to this column without a further check.
    tables.Check(column.idColumn == kNoColumn || column.idColumn < nbrColumns);
  }
  tables.Check(tables.U32() == sizeof(PackedColumn));
  std::vector<PackedColumn> packed;
  tables.ReadArray<PackedColumn>(nbrColumns, packed);
  for (std::uint32_t column = 0; column < nbrColumns; ++column) {
    tables.Check(packed[column].codeWidth <= 32 && packed[column].isDirect <= 1);
    columns_[column].packed = packed[column];
  }
  for (std::uint32_t pattern = 0; pattern < kNbrPatterns; ++pattern) {
    patterns_[pattern] = MakePatternLayout(masks[pattern], packed, specialColumn_);
  }
  // FetchEntry relies on this: a repeated row has at most one code of its own, so the size of
  // pattern 0 is also the width of that code.
  tables.Check(patterns_[0].fields.size() <= 1);
  ReadDictionaries(section, position + tablesSize, mode);
}

void PackedRowReader::ReadDictionaries(const Ref<RandomReader>& section, std::uint64_t position,
                                       IndexLoading mode) {
  StoredPart all(section);
  for (std::uint32_t index = 0; index < columns_.size(); ++index) {
    Column& column = columns_[index];
    // Such columns have no lists in the section, so the position stays where it is.
    if (column.packed.isDirect != 0 || column.packed.owner != index ||
        column.packed.nbrLengths == 0) {
      continue;
    }
    CheckTable(all.ReadWord(position) == sizeof(PackedList));
    position += 4;
    std::uint32_t firstCode = 0;
    // The list for length n gets index n - 1, even if it is empty, because Decode gets the length
    // back from the index. With nbrLengths 4 there are three lists.
    for (std::uint32_t length = 1; length < column.packed.nbrLengths; ++length) {
      const auto list = LoadLe<PackedList>(all.Read(position, sizeof(PackedList)).data());
      position += sizeof(PackedList);
      CheckDictionary(column, list, length, firstCode);
      const bool isOnDemand = mode == IndexLoading::LeastMemory ||
                              (mode == IndexLoading::OnDemand && list.size > kLargeDictionary);
      column.dictionaries.push_back({list, StoredPart(section, position, list.size, isOnDemand)});
      position += list.size;
      // The codes run on from list to list without gaps, which CheckDictionary tests for the next
      // one.
      firstCode = list.endCode;
    }
  }
}

// So that decoding needs no checks.
void PackedRowReader::CheckDictionary(const Column& column, const PackedList& list,
                                      std::uint32_t length, std::uint32_t firstCode) const {
  // The id counts as one integer of the length. Length 3 with an id leaves 2 values; with 10 bits
  // for the id and 7 for each value, an entry has 10 + 2 * 7 = 24 bits.
  const std::uint32_t nbrOwn = length - (column.idColumn != kNoColumn ? 1 : 0);
  CheckTable(list.firstCode == firstCode && list.endCode >= firstCode);
  // No code leads to an empty list, so its widths don't matter.
  if (list.endCode == firstCode) return;
  CheckTable(nbrOwn > 0 && nbrOwn <= 255 && list.idWidth <= 32 && list.valueWidth <= 32 &&
             list.entryWidth == list.idWidth + nbrOwn * list.valueWidth);
  // Counted in 64 bits, as the product can exceed 32. For example, 10000 entries of 24 bits need
  // 30000 bytes.
  const std::uint64_t bits = std::uint64_t{list.endCode - firstCode} * list.entryWidth;
  CheckTable(bits <= std::uint64_t{list.size} * 8);
}

bool PackedRowReader::FetchEntry(std::uint32_t row, TableRow& to) {
  if (row >= nbrRows_) return false;
  to.Reset(static_cast<std::uint32_t>(columns_.size()));
  if (columns_.empty()) return true;

  // Two neighbouring places are the begin and the end of the block.
  const std::span places = places_.Read(4 * std::uint64_t{row / kRowsPerBlock}, 8);
  const auto begin = LoadLe<std::uint32_t>(places.data());
  const auto end = LoadLe<std::uint32_t>(places.data() + 4);
  CheckTable(begin <= end);
  BitReader block(blocks_.Read(begin, end - begin), kDamagedTable);
  const std::uint32_t slot = row % kRowsPerBlock;
  std::uint64_t patterns = block.Get(32);
  patterns |= std::uint64_t{block.Get(32)} << 32;
  // The special values stand between the patterns and the codes, so this must come first to bring
  // the reader to the codes of slot 0.
  if (specialColumn_ != kNoColumn) ReadSpecialValue(slot, block, to);

  // A repeated row shows what the last one before it shows that isn't repeated.
  std::uint32_t source = slot;
  while (source != 0 && PatternOf(patterns, source) == 0) --source;
  const std::uint32_t pattern = PatternOf(patterns, source);
  // Pattern 0 is left only when the search reached slot 0, where there is no earlier row to
  // repeat.
  block.Check(pattern != 0);
  // Repeated rows count here as well, with the size of pattern 0.
  for (std::uint32_t i = 0; i < source; ++i) block.Skip(patterns_[PatternOf(patterns, i)].size);

  std::uint32_t changedColumn = kNoColumn;
  std::uint32_t changedCode = 0;
  if (source != slot && patterns_[0].size != 0) {
    // A copy, because `block` must stay at the codes of the source row. For slot 5 with source 3,
    // the own code lies behind the codes of row 3 and the one of row 4.
    BitReader own = block;
    own.Skip(patterns_[pattern].size + std::uint64_t{slot - source - 1} * patterns_[0].size);
    changedColumn = patterns_[0].fields[0].column;
    changedCode = own.Get(patterns_[0].size);
  }
  for (const PatternLayout::Field& field : patterns_[pattern].fields) {
    // Read even if the changed code replaces it, since the next field starts behind it.
    const std::uint32_t code = block.Get(field.width);
    Decode(field.column, field.column == changedColumn ? changedCode : code, to);
  }
  return true;
}

// Each value is stored as its distance from the largest in the block: 500 and 20 give 480.
// Distances for all kRowsPerBlock slots are skipped or read, so the reader ends behind them
// whatever the slot.
void PackedRowReader::ReadSpecialValue(std::uint32_t slot, BitReader& block, TableRow& to) const {
  const std::uint32_t largest = block.Get(columns_[specialColumn_].packed.codeWidth);
  const std::uint32_t width = block.Get(5);
  block.Skip(std::uint64_t{slot} * width);
  to.Add(specialColumn_, 1)[0] = largest - block.Get(width);
  block.Skip(std::uint64_t{kRowsPerBlock - 1 - slot} * width);
}

void PackedRowReader::Decode(std::uint32_t index, std::uint32_t code, TableRow& to) {
  Column& column = columns_[index];
  // A code of all ones means no value, such as 255 with 8 bits.
  if (code == AllOnes(column.packed.codeWidth)) return;
  if (column.packed.isDirect != 0) {
    to.Add(index, 1)[0] = code;
    return;
  }
  // Takes the first list that ends above the code. With ends 100, 100 and 250, code 120 gets the
  // third list, whose entries have length 3. It is entry 20 there, so with 24 bits each it starts
  // at bit 480.
  const auto dictionary = std::ranges::find_if(
      column.dictionaries, [code](const Dictionary& d) { return code < d.list.endCode; });
  CheckTable(dictionary != column.dictionaries.end());
  const PackedList& list = dictionary->list;
  BitReader entry = dictionary->entries.ReadBits(
      std::uint64_t{code - list.firstCode} * list.entryWidth, list.entryWidth);

  std::size_t nbrOwn = static_cast<std::size_t>(dictionary - column.dictionaries.begin()) + 1;
  if (column.idColumn != kNoColumn) {
    --nbrOwn;
    const std::uint32_t id = entry.Get(list.idWidth);
    // All ones stand for a missing id, and the id column then gets nothing from this entry.
    if (id != AllOnes(list.idWidth)) to.Add(column.idColumn, 1)[0] = id;
  }
  // There is at least one value here: CheckDictionary refuses a list that has codes but no values
  // of its own.
  const std::span<std::uint32_t> values = to.Add(index, nbrOwn);
  for (std::uint32_t& value : values) value = entry.Get(list.valueWidth);
  // Only the integer beside it has a value.
  if (values[0] == AllOnes(list.valueWidth)) to.Add(index, 0);
}

}  // namespace tessal
