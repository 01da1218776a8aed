// Gives the cells of one column short codes, for packed rows (packed_rows.h).
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "tessal/tablectx/store/column_row_store.h"
#include "tessal/tablectx/store/packed_rows.h"

namespace tessal {

struct PackedCells {
  static constexpr std::uint32_t kNoCode = 0xFFFFFFFF;

  struct Dictionary {
    PackedList list;
    std::vector<std::byte> entries;
  };

  PackedColumn packed;
  std::vector<std::uint32_t> codes;  // of each row
  std::vector<Dictionary> dictionaries;
  // Whether the column can be the special one: each row has one value, and all are different.
  bool isSpecial = false;
};

// `idColumn` is the column of integers that is linked to this one, or kNoColumn.
// REQUIRES: no value is 0xFFFFFFFF.
PackedCells PackCells(const ColumnRowStore& rows, std::uint32_t column, std::uint32_t idColumn);

}  // namespace tessal
