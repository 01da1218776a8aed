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
// A row that a list names twice is moved twice, so that blocks tell how often each list has them.
//
// Memory: 4 bytes for each row of the table, kept from one search to the next, and a record for
// each block. Time: that of reading the lists, some 2 ns for each row in them. Nothing in the loop
// depends on where a row is, since no processor could foresee that.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/tablectx/row_ranges.h"

namespace tessal {

class RowPartition {
 public:
  using BlockId = std::uint32_t;
  static constexpr BlockId kOutside = 0;

  // Where the rows of a block came from.
  struct Block {
    BlockId parent = kOutside;  // always below the block's own id
    std::uint32_t list = 0;     // that took the rows out of `parent`
  };

  // All rows are outside again. Takes time only for the parts of the table that were touched.
  void Reset(std::uint32_t nbrRows);

  // Blocks from here on are new ones.
  BlockId GetNbrBlocks() const noexcept { return static_cast<BlockId>(blocks_.size()); }
  const Block& operator[](BlockId id) const noexcept { return blocks_[id]; }
  std::int32_t GetScore(BlockId id) const noexcept { return steps_[id].score; }
  // A number for the caller; new blocks have that of their parent.
  std::uint32_t GetOwner(BlockId id) const noexcept { return steps_[id].owner; }
  void SetOwner(BlockId id, std::uint32_t owner) noexcept { steps_[id].owner = owner; }
  void ClearOwners() noexcept {
    for (Step& step : steps_) step.owner = 0;
  }

  // All rows moved until the next call belong to one list.
  void BeginList(std::uint32_t list) noexcept {
    list_ = list;
    ++nbrLists_;
  }
  // Moves rows; `shift` is taken from the numbers in the list, and what is below it isn't meant.
  // `decide(from)` is asked once for each block that has some: it gives the score of the new block,
  // or nothing to leave the rows where they are.
  template <class Decide>
  void Move(RowRangeView rows, std::uint32_t shift, const Decide& decide) {
    BlockId* const blockOf = blockOf_.data();
    std::uint32_t* const pages = pages_.data();
    const Step* steps = steps_.data();
    for (const RowRange range : rows) {
      if (range.last < shift) continue;
      const std::uint32_t last = range.last - shift;
      for (std::uint32_t row = std::max(range.first, shift) - shift; row <= last; ++row) {
        const BlockId from = blockOf[row];
        if (steps[from].nbrLists != nbrLists_) {  // once for each block
          Open(from, decide);
          steps = steps_.data();
        }
        blockOf[row] = steps[from].to;
        pages[row / kPageRows] = 1;
      }
    }
  }

  // How many rows each block has now.
  std::vector<std::uint32_t> CountRows() const;

  // The rows of all blocks that have an owner, in ascending order.
  std::vector<std::uint32_t> FindOwnedRows() const;
  BlockId GetBlockOf(std::uint32_t row) const noexcept { return blockOf_[row]; }

 private:
  static constexpr std::uint32_t kPageRows = 1024;

  // Where the last list that met a block sends its rows, and what else is asked of a block when a
  // list meets it. There may be too many blocks for the cache, so that this stands together.
  struct Step {
    std::uint32_t nbrLists = 0;  // as they were then
    BlockId to = kOutside;       // the block itself: they stay
    std::int32_t score = 0;
    std::uint32_t owner = 0;
  };

  // Calls `see(first, end)` for the rows of each page of which some may be in a block.
  template <class See>
  void ForEachPage(const See& see) const {
    for (std::uint32_t page = 0; page != pages_.size(); ++page) {
      if (pages_[page] == 0) continue;
      const std::uint32_t first = page * kPageRows;
      see(first, std::min(first + kPageRows, GetNbrRows()));
    }
  }
  std::uint32_t GetNbrRows() const noexcept { return static_cast<std::uint32_t>(blockOf_.size()); }

  template <class Decide>
  void Open(BlockId from, const Decide& decide) {
    Step& step = steps_[from];
    step.nbrLists = nbrLists_;
    step.to = from;
    const std::optional<std::int32_t> score = decide(from);
    if (!score) return;
    step.to = GetNbrBlocks();
    blocks_.push_back({from, list_});
    steps_.push_back({.score = *score, .owner = step.owner});
  }

  std::vector<BlockId> blockOf_;      // by row
  std::vector<std::uint32_t> pages_;  // 1: some of its rows may not be outside
  std::vector<Block> blocks_;         // the first one is the outside
  std::vector<Step> steps_;           // by block
  std::uint32_t list_ = 0;
  std::uint32_t nbrLists_ = 0;  // since the last reset
};

}  // namespace tessal
