// Where exactly the words stand in the cells of the rows that are left.
#pragma once

#include <cstdint>
#include <functional>
#include <memory_resource>
#include <span>
#include <vector>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/candidate_groups.h"
#include "tessal/tablectx/search/row_partition.h"
#include "tessal/tablectx/search/word_fields.h"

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
  std::span<const std::uint32_t> rows;  // ascending
  std::span<const WordPlace> places;  // of the words of all chains; in a cell, the first one first

  // Says for each word of a chain at which place of its column it stands. A word that stands in a
  // cell several times takes the first place first.
  void SetPlaces(std::span<FuzzySearchItem> chain) const;
};

// Splits the rows of groups by the places of the words in their chains, as far as the index knows
// them. Where many words are missing, nearly every row is a part of its own: parts are made only
// while somebody looks at them, so that they need no memory.
class RowParts {
 public:
  // A few rows are read one by one; for many, each list of a word is read once. The partition must
  // stay as it is while the parts are used.
  RowParts(std::span<const CandidateGroup> groups, IFuzzySearchCtx& table, const WordFields& fields,
           RowPartition& partition, std::pmr::memory_resource* arena);

  // Calls `see(part)` for each part of a group. Its rows are good as long as the arena, its places
  // until `see` returns.
  void ForEachPart(std::uint32_t group, const std::function<void(const RowPart&)>& see);

 private:
  class Words;
  struct Column {
    std::uint32_t keyWord, index;
  };

  void FindColumns();
  void SplitByLists(Words& words);
  void SortRows(std::size_t nbrGroups, std::pmr::memory_resource& arena);
  void ReadPlaces(std::uint32_t row);
  void FindPlaces(RowPartition::BlockId block);

  IFuzzySearchCtx& table_;
  RowPartition& partition_;
  std::vector<WordPlace> placeOfList_;     // what each list of a word tells of its rows
  bool readsRows_;                         // else they are split by these lists
  std::vector<Column> columns_;            // to be read
  RowPartition::BlockId firstBlock_ = 0;   // that the lists made
  std::span<std::uint32_t> rows_;          // by group, then by block, ascending
  std::vector<std::uint32_t> endOfGroup_;  // in rows_; the first one is the beginning
  std::vector<WordPlace> places_;          // of the part that is seen
};

}  // namespace tessal
