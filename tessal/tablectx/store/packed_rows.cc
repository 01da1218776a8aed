/*
 * Turns a mask into the bit fields of a row, in rising column order, for writer and reader alike.
 */
#include "tessal/tablectx/store/packed_rows.h"

namespace tessal {

PatternLayout MakePatternLayout(const ColumnMask& mask, std::span<const PackedColumn> columns,
                                std::uint32_t specialColumn) {
  PatternLayout layout;
  for (std::uint32_t column = 0; column < columns.size(); ++column) {
    const PackedColumn& packed = columns[column];
    if (!mask.Has(column) || column == specialColumn) continue;
    // An id column is covered by its owner's code, and a width of 0 leaves nothing to store.
    if (packed.owner != column || packed.codeWidth == 0) continue;
    layout.fields.push_back({column, packed.codeWidth});
    layout.size += packed.codeWidth;
  }
  return layout;
}

}  // namespace tessal
