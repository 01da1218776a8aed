/*
 * Finds the best chains through words ordered by time, as longest paths from a start item to an
 * end item. Align merges the row's words with the extra ones and fills any_ and withRow_ from back
 * to front through ChooseFollower. Trace then walks forward over these values and puts the ways
 * that lose no more than the limit into a graph, and ListItems turns a path of it back into words.
 * Both read what the last Align left behind, so they must run before the next one.
 */
#include "tessal/tablectx/search/chain_alignment.h"

#include <algorithm>

namespace tessal {

using enum FuzzyWordKind;

namespace {

// The sort of extraItems_ and the merge in Align must use this same order, or the merge would get
// unsorted input.
bool IsEarlier(const FuzzySearchItem* a, const FuzzySearchItem* b) {
  return OrderOf(*a) < OrderOf(*b);
}

}  // namespace

ChainAligner::ChainAligner(const HeardWords& words, const IFuzzySearchCtx& table, ItemList rowItems,
                           Items extraItems, std::int32_t penalty, std::pmr::memory_resource* arena)
    : Aligner(penalty, arena), costs_(words, table, penalty), rowItems_(rowItems) {
  for (const FuzzySearchItem& item : extraItems) extraItems_.push_back(&item);
  std::ranges::stable_sort(extraItems_, IsEarlier);
}

Aligner::Scores ChainAligner::Align(std::span<const std::uint32_t> words) {
  items_.assign(1, &costs_.start());
  for (const std::uint32_t word : words) items_.push_back(rowItems_[word]);
  items_.insert(items_.end(), extraItems_.begin(), extraItems_.end());
  // Both halves must be sorted already: `words` has to list the row items in ascending order.
  std::inplace_merge(items_.begin() + 1, items_.end() - std::ssize(extraItems_), items_.end(),
                     IsEarlier);
  items_.push_back(&costs_.end());

  any_.assign(items_.size(), kNoChain);
  withRow_.assign(items_.size(), kNoChain);
  any_.back() = 0;
  // Goes backwards because ChooseFollower reads the values of all later items. Without any words,
  // start finds no follower and both scores stay unset.
  for (auto at = static_cast<std::uint32_t>(items_.size() - 1); at-- != 0;) ChooseFollower(at);
  Scores scores;
  if (any_[0] != kNoChain) scores.any = any_[0];
  if (withRow_[0] != kNoChain) scores.withRow = withRow_[0];
  return scores;
}

// The loop in which everything happens: which word goes best behind this one?
void ChainAligner::ChooseFollower(std::uint32_t at) {
  const std::int64_t worth = costs_.GetWorth(*items_[at]);
  const bool isRow = IsRow(at);
  std::int64_t any = kNoChain;
  std::int64_t withRow = kNoChain;
  for (std::uint32_t next = at + 1; next != GetEndOfFollowers(at); ++next) {
    // Most words are out of the question before it is known what they cost behind this one.
    const bool mayBeBest = worth + any_[next] > any;
    // A row word meets the need for one by itself, so its withRow value is simply its any value.
    const bool mayBeBestWithRow = !isRow && worth + withRow_[next] > withRow;
    if (!mayBeBest && !mayBeBestWithRow) continue;
    const std::int64_t gain = worth - costs_.Between(*items_[at], *items_[next]);
    any = std::max(any, gain + any_[next]);
    // With a positive worth, even kNoChain passes the test above; without this check a missing
    // chain would become a score.
    if (withRow_[next] != kNoChain) withRow = std::max(withRow, gain + withRow_[next]);
  }
  any_[at] = any;
  withRow_[at] = isRow ? any : withRow;
}

PathGraph::NodeId ChainAligner::Trace(bool withRow, const Limits& limits, PathGraph& graph) {
  // Behind a word, as long as a word of the row must still come or not.
  struct Spot {
    std::int64_t leastLoss = INT64_MAX;  // up to here
    BestEdges<PathGraph::Edge>::Edges edges{};
    PathGraph::NodeId node = PathGraph::kEnd;
  };
  std::vector<Spot> spots(2 * items_.size());
  const auto end = static_cast<std::uint32_t>(items_.size() - 1);
  // Spot 2 * item + 1 still needs a row word, spot 2 * item doesn't. Start is item 0, so `withRow`
  // itself is the index of the first spot.
  spots[withRow].leastLoss = 0;
  for (std::uint32_t i = 0; i != 2 * end; ++i) {
    if (spots[i].leastLoss > limits.loss) continue;
    const std::uint32_t at = i / 2;
    // A row word ends the need: from spot 7, item 3, the way to item 5 leads to spot 10 if item 3
    // is a row word, else to spot 11.
    const bool needsRow = i % 2 != 0 && !IsRow(at);
    const std::vector<std::int64_t>& values = needsRow ? withRow_ : any_;
    const std::int64_t worth = costs_.GetWorth(*items_[at]);
    BestEdges<PathGraph::Edge> best(limits.loss - spots[i].leastLoss);
    for (std::uint32_t next = at + 1; next != GetEndOfFollowers(at); ++next) {
      // The end has no withRow value, so a way that still needs a row word can't finish there.
      if (values[next] == kNoChain || worth + values[next] < best.GetLeast()) continue;
      const std::uint32_t changes = next != end && IsChange(*items_[at], *items_[next]) ? 1 : 0;
      best.Offer(worth - costs_.Between(*items_[at], *items_[next]) + values[next],
                 {.to = 2 * next + needsRow,
                  .changes = changes,
                  .meaning = items_[at]->meaning,
                  .item = at});
    }
    spots[i].edges = best.Finish();
    for (const PathGraph::Edge& edge : spots[i].edges) {
      std::int64_t& leastLoss = spots[edge.to].leastLoss;
      leastLoss = std::min(leastLoss, spots[i].leastLoss + edge.loss);
    }
  }
  // Backwards, since the nodes that edges lead to must exist first. Here `to` changes from a spot
  // to a node.
  for (std::uint32_t i = 2 * end; i-- != 0;) {
    if (spots[i].leastLoss > limits.loss) continue;
    for (PathGraph::Edge& edge : spots[i].edges) edge.to = spots[edge.to].node;
    spots[i].node = graph.AddNode(spots[i].edges);
  }
  return spots[withRow].node;
}

void ChainAligner::ListItems(PathGraph::Path path, std::vector<FuzzySearchItem>& items) const {
  for (const PathGraph::Edge* const edge : path) {
    // An edge carries the item it leaves; item 0 is the start and no word.
    if (edge->item != 0) items.push_back(*items_[edge->item]);
  }
}

}  // namespace tessal
