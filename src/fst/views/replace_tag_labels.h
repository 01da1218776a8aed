// Puts a unit in the place of tags.
#pragma once

#include <vector>

#include "fst/flat.h"

namespace tessal::fst {

// A copy in which arcs that consume nothing and carry one of the given tags have become paths that
// consume the symbol, once or more, and carry nothing. All else stays.
//
//   0 --tag--> 1    becomes    0 --> 2 --symbol--> 3 --> 1,  3 --> 2
//
// Units take any number of frames by themselves, but a search that stays in one remembers only the
// best time at which it entered. Here it passes a state in each frame, and remembers them all.
Ref<FSTFlat> ReplaceTagLabels(FST& source, std::uint16_t symbol, std::vector<Label> tags);

}  // namespace tessal::fst
