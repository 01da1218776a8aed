// Chains the words that some rows have: those that fit together best, one after the other.
//
// A chain is worth the evidence of its words, less what it costs that neighbours overlap. The best
// one is found from the end of the utterance: each word looks for the best way to go on. Ties are
// kept in a graph, since the rows will tell which of the equal chains is in better order.
//
// With a host, a chain must also be a sentence of its grammar, whose weights count. A slot takes
// one or more words of the row, one after the other, if they stand in its column.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <memory_resource>
#include <optional>
#include <span>
#include <vector>

#include "tablectx/fuzzy_search_ctx.h"
#include "tablectx/search/grammar_steps.h"
#include "tablectx/search/heard_words.h"
#include "tablectx/search/path_graph.h"

namespace tessal {

class ChainAligner {
 public:
  using Items = std::span<const FuzzySearchItem>;

  struct Best {
    std::int64_t score;
    PathGraph::NodeId paths;
  };
  struct Scores {
    std::optional<Best> any;      // nothing: there is no sentence
    std::optional<Best> withRow;  // that has a word of the row
  };

  // All of them must stay as they are while this one is used. `extraItems` are in every row.
  // `costsChanges`: what leaves its column costs 1.
  ChainAligner(const HeardWords& words, IFuzzySearchCtx& table, Items extraItems, bool costsChanges,
               std::pmr::memory_resource* arena);

  bool HasHost() const noexcept { return hasHost_; }

  // Looks for the best chains of `items` and the extra items.
  Scores Align(Items items);
  // The best chains that were found last; the simplest 1000, if there are more.
  std::vector<Items> FetchChains(const Best& best);

 private:
  struct Node {
    const FuzzySearchItem* item;
    std::uint32_t extra;  // its place among the extra items; kNone: it isn't one
    std::uint32_t label;  // in the host's grammar
  };
  struct Found {
    PathGraph::NodeId anyPaths = 0, rowPaths = 0;
    std::int64_t any = kUnknown, withRow = kUnknown;
  };
  // A state of the grammar, and the first word that may follow in it.
  struct Reached {
    const GrammarSteps::State* steps;  // null: there is no grammar
    std::uint32_t firstNode;
  };
  using ReachedId = std::uint32_t;  // in reached_
  class Choice;

  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  static constexpr std::int64_t kNever = INT64_MIN / 4;
  static constexpr std::int64_t kUnknown = kNever - 1;  // nobody has asked yet

  Node MakeNode(const FuzzySearchItem& item, std::uint32_t extra) const;
  void OpenGrammar();
  std::int64_t CostBetween(const Node& a, const Node& b) const;
  std::int64_t ComputeCost(const FuzzySearchItem& a, const FuzzySearchItem& b) const;
  std::uint32_t GetEnd() const noexcept { return static_cast<std::uint32_t>(nodes_.size() - 1); }

  void FindStates();
  ReachedId GetReached(fst::StateId state) const { return reachedIds_.find(state)->second; }
  // The best way from a word that was just taken, with the grammar now in `state`.
  const Found& FindFromNode(std::uint32_t node, ReachedId state);
  // The best way on that begins with a word, or with the end.
  Found FindFromState(std::uint32_t node, ReachedId state);
  Found ChooseFollower(std::uint32_t node, ReachedId state);
  void AddItem(const Node& node, std::vector<FuzzySearchItem>& chain) const;

  const HeardWords& words_;
  IFuzzySearchCtx& table_;
  const FuzzyFirstPass& firstPass_;
  const bool costsChanges_;
  std::pmr::memory_resource* arena_;
  const bool hasHost_;
  std::optional<GrammarSteps> grammar_;

  // What stands before and behind the utterance: it doesn't reach far into the silence there, so
  // that words of which only a part was heard must have room for the rest.
  const FuzzySearchWord before_, behind_;
  const FuzzySearchItem start_{.word = &before_};
  const FuzzySearchItem end_{.word = &behind_};
  std::vector<Node> extraNodes_;          // in the order of their frames
  std::vector<std::int64_t> extraCosts_;  // between any two of them: the same in all blocks

  // Of the last call.
  std::vector<Node> nodes_;  // start, words by their frames, end
  PathGraph graph_;
  std::vector<Reached> reached_;
  boost::unordered_flat_map<fst::StateId, ReachedId> reachedIds_;
  // By state, and there by node.
  std::vector<Found> fromNode_, fromState_;
};

}  // namespace tessal
