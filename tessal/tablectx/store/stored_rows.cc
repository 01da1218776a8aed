/*
 * Looks at the flags of a stored table to choose between the packed and the simple row reader,
 * which then opens the section anew.
 */
#include "tessal/tablectx/store/stored_rows.h"

#include "tessal/tablectx/store/column_row_reader.h"
#include "tessal/tablectx/store/packed_row_reader.h"
#include "tessal/tablectx/store/stored_part.h"

namespace tessal {

std::unique_ptr<IStoredRows> OpenStoredRows(const Ref<RandomReader>& section,
                                            std::uint32_t nbrColumns, IndexLoading mode) {
  StoredPart all(section);
  // The flags are the fifth word, so they begin at byte 4 * 4.
  if ((all.ReadWord(16) & IStoredRows::kPackedFlag) != 0) {
    return std::make_unique<PackedRowReader>(section, nbrColumns, mode);
  }
  return std::make_unique<ColumnRowReader>(section, nbrColumns);
}

}  // namespace tessal
