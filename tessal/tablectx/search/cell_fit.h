// What it costs that the words of a chain aren't what a row has, word for word.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/fuzzy_records.h"
#include "tessal/tablectx/search/row_parts.h"
#include "tessal/tablectx/search/word_fields.h"

namespace tessal {

// The cells of a row, or of rows that are alike, as far as they are known.
//
// A word may stand in several columns. Each is tried, that of the word before first, and given up
// as soon as it can't become better than what was found.
class CellFit {
 public:
  // Of a word that has no place of its own in a row, in penalties.
  static constexpr std::int64_t kHomelessCost = 2;

  // `penalty` is the base of all penalties.
  CellFit(IFuzzySearchCtx& table, const WordFields& fields, std::int32_t penalty)
      : table_(table), fields_(fields), penalty_(penalty) {}

  // Takes the cells as far as places of words tell them. False when they don't tell enough.
  [[nodiscard]] bool SetPlaces(std::span<const WordPlace> places);
  // Reads the cells in which these places are from a row.
  void SetRow(std::uint32_t row, std::span<const WordPlace> places);

  // The smallest penalty for the words of rows in the chain; nothing when it isn't below `limit`.
  std::optional<std::int64_t> FindPenalty(std::span<const FuzzySearchItem> chain,
                                          std::int64_t limit);
  // Of a cell with `nbrTokens` words, of which only some were said.
  static std::int64_t CostOfGaps(std::size_t nbrSaid, std::size_t nbrTokens, std::int64_t penalty);
  // For each word of the chain, the key word of the column with which that penalty was found.
  std::span<const std::uint32_t> GetCellKeys() const noexcept { return bestKeys_; }

 private:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  struct Token {
    std::uint32_t text = kNone;
    bool isUsed = false;
  };
  struct Cell {
    std::uint32_t keyWord;
    std::uint32_t field;
    std::size_t first, end;  // in tokens_
    std::size_t nbrUsed = 0;
  };
  struct State {
    std::size_t cell;  // of the word before; kNoCell: it is in none
    std::int64_t penalty;
    bool isRevisited;
  };
  static constexpr std::size_t kNoCell = SIZE_MAX;

  std::size_t FindOrAddCell(std::uint32_t keyWord, std::size_t nbrTokens);
  void PlaceRest(std::size_t item, const State& state);
  void PlaceIn(std::size_t cell, std::size_t item, const State& state);

  IFuzzySearchCtx& table_;
  const WordFields& fields_;
  const std::int64_t penalty_;
  std::vector<Cell> cells_;
  std::vector<Token> tokens_;

  // Of the chain at hand.
  std::span<const FuzzySearchItem> chain_;
  std::vector<std::uint32_t> itemFields_;
  std::vector<std::uint32_t> keys_, bestKeys_;
  std::int64_t best_ = 0;
  std::uint32_t nbrSteps_ = 0;
};

// How many words of a chain aren't in a row; the parts of a value count as one.
std::uint32_t CountOthers(std::span<const FuzzySearchItem> chain);

}  // namespace tessal
