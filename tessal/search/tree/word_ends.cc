/*
 * Keeps a limited number of scored word ends, shared out among the stretches of an utterance so
 * that the rank within a stretch counts before the score. After Start, each stretch opens with
 * BeginStretch, takes its words through Add and is trimmed by EndStretch. Fetch sorts a copy, so
 * it may be called at any time and changes nothing.
 */
#include "tessal/search/tree/word_ends.h"

#include <algorithm>
#include <iterator>
#include <tuple>

namespace tessal {

void TreeWordEnds::Start(std::uint32_t count) {
  count_ = count;
  nbrStretches_ = 0;
  kept_.clear();
  places_.clear();
}

void TreeWordEnds::BeginStretch() noexcept { firstChanged_ = nbrStretches_++; }

void TreeWordEnds::Add(const TreeWordEnd& end) {
  const std::uint32_t stretch = nbrStretches_ - 1;
  const auto [place, isNew] = places_.try_emplace(KeyOf(end), kept_.size());
  if (isNew) {
    kept_.push_back({end, stretch});
    return;
  }
  Kept& known = kept_[place->second];
  firstChanged_ = std::min(firstChanged_, known.stretch);
  if (end.score < known.end.score) known = {end, stretch};
}

void TreeWordEnds::SortByRank(std::vector<Kept>& ends) {
  std::ranges::sort(ends, {}, [](const Kept& kept) {
    return std::tuple(kept.stretch, kept.end.score, KeyOf(kept.end));
  });
  for (std::size_t i = 1; i < ends.size(); ++i) {
    ends[i].rank = ends[i].stretch == ends[i - 1].stretch ? ends[i - 1].rank + 1 : 0;
  }
  // Rank goes before score: a stretch with 5 and 6 and another with 90 give the order 5, 90, 6.
  std::ranges::stable_sort(ends, {},
                           [](const Kept& kept) { return std::tuple(kept.rank, kept.end.score); });
}

void TreeWordEnds::EndStretch() {
  std::vector<Kept> settled;
  // Only stretches from firstChanged_ on are trimmed, so kept_ as a whole may hold more than
  // count_; Fetch applies the limit to all.
  const auto changing = std::ranges::partition(
      kept_, [this](const Kept& kept) { return kept.stretch >= firstChanged_; });
  std::ranges::move(changing, std::back_inserter(settled));
  SortByRank(settled);
  if (settled.size() > count_) settled.resize(count_);
  kept_.erase(changing.begin(), changing.end());
  kept_.insert(kept_.end(), settled.begin(), settled.end());
  // Trimming and sorting have moved the ends, so every place that Add remembered is stale.
  places_.clear();
  for (std::size_t i = 0; i != kept_.size(); ++i) places_[KeyOf(kept_[i].end)] = i;
}

std::vector<TreeWordEnd> TreeWordEnds::Fetch(std::size_t count, std::int64_t score) const {
  std::vector<Kept> ends = kept_;
  SortByRank(ends);
  std::vector<TreeWordEnd> fetched;
  for (const Kept& kept : ends) {
    if (fetched.size() == std::min<std::size_t>(count, count_)) break;
    fetched.push_back(kept.end);
    fetched.back().score += score;
  }
  return fetched;
}

}  // namespace tessal
