/*
 * Holds what chain searches share: paths of a traced graph become chains with their loss and
 * penalty, and neighbouring words get a price for overlap and for change of cell.
 */
#include "tessal/tablectx/search/alignment.h"

#include <algorithm>

#include "tessal/tablectx/search/arena.h"
#include "tessal/tablectx/search/cell_fit.h"
#include "tessal/tablectx/search/overlap_cost.h"

namespace tessal {
namespace {

constexpr std::uint32_t kSilence = 5;  // frames on both sides of the utterance

// A word that has nothing in common with any other.
FuzzySearchWord MakeBorder(std::uint32_t frame) {
  return {.startFrame = frame, .endFrame = frame, .duration = 10000};
}

}  // namespace

std::vector<Aligner::Chain> Aligner::FetchChains(bool withRow, const Limits& limits) {
  graph_.Clear();
  const PathGraph::NodeId start = Trace(withRow, limits, graph_);
  std::vector<Chain> chains;
  std::vector<FuzzySearchItem> items;
  graph_.ListPaths(start, limits.loss, [&](PathGraph::Path path, std::int64_t loss) {
    items.clear();
    ListItems(path, items);
    // `items` is refilled for each path, so the chain needs its own copy in the arena.
    chains.push_back({CopyToArena(*arena_, Items(items)), loss, CountOthers(items) * penalty_});
    return chains.size() < limits.nbrChains;
  });
  return chains;
}

// Frames are unsigned, so the start is raised to kSilence before the subtraction: 12 gives 7, and
// 3 gives 0 instead of wrapping. start_ and end_ point to these two words.
ChainCosts::ChainCosts(const HeardWords& words, const IFuzzySearchCtx& table, std::int32_t penalty)
    : table_(table),
      penalty_(penalty),
      before_(MakeBorder(std::max(words.earliestStart, kSilence) - kSilence)),
      behind_(MakeBorder(words.latestEnd + kSilence)) {}

std::int64_t ChainCosts::Between(const FuzzySearchItem& a, const FuzzySearchItem& b) const {
  // Two words without a cell share the key kNone, yet count as a change. That costs 1 if the
  // penalty is 0, otherwise nothing.
  const bool isChange = a.cellKey == FuzzySearchItem::kNone || a.cellKey != b.cellKey;
  return OverlapCost(a, b, table_) + (isChange ? GetLeast() : 0);
}

std::int64_t ChainCosts::FindLastFrame(const FuzzySearchItem& item) const {
  // The member hides the function of the same name, so the namespace must be given.
  return tessal::FindLastFrame(item, table_);
}

std::int64_t ChainCosts::FindFirstFrame(const FuzzySearchItem& item) const {
  return tessal::FindFirstFrame(item, table_);
}

}  // namespace tessal
