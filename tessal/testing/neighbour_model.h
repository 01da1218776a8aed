// A model whose phones sound different beside other phones, for tests of what tells them their
// neighbours.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/model/ac_mod.h"

namespace tessal::testing {

// Each letter is a phone with a unit of its own for every four kinds of phones before it and behind
// it. The pause "." comes first, as phone 0, and sounds like "#" between words; "..." is any
// speech.
Ref<AcMod> LoadNeighbourModel(std::string_view letters, std::uint16_t wordPenalty = 0,
                              std::uint16_t scoreShift = 0);

// Adds sounds that no phone has, until there is room for no more than `nbrLeft` others.
void FillUp(HMMDict& dictionary, std::size_t nbrLeft = 0);

}  // namespace tessal::testing
