// What it costs that the words of a chain aren't what a row has, word for word.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tablectx/fuzzy_search_ctx.h"
#include "tablectx/search/fuzzy_records.h"
#include "tablectx/search/row_parts.h"

namespace tessal {

// The cells of a row, or of rows that are alike, as far as they are known.
class CellFit {
 public:
  // `penalty` is the base of all penalties.
  CellFit(IFuzzySearchCtx& table, std::int32_t penalty) : table_(table), penalty_(penalty) {}

  // Takes the cells from a row. They are read when a chain first asks for them.
  void SetRow(std::uint32_t row);
  // Takes the cells as far as places of words tell them. False when they don't tell enough.
  [[nodiscard]] bool SetPlaces(std::span<const WordPlace> places);

  // InternalError when a word stands in no column.
  std::int64_t GetPenalty(std::span<const FuzzySearchItem> chain);

 private:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  struct Token {
    std::uint32_t text;
    bool isUsed = false;
  };
  struct Cell {
    std::uint32_t column;
    std::size_t first, end;  // in tokens_
  };

  std::uint32_t ColumnOf(std::uint32_t cellKey) const;
  std::span<Token> GetCell(std::uint32_t column);
  std::span<Token> AddCell(std::uint32_t column, std::span<const std::uint32_t> texts);

  IFuzzySearchCtx& table_;
  std::int64_t penalty_;
  std::uint32_t row_ = kNone;
  std::vector<Cell> cells_;
  std::vector<Token> tokens_;
};

// How many words of a chain stand for themselves; the parts of a value count as one.
std::uint32_t CountRuns(std::span<const FuzzySearchItem> chain);

}  // namespace tessal
