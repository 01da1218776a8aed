/*
 * Extends start places by one step of a cheapest-alignment search and gathers the results in a
 * bounded heap. Run hands each start place to ExpandBelow, which walks its branch record by
 * record; WalkLabel goes down a label and ComputeRow fills each row from the one above. They share
 * `table_` and `waiting_`: start places met on the way are merged into the rows and taken off the
 * front, so their branches aren't walked again.
 */
#include "tessal/treectx/spelling/spell_expansion.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace tessal {

void SpellHypotheses::Offer(std::uint64_t score, SpellNames::Place place) {
  if (score >= limit_) return;
  if (heap_.size() == capacity_) {
    // In a full heap `limit_` is at most the worst score, so the newcomer is cheaper than what it
    // drives out.
    std::ranges::pop_heap(heap_, {}, &SpellHypothesis::score);
    heap_.pop_back();
  }
  // The cast loses nothing, as `limit_` starts at 0xFFFFFFFF and only falls.
  heap_.push_back({static_cast<std::uint32_t>(score), place});
  std::ranges::push_heap(heap_, {}, &SpellHypothesis::score);
  limit_ = std::min(limit_, score + beam_);
  if (heap_.size() == capacity_) limit_ = std::min<std::uint64_t>(limit_, heap_.front().score);
}

std::vector<SpellHypothesis> SpellHypotheses::Take() {
  // A full heap refuses what costs as much as its worst one, but keeps that.
  std::uint64_t best = 0xFFFFFFFF;
  for (const SpellHypothesis& one : heap_) best = std::min<std::uint64_t>(best, one.score);
  // The limit held back later offers only. With a beam of 10, a 30 that was kept before a 12 came
  // goes now, since 30 >= 22.
  std::erase_if(heap_, [&](const SpellHypothesis& one) { return one.score >= best + beam_; });
  std::ranges::sort(heap_, {}, [](const SpellHypothesis& one) {
    return std::pair(one.place.record, one.place.nbrLetters);
  });
  return std::move(heap_);
}

SpellExpansion::SpellExpansion(const SpellNames& names, const SpellStep& step,
                               std::span<const std::uint32_t> deletions,
                               std::span<const std::uint32_t> band, std::uint32_t nbrDone)
    : names_(names),
      step_(step),
      deletions_(deletions),
      firstColumns_{0},
      nbrColumns_(step.nbrPositions + 1) {
  for (const std::uint32_t column : band) {
    // The band counts from the first letter ever said, the table from this step: column 5 with 3
    // done is column 2 here.
    const std::uint32_t first = column > nbrDone ? column - nbrDone : 0;
    if (first > step.nbrPositions) break;
    firstColumns_.push_back(first);
  }
  // Row 0 stands for no letters, so `band[k]` belongs to row k + 1.
  nbrRows_ = static_cast<int>(firstColumns_.size());
  table_.resize((names.GetMaxLength() + 1) * nbrColumns_);
}

void SpellExpansion::Run(std::span<const SpellHypothesis> start, SpellHypotheses& found) {
  waiting_ = start;
  while (!waiting_.empty()) {
    const SpellHypothesis& from = waiting_.front();
    waiting_ = waiting_.subspan(1);
    ExpandBelow(from, found);
  }
}

void SpellExpansion::ExpandBelow(const SpellHypothesis& from, SpellHypotheses& found) {
  const int top = static_cast<int>(from.place.nbrLetters);
  std::uint64_t* const row = Row(top);
  row[0] = from.score;
  for (std::uint32_t j = 0; j < step_.nbrPositions; ++j) row[j + 1] = row[j] + step_.insertions[j];
  found.Offer(row[step_.nbrPositions], from.place);

  std::uint32_t record = from.place.record;
  // A record that shares at least `top` letters is still in the branch. Its depth is the row to go
  // on from, and the rows down to there hold the shared letters.
  for (int at = top; at >= top; at = names_[record].depth) {
    record = WalkLabel(record, at, found);
    // Drops places in records already passed, as IsNextAt looks only at the front.
    while (!waiting_.empty() && waiting_.front().place.record < record) {
      waiting_ = waiting_.subspan(1);
    }
  }
}

// Goes on from the first `at` letters of the record's name. Returns the record that comes next.
std::uint32_t SpellExpansion::WalkLabel(std::uint32_t record, int at, SpellHypotheses& found) {
  const int end = std::min(names_[record].end(), nbrRows_ - 1);
  while (at < end) {
    const std::uint64_t lowest = ComputeRow(record, at);
    ++at;
    found.Offer(Row(at)[step_.nbrPositions], {record, static_cast<std::uint32_t>(at)});
    if (lowest < found.limit()) continue;
    const std::uint32_t next = names_.EndOfBranch(record, at);
    // A start place further down brings its own score into a deeper row, so a costly row ends the
    // branch only when none waits there.
    if (waiting_.empty() || waiting_.front().place.record >= next) return next;
  }
  // Records that share `nbrRows_ - 1` letters or more have no row left in the band. With 4 rows,
  // depth 3 is passed over, while depth 2 still has row 3 to fill.
  return names_.EndOfBranch(record, nbrRows_ - 1);
}

// The row below `at` letters. Returns its lowest cost.
std::uint64_t SpellExpansion::ComputeRow(std::uint32_t record, int at) {
  const LetterNumber letter = names_.GetLetter(names_[record], at);
  const std::uint32_t* const costs = &step_.costs[letter * std::size_t{SpellStep::kMaxPositions}];
  const std::uint64_t deletion = deletions_[letter];
  const std::uint64_t* const above = Row(at);
  std::uint64_t* const row = Row(at + 1);

  const std::uint32_t first = firstColumns_[static_cast<std::size_t>(at) + 1];
  row[first] = above[first] + deletion;
  if (first == 0 && IsNextAt(record, at + 1)) {
    // The score from the step before replaces what a deletion would give, and the place counts as
    // visited.
    row[0] = waiting_.front().score;
    waiting_ = waiting_.subspan(1);
  } else if (first > firstColumns_[static_cast<std::size_t>(at)]) {
    // The cell above left was computed only if the row above begins further left.
    row[first] = std::min(row[first], above[first - 1] + costs[first - 1]);
  }
  std::uint64_t lowest = row[first];
  for (std::uint32_t j = first; j < step_.nbrPositions; ++j) {
    // In the header's table, r against t gives min(0 + 9, 7 + 6, 6 + 7) = 9.
    row[j + 1] =
        std::min({above[j] + costs[j], row[j] + step_.insertions[j], above[j + 1] + deletion});
    lowest = std::min(lowest, row[j + 1]);
  }
  return lowest;
}

bool SpellExpansion::IsNextAt(std::uint32_t record, int nbrLetters) const noexcept {
  if (waiting_.empty()) return false;
  const SpellNames::Place& place = waiting_.front().place;
  return place.record == record && place.nbrLetters == static_cast<std::uint32_t>(nbrLetters);
}

}  // namespace tessal
