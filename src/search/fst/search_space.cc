#include "search/fst/search_space.h"

#include <algorithm>
#include <new>
#include <utility>

#include "platform/error.h"

namespace tessal {
namespace {

constexpr std::uint32_t kNone = SearchLattice::kNone;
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
  const fst::FSTState state = settings_.network->FetchState(id, fst::kQueryAny);
  if (!state) throw DataError("The network leads to a state that it doesn't have");
  const HMMDict& dictionary = *settings_.dictionary;
  // Arcs without input can't be passed: they wait for something to be put there.
  const auto isUsable = [](const fst::FSTArc& arc) {
    return arc.input != fst::kLabelNoInput && arc.weight != fst::kWeightBlocked;
  };
  std::size_t nbrArcs = 0;
  std::size_t nbrSlots = 0;
  for (const fst::FSTArc& arc : state.OtherArcs()) {
    if (!isUsable(arc)) continue;
    if (arc.input >= dictionary.size() || dictionary[arc.input].units().empty()) {
      throw DataError("The network has a unit that its dictionary hasn't");
    }
    ++nbrArcs;
    nbrSlots += dictionary[arc.input].units().size();
  }
  const std::size_t nbrEpsilons = state.EpsilonArcs().size();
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
  memory_.deallocate(node, node->blockSize, alignof(Node));
}

template <std::uint32_t N>
void FstSearchSpace<N>::FreeAll() noexcept {
  for (const auto& [state, node] : nodes_) Free(node);
  nodes_.clear();
  live_.clear();
  entered_.clear();
  idle_.clear();
  wordEnds_.clear();
  sorted_.clear();
}

template <std::uint32_t N>
void FstSearchSpace<N>::NoteIdle(Node* node) {
  node->idleSince = step_;
  if (node->isListed) return;
  node->isListed = true;
  idle_.push_back(node);
}

template <std::uint32_t N>
void FstSearchSpace<N>::FreeIdle() {
  std::size_t kept = 0;
  for (Node* const node : idle_) {
    if (node->nbrLive != 0 || node->cost != kIdle) {
      node->isListed = false;
    } else if (node->idleSince + kStepsIdle > step_) {
      idle_[kept++] = node;
    } else {
      nodes_.erase(node->state);
      Free(node);
    }
  }
  idle_.resize(kept);
}

// States that are entered.

template <std::uint32_t N>
typename FstSearchSpace<N>::Node* FstSearchSpace<N>::Enter(fst::StateId state, Cost cost) {
  Node* const node = FindOrExpand(state);
  if (IsDeadEnd(*node)) {
    NoteIdle(node);
    return nullptr;
  }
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
  if (std::int64_t{node.cost} + epsilon.weight > threshold_) return nullptr;
  const auto found = nodes_.find(epsilon.target);
  return found != nodes_.end() && found->second->cost != kIdle ? found->second : nullptr;
}

// Passes costs on along epsilon arcs until none gets better. A circle that pays would never end, so
// there are at most as many rounds as states.
template <std::uint32_t N>
void FstSearchSpace<N>::SettleEpsilons() {
  bool isBetter = true;
  for (std::size_t round = 0; isBetter && round <= entered_.size(); ++round) {
    isBetter = false;
    for (std::size_t i = 0; i < entered_.size(); ++i) {
      Node* const node = entered_[i];
      for (std::uint32_t k = 0; k < node->nbrEpsilons; ++k) {
        const std::int64_t cost = std::int64_t{node->cost} + node->epsilons[k].weight;
        if (cost > threshold_) continue;
        Node* const target = FindOrExpand(node->epsilons[k].target);
        if (cost >= target->cost) continue;
        if (Enter(target->state, static_cast<Cost>(cost)) == nullptr) continue;
        target->bestFrom = node;
        isBetter = true;
      }
    }
  }
}

// Brings the entered states into an order in which epsilon arcs lead forward. Where they form a
// circle, the best way to each state still does.
template <std::uint32_t N>
void FstSearchSpace<N>::SortEntered() {
  const auto forEachTarget = [&](const Node* node, const auto& visit) {
    for (std::uint32_t k = 0; k < node->nbrEpsilons; ++k) {
      Node* const target = TargetOf(*node, node->epsilons[k]);
      if (target != nullptr && target != node) visit(target);
    }
  };
  for (Node* const node : entered_) {
    node->nbrWaiting = 0;
    node->order = kNone;
  }
  for (const Node* const node : entered_) {
    forEachTarget(node, [](Node* target) { ++target->nbrWaiting; });
  }
  sorted_.clear();
  std::size_t done = 0;
  std::size_t firstWaiting = 0;
  const auto place = [&](Node* node) {
    node->order = static_cast<std::uint32_t>(sorted_.size());
    sorted_.push_back(node);
  };
  for (Node* const node : entered_) {
    if (node->nbrWaiting == 0) place(node);
  }
  while (sorted_.size() < entered_.size() || done < sorted_.size()) {
    if (done == sorted_.size()) {
      while (entered_[firstWaiting]->order != kNone) ++firstWaiting;
      Node* next = entered_[firstWaiting];
      for (std::size_t i = 0; i < entered_.size(); ++i) {
        if (next->bestFrom == nullptr || next->bestFrom->order != kNone) break;
        next = next->bestFrom;
      }
      place(next);
    }
    forEachTarget(sorted_[done++], [&](Node* target) {
      if (target->order == kNone && --target->nbrWaiting == 0) place(target);
    });
  }
  entered_.swap(sorted_);
}

// Every entered state gets a lattice state, and the ways into it their arcs.
template <std::uint32_t N>
void FstSearchSpace<N>::WriteLattice(std::uint32_t frame) {
  lattice_.BeginStep();
  for (Node* const node : entered_) {
    node->lattice = lattice_.AddState(node->flags, frame);
    if (node->lattice == kNone) {
      isLimitExceeded_ = true;
      return;
    }
  }
  for (const WordEnd& end : wordEnds_) {
    lattice_.AddArc(end.target->lattice, end.back, end.arc->input, end.arc->output, end.arc->weight,
                    total_ + end.cost);
  }
  for (const Node* const node : entered_) {
    for (std::uint32_t k = 0; k < node->nbrEpsilons; ++k) {
      const Epsilon& epsilon = node->epsilons[k];
      const Node* const target = TargetOf(*node, epsilon);
      // Leading back, it would close a circle.
      if (target == nullptr || target->order <= node->order) continue;
      const std::int64_t cost = std::int64_t{node->cost} + epsilon.weight;
      lattice_.AddArc(target->lattice, node->lattice, fst::FST_LABEL_EPSILON, epsilon.output,
                      epsilon.weight, total_ + cost);
    }
  }
}

template <std::uint32_t N>
void FstSearchSpace<N>::Reset() noexcept {
  Release();
  lattice_.Reset();
  threshold_ = kMostCost;
  normaliser_ = best_ = 0;
  total_ = 0;
  step_ = nbrSilentSteps_ = 0;
  isLimitExceeded_ = isClosed_ = false;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Start(FstSearchSettings settings, std::uint32_t step) {
  Reset();
  settings_ = std::move(settings);
  lattice_.SetOptions({settings_.latticeBeam, settings_.maxLatticeStates});
  const fst::StateId initial = settings_.network->GetInitialStateId();
  if (initial == fst::kNoState) return;
  Node* const start = Enter(initial, 0);
  if (start == nullptr) return;
  SettleEpsilons();
  SortEntered();
  // The state where all paths begin must be the first one of the lattice. Nothing good leads back
  // to it without a unit.
  const auto place = entered_.begin() + start->order;
  std::rotate(entered_.begin(), place, place + 1);
  for (std::size_t i = 0; i < entered_.size(); ++i) {
    entered_[i]->order = static_cast<std::uint32_t>(i);
  }
  WriteLattice(N * (settings_.isBackward ? step + 1 : step));
}

// A step.

template <std::uint32_t N>
void FstSearchSpace<N>::Count(Cost cost) noexcept {
  best_ = std::min(best_, cost);
  const std::uint32_t bin = cost < 0 ? 0 : static_cast<std::uint32_t>(cost) >> kBinShift;
  ++bins_[std::min(bin, kNbrBins - 1)];
}

// Paths that reached a state go on in its arcs.
template <std::uint32_t N>
void FstSearchSpace<N>::EnterArcs() {
  for (Node* const node : entered_) {
    for (std::uint32_t i = 0; i < node->nbrArcs; ++i) {
      Arc& arc = node->arcs[i];
      const std::int64_t cost = std::int64_t{node->cost} + arc.weight;
      if (cost > kMostCost) continue;
      arc.entryCost = static_cast<Cost>(cost);
      if (arc.isLive) continue;
      arc.isLive = true;
      ++node->nbrLive;
      live_.push_back(&arc);
    }
    node->cost = kIdle;
    if (node->nbrLive == 0) NoteIdle(node);
  }
  entered_.clear();
}

// Who enters beats who is there; who comes from the unit before beats who stays.
template <std::uint32_t N>
void FstSearchSpace<N>::UpdateOneFrame(Arc& arc) {
  Slot* const slots = arc.slots;
  for (std::uint32_t k = arc.nbrUnits - 1; k > 0; --k) {
    Slot& slot = slots[k];
    const Slot& before = slots[k - 1];
    if (before.cost > threshold_ && slot.cost > threshold_) {
      slot.cost = kIdle;
      continue;
    }
    if (before.cost <= slot.cost) slot = before;
    slot.cost += ScoreOf(arc.units[k]) - normaliser_;
    Count(slot.cost);
  }
  if (!EnterFirstSlot(arc)) return;
  slots[0].cost += ScoreOf(arc.units[0]) - normaliser_;
  Count(slots[0].cost);
}

// Both frames have the same scores. A path may go on to the next unit behind each of them. An arc
// of two units that is entered forgets who was in the second one.
template <std::uint32_t N>
void FstSearchSpace<N>::UpdateTwoFrames(Arc& arc) {
  Slot* const slots = arc.slots;
  const bool forgets = arc.nbrUnits == 2 && arc.entryCost != kIdle;
  Slot before = slots[0];   // the slot before this one, as it was
  Slot half{kIdle, kNone};  // and behind the first frame
  if (EnterFirstSlot(arc)) {
    const Cost score = ScoreOf(arc.units[0]);
    half = {slots[0].cost + score - normaliser_, slots[0].back};
    slots[0].cost = half.cost + score;
    Count(slots[0].cost);
  }
  for (std::uint32_t k = 1; k < arc.nbrUnits; ++k) {
    Slot& slot = slots[k];
    const Slot own = slot;
    if (!forgets && (before.cost <= threshold_ || own.cost <= threshold_)) {
      const Cost score = ScoreOf(arc.units[k]);
      Slot first = before.cost <= own.cost ? before : own;
      first.cost += score - normaliser_;
      slot = half.cost <= first.cost ? half : first;
      slot.cost += score;
      Count(slot.cost);
      half = first;
    } else if (half.cost != kIdle) {
      slot = {half.cost + ScoreOf(arc.units[k]), half.back};
      Count(slot.cost);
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
    if (arc.entryCost <= first.cost) first = {arc.entryCost, arc.node->lattice};
  } else if (first.cost > threshold_) {
    first.cost = kIdle;
  }
  return first.cost != kIdle;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Propagate() {
  best_ = kIdle;
  std::ranges::fill(bins_, 0u);
  wordEnds_.clear();
  std::size_t kept = 0;
  for (Arc* const arc : live_) {
    if constexpr (N == 1) {
      UpdateOneFrame(*arc);
    } else {
      UpdateTwoFrames(*arc);
    }
    arc->entryCost = kIdle;
    const Slot* const slots = arc->slots;
    const Slot& last = slots[arc->nbrUnits - 1];
    if (last.cost != kIdle && last.cost <= settings_.beam + best_) {
      wordEnds_.push_back({arc, last.cost, last.back, nullptr});
    }
    const bool isLive = std::any_of(slots, slots + arc->nbrUnits,
                                    [](const Slot& slot) { return slot.cost != kIdle; });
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
  total_ += normaliser_;
  normaliser_ = best_ == kIdle ? 0 : best_;
  threshold_ = std::min(normaliser_ + settings_.beam, kMostCost);
  std::uint64_t count = 0;
  for (std::uint32_t bin = 0; bin < kNbrBins; ++bin) {
    if (count + bins_[bin] >= settings_.maxActive && bins_[bin] != 0) {
      std::uint64_t total = count;
      for (std::uint32_t rest = bin; rest < kNbrBins; ++rest) total += bins_[rest];
      if (total <= settings_.maxActive) return;
      const auto inBin =
          static_cast<std::uint32_t>(((settings_.maxActive - count) << kBinShift) / bins_[bin]);
      const Cost most = static_cast<Cost>((bin << kBinShift) + inBin);
      // The best path always lives.
      threshold_ = std::max(std::min(threshold_, most), normaliser_);
      return;
    }
    count += bins_[bin];
  }
}

template <std::uint32_t N>
void FstSearchSpace<N>::EndWords() {
  Cost bestSilent = kIdle;
  std::size_t kept = 0;
  for (const WordEnd& end : wordEnds_) {
    if (end.cost > threshold_) continue;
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
  isClosed_ = false;
  scores_ = &scores;
  row_ = scores.FetchFrameScores().currentRow;
  EnterArcs();
  Propagate();
  ComputeThreshold();
  EndWords();
  SettleEpsilons();
  SortEntered();
  WriteLattice(N * step + (settings_.isBackward ? 0 : 1));
  ++step_;
  if (isLimitExceeded_) return;
  FreeIdle();
  if (step_ % kStepsBetweenSweeps == 0) SweepLattice();
}

template <std::uint32_t N>
bool FstSearchSpace<N>::Close() {
  if (isLimitExceeded_ || step_ == 0) return false;
  if (isClosed_) return !lattice_.ends().empty();
  isClosed_ = true;
  lattice_.BeginSweep();
  for (const Node* const node : entered_) {
    if ((node->flags & fst::FSTFlagStateIsFinal) != 0) lattice_.Keep(node->lattice);
  }
  if (!lattice_.Close()) return false;
  lattice_.Sweep();
  return true;
}

template <std::uint32_t N>
void FstSearchSpace<N>::Release() noexcept {
  FreeAll();
  settings_.network = SearchFst();
}

template class FstSearchSpace<1>;
template class FstSearchSpace<2>;

}  // namespace tessal
