#include "search/fst/lattice.h"

#include <algorithm>
#include <bit>
#include <iterator>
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
  ends_.clear();
  byHistory_.clear();
  frame_ = largestFrame_ = 0;
  nbrSweeps_ = firstSwept_ = 0;
  std::ranges::fill(addedSince_, 0u);
}

SearchLattice::StateId SearchLattice::AddState(std::uint32_t flags) {
  const auto id = static_cast<StateId>(states_.size());
  states_.push_back({.cost = id == kStart ? 0 : kFar, .frame = frame_, .flags = flags});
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
  // Most states have one arc.
  const bool isFirst = state.firstArc == kNone;
  ArcId id = isFirst ? kNone : FindArc(to, key);
  if (id != kNone) {
    Arc& known = arcs_[id];
    const std::int64_t knownCost = states_[known.from].cost + known.cost;
    const bool saysMore = !fst::IsWordLabel(known.output) && fst::IsWordLabel(output);
    if (cost > knownCost || (cost == knownCost && !saysMore)) return kNone;
    const ArcId next = known.next;
    known = added;
    known.next = next;
    if (id < alignments_.size()) alignments_[id].clear();
  } else {
    id = static_cast<ArcId>(arcs_.size());
    arcs_.push_back(added);
    if (state.nbrArcs >= kFewArcs) NoteArc(to, key, id);
    ++state.nbrArcs;
    // Equal histories stand for equal sets of word sequences.
    if (isFirst) {
      state.history = key;
    } else if (state.history != key) {
      state.history = Mix(state.history, key);
    }
    state.firstArc = id;
  }
  state.cost = std::min(state.cost, cost);
  return id;
}

void SearchLattice::SetAlignment(ArcId id, std::vector<UnitId> alignment) {
  if (id >= alignments_.size()) {
    alignments_.resize(id + 1);
  }
  alignments_[id] = std::move(alignment);
}

std::size_t SearchLattice::GetBytesInUse() const noexcept {
  constexpr std::size_t kStateBytes = 64;      // about, with what a sweep notes of it
  constexpr std::size_t kAlignmentBytes = 64;  // about, with its place in the heap
  const std::size_t ofArc = sizeof(Arc) + (alignments_.empty() ? 0 : kAlignmentBytes);
  return states_.size() * kStateBytes + arcs_.size() * ofArc;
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

void SearchLattice::BeginSweep(bool isLast) {
  const bool isNarrower = AdaptBeam();
  const int power = std::countr_zero(++nbrSweeps_);
  firstSwept_ = isLast || isNarrower ? 0 : addedSince_[power + 2];
  std::fill_n(addedSince_, power + 1, nbrStates());
  marks_.assign(nbrStates() - firstSwept_ + 1, Mark());
}

SearchLattice::ArcId SearchLattice::CountArcsBefore(StateId state) const noexcept {
  while (state > 0 && states_[state - 1].firstArc == kNone) --state;
  return state == 0 ? 0 : states_[state - 1].firstArc + 1;
}

inline void SearchLattice::KeepArcs(State& state, const Mark& mark) noexcept {
  std::int64_t most = beam_ == kOneWay ? state.cost + mark.ahead : mark.best + beam_;
  ArcId* link = &state.firstArc;
  for (ArcId id = *link; id != kNone; id = arcs_[id].next) {
    const Arc& arc = arcs_[id];
    const std::int64_t ahead = arc.cost + mark.ahead;
    if (states_[arc.from].cost + ahead > most) continue;
    if (beam_ == kOneWay) most = -kFar;
    if (arc.from >= firstSwept_) {
      Mark& from = marks_[arc.from - firstSwept_];
      from.ahead = std::min(from.ahead, ahead);
      from.best = std::min(from.best, mark.best);
    }
    *link = --firstKeptArc_;
    Arc& kept = keptArcs_[firstKeptArc_ - firstSweptArc_] = arc;
    link = &kept.next;
    if (!alignments_.empty()) alignments_[id].swap(keptAlignments_[firstKeptArc_ - firstSweptArc_]);
  }
  *link = kNone;
}

// From the newest state to the oldest, so that a state is looked at when everything behind it is
// known. What is kept is put together at the upper end, and at last moved down.
void SearchLattice::Sweep() {
  if (states_.empty()) return;
  Keep(kStart);
  firstSweptArc_ = CountArcsBefore(firstSwept_);
  // If memory runs out, it does so before anything has changed.
  const std::size_t nbrArcs = arcs_.size() - firstSweptArc_;
  if (newIds_.size() < marks_.size()) newIds_.resize(marks_.size());
  if (keptArcs_.size() < nbrArcs) keptArcs_.resize(nbrArcs);
  if (!alignments_.empty()) {
    alignments_.resize(arcs_.size());
    keptAlignments_.resize(nbrArcs);
  }

  StateId firstKept = nbrStates();
  firstKeptArc_ = static_cast<ArcId>(arcs_.size());
  newIds_[marks_.size() - 1] = firstKept;
  for (StateId id = firstKept; id-- > firstSwept_;) {
    Mark& mark = marks_[id - firstSwept_];
    if (mark.isKept()) {
      State& state = states_[--firstKept] = states_[id];
      if (mark.ahead == kFar) mark = {0, state.cost};
      KeepArcs(state, mark);
    }
    newIds_[id - firstSwept_] = firstKept;
  }

  const bool hasAlignments = !alignments_.empty();
  const StateId limit = nbrStates();
  const std::size_t arcLimit = arcs_.size();
  nbrDropped_ = firstKept - firstSwept_;
  const ArcId nbrArcsDropped = firstKeptArc_ - firstSweptArc_;
  const auto moveDown = [&](ArcId& link) {
    if (link != kNone) link -= nbrArcsDropped;
  };
  for (StateId id = firstKept; id < limit; ++id) {
    State& state = states_[id - nbrDropped_] = states_[id];
    moveDown(state.firstArc);
  }
  for (std::size_t id = firstKeptArc_; id < arcLimit; ++id) {
    Arc& arc = arcs_[id - nbrArcsDropped] = keptArcs_[id - firstSweptArc_];
    arc.from = NewIdOf(arc.from);
    moveDown(arc.next);
    if (hasAlignments) alignments_[id - nbrArcsDropped].swap(keptAlignments_[id - firstSweptArc_]);
  }
  states_.resize(nbrStates() - nbrDropped_);
  arcs_.resize(arcs_.size() - nbrArcsDropped);
  if (!alignments_.empty()) alignments_.resize(arcs_.size());
  for (StateId& id : addedSince_) id = NewIdOf(id);
  for (StateId& id : ends_) id = NewIdOf(id);
}

bool SearchLattice::Close() {
  ends_.clear();
  for (StateId id = nbrStates(); id-- > 0;) {
    if (marks_[id].isKept()) ends_.push_back(id);
  }
  return !ends_.empty();
}

}  // namespace tessal
