// A table as its readers see it: named columns, and rows that hold values in them.
//
// Values are 32-bit numbers. In an integer column they are the integers themselves, in all others
// ids of texts (table_strings.h). Rows are numbered from 0.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/tablectx/row_ranges.h"
#include "tessal/tablectx/table_strings.h"

namespace tessal {

// What a column is, as a sum of these.
inline constexpr std::uint32_t ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE = 0x01;
// Rows can be chosen by its values.
inline constexpr std::uint32_t ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE = 0x02;
inline constexpr std::uint32_t ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER = 0x04;
// A row may hold several values; in other columns it holds one or none.
inline constexpr std::uint32_t ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY = 0x08;
// 64-bit integers, each stored as a text.
inline constexpr std::uint32_t ZR_FUZZYMATCHCTXCPL_COLUMN_INT64 = 0x20;
// No two rows hold the same value.
inline constexpr std::uint32_t ZR_FUZZYMATCHCTXCPL_COLUMN_UNIQUE = 0x40;

// Whether the values of a column are ids of texts.
constexpr bool HoldsTexts(std::uint32_t attributes) noexcept {
  return (attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_INTEGER) == 0;
}
// REQUIRES: it holds texts.
constexpr TextKind TextKindOf(std::uint32_t attributes) noexcept {
  const bool isSpeakable = (attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_SPEAKABLE) != 0 &&
                           (attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_INT64) == 0;
  return isSpeakable ? TextKind::Speakable : TextKind::Other;
}

// The cells of one row. Fetching the next row into it reuses the memory.
class TableRow {
 public:
  std::uint32_t NbrColumns() const noexcept { return static_cast<std::uint32_t>(cells_.size()); }
  // The values of one column; empty when the row has none there. Good until the row is filled
  // anew. REQUIRES: column < NbrColumns().
  std::span<const std::uint32_t> operator[](std::uint32_t column) const noexcept {
    return {values_.data() + cells_[column].begin, cells_[column].size};
  }

  // For those who fill it: first Reset, then one Add for each column that has values, in any order.
  void Reset(std::uint32_t nbrColumns) {
    cells_.assign(nbrColumns, {});
    values_.clear();
  }
  // Room for the values of `column`. The caller writes all of them before the next Add.
  std::span<std::uint32_t> Add(std::uint32_t column, std::size_t nbrValues) {
    cells_[column] = {values_.size(), nbrValues};
    values_.resize(values_.size() + nbrValues);
    return std::span(values_).last(nbrValues);
  }
  std::span<std::uint32_t> Edit(std::uint32_t column) noexcept {
    return {values_.data() + cells_[column].begin, cells_[column].size};
  }

 private:
  struct Cell {
    std::size_t begin = 0;
    std::size_t size = 0;
  };
  std::vector<Cell> cells_;
  std::vector<std::uint32_t> values_;
};

// Finds rows by their value in one column.
class IRowFinder {
 public:
  virtual ~IRowFinder() = default;

  // Replaces `to`, whose memory is reused, by the rows that hold `value`.
  virtual void Lookup(std::uint32_t value, RowRanges& to) = 0;
};

class IColumnSet {
 public:
  virtual ~IColumnSet() = default;

  virtual const std::string& GetName() const = 0;
  virtual std::uint32_t GetNbrColumns() const = 0;
  // REQUIRES for both: column < GetNbrColumns().
  virtual const std::string& GetColumnName(std::uint32_t column) const = 0;
  virtual std::uint32_t GetColumnAttributes(std::uint32_t column) const = 0;
  // The first column of this name.
  std::optional<std::uint32_t> FindColumn(std::string_view name) const;

  // The number of rows.
  virtual std::uint32_t GetNbrEntries() const = 0;
  // Reads a row; false when there are not that many. After the first rows this allocates nothing.
  [[nodiscard]] virtual bool FetchEntry(std::uint32_t row, TableRow& to) = 0;

  // Every row finder that the compiler writes carries this tag.
  static constexpr std::uint32_t kIndexerTag = 0xFFFFFFFF;
  // Null when the column has none with this tag.
  virtual IRowFinder* GetRowFinder(std::uint32_t column, std::uint32_t tag = kIndexerTag) = 0;
};

}  // namespace tessal
