// Chains of any words that don't overlap much.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <vector>

#include "tablectx/search/alignment.h"
#include "tablectx/search/path_graph.h"

namespace tessal {

class ChainAligner final : public Aligner {
 public:
  // All of them must stay as they are while this one is used. `rowItems` come by frames;
  // `extraItems` are in every row.
  ChainAligner(const HeardWords& words, const IFuzzySearchCtx& table, ItemList rowItems,
               Items extraItems, bool costsChanges, std::pmr::memory_resource* arena);

  bool HasHost() const override { return false; }
  Scores Align(std::span<const std::uint32_t> words) override;
  std::vector<Items> FetchChains(bool withRow) override;

 private:
  // The best ways from a word on, itself included.
  struct Found {
    PathGraph::NodeId anyPaths = 0, rowPaths = 0;
    std::int64_t any = kNoChain, withRow = kNoChain;
  };

  Found ChooseFollower(std::uint32_t at);

  const ChainCosts costs_;
  const ItemList rowItems_;
  std::vector<const FuzzySearchItem*> extraItems_;  // by frames
  std::pmr::memory_resource* arena_;

  // Of the last call.
  std::vector<const FuzzySearchItem*> items_;  // start, words by their frames, end
  std::vector<Found> found_;                   // by item
  PathGraph graph_;
};

}  // namespace tessal
