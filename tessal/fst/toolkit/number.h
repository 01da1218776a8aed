// Numbering the paths of an FST, so that each has an id of its own.
#pragma once

#include "tessal/fst/flat.h"

namespace tessal::fst {

// A copy of the source in which the output label of each arc is the number of ways to go on from
// it: of the paths that begin with the arc and end in a final state. Whoever walks along a path and
// adds up the labels of the arcs passed over gets the path's place among all paths.
//
//   0 -a:2-> 1 (final) -b:1-> 2 (final)      accepts a and ab
//
// Throws a DataError when the FST has a cycle, and a LimitError when a number doesn't fit a label.
Ref<FSTFlat> FSTNumber(FST& source);

}  // namespace tessal::fst
