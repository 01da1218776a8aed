// Doing without epsilon arcs where that costs nothing.
#pragma once

#include "tessal/fst/flat.h"

namespace tessal::fst {

// A copy of the source with the same paths and fewer epsilon arcs. Their weights and output labels
// pass to the arcs before or after them.
//
// An epsilon arc stays where removing it would add arcs, where two words would meet on one arc,
// where it leads across the border of a word or slot, which only the states on both sides of it
// show, and where its label is all that stands between two borders, as that of a tag does.
Ref<FSTFlat> FSTRemoveEpsilonLocal(FST& source);

}  // namespace tessal::fst
