// From the states of an FST to those that took their place.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>

#include "tessal/fst/arc.h"

namespace tessal {

using StateIdMap = boost::unordered_flat_map<fst::StateId, fst::StateId>;

// States that the map doesn't have stay as they are.
inline fst::StateId Renumber(const StateIdMap& map, fst::StateId state) noexcept {
  const auto found = map.find(state);
  return found == map.end() ? state : found->second;
}

}  // namespace tessal
