// From the labels of search networks to the units that they stand for.
#pragma once

#include <cstdint>

#include "tessal/distance/phones/context_units.h"
#include "tessal/fst/arc.h"

namespace tessal::fst {

// Labels with the top bit set are no entries of the dictionary: they give `unitOfOthers`. An entry
// without a unit gives ContextUnits::kNoPhone.
inline std::uint16_t UnitOfLabel(const ContextUnits& units, Label label,
                                 std::uint16_t unitOfOthers) {
  return SignedLabel(label) < 0 ? unitOfOthers : units.GetCentreUnit(label & 0xFFFF);
}

}  // namespace tessal::fst
