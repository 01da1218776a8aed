// The walk through the source before it is packed.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/packed/packer.h"

namespace tessal::fst {

// Collects what the choice of the encoding, the search for chains and the order of the states need,
// so that the source's states are fetched once for all of them. The arrays are indexed by the ids
// of the source.
class FSTPacked3Dfs final : private FSTDfsContext {
 public:
  // Walks through all of `source`. Throws when it has no initial state, or an arc to a state that
  // it doesn't have.
  explicit FSTPacked3Dfs(FST& source);

  // A simple state does nothing but lead to another one: it has no flags, and its only arc has an
  // input label, no output and no weight.
  struct SimpleArc {
    StateId target = kNoState;  // kNoState when the state isn't simple
    Label input = 0;
  };

  FSTPacked3Stats stats;
  std::vector<StateId> finished;  // all states; without cycles each after those it leads to
  std::vector<std::uint32_t> nbrIncoming;
  std::vector<SimpleArc> simpleArcs;

 private:
  void DiscoverState(const FSTState& state) override;
  void ExploreTreeArc(StateId from, const FSTArc& arc) override;
  void ExploreNonTreeArc(StateId from, const FSTArc& arc) override;
  void FinishState(StateId state) override { finished.push_back(state); }
};

}  // namespace tessal::fst
