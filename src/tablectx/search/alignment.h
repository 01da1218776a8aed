// Chains the words that some rows have: those that fit together best, one after the other.
//
// A chain is worth the evidence of its words, less what it costs that neighbours overlap. The best
// one is found from the end of the utterance: each word looks for the best way to go on. Ties are
// kept in a graph, since the rows will tell which of the equal chains is in better order.
//
// Without a host, any words make a chain (chain_alignment.h); with one, it must be a sentence of
// its grammar (sentence_alignment.h).
#pragma once

#include <boost/container/small_vector.hpp>
#include <cstdint>
#include <memory>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "tablectx/fuzzy_search_ctx.h"
#include "tablectx/search/heard_words.h"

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

  virtual ~Aligner() = default;

  virtual bool HasHost() const = 0;
  // Looks for the best chains of some words of rows and the words that are in every row. `words`:
  // ascending indexes into the list of all words of rows.
  virtual Scores Align(std::span<const std::uint32_t> words) = 0;
  // The best chains that were found last, `withRow` or any; the simplest 1000, if there are more.
  // REQUIRES: there are some.
  virtual std::vector<Items> FetchChains(bool withRow) = 0;

 protected:
  static constexpr std::size_t kMaxChains = 1000;  // of one call
};

// What it costs that one word follows another, and the silence around them all.
class ChainCosts {
 public:
  // `costsChanges`: what leaves its column costs 1.
  ChainCosts(const HeardWords& words, const IFuzzySearchCtx& table, bool costsChanges);
  ChainCosts(const ChainCosts&) = delete;

  std::int64_t Between(const FuzzySearchItem& a, const FuzzySearchItem& b) const;
  // Between words that don't overlap and aren't of one column.
  std::int64_t GetLeast() const noexcept { return costsChanges_ ? 1 : 0; }
  // What begins behind this frame doesn't overlap `item`.
  std::int64_t FindLastFrame(const FuzzySearchItem& item) const;
  // No word that ends before this frame overlaps `item`.
  std::int64_t FindFirstFrame(const FuzzySearchItem& item) const;

  // What stands before and behind the utterance.
  const FuzzySearchItem& start() const noexcept { return start_; }
  const FuzzySearchItem& end() const noexcept { return end_; }

 private:
  const IFuzzySearchCtx& table_;
  const bool costsChanges_;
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

// Keeps the edges with the best value.
template <class Edge>
class BestEdges {
 public:
  void Offer(std::int64_t value, const Edge& edge) {
    if (value < value_) return;
    if (value > value_) edges_.clear();
    value_ = value;
    edges_.push_back(edge);
  }
  std::int64_t value() const noexcept { return value_; }
  std::span<Edge> edges() noexcept { return {edges_.data(), edges_.size()}; }

 private:
  std::int64_t value_ = kNoChain;
  boost::container::small_vector<Edge, 4> edges_;
};

}  // namespace tessal
