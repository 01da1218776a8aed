// The best sentences that the words of each block make.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "tablectx/search/alignment.h"
#include "tablectx/search/collection.h"
#include "tablectx/search/fuzzy_settings.h"

namespace tessal {

// Equally good chains of words for the rows of a block.
struct CandidateGroup {
  RowPartition::BlockId block = RowPartition::kOutside;  // kOutside: no row
  std::uint32_t nbrRows = 0;
  std::int32_t blockScore = 0;
  std::int32_t score = 0;  // of each chain
  std::int32_t limit = 0;  // no row of the block has a better score
  std::span<const Aligner::Items> chains{};

  bool HasRows() const noexcept { return block != RowPartition::kOutside; }
};
using CandidateGroups = std::pmr::vector<CandidateGroup>;

// Makes groups of the best blocks first, and of others only if somebody asks.
class CandidateGrouper {
 public:
  // All of them must stay as they are while this one is used. Blocks must come in the order of
  // their scores.
  CandidateGrouper(FuzzyCollection& collection, std::span<const CollectedBlock> blocks,
                   Aligner& aligner, const FuzzySettings& settings,
                   std::pmr::memory_resource* arena);

  // Those within the beam from the best one that is left; that with the highest limit first.
  CandidateGroups MakeNext();
  // No row of the blocks that are left has a better score.
  std::int64_t GetBestScore() const noexcept {
    return blocks_.empty() ? INT64_MIN : blocks_.front().score;
  }

 private:
  using Items = Aligner::Items;
  // What a set of words is worth, whatever rows have it.
  struct Sentences {
    std::optional<std::int64_t> any;      // nothing: there is no sentence
    std::optional<std::int64_t> withRow;  // that has a word of a row
    std::span<const Items> chains{};      // the best of those
  };

  void AddBlock(const CollectedBlock& block);
  Sentences Align(const CollectedBlock& block);
  std::span<const Items> FetchChains(bool withRow);
  void AddGroup(RowPartition::BlockId id, const CollectedBlock& block, std::int64_t score,
                std::span<const Items> chains);
  void DropWorst();

  FuzzyCollection& collection_;
  std::span<const CollectedBlock> blocks_;  // that are left
  Aligner& aligner_;
  const FuzzySettings& settings_;
  std::pmr::memory_resource* arena_;
  CandidateGroups groups_;
  boost::unordered_flat_map<std::uint32_t, Sentences> sentences_;  // by set of words
  std::vector<const FuzzySearchItem*> items_;
  std::int64_t bestScore_ = INT64_MIN;  // of a group with rows
  bool hasRowlessGroup_ = false;
};

}  // namespace tessal
