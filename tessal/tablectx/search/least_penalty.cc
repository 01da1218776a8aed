#include "tessal/tablectx/search/least_penalty.h"

#include <algorithm>

#include "tessal/tablectx/search/cell_fit.h"

namespace tessal {

void LeastPenalty::AddCells(const WordGroup& group) {
  costs_.clear();
  const std::size_t length = group.length;
  const auto column = std::ranges::find(columns_, group.keyWord, &Column::keyWord);
  if (column == columns_.end()) {
    columns_.push_back({group.keyWord, length, length});
  } else {
    column->shortest = std::min(column->shortest, length);
    column->longest = std::max(column->longest, length);
  }
}

std::int64_t LeastPenalty::Get(std::size_t nbrWords, std::size_t nbrPlaced) {
  if (costs_.size() <= nbrWords) FindCosts(nbrWords);
  std::int64_t least = INT64_MAX;
  for (std::size_t n = 0; n <= nbrPlaced; ++n) {
    const auto nbrHomeless = static_cast<std::int64_t>(nbrWords - n);
    least = std::min(least, costs_[n] + nbrHomeless * CellFit::kHomelessCost * penalty_);
  }
  return least - penalty_;  // the first cell is free
}

// Takes one column after the other, with any number of words in it.
void LeastPenalty::FindCosts(std::size_t nbrWords) {
  constexpr std::int64_t kNever = INT64_MAX / 2;
  costs_.assign(nbrWords + 1, kNever);
  costs_[0] = 0;
  for (const Column& column : columns_) {
    for (std::size_t n = nbrWords; n != 0; --n) {
      for (std::size_t here = 1; here <= std::min(n, column.longest); ++here) {
        const std::int64_t gaps =
            CellFit::CostOfGaps(here, std::max(here, column.shortest), penalty_);
        costs_[n] = std::min(costs_[n], costs_[n - here] + penalty_ + gaps);
      }
    }
  }
  costs_[0] = penalty_;  // all stand in some cell, if only as guests
}

}  // namespace tessal
