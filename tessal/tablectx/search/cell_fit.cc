/*
 * Finds the cheapest way to assign the row words of a chain to the cells of one row. SetPlaces or
 * SetRow must fill cells_ and tokens_ first; FindPenalty then searches depth first, with PlaceRest
 * going from item to item and PlaceIn trying one cell before it hands the rest back to PlaceRest.
 * Both share best_, keys_ and the marks on the tokens, and a branch ends once its penalty reaches
 * best_. CountOthers stands apart and needs no cells.
 */
#include "tessal/tablectx/search/cell_fit.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

using enum FuzzyWordKind;

// Behind so many, the first column will do: words that stand everywhere have endless ways to be
// placed, and the best ones come early.
constexpr std::uint32_t kMaxSteps = 10000;

}  // namespace

// Tokens that no place tells keep kNone as text but still count in the cell's length, and so as
// gaps. After false, the cells are filled only in part.
bool CellFit::SetPlaces(std::span<const WordPlace> places) {
  cells_.clear();
  tokens_.clear();
  for (const WordPlace& place : places) {
    if (!place.IsKnown()) return false;
    const Cell& cell = cells_[FindOrAddCell(place.cellKey, place.cellLength)];
    if (place.position >= cell.end - cell.first) return false;
    tokens_[cell.first + place.position].text = place.indexedWord;
  }
  return true;
}

void CellFit::SetRow(std::uint32_t row, std::span<const WordPlace> places) {
  cells_.clear();
  tokens_.clear();
  for (const WordPlace& place : places) {
    if (std::ranges::count(cells_, place.cellKey, &Cell::keyWord) != 0) continue;
    const auto column = table_.FindColumn(place.cellKey);
    if (!column) throw InternalError(0x89c8dd70);
    const std::span<const std::uint32_t> texts = table_.FetchCell(row, *column);
    const Cell& cell = cells_[FindOrAddCell(place.cellKey, texts.size())];
    for (std::size_t i = 0; i != texts.size(); ++i) tokens_[cell.first + i].text = texts[i];
  }
}

std::size_t CellFit::FindOrAddCell(std::uint32_t keyWord, std::size_t nbrTokens) {
  const auto known = std::ranges::find(cells_, keyWord, &Cell::keyWord);
  if (known != cells_.end()) return static_cast<std::size_t>(known - cells_.begin());
  const std::size_t first = tokens_.size();
  // May move all tokens, which is why cells hold indexes into tokens_ and not pointers.
  tokens_.resize(first + nbrTokens);
  cells_.push_back({keyWord, fields_.Find(keyWord), first, tokens_.size()});
  return cells_.size() - 1;
}

std::optional<std::int64_t> CellFit::FindPenalty(std::span<const FuzzySearchItem> chain,
                                                 std::int64_t limit) {
  chain_ = chain;
  itemFields_.clear();
  for (const FuzzySearchItem& item : chain) {
    itemFields_.push_back(item.kind == FUZZYWORD_ROW ? fields_.Find(item.cellKey) : kNone);
  }
  keys_.assign(chain.size(), kNone);
  best_ = limit;
  nbrSteps_ = 0;
  // PlaceIn charges one penalty for each column it enters; starting one below zero makes the first
  // one free.
  PlaceRest(0, {kNoCell, -penalty_, false});
  if (best_ == limit) return std::nullopt;
  return best_;
}

void CellFit::PlaceRest(std::size_t i, const State& state) {
  if (state.penalty >= best_) return;
  if (i == chain_.size()) {
    std::int64_t penalty = state.penalty;
    for (const Cell& cell : cells_) {
      penalty += CostOfGaps(cell.nbrUsed, cell.end - cell.first, penalty_);
    }
    if (penalty >= best_) return;
    best_ = penalty;
    bestKeys_ = keys_;
    return;
  }
  const FuzzySearchItem& item = chain_[i];
  if (item.kind == FUZZYWORD_RULE) return PlaceRest(i + 1, state);
  if (item.kind != FUZZYWORD_ROW) {
    // Forgets the column, so going on in it counts as a revisit: with a penalty of 100, a second
    // word there costs 100 for entering and 200 for coming back.
    return PlaceRest(i + 1, {kNoCell, state.penalty, state.isRevisited});
  }
  if (state.cell != kNoCell) PlaceIn(state.cell, i, state);
  for (std::size_t cell = 0; cell != cells_.size(); ++cell) {
    if (cell != state.cell) PlaceIn(cell, i, state);
  }
}

void CellFit::PlaceIn(std::size_t index, std::size_t i, const State& state) {
  const FuzzySearchItem& item = chain_[i];
  Cell& cell = cells_[index];
  const std::span<Token> tokens(tokens_.data() + cell.first, cell.end - cell.first);
  if (cell.field != itemFields_[i] ||
      std::ranges::count(tokens, item.indexedWord, &Token::text) == 0) {
    return;
  }
  // With a limit of INT64_MAX this waits until one placement is found. With a lower limit it holds
  // at once, so an empty result can also mean that the steps ran out.
  if (++nbrSteps_ > kMaxSteps && best_ != INT64_MAX) return;

  State next{index, state.penalty, state.isRevisited};
  if (index != state.cell) {
    next.penalty += penalty_;
    if (cell.nbrUsed != 0 && !next.isRevisited) {
      next.penalty += 2 * penalty_;
      next.isRevisited = true;
    }
  }
  keys_[i] = cell.keyWord;
  const auto token = std::ranges::find_if(
      tokens, [&](const Token& place) { return !place.isUsed && place.text == item.word->wordId; });
  if (token == tokens.end()) {
    next.penalty += kHomelessCost * penalty_;
    return PlaceRest(i + 1, next);
  }
  // The word comes later in the chain but earlier in the cell than one already placed.
  if (std::any_of(token + 1, tokens.end(), [](const Token& place) { return place.isUsed; })) {
    next.penalty += penalty_;
  }
  token->isUsed = true;
  ++cell.nbrUsed;
  PlaceRest(i + 1, next);
  // Other branches must find the cell as it was. keys_[i] can stay, since each branch overwrites
  // it.
  token->isUsed = false;
  --cell.nbrUsed;
}

std::int64_t CellFit::CostOfGaps(std::size_t nbrSaid, std::size_t nbrTokens, std::int64_t penalty) {
  // With a penalty of 100, a cell of four words costs 150 when three were said and 250 when two
  // were.
  if (nbrSaid == 0 || nbrSaid == nbrTokens) return 0;
  return penalty * 150 / 100 + (nbrSaid + 1 < nbrTokens ? penalty : 0);
}

std::uint32_t CountOthers(std::span<const FuzzySearchItem> chain) {
  std::uint32_t nbrOthers = 0;
  for (std::size_t i = 0; i != chain.size(); ++i) {
    const bool isPart = chain[i].kind == FUZZYWORD_PART;
    // Only a direct neighbour continues a value: part, part, row, part counts as two.
    const bool goesOn = isPart && i != 0 && chain[i - 1].kind == FUZZYWORD_PART;
    if (chain[i].kind != FUZZYWORD_RULE && chain[i].kind != FUZZYWORD_ROW && !goesOn) ++nbrOthers;
  }
  return nbrOthers;
}

}  // namespace tessal
