/*
 * Clears the partition for the next search and reads the result back out of it. Both go page by
 * page and pass over pages that no list has touched, which cost no more than a look at their flag.
 */
#include "tessal/tablectx/search/row_partition.h"

#include <algorithm>
#include <array>
#include <numeric>

namespace tessal {

void RowPartition::Reset(std::uint32_t nbrRows) {
  // This must come before the resizing below, as pages_ and GetNbrRows() still describe the old
  // table, whose last page may be short.
  for (std::uint32_t page = 0; page != pages_.size(); ++page) {
    if (pages_[page] == 0) continue;
    const std::uint32_t first = page * kPageRows;
    std::fill(blockOf_.begin() + first,
              blockOf_.begin() + std::min(first + kPageRows, GetNbrRows()), kOutside);
    pages_[page] = 0;
  }
  blockOf_.resize(nbrRows, kOutside);
  pages_.resize((std::size_t{nbrRows} + kPageRows - 1) / kPageRows, 0);
  // Block 0 is the outside. Its step holds list number 0, and BeginList() counts from 1, so the
  // first list finds the outside not yet asked.
  blocks_.assign(1, {});
  steps_.assign(1, {});
  nbrLists_ = 0;
}

// Neighbours are often in the same block, and raising one count again and again takes longer than
// raising several in turn.
std::vector<std::uint32_t> RowPartition::CountRows() const {
  constexpr std::uint32_t kNbrTurns = 4;
  std::vector<std::uint32_t> counts(blocks_.size() * kNbrTurns);
  ForEachPage([&, blockOf = blockOf_.data(), count = counts.data()](std::uint32_t first,
                                                                    std::uint32_t end) {
    for (std::uint32_t row = first; row != end; ++row) {
      // Block 5 and row 10 raise count 5 * 4 + 2 = 22. Outside rows of skipped pages aren't
      // counted, so the first result is not the number of all outside rows.
      ++count[std::size_t{blockOf[row]} * kNbrTurns + row % kNbrTurns];
    }
  });
  std::vector<std::uint32_t> nbrRows;
  for (auto count = counts.cbegin(); count != counts.cend(); count += kNbrTurns) {
    nbrRows.push_back(std::accumulate(count, count + kNbrTurns, 0u));
  }
  return nbrRows;
}

std::vector<std::uint32_t> RowPartition::FindOwnedRows() const {
  std::vector<std::uint8_t> owned;
  for (const Step& step : steps_) owned.push_back(step.owner != 0);
  std::vector<std::uint32_t> rows;
  std::array<std::uint32_t, kPageRows> found;
  ForEachPage([&, blockOf = blockOf_.data(), isOwned = owned.data()](std::uint32_t first,
                                                                     std::uint32_t end) {
    std::size_t nbrFound = 0;
    for (std::uint32_t row = first; row != end; ++row) {
      found[nbrFound] = row;  // a row without an owner is overwritten, which needs no branch
      nbrFound += isOwned[blockOf[row]];
    }
    rows.insert(rows.end(), found.begin(), found.begin() + nbrFound);
  });
  return rows;
}

}  // namespace tessal
