// The best sentences that the words of each block make.
//
// What a block is worth is found out step by step. Each step takes longer than the one before, and
// may only lower the score:
//
//     what its words explain at best                 (collection.h)
//     what the best sentence of them is worth        (alignment.h)
//     what the places of any sentence cost at least  (least_penalty.h)
//     what they cost in each row                     (row_scorer.h)
//
// The next step is always that of the block that may still be the best one. So nothing better is
// overlooked, and most blocks never get beyond the first step.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "tessal/tablectx/search/alignment.h"
#include "tessal/tablectx/search/collection.h"
#include "tessal/tablectx/search/fuzzy_settings.h"

namespace tessal {

// Chains of words for the rows of a block.
struct CandidateGroup {
  RowPartition::BlockId block = RowPartition::kOutside;  // kOutside: no row
  std::uint32_t nbrRows = 0;
  std::uint32_t wordSet = 0;
  std::int32_t blockScore = 0;
  std::int32_t score = 0;                    // of the best chain
  std::int32_t limit = 0;                    // no row of the block has a better score
  std::span<const Aligner::Chain> chains{};  // the best one first

  bool HasRows() const noexcept { return block != RowPartition::kOutside; }
  // Whether at least as much speaks for a chain as against it, whatever it costs in a row.
  bool IsPlausible(const Aligner::Chain& chain) const noexcept {
    return score - chain.loss + chain.penalty >= 0;
  }
};
using CandidateGroups = std::pmr::vector<CandidateGroup>;

class CandidateGrouper {
 public:
  // All of them must stay as they are while this one is used. Blocks must come in the order of
  // their scores.
  CandidateGrouper(FuzzyCollection& collection, std::span<const CollectedBlock> blocks,
                   Aligner& aligner, const FuzzySettings& settings,
                   std::pmr::memory_resource* arena);

  // The groups with the highest limits that are left, the best one first: those within the beam
  // from it, until they have `nbrRows` rows. Only those with limits above `worst`, and once there
  // were many, not below `best`. Empty: there are no more.
  CandidateGroups MakeNext(std::int64_t worst, std::int64_t best, std::size_t nbrRows);

 private:
  using Chain = Aligner::Chain;
  // What a set of words is worth, whatever rows have it.
  struct Sentences {
    std::optional<std::int64_t> any;      // nothing: there is no sentence
    std::optional<std::int64_t> withRow;  // that has a word of a row
    std::span<const Chain> chains{};      // the best of those; empty: not looked for yet
  };

  void AddBlock(const CollectedBlock& block);
  Aligner::Scores Align(std::uint32_t wordSet);
  Sentences FindSentences(const CollectedBlock& block);
  std::span<const Chain> FetchChains(bool withRow, const Aligner::Limits& limits);
  Aligner::Limits GetLimits() const;
  void SetChains(CandidateGroup& group);
  void Open(const CandidateGroup& group);
  static void DropEquals(std::int64_t limit, CandidateGroups& groups);

  FuzzyCollection& collection_;
  std::span<const CollectedBlock> blocks_;  // that nobody has looked at
  Aligner& aligner_;
  const FuzzySettings& settings_;
  std::pmr::memory_resource* arena_;
  std::vector<CandidateGroup> open_;  // a heap, by limit; without chains, that may become lower
  boost::unordered_flat_map<std::uint32_t, Sentences> sentences_;  // by set of words
  std::vector<std::uint32_t> items_;
  std::optional<std::uint32_t> aligned_;  // the latest set of words that was
  std::size_t nbrChains_ = 0;
  std::size_t nbrGroups_ = 0;  // that were given away
  bool hasRowlessGroup_ = false;
};

}  // namespace tessal
