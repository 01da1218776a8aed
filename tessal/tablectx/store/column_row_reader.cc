/*
 * Stores the rows of a table one after another behind a list of where each begins, and fetches
 * single rows back through that list. WriteSimpleRows puts out header, places and rows in this
 * order, and the reader's constructor walks the same section to cut it into places_ and rows_.
 * FetchEntry then needs two neighbouring places to find a row, and the row's own count bytes to
 * split it into cells.
 */
#include "tessal/tablectx/store/column_row_reader.h"

#include <algorithm>
#include <array>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint32_t kPlacesInMemory = 1;
constexpr std::uint32_t kHasTypes = 2;
constexpr std::uint64_t kHeaderSize = 20;
constexpr std::size_t kWrittenAtOnce = 1 << 16;

// Rounds up so that the values behind the counts begin at a whole word: 3 columns take 4 bytes, 5
// take 8, none take 0.
constexpr std::uint32_t CountBytes(std::uint32_t nbrColumns) noexcept {
  return (nbrColumns + 3) / 4 * 4;
}

// Where the rows begin, and where the last one ends.
std::vector<std::uint32_t> PlacesOf(const ColumnRowStore& rows) {
  std::vector<std::uint32_t> places{0};
  places.reserve(std::size_t{rows.GetNbrRows()} + 1);
  for (std::uint32_t row = 0; row < rows.GetNbrRows(); ++row) {
    // Summed in 64 bits, so that StoredOffset sees a sum past 32 bits instead of one that has
    // wrapped.
    std::uint64_t end = std::uint64_t{places.back()} + CountBytes(rows.GetNbrColumns());
    for (std::uint32_t column = 0; column < rows.GetNbrColumns(); ++column) {
      end += 4 * std::uint64_t{rows.GetCounts(column)[row]};
    }
    places.push_back(StoredOffset(end));
  }
  return places;
}

}  // namespace

ColumnRowReader::ColumnRowReader(const Ref<RandomReader>& section, std::uint32_t nbrColumns)
    : countBytes_(CountBytes(nbrColumns)), valueSizes_(nbrColumns, 4) {
  StoredPart all(section);
  const std::span header = all.Read(0, kHeaderSize);
  const auto word = [&](std::size_t index) {
    return LoadLe<std::uint32_t>(header.data() + 4 * index);
  };
  nbrRows_ = word(0);
  const std::uint32_t flags = word(4);
  CheckTable(nbrRows_ <= kMaxRow && word(1) == nbrColumns && word(3) == countBytes_);

  std::uint64_t next = kHeaderSize;
  if ((flags & kHasTypes) != 0) {
    const std::span types = all.Read(next, nbrColumns);
    for (std::uint32_t column = 0; column < nbrColumns; ++column) {
      if ((types[column] & std::byte{1}) != std::byte{0}) valueSizes_[column] = 3;
    }
    next += nbrColumns;
  }
  // One place more than there are rows, so that the last row has an end too.
  const std::uint64_t placesSize = 4 * (std::uint64_t{nbrRows_} + 1);
  places_ = StoredPart(section, next, placesSize, (flags & kPlacesInMemory) == 0);
  next += placesSize;
  rows_ = StoredPart(section, next, section->Size() - next, true);
}

bool ColumnRowReader::FetchEntry(std::uint32_t row, TableRow& to) {
  if (row >= nbrRows_) return false;
  const std::span places = places_.Read(4 * std::uint64_t{row}, 8);
  const auto begin = LoadLe<std::uint32_t>(places.data());
  const auto end = LoadLe<std::uint32_t>(places.data() + 4);
  // Otherwise the length below would wrap around to a huge one.
  CheckTable(begin <= end);
  ByteReader stored(rows_.Read(begin, end - begin), kDamagedTable);
  const auto counts = stored.Bytes(countBytes_);

  const auto nbrColumns = static_cast<std::uint32_t>(valueSizes_.size());
  to.Reset(nbrColumns);
  for (std::uint32_t column = 0; column < nbrColumns; ++column) {
    const auto count = static_cast<std::uint8_t>(counts[column]);
    const std::uint8_t size = valueSizes_[column];
    stored.Require(count, size);
    for (std::uint32_t& value : to.Add(column, count)) {
      // Cleared first, since a value of three bytes leaves the top one as it was: 03 02 01 becomes
      // 0x010203.
      value = 0;
      std::ranges::copy(stored.Bytes(size), reinterpret_cast<std::byte*>(&value));
    }
  }
  return true;
}

void WriteSimpleRows(const ColumnRowStore& rows, BlockStreamWriter& to) {
  const std::uint32_t nbrColumns = rows.GetNbrColumns();
  const std::uint32_t countBytes = CountBytes(nbrColumns);
  const std::array<std::uint32_t, 5> header{rows.GetNbrRows(), nbrColumns, 1, countBytes, 0};
  to.Write(std::as_bytes(std::span(header)));
  // When the rows are too large, PlacesOf throws before the first is written. Its sums must match
  // what the loops below put out: the count bytes and four bytes a value.
  to.Write(std::as_bytes(std::span<const std::uint32_t>(PlacesOf(rows))));

  std::vector<CellCursor> cells;
  for (std::uint32_t column = 0; column < nbrColumns; ++column) cells.emplace_back(rows, column);
  ByteWriter bytes;
  for (std::uint32_t row = 0; row < rows.GetNbrRows(); ++row) {
    for (std::uint32_t column = 0; column < nbrColumns; ++column) {
      bytes.U8(rows.GetCounts(column)[row]);
    }
    bytes.Fill(countBytes - nbrColumns);
    // A cursor only goes forward, so each is asked exactly once a row, even for an empty cell.
    for (CellCursor& cell : cells) bytes.Array(cell.Next());
    // A row is short, and a table may be long.
    if (bytes.size() > kWrittenAtOnce) {
      to.Write(bytes.bytes());
      bytes.Clear();
    }
  }
  to.Write(bytes.bytes());
}

}  // namespace tessal
