/*
 * Grows the graph of a search's word paths and, sweep by sweep, cuts it back to what still
 * matters. AddArc hangs an arc on the list of its target, keeps one arc per word history and
 * lowers the target's cost, on which later arcs and sweeps build. BeginSweep chooses how far back
 * to look, the caller names live states with Keep, and Sweep walks from new to old dropping arcs,
 * then packs the rest together. State numbers held elsewhere are stale after that until they go
 * through NewIdOf.
 */
#include "tessal/search/fst/lattice.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <ranges>
#include <utility>

#include "tessal/platform/select.h"

namespace tessal {
namespace {

// So many arcs are looked through one by one.
constexpr std::uint32_t kFewArcs = 8;

}  // namespace

SearchLattice::StateId SearchLattice::AddState(std::uint32_t flags) {
  const auto id = static_cast<StateId>(states_.size());
  states_.MakeRoom(1);
  // State 0 is the start and costs nothing. Another one begins at kFar, so that the first AddArc
  // into it sets its cost through std::min.
  states_.Add({.cost = id == kStart ? 0 : kFar, .frame = frame_, .flags = flags});
  return id;
}

SearchLattice::ArcId SearchLattice::FindArc(StateId to, std::uint64_t key) const noexcept {
  const State& state = states_[to];
  // Up to eight arcs the list is searched. The ninth makes NoteArc fill the map, which from then
  // on knows all arcs of this state.
  if (state.nbrArcs > kFewArcs) {
    const auto found = byHistory_.find({to, key});
    return found == byHistory_.end() ? kNone : found->second;
  }
  ArcId id = state.firstArc;
  while (id != kNone && KeyOf(arcs_[id].from, arcs_[id].output) != key) id = arcs_[id].next;
  return id;
}

// Runs before nbrArcs is raised: at exactly eight, the arcs in the list are entered along with the
// new one; beyond that, only the new one. A replaced arc keeps its id and key, so its entry stays
// right.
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
    // A word may have been said on this arc or already before `from`, so an arc with a word and
    // one without can share a key.
    const bool saysMore = !fst::IsWordLabel(known.output) && fst::IsWordLabel(output);
    if (cost > knownCost || (cost == knownCost && !saysMore)) return kNone;
    const ArcId next = known.next;
    known = added;
    known.next = next;
    // The old units belong to the path that was just replaced.
    if (id < alignments_.size()) alignments_[id].clear();
  } else {
    id = static_cast<ArcId>(arcs_.size());
    arcs_.MakeRoom(1);
    arcs_.Add(added);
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
    // With the default options, each sweep above 64 MiB takes one step: 2500, 625, 156, 39, 9, 2,
    // 0, kOneWay. The full beam returns only below 32 MiB; in between it stays as it is.
    beam_ = beam_ > 0 ? beam_ / 4 : kOneWay;
    return true;
  }
  if (inUse < options_.maxBytes / 8) beam_ = options_.beam;
  return false;
}

void SearchLattice::BeginSweep(bool isLast) {
  const bool isNarrower = AdaptBeam();
  ++nbrSweeps_;
  // Sweep 7 is odd and takes entry 2: it goes back to sweep 4, the last multiple of four. Sweep 14
  // takes entry 3 and goes back to sweep 8.
  firstSwept_ = isLast || isNarrower ? 0 : addedSince_[std::countr_zero(nbrSweeps_) + 2];
  kept_.Clear(firstSwept_, nbrStates());
  if (marks_.size() < nbrStates()) marks_.resize(nbrStates());
  std::fill(marks_.begin() + firstSwept_, marks_.begin() + nbrStates(), Mark());
}

SearchLattice::ArcId SearchLattice::CountArcsBefore(StateId state) const noexcept {
  while (state > 0 && states_[state - 1].firstArc == kNone) --state;
  if (state == 0) return 0;
  // A sweep numbers arcs state by state and along each list, so the end of this list has the
  // highest id so far.
  ArcId last = states_[state - 1].firstArc;
  while (arcs_[last].next != kNone) last = arcs_[last].next;
  return last + 1;
}

inline void SearchLattice::DropArcs(StateId id) noexcept {
  State& state = states_[id];
  Mark mark = marks_[id];
  // No kept arc leaves this state, so it was named by Keep: nothing lies ahead, and its own cost
  // is the best.
  const bool isLive = mark.ahead == kFar;
  mark = {Select(isLive, std::int64_t{0}, mark.ahead), Select(isLive, state.cost, mark.best)};
  // `best` is handed back unchanged while `ahead` grows, so detours add up along a path. If a live
  // state costs 10000 and the beam is 2500, the limit is 12500: an arc that makes it 12000 stays,
  // but a further detour of 600 before it makes 12600 and goes.
  std::int64_t most = beam_ == kOneWay ? state.cost + mark.ahead : mark.best + beam_;
  ArcId* link = &state.firstArc;
  while (*link != kNone) {
    Arc& arc = arcs_[*link];
    const std::int64_t ahead = arc.cost + mark.ahead;
    if (states_[arc.from].cost + ahead > most) {
      *link = arc.next;
      continue;
    }
    // Nothing passes after the first arc, so ways of equal cost go too.
    if (beam_ == kOneWay) most = -kFar;
    Mark& from = marks_[arc.from];
    from.ahead = std::min(from.ahead, ahead);
    from.best = std::min(from.best, mark.best);
    kept_.Insert(arc.from);
    link = &arc.next;
  }
}

// From the newest state to the oldest, so that a state is looked at when everything behind it is
// known. Then those that are kept move down, from the oldest to the newest.
void SearchLattice::Sweep() {
  if (nbrStates() == 0) return;
  Keep(kStart);
  const ArcId firstSweptArc = CountArcsBefore(firstSwept_);
  // If memory runs out, it does so before anything has changed.
  const std::size_t nbrArcs = arcs_.size() - firstSweptArc;
  if (newIds_.size() < nbrStates()) newIds_.resize(nbrStates());
  keptStates_.Clear();
  keptStates_.MakeRoom(nbrStates() - firstSwept_);
  keptArcs_.Clear();
  keptArcs_.MakeRoom(nbrArcs);
  const bool hasAlignments = !alignments_.empty();
  if (hasAlignments) {
    alignments_.resize(arcs_.size());
    keptAlignments_.resize(nbrArcs);
  }

  kept_.ForEachFrom(firstSwept_, [&](StateId id) {
    keptStates_.Add(id);
    DropArcs(id);
  });

  StateId nextId = firstSwept_;
  for (const StateId id : keptStates_ | std::views::reverse) {
    newIds_[id] = nextId;
    // Going from old to new, the new number is never above the old one, so this overwrites no
    // state that is still to be moved.
    State& state = states_[nextId++] = states_[id];
    ArcId* link = &state.firstArc;
    while (*link != kNone) {
      const auto place = static_cast<ArcId>(keptArcs_.size());
      // The link gets the new arc id and yields the old one. The copied arc still holds its old
      // `next`, which the following round replaces in the same way.
      const ArcId arcId = std::exchange(*link, firstSweptArc + place);
      if (hasAlignments) alignments_[arcId].swap(keptAlignments_[place]);
      keptArcs_.Add(arcs_[arcId]);
      Arc& arc = keptArcs_[place];
      arc.from = NewIdOf(arc.from);
      link = &arc.next;
    }
  }
  states_.Resize(nextId);
  std::ranges::copy(keptArcs_, arcs_.begin() + firstSweptArc);
  arcs_.Resize(firstSweptArc + keptArcs_.size());
  if (hasAlignments) {
    std::swap_ranges(alignments_.begin() + firstSweptArc,
                     alignments_.begin() + static_cast<std::ptrdiff_t>(arcs_.size()),
                     keptAlignments_.begin());
    // Cuts off what dropped arcs left behind, or new arcs with these ids would inherit it.
    alignments_.resize(arcs_.size());
  }

  for (StateId& id : addedSince_) {
    if (id <= firstSwept_) continue;
    const auto older = std::ranges::lower_bound(keptStates_, id, std::greater_equal());
    // The state itself may be gone, so the kept older ones are counted. With firstSwept_ 100, kept
    // states 140, 120 and 100, and id 130, two are older: the result is 102, the new number of
    // 140.
    id = firstSwept_ + static_cast<StateId>(keptStates_.end() - older);
  }
  std::fill_n(addedSince_, std::countr_zero(nbrSweeps_) + 1, nbrStates());
  for (StateId& id : ends_) id = NewIdOf(id);
}

bool SearchLattice::Close() {
  ends_.clear();
  // Has to run before Sweep, which adds the start and all states on the way to the named ones to
  // the same set.
  kept_.ForEachFrom(0, [&](StateId id) { ends_.push_back(id); });
  return !ends_.empty();
}

}  // namespace tessal
