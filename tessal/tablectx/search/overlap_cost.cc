#include "tessal/tablectx/search/overlap_cost.h"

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

Span SpanOf(const FuzzySearchItem& item) {
  return {item.word->startFrame, item.word->endFrame, item.word->duration};
}

// As the first of two words. What was there before the first frame has room for all that may have
// been said.
Span SpanOfFirst(const FuzzySearchItem& item) {
  Span span = SpanOf(item);
  if (span.start == 0 && span.end == 0) {
    span.end = -1;
    span.start = -span.duration - 1;
  }
  return span;
}

// Of a word of which a part was heard, the rest lies between it and the next one as well.
std::int64_t RestBehind(const FuzzySearchItem& item, const Span& span, const Lengths& lengths) {
  const std::int64_t behind = lengths.whole - lengths.heard - item.offset;
  return behind > 0 ? span.duration * behind / lengths.heard : 0;
}

std::int64_t RestBefore(const FuzzySearchItem& item, const Span& span, const Lengths& lengths) {
  return span.duration * item.offset / lengths.heard;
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
  Span a = SpanOfFirst(first);
  Span b = SpanOf(second);
  if (a.end >= b.end || a.start >= b.start) return impossible;

  const bool areOneWord = first.indexedWord == second.indexedWord &&
                          first.indexedWord != FuzzySearchItem::kNone &&
                          first.word->wordId != second.word->wordId;
  if (areOneWord) {
    const std::int64_t common = a.end - b.start;
    if (common < 0) return 0;
    return std::min(common * evidenceB / b.duration, common * evidenceA / a.duration);
  }
  if (const auto lengths = LengthsOf(first, table)) {
    a.end += RestBehind(first, a, *lengths);
    a.duration = WholeDuration(a, *lengths);
  }
  if (const auto lengths = LengthsOf(second, table)) {
    b.start -= RestBefore(second, b, *lengths);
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

std::int64_t FindLastFrame(const FuzzySearchItem& item, const IFuzzySearchCtx& table) {
  const Span span = SpanOfFirst(item);
  const auto lengths = LengthsOf(item, table);
  return span.end + (lengths ? RestBehind(item, span, *lengths) : 0);
}

std::int64_t FindFirstFrame(const FuzzySearchItem& item, const IFuzzySearchCtx& table) {
  const Span span = SpanOf(item);
  const auto lengths = LengthsOf(item, table);
  return span.start - (lengths ? RestBefore(item, span, *lengths) : 0);
}

}  // namespace tessal
