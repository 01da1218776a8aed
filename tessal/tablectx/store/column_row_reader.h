// Rows in the simple stored form.
//
// All words are little-endian. H is the number of count bytes of a row: the columns, rounded up to
// whole words.
//
//   header   u32 rows, u32 columns, u32 1, u32 H, u32 flags
//   types    with flag 2 only: a byte for each column; 1: its values have three bytes
//   places   (rows + 1) * u32: where each row begins, counted from the first one, and the end
//   row      H bytes: how many values each column has; then the values, column after column
//
// With flag 1 the reader keeps the places in memory. The compiler sets neither flag. A row with 7
// in the first of three columns, and 5 and 6 in the last one:
//
//   01 00 02 00   07 00 00 00   05 00 00 00   06 00 00 00
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/store/column_row_store.h"
#include "tessal/tablectx/store/stored_part.h"
#include "tessal/tablectx/store/stored_rows.h"

namespace tessal {

class ColumnRowReader final : public IStoredRows {
 public:
  ColumnRowReader(const Ref<RandomReader>& section, std::uint32_t nbrColumns);

  std::uint32_t GetNbrEntries() const override { return nbrRows_; }
  bool FetchEntry(std::uint32_t row, TableRow& to) override;

 private:
  std::uint32_t nbrRows_;
  std::uint32_t countBytes_;
  std::vector<std::uint8_t> valueSizes_;  // of each column, in bytes
  StoredPart places_;
  StoredPart rows_;
};

// Writes the content of the section that is open. Throws a LimitError when the rows take 4 GiB.
void WriteSimpleRows(const ColumnRowStore& rows, BlockStreamWriter& to);

}  // namespace tessal
