/*
 * Builds random FSTs in two passes over state indexes, which ids_ turns into the ids that arcs and
 * builder see. The constructor draws ids and spellings; Make first lays the arcs by which each
 * state can be reached, then fills up the ordinary states and hands everything to the builder. All
 * choices come from the one random_, so a draw that is added, dropped or moved can change what
 * every seed gives.
 */
#include "tessal/testing/random_fst.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace tessal::fst {

RandomFSTOptions AcyclicFST() { return {}; }

RandomFSTOptions CyclicFST() {
  RandomFSTOptions options;
  options.isCyclic = true;
  return options;
}

RandomFSTOptions ChainFST() {
  RandomFSTOptions options;
  options.nbrStates = 1500;
  options.maxChain = 60;
  options.maxInput = 200;
  return options;
}

// Cycles let the last state have many arcs too; without them it gets none. The wide label ranges
// keep most arcs different, as equal ones are dropped.
RandomFSTOptions WideFST() {
  RandomFSTOptions options;
  options.nbrStates = 6;
  options.maxArcs = 5000;
  options.isCyclic = true;
  options.maxInput = 3000;
  options.maxOutput = 3000;
  return options;
}

RandomFSTOptions LargeFST() {
  RandomFSTOptions options;
  options.nbrStates = 20000;
  options.maxArcs = 8;
  options.isCyclic = true;
  options.maxChain = 40;
  options.nbrSpellings = 30;
  options.maxInput = 60;
  options.maxOutput = 4000;
  return options;
}

namespace {

class Generator {
 public:
  Generator(std::uint32_t seed, const RandomFSTOptions& options)
      : options_(options), random_(seed), ids_(options.nbrStates), arcs_(options.nbrStates) {
    // One id in eight is left out.
    std::vector<StateId> pool(options.nbrStates + options.nbrStates / 8 + 1);
    std::iota(pool.begin(), pool.end(), 0u);
    // Draws without repetition: each step swaps an id from the untouched rest into place i. For 12
    // states the pool has 14 ids.
    for (std::size_t i = 0; i < ids_.size(); ++i) {
      std::swap(pool[i], pool[i + random_() % (pool.size() - i)]);
      ids_[i] = pool[i];
    }
    for (std::uint32_t i = 0; i < options.nbrSpellings; ++i) {
      std::vector<Label>& spelling = spellings_.emplace_back();
      if (options.maxChain != 0) spelling.resize(1 + random_() % options.maxChain);
      for (Label& label : spelling) label = RandomInput();
    }
  }

  Ref<FSTFlat> Make() {
    const std::uint32_t last = options_.nbrStates - 1;
    std::vector<bool> isChain(options_.nbrStates);
    // First what makes every state reachable: a chain of neighbours, or an arc from another state.
    for (std::uint32_t state = 1; state <= last; ++state) {
      // The arc comes from a lower state, so this pass makes no cycles. From inside a chain it
      // steps back to an ordinary state, as chain states must keep their single arc.
      std::uint32_t from = random_() % state;
      while (isChain[from]) --from;  // state 0 never is one
      AddArc(from, state);
      // Chains are rarer the longer they are, so that half of the states are left.
      if (options_.maxChain == 0 || random_() % options_.maxChain > 1) continue;
      // Moves `state` on as well, so the state behind the chain can be reached already and stays
      // an ordinary one. The last state is never part of a chain. With maxChain 60, a chain begins
      // with a chance of 1 in 30 and has 30.5 arcs on average.
      for (const Label label : spellings_[random_() % spellings_.size()]) {
        if (state == last) break;
        isChain[state] = true;
        arcs_[state].push_back({ids_[state + 1], label, FST_LABEL_EPSILON, 0});
        ++state;
      }
    }
    FSTFlatBuilder builder;
    for (std::uint32_t state = 0; state <= last; ++state) {
      if (isChain[state]) {
        builder.AddState(ids_[state]);
      } else {
        // Has to come before AddState, which makes a state final when it has no arcs.
        AddMoreArcs(state);
        AddState(builder, state);
      }
      for (const FSTArc& arc : arcs_[state]) builder.AddArc(ids_[state], arc);
    }
    builder.SetInitialState(ids_[0]);
    return builder.Finish();
  }

 private:
  Label RandomInput() {
    return static_cast<Label>(random_.Between(options_.minInput, options_.maxInput));
  }

  void AddArc(std::uint32_t from, std::uint32_t to) {
    FSTArc arc{ids_[to], RandomInput(), FST_LABEL_EPSILON,
               random_.Between(options_.minWeight, options_.maxWeight)};
    if (random_.Percent(options_.percentOutput)) {
      arc.output = static_cast<Label>(random_.Between(1, options_.maxOutput));
    }
    // Tags are drawn only for arcs that aren't epsilon already: 10 percent epsilon and 50 percent
    // tags make 45 percent tags. A tag replaces the output drawn above.
    if (random_.Percent(options_.percentEpsilon)) {
      arc.input = FST_LABEL_EPSILON;
    } else if (random_.Percent(options_.percentTags)) {
      arc.input = kLabelNoInput;
      arc.output = kLabelTagBit | static_cast<Label>(random_.Between(0, 3));
    }
    arcs_[from].push_back(arc);
  }

  void AddMoreArcs(std::uint32_t from) {
    const std::uint32_t last = options_.nbrStates - 1;
    // The smaller of two numbers: many states with few arcs, few with many.
    const std::uint32_t more =
        std::min(random_() % (options_.maxArcs + 1), random_() % (options_.maxArcs + 1));
    std::vector<FSTArc>& arcs = arcs_[from];
    // Arcs of the first pass count too. Without cycles, targets lie above `from`; the last state
    // has none, and the remainder below would divide by 0.
    while (arcs.size() < more && (options_.isCyclic || from < last)) {
      const std::uint32_t first = options_.isCyclic ? 0 : from + 1;
      AddArc(from, first + random_() % (last + 1 - first));
    }
    // std::unique only finds equal arcs that are neighbours. Dropped ones aren't drawn again, so a
    // state may end with fewer than `more`.
    std::sort(arcs.begin(), arcs.end(), ArcOrder());
    arcs.erase(std::unique(arcs.begin(), arcs.end()), arcs.end());
    // Nobody should rely on an order that the FST doesn't declare.
    for (std::size_t i = arcs.size(); i > 1; --i) std::swap(arcs[i - 1], arcs[random_() % i]);
  }

  void AddState(FSTFlatBuilder& builder, std::uint32_t state) {
    std::uint32_t flags = options_.flags & random_() & ~FSTFlagStateIsFinal;
    // A dead end is final, so that a path leads on from everywhere.
    const bool isFinal =
        options_.percentFinal != 0 && (arcs_[state].empty() || state == options_.nbrStates - 1 ||
                                       random_.Percent(options_.percentFinal));
    Weight finalWeight = 0;
    if (isFinal) {
      flags |= FSTFlagStateIsFinal;
      finalWeight = random_.Between(options_.minFinalWeight, options_.maxFinalWeight);
    }
    builder.AddState(ids_[state], flags, finalWeight);
  }

  const RandomFSTOptions& options_;
  TestRandom random_;
  std::vector<StateId> ids_;
  std::vector<std::vector<FSTArc>> arcs_;
  std::vector<std::vector<Label>> spellings_;
};

}  // namespace

Ref<FSTFlat> MakeRandomFST(std::uint32_t seed, const RandomFSTOptions& options) {
  return Generator(seed, options).Make();
}

}  // namespace tessal::fst
