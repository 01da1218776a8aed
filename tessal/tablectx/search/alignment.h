// Chains the words that some rows have: those that fit together best, one after the other.
//
// A chain is worth the evidence of its words, less what it costs that neighbours overlap, and that
// some of them aren't in a row. The best one is found from the end of the utterance: each word
// looks for the best way to go on. It needn't be the best one for a row in which its words stand in
// disorder. So the ways that are nearly as good are then followed from the beginning.
//
// Without a host grammar, any words make a chain (chain_alignment.h); with one, it must be one of
// its sentences (sentence_alignment.h).
#pragma once

#include <algorithm>
#include <boost/container/small_vector.hpp>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/heard_words.h"
#include "tessal/tablectx/search/path_graph.h"

namespace tessal {

class Aligner {
 public:
  using Items = std::span<const FuzzySearchItem>;
  using ItemList = std::span<const FuzzySearchItem* const>;

  // Of the best chains.
  struct Scores {
    std::optional<std::int64_t> any;      // nothing: there is none
    std::optional<std::int64_t> withRow;  // that has a word of the row
  };

  struct Chain {
    Items items;
    std::int64_t loss = 0;     // against the best chain
    std::int64_t penalty = 0;  // for the words that aren't in a row; taken off already
  };
  // Which chains are wanted beside the best one.
  struct Limits {
    std::size_t nbrChains = 1000;
    std::int64_t loss = 0;  // against the best one
    // At each place, of a way that goes on with a word of the host grammar, against the best such
    // way. The same words are heard at many places, so that anything above 0 takes much longer.
    std::int64_t hostLoss = 0;
  };

  virtual ~Aligner() = default;

  virtual bool HasHostGrammar() const = 0;
  // Looks for the best chains of some words of rows and the words that are in every row. `words`:
  // ascending indexes into the list of all words of rows.
  virtual Scores Align(std::span<const std::uint32_t> words) = 0;
  // Of the words that were aligned last: the best chain, `withRow` or any, then others, the better
  // ones first. All of them say something else of their rows. REQUIRES: there is a chain.
  std::vector<Chain> FetchChains(bool withRow, const Limits& limits);

 protected:
  Aligner(std::int32_t penalty, std::pmr::memory_resource* arena)
      : penalty_(penalty), arena_(arena) {}

  // Makes a graph of the chains, and gives its start.
  virtual PathGraph::NodeId Trace(bool withRow, const Limits& limits, PathGraph& graph) = 0;
  // The words of a path.
  virtual void ListItems(PathGraph::Path path, std::vector<FuzzySearchItem>& items) const = 0;

 private:
  const std::int64_t penalty_;  // of a word that isn't in a row
  std::pmr::memory_resource* arena_;
  PathGraph graph_;
};

// What it costs that one word follows another, and the silence around them all.
class ChainCosts {
 public:
  // `penalty`: of each word that isn't in a row, wherever it stands. 0: cells aren't looked at, and
  // what leaves its column costs 1.
  ChainCosts(const HeardWords& words, const IFuzzySearchCtx& table, std::int32_t penalty);
  ChainCosts(const ChainCosts&) = delete;

  // What a word adds to a chain.
  std::int64_t GetWorth(const FuzzySearchItem& item) const {
    const bool costs =
        item.kind != FuzzyWordKind::FUZZYWORD_ROW && item.kind != FuzzyWordKind::FUZZYWORD_NONE;
    return item.word->evidence - (costs ? penalty_ : 0);
  }
  std::int64_t Between(const FuzzySearchItem& a, const FuzzySearchItem& b) const;
  // Between words that don't overlap and aren't of one column.
  std::int64_t GetLeast() const noexcept { return penalty_ == 0 ? 1 : 0; }
  // What begins behind this frame doesn't overlap `item`.
  std::int64_t FindLastFrame(const FuzzySearchItem& item) const;
  // No word that ends before this frame overlaps `item`.
  std::int64_t FindFirstFrame(const FuzzySearchItem& item) const;

  // What stands before and behind the utterance.
  const FuzzySearchItem& start() const noexcept { return start_; }
  const FuzzySearchItem& end() const noexcept { return end_; }

 private:
  const IFuzzySearchCtx& table_;
  const std::int64_t penalty_;
  // They don't reach far into the silence there, so that words of which only a part was heard must
  // have room for the rest.
  const FuzzySearchWord before_, behind_;
  const FuzzySearchItem start_{.word = &before_};
  const FuzzySearchItem end_{.word = &behind_};
};

// Whether a chain with these neighbours is less simple.
inline bool IsChange(const FuzzySearchItem& a, const FuzzySearchItem& b) {
  return a.kind != FuzzyWordKind::FUZZYWORD_ROW || b.kind != FuzzyWordKind::FUZZYWORD_ROW ||
         a.cellKey != b.cellKey;
}

// No chain is worth so little.
inline constexpr std::int64_t kNoChain = INT64_MIN / 4;

// Keeps the edges with the best value, and those that lose no more than `maxLoss` against it.
template <class Edge>
class BestEdges {
 public:
  using Edges = boost::container::small_vector<Edge, 4>;

  explicit BestEdges(std::int64_t maxLoss = 0) : maxLoss_(maxLoss) {}

  std::int64_t value() const noexcept { return value_; }
  // What is worth less isn't kept.
  std::int64_t GetLeast() const noexcept { return value_ - maxLoss_; }
  void Offer(std::int64_t value, const Edge& edge) {
    if (value < GetLeast()) return;
    edges_.push_back(edge);
    edges_.back().loss = -value;
    if (value <= value_) return;
    value_ = value;
    const auto isTooBad = [&](const Edge& other) { return -other.loss < GetLeast(); };
    edges_.erase(std::remove_if(edges_.begin(), edges_.end(), isTooBad), edges_.end());
  }
  // With what each of them loses.
  Edges Finish() {
    for (Edge& edge : edges_) edge.loss += value_;
    return std::move(edges_);
  }

 private:
  std::int64_t maxLoss_;
  std::int64_t value_ = kNoChain;
  Edges edges_;
};

}  // namespace tessal
