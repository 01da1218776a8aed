#include "search/history_n_best.h"

#include <algorithm>
#include <utility>

namespace tessal {

HistoryNBest::HistoryNBest(const WordHistory& history, std::span<const WordHistory::Way> ends,
                           std::uint32_t lastFrame)
    : history_(history), lastFrame_(lastFrame) {
  for (const Way& end : ends) Push(end.score, kNone, 0, end);
}

void HistoryNBest::Push(std::int64_t score, std::size_t model, std::size_t depth, const Way& way) {
  candidates_.push({score, nbrPushed_++, model, depth, way});
}

std::span<const HistoryPath> HistoryNBest::Fetch(std::size_t count) {
  while (paths_.size() < count && !candidates_.empty()) {
    const Candidate next = candidates_.top();
    candidates_.pop();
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
    if (!isLast) more += ways[i].score - node->best.score;
  }
  return path;
}

}  // namespace tessal
