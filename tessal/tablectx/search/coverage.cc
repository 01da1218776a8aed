/*
 * Sets an upper limit to the score that chains of some words can reach, without aligning them. The
 * constructor cuts the utterance at the borders of the heard words. MakePart makes an empty sum
 * over these intervals, AddWord and Join fill it, and GetScore reads it, so parts fit together
 * only when they come from the same Coverage.
 */
#include "tessal/tablectx/search/coverage.h"

#include <algorithm>

#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

// Where words have more borders, some are left out: words then count a little further than they
// reach. So a part never needs much memory.
constexpr std::size_t kMaxBorders = 1024;

}  // namespace

Coverage::Coverage(const HeardWords& words) {
  for (const auto* const list : {&words.rowWords, &words.extraWords}) {
    for (const FuzzySearchWord& word : *list) {
      borders_.push_back(word.startFrame);
      borders_.push_back(word.endFrame + 1);
    }
  }
  std::ranges::sort(borders_);
  borders_.erase(std::unique(borders_.begin(), borders_.end()), borders_.end());
  if (borders_.size() <= kMaxBorders) return;
  const std::uint32_t last = borders_.back();
  // Index 0 is kept and the last border is appended, so the words still lie within the borders. Of
  // 2000 borders, every second one is kept, which leaves 1000 + 1. A last border that stands twice
  // only makes an interval without frames.
  const std::size_t distance = borders_.size() / kMaxBorders + 1;
  std::size_t nbrKept = 0;
  for (std::size_t i = 0; i < borders_.size(); i += distance) borders_[nbrKept++] = borders_[i];
  borders_.resize(nbrKept);
  borders_.push_back(last);
}

Coverage::Part Coverage::MakePart() const {
  return {.best = std::vector<Densities>(borders_.size() / kStep + 1)};
}

void Coverage::AddWord(const FuzzySearchItem& item, std::int32_t cost, Part& part) const {
  const FuzzySearchWord& word = *item.word;
  const std::int64_t evidence = std::int64_t{word.evidence} - cost;
  if (evidence <= 0) return;
  part.evidence += evidence;
  ++part.nbrWords;
  if (item.indexedWord != FuzzySearchItem::kNone && item.indexedWord != word.wordId) {
    // The frames of the rest of the word aren't known, nor what is lost there.
    part.ofParts += evidence;
    return;
  }
  const std::int64_t nbrFrames = std::int64_t{word.endFrame} - word.startFrame + 1;
  // One more than the quotient, so that rounding doesn't lose evidence: 100 over 3 frames gives
  // 34133 + 1, and 3 * 34134 / 1024 is 100, not 99.
  const auto perFrame = Saturate<std::int32_t>(evidence * kUnit / nbrFrames + 1);
  // The last border that isn't behind startFrame. REQUIRES: the constructor saw the word;
  // otherwise there may be no such border, or none that ends the loop.
  const auto behind = std::ranges::upper_bound(borders_, word.startFrame);
  for (auto i = static_cast<std::size_t>(behind - borders_.begin()) - 1;
       borders_[i] <= word.endFrame; ++i) {
    std::int32_t& best = part.best[i / kStep][i % kStep];
    best = std::max(best, perFrame);
  }
}

void Coverage::Join(const Part& other, Part& part) {
  for (std::size_t i = 0; i != part.best.size(); ++i) {
    Densities best = part.best[i];
    const Densities others = other.best[i];
    for (std::size_t k = 0; k != kStep; ++k) best[k] = std::max(best[k], others[k]);
    part.best[i] = best;
  }
  part.evidence += other.evidence;
  part.ofParts += other.ofParts;
  part.nbrWords += other.nbrWords;
}

std::int64_t Coverage::GetScore(const Part& part) const {
  // Evidence 100 and 80, both in frames 10 to 19, gives densities 10241 and 8193. The larger one
  // yields 100, so the score is min(180, 100 + 1 + 4) = 105.
  std::int64_t sum = 0;
  for (std::size_t i = 0; i + 1 < borders_.size(); ++i) {
    sum += part.best[i / kStep][i % kStep] * (std::int64_t{borders_[i + 1]} - borders_[i]);
  }
  // What neighbours lose is rounded down for both.
  return std::min(part.evidence, part.ofParts + sum / kUnit + 1 + 2 * std::int64_t{part.nbrWords});
}

}  // namespace tessal
