/*
 * Runs a beam search through a network, step by step, and records the words that survive in a
 * lattice. A step moves paths from entered states into arcs, advances them through the slots of
 * the units, prunes, and lets finished words enter new states, whose epsilons are followed before
 * the lattice is written. Nodes are expanded when first reached and freed after being idle for a
 * while; the work lists hold bare pointers into them. Costs in slots are relative, and total_
 * holds what was subtracted so far. Start has to come before Process, and Close asks for the
 * result.
 */
#include "search/fst/search_space.h"

#include <algorithm>
#include <new>
#include <utility>

#include "platform/error.h"
#include "search/fst/entered_states.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNone = SearchLattice::kNone;
// A node that became idle at step 12 is kept while the count is below 12 + 5 and freed at 17. This
// saves expanding it again if a path soon returns.
constexpr std::uint32_t kStepsIdle = 5;
constexpr std::uint32_t kStepsBetweenSweeps = 10;

}  // namespace

template <std::uint32_t N>
FstSearchSpace<N>::FstSearchSpace() = default;

template <std::uint32_t N>
FstSearchSpace<N>::~FstSearchSpace() {
  FreeAll();
}

// Nodes.

template <std::uint32_t N>
typename FstSearchSpace<N>::Node* FstSearchSpace<N>::Expand(fst::StateId id) {
  // Node, arcs, slots and epsilons share one block, so the arcs are walked twice: once to count
  // and check, once to fill. Both errors about the network are thrown before the allocation, so
  // they leave no block behind.
  const fst::FSTState state = settings_.network->FetchState(id, fst::kQueryAny);
  if (!state) throw DataError("The network leads to a state that it doesn't have");
  const HMMDict& dictionary = *settings_.dictionary;
  // Arcs without input can't be passed: they wait for something to be put there.
  const auto isUsable = [](const fst::FSTArc& arc) {
    // Both walks must use this same test, else the second would write more arcs or slots than were
    // counted.
    return arc.input != fst::kLabelNoInput && arc.weight != fst::kWeightBlocked;
  };
  std::size_t nbrArcs = 0;
  std::size_t nbrSlots = 0;
  for (const fst::FSTArc& arc : state.OtherArcs()) {
    if (!isUsable(arc)) continue;
    // An entry without units must not get through: Propagate reads slot nbrUnits - 1 of an arc.
    if (arc.input >= dictionary.size() || dictionary[arc.input].units().empty()) {
      throw DataError("The network has a unit that its dictionary hasn't");
    }
    ++nbrArcs;
    nbrSlots += dictionary[arc.input].units().size();
  }
  const std::size_t nbrEpsilons = state.EpsilonArcs().size();
  // Two arcs with 3 and 4 units need 7 slots. The parts follow each other without padding, so none
  // may need a stricter alignment than those before it. Blocked epsilons are counted too and
  // merely leave room unused at the end.
  const std::size_t size = sizeof(Node) + nbrArcs * sizeof(Arc) + nbrSlots * sizeof(Slot) +
                           nbrEpsilons * sizeof(Epsilon);
  auto* const block = static_cast<std::byte*>(memory_.allocate(size, alignof(Node)));
  Node* const node = new (block) Node{};
  node->state = id;
  node->flags = state.flags();
  node->blockSize = size;
  node->cost = kIdle;
  node->lattice = kNone;
  node->arcs = reinterpret_cast<Arc*>(block + sizeof(Node));
  auto* slots = reinterpret_cast<Slot*>(node->arcs + nbrArcs);
  node->epsilons = reinterpret_cast<Epsilon*>(slots + nbrSlots);
  for (const fst::FSTArc& arc : state.OtherArcs()) {
    if (!isUsable(arc)) continue;
    // The units stay where they are when entries are added.
    const std::span<const UnitId> units = dictionary[arc.input].units();
    node->arcs[node->nbrArcs++] = {
        node,      slots,     units.data(), static_cast<std::uint32_t>(units.size()),
        false,     kIdle,     arc.weight,   arc.target,
        arc.input, arc.output};
    std::fill_n(slots, units.size(), Slot{kIdle, kNone});
    slots += units.size();
  }
  for (const fst::FSTArc& arc : state.EpsilonArcs()) {
    if (arc.weight == fst::kWeightBlocked) continue;
    node->epsilons[node->nbrEpsilons++] = {arc.target, arc.output, arc.weight};
  }
  return node;
}

template <std::uint32_t N>
typename FstSearchSpace<N>::Node* FstSearchSpace<N>::FindOrExpand(fst::StateId state) {
  const auto found = nodes_.find(state);
  if (found != nodes_.end()) return found->second;
  Node* const node = Expand(state);
  // Until the map has taken the node, nobody else knows it, so a failed insertion has to give the
  // block back.
  try {
    nodes_.emplace(state, node);
  } catch (...) {
    Free(node);
    throw;
  }
  return node;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Free(Node* node) noexcept {
  // No destructor runs here, so nothing in the block may own anything. The size must be the one
  // that was allocated.
  memory_.deallocate(node, node->blockSize, alignof(Node));
}

template <std::uint32_t N>
void FstSearchSpace<N>::FreeAll() noexcept {
  for (const auto& [state, node] : nodes_) Free(node);
  // The other lists point into the blocks just freed and have to be emptied along with the map.
  nodes_.clear();
  live_.clear();
  entered_.clear();
  idle_.clear();
  wordEnds_.clear();
  sorted_.clear();
}

template <std::uint32_t N>
void FstSearchSpace<N>::NoteIdle(Node* node) {
  // A node already listed only gets a newer time. Listed twice, it would be freed twice.
  node->idleSince = step_;
  if (node->isListed) return;
  node->isListed = true;
  idle_.push_back(node);
}

template <std::uint32_t N>
void FstSearchSpace<N>::FreeIdle() {
  std::size_t kept = 0;
  for (Node* const node : idle_) {
    // A node in use again merely leaves the list; NoteIdle puts it back later. One with a cost is
    // still in entered_ and must not be freed, even if none of its arcs is live.
    if (node->nbrLive != 0 || node->cost != kIdle) {
      node->isListed = false;
    } else if (node->idleSince + kStepsIdle > step_) {
      idle_[kept++] = node;
    } else {
      // The key is read from the node, so the map entry goes first and the block after it.
      nodes_.erase(node->state);
      Free(node);
    }
  }
  idle_.resize(kept);
}

// States that are entered.

template <std::uint32_t N>
typename FstSearchSpace<N>::Node* FstSearchSpace<N>::Enter(fst::StateId state, Cost cost) {
  // Gives null for a dead end, which is noted as idle so that FreeIdle can reclaim it.
  Node* const node = FindOrExpand(state);
  if (IsDeadEnd(*node)) {
    NoteIdle(node);
    return nullptr;
  }
  // A cost of kIdle means that the node is not yet in entered_. Testing it before the cost is set
  // keeps the list free of duplicates.
  if (node->cost == kIdle) entered_.push_back(node);
  if (cost < node->cost) {
    node->cost = cost;
    node->bestFrom = nullptr;
  }
  return node;
}

template <std::uint32_t N>
typename FstSearchSpace<N>::Node* FstSearchSpace<N>::TargetOf(const Node& node,
                                                              const Epsilon& epsilon) const {
  // The sum is taken in 64 bits, as it may not fit into a Cost. Targets that were never expanded
  // or entered give null; nothing is expanded here.
  if (std::int64_t{node.cost} + epsilon.weight > threshold_) return nullptr;
  const auto found = nodes_.find(epsilon.target);
  return found != nodes_.end() && found->second->cost != kIdle ? found->second : nullptr;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Settle() {
  SettleEpsilons(entered_, threshold_, [&](fst::StateId state, Cost cost) -> Node* {
    // A new node costs kIdle, so the first real cost gets in; later ones must be lower. Null tells
    // that nothing changed.
    return cost < FindOrExpand(state)->cost ? Enter(state, cost) : nullptr;
  });
  SortByEpsilons(entered_, sorted_,
                 [&](const Node& node, const Epsilon& epsilon) { return TargetOf(node, epsilon); });
}

// Every entered state gets a lattice state, and the ways into it their arcs.
template <std::uint32_t N>
void FstSearchSpace<N>::WriteLattice(std::uint32_t frame) {
  // This has to come first, since the arcs below need the lattice states of their targets. If it
  // fails, Process does nothing more until the next Start.
  if (!AddLatticeStates(lattice_, entered_, frame)) {
    isLimitExceeded_ = true;
    return;
  }
  for (const WordEnd& end : wordEnds_) {
    lattice_.AddArc(end.target->lattice, end.back, end.arc->input, end.arc->output, end.arc->weight,
                    total_ + end.cost);
  }
  AddEpsilonArcs(
      lattice_, entered_, total_,
      [&](const Node& node, const Epsilon& epsilon) { return TargetOf(node, epsilon); },
      [](const Node&, std::int64_t) { return true; });
}

template <std::uint32_t N>
void FstSearchSpace<N>::Reset() noexcept {
  Release();
  lattice_.Reset();
  threshold_ = kMostCost;
  normaliser_ = best_ = 0;
  total_ = 0;
  nbrSlotsVisited_ = 0;
  step_ = nbrSilentSteps_ = 0;
  isLimitExceeded_ = isClosed_ = false;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Start(FstSearchSettings settings, std::uint32_t step) {
  Reset();
  // The settings are taken over after Reset, which would otherwise drop the new network.
  settings_ = std::move(settings);
  lattice_.SetOptions({settings_.latticeBeam, settings_.maxLatticeStates});
  const fst::StateId initial = settings_.network->GetInitialStateId();
  if (initial == fst::kNoState) return;
  Node* const start = Enter(initial, 0);
  if (start == nullptr) return;
  Settle();
  PutFirst(entered_, start);
  // A backward search begins at the far edge of its step: with N = 2 and step 7 that is frame 16,
  // against 14 forwards.
  WriteLattice(N * (settings_.isBackward ? step + 1 : step));
}

// A step.

// Paths that reached a state go on in its arcs.
template <std::uint32_t N>
void FstSearchSpace<N>::EnterArcs() {
  for (Node* const node : entered_) {
    for (std::uint32_t i = 0; i < node->nbrArcs; ++i) {
      Arc& arc = node->arcs[i];
      const std::int64_t cost = std::int64_t{node->cost} + arc.weight;
      // Such a path is dropped before the cast, so that it can't overflow a Cost.
      if (cost > kMostCost) continue;
      arc.entryCost = static_cast<Cost>(cost);
      if (arc.isLive) continue;
      arc.isLive = true;
      ++node->nbrLive;
      live_.push_back(&arc);
    }
    // The cost now lives in the arcs. Setting the node to kIdle lets Enter list it again in this
    // same step.
    node->cost = kIdle;
    if (node->nbrLive == 0) NoteIdle(node);
  }
  entered_.clear();
}

// Who enters beats who is there; who comes from the unit before beats who stays.
template <std::uint32_t N>
void FstSearchSpace<N>::UpdateOneFrame(Arc& arc) {
  Slot* const slots = arc.slots;
  // Going from the last unit to the first, slots[k - 1] still holds the value of the step before.
  // The other way round, a path could run through several units in one frame.
  for (std::uint32_t k = arc.nbrUnits - 1; k > 0; --k) {
    Slot& slot = slots[k];
    const Slot& before = slots[k - 1];
    if (before.cost > threshold_ && slot.cost > threshold_) {
      slot.cost = kIdle;
      continue;
    }
    if (before.cost <= slot.cost) slot = before;
    slot.cost += scores_.Of(arc.units[k]) - normaliser_;
  }
  if (!EnterFirstSlot(arc)) return;
  slots[0].cost += scores_.Of(arc.units[0]) - normaliser_;
}

// Both frames have the same scores. A path may go on to the next unit behind each of them. An arc
// of two units that is entered forgets who was in the second one.
template <std::uint32_t N>
void FstSearchSpace<N>::UpdateTwoFrames(Arc& arc) {
  Slot* const slots = arc.slots;
  const bool forgets = arc.nbrUnits == 2 && arc.entryCost != kIdle;
  // With 10 in the slot before, 14 in this one, a half of 11, a score of 3 and a normaliser of 5,
  // the first frame gives 10 + 3 - 5 = 8. That beats 11, so the slot ends at 8 + 3 = 11 and half
  // becomes 8 for the next unit. The normaliser is subtracted once for both frames.
  Slot before = slots[0];   // the slot before this one, as it was
  Slot half{kIdle, kNone};  // and behind the first frame
  if (EnterFirstSlot(arc)) {
    const Cost score = scores_.Of(arc.units[0]);
    half = {slots[0].cost + score - normaliser_, slots[0].back};
    slots[0].cost = half.cost + score;
  }
  for (std::uint32_t k = 1; k < arc.nbrUnits; ++k) {
    Slot& slot = slots[k];
    const Slot own = slot;
    if (!forgets && (before.cost <= threshold_ || own.cost <= threshold_)) {
      const Cost score = scores_.Of(arc.units[k]);
      Slot first = before.cost <= own.cost ? before : own;
      first.cost += score - normaliser_;
      slot = half.cost <= first.cost ? half : first;
      slot.cost += score;
      half = first;
    } else if (half.cost != kIdle) {
      slot = {half.cost + scores_.Of(arc.units[k]), half.back};
      half.cost = kIdle;
    } else {
      slot.cost = kIdle;
    }
    before = own;
  }
}

// Whether anybody is there now.
template <std::uint32_t N>
bool FstSearchSpace<N>::EnterFirstSlot(Arc& arc) noexcept {
  Slot& first = arc.slots[0];
  if (arc.entryCost != kIdle) {
    // The node still has its lattice state from the last WriteLattice, which is where this path
    // entered the arc.
    if (arc.entryCost <= first.cost) first = {arc.entryCost, arc.node->lattice};
  } else if (first.cost > threshold_) {
    first.cost = kIdle;
  }
  return first.cost != kIdle;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Propagate() {
  best_ = kIdle;
  bins_.Clear();
  wordEnds_.clear();
  std::size_t kept = 0;
  for (Arc* const arc : live_) {
    if constexpr (N == 1) {
      UpdateOneFrame(*arc);
    } else {
      UpdateTwoFrames(*arc);
    }
    // An entry counts for one step. Left standing, it would enter the arc again in the next one.
    arc->entryCost = kIdle;
    const Slot* const slots = arc->slots;
    bool isLive = false;
    for (std::uint32_t k = 0; k < arc->nbrUnits; ++k) {
      if (slots[k].cost == kIdle) continue;
      isLive = true;
      best_ = std::min(best_, slots[k].cost);
      bins_.Add(slots[k].cost);
    }
    const Slot& last = slots[arc->nbrUnits - 1];
    // best_ can still fall while the arcs are walked, so this lets through too many but none too
    // few. EndWords checks again with the final threshold.
    if (last.cost != kIdle && last.cost <= settings_.beam + best_) {
      wordEnds_.push_back({arc, last.cost, last.back, nullptr});
    }
    if (isLive) {
      live_[kept++] = arc;
      continue;
    }
    arc->isLive = false;
    if (--arc->node->nbrLive == 0) NoteIdle(arc->node);
  }
  live_.resize(kept);
}

template <std::uint32_t N>
void FstSearchSpace<N>::ComputeThreshold() noexcept {
  nbrSlotsVisited_ += bins_.count();
  // Slots were lowered by the old normaliser, so it is added before the new one replaces it. With
  // a best cost of 40 and then a score of 25, the slot holds 40 + 25 - 40 = 25 and total_ 40,
  // together 65.
  total_ += normaliser_;
  normaliser_ = best_ == kIdle ? 0 : best_;
  threshold_ = std::min(normaliser_ + settings_.beam, kMostCost);
  if (bins_.count() <= settings_.maxActive) return;
  // The best path always lives.
  threshold_ = std::max(std::min(threshold_, bins_.FindCost(settings_.maxActive)), normaliser_);
}

template <std::uint32_t N>
void FstSearchSpace<N>::EndWords() {
  Cost bestSilent = kIdle;
  std::size_t kept = 0;
  for (const WordEnd& end : wordEnds_) {
    if (end.cost > threshold_) continue;
    // Several words may enter the same state. Each keeps its record and so its own arc in the
    // lattice, while the node takes the lowest cost.
    Node* const target = Enter(end.arc->target, end.cost);
    if (target == nullptr) continue;
    const bool isSilence = end.arc->output == 0 || (settings_.countsBoundaryUnit &&
                                                    end.arc->input == settings_.boundaryEntry);
    if (isSilence && (target->flags & fst::FSTFlagStateIsFinal) != 0) {
      bestSilent = std::min(bestSilent, end.cost);
    }
    wordEnds_[kept++] = {end.arc, end.cost, end.back, target};
  }
  wordEnds_.resize(kept);
  // A search without any path left has nothing more to wait for, either.
  nbrSilentSteps_ = bestSilent == best_ ? nbrSilentSteps_ + 1 : 0;
}

template <std::uint32_t N>
void FstSearchSpace<N>::SweepLattice() {
  // The lattice states to keep are those from which paths inside arcs came and those just entered,
  // which no slot refers to until the next step.
  lattice_.BeginSweep();
  for (const Arc* const arc : live_) {
    for (std::uint32_t k = 0; k < arc->nbrUnits; ++k) {
      if (arc->slots[k].cost != kIdle) lattice_.Keep(arc->slots[k].back);
    }
  }
  for (const Node* const node : entered_) lattice_.Keep(node->lattice);
  lattice_.Sweep();
}

template <std::uint32_t N>
void FstSearchSpace<N>::Process(std::uint32_t step, ScoreSource& scores) {
  if (isLimitExceeded_) return;
  // A further step makes an earlier result of Close outdated.
  isClosed_ = false;
  scores_.Fetch(scores);
  EnterArcs();
  Propagate();
  ComputeThreshold();
  EndWords();
  Settle();
  WriteLattice(N * step + (settings_.isBackward ? 0 : 1));
  ++step_;
  if (isLimitExceeded_) return;
  FreeIdle();
  if (step_ % kStepsBetweenSweeps == 0) SweepLattice();
}

template <std::uint32_t N>
bool FstSearchSpace<N>::Close() {
  if (isLimitExceeded_ || step_ == 0) return false;
  // Asked again without a step in between, this repeats the answer and doesn't close the lattice
  // twice.
  if (isClosed_) return !lattice_.ends().empty();
  isClosed_ = true;
  return CloseLattice(lattice_, entered_);
}

template <std::uint32_t N>
void FstSearchSpace<N>::Release() noexcept {
  // The lattice is left alone, so it can still be read after the nodes and the network are gone.
  FreeAll();
  settings_.network = SearchFst();
}

// The members are defined in this file, so another N needs its own line here. Propagate would
// treat any N but 1 as two frames.
template class FstSearchSpace<1>;
template class FstSearchSpace<2>;

}  // namespace tessal
