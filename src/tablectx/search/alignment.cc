/*
 * Prices the step from one word of a chain to the next, and sets up the silent borders from which
 * chains start and at which they end.
 */
#include "tablectx/search/alignment.h"

#include <algorithm>

#include "tablectx/search/overlap_cost.h"

namespace tessal {
namespace {

constexpr std::uint32_t kSilence = 5;  // frames on both sides of the utterance

// A word that has nothing in common with any other.
FuzzySearchWord MakeBorder(std::uint32_t frame) {
  return {.startFrame = frame, .endFrame = frame, .duration = 10000};
}

}  // namespace

// The maximum keeps the unsigned subtraction from wrapping: an earliest start of 12 puts the
// border at 7, one of 3 puts it at 0.
ChainCosts::ChainCosts(const HeardWords& words, const IFuzzySearchCtx& table, bool costsChanges)
    : table_(table),
      costsChanges_(costsChanges),
      before_(MakeBorder(std::max(words.earliestStart, kSilence) - kSilence)),
      behind_(MakeBorder(words.latestEnd + kSilence)) {}

std::int64_t ChainCosts::Between(const FuzzySearchItem& a, const FuzzySearchItem& b) const {
  // Two words without a cell have equal keys but share no column, so kNone counts as a change.
  const bool isChange = a.cellKey == FuzzySearchItem::kNone || a.cellKey != b.cellKey;
  return OverlapCost(a, b, table_) + (costsChanges_ && isChange ? 1 : 0);
}

std::int64_t ChainCosts::FindLastFrame(const FuzzySearchItem& item) const {
  return tessal::FindLastFrame(item, table_);
}

std::int64_t ChainCosts::FindFirstFrame(const FuzzySearchItem& item) const {
  return tessal::FindFirstFrame(item, table_);
}

}  // namespace tessal
