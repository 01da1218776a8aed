// The form in which stored formats take an FST.
#pragma once

#include "tessal/fst/flat.h"

namespace tessal::fst {

// A copy of the source with the same paths, in which the arcs are sorted and no final state has a
// weight: some formats can't store one.
//
// A final weight moves to the arcs that enter its state, and the arcs that leave the state give it
// back:
//
//   0 -a/1-> 1 (final/5) -b/7-> 2 (final)   becomes   0 -a/6-> 1 (final) -b/2-> 2 (final)
//
// No arc enters a path before the initial state. When that one is final and has a weight, it gets
// an epsilon arc with the weight to a new final state instead.
//
// Weights may be negative afterwards, as that of b would be with 3 instead of 7. Formats that can't
// store those say what they make of them.
//
// All other weights stay where they are. Moving them too, towards the initial state, would help a
// search to prune, but falsify the paths that come into being later, when something is injected
// between two states.
Ref<FSTFlat> FSTNormalize(FST& source);

}  // namespace tessal::fst
