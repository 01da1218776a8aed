// Where exactly the words stand in the cells of the rows that are left.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tablectx/fuzzy_search_ctx.h"
#include "tablectx/search/candidate_groups.h"
#include "tablectx/search/row_partition.h"

namespace tessal {

// Rows of a group that have its words at the same places.
struct RowPart {
  std::uint32_t group = 0;
  RowPartition::BlockId block = RowPartition::kOutside;
  std::span<const std::uint32_t> rows;  // ascending
};

struct WordPlace {
  std::uint32_t indexedWord, cellKey;
  std::uint8_t cellLength, position;
};

class RowParts {
 public:
  // Splits the rows of all groups by the places of the words in their chains, if the index knows
  // them. Each list of a word is read once for all groups.
  RowParts(const CandidateGroups& groups, IFuzzySearchCtx& table, RowPartition& partition,
           std::pmr::memory_resource* arena);

  std::span<const RowPart> GetParts(std::uint32_t group) const;

  // Where the words of all chains of the group stand in the rows of `part`, in descending order.
  // Empty when the index doesn't know it.
  std::vector<WordPlace> GetPlaces(const RowPart& part) const;
  // Says for each word of a chain at which place it stands. A word that stands in a cell several
  // times takes the first place first.
  void SetPlaces(const RowPart& part, std::span<FuzzySearchItem> chain) const;

 private:
  void SplitByPlaces(const CandidateGroups& groups, IFuzzySearchCtx& table);
  void FetchRows(std::pmr::memory_resource* arena);

  RowPartition& partition_;
  RowPartition::BlockId firstBlock_ = 0;  // that was made here
  std::pmr::vector<WordPlace> places_;    // each is a list of the partition
  std::pmr::vector<RowPart> parts_;       // by group
};

}  // namespace tessal
