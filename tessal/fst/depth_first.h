// Walking through all states of an FST.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/fst.h"
#include "tessal/fst/state_table.h"

namespace tessal::fst {

// A depth-first walk. Subclasses override what they want to hear; the base does nothing with it.
//
// Every reached state is fetched once, and every arc of it is explored once, in the order of
// FSTState::Arcs(). The walk doesn't recurse: chains of millions of states are fine. It holds the
// arcs of the states on the current path, and a byte for every id near those that it reaches.
class FSTDfsContext {
 public:
  explicit FSTDfsContext(FST& fst) : fst_(fst) {}
  virtual ~FSTDfsContext() = default;

  // Walks through what can be reached from the initial state.
  void Dfs() { Dfs(fst_.GetInitialStateId()); }
  // Goes on from `root`, unless it was reached before. Does nothing when there is no such state.
  void Dfs(StateId root);

 protected:
  // A state is reached for the first time. All of its arcs are explored before it is finished.
  virtual void DiscoverState(const FSTState& /*state*/) {}
  // An arc whose target is discovered next.
  virtual void ExploreTreeArc(StateId /*from*/, const FSTArc& /*arc*/) {}
  // An arc to a state that was reached before, or that the FST doesn't have. It closes a cycle
  // when IsOnPath(arc.target); that includes an arc from a state to itself.
  virtual void ExploreNonTreeArc(StateId /*from*/, const FSTArc& /*arc*/) {}
  // All that can be reached from the state was finished before, but for cycles.
  virtual void FinishState(StateId /*state*/) {}

  FST& fst() const noexcept { return fst_; }
  bool IsReached(StateId state) const noexcept { return marks_[state] != Mark::None; }
  // Whether the state was discovered and isn't finished.
  bool IsOnPath(StateId state) const noexcept { return marks_[state] == Mark::OnPath; }

 private:
  enum class Mark : std::uint8_t { None, OnPath, Finished };
  struct Frame {
    StateId state;
    std::size_t firstArc;  // in arcs_
    std::size_t nextArc;
  };
  void Enter(const FSTState& state);

  FST& fst_;
  FSTStateTable<Mark> marks_;
  std::vector<Frame> path_;
  std::vector<FSTArc> arcs_;  // of the states on the path, one after the other
};

struct FSTTopoSort {
  // Every reachable state; when there is no cycle, each after all states that its arcs lead to.
  std::vector<StateId> finished;
  // Arcs from a state to itself count as cycles.
  bool isCyclic = false;
};
FSTTopoSort SortTopologically(FST& fst);

// What the walk through the reachable states of an FST finds.
struct FSTCounts {
  StateId maxStateId = 0;  // 0 also when there is no state
  std::uint32_t nbrStates = 0;
  std::uint64_t nbrArcs = 0;
  std::uint32_t maxBranchFactor = 0;
};
FSTCounts FSTCount(FST& fst);

// An id above those of all states, where new states can be numbered from: what the FST announces,
// else what a walk finds from the initial state and from `entries`.
StateId FirstFreeStateId(FST& fst, std::span<const StateId> entries = {});

}  // namespace tessal::fst
