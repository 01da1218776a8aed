#include "search/fst/lattice.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace tessal {
namespace {

// So many arcs are looked through one by one.
constexpr std::uint32_t kFewArcs = 8;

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
  order_.clear();
  ends_.clear();
  byHistory_.clear();
  freeArc_ = start_ = kNone;
  nbrArcs_ = 0;
  frame_ = largestFrame_ = 0;
  nbrAdded_ = nbrSweeps_ = firstSwept_ = 0;
  std::ranges::fill(addedBefore_, 0u);
}

SearchLattice::StateId SearchLattice::AddState(std::uint32_t flags) {
  StateId id = 0;
  if (!freeStates_.empty()) {
    id = freeStates_.back();
    freeStates_.pop_back();
  } else {
    id = static_cast<StateId>(states_.size());
    states_.emplace_back();
  }
  // The first one is where all begins: nothing leads there.
  if (start_ == kNone) start_ = id;
  states_[id] = {
      .frame = frame_, .flags = flags, .cost = start_ == id ? 0 : kFar, .number = nbrAdded_++};
  order_.push_back(id);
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

void SearchLattice::NoteArc(StateId to, std::uint64_t key, ArcId id) {
  const State& state = states_[to];
  if (state.nbrArcs < kFewArcs) return;
  for (ArcId other = state.firstArc; state.nbrArcs == kFewArcs && other != kNone;
       other = arcs_[other].next) {
    byHistory_.emplace(WordsInto{to, KeyOf(arcs_[other].from, arcs_[other].output)}, other);
  }
  byHistory_.emplace(WordsInto{to, key}, id);
}

SearchLattice::ArcId SearchLattice::AddArc(StateId to, StateId from, fst::Label input,
                                           fst::Label output, std::int32_t weight,
                                           std::int64_t cost) {
  State& state = states_[to];
  const std::uint64_t key = KeyOf(from, output);
  const Arc added{.next = state.firstArc,
                  .from = from,
                  .output = output,
                  .input = input,
                  .cost = static_cast<std::int32_t>(cost - states_[from].cost),
                  .weight = weight};
  ArcId id = state.firstArc == kNone ? kNone : FindArc(to, key);
  if (id != kNone) {
    Arc& known = arcs_[id];
    const std::int64_t knownCost = states_[known.from].cost + known.cost;
    const bool saysMore = !fst::IsWordLabel(known.output) && fst::IsWordLabel(output);
    if (cost > knownCost || (cost == knownCost && !saysMore)) return kNone;
    const ArcId next = known.next;
    known = added;
    known.next = next;
  } else {
    if (freeArc_ != kNone) {
      id = freeArc_;
      freeArc_ = arcs_[id].next;
      arcs_[id] = added;
    } else {
      id = static_cast<ArcId>(arcs_.size());
      arcs_.push_back(added);
    }
    NoteArc(to, key, id);
    ++nbrArcs_;
    ++state.nbrArcs;
    // Equal histories stand for equal sets of word sequences.
    if (state.firstArc == kNone) {
      state.history = key;
    } else if (state.history != key) {
      state.history = Mix(state.history, key);
    }
    state.firstArc = id;
  }
  state.cost = std::min(state.cost, cost);
  if (id < alignments_.size()) alignments_[id].clear();
  return id;
}

void SearchLattice::SetAlignment(ArcId id, std::vector<UnitId> alignment) {
  if (id >= alignments_.size()) {
    alignments_.resize(id + 1);
  }
  alignments_[id] = std::move(alignment);
}

std::size_t SearchLattice::GetBytesInUse() const noexcept {
  constexpr std::size_t kAlignmentBytes = 64;  // about, with its place in the heap
  const std::size_t ofArc = sizeof(Arc) + (alignments_.empty() ? 0 : kAlignmentBytes);
  return order_.size() * sizeof(State) + nbrArcs_ * ofArc;
}

// Noise that fits all words alike gives thousands of ways that cost the same. No beam tells them
// apart, so at last only one of them is kept.
bool SearchLattice::AdaptBeam() noexcept {
  const std::size_t inUse = GetBytesInUse();
  if (inUse > options_.maxBytes / 4 && beam_ != kOneWay) {
    beam_ = beam_ > 0 ? beam_ / 4 : kOneWay;
    return true;
  }
  if (inUse < options_.maxBytes / 8) beam_ = options_.beam;
  return false;
}

void SearchLattice::BeginSweep(bool isLast) noexcept {
  const bool isNarrower = AdaptBeam();
  const int power = std::countr_zero(++nbrSweeps_);
  firstSwept_ = isLast || isNarrower ? 0 : addedBefore_[power + 2];
  std::fill_n(addedBefore_, power + 1, nbrAdded_);
}

void SearchLattice::FreeArc(ArcId id) noexcept {
  arcs_[id].next = freeArc_;
  freeArc_ = id;
  --nbrArcs_;
}

void SearchLattice::FreeState(StateId id) {
  for (ArcId arc = states_[id].firstArc; arc != kNone;) {
    FreeArc(std::exchange(arc, arcs_[arc].next));
  }
  freeStates_.push_back(id);
}

// From the newest state to the oldest, so that a state is looked at when everything behind it is
// known.
void SearchLattice::Sweep() {
  if (start_ != kNone) Touch(states_[start_]);
  std::size_t at = order_.size();
  std::size_t kept = at;
  for (; at > 0; --at) {
    const StateId id = order_[at - 1];
    State& state = states_[id];
    if (state.number < firstSwept_) break;
    if (!IsKept(state)) {
      FreeState(id);
      continue;
    }
    order_[--kept] = id;
    if (state.ahead == kFar) {  // a live path begins here
      state.ahead = 0;
      state.best = state.cost;
    }
    std::int64_t most = beam_ == kOneWay ? state.cost + state.ahead : state.best + beam_;
    for (ArcId* link = &state.firstArc; *link != kNone;) {
      const ArcId arcId = *link;
      Arc& arc = arcs_[arcId];
      State& from = states_[arc.from];
      const std::int64_t ahead = arc.cost + state.ahead;
      if (from.cost + ahead > most) {
        *link = arc.next;
        FreeArc(arcId);
        continue;
      }
      if (beam_ == kOneWay) most = -kFar;
      Touch(from);
      from.ahead = std::min(from.ahead, ahead);
      from.best = std::min(from.best, state.best);
      link = &arc.next;
    }
  }
  order_.erase(order_.begin() + static_cast<std::ptrdiff_t>(at),
               order_.begin() + static_cast<std::ptrdiff_t>(kept));
}

bool SearchLattice::Close() {
  ends_.clear();
  for (const StateId id : order_) {
    if (IsKept(states_[id])) ends_.push_back(id);
  }
  std::ranges::reverse(ends_);
  return !ends_.empty();
}

}  // namespace tessal
