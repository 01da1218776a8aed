// A copy of an FST that takes as little room as it can and may be changed in place.
#pragma once

#include "tessal/fst/flat.h"

namespace tessal::fst {

// All states that can be reached, numbered 0, 1, 2, ... as a depth-first walk meets them, so that
// the initial state is 0 and arrays by id have no gaps. Arcs to states that the source doesn't have
// lead to kNoState.
Ref<FSTFlat> FSTCompact(FST& source);

}  // namespace tessal::fst
