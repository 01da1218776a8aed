// Checks that the window of a calculator does not show in its scores.
#pragma once

#include <cstdint>
#include <string>

#include "tessal/distance/model/ac_mod.h"

namespace tessal::testing {

// Scores a random walk over random frames (steps, jumps, the same frame again, forward and
// backward, recording and not, with changing frame values, and with other vectors under the same
// index) in windows of 1 to 24 frames, and compares each score, also of frames that lie ahead, with
// that of the frame scored alone. Returns the first difference in words; empty when there is none.
//
// For models whose scores don't depend on earlier frames: type 1, and plain mixtures in mode 0.
std::string CompareWindowsWithSingleFrames(const Ref<AcMod>& model, std::uint32_t seed);

}  // namespace tessal::testing
