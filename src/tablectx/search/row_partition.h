// Sorts the rows of a table by the lists in which they stand, without looking at any row twice.
//
// Rows that no list has named so far are outside. Each list moves the rows that it names out of
// their block into a new one, so that in the end all rows of a block stand in the same lists, and
// only there. Which lists these are is told by the blocks from which the rows came:
//
//     partition.BeginList(a);  partition.Move(rowsOfA, 0, decide);
//     partition.BeginList(b);  partition.Move(rowsOfB, 0, decide);
//     for (id = block; id != kOutside; id = partition[id].parent) partition[id].list ...
//
// Memory: 4 bytes for each row of the table, kept from one search to the next, and a record for
// each block. Time: that of reading the lists, a few ns for each row in them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "tablectx/row_ranges.h"

namespace tessal {

class RowPartition {
 public:
  using BlockId = std::uint32_t;
  static constexpr BlockId kOutside = 0;

  struct Block {
    BlockId parent = kOutside;  // always below the block's own id
    std::uint32_t list = 0;     // that took the rows out of `parent`
    std::uint32_t nbrRows = 0;  // that are still here
    std::int32_t score = 0;
    std::uint32_t owner = 0;  // for the caller; new blocks have that of their parent
  };

  // All rows are outside again. Takes time only for the parts of the table that were touched.
  void Reset(std::uint32_t nbrRows);

  // Blocks from here on are new ones.
  BlockId GetNbrBlocks() const noexcept { return static_cast<BlockId>(blocks_.size()); }
  const Block& operator[](BlockId id) const noexcept { return blocks_[id]; }
  void SetOwner(BlockId id, std::uint32_t owner) noexcept { blocks_[id].owner = owner; }

  // All rows moved until the next call belong to one list.
  void BeginList(std::uint32_t list);
  // Moves rows; `shift` is taken from the numbers in the list, and what is below it isn't meant.
  // `decide(from)` is asked once for each block that has some: it gives the score of the new block,
  // or nothing to leave the rows where they are.
  template <class Decide>
  void Move(RowRangeView rows, std::uint32_t shift, const Decide& decide) {
    for (const RowRange range : rows) {
      if (range.last < shift) continue;
      const std::uint32_t last = range.last - shift;
      for (std::uint32_t row = range.first > shift ? range.first - shift : 0; row <= last; ++row) {
        BlockId& at = blockOf_[row];
        if (at > stay_) continue;  // the list names it twice
        BlockId to = target_[at];
        if (to < stay_) to = Open(at, decide);
        if (to == stay_) continue;
        if (at == kOutside) {
          pages_[row / kPageRows] = true;
        } else {
          --blocks_[at].nbrRows;
        }
        ++blocks_[to].nbrRows;
        at = to;
      }
    }
  }

  // Calls `see(row, block)` for all rows that are in a block, in ascending order.
  template <class See>
  void ForEachRow(const See& see) const {
    for (std::uint32_t page = 0; page != pages_.size(); ++page) {
      if (!pages_[page]) continue;
      const std::uint32_t first = page * kPageRows;
      const std::uint32_t end = std::min(first + kPageRows, GetNbrRows());
      for (std::uint32_t row = first; row != end; ++row) {
        if (blockOf_[row] != kOutside) see(row, blockOf_[row]);
      }
    }
  }

 private:
  static constexpr std::uint32_t kPageRows = 1024;

  std::uint32_t GetNbrRows() const noexcept { return static_cast<std::uint32_t>(blockOf_.size()); }

  template <class Decide>
  BlockId Open(BlockId from, const Decide& decide) {
    const std::optional<std::int32_t> score = decide(from);
    if (!score) return target_[from] = stay_;
    blocks_.push_back({from, list_, 0, *score, blocks_[from].owner});
    target_.push_back(kOutside);
    return target_[from] = GetNbrBlocks() - 1;
  }

  std::vector<BlockId> blockOf_;  // by row
  std::vector<bool> pages_;       // that have rows which aren't outside
  std::vector<Block> blocks_;     // the first one is the outside
  std::uint32_t list_ = 0;
  // Where the current list sends the rows of a block. Ids only grow: a target below `stay_` is that
  // of an earlier list. No row is ever in `stay_`, which stands for "not moved".
  std::vector<BlockId> target_;
  BlockId stay_ = kOutside;
};

}  // namespace tessal
