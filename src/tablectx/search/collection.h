// Finds the rows in which the heard words stand, and sorts them by what stands in them.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tablectx/fuzzy_search_ctx.h"
#include "tablectx/search/coverage.h"
#include "tablectx/search/heard_words.h"
#include "tablectx/search/row_partition.h"

namespace tessal {

// Rows with the same words in the same fields.
struct CollectedBlock {
  RowPartition::BlockId id = RowPartition::kOutside;
  std::int32_t blockScore = 0;  // from the activation of its rows
  std::int32_t score = 0;       // with what its words cover of the utterance
};

class FuzzyCollection {
 public:
  // All of them must stay as they are while the collection is used.
  FuzzyCollection(const HeardWords& words, IFuzzySearchCtx& table, RowPartition& partition,
                  std::pmr::memory_resource* arena);

  // The best blocks, the best one first; at most `limit`, or all for 0.
  std::pmr::vector<CollectedBlock> CollectCandidates(std::uint32_t limit);

  // The words in the rows of a block, and those that tell their domain.
  void FetchItems(RowPartition::BlockId block, std::vector<FuzzySearchItem>& items) const;
  // The words that every block has.
  std::span<const FuzzySearchItem> GetExtraItems() const noexcept { return extraItems_; }
  // Of all blocks that may be found.
  std::int32_t GetBestBlockScore() const noexcept { return bestBlockScore_; }

 private:
  struct Hit;
  // The words of a list with which the partition was refined.
  struct List {
    std::uint32_t firstItem, endItem;  // in items_
  };
  struct DomainItem {
    std::uint32_t domain;
    FuzzySearchItem item;
  };

  void AddExtraItems();
  bool Restrict();
  std::pmr::vector<Hit> FindHits();
  void MoveHitRows(std::span<const Hit> hits, bool isRestricted);
  void MoveHitDomains();
  void Activate();
  std::uint32_t AddList(std::uint32_t firstItem);
  std::int32_t CoverageOf(RowPartition::BlockId block);

  const HeardWords& words_;
  IFuzzySearchCtx& table_;
  RowPartition& partition_;
  std::pmr::memory_resource* arena_;
  std::pmr::vector<FuzzySearchItem> extraItems_;
  std::pmr::vector<FuzzySearchItem> items_;
  std::pmr::vector<List> lists_;  // the first one is empty
  std::pmr::vector<DomainItem> domainItems_;
  Coverage coverage_;
  std::int32_t bestBlockScore_ = IFuzzySearchCtx::kExcluded;
};

}  // namespace tessal
