// Collects the rows of one table while it is compiled, and stores them (column_set.h).
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/columns.h"
#include "tessal/tablectx/store/column_row_store.h"

namespace tessal {

// What is made for a column, as a sum of these.
inline constexpr std::uint32_t kUniqueIndexer = 0x01;  // for columns whose values name one row each
inline constexpr std::uint32_t kListIndexer = 0x02;    // for all others; wins over kUniqueIndexer
inline constexpr std::uint32_t kCheckUnique = 0x10;

// The order of calls: SetColumns, AddRow for each row, CheckColumns, Write.
class ColumnSetBuilder {
 public:
  // Gets texts for the host: none of them means that something failed.
  using MessageCallback = std::function<void(const std::string& text)>;

  // Without `checksUniqueness` no column is checked, whatever its flags say.
  ColumnSetBuilder(std::string name, bool checksUniqueness, MessageCallback onMessage)
      : name_(std::move(name)),
        checksUniqueness_(checksUniqueness),
        onMessage_(std::move(onMessage)) {}

  // REQUIRES: an index flag word for each column; no name has a NUL.
  void SetColumns(std::vector<ColumnDefinition> columns, std::vector<std::uint32_t> indexFlags);

  std::uint32_t GetNbrRows() const noexcept { return rows_.GetNbrRows(); }
  // False when the row is refused: a column that isn't an array has several values, or a column has
  // more than ColumnRowStore::kMaxValues. Otherwise it gets the next number.
  [[nodiscard]] bool AddRow(const TableRow& row);

  // Replaces provisional text ids by final ones, says which indexers have no data, and looks for
  // values that should be unique and aren't. `renumberings` has a table for each string table: none
  // when the ids are final.
  void CheckColumns(std::span<const std::span<const std::uint32_t>> renumberings);

  // Sets the type of the stream unless it has one. Rows that can't be packed are written in the
  // simple form. Throws a LimitError when there is too much of something.
  void Write(BlockStreamWriter& to, bool isPacked) const;

 private:
  // `kind` is kUniqueIndexer or kListIndexer.
  bool WantsIndexer(std::uint32_t column, std::uint32_t kind) const noexcept;
  bool HasData(std::uint32_t column, std::uint32_t kind) const noexcept;
  void CheckUniqueness() const;
  void Say(std::string text) const;

  std::string name_;
  bool checksUniqueness_;
  MessageCallback onMessage_;
  std::vector<ColumnDefinition> columns_;
  std::vector<std::uint32_t> indexFlags_;
  ColumnRowStore rows_{0};
};

}  // namespace tessal
