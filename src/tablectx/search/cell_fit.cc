#include "tablectx/search/cell_fit.h"

#include <algorithm>

#include "platform/error.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

constexpr std::uint32_t kUnknownText = 0xFFFFFFFF;

// A part of a value that isn't its first one.
bool GoesOn(std::span<const FuzzySearchItem> chain, std::size_t i) {
  return i != 0 && chain[i].kind == FUZZYWORD_PART && chain[i - 1].kind == FUZZYWORD_PART;
}

}  // namespace

void CellFit::SetRow(std::uint32_t row) {
  row_ = row;
  cells_.clear();
  tokens_.clear();
}

bool CellFit::SetPlaces(std::span<const WordPlace> places) {
  SetRow(kNone);
  for (const WordPlace& place : places) {
    constexpr std::uint8_t kUnknown = FuzzySearchItem::kUnknown;
    if (place.cellLength == kUnknown && place.position == kUnknown) return false;
    const std::uint32_t column = ColumnOf(place.cellKey);
    std::span<Token> cell = GetCell(column);
    if (cell.empty()) {
      cell = AddCell(column, std::vector<std::uint32_t>(place.cellLength, kUnknownText));
    }
    if (place.position >= cell.size()) return false;
    cell[place.position].text = place.indexedWord;
  }
  return true;
}

std::int64_t CellFit::GetPenalty(std::span<const FuzzySearchItem> chain) {
  for (Token& token : tokens_) token.isUsed = false;
  std::int64_t switches = 0;
  std::int64_t outOfOrder = 0;
  std::int64_t unmatched = 0;
  bool isRevisited = false;
  std::uint32_t current = kNone;
  for (std::size_t i = 0; i != chain.size(); ++i) {
    const FuzzySearchItem& item = chain[i];
    if (item.kind == FUZZYWORD_RULE) continue;
    if (item.kind != FUZZYWORD_ROW) {
      if (!GoesOn(chain, i)) ++switches;
      current = kNone;
      continue;
    }
    const std::uint32_t column = ColumnOf(item.cellKey);
    std::span<Token> cell = GetCell(column);
    if (cell.empty()) cell = AddCell(column, table_.FetchCell(row_, column));
    if (column != current) {
      ++switches;
      isRevisited |= std::ranges::any_of(cell, &Token::isUsed);
      current = column;
    }
    const auto token = std::ranges::find_if(
        cell, [&](const Token& place) { return !place.isUsed && place.text == item.word->wordId; });
    if (token == cell.end()) {
      ++unmatched;
      continue;
    }
    token->isUsed = true;
    if (std::any_of(token + 1, cell.end(), [](const Token& place) { return place.isUsed; })) {
      ++outOfOrder;
    }
  }

  std::int64_t penalty = (switches - 1) * penalty_ + outOfOrder * penalty_ +
                         unmatched * (penalty_ * 2) + (isRevisited ? penalty_ * 2 : 0);
  for (const Cell& cell : cells_) {
    const std::span<const Token> tokens(tokens_.data() + cell.first, cell.end - cell.first);
    const auto used = static_cast<std::size_t>(std::ranges::count_if(tokens, &Token::isUsed));
    if (used == 0 || used == tokens.size()) continue;
    penalty += penalty_ * 150 / 100;
    if (used + 1 < tokens.size()) penalty += penalty_;
  }
  return penalty;
}

std::uint32_t CellFit::ColumnOf(std::uint32_t cellKey) const {
  const auto column = table_.FindColumn(cellKey);
  if (!column) throw InternalError(0x89c8dd70);
  return *column;
}

// Empty when the cell hasn't been added yet, or has no words.
std::span<CellFit::Token> CellFit::GetCell(std::uint32_t column) {
  const auto cell = std::ranges::find(cells_, column, &Cell::column);
  if (cell == cells_.end()) return {};
  return std::span(tokens_).subspan(cell->first, cell->end - cell->first);
}

std::span<CellFit::Token> CellFit::AddCell(std::uint32_t column,
                                           std::span<const std::uint32_t> texts) {
  const std::size_t first = tokens_.size();
  for (const std::uint32_t text : texts) tokens_.push_back({text});
  cells_.push_back({column, first, tokens_.size()});
  return std::span(tokens_).subspan(first);
}

std::uint32_t CountRuns(std::span<const FuzzySearchItem> chain) {
  std::uint32_t runs = 0;
  for (std::size_t i = 0; i != chain.size(); ++i) {
    if (chain[i].kind != FUZZYWORD_RULE && !GoesOn(chain, i)) ++runs;
  }
  return runs;
}

}  // namespace tessal
