// Where exactly the words stand in the cells of the rows that are left.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tablectx/fuzzy_search_ctx.h"
#include "tablectx/search/candidate_groups.h"
#include "tablectx/search/row_partition.h"
#include "tablectx/search/word_fields.h"

namespace tessal {

// A word in a cell. Where the index tells only the column, length and position are unknown.
struct WordPlace {
  std::uint32_t indexedWord, cellKey;
  std::uint8_t cellLength, position;

  bool IsKnown() const noexcept {
    return cellLength != FuzzySearchItem::kUnknown || position != FuzzySearchItem::kUnknown;
  }
};

// Rows of a group that have its words at the same places.
struct RowPart {
  std::uint32_t group = 0;
  std::span<const std::uint32_t> rows;  // ascending
  std::span<const WordPlace> places;  // of the words of all chains; in a cell, the first one first

  // Says for each word of a chain at which place of its column it stands. A word that stands in a
  // cell several times takes the first place first.
  void SetPlaces(std::span<FuzzySearchItem> chain) const;
};

class RowParts {
 public:
  // Splits the rows of all groups by the places of the words in their chains, as far as the index
  // knows them. A few rows are read one by one; for many, each list of a word is read once.
  RowParts(std::span<const CandidateGroup> groups, IFuzzySearchCtx& table, const WordFields& fields,
           RowPartition& partition, std::pmr::memory_resource* arena);

  std::span<const RowPart> GetParts(std::uint32_t group) const;

 private:
  class Words;

  void ReadRows(const Words& words);
  void SplitByLists(Words& words);

  IFuzzySearchCtx& table_;
  RowPartition& partition_;
  std::pmr::memory_resource* arena_;
  std::pmr::vector<RowPart> parts_;  // by group
};

}  // namespace tessal
