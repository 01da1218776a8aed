// Making FSTs smaller without changing what they accept.
#pragma once

#include "tessal/fst/flat.h"

namespace tessal::fst {

// A copy of the source in which states that can't be told apart are one, and equal arcs of a state
// too. It has the same paths but for duplicates, and keeps flags, final weights, labels and weights
// as they are. Its states are numbered 0, 1, 2, ... from the initial one on.
//
// States that differ only in how a path's weight or output is spread over its arcs are not merged.
// Any FST will do; it may be cyclic and have several arcs with the same labels from a state.
Ref<FSTFlat> FSTMinimize(FST& source);

}  // namespace tessal::fst
