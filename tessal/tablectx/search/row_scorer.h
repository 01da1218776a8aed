// Says how well chains of words fit the cells of rows.
//
// A chain knows which words are in a row, but not how: words of a cell may be missing, stand in
// another order, or be mixed with those of other columns. That costs penalties. A chain is given
// the columns in which it costs least. Where the index knows places, all rows that have the words
// at the same places are scored at once, with their cells as far as they are known; else each row
// is read.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <memory_resource>
#include <span>
#include <utility>
#include <vector>

#include "tessal/tablectx/search/candidate_groups.h"
#include "tessal/tablectx/search/cell_fit.h"
#include "tessal/tablectx/search/fuzzy_settings.h"
#include "tessal/tablectx/search/row_parts.h"

namespace tessal {

using FuzzyCandidates = std::pmr::vector<FuzzySearchCandidate>;

class RowScorer {
 public:
  // Where rows must be read, some speak for larger groups.
  static constexpr std::size_t kMaxRowsToRead = 1000;

  // All of them must stay as they are while this one is used.
  RowScorer(IFuzzySearchCtx& table, const WordFields& fields, const FuzzySettings& settings,
            std::pmr::memory_resource* arena);

  // Both take the best groups first, in the order of their limits, and leave out what can't come
  // near the best row. Each row with the chain that fits it best:
  void RescoreGroupsByRow(std::span<const CandidateGroup> groups, RowPartition& partition,
                          FuzzyCandidates& candidates);
  // All chains with all rows of their groups, without penalties:
  void FlattenGroups(std::span<const CandidateGroup> groups, RowPartition& partition,
                     FuzzyCandidates& candidates);
  // Rows that score no more aren't wanted any more.
  std::int64_t GetWorstScore() const noexcept { return worstScore_; }
  // Of the best row so far.
  std::int64_t GetBestScore() const noexcept { return bestScore_; }
  // Scores some rows of a candidate by themselves, without a look at other candidates.
  void RescoreRows(const FuzzySearchCandidate& candidate, std::span<const std::uint32_t> rows,
                   FuzzyCandidates& candidates);

 private:
  static constexpr std::int64_t kWorstScore = -9999;  // rows that score no more are never wanted
  // Rows and the chain that fits them best.
  struct Scored {
    std::int64_t score;
    std::int64_t penalty;
    std::span<FuzzySearchItem> chain;
    std::span<const std::uint32_t> rows;
  };

  // A chain in the columns that fit some rows.
  struct PlacedChain {
    std::span<FuzzySearchItem> chain;
    std::uint32_t age = 0;  // as age_ was then
  };

  // Both add to scored_ what fits best for some rows.
  void ScorePart(const CandidateGroup& group, const RowPart& part);
  void ScoreByCells(const CandidateGroup& group, std::span<const std::uint32_t> rows,
                    std::span<const WordPlace> places);
  // For the rows whose cells are set. Gives the chain that fits them best, unless rows before them
  // have the same one with the same score: then they share it.
  std::span<FuzzySearchItem> ScoreRows(const CandidateGroup& group,
                                       std::span<const std::uint32_t> rows);
  void ForgetPlacedChains() noexcept { ++age_; }
  // Makes candidates of scored_.
  void AddScored(std::int32_t blockScore, FuzzyCandidates& candidates);
  std::span<const std::uint32_t> JoinRows(std::span<const Scored> scored) const;
  void AddRowlessGroup(const CandidateGroup& group, FuzzyCandidates& candidates) const;
  // What is among the best ones tells which rows needn't be looked for any more.
  void Remember(const Scored& scored);

  IFuzzySearchCtx& table_;
  const WordFields& fields_;
  const FuzzySettings& settings_;
  std::pmr::memory_resource* arena_;
  std::int64_t worstScore_ = kWorstScore;  // rows that score no more aren't wanted
  std::int64_t bestScore_ = kWorstScore;
  std::vector<Scored> bestCandidates_;  // different ones, as many as are wanted
  CellFit cells_;
  std::vector<std::uint32_t> cellKeys_;  // of the best chain of the rows at hand
  std::vector<Scored> scored_;           // of the group at hand
  // The latest ones, by the chain as it was and its penalty. Only those of this age are shared.
  boost::unordered_flat_map<std::pair<const Aligner::Chain*, std::int64_t>, PlacedChain>
      placedChains_;
  std::uint32_t age_ = 1;
};

// Gives a candidate its rows, and what follows from the first one.
void SetCandidateRows(FuzzySearchCandidate& candidate, std::span<const std::uint32_t> rows,
                      IFuzzySearchCtx& table);

}  // namespace tessal
