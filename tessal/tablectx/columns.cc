/*
 * Finds a column by exact name, scanning upwards from 0; nullopt when none matches.
 */
#include "tessal/tablectx/columns.h"

namespace tessal {

std::optional<std::uint32_t> IColumnSet::FindColumn(std::string_view name) const {
  for (std::uint32_t column = 0; column < GetNbrColumns(); ++column) {
    if (GetColumnName(column) == name) return column;
  }
  return std::nullopt;
}

}  // namespace tessal
