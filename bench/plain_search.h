// The search that anybody would write first: a list of tokens, one for each place in the network,
// and a hash table to find out which of them meet. It keeps only the best sentence.
#pragma once

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <limits>
#include <memory>
#include <span>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/fst/fst.h"
#include "tessal/testing/matrix_scores.h"

namespace tessal {

// Decode looks for the cheapest path through the network: it enters the initial state, calls Step
// for each row of scores, and takes the cheapest final state among those entered last. A Step
// begins arcs from the states entered before, moves the tokens on, adds the scores, prunes, and
// enters the targets of the arcs that are complete. Nodes are fetched when first needed and then
// kept, since tokens point at their arcs. A sentence is a chain in words_, in which each word
// names the one before it.
class PlainSearch {
 public:
  PlainSearch(fst::FST& network, const HMMDict& dictionary, std::int32_t beam, std::size_t limit)
      : network_(network), dictionary_(dictionary), beam_(beam), limit_(limit) {}

  // The labels of the words; none when no sentence is complete.
  std::vector<fst::Label> Decode(const testing::MatrixScores::Matrix& scores) {
    tokens_.clear();
    words_.clear();
    Enter(network_.GetInitialStateId(), 0, kNone);
    for (const std::vector<Score>& row : scores) Step(row);
    const Entered* best = nullptr;
    for (const auto& [state, entered] : entered_) {
      if (NodeOf(state).isFinal && (best == nullptr || entered.cost < best->cost)) best = &entered;
    }
    std::vector<fst::Label> labels;

    // The chain runs from the last word to the first, so each label goes in front; without a final
    // state it is empty.
    for (std::uint32_t at = best == nullptr ? kNone : best->word; at != kNone;
         at = words_[at].before) {
      labels.insert(labels.begin(), words_[at].label);
    }
    return labels;
  }

 private:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  struct Arc {
    std::span<const UnitId> units;
    std::int32_t weight;
    fst::StateId target;
    fst::Label output;
    // The low eight bits are left for the unit, so an arc may have at most 256 units: arc 3 has
    // the number 768, and its unit 2 the key 770.
    std::uint64_t number;
  };
  struct Node {
    bool isFinal = false;
    std::vector<Arc> arcs;
    std::vector<Arc> epsilons;
  };
  struct Token {
    std::int64_t cost;
    const Arc* arc;
    std::uint32_t unit;
    std::uint32_t word;  // the last one said
  };
  struct Entered {
    std::int64_t cost;
    std::uint32_t word;
  };
  struct Word {
    fst::Label label;
    std::uint32_t before;
  };

  const Node& NodeOf(fst::StateId id) {
    const auto [place, isNew] = nodes_.try_emplace(id, nullptr);
    if (isNew) {
      auto node = std::make_unique<Node>();
      const fst::FSTState state = network_.FetchState(id, fst::kQueryAny);
      node->isFinal = state.IsFinal();
      for (const fst::FSTArc& arc : state.OtherArcs()) {
        node->arcs.push_back(
            {dictionary_[arc.input].units(), arc.weight, arc.target, arc.output, nbrArcs_++ << 8});
      }
      for (const fst::FSTArc& arc : state.EpsilonArcs()) {
        node->epsilons.push_back({{}, arc.weight, arc.target, arc.output, 0});
      }
      // The Node stays where it is when the map grows, which tokens and the loop in Enter rely on.
      nodes_[id] = std::move(node);
    }
    return *nodes_[id];
  }

  void Enter(fst::StateId state, std::int64_t cost, std::uint32_t word) {
    const auto [place, isNew] = entered_.try_emplace(state, Entered{cost, word});
    if (!isNew) {
      // Stopping here also ends the way round a cycle of epsilons, unless its weights add up to
      // less than zero.
      if (place->second.cost <= cost) return;
      place->second = {cost, word};
    }
    for (const Arc& arc : NodeOf(state).epsilons) Enter(arc.target, cost + arc.weight, word);
  }

  void Offer(const Arc& arc, std::uint32_t unit, std::int64_t cost, std::uint32_t word) {
    // Indices, since next_ may move as it grows; they hold only until Step prunes.
    const auto [place, isNew] =
        places_.try_emplace(arc.number + unit, static_cast<std::uint32_t>(next_.size()));
    if (isNew) {
      next_.push_back({cost, &arc, unit, word});
    } else if (cost < next_[place->second].cost) {
      next_[place->second] = {cost, &arc, unit, word};
    }
  }

  void Step(const std::vector<Score>& scores) {
    next_.clear();
    places_.clear();
    for (const auto& [state, entered] : entered_) {
      for (const Arc& arc : NodeOf(state).arcs) {
        Offer(arc, 0, entered.cost + arc.weight, entered.word);
      }
    }
    for (const Token& token : tokens_) {
      // Staying in a unit and moving to the next both cost nothing, but no unit is skipped: an arc
      // of three units takes at least three frames.
      Offer(*token.arc, token.unit, token.cost, token.word);
      if (token.unit + 1 < token.arc->units.size()) {
        Offer(*token.arc, token.unit + 1, token.cost, token.word);
      }
    }
    std::int64_t best = std::numeric_limits<std::int64_t>::max();
    for (Token& token : next_) {
      // Added after merging, as all that meet in one place get the same score.
      token.cost += static_cast<std::int16_t>(scores[StateIndex(token.arc->units[token.unit])]);
      best = std::min(best, token.cost);
    }
    // With a best cost of 50 and a beam of 100, 150 stays and 151 goes. An empty list never forms
    // the sum, which would overflow.
    std::erase_if(next_, [&](const Token& token) { return token.cost > best + beam_; });
    if (next_.size() > limit_) {
      // Brings the limit_ cheapest to the front, in no particular order.
      std::ranges::nth_element(next_, next_.begin() + static_cast<std::ptrdiff_t>(limit_), {},
                               &Token::cost);
      next_.resize(limit_);
    }
    tokens_.swap(next_);
    entered_.clear();
    for (const Token& token : tokens_) {
      // A token in its last unit stays in tokens_ as well, so the word can last longer while
      // others already follow it.
      if (token.unit + 1 != token.arc->units.size()) continue;
      std::uint32_t word = token.word;
      if (token.arc->output != 0 && token.arc->output != fst::FST_LABEL_EPSILON) {
        words_.push_back({token.arc->output, word});
        word = static_cast<std::uint32_t>(words_.size() - 1);
      }
      Enter(token.arc->target, token.cost, word);
    }
  }

  fst::FST& network_;
  const HMMDict& dictionary_;
  const std::int32_t beam_;
  const std::size_t limit_;
  boost::unordered_flat_map<fst::StateId, std::unique_ptr<Node>> nodes_;
  std::uint64_t nbrArcs_ = 0;
  std::vector<Token> tokens_, next_;
  boost::unordered_flat_map<std::uint64_t, std::uint32_t> places_;
  boost::unordered_flat_map<fst::StateId, Entered> entered_;
  std::vector<Word> words_;
};

}  // namespace tessal
