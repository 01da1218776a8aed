// What the sentences of a host grammar are around the words of a row: the same for all rows.
#pragma once

#include <algorithm>
#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <limits>
#include <span>
#include <vector>

#include "tessal/tablectx/search/alignment.h"
#include "tessal/tablectx/search/grammar_steps.h"

namespace tessal {

// Says which of the heard words of a host grammar may follow each other, and where the slots are.
// Nothing changes once it is made.
struct HostSentences {
  using StateIndex = std::uint32_t;  // in `states`

  // A way to a state, with a word.
  struct Step {
    StateIndex target;
    std::int64_t cost;
    GrammarSteps::Markers markers;
    std::uint32_t taken = 0;  // which Taken it leads to; not for words of rows
  };
  struct State {
    const GrammarSteps::State* grammar;
    std::uint32_t firstWord;  // that may come here
    std::uint32_t firstNext = 0, endNext = 0;
    std::int64_t end = kNoChain;  // what it is worth that a sentence ends here
    bool hasSlot = false;
  };
  struct Word {
    const FuzzySearchItem* item;
    fst::Label label;
    std::int64_t costToEnd = 0;
    std::uint32_t firstFree = 0;  // the first word behind it that doesn't overlap
    std::uint32_t firstCost = 0;  // in costsBetween: of those before that one
    std::uint32_t firstTaken = 0, endTaken = 0;
    std::uint32_t firstPlace = 0, endPlace = 0;
  };
  // A word that may come next in a state.
  struct Next {
    std::uint32_t word;
    std::uint32_t firstStep = 0, endStep = 0;
  };
  // A word that came, and the state to which it led.
  struct Taken {
    std::uint32_t word;
    StateIndex state;
    std::uint32_t firstNext = 0;  // behind the word
    std::uint32_t firstFree = 0;  // that doesn't overlap it
    friend auto operator<=>(const Taken&, const Taken&) = default;
  };
  struct Slot {
    struct Entrance {
      StateIndex state;
      std::vector<Step> steps;
    };
    // REQUIRES: the slot may come in `state`.
    std::span<const Step> FindSteps(StateIndex state) const {
      return std::ranges::find(entrances, state, &Entrance::state)->steps;
    }

    std::vector<Entrance> entrances;
    std::vector<StateIndex> targets;
  };

  // `heard`: the start of the utterance, and the words behind it by their frames. `slots`: labels.
  HostSentences(GrammarSteps& grammar, std::vector<Word> heard, std::span<const fst::Label> slots,
                const ChainCosts& costs);

  // The first word in `state` from `word` on; that which never comes, if there is none.
  std::uint32_t FindNext(StateIndex state, std::uint32_t word) const;
  // The first word that begins behind a frame.
  std::uint32_t FindWordBehind(std::int64_t frame) const;
  std::span<const Step> GetSteps(const Next& which) const {
    return std::span(steps).subspan(which.firstStep, which.endStep - which.firstStep);
  }
  // What it costs that one of the words behind `word` follows it, up to its firstFree.
  const std::int64_t* GetCostsBehind(std::uint32_t word) const {
    return costsBetween.data() + words[word].firstCost;
  }
  // REQUIRES: `word` comes before `follower`.
  std::int64_t CostBetween(std::uint32_t word, std::uint32_t follower) const {
    return follower < words[word].firstFree ? GetCostsBehind(word)[follower - word - 1] : leastCost;
  }

  std::vector<State> states;  // the first one is the initial state
  std::vector<Word> words;    // the first one is the start of the utterance
  std::vector<Next> next;     // by state and word; at the end of each state one that never comes
  std::vector<std::uint32_t> places;  // in `next`, by word
  std::vector<Taken> taken;           // by word
  std::vector<Step> steps;
  std::vector<std::int64_t> costsBetween;
  std::int64_t leastCost;  // between words that don't overlap
  boost::unordered_flat_map<fst::Label, Slot> slots;

 private:
  static constexpr std::uint32_t kNoWord = std::numeric_limits<std::uint32_t>::max();

  void FindStates(GrammarSteps& grammar, std::span<const fst::Label> slotLabels);
  void FindCosts(const ChainCosts& costs);
  void FindSteps();
  void FindPlaces();

  boost::unordered_flat_map<fst::StateId, StateIndex> indexes_;  // of states
};

}  // namespace tessal
