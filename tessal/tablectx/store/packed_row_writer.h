// Packs rows (packed_rows.h).
#pragma once

#include <span>

#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/store/column_row_store.h"

namespace tessal {

// Whether the packed form can hold the rows: the value 0xFFFFFFFF has no place in it.
bool CanPackRows(const ColumnRowStore& rows);

// Writes the content of the section that is open. REQUIRES: CanPackRows(rows), which have these
// columns. Throws a LimitError when there are more than kMaxPackedColumns columns, or when the rows
// take 4 GiB.
void WritePackedRows(const ColumnRowStore& rows, std::span<const ColumnDefinition> columns,
                     BlockStreamWriter& to);

}  // namespace tessal
