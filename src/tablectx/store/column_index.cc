#include "tablectx/store/column_index.h"

#include "tablectx/store/column_row_reader.h"
#include "tablectx/store/packed_column_index.h"
#include "tablectx/store/stored_part.h"

namespace tessal {

std::unique_ptr<IColumnIndex> OpenColumnIndex(const Ref<RandomReader>& section,
                                              std::uint32_t nbrColumns, IndexLoading mode) {
  StoredPart all(section);
  if ((all.ReadWord(16) & IColumnIndex::kPackedFlag) != 0) {
    return std::make_unique<PackedColumnIndex>(section, nbrColumns, mode);
  }
  return std::make_unique<ColumnRowReader>(section, nbrColumns);
}

}  // namespace tessal
