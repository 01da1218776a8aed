// Brings the candidates of a search into their final form and order.
#pragma once

#include <memory_resource>
#include <span>

#include "tessal/tablectx/search/row_scorer.h"

namespace tessal {

// An order of sentences. Those of which neither comes first say the same of their rows.
bool HasLesserMeaning(std::span<const FuzzySearchItem> a, std::span<const FuzzySearchItem> b);

// The best score first; then by domain value, number of words and row.
void SortCandidates(FuzzyCandidates& candidates);
// The best score first; then by domain value and row. Only the first `limit` are sorted; 0: all.
void SortCandidatesFinally(FuzzyCandidates& candidates, std::size_t limit);

// Drops what is worse than the best candidate with rows by `beam` or more; 0: nothing.
// REQUIRES: they are sorted.
void PruneByBeam(FuzzyCandidates& candidates, std::int64_t beam);
// Joins the rows of candidates that have the same words, in the same columns, and score.
// REQUIRES: SortCandidates was called.
void MergeCandidates(FuzzyCandidates& candidates, IFuzzySearchCtx& table,
                     std::pmr::memory_resource* arena);
// Keeps the first `maxNBest` candidates, and splits them so that each has rows of one domain value
// only. `scorer` scores the parts again that were too large to be read before; null: none.
// REQUIRES: SortCandidates was called.
void SplitByDomainValue(FuzzyCandidates& candidates, std::size_t maxNBest, IFuzzySearchCtx& table,
                        RowScorer* scorer, std::pmr::memory_resource* arena);

}  // namespace tessal
