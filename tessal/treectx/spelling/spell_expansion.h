// One step of the search for spelled names: from places in the tree, over some letters that were
// said, to the best places behind them.
//
// A name costs what its cheapest alignment costs, as with edit distances. Rows are letters of the
// name, columns what was said:
//
//               c   a   t
//           0   6  12  18
//       c   7   0   6  12     a step down-right: this letter was heard, at its cost
//       a  14   7   0   6     a step right: what was said isn't in the name (insertion)
//       r  21  14   7   9     a step down: a letter of the name wasn't said (deletion)
//
// Three things make that fast for many names:
// - Names that begin alike share rows: each row is computed once for a branch of the tree.
// - Between steps only the best places are kept, with their costs in the last column. There the
//   next step begins.
// - A branch is left when a whole row costs too much, unless one of these places is in it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/treectx/spelling/spell_names.h"

namespace tessal {

// What has been said so far fits the first letters of a record's name at this cost.
struct SpellHypothesis {
  std::uint32_t score = 0;
  SpellNames::Place place;
};

// The best places that were found.
class SpellHypotheses {
 public:
  // Keeps at most `capacity`, and none that cost `beam` more than the best one.
  SpellHypotheses(std::size_t capacity, std::uint32_t beam) : capacity_(capacity), beam_(beam) {}

  void Offer(std::uint64_t score, SpellNames::Place place);
  // What costs as much is refused.
  std::uint64_t limit() const noexcept { return limit_; }
  // In the order of the tree.
  std::vector<SpellHypothesis> Take();

 private:
  std::size_t capacity_;
  std::uint32_t beam_;
  std::uint64_t limit_ = 0xFFFFFFFF;
  std::vector<SpellHypothesis> heap_;  // the worst one first
};

struct SpellStep {
  static constexpr std::uint32_t kMaxPositions = 10;

  std::uint32_t nbrPositions = 0;
  std::vector<std::uint32_t> costs;  // kMaxPositions for each letter: to have heard it there
  std::uint32_t insertions[kMaxPositions] = {};
};

class SpellExpansion {
 public:
  // `deletions`: by letter. `band`: for each letter of a name the first column of its row, counted
  // from the first letter that was ever said; `nbrDone` were said before this step.
  SpellExpansion(const SpellNames& names, const SpellStep& step,
                 std::span<const std::uint32_t> deletions, std::span<const std::uint32_t> band,
                 std::uint32_t nbrDone);

  // `start` is in the order of the tree.
  void Run(std::span<const SpellHypothesis> start, SpellHypotheses& found);

 private:
  std::uint64_t* Row(int nbrLetters) noexcept {
    return &table_[static_cast<std::size_t>(nbrLetters) * nbrColumns_];
  }
  void ExpandBelow(const SpellHypothesis& from, SpellHypotheses& found);
  std::uint32_t WalkLabel(std::uint32_t record, int at, SpellHypotheses& found);
  std::uint64_t ComputeRow(std::uint32_t record, int at);
  bool IsNextAt(std::uint32_t record, int nbrLetters) const noexcept;

  const SpellNames& names_;
  const SpellStep& step_;
  std::span<const std::uint32_t> deletions_;
  std::vector<std::uint32_t> firstColumns_;  // by row
  int nbrRows_;                              // deeper ones are out of the band
  std::size_t nbrColumns_;
  std::vector<std::uint64_t> table_;
  std::span<const SpellHypothesis> waiting_;  // where nobody has been yet
};

}  // namespace tessal
