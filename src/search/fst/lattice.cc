#include "search/fst/lattice.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <utility>

namespace tessal {
namespace {

// So many arcs are looked through one by one.
constexpr std::uint32_t kFewArcs = 8;

constexpr std::int64_t kFar = std::numeric_limits<std::int64_t>::max() / 4;

constexpr std::uint64_t Mix(std::uint64_t hash, std::uint64_t value) noexcept {
  hash = (hash ^ value) * 0x9E3779B97F4A7C15;
  hash ^= hash >> 32;
  return hash * 0xD6E8FEB86659FD93;
}

}  // namespace

void SearchLattice::Reset() noexcept {
  states_.clear();
  arcs_.clear();
  alignments_.clear();
  freeStates_.clear();
  freeArcs_.clear();
  ends_.clear();
  byHistory_.clear();
  newest_ = oldest_ = start_ = kNone;
  largestFrame_ = 0;
  nbrAdded_ = nbrSweeps_ = firstSwept_ = 0;
  std::ranges::fill(addedBefore_, 0u);
}

SearchLattice::StateId SearchLattice::AddState(std::uint32_t flags, std::uint32_t frame) {
  StateId id = 0;
  if (!freeStates_.empty()) {
    id = freeStates_.back();
    freeStates_.pop_back();
    states_[id] = State();
  } else {
    if (states_.size() >= options_.maxStates) return kNone;
    id = static_cast<StateId>(states_.size());
    states_.emplace_back();
  }
  State& state = states_[id];
  state.flags = flags;
  state.frame = frame;
  state.number = nbrAdded_++;
  state.cost = kFar;
  state.older = newest_;
  if (newest_ != kNone) states_[newest_].newer = id;
  newest_ = id;
  if (oldest_ == kNone) oldest_ = id;
  if (start_ == kNone) {
    start_ = id;  // the first one: nothing leads there
    state.cost = 0;
  }
  largestFrame_ = std::max(largestFrame_, frame);
  return id;
}

// Which words a path has said. An arc without a word says nothing new.
std::uint64_t SearchLattice::KeyOf(StateId from, fst::Label output) const noexcept {
  const std::uint64_t history = states_[from].history;
  return fst::IsWordLabel(output) ? Mix(history, output) : history;
}

SearchLattice::ArcId SearchLattice::FindArc(StateId to, std::uint64_t key) const noexcept {
  const State& state = states_[to];
  if (state.nbrArcs > kFewArcs) {
    const auto found = byHistory_.find({to, key});
    return found == byHistory_.end() ? kNone : found->second;
  }
  ArcId id = state.firstArc;
  while (id != kNone && KeyOf(arcs_[id].from, arcs_[id].output) != key) id = arcs_[id].next;
  return id;
}

void SearchLattice::AddArc(StateId to, StateId from, fst::Label input, fst::Label output,
                           std::int32_t weight, std::int64_t cost, std::vector<UnitId> alignment) {
  State& state = states_[to];
  const std::uint64_t key = KeyOf(from, output);
  const Arc added{kNone, from, output, input, static_cast<std::int32_t>(cost - states_[from].cost),
                  weight};
  if (const ArcId found = FindArc(to, key); found != kNone) {
    Arc& known = arcs_[found];
    const std::int64_t knownCost = states_[known.from].cost + known.cost;
    const bool saysMore = !fst::IsWordLabel(known.output) && fst::IsWordLabel(output);
    if (cost > knownCost || (cost == knownCost && !saysMore)) return;
    const ArcId next = known.next;
    known = added;
    known.next = next;
    SetAlignment(found, std::move(alignment));
    state.cost = std::min(state.cost, cost);
    return;
  }
  ArcId id = 0;
  if (freeArcs_.empty()) {
    id = static_cast<ArcId>(arcs_.size());
    arcs_.push_back(added);
  } else {
    id = freeArcs_.back();
    freeArcs_.pop_back();
    arcs_[id] = added;
  }
  SetAlignment(id, std::move(alignment));
  if (state.nbrArcs >= kFewArcs) {
    for (ArcId other = state.firstArc; state.nbrArcs == kFewArcs && other != kNone;
         other = arcs_[other].next) {
      byHistory_.emplace(WordsInto{to, KeyOf(arcs_[other].from, arcs_[other].output)}, other);
    }
    byHistory_.emplace(WordsInto{to, key}, id);
  }
  state.nbrArcs = std::min(state.nbrArcs + 1, kFewArcs + 1);
  // Equal histories stand for equal sets of word sequences.
  if (state.firstArc == kNone) {
    state.history = key;
  } else if (state.history != key) {
    state.history = Mix(state.history, key);
  }
  arcs_[id].next = state.firstArc;
  state.firstArc = id;
  state.cost = std::min(state.cost, cost);
}

void SearchLattice::SetAlignment(ArcId id, std::vector<UnitId> alignment) {
  if (id >= alignments_.size()) {
    if (alignment.empty()) return;
    alignments_.resize(id + 1);
  }
  alignments_[id] = std::move(alignment);
}

void SearchLattice::BeginSweep(bool isLast) noexcept {
  const int power = std::countr_zero(++nbrSweeps_);
  firstSwept_ = isLast ? 0 : addedBefore_[power + 2];
  std::fill_n(addedBefore_, power + 1, nbrAdded_);
}

void SearchLattice::Touch(State& state) noexcept {
  if (IsKept(state)) return;
  state.sweep = nbrSweeps_;
  state.ahead = state.best = kFar;
}

void SearchLattice::RemoveArcs(State& state) {
  for (ArcId id = state.firstArc; id != kNone; id = arcs_[id].next) freeArcs_.push_back(id);
  state.firstArc = kNone;
}

// From the newest state to the oldest, so that a state is looked at when everything behind it is
// known.
void SearchLattice::Sweep() {
  if (start_ != kNone) Touch(states_[start_]);
  for (StateId id = newest_; id != kNone && states_[id].number >= firstSwept_;) {
    State& state = states_[id];
    const StateId older = state.older;
    if (!IsKept(state)) {
      (state.newer != kNone ? states_[state.newer].older : newest_) = older;
      (older != kNone ? states_[older].newer : oldest_) = state.newer;
      RemoveArcs(state);
      freeStates_.push_back(id);
      id = older;
      continue;
    }
    if (state.ahead == kFar) {  // a live path begins here
      state.ahead = 0;
      state.best = state.cost;
    }
    for (ArcId* link = &state.firstArc; *link != kNone;) {
      const ArcId arcId = *link;
      Arc& arc = arcs_[arcId];
      State& from = states_[arc.from];
      const std::int64_t ahead = arc.cost + state.ahead;
      if (from.cost + ahead > state.best + options_.beam) {
        *link = arc.next;
        freeArcs_.push_back(arcId);
        continue;
      }
      Touch(from);
      from.ahead = std::min(from.ahead, ahead);
      from.best = std::min(from.best, state.best);
      link = &arc.next;
    }
    id = older;
  }
}

bool SearchLattice::Close() {
  ends_.clear();
  for (StateId id = newest_; id != kNone; id = states_[id].older) {
    if (IsKept(states_[id])) ends_.push_back(id);
  }
  return !ends_.empty();
}

std::size_t SearchLattice::MemoryInUse() const noexcept {
  return states_.capacity() * sizeof(State) + arcs_.capacity() * sizeof(Arc) +
         (freeStates_.capacity() + freeArcs_.capacity()) * sizeof(StateId);
}

}  // namespace tessal
