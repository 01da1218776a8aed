#include "tessal/fst/depth_first.h"

#include <algorithm>

namespace tessal::fst {

void FSTDfsContext::Enter(const FSTState& state) {
  marks_.Set(state.id(), Mark::OnPath);
  path_.push_back({state.id(), arcs_.size(), arcs_.size()});
  arcs_.insert(arcs_.end(), state.Arcs().begin(), state.Arcs().end());
  DiscoverState(state);
}

void FSTDfsContext::Dfs(StateId root) {
  if (root == kNoState || IsReached(root)) return;
  const FSTState first = fst_.FetchState(root, kQueryAny);
  if (!first) return;
  Enter(first);
  while (!path_.empty()) {
    Frame& frame = path_.back();
    const StateId from = frame.state;
    if (frame.nextArc == arcs_.size()) {
      arcs_.resize(frame.firstArc);
      marks_.Set(from, Mark::Finished);
      path_.pop_back();
      FinishState(from);
      continue;
    }
    const FSTArc arc = arcs_[frame.nextArc++];
    if (!IsReached(arc.target)) {
      if (const FSTState target = fst_.FetchState(arc.target, kQueryAny)) {
        ExploreTreeArc(from, arc);
        Enter(target);
        continue;
      }
    }
    ExploreNonTreeArc(from, arc);
  }
}

namespace {

class TopoSortContext : public FSTDfsContext {
 public:
  using FSTDfsContext::FSTDfsContext;
  FSTTopoSort result;

 private:
  void ExploreNonTreeArc(StateId, const FSTArc& arc) override {
    result.isCyclic |= IsOnPath(arc.target);
  }
  void FinishState(StateId state) override { result.finished.push_back(state); }
};

class CountContext : public FSTDfsContext {
 public:
  using FSTDfsContext::FSTDfsContext;
  FSTCounts result;

 private:
  void DiscoverState(const FSTState& state) override {
    const auto nbrArcs = static_cast<std::uint32_t>(state.Arcs().size());
    ++result.nbrStates;
    result.maxStateId = std::max(result.maxStateId, state.id());
    result.nbrArcs += nbrArcs;
    result.maxBranchFactor = std::max(result.maxBranchFactor, nbrArcs);
  }
};

}  // namespace

FSTTopoSort SortTopologically(FST& fst) {
  TopoSortContext walk(fst);
  walk.Dfs();
  return std::move(walk.result);
}

FSTCounts FSTCount(FST& fst) {
  CountContext walk(fst);
  walk.Dfs();
  return walk.result;
}

StateId FirstFreeStateId(FST& fst, std::span<const StateId> entries) {
  const StateId announced = fst.GetMaxStateId();
  if (announced != kNoState) return announced + 1;
  CountContext walk(fst);
  walk.Dfs();
  for (const StateId entry : entries) walk.Dfs(entry);
  return std::max(walk.result.maxStateId + 1, walk.result.nbrStates);
}

}  // namespace tessal::fst
