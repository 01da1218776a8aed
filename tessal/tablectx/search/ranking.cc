/*
 * Sorts, prunes, joins and splits lists of candidates in place. Sorting comes first: pruning takes
 * the first candidate with rows as the best, and joining looks only at neighbours that share
 * score, domain value and number of items. Two chains count as equal when neither is less by
 * HasLesserMeaning(), an order that the row scorer uses too. New lists of rows are built in local
 * vectors and copied to the arena, since candidates merely point to their rows.
 */
#include "tessal/tablectx/search/ranking.h"

#include <algorithm>
#include <tuple>
#include <utility>
#include <vector>

#include "tessal/tablectx/search/arena.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

// What two items must have in common to say the same of a row.
auto MeaningOf(const FuzzySearchItem& item) {
  // Cell length and position are left out, so that chains which differ only there are equal. The
  // text of a host word is compared only if it has no first-pass id; else an empty view stands in
  // and the id decides.
  constexpr std::uint32_t kNone = FuzzySearchItem::kNone;
  const bool isOfHost = item.kind == FUZZYWORD_HOST || item.kind == FUZZYWORD_PART;
  const FuzzySearchWord* const word = item.word;
  return std::tuple(item.kind, item.indexedWord, item.cellKey,
                    word != nullptr ? word->wordId : kNone, isOfHost ? word->firstPassWordId : 0,
                    isOfHost ? word->userId.high : 0, isOfHost ? word->userId.low : 0,
                    isOfHost && word->firstPassWordId == FuzzySearchWord::kNone
                        ? word->text
                        : std::string_view());
}

bool HaveSameScore(const FuzzySearchCandidate& a, const FuzzySearchCandidate& b) {
  return a.score == b.score && a.domainValue == b.domainValue && a.items.size() == b.items.size();
}

bool HasLesserItems(const FuzzySearchCandidate& a, const FuzzySearchCandidate& b) {
  return HasLesserMeaning(a.items, b.items);
}

// One candidate with the rows of all of them. REQUIRES: there is one, and their items are equal.
FuzzySearchCandidate Join(std::span<const FuzzySearchCandidate> candidates, IFuzzySearchCtx& table,
                          std::pmr::memory_resource* arena) {
  FuzzySearchCandidate joined = candidates.front();
  if (candidates.size() == 1 || joined.rows.empty()) return joined;
  std::vector<std::uint32_t> rows;
  for (const FuzzySearchCandidate& candidate : candidates) {
    rows.insert(rows.end(), candidate.rows.begin(), candidate.rows.end());
  }
  // A row may stand in several of the candidates. Sorting brings its copies together for unique()
  // and puts the smallest row first, which SetCandidateRows() takes as the representative.
  std::ranges::sort(rows);
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  SetCandidateRows(joined, CopyToArena(*arena, std::span<const std::uint32_t>(rows)), table);
  return joined;
}

// Which rows have which domain value.
class DomainValues {
 public:
  explicit DomainValues(IFuzzySearchCtx& table) {
    for (std::uint32_t value = 0; value != table.GetNbrDomainValues(); ++value) {
      for (const RowRange range : RowRangeView(table.GetDomainValueRows(value))) {
        ranges_.push_back({range, value});
      }
    }
    std::ranges::sort(ranges_, {}, [](const Range& range) { return range.rows.first; });
  }

  // Rows with the same value, in the order of their first rows.
  std::vector<std::vector<std::uint32_t>> Split(std::span<const std::uint32_t> rows) const {
    // `rows` must ascend, and the ranges must not overlap. If rows 0 to 4 have value 0 and 5 to 9
    // have value 1, the rows 3, 4, 7 take two steps: 3 finds the range that ends at 4 and takes 4
    // along, then 7 begins a second part.
    std::vector<std::vector<std::uint32_t>> parts;
    std::vector<std::pair<std::uint32_t, std::size_t>> partOf;  // by value
    for (auto row = rows.begin(); row != rows.end();) {
      const auto range = std::ranges::upper_bound(
          ranges_, *row, {}, [](const Range& other) { return other.rows.first; });
      const bool isInside = range != ranges_.begin() && *row <= std::prev(range)->rows.last;
      // Rows in no range share one part under kNone, but are taken one at a time, as there is no
      // end of a range to jump to.
      const std::uint32_t value = isInside ? std::prev(range)->value : kNone;
      auto end = isInside ? std::upper_bound(row, rows.end(), std::prev(range)->rows.last)
                          : std::next(row);
      auto part = std::ranges::find(partOf, value, &std::pair<std::uint32_t, std::size_t>::first);
      if (part == partOf.end()) {
        part = partOf.insert(part, {value, parts.size()});
        parts.emplace_back();
      }
      parts[part->second].insert(parts[part->second].end(), row, end);
      row = end;
    }
    return parts;
  }

 private:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  struct Range {
    RowRange rows;
    std::uint32_t value;
  };
  std::vector<Range> ranges_;
};

}  // namespace

bool HasLesserMeaning(std::span<const FuzzySearchItem> a, std::span<const FuzzySearchItem> b) {
  const bool isSame = a.data() == b.data() && a.size() == b.size();
  return !isSame && std::ranges::lexicographical_compare(a, b, {}, MeaningOf, MeaningOf);
}

void SortCandidates(FuzzyCandidates& candidates) {
  std::ranges::stable_sort(candidates,
                           [](const FuzzySearchCandidate& a, const FuzzySearchCandidate& b) {
                             if (a.score != b.score) return a.score > b.score;
                             return std::tuple(a.domainValue, a.items.size(), a.representativeRow) <
                                    std::tuple(b.domainValue, b.items.size(), b.representativeRow);
                           });
}

void SortCandidatesFinally(FuzzyCandidates& candidates, std::size_t limit) {
  // Candidates behind the limit stay where they are, even if they are better, so the best must
  // already be in front.
  const std::size_t nbrSorted = limit != 0 ? std::min(limit, candidates.size()) : candidates.size();
  std::ranges::stable_sort(std::span(candidates).first(nbrSorted),
                           [](const FuzzySearchCandidate& a, const FuzzySearchCandidate& b) {
                             if (a.score != b.score) return a.score > b.score;
                             return std::tie(a.domainValue, a.representativeRow) <
                                    std::tie(b.domainValue, b.representativeRow);
                           });
}

void PruneByBeam(FuzzyCandidates& candidates, std::int64_t beam) {
  const auto best = std::ranges::find_if(
      candidates, [](const FuzzySearchCandidate& candidate) { return !candidate.rows.empty(); });
  if (beam == 0 || best == candidates.end()) return;
  // With a best score of 100 and a beam of 30 the threshold is 70: 70 goes, 71 stays. Candidates
  // without rows neither set the threshold nor are dropped.
  const std::int64_t threshold = best->score - beam;
  std::erase_if(candidates, [&](const FuzzySearchCandidate& candidate) {
    return !candidate.rows.empty() && candidate.score <= threshold;
  });
}

void MergeCandidates(FuzzyCandidates& candidates, IFuzzySearchCtx& table,
                     std::pmr::memory_resource* arena) {
  FuzzyCandidates merged(arena);
  for (auto first = candidates.begin(); first != candidates.end();) {
    const auto end = std::find_if_not(first, candidates.end(), [&](const auto& candidate) {
      return HaveSameScore(*first, candidate);
    });
    // From here on the run is ordered by meaning and no longer by representative row, and so is
    // the merged list. The sort is stable, so among equal chains Join() keeps the items and
    // penalty of the one with the smallest row.
    std::stable_sort(first, end, HasLesserItems);
    while (first != end) {
      const auto equalEnd = std::upper_bound(first, end, *first, HasLesserItems);
      merged.push_back(Join({first, equalEnd}, table, arena));
      first = equalEnd;
    }
  }
  candidates = std::move(merged);
}

void SplitByDomainValue(FuzzyCandidates& candidates, std::size_t maxNBest, IFuzzySearchCtx& table,
                        RowScorer* scorer, std::pmr::memory_resource* arena) {
  // The cut comes before the split, so the result may be longer than `maxNBest`. It is made even
  // for a table without domain values.
  if (candidates.size() > maxNBest) candidates.resize(maxNBest);
  if (table.GetNbrDomainValues() == 0) return;
  const DomainValues values(table);
  FuzzyCandidates split(arena);
  for (const FuzzySearchCandidate& candidate : candidates) {
    const auto parts = values.Split(candidate.rows);
    if (parts.size() < 2) {
      split.push_back(candidate);
      continue;
    }
    for (const std::vector<std::uint32_t>& part : parts) {
      const auto rows = CopyToArena(*arena, std::span<const std::uint32_t>(part));
      // The size of the whole candidate counts, not that of the part: beyond this limit its score
      // may come from a sample of its rows and need not fit the part. New scores can leave the
      // list out of order.
      if (scorer != nullptr && candidate.rows.size() > RowScorer::kMaxRowsToRead) {
        scorer->RescoreRows(candidate, rows, split);
        continue;
      }
      split.push_back(candidate);
      SetCandidateRows(split.back(), rows, table);
    }
  }
  candidates = std::move(split);
}

}  // namespace tessal
