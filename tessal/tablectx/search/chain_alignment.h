// Chains of any words that don't overlap much.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "tessal/tablectx/search/alignment.h"

namespace tessal {

class ChainAligner final : public Aligner {
 public:
  // All of them must stay as they are while this one is used. `rowItems` come by frames;
  // `extraItems` are in every row.
  ChainAligner(const HeardWords& words, const IFuzzySearchCtx& table, ItemList rowItems,
               Items extraItems, std::int32_t penalty, std::pmr::memory_resource* arena);

  bool HasHostGrammar() const override { return false; }
  Scores Align(std::span<const std::uint32_t> words) override;

 private:
  PathGraph::NodeId Trace(bool withRow, const Limits& limits, PathGraph& graph) override;
  void ListItems(PathGraph::Path path, std::vector<FuzzySearchItem>& items) const override;

  bool IsRow(std::uint32_t at) const { return items_[at]->kind == FuzzyWordKind::FUZZYWORD_ROW; }
  // Something must have been said: the end doesn't follow the start.
  std::uint32_t GetEndOfFollowers(std::uint32_t at) const noexcept {
    return static_cast<std::uint32_t>(items_.size() - (at == 0 ? 1 : 0));
  }
  void ChooseFollower(std::uint32_t at);

  const ChainCosts costs_;
  const ItemList rowItems_;
  std::vector<const FuzzySearchItem*> extraItems_;  // by frames

  // Of the last call.
  std::vector<const FuzzySearchItem*> items_;  // start, words by their frames, end
  // By item: what the best ways from there on are worth, itself included; kNoChain: there is none.
  std::vector<std::int64_t> any_, withRow_;
};

}  // namespace tessal
