#include "tablectx/search/overlap_cost.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

namespace tessal {
namespace {

// The frames of a word. They may begin before the utterance.
struct Span {
  std::int64_t start, end, duration;
};

bool IsPartOfWord(const FuzzySearchItem& item) {
  return item.indexedWord != FuzzySearchItem::kNone && item.indexedWord != item.word->wordId;
}

// How long a word is that was heard, and the one of which it is a part.
struct Lengths {
  std::int64_t heard, whole;
};

// Nothing for whole words, and where lengths aren't known.
std::optional<Lengths> LengthsOf(const FuzzySearchItem& item, const IFuzzySearchCtx& table) {
  const bool isOfTable =
      item.kind == FuzzyWordKind::FUZZYWORD_ROW || item.kind == FuzzyWordKind::FUZZYWORD_DOMAIN;
  if (!isOfTable || !IsPartOfWord(item)) return std::nullopt;
  const Lengths lengths{table.GetWordLength(item.word->wordId),
                        table.GetWordLength(item.indexedWord)};
  if (lengths.heard == 0 || lengths.whole == 0) return std::nullopt;
  return lengths;
}

std::int64_t WholeDuration(const Span& span, const Lengths& lengths) {
  return std::max<std::int64_t>(lengths.whole * span.duration / lengths.heard, 1);
}

}  // namespace

std::int64_t OverlapCost(const FuzzySearchItem& first, const FuzzySearchItem& second,
                         const IFuzzySearchCtx& table) {
  const std::int64_t evidenceA = std::abs(std::int64_t{first.word->evidence});
  const std::int64_t evidenceB = std::abs(std::int64_t{second.word->evidence});
  const std::int64_t impossible = 10 * (evidenceA + evidenceB);
  Span a{first.word->startFrame, first.word->endFrame, first.word->duration};
  Span b{second.word->startFrame, second.word->endFrame, second.word->duration};
  if (a.start == 0 && a.end == 0) {
    // What was there before the first frame. It has room for all that may have been said.
    a.end = -1;
    a.start = -a.duration - 1;
  }
  if (a.end >= b.end || a.start >= b.start) return impossible;

  const bool areOneWord = first.indexedWord == second.indexedWord &&
                          first.indexedWord != FuzzySearchItem::kNone &&
                          first.word->wordId != second.word->wordId;
  if (areOneWord) {
    const std::int64_t common = a.end - b.start;
    if (common < 0) return 0;
    return std::min(common * evidenceB / b.duration, common * evidenceA / a.duration);
  }
  // Of a word of which a part was heard, the rest lies between the two as well.
  if (const auto lengths = LengthsOf(first, table)) {
    const std::int64_t behind = lengths->whole - lengths->heard - first.offset;
    if (behind > 0) a.end += a.duration * behind / lengths->heard;
    a.duration = WholeDuration(a, *lengths);
  }
  if (const auto lengths = LengthsOf(second, table)) {
    b.start -= b.duration * second.offset / lengths->heard;
    b.duration = WholeDuration(b, *lengths);
  }
  if (b.start > a.end) return 0;
  if (a.end >= b.end || b.start <= a.start) return impossible;
  const std::int64_t common = a.end - b.start + 1;
  const std::int64_t costA = common * evidenceA / a.duration;
  const std::int64_t costB = common * evidenceB / b.duration;
  if (costA == 0) return 2 * costB;
  return costB != 0 ? costA + costB : 2 * costA;
}

}  // namespace tessal
