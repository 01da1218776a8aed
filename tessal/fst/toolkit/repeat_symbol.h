// Lets what consumes a symbol go on.
#pragma once

#include <cstdint>

#include "tessal/fst/flat.h"

namespace tessal::fst {

// A copy in which arcs that consume the symbol and carry nothing have become paths that consume it
// once or more. All else stays.
//
//   0 --symbol--> 1    becomes    0 --> 2 --symbol--> 3 --> 1,  3 --> 2
//
// Units take any number of frames by themselves, but a search that stays in one remembers only the
// best time at which it entered. Here it passes a state in each frame, and remembers them all.
Ref<FSTFlat> FSTRepeatSymbol(FST& source, std::uint16_t symbol);

}  // namespace tessal::fst
