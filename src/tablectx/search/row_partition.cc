#include "tablectx/search/row_partition.h"

#include <algorithm>

namespace tessal {

void RowPartition::Reset(std::uint32_t nbrRows) {
  for (std::uint32_t page = 0; page != pages_.size(); ++page) {
    if (pages_[page] == 0) continue;
    const std::uint32_t first = page * kPageRows;
    std::fill(blockOf_.begin() + first,
              blockOf_.begin() + std::min(first + kPageRows, GetNbrRows()), kOutside);
    pages_[page] = 0;
  }
  blockOf_.resize(nbrRows, kOutside);
  pages_.resize((std::size_t{nbrRows} + kPageRows - 1) / kPageRows, 0);
  blocks_.assign(1, {});
  steps_.assign(1, {});
  nbrLists_ = 0;
}

void RowPartition::CountRows() {
  for (Block& block : blocks_) block.nbrRows = 0;
  ForEachRow([this](std::uint32_t, BlockId block) { ++blocks_[block].nbrRows; });
}

}  // namespace tessal
