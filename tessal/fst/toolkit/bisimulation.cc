/*
 * Sorts the states of an FST into classes whose states have the same flags, final weight and arcs,
 * an arc counting by its labels and the class of its target. All states start in one class, and
 * the classes in toSplit_ are split until none is left. Each class is a range of order_, whose
 * inverse is placeOf_; its marked states, those whose signature may have changed, stand at the end
 * of the range. Split marks the sources of all states that get a new class, which can put further
 * classes into toSplit_.
 */
#include "tessal/fst/toolkit/bisimulation.h"

#include <algorithm>
#include <numeric>
#include <tuple>
#include <utility>

#include "tessal/fst/indexed_set.h"

namespace tessal::fst {
namespace {

// Numbers tuples of words as they come.
struct Words3 {
  std::uint32_t a, b, c;
  friend bool operator==(const Words3&, const Words3&) = default;
};
using Words3Set =
    IndexedSet<Words3, decltype([](const Words3& w) { return HashWords(w.a, w.b, w.c); })>;

}  // namespace

Bisimulation::Bisimulation(FSTFlat& fst)
    : classOf_(fst.NbrStates()), order_(fst.NbrStates()), placeOf_(fst.NbrStates()) {
  ReadArcs(fst);
  ListSources();
  if (order_.empty()) return;
  std::iota(order_.begin(), order_.end(), 0u);
  std::iota(placeOf_.begin(), placeOf_.end(), 0u);
  // Nothing has been compared yet, so firstMarked is 0 and all states count as marked.
  classes_.push_back({0, 0, fst.NbrStates()});
  toSplit_.push_back(0);
  while (!toSplit_.empty()) {
    const std::uint32_t next = toSplit_.back();
    toSplit_.pop_back();
    Split(next);
  }
}

void Bisimulation::ReadArcs(FSTFlat& fst) {
  Words3Set heads;
  Words3Set labels;
  firstArc_.push_back(0);
  for (StateId id = 0; id < fst.NbrStates(); ++id) {
    const FSTState state = fst.FetchState(id, kQueryAny);
    const Weight finalWeight = state.IsFinal() ? state.finalWeight() : 0;
    heads_.push_back(
        heads.FindOrAdd(Words3{state.flags(), static_cast<std::uint32_t>(finalWeight), 0}).first);
    for (const FSTArc& arc : state.Arcs()) {
      // One number for the three words, so that Sign can pack it into 64 bits together with a
      // class.
      const Words3 words{arc.input, arc.output, static_cast<std::uint32_t>(arc.weight)};
      arcs_.push_back({labels.FindOrAdd(words).first, arc.target});
    }
    firstArc_.push_back(arcs_.size());
  }
}

void Bisimulation::ListSources() {
  const std::size_t nbrStates = order_.size();
  // If three states have 2, 0 and 1 sources, the sums are 0 0 2 2 3, and filling the list turns
  // them into 0 2 2 3 3: the sources of s then lie from entry s up to entry s + 1.
  firstSource_.resize(nbrStates + 2);
  for (const Arc& arc : arcs_) {
    if (arc.target < nbrStates) ++firstSource_[arc.target + 2];
  }
  std::partial_sum(firstSource_.begin(), firstSource_.end(), firstSource_.begin());
  sources_.resize(firstSource_.back());
  for (StateId state = 0; state < nbrStates; ++state) {
    for (std::size_t i = firstArc_[state]; i < firstArc_[state + 1]; ++i) {
      // While the list is filled, entry s + 1 says where the next source of s goes.
      if (arcs_[i].target < nbrStates) sources_[firstSource_[arcs_[i].target + 1]++] = state;
    }
  }
}

void Bisimulation::Mark(StateId state) {
  Class& from = classes_[classOf_[state]];
  const std::uint32_t place = placeOf_[state];
  // A state that is marked already must not move again, and one alone in its class can't be split
  // off.
  if (place >= from.firstMarked || from.end - from.begin == 1) return;
  // The first mark queues the class, so it stands in toSplit_ only once.
  if (from.firstMarked == from.end) toSplit_.push_back(classOf_[state]);
  const StateId other = order_[--from.firstMarked];
  std::swap(order_[place], order_[from.firstMarked]);
  std::swap(placeOf_[state], placeOf_[other]);
}

void Bisimulation::Sign(StateId state) {
  const auto begin = static_cast<std::uint32_t>(words_.size());
  words_.push_back(heads_[state]);
  for (std::size_t i = firstArc_[state]; i < firstArc_[state + 1]; ++i) {
    const Arc& arc = arcs_[i];
    const std::uint32_t target = arc.target < classOf_.size() ? classOf_[arc.target] : kNoState;
    words_.push_back(std::uint64_t{arc.labels} << 32 | target);
  }
  // The head stays in front. Arcs are sorted and doubles dropped, because neither their order nor
  // a second arc with the same labels into the same class makes a difference.
  const auto first = words_.begin() + begin + 1;
  std::sort(first, words_.end());
  words_.erase(std::unique(first, words_.end()), words_.end());
  signatures_.push_back({state, begin, static_cast<std::uint32_t>(words_.size())});
}

// Brings together what is equal: first the marked states that are like the unmarked ones, then the
// others, part by part.
void Bisimulation::SortMarkedStates(const Class& from) {
  signatures_.clear();
  words_.clear();
  for (std::uint32_t i = from.firstMarked; i < from.end; ++i) Sign(order_[i]);
  auto others = signatures_.begin();
  if (from.firstMarked != from.begin) {
    // The unmarked states are all alike.
    Sign(order_[from.begin]);
    // Serves only for comparison: signatures_ must keep one entry for each marked state, as the
    // loop below counts on it.
    const Signature unmarked = signatures_.back();
    signatures_.pop_back();
    others = std::partition(signatures_.begin(), signatures_.end(), [&](const Signature& marked) {
      return std::ranges::equal(Words(marked), Words(unmarked));
    });
  }
  std::sort(others, signatures_.end(), [this](const Signature& a, const Signature& b) {
    return std::ranges::lexicographical_compare(Words(a), Words(b));
  });
  for (std::uint32_t i = from.firstMarked; i < from.end; ++i) {
    order_[i] = signatures_[i - from.firstMarked].state;
    placeOf_[order_[i]] = i;
  }
  nbrLikeUnmarked_ = static_cast<std::uint32_t>(others - signatures_.begin());
}

void Bisimulation::FindParts(const Class& from) {
  parts_.clear();
  const std::uint32_t firstOther = from.firstMarked + nbrLikeUnmarked_;
  // For a class from 0 to 10 with firstMarked 6 and one marked state like the unmarked ones, this
  // part is 0 to 7. If the other three have signatures A, B, B, the loop adds 7 to 8 and 8 to 10.
  if (firstOther != from.begin) parts_.push_back({from.begin, firstOther, firstOther});
  for (std::uint32_t i = firstOther; i < from.end; ++i) {
    const std::size_t at = i - from.firstMarked;
    // When the whole class was marked, `at` is 0 here and there is no signature before it.
    if (i == firstOther ||
        !std::ranges::equal(Words(signatures_[at - 1]), Words(signatures_[at]))) {
      parts_.push_back({i, i, i});
    }
    parts_.back().firstMarked = parts_.back().end = i + 1;
  }
}

void Bisimulation::Split(std::uint32_t index) {
  const Class from = classes_[index];
  SortMarkedStates(from);
  FindParts(from);
  // The largest part keeps the old number, so the sources of its states needn't be signed again. A
  // state that moves lands in a part at most half as large as its class; among 1000 states none
  // moves more than 9 times.
  std::swap(parts_[0], *std::ranges::max_element(
                           parts_, {}, [](const Class& part) { return part.end - part.begin; }));
  classes_[index] = parts_[0];
  moved_.clear();
  for (std::size_t i = 1; i < parts_.size(); ++i) {
    for (std::uint32_t k = parts_[i].begin; k < parts_[i].end; ++k) {
      classOf_[order_[k]] = static_cast<std::uint32_t>(classes_.size());
      moved_.push_back(order_[k]);
    }
    classes_.push_back(parts_[i]);
  }
  // Has to wait until here: Mark swaps states in order_, which the loop above walks through, and
  // needs the new classes in place.
  for (const StateId state : moved_) {
    for (std::size_t i = firstSource_[state]; i < firstSource_[state + 1]; ++i) Mark(sources_[i]);
  }
}

}  // namespace tessal::fst
