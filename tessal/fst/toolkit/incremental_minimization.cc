/*
 * Keeps a set of label sequences as an acyclic FST in which equal states are merged. A change
 * first follows its sequence from the initial state, then takes the memory it needs, and last
 * works from the end of the path to the beginning. There each changed state is settled: looked up
 * in the register, and freed if an equal one is found. The register holds only ids and hashes what
 * the nodes say, so a state must be out of it while its arcs or final flag change.
 */
#include "tessal/fst/toolkit/incremental_minimization.h"

#include <algorithm>
#include <new>
#include <utility>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/flat.h"
#include "tessal/fst/toolkit/compact.h"

namespace tessal::fst {

FSTIncrementalMinimization::FSTIncrementalMinimization(Ref<FSTStatePool> pool)
    : FST(FSTKIND_INCREMENTALMINIMIZATION, std::move(pool)),
      register_(0, HashNode{&nodes_}, SameNode{&nodes_}) {
  // Node 0 is the initial state. It is there even for an empty set, and is never registered.
  NewNode(ArcList(*statePool()), false);
}

// What an FST answers.

FSTState FSTIncrementalMinimization::FetchState(StateId id, FSTQuery query) {
  if (!Has(id)) return {};
  const std::uint32_t finalFlag = nodes_[id].isFinal ? FSTFlagStateIsFinal : 0;
  FSTState state = nodes_[id].arcs.Lend(id, FSTFlagStateIsTagged | finalFlag);
  return CheckQuery(state.flags(), query) ? state : FSTState();
}

std::uint32_t FSTIncrementalMinimization::GetStateFlags(StateId id) {
  const FSTState state = FetchState(id, kQueryAny);
  return state ? state.flags() : 0;
}

Weight FSTIncrementalMinimization::GetFinalStateWeight(StateId id) {
  return Has(id) && nodes_[id].isFinal ? 0 : kWeightBlocked;
}

FSTMemoryInfo FSTIncrementalMinimization::GetMemoryInfo() {
  std::uint64_t bytes = sizeof *this + nodes_.capacity() * sizeof(Node) +
                        (unused_.capacity() + register_.bucket_count()) * sizeof(StateId);
  for (const Node& node : nodes_) {
    if (node.isInUse) bytes += node.arcs.MemoryInUse();
  }
  return {bytes, 0};
}

// States.

StateId FSTIncrementalMinimization::NewNode(ArcList arcs, bool isFinal) {
  // Ids out of use are taken first. The entrances that the arcs give to their targets are left to
  // the caller to count.
  if (unused_.empty()) {
    nodes_.push_back({std::move(arcs), 0, isFinal, true});
    return static_cast<StateId>(nodes_.size() - 1);
  }
  const StateId id = unused_.back();
  unused_.pop_back();
  nodes_[id] = {std::move(arcs), 0, isFinal, true};
  return id;
}

ArcList FSTIncrementalMinimization::TakeNewArcs() noexcept {
  // PreparePath puts the lists in the order of the path, with the empty ones for new states last.
  // The change begins at the end, so the back is needed next.
  ArcList arcs = std::move(newArcs_.back());
  newArcs_.pop_back();
  return arcs;
}

StateId FSTIncrementalMinimization::Copy(StateId id) {
  for (const FSTArc& arc : nodes_[id].arcs.Arcs()) ++nodes_[arc.target].nbrEntrances;
  return NewNode(TakeNewArcs(), nodes_[id].isFinal);
}

void FSTIncrementalMinimization::Free(StateId id) {
  // No target is left without an entrance: a freed state has either no arcs, or an equal one whose
  // arcs lead to the same targets.
  for (const FSTArc& arc : nodes_[id].arcs.Arcs()) --nodes_[arc.target].nbrEntrances;
  nodes_[id].arcs = ArcList();
  nodes_[id].isInUse = false;
  unused_.push_back(id);
}

// Returns the state that is equal to `id`, which may be itself. Without memory to be found by, a
// state has no equal.
StateId FSTIncrementalMinimization::Register(StateId id) noexcept {
  try {
    return *register_.insert(id).first;
  } catch (const std::bad_alloc&) {
    return id;
  }
}

// Returns the state that stands for `id` from now on: itself, an equal one, or none if nothing can
// be accepted from here.
StateId FSTIncrementalMinimization::Settle(StateId id) {
  // A dead end is dropped, and Redirect then removes the arc to it. This may make the state before
  // it a dead end in turn.
  const bool isDeadEnd = !nodes_[id].isFinal && nodes_[id].arcs.Arcs().empty();
  const StateId settled = isDeadEnd ? kNoState : Register(id);
  if (settled != id) Free(id);
  return settled;
}

void FSTIncrementalMinimization::AddArc(StateId id, const FSTLabels& labels, StateId target) {
  nodes_[id].arcs.Add({target, labels.input, labels.output, labels.weight});
  ++nodes_[target].nbrEntrances;
}

void FSTIncrementalMinimization::Redirect(const Step& step, StateId target) {
  ArcList& arcs = nodes_[step.state].arcs;
  // For a copied state this takes back the entrance that Copy has just counted for the old target.
  --nodes_[arcs.Arcs()[step.arc].target].nbrEntrances;
  if (target == kNoState) {
    arcs.Remove(step.arc);
  } else {
    arcs.SetTarget(step.arc, target);
    ++nodes_[target].nbrEntrances;
  }
}

// Paths.

// Fills path_ and returns how many labels of the sequence it covers.
std::size_t FSTIncrementalMinimization::Follow(std::span<const FSTLabels> sequence) {
  // The path has one step more than labels are covered. For "abb" among "ab" and "cb" it is the
  // states 0, 1, 2, and the result is 2.
  path_.assign(1, {kInitial, ArcList::kNone});
  for (const FSTLabels& labels : sequence) {
    Step& last = path_.back();
    last.arc = nodes_[last.state].arcs.Find(labels);
    if (last.arc == ArcList::kNone) break;
    path_.push_back({nodes_[last.state].arcs.Arcs()[last.arc].target, ArcList::kNone});
  }
  return path_.size() - 1;
}

// To be called before the first change to the path, with the number of labels that go on from it.
void FSTIncrementalMinimization::PreparePath(std::size_t nbrNewLabels) {
  // States behind a shared one are copied even if they have a single entrance, since other
  // sequences reach them through it. The initial state has no entrance, so nbrOwnSteps_ is at
  // least 1.
  const auto shared = std::ranges::find_if(
      path_, [this](const Step& step) { return nodes_[step.state].nbrEntrances > 1; });
  nbrOwnSteps_ = static_cast<std::size_t>(shared - path_.begin());

  newArcs_.clear();
  for (std::size_t i = 0; i < path_.size(); ++i) {
    ArcList& arcs = nodes_[path_[i].state].arcs;
    ArcList& changed = i < nbrOwnSteps_ ? arcs : newArcs_.emplace_back(arcs);
    changed.PrepareChanges(nbrNewLabels != 0 && i + 1 == path_.size() ? 1 : 0);
  }
  for (std::size_t i = 0; i < nbrNewLabels; ++i) newArcs_.emplace_back(*statePool());
  const std::size_t nbrNodes = nodes_.size() + newArcs_.size();
  if (nbrNodes > nodes_.capacity()) nodes_.reserve(std::max(nbrNodes, 2 * nodes_.capacity()));
  // There can't be more unused ids than nodes, so Free needs no memory while a path is changed.
  unused_.reserve(nodes_.capacity());
  // Only when it is full: a request for less than it has would make it smaller.
  const std::size_t nbrRegistered = register_.size() + newArcs_.size();
  if (nbrRegistered > register_.max_load()) register_.reserve(2 * nbrRegistered);

  // The last state that isn't copied will surely change. Were it still found, a new state could
  // take it for its equal, and lead back to it. Those before it can't be found without it.
  const StateId changes = path_[nbrOwnSteps_ - 1].state;
  if (changes != kInitial) register_.erase(changes);
}

// Changes the last state of the path, and those before it as far as need be.
template <class Change>
void FSTIncrementalMinimization::ChangePath(const Change& change) {
  std::size_t i = path_.size() - 1;
  StateId changed = i < nbrOwnSteps_ ? path_[i].state : Copy(path_[i].state);
  change(changed);
  while (i != 0) {
    const StateId settled = Settle(changed);
    // The state has kept its id, so the arc that leads to it is right, and the states before it
    // keep their hashes and their places in the register.
    if (settled == path_[i].state) return;
    --i;
    changed = path_[i].state;
    // The last own state left the register in PreparePath. Those before it leave it here, just
    // before an arc of theirs changes, for afterwards their hash would no longer find them.
    if (i >= nbrOwnSteps_) {
      changed = Copy(changed);
    } else if (i + 1 < nbrOwnSteps_ && changed != kInitial) {
      register_.erase(changed);
    }
    // A copy has its arcs in the original's order, so the place found by Follow holds for both.
    Redirect({changed, path_[i].arc}, settled);
  }
}

// The state from which just this sequence is accepted.
StateId FSTIncrementalMinimization::AddRest(std::span<const FSTLabels> rest) {
  // The end is built first, since a state can be compared with others only once its targets are
  // settled. For "bc" that is the final state, then the one before c, then the one before b.
  StateId first = Settle(NewNode(TakeNewArcs(), true));
  for (std::size_t i = rest.size(); i-- > 0;) {
    const StateId before = NewNode(TakeNewArcs(), false);
    AddArc(before, rest[i], first);
    first = Settle(before);
  }
  return first;
}

bool FSTIncrementalMinimization::AddSequence(std::span<const FSTLabels> sequence) {
  const std::size_t known = Follow(sequence);
  const bool isKnown = known == sequence.size();
  if (isKnown && nodes_[path_.back().state].isFinal) return false;
  PreparePath(sequence.size() - known);
  if (isKnown) {
    ChangePath([this](StateId id) { nodes_[id].isFinal = true; });
  } else {
    // This must come before ChangePath: the empty lists for the new states stand at the back of
    // newArcs_, behind the copies for the path.
    const StateId target = AddRest(sequence.subspan(known + 1));
    ChangePath([&](StateId id) { AddArc(id, sequence[known], target); });
  }
  return true;
}

bool FSTIncrementalMinimization::RemoveSequence(std::span<const FSTLabels> sequence) {
  const std::size_t known = Follow(sequence);
  if (known != sequence.size() || !nodes_[path_.back().state].isFinal) return false;
  PreparePath(0);
  ChangePath([this](StateId id) { nodes_[id].isFinal = false; });
  return true;
}

std::vector<std::vector<FSTLabels>> FSTIncrementalMinimization::FindSequences(
    std::span<const FSTLabels> alternatives, std::span<const std::uint32_t> ends, Match match) {
  struct Frame {
    StateId state;
    std::uint32_t next;  // the alternative to try, or behind the last position the arc to follow
  };
  std::vector<std::vector<FSTLabels>> found;
  std::vector<FSTLabels> sequence;
  const auto firstOf = [&](std::size_t position) {
    // With ends {2, 4}, position 1 begins at alternative 2. Behind the last position the count is
    // of arcs, and begins at 0.
    return position == 0 || position >= ends.size() ? 0 : ends[position - 1];
  };
  std::vector<Frame> path = {{kInitial, 0}};
  while (!path.empty()) {
    const std::size_t position = path.size() - 1;
    Frame& frame = path.back();
    Node& node = nodes_[frame.state];
    // The sequence is reported on the first visit only, not again on the return from each arc that
    // follows.
    if (position >= ends.size() && frame.next == 0 && node.isFinal) found.push_back(sequence);
    std::uint32_t arc = ArcList::kNone;
    if (position < ends.size()) {
      while (arc == ArcList::kNone && frame.next < ends[position]) {
        arc = node.arcs.Find(alternatives[frame.next++]);
      }
    } else if (match == Match::Beginning && frame.next < node.arcs.Arcs().size()) {
      arc = frame.next++;
    }
    if (arc == ArcList::kNone) {
      path.pop_back();
      if (!sequence.empty()) sequence.pop_back();
    } else {
      sequence.push_back(LabelsOf(node.arcs.Arcs()[arc]));
      path.push_back({node.arcs.Arcs()[arc].target, firstOf(position + 1)});
    }
  }
  return found;
}

FSTIncrementalMinimization::Removed FSTIncrementalMinimization::RemoveSequences(
    std::span<const FSTLabels> alternatives, std::span<const std::uint32_t> ends, Match match) {
  // All are found before the first is removed, because a removal changes the nodes and ids that
  // the search walks over.
  const std::vector<std::vector<FSTLabels>> found = FindSequences(alternatives, ends, match);
  std::size_t nbrLabels = 0;
  for (const std::vector<FSTLabels>& sequence : found) nbrLabels += sequence.size();
  Removed removed;
  removed.labels.reserve(nbrLabels);
  for (const std::vector<FSTLabels>& sequence : found) {
    // One that is found twice, because an alternative is given twice, is gone by now.
    if (!RemoveSequence(sequence)) continue;
    ++removed.nbrSequences;
    for (const FSTLabels& labels : sequence) removed.labels.push_back(labels.input);
  }
  return removed;
}

void FSTIncrementalMinimization::GarbageCollection() {
  if (unused_.empty()) return;
  std::vector<StateId> newIds(nodes_.size(), kNoState);
  StateId nbrNodes = 0;
  for (StateId id = 0; id < nodes_.size(); ++id) {
    // A state never gets a greater id than it had. If 2 is out of use among 0 to 3, then 3 becomes
    // 2.
    if (nodes_[id].isInUse) newIds[id] = nbrNodes++;
  }
  const auto isRenumbered = [&newIds](const FSTArc& arc) {
    return newIds[arc.target] != arc.target;
  };
  // Room for the changed arcs is taken first, so that running out of memory here leaves all as it
  // was.
  for (Node& node : nodes_) {
    if (node.isInUse && std::ranges::any_of(node.arcs.Arcs(), isRenumbered)) {
      node.arcs.PrepareChanges(0);
    }
  }

  // Hashes depend on the targets' ids, so they don't hold after the renumbering.
  register_.clear();
  for (StateId id = 0; id < nodes_.size(); ++id) {
    if (!nodes_[id].isInUse) continue;
    ArcList& arcs = nodes_[id].arcs;
    for (std::uint32_t place = 0; place < arcs.Arcs().size(); ++place) {
      const StateId target = arcs.Arcs()[place].target;
      if (newIds[target] != target) arcs.SetTarget(place, newIds[target]);
    }
    // The place is free: whatever stood there is out of use or has moved on already.
    if (newIds[id] != id) nodes_[newIds[id]] = std::move(nodes_[id]);
  }
  nodes_.erase(nodes_.begin() + nbrNodes, nodes_.end());
  nodes_.shrink_to_fit();
  unused_ = {};
  for (StateId id = kInitial + 1; id < nodes_.size(); ++id) Register(id);
}

// The stored form: that of an FSTFlat, under this kind, with the states numbered without gaps.

std::vector<std::byte> FSTIncrementalMinimization::FillBuffer() {
  // Compacting closes the gaps of unused ids, which FromStored wouldn't accept.
  return FSTCompact(*this)->FillBufferAs(HeaderOf(*this, FSTFlat::kHeaderMode));
}

Ref<FSTIncrementalMinimization> FSTIncrementalMinimization::FromStored(const StoredFST& stored,
                                                                       Ref<FSTStatePool> pool) {
  const Ref<FSTFlat> flat = FSTFlat::FromStored(stored, pool);
  CheckFSTBuffer(flat->GetMaxStateId() == flat->NbrStates() - 1);
  const FSTTopoSort order = SortTopologically(*flat);
  CheckFSTBuffer(!order.isCyclic);

  auto read = NewRef<FSTIncrementalMinimization>(std::move(pool));
  // Each state is made after those to which it leads. So the buffer needn't be minimal.
  std::vector<StateId> ids(flat->NbrStates(), kNoState);
  for (const StateId storedId : order.finished) {
    const FSTState state = flat->FetchState(storedId, kQueryAny);
    constexpr std::uint32_t kFlags =
        FSTFlagStateIsFinal | FSTFlagStateIsTagged | FSTFlagStateHasEpsilonArcs;
    CheckFSTBuffer((state.flags() & ~kFlags) == 0 &&
                   (!state.IsFinal() || state.finalWeight() == 0));
    const bool isInitial = storedId == flat->GetInitialStateId();
    const StateId id = isInitial ? kInitial : read->NewNode(ArcList(*read->statePool()), false);
    read->nodes_[id].isFinal = state.IsFinal();
    for (const FSTArc& arc : state.Arcs()) {
      // A target that is a dead end or the initial state has no id here and is refused. So are two
      // arcs with the same labels, of which Follow could take only one.
      CheckFSTBuffer(arc.target < ids.size() && ids[arc.target] != kNoState &&
                     read->nodes_[id].arcs.Find(LabelsOf(arc)) == ArcList::kNone);
      read->AddArc(id, LabelsOf(arc), ids[arc.target]);
    }
    if (!isInitial) ids[storedId] = read->Settle(id);
  }
  read->properties().Inherit(stored.header().properties, kStoredProperties & ~kPropertyStored);
  return read;
}

}  // namespace tessal::fst
