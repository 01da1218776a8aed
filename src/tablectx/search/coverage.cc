#include "tablectx/search/coverage.h"

#include <algorithm>

namespace tessal {

Coverage::Coverage(const HeardWords& words) {
  for (const auto* const list : {&words.rowWords, &words.extraWords}) {
    for (const FuzzySearchWord& word : *list) {
      borders_.push_back(word.startFrame);
      borders_.push_back(word.endFrame + 1);
    }
  }
  std::ranges::sort(borders_);
  borders_.erase(std::unique(borders_.begin(), borders_.end()), borders_.end());
  sum_.best.resize(borders_.size());
  Keep();
}

void Coverage::Add(const FuzzySearchItem& item) {
  const FuzzySearchWord& word = *item.word;
  if (word.evidence <= 0) return;
  sum_.evidence += word.evidence;
  ++sum_.nbrWords;
  if (item.indexedWord != FuzzySearchItem::kNone && item.indexedWord != word.wordId) {
    // The frames of the rest of the word aren't known, nor what is lost there.
    sum_.ofParts += word.evidence;
    return;
  }
  const std::int64_t nbrFrames = std::int64_t{word.endFrame} - word.startFrame + 1;
  const std::int64_t perFrame = word.evidence * kUnit / nbrFrames + 1;
  for (auto i = static_cast<std::size_t>(std::ranges::lower_bound(borders_, word.startFrame) -
                                         borders_.begin());
       borders_[i] <= word.endFrame; ++i) {
    sum_.best[i] = std::max(sum_.best[i], perFrame);
  }
}

std::int64_t Coverage::GetScore() const {
  std::int64_t sum = 0;
  for (std::size_t i = 1; i < borders_.size(); ++i) {
    sum += sum_.best[i - 1] * (std::int64_t{borders_[i]} - borders_[i - 1]);
  }
  // What neighbours lose is rounded down for both.
  return std::min(sum_.evidence, sum_.ofParts + sum / kUnit + 1 + 2 * std::int64_t{sum_.nbrWords});
}

}  // namespace tessal
