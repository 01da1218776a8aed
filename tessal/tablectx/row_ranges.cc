/*
 * Checks, builds and combines lists of rows in which bit 31 marks the start of a range.
 * IntersectRows() and NormaliseRows() build their results with RowRanges::Append(), so neighbours
 * are joined there, too.
 */
#include "tessal/tablectx/row_ranges.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal {

bool AreRowRanges(std::span<const std::uint32_t> words, std::uint32_t nbrRows) noexcept {
  std::uint32_t next = 0;  // the smallest row that may follow
  bool isInRange = false;
  for (const std::uint32_t word : words) {
    const std::uint32_t row = word & kMaxRow;
    const bool isStart = (word & kRangeStart) != 0;
    // The last row of a range must be larger than its first, and no second start may come before
    // it.
    if (row < next || row >= nbrRows || (isInRange && isStart)) return false;
    isInRange = isStart;
    next = row + 1;
  }
  // A start at the very end has no last row.
  return !isInRange;
}

void RowRanges::Append(const RowRange& range) {
  const std::size_t size = words_.size();
  const bool endsWithRange = size >= 2 && (words_[size - 2] & kRangeStart) != 0;
  // Behind the range 3 to 5, row 7 begins anew, 6 extends it to 3 to 6, and 4 changes nothing.
  if (size == 0 || range.first > std::uint64_t{words_.back()} + 1) {
    words_.push_back(range.first);
    if (range.last != range.first) {
      words_.back() |= kRangeStart;
      words_.push_back(range.last);
    }
  } else if (range.last > words_.back()) {
    // A single row at the end needs a second word to become a range: 9 and then 10 give {9 |
    // kRangeStart, 10}.
    if (!endsWithRange) {
      words_.push_back(words_.back());
      words_[size - 1] |= kRangeStart;
    }
    words_.back() = range.last;
  }
}

void RowRanges::SplitPairs(std::uint32_t from) noexcept {
  for (std::size_t i = 0; i + 1 < words_.size(); ++i) {
    const std::uint32_t last = words_[i + 1];
    // The mark is part of the comparison, so the last word of a range isn't taken for a start.
    if (last >= from && words_[i] == ((last - 1) | kRangeStart)) words_[i] &= kMaxRow;
  }
}

void IntersectRows(RowRangeView a, RowRangeView b, RowRanges& to) {
  to.Clear();
  auto inA = a.begin();
  auto inB = b.begin();
  while (inA != a.end() && inB != b.end()) {
    const RowRange rangeA = *inA;
    const RowRange rangeB = *inB;
    const RowRange both{std::max(rangeA.first, rangeB.first), std::min(rangeA.last, rangeB.last)};
    if (both.first <= both.last) to.Append(both);
    // The range that ends first can't meet anything further on; both go when they end together.
    // From 3 to 9 against 1 to 4 and 8 to 12 come 3 to 4 and 8 to 9.
    if (rangeA.last <= rangeB.last) ++inA;
    if (rangeB.last <= rangeA.last) ++inB;
  }
}

void NormaliseRows(std::span<const std::uint32_t> words, RowRanges& to) {
  to.Clear();
  for (std::size_t i = 0; i < words.size(); ++i) {
    RowRange range{words[i] & kMaxRow, words[i] & kMaxRow};
    if ((words[i] & kRangeStart) != 0) {
      if (++i == words.size() || (words[i] & kRangeStart) != 0) {
        throw DataError("Corrupted activation indexer");
      }
      range.last = words[i];
    }
    // A range may begin with the last row so far: 3 to 5 and 5 to 8 become 3 to 8.
    if (range.last < range.first || (!to.empty() && range.first < to.words().back())) {
      throw DataError("Activation list or indexer unsorted");
    }
    to.Append(range);
  }
}

}  // namespace tessal
