// Keeps the cells of a table while it is compiled.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "tessal/tablectx/columns.h"

namespace tessal {

// A place or a size in a stored section, where these have 32 bits. Throws a LimitError when it
// doesn't fit.
std::uint32_t StoredOffset(std::uint64_t offset);

// What the compiler knows of a column.
struct ColumnDefinition {
  std::string name;
  std::uint32_t attributes = 0;
};

// Column by column, since everything that is made of the cells is made so: renumbered values,
// indexers, dictionaries.
class ColumnRowStore {
 public:
  // A row has one byte for the number of values of each column.
  static constexpr std::size_t kMaxValues = 255;

  explicit ColumnRowStore(std::uint32_t nbrColumns) : columns_(nbrColumns) {}

  std::uint32_t GetNbrRows() const noexcept { return nbrRows_; }
  std::uint32_t GetNbrColumns() const noexcept {
    return static_cast<std::uint32_t>(columns_.size());
  }

  // REQUIRES: the row has as many columns, and none with more than kMaxValues values. Throws a
  // LimitError when there are too many rows.
  void AddRow(const TableRow& row);

  // All values of a column, row after row.
  std::span<const std::uint32_t> GetValues(std::uint32_t column) const noexcept {
    return columns_[column].values;
  }
  std::span<std::uint32_t> EditValues(std::uint32_t column) noexcept {
    return columns_[column].values;
  }
  // How many of them belong to each row.
  std::span<const std::uint8_t> GetCounts(std::uint32_t column) const noexcept {
    return columns_[column].counts;
  }

 private:
  struct Column {
    std::vector<std::uint8_t> counts;
    std::vector<std::uint32_t> values;
  };
  std::vector<Column> columns_;
  std::uint32_t nbrRows_ = 0;
};

// Walks through the cells of one column, row after row. The store must stay as it is meanwhile.
class CellCursor {
 public:
  CellCursor(const ColumnRowStore& rows, std::uint32_t column) noexcept
      : values_(rows.GetValues(column).data()), count_(rows.GetCounts(column).data()) {}

  // The values of the next row, which there must be.
  std::span<const std::uint32_t> Next() noexcept {
    const std::span cell(values_, *count_++);
    values_ += cell.size();
    return cell;
  }

 private:
  const std::uint32_t* values_;
  const std::uint8_t* count_;
};

}  // namespace tessal
