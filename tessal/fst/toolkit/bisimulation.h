// Which states of an FST are the same but for their ids.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/flat.h"

namespace tessal::fst {

// Puts the states into the fewest classes such that two states of one class have the same flags and
// final weight, and for each arc of the one the other has an arc with the same labels and weight to
// the same class. Equal arcs of one state count once.
//
// The simple way is to begin with one class, and to split every class whose states differ in what
// their arcs say or lead to, until nothing changes. That takes as many rounds as the longest chain
// has states, and looks at everything in each. So instead
//
//  - a state is looked at again only after one of its targets has moved to another class. Such
//    states are marked, and stand at the end of their class;
//  - of the parts of a split class the largest stays the class, and only the states of the others
//    move. So a state moves at most log2(n) times, and the whole takes O(m log n) steps for m arcs,
//    as long as no state has very many of them.
class Bisimulation {
 public:
  // REQUIRES: the states have the ids 0, 1, 2, ..., as FSTCompact gives them.
  explicit Bisimulation(FSTFlat& fst);

  std::uint32_t ClassOf(StateId state) const noexcept { return classOf_[state]; }

 private:
  // The states order_[begin] to order_[end - 1], of which those from firstMarked on are marked.
  struct Class {
    std::uint32_t begin;
    std::uint32_t firstMarked;
    std::uint32_t end;
  };
  struct Arc {
    std::uint32_t labels;  // stands for input, output and weight
    StateId target;
  };
  // What tells a state from others: a span of words_.
  struct Signature {
    StateId state;
    std::uint32_t begin;
    std::uint32_t end;
  };

  void ReadArcs(FSTFlat& fst);
  void ListSources();
  void Mark(StateId state);
  void Split(std::uint32_t index);
  void FindParts(const Class& from);
  void SortMarkedStates(const Class& from);
  void Sign(StateId state);
  std::span<const std::uint64_t> Words(const Signature& signature) const noexcept {
    return std::span(words_).subspan(signature.begin, signature.end - signature.begin);
  }

  std::vector<std::uint32_t> heads_;  // of each state: stands for its flags and final weight
  std::vector<Arc> arcs_;             // of state s from firstArc_[s] on
  std::vector<std::size_t> firstArc_;
  std::vector<StateId> sources_;  // of the arcs into state s from firstSource_[s] on
  std::vector<std::size_t> firstSource_;

  std::vector<std::uint32_t> classOf_;
  std::vector<Class> classes_;
  std::vector<StateId> order_;          // the states, class by class
  std::vector<std::uint32_t> placeOf_;  // in order_
  std::vector<std::uint32_t> toSplit_;  // classes with marked states

  // For Split.
  std::vector<Signature> signatures_;
  std::vector<std::uint64_t> words_;
  std::uint32_t nbrLikeUnmarked_ = 0;
  std::vector<Class> parts_;
  std::vector<StateId> moved_;
};

}  // namespace tessal::fst
