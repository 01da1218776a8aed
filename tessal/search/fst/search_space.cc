/*
 * Moves paths through the network step by step and writes down in the lattice how they got from
 * arc to arc. In a step, Propagate moves costs along the live arcs, ComputeThreshold sets the new
 * limit, EndWords sorts the ends that are good enough, Settle follows epsilon arcs, and GoOn
 * enters the next arcs and writes the lattice. They share one scale of costs, kept by
 * `normaliser_` and `total_`, and `step_`, which tells whether a node was entered just now. Start
 * must come before Process, and after Close no step is taken.
 */
#include "tessal/search/fst/search_space.h"

#include <algorithm>
#include <new>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/platform/select.h"
#include "tessal/platform/vector_clones.h"
#include "tessal/search/fst/cost_list.h"
#include "tessal/search/fst/entered_states.h"
#include "tessal/search/fst/give_back.h"

namespace tessal {
namespace {

constexpr std::size_t kFewNodeBytes = 1 << 20;
// Shifting 32 bits by 28 leaves the four highest, which just fit `Arc::flags`. GoOn shifts them
// back.
constexpr int kFlagShift = 28;  // to those flags that a lattice needs

}  // namespace

template <std::uint32_t N>
FstSearchSpace<N>::FstSearchSpace() = default;

template <std::uint32_t N>
FstSearchSpace<N>::~FstSearchSpace() {
  Release();
}

// Nodes.

template <std::uint32_t N>
typename FstSearchSpace<N>::Node* FstSearchSpace<N>::Expand(fst::StateId id) {
  // A node is one block: the Node, its arcs, then the epsilon arcs. All arcs get the size of the
  // largest, so that `arc(i)` is a multiplication: with arcs of three and five units, both have
  // room for five.
  const fst::FSTState state = settings_.network->FetchState(id, fst::kQueryAny);
  if (!state) throw DataError("The network leads to a state that it doesn't have");
  const HMMDict& dictionary = *settings_.dictionary;
  // Arcs without input can't be passed: they wait for something to be put there.
  const auto isUsable = [](const fst::FSTArc& arc) {
    return arc.input != fst::kLabelNoInput && arc.weight != fst::kWeightBlocked;
  };
  // The first pass measures and checks, and throws before anything is allocated. Both passes must
  // leave out the same arcs, because the second fills the room that is counted here.
  std::size_t nbrArcs = 0;
  std::size_t arcSize = 0;
  for (const fst::FSTArc& arc : state.OtherArcs()) {
    if (!isUsable(arc)) continue;
    if (arc.input >= dictionary.size() || dictionary[arc.input].units().empty()) {
      throw DataError("The network has a unit that its dictionary hasn't");
    }
    const auto nbrUnits = static_cast<std::uint32_t>(dictionary[arc.input].units().size());
    arcSize = std::max(arcSize, Arc::SizeOf(nbrUnits));
    ++nbrArcs;
    mostSlots_ = std::max<std::size_t>(mostSlots_, FourSlots::NbrFor(nbrUnits) * kNbrLanes);
  }
  const std::size_t epsilonsAt = RoundUp(sizeof(Node)) + nbrArcs * arcSize;
  const std::size_t size = epsilonsAt + state.EpsilonArcs().size() * sizeof(Epsilon);
  auto* const block = static_cast<std::byte*>(memory_.allocate(size, kAlignment));
  Node* const node = new (block) Node{};
  node->state = id;
  node->flags = state.flags();
  node->blockSize = size;
  nodeBytes_ += size;
  // Zero would look like an entered node, since Start enters states while `step_` is still 0.
  node->step = SearchLattice::kNone;
  node->cost = kIdle;
  node->lattice = SearchLattice::kNone;
  node->order = SearchLattice::kNone;
  node->epsilons = reinterpret_cast<Epsilon*>(block + epsilonsAt);
  node->arcSize = static_cast<std::uint32_t>(arcSize);
  for (const fst::FSTArc& arc : state.OtherArcs()) {
    if (!isUsable(arc)) continue;
    const std::span<const UnitId> units = dictionary[arc.input].units();
    Arc& added = node->arc(node->nbrArcs++);
    added = {.target = nullptr,
             .targetState = arc.target,
             .output = arc.output,
             .weight = LimitWeight(arc.weight),
             .input = static_cast<std::uint16_t>(arc.input),
             .nbrUnits = static_cast<std::uint8_t>(units.size()),
             .isLive = false,
             .leadsOn = false,
             .flags = static_cast<std::uint8_t>(node->flags >> kFlagShift)};
    std::uninitialized_fill_n(added.slots(), FourSlots::NbrFor(added.nbrUnits), FourSlots());
    // Slot 0 is where paths come in and has no unit, so the units start at slot 1.
    for (std::uint32_t k = 0; k < units.size(); ++k) added.unit(k + 1) = units[k];
  }
  for (const fst::FSTArc& arc : state.EpsilonArcs()) {
    if (arc.weight == fst::kWeightBlocked) continue;
    node->epsilons[node->nbrEpsilons++] = {arc.target, arc.output, LimitWeight(arc.weight)};
  }
  node->isSimple =
      node->nbrArcs == 1 && node->nbrEpsilons == 0 && (node->flags & fst::FSTFlagStateIsFinal) == 0;
  return node;
}

template <std::uint32_t N>
typename FstSearchSpace<N>::Node* FstSearchSpace<N>::FindOrExpand(fst::StateId state) {
  const auto found = nodes_.find(state);
  if (found != nodes_.end()) return found->second;
  Node* const node = Expand(state);
  // Until it is in the map, nobody else knows the node: if the map can't grow, it must be freed
  // here.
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
  nodeBytes_ -= node->blockSize;
  memory_.deallocate(node, node->blockSize, kAlignment);
}

template <std::uint32_t N>
void FstSearchSpace<N>::FreeIdle() {
  // A node stays if it was entered in this step or has a live arc, because `entered_` and `live_`
  // point into it. Simple states that were entered straight from another arc are kept by their
  // live arc alone. All targets are forgotten, as any may be freed; EndWords looks them up again.
  erase_if(nodes_, [&](const auto& entry) {
    Node* const node = entry.second;
    bool isIdle = node->step != step_;
    for (std::uint32_t i = 0; i < node->nbrArcs; ++i) {
      node->arc(i).target = nullptr;
      isIdle &= !node->arc(i).isLive;
    }
    if (isIdle) Free(node);
    return isIdle;
  });
  // With 3 MiB left, the next call comes above 6 MiB; with 100 KiB left, above 1 MiB.
  mostNodeBytes_ = std::max(kFewNodeBytes, 2 * nodeBytes_);
}

// States that are entered.

template <std::uint32_t N>
void FstSearchSpace<N>::Enter(Node& node, Cost cost) {
  // A state is listed once per step, with its lowest cost: entered at 300, then 250, then 280, it
  // costs 250. Add writes even when the node isn't new, so there must be room.
  entered_.MakeRoom(1);
  const bool isNew = node.step != step_;
  const bool isBetter = isNew | (cost < node.cost);
  node.step = step_;
  node.cost = Select(isBetter, cost, node.cost);
  entered_.Add(&node, isNew);
  if (node.nbrEpsilons == 0) return;  // nobody asks how one got there
  if (isNew) branched_.push_back(&node);
  if (isBetter) node.bestFrom = nullptr;
}

template <std::uint32_t N>
typename FstSearchSpace<N>::Node* FstSearchSpace<N>::TargetOf(const Node& node,
                                                              const Epsilon& epsilon) const {
  // Only looks up, unlike FindOrExpand: a target that wasn't entered in this step gives null. The
  // sum has 64 bits, so that it can't overflow.
  if (std::int64_t{node.cost} + epsilon.weight > threshold_) return nullptr;
  const auto found = nodes_.find(epsilon.target);
  return found != nodes_.end() && found->second->step == step_ ? found->second : nullptr;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Settle() {
  // An equal cost isn't better, so a loop of weight zero ends when it comes back to where it
  // began.
  SettleEpsilons(
      branched_, threshold_, [&](fst::StateId state, Cost cost, const Node* from) -> Node* {
        Node* const target = FindOrExpand(state);
        if (IsDeadEnd(*target)) return nullptr;
        if (target->step == step_ && (cost >= target->cost || ComesThrough(from, target))) {
          return nullptr;
        }
        Enter(*target, cost);
        return target;
      });
  // Sorting waits until the costs are settled, since TargetOf compares them with the threshold.
  SortByEpsilons(branched_, sorted_, [&](const Node& node, const Epsilon& epsilon) {
    Node* const target = TargetOf(node, epsilon);
    return target != nullptr && target->nbrEpsilons != 0 ? target : nullptr;
  });
}

template <std::uint32_t N>
bool FstSearchSpace<N>::IsTaken(Arc& arc, Cost cost) const noexcept {
  // In the next step the better of slots 0 and 1 goes on in slot 1. With 120 there, 121 comes too
  // late, while 120 still enters. A path above the threshold stops nobody, and an empty slot is
  // above it, too.
  const Cost first = arc.cost(1);
  // With two frames, who enters an arc of two units matters even to those who are there.
  return (cost > first) & (first <= threshold_) & (N == 1 || arc.nbrUnits != 2);
}

// A lattice state that no path starts from would be forgotten at once. So it is taken back unless a
// path that comes from here is the best one in an arc, or may go on without a unit, or end.
template <std::uint32_t N>
void FstSearchSpace<N>::EnterArcs(Node& node) {
  // The arcs need the id, so the state is added first. Nothing else is added before it may be
  // taken back.
  node.lattice = lattice_.AddState(node.flags);
  bool isWanted = node.nbrEpsilons != 0 || (node.flags & fst::FSTFlagStateIsFinal) != 0;
  live_.MakeRoom(node.nbrArcs);
  for (std::uint32_t i = 0; i < node.nbrArcs; ++i) {
    Arc& arc = node.arc(i);
    const Cost cost = node.cost + arc.weight;
    const bool isTaken = IsTaken(arc, cost);
    EnterArc(arc, !isTaken, cost, node.lattice);
    isWanted |= !isTaken;
  }
  if (isWanted) return;
  lattice_.TakeBackState();
  node.lattice = SearchLattice::kNone;
}

template <std::uint32_t N>
inline void FstSearchSpace<N>::EnterArc(Arc& arc, bool isEntered, Cost cost,
                                        std::uint32_t from) noexcept {
  arc.cost(0) = isEntered ? cost : kIdle;
  arc.back(0) = isEntered ? from : SearchLattice::kStart;
  // `isLive` keeps an arc that somebody is still in from getting into `live_` twice, so it may
  // change only after Add has used it.
  live_.Add(&arc, isEntered & !arc.isLive);
  arc.isLive |= isEntered;
}

// Puts down in the lattice how paths got to the end of the arc, if they go on from there.
template <std::uint32_t N>
void FstSearchSpace<N>::WriteEnd(Arc& arc, std::uint32_t to) {
  // The target has no lattice state when no path goes on from it. Adding `total_` turns the
  // relative cost into one that can be compared between steps.
  if (to == SearchLattice::kNone) return;
  lattice_.AddArc(to, arc.back(arc.nbrUnits), arc.input, arc.output, arc.weight,
                  total_ + arc.endCost());
}

template <std::uint32_t N>
void FstSearchSpace<N>::GoOn(std::uint32_t frame) {
  // A lattice state must exist before an arc can lead to it. So entered states come first, then
  // those of simple ends; other ends and epsilon arcs wait until all are made.
  lattice_.BeginStep(frame);
  for (Node* const node : branched_) EnterArcs(*node);
  for (Node* const node : entered_) {
    if (node->nbrEpsilons == 0) EnterArcs(*node);
  }
  live_.MakeRoom(simpleEnds_.size());
  for (Arc* const end : simpleEnds_) {
    Arc& arc = end->target->arc(0);
    const Cost endCost = end->endCost();
    const Cost cost = endCost + arc.weight;
    // Somebody else got there in this step. Both share a lattice state, so only the cost may
    // change, and `back(0)` stays.
    if (arc.IsEntered()) {
      arc.cost(0) = std::min(arc.cost(0), cost);
      WriteEnd(*end, arc.back(0));
    } else {
      EnterArc(arc, true, cost,
               lattice_.AddStateBehind(end->back(end->nbrUnits), arc.flags << kFlagShift,
                                       end->input, end->output, end->weight, total_ + endCost));
    }
  }
  if (lattice_.IsFull()) {
    isLimitExceeded_ = true;
    return;
  }
  for (Arc* const end : wordEnds_) WriteEnd(*end, end->target->lattice);
  for (Arc* const end : lateEnds_) WriteEnd(*end, LatticeBefore(end->target->arc(0)));
  AddEpsilonArcs(
      lattice_, branched_, total_,
      [&](const Node& node, const Epsilon& epsilon) -> const Node* {
        Node* const target = TargetOf(node, epsilon);
        if (target == nullptr) return nullptr;
        // EnterArcs may have taken back the state of this node before a simple end made another.
        // Only slot 0 of the arc knows that one.
        if (target->isSimple) target->lattice = LatticeBefore(target->arc(0));
        return target->lattice != SearchLattice::kNone ? target : nullptr;
      },
      [](const Node&, std::int64_t) { return true; });
}

template <std::uint32_t N>
void FstSearchSpace<N>::Reset() noexcept {
  Release();
  // Before the first step there is no best path to compare with: all costs but `kIdle` pass.
  threshold_ = kIdle - 1;
  normaliser_ = best_ = 0;
  total_ = 0;
  nbrSlotsVisited_ = 0;
  step_ = nbrSilentSteps_ = 0;
  isLimitExceeded_ = isClosed_ = false;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Start(FstSearchSettings settings, std::uint32_t step) {
  Reset();
  settings_ = std::move(settings);
  lattice_.SetOptions({settings_.latticeBeam, settings_.maxLatticeBytes, settings_.keepsTimes});
  const fst::StateId initial = settings_.network->GetInitialStateId();
  if (initial == fst::kNoState) return;
  Node* const start = FindOrExpand(initial);
  if (IsDeadEnd(*start)) return;
  Enter(*start, 0);
  Settle();
  if (start->nbrEpsilons != 0) PutFirst(branched_, start);
  GoOn(N * (settings_.isBackward ? step + 1 : step));
}

// A step.

template <std::uint32_t N>
TESSAL_VECTOR_CLONES void FstSearchSpace<N>::Propagate() {
  // The slots still have the scale of the last step, as have `threshold_` and `normaliser_`, so
  // ComputeThreshold may replace these only afterwards.
  SlotMover<N> mover(scores_, threshold_, normaliser_);
  const std::size_t nbrLive = live_.size();
  costs_.Clear();
  costs_.MakeRoom(nbrLive * mostSlots_);
  Cost* costs = costs_.data();
  const Cost beam = settings_.beam;
  std::size_t nbrArcs = 0;
  std::size_t nbrEnds = 0;
  Cost mostOfEnds = kIdle - 1;
  wordEnds_.Clear();
  wordEnds_.MakeRoom(nbrLive);
  Arc** const live = live_.data();
  Arc** const ends = wordEnds_.data();
  for (std::size_t i = 0; i < nbrLive; ++i) {
    Arc* const arc = live[i];
    const auto [isLive, end] = mover.Move(arc->slots(), arc->nbrUnits, costs);
    arc->isLive = isLive;
    // A first sieve, by the best end so far. With a beam of 2500, ends of 3000, 100 and 2700 lower
    // the limit to 5500, then 2600: only the third goes. EndWords drops the first by the real
    // threshold.
    mostOfEnds = std::min(mostOfEnds, end + beam);
    ends[nbrEnds] = arc;
    nbrEnds += end <= mostOfEnds;
    live[nbrArcs] = arc;
    nbrArcs += isLive;
  }
  live_.Resize(nbrArcs);
  costs_.Resize(static_cast<std::size_t>(costs - costs_.data()));
  wordEnds_.Resize(nbrEnds);
  best_ = mover.GetBest();
  nbrLiveSlots_ = mover.GetNbrLive();
}

template <std::uint32_t N>
void FstSearchSpace<N>::ComputeThreshold() {
  nbrSlotsVisited_ += nbrLiveSlots_;
  // The costs of this step are relative to the old normaliser, so that is what is added. If the
  // best costs are 40 and then 25, `total_` is 40 in the second step, and its best path costs 65
  // in all.
  total_ += normaliser_;
  normaliser_ = best_ == kIdle ? 0 : best_;
  threshold_ = normaliser_ + settings_.beam;
  if (nbrLiveSlots_ > settings_.maxActive) LimitPaths();
}

template <std::uint32_t N>
void FstSearchSpace<N>::LimitPaths() {
  const CostList<N == 1 ? 5 : 6> list(costs_, nbrLiveSlots_);
  PathLimit limit(list, settings_.maxActive, normaliser_, [&](const auto& visit) {
    for (const Cost cost : costs_) {
      if (cost != kIdle) visit(cost);
    }
  });
  threshold_ = std::min(threshold_, limit.most());
  if (!limit.DropsEquals()) return;
  for (Arc* const arc : live_) {
    for (std::uint32_t k = 1; k <= arc->nbrUnits; ++k) {
      if (arc->cost(k) == kIdle || limit.Keeps(arc->cost(k))) continue;
      arc->cost(k) = kIdle;
      // SweepLattice visits empty slots too, and an old id would keep its state alive.
      arc->back(k) = SearchLattice::kStart;
    }
  }
}

// Most states lead to one arc only, and half of the paths that get there are too late: somebody
// better is in that arc already. Unless another path makes it, they are forgotten at once. None of
// this can be foreseen, so ends are put into their lists without branches.
template <std::uint32_t N>
void FstSearchSpace<N>::EndWords() {
  simpleEnds_.Clear();
  simpleEnds_.MakeRoom(wordEnds_.size());
  std::size_t nbrEnds = 0;
  for (Arc* const arc : wordEnds_) {
    const bool isGood = arc->endCost() <= threshold_;
    if (arc->target == nullptr && isGood) [[unlikely]] {
      arc->target = FindOrExpand(arc->targetState);
      arc->leadsOn = arc->target->isSimple;
    }
    simpleEnds_.Add(arc, isGood & arc->leadsOn);
    wordEnds_[nbrEnds] = arc;
    nbrEnds += isGood & !arc->leadsOn;
  }
  wordEnds_.Resize(nbrEnds);

  lateEnds_.Clear();
  lateEnds_.MakeRoom(simpleEnds_.size());
  std::size_t nbrInTime = 0;
  for (Arc* const arc : simpleEnds_) {
    Arc& next = arc->target->arc(0);
    const bool isLate = IsTaken(next, arc->endCost() + next.weight);
    lateEnds_.Add(arc, isLate);
    simpleEnds_[nbrInTime] = arc;
    nbrInTime += !isLate;
  }
  simpleEnds_.Resize(nbrInTime);

  Cost bestSilent = kIdle;
  // Each arc is asked exactly once, so Enter may be called here. Every target that stays in the
  // list has then been entered, as GoOn needs.
  const auto deadEnds = std::ranges::remove_if(wordEnds_, [&](Arc* arc) {
    Node& target = *arc->target;
    if (IsDeadEnd(target)) return true;
    const Cost cost = arc->endCost();
    Enter(target, cost);
    const bool isSilence = (arc->output == 0) |
                           (settings_.countsBoundaryUnit & (arc->input == settings_.boundaryEntry));
    const bool isFinal = (target.flags & fst::FSTFlagStateIsFinal) != 0;
    bestSilent = std::min(bestSilent, Select(isSilence & isFinal, cost, kIdle));
    return false;
  });
  wordEnds_.Resize(wordEnds_.size() - deadEnds.size());
  // A search without any path left has nothing more to wait for, either.
  nbrSilentSteps_ = bestSilent == best_ ? nbrSilentSteps_ + 1 : 0;
}

template <std::uint32_t N>
void FstSearchSpace<N>::SweepLattice() {
  // Both passes must visit the same ids: the first marks them, the second replaces them after the
  // sweep. Simple states are left to their arcs, as their node may hold an old id.
  const auto forEachState = [&](const auto& visit) {
    for (Arc* const arc : live_) {
      for (std::uint32_t i = 0; i < FourSlots::NbrFor(arc->nbrUnits); ++i) {
        for (std::uint32_t& back : arc->slots()[i].backs) visit(back);
      }
    }
    for (Node* const node : entered_) {
      if (!node->isSimple && node->lattice != SearchLattice::kNone) visit(node->lattice);
    }
  };
  lattice_.BeginSweep();
  forEachState([&](std::uint32_t state) { lattice_.Keep(state); });
  lattice_.Sweep();
  forEachState([&](std::uint32_t& state) { state = lattice_.NewIdOf(state); });
}

template <std::uint32_t N>
void FstSearchSpace<N>::Process(std::uint32_t step, ScoreSource& scores) {
  if (isLimitExceeded_ || isClosed_) return;
  scores_.Fetch(scores);
  ++step_;
  entered_.Clear();
  branched_.clear();
  Propagate();
  ComputeThreshold();
  EndWords();
  Settle();
  GoOn(N * step + (settings_.isBackward ? 0 : 1));
  if (isLimitExceeded_) return;
  // This comes after GoOn because it may free arcs that the lists of ends point to. The next step
  // makes those lists anew.
  if (nodeBytes_ > mostNodeBytes_) FreeIdle();
  if (step_ % SearchLattice::kStepsBetweenSweeps == 0) SweepLattice();
}

template <std::uint32_t N>
bool FstSearchSpace<N>::Close() {
  if (isLimitExceeded_ || step_ == 0) return false;
  if (isClosed_) return !lattice_.ends().empty();
  isClosed_ = true;
  return CloseLattice(lattice_, entered_);
}

template <std::uint32_t N>
void FstSearchSpace<N>::Release() noexcept {
  // Free reads the size from the node itself, so the pool may go only afterwards.
  for (const auto& [state, node] : nodes_) Free(node);
  memory_.Release();
  mostNodeBytes_ = kFewNodeBytes;
  mostSlots_ = 0;
  GiveBack(nodes_, live_, costs_, wordEnds_, simpleEnds_, lateEnds_, entered_, branched_, sorted_,
           lattice_);
  settings_.network = SearchFst();
}

// The members are defined here only, so another step size needs a line of its own.
template class FstSearchSpace<1>;
template class FstSearchSpace<2>;

}  // namespace tessal
