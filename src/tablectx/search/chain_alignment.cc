#include "tablectx/search/chain_alignment.h"

#include <algorithm>

#include "tablectx/search/arena.h"

namespace tessal {

using enum FuzzyWordKind;

namespace {

bool IsEarlier(const FuzzySearchItem* a, const FuzzySearchItem* b) {
  return OrderOf(*a) < OrderOf(*b);
}

}  // namespace

ChainAligner::ChainAligner(const HeardWords& words, const IFuzzySearchCtx& table, ItemList rowItems,
                           Items extraItems, bool costsChanges, std::pmr::memory_resource* arena)
    : costs_(words, table, costsChanges), rowItems_(rowItems), arena_(arena) {
  for (const FuzzySearchItem& item : extraItems) extraItems_.push_back(&item);
  std::ranges::stable_sort(extraItems_, IsEarlier);
}

Aligner::Scores ChainAligner::Align(std::span<const std::uint32_t> words) {
  graph_.Clear();
  items_.assign(1, &costs_.start());
  for (const std::uint32_t word : words) items_.push_back(rowItems_[word]);
  items_.insert(items_.end(), extraItems_.begin(), extraItems_.end());
  std::inplace_merge(items_.begin() + 1, items_.end() - std::ssize(extraItems_), items_.end(),
                     IsEarlier);
  items_.push_back(&costs_.end());

  found_.assign(items_.size(), {});
  found_.back().any = 0;
  for (auto at = static_cast<std::uint32_t>(items_.size() - 1); at-- != 0;) {
    found_[at] = ChooseFollower(at);
  }
  Scores scores;
  if (found_[0].any != kNoChain) scores.any = found_[0].any;
  if (found_[0].withRow != kNoChain) scores.withRow = found_[0].withRow;
  return scores;
}

// The loop in which everything happens: which word goes best behind this one?
ChainAligner::Found ChainAligner::ChooseFollower(std::uint32_t at) {
  const FuzzySearchItem& from = *items_[at];
  const bool isRow = from.kind == FUZZYWORD_ROW;
  const std::int64_t evidence = from.word->evidence;
  const auto end = static_cast<std::uint32_t>(items_.size() - 1);
  BestEdges<PathGraph::Edge> any;
  BestEdges<PathGraph::Edge> withRow;
  // Something must have been said.
  for (std::uint32_t next = at + 1; next != (at == 0 ? end : end + 1); ++next) {
    const Found& found = found_[next];
    const bool goesOnWithRow = found.withRow != kNoChain && !isRow;
    // Most words are out of the question before it is known what they cost behind this one.
    if (evidence + found.any < any.value() &&
        !(goesOnWithRow && evidence + found.withRow >= withRow.value())) {
      continue;
    }
    const FuzzySearchItem& to = *items_[next];
    const std::int64_t gain = evidence - costs_.Between(from, to);
    const std::uint32_t changes = next != end && IsChange(from, to) ? 1 : 0;
    any.Offer(gain + found.any, {found.anyPaths, changes, at});
    if (goesOnWithRow) withRow.Offer(gain + found.withRow, {found.rowPaths, changes, at});
  }
  Found best{.any = any.value(), .withRow = withRow.value()};
  if (best.any != kNoChain) best.anyPaths = graph_.AddNode(any.edges());
  if (isRow) {
    best.withRow = best.any;
    best.rowPaths = best.anyPaths;
  } else if (best.withRow != kNoChain) {
    best.rowPaths = graph_.AddNode(withRow.edges());
  }
  return best;
}

std::vector<Aligner::Items> ChainAligner::FetchChains(bool withRow) {
  std::vector<Items> chains;
  std::vector<FuzzySearchItem> chain;
  const PathGraph::NodeId paths = withRow ? found_[0].rowPaths : found_[0].anyPaths;
  graph_.ListPaths(paths, kMaxChains, [&](std::span<const PathGraph::Edge* const> path) {
    chain.clear();
    for (const PathGraph::Edge* const edge : path) {
      if (edge->item != 0) chain.push_back(*items_[edge->item]);
    }
    chains.push_back(CopyToArena(*arena_, Items(chain)));
  });
  return chains;
}

}  // namespace tessal
