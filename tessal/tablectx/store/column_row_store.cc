/*
 * Appends rows to one list of counts and one of values per column, and narrows offsets to 32 bits.
 */
#include "tessal/tablectx/store/column_row_store.h"

#include <limits>

#include "tessal/platform/error.h"

namespace tessal {

std::uint32_t StoredOffset(std::uint64_t offset) {
  if (offset > std::numeric_limits<std::uint32_t>::max()) {
    throw LimitError("Too many values in a table");
  }
  return static_cast<std::uint32_t>(offset);
}

void ColumnRowStore::AddRow(const TableRow& row) {
  // Checked before a column is touched, so that a refused row leaves all columns equally long.
  if (nbrRows_ == kMaxRow) throw LimitError("Too many rows in a table");
  for (std::uint32_t column = 0; column < GetNbrColumns(); ++column) {
    Column& to = columns_[column];
    to.counts.push_back(static_cast<std::uint8_t>(row[column].size()));
    to.values.insert(to.values.end(), row[column].begin(), row[column].end());
  }
  ++nbrRows_;
}

}  // namespace tessal
