// Slow and obvious judges of FSTs. They use nothing but FetchState, so they share no mistake with
// the code that they judge.
#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

#include "tessal/fst/fst.h"

namespace tessal::fst {

// Empty when the two FSTs are equal from their initial states on; else where they differ. State ids
// and the order of arcs don't matter; flags, final weights of final states, labels, weights and the
// number of states do.
//
//   ASSERT_EQ(DifferenceOf(*expected, *actual), "");
std::string DifferenceOf(FST& expected, FST& actual);

// The least number of states that an FST with the same arcs, flags and weights can have, found by
// splitting the states into classes until none can be told apart by their arcs. Equal arcs of one
// state count once. An FST that is deterministic and has its weights pushed has no smaller equal.
std::size_t CountDistinctStates(FST& fst);

// A path from the initial state to a final one.
struct FSTPath {
  std::vector<Label> input;   // without FST_LABEL_EPSILON
  std::vector<Label> output;  // only words and tags
  std::int64_t weight = 0;    // of all arcs and the final state

  friend auto operator<=>(const FSTPath&, const FSTPath&) = default;
  friend std::ostream& operator<<(std::ostream& to, const FSTPath& path);
};

// All paths with up to `maxLength` input labels, sorted; equal ones as often as they occur. Left
// out are paths with a blocked arc, and those that come back to a state without an input label
// between. Throws std::runtime_error when there are more than `maxPaths`.
std::vector<FSTPath> ListPaths(FST& fst, std::size_t maxLength, std::size_t maxPaths = 200000);

}  // namespace tessal::fst
