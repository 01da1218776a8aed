#include "tablectx/search/row_partition.h"

#include <algorithm>

namespace tessal {

void RowPartition::Reset(std::uint32_t nbrRows) {
  for (std::uint32_t page = 0; page != pages_.size(); ++page) {
    if (!pages_[page]) continue;
    const std::uint32_t first = page * kPageRows;
    std::fill(blockOf_.begin() + first,
              blockOf_.begin() + std::min(first + kPageRows, GetNbrRows()), kOutside);
    pages_[page] = false;
  }
  blockOf_.resize(nbrRows, kOutside);
  pages_.resize((std::size_t{nbrRows} + kPageRows - 1) / kPageRows, false);
  blocks_.assign(1, {});
  target_.assign(1, kOutside);
  stay_ = kOutside;
}

void RowPartition::BeginList(std::uint32_t list) {
  list_ = list;
  stay_ = GetNbrBlocks();
  blocks_.emplace_back();
  target_.push_back(kOutside);
}

}  // namespace tessal
