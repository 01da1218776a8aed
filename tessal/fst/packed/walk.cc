/*
 * Walks depth-first through the source and gathers the ranges of labels and weights, the number of
 * incoming arcs and the simple states. The constructor starts the walk, which calls back the
 * methods below for states and arcs. The arrays grow on the way, as the highest id is known only
 * at the end.
 */
#include "tessal/fst/packed/walk.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal::fst {
namespace {

bool IsSimple(const FSTState& state) {
  if (state.flags() != 0 || state.Arcs().size() != 1) return false;
  const FSTArc& arc = state.Arcs()[0];
  // An arc back to the state itself is ruled out, since following it would never end.
  return arc.target != state.id() && arc.input != kLabelNoInput &&
         arc.output == FST_LABEL_EPSILON && arc.weight == 0;
}

// The two bits above have a meaning while states are written.
void CheckId(StateId state) {
  if (state >= kPackedIdMask) throw LimitError("FST state ID too large");
}

template <class Value>
void Widen(Value value, Value& least, Value& most) {
  least = std::min(least, value);
  most = std::max(most, value);
}

}  // namespace

FSTPacked3Dfs::FSTPacked3Dfs(FST& source) : FSTDfsContext(source) {
  stats.kindVersion = source.kindVersion();
  Dfs();
  if (stats.nbrStates == 0) throw DataError("Cannot store FST without initial state");
  // Makes room for ids without incoming arcs or a simple arc too, so that each id up to the
  // highest can serve as an index.
  nbrIncoming.resize(std::size_t{stats.maxStateId} + 1);
  simpleArcs.resize(std::size_t{stats.maxStateId} + 1);
}

void FSTPacked3Dfs::DiscoverState(const FSTState& state) {
  CheckId(state.id());
  const auto nbrArcs = static_cast<std::uint32_t>(state.Arcs().size());
  stats.maxStateId = std::max(stats.maxStateId, state.id());
  ++stats.nbrStates;
  stats.maxBranchFactor = std::max(stats.maxBranchFactor, nbrArcs);
  if (state.IsFinal()) {
    Widen(state.finalWeight(), stats.minFinalWeight, stats.maxFinalWeight);
    if (state.finalWeight() != 0) stats.hasOneWeight = false;
  }
  if (IsSimple(state)) {
    if (state.id() >= simpleArcs.size()) simpleArcs.resize(std::size_t{state.id()} + 1);
    simpleArcs[state.id()] = {state.Arcs()[0].target, state.Arcs()[0].input};
  }
}

void FSTPacked3Dfs::ExploreTreeArc(StateId /*from*/, const FSTArc& arc) {
  CheckId(arc.target);  // before there is room for so many
  Widen(SignedLabel(arc.input), stats.minInput, stats.maxInput);
  if (SignedLabel(arc.output) >= 1) {
    stats.minPositiveOutput = std::min(stats.minPositiveOutput, SignedLabel(arc.output));
  }
  Widen(arc.weight, stats.minWeight, stats.maxWeight);
  // Weights of 0 don't count: 0, 5, 0, 5 is one weight, 5 and 7 are not.
  if (arc.weight != 0) {
    if (!stats.firstWeight) stats.firstWeight = arc.weight;
    if (arc.weight != *stats.firstWeight) stats.hasOneWeight = false;
  }
  if (arc.target >= nbrIncoming.size()) nbrIncoming.resize(std::size_t{arc.target} + 1);
  ++nbrIncoming[arc.target];
}

void FSTPacked3Dfs::ExploreNonTreeArc(StateId from, const FSTArc& arc) {
  // A target that the walk hasn't reached by now is one that the source doesn't have.
  if (!IsReached(arc.target)) throw DataError("Cannot encode FST - arc to missing state");
  ExploreTreeArc(from, arc);
}

}  // namespace tessal::fst
