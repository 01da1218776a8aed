#include "tablectx/search/coverage.h"

#include <algorithm>
#include <array>
#include <bit>

namespace tessal {
namespace {

constexpr std::uint32_t kMaxSpan = 2047;

}  // namespace

void Coverage::Add(const FuzzySearchItem& item) {
  const FuzzySearchWord& word = *item.word;
  onlyEvidence_ = word.evidence;
  std::int64_t density = std::int64_t{word.evidence} * span_ / word.duration;
  if (item.kind == FuzzyWordKind::FUZZYWORD_VALUE) density = density * 19 / 10;
  const std::uint32_t first = word.startFrame - start_;
  // The parts of a value may overlap, and have more frames together than there are.
  const std::uint32_t end = std::min(first + word.duration, span_);
  words_.push_back({density, first, end});
}

std::int64_t Coverage::GetScore() {
  if (words_.size() == 1) return onlyEvidence_;
  if (span_ == 0 || span_ > kMaxSpan) return 0;
  std::ranges::sort(words_, std::greater(), &Word::density);
  std::array<std::uint64_t, kMaxSpan / 64 + 1> taken{};
  std::int64_t sum = 0;
  for (const Word& word : words_) {
    if (word.density <= 0) break;
    for (std::uint32_t frame = word.first; frame < word.end;) {
      // As many frames as lie in the same machine word.
      const std::uint32_t count = std::min(word.end - frame, 64 - frame % 64);
      const std::uint64_t mask = (~std::uint64_t{0} >> (64 - count)) << frame % 64;
      sum += word.density * std::popcount(mask & ~taken[frame / 64]);
      taken[frame / 64] |= mask;
      frame += count;
    }
  }
  return sum / span_;
}

}  // namespace tessal
