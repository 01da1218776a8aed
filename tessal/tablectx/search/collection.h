// Finds the rows in which the heard words stand, and sorts them by what stands in them.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/fuzzy_settings.h"
#include "tessal/tablectx/search/heard_words.h"
#include "tessal/tablectx/search/least_penalty.h"
#include "tessal/tablectx/search/row_partition.h"
#include "tessal/tablectx/search/word_fields.h"

namespace tessal {

// Rows with the same words, each as often.
struct CollectedBlock {
  RowPartition::BlockId id = RowPartition::kOutside;
  std::uint32_t nbrRows = 0;
  std::uint32_t wordSet = 0;    // which words, for FetchItems
  std::int32_t blockScore = 0;  // from the activation of its rows
  std::int32_t score = 0;       // no chain of its words is worth more
};

class FuzzyCollection {
 public:
  // All of them must stay as they are while the collection is used.
  FuzzyCollection(const HeardWords& words, IFuzzySearchCtx& table, const WordFields& fields,
                  const FuzzySettings& settings, RowPartition& partition,
                  std::pmr::memory_resource* arena);

  // All blocks that may be found, the best one first.
  std::pmr::vector<CollectedBlock> CollectCandidates();

  // What all lists tell of the rows, by frames.
  std::span<const FuzzySearchItem* const> GetItems() const noexcept { return byFrames_; }
  // Which of these are the words in the rows of a block, and those that tell their domain; in their
  // order.
  void FetchItems(std::uint32_t wordSet, std::vector<std::uint32_t>& items) const;
  // What the places of a chain's words cost in any row of a block at least.
  std::int64_t FindLeastPenalty(RowPartition::BlockId block,
                                std::span<const FuzzySearchItem> chain);
  // The words that every block has.
  std::span<const FuzzySearchItem> GetExtraItems() const noexcept { return extraItems_; }
  // Of all blocks that may be found.
  std::int32_t GetBestBlockScore() const noexcept { return bestBlockScore_; }

 private:
  struct Hit;
  // The words of a list with which the partition was refined.
  struct List {
    std::uint32_t firstItem = 0, endItem = 0;  // in items_
    bool tellsPlaces = false;                  // it has a row as often as the row has the word
  };
  struct DomainItem {
    std::uint32_t domain;
    FuzzySearchItem item;
  };
  // A set of words is one without the last list, and that list.
  struct WordSet {
    std::uint32_t rest = kNoWords;
    std::uint32_t list = kNoList;
  };
  static constexpr std::uint32_t kNoList = 0;
  static constexpr std::uint32_t kNoWords = 0;

  void AddExtraItems();
  bool Restrict();
  // Only these rows get weights: no other can be found.
  bool HasHits(RowPartition::BlockId block) const noexcept { return block >= firstWithHits_; }
  std::pmr::vector<Hit> FindHits();
  void MoveHitRows(std::span<const Hit> hits, bool isRestricted);
  void AddDomainItems(std::span<const Hit> hits, const WordGroup& group);
  void MoveHitDomains();
  void Activate();
  std::uint32_t AddList(std::uint32_t firstItem, bool tellsPlaces);
  void SortItems();
  void NumberMeanings();
  // By block.
  std::vector<std::uint32_t> FindWordSets();
  void ScoreBlocks(std::span<CollectedBlock> blocks) const;

  const HeardWords& words_;
  IFuzzySearchCtx& table_;
  const WordFields& fields_;
  RowPartition& partition_;
  std::pmr::memory_resource* arena_;
  std::pmr::vector<FuzzySearchItem> extraItems_;
  std::pmr::vector<FuzzySearchItem> items_;  // by list
  std::vector<const FuzzySearchItem*> byFrames_;
  std::vector<std::uint32_t> places_;  // in byFrames_, by item
  std::pmr::vector<List> lists_;       // the first one is empty
  std::pmr::vector<DomainItem> domainItems_;
  std::pmr::vector<WordSet> wordSets_;  // the first one is empty
  const std::int32_t penalty_;
  LeastPenalty leastPenalty_;
  // Blocks before it have the rows that are outside, and those that take part but have no word.
  RowPartition::BlockId firstWithHits_ = 1;
  std::int32_t bestBlockScore_ = IFuzzySearchCtx::kExcluded;
};

}  // namespace tessal
