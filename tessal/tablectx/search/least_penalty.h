// What words cost in any row at least, before anybody has looked where they stand there.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/tablectx/fuzzy_search_ctx.h"

namespace tessal {

// Words must share the cells of a row: each new cell costs something, and so do gaps in a cell and
// words that find no place. Where the cells of a column are all equally long, as those of phone
// numbers, that says of nearly all rows with some wrong digits that they needn't be read.
class LeastPenalty {
 public:
  // `penalty` is the base of all penalties, as in CellFit.
  explicit LeastPenalty(std::int32_t penalty) : penalty_(penalty) {}

  // Some cells in which the words may stand.
  void AddCells(const WordGroup& group);

  // Of `nbrWords` words, of which no more than `nbrPlaced` find a place.
  std::int64_t Get(std::size_t nbrWords, std::size_t nbrPlaced);

 private:
  struct Column {
    std::uint32_t keyWord;
    std::size_t shortest, longest;  // cells
  };

  void FindCosts(std::size_t nbrWords);

  const std::int64_t penalty_;
  std::vector<Column> columns_;
  std::vector<std::int64_t> costs_;  // of so many words that all find a place
};

}  // namespace tessal
