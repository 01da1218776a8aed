/*
 * Finds paths lazily, cheapest first, with a heap of candidates. The constructor puts in the ends;
 * Fetch takes out the best candidate, and Extract writes its path out and pushes the steps that
 * leave it further back. A candidate names its model by index, so ways_ and paths_ must grow
 * together.
 */
#include "tessal/search/history_n_best.h"

#include <algorithm>
#include <utility>

namespace tessal {

HistoryNBest::HistoryNBest(const WordHistory& history, std::span<const WordHistory::Way> ends,
                           std::uint32_t lastFrame)
    : history_(history), lastFrame_(lastFrame) {
  for (const Way& end : ends) Push(end.score, kNone, 0, end);
}

void HistoryNBest::Push(std::int64_t score, std::size_t model, std::size_t depth, const Way& way) {
  if (candidates_.size() == 2 * kMaxPaths) DropWorst();
  candidates_.push_back({score, nbrPushed_++, model, depth, way});
  std::push_heap(candidates_.begin(), candidates_.end());
}

void HistoryNBest::DropWorst() {
  // Each candidate gives one path, so no more are needed than paths may still be found: with 300
  // found, the best 700 stay.
  const auto end = candidates_.begin() + static_cast<std::ptrdiff_t>(kMaxPaths - paths_.size());
  const auto isBetter = [](const Candidate& a, const Candidate& b) { return b < a; };
  std::nth_element(candidates_.begin(), end, candidates_.end(), isBetter);
  candidates_.erase(end, candidates_.end());
  std::make_heap(candidates_.begin(), candidates_.end());
}

std::span<const HistoryPath> HistoryNBest::Fetch(std::size_t count) {
  count = std::min(count, kMaxPaths);
  while (paths_.size() < count && !candidates_.empty()) {
    std::pop_heap(candidates_.begin(), candidates_.end());
    const Candidate next = candidates_.back();
    candidates_.pop_back();
    Extract(next);
  }
  return std::span(paths_).first(std::min(count, paths_.size()));
}

void HistoryNBest::Extract(const Candidate& candidate) {
  Ways ways;
  if (candidate.model != kNone) {
    const Ways& model = ways_[candidate.model];
    ways.assign(model.begin(), model.begin() + static_cast<std::ptrdiff_t>(candidate.depth));
  }
  ways.push_back(candidate.way);
  while (ways.back().from != WordHistory::kNone) {
    const WordHistory::Node& node = history_.node(ways.back().from);
    for (std::uint32_t id = node.others; id != WordHistory::kNone; id = history_.other(id).next) {
      const Way& other = history_.other(id).way;
      // paths_.size() is the number this path gets when it is stored below. With a path of 12, a
      // best way of 5 and another of 8, the new one costs 12 + 8 - 5 = 15.
      Push(candidate.score + other.score - node.best.score, paths_.size(), ways.size(), other);
    }
    ways.push_back(node.best);
  }
  paths_.push_back(ToPath(ways, candidate.score));
  ways_.push_back(std::move(ways));
}

// A way's score is that of the best path that takes it. This one may cost more before it.
HistoryPath HistoryNBest::ToPath(const Ways& ways, std::int64_t score) const {
  HistoryPath path;
  path.score = score;
  std::int64_t more = 0;
  for (std::size_t i = ways.size(); i-- > 0;) {
    const bool isLast = i == 0;
    const WordHistory::Node* const node = isLast ? nullptr : &history_.node(ways[i - 1].from);
    path.elements.push_back(
        {ways[i].place, ways[i].score + more, isLast ? lastFrame_ : node->frame});
    // A way of 5 into a node whose best is 3 makes all later elements 2 dearer: a last way of 10
    // then ends at 12, the score of the path.
    if (!isLast) more += ways[i].score - node->best.score;
  }
  return path;
}

}  // namespace tessal
