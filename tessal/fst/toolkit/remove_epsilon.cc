// There are two ways to remove an epsilon arc s -> t that add no arcs:
//
//   skip     s has no other arc: arcs that enter s lead to t at once
//   pull up  t has no other entrance, or no more than one arc: s gets copies of its arcs
//
// States are treated after those that their arcs lead to, so that one look at each will do.
#include "tessal/fst/toolkit/remove_epsilon.h"

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/toolkit/compact.h"

namespace tessal::fst {
namespace {

struct Node {
  std::uint32_t flags = 0;
  Weight finalWeight = 0;
  std::uint32_t nbrEntrances = 0;
  std::vector<FSTArc> arcs;

  bool IsFinal() const { return (flags & FSTFlagStateIsFinal) != 0; }
};

bool LieTogether(const Node& a, const Node& b) {
  return ((a.flags ^ b.flags) & (FSTFlagStateIsTagged | FSTFlagStateLabelsSlot)) == 0;
}

// Whether the label of an epsilon arc is no part of the word on the other side of `border`, which
// would lose its own label to it or take its place.
bool IsSaidAlone(const FSTArc& epsilon, const Node& border) {
  return IsWordLabel(epsilon.output) && (border.flags & FSTFlagStateIsTagged) != 0;
}

// One arc for two, of which one at least is an epsilon arc.
std::optional<FSTArc> Join(const FSTArc& first, const FSTArc& second) {
  FSTArc joined = second;
  joined.weight = AddWeights(first.weight, second.weight);
  const FSTArc& epsilon = first.IsEpsilon() ? first : second;
  const FSTArc& other = first.IsEpsilon() ? second : first;
  joined.input = other.input;
  joined.output = other.output;
  if (IsWordLabel(epsilon.output)) {
    // Arcs that consume nothing keep their output, which says what they are.
    const bool isFree =
        !IsWordLabel(other.output) && other.input != 0 && other.input != kLabelNoInput;
    if (!isFree) return std::nullopt;
    joined.output = epsilon.output;
  }
  return joined;
}

class EpsilonRemover {
 public:
  explicit EpsilonRemover(FSTFlat& fst) : nodes_(fst.NbrStates()) {
    for (StateId id = 0; id < nodes_.size(); ++id) {
      const FSTState state = fst.FetchState(id, kQueryAny);
      Node& node = nodes_[id];
      node.flags = state.flags();
      node.finalWeight = state.finalWeight();
      node.arcs.assign(state.Arcs().begin(), state.Arcs().end());
      for (const FSTArc& arc : node.arcs) Enter(arc.target);
    }
    if (!nodes_.empty()) Enter(0);
  }

  void Treat(StateId id) {
    Node& node = nodes_[id];
    for (FSTArc& arc : node.arcs) Skip(arc);
    // The arcs that are pulled up were treated with the state from which they come. Trying them
    // again would never end on a cycle.
    std::size_t end = node.arcs.size();
    for (std::size_t i = 0; i < end;) {
      if (node.arcs[i].IsEpsilon() && PullUp(id, i)) {
        --end;
      } else {
        ++i;
      }
    }
  }

  Ref<FSTFlat> Finish(const Ref<FSTStatePool>& pool) const {
    FSTFlatBuilder builder(pool);
    if (!nodes_.empty()) builder.SetInitialState(0);
    for (StateId id = 0; id < nodes_.size(); ++id) {
      builder.AddState(id, nodes_[id].flags, nodes_[id].finalWeight);
      for (const FSTArc& arc : nodes_[id].arcs) builder.AddArc(id, arc);
    }
    return builder.Finish();
  }

 private:
  void Enter(StateId id) {
    if (id != kNoState) ++nodes_[id].nbrEntrances;
  }

  // REQUIRES: where the arcs of the state lead has other entrances.
  void Leave(StateId id) {
    if (--nodes_[id].nbrEntrances != 0) return;
    for (const FSTArc& arc : nodes_[id].arcs) {
      if (arc.target != kNoState) --nodes_[arc.target].nbrEntrances;
    }
    nodes_[id].arcs.clear();
  }

  // Leads an arc to where the only arc of its target leads.
  void Skip(FSTArc& arc) {
    if (arc.target == kNoState) return;
    Node& skipped = nodes_[arc.target];
    if (skipped.IsFinal() || skipped.arcs.size() != 1) return;
    const FSTArc& epsilon = skipped.arcs[0];
    if (!epsilon.IsEpsilon() || epsilon.target == kNoState || epsilon.target == arc.target) return;
    if (!LieTogether(skipped, nodes_[epsilon.target])) return;
    if (IsSaidAlone(epsilon, skipped)) return;
    const std::optional<FSTArc> joined = Join(arc, epsilon);
    if (!joined) return;
    Enter(joined->target);
    Leave(arc.target);
    arc = *joined;
  }

  // Replaces an epsilon arc of a state by the arcs of its target. Returns whether it did.
  bool PullUp(StateId id, std::size_t index) {
    Node& node = nodes_[id];
    const FSTArc epsilon = node.arcs[index];
    if (epsilon.target == kNoState || epsilon.target == id) return false;
    Node& from = nodes_[epsilon.target];
    if (from.nbrEntrances != 1 && from.arcs.size() > 1) return false;
    if (!LieTogether(node, from)) return false;
    if (from.IsFinal() && (node.IsFinal() || IsWordLabel(epsilon.output))) return false;
    if (IsSaidAlone(epsilon, from)) return false;

    std::vector<FSTArc> pulled;
    for (const FSTArc& arc : from.arcs) {
      const std::optional<FSTArc> joined = Join(epsilon, arc);
      // An arc that comes back would mean something else from here.
      if (!joined || arc.target == epsilon.target || (arc.IsEpsilon() && arc.target == id)) {
        return false;
      }
      pulled.push_back(*joined);
    }
    if (from.IsFinal()) {
      node.flags |= FSTFlagStateIsFinal;
      node.finalWeight = AddWeights(epsilon.weight, from.finalWeight);
    }
    for (const FSTArc& arc : pulled) Enter(arc.target);
    Leave(epsilon.target);
    node.arcs.erase(node.arcs.begin() + static_cast<std::ptrdiff_t>(index));
    node.arcs.insert(node.arcs.end(), pulled.begin(), pulled.end());
    return true;
  }

  std::vector<Node> nodes_;
};

}  // namespace

Ref<FSTFlat> FSTRemoveEpsilonLocal(FST& source) {
  const Ref<FSTFlat> fst = FSTCompact(source);
  EpsilonRemover remover(*fst);
  for (const StateId id : SortTopologically(*fst).finished) remover.Treat(id);
  Ref<FSTFlat> smaller = FSTCompact(*remover.Finish(fst->statePool()));
  smaller->SetKindVersion(source.kindVersion());
  return smaller;
}

}  // namespace tessal::fst
