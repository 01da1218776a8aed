// The best path to a unit of a phone in a tree.
//
// A token has the path's cost in its upper half, relative to the best one of the frame before, and
// in the lower half where it came from; what that means is the search's own. So the better of two
// paths is the smaller number, and no loop over units needs to branch.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "tessal/search/tree/tree_beam.h"

namespace tessal {

using TreeToken = std::int64_t;

constexpr TreeToken ToToken(TreeBeam::Cost cost, std::uint32_t origin = 0) noexcept {
  return (TreeToken{cost} << 32) + origin;
}
constexpr TreeBeam::Cost CostOf(TreeToken token) noexcept {
  return static_cast<TreeBeam::Cost>(token >> 32);
}
constexpr std::uint32_t OriginOf(TreeToken token) noexcept {
  return static_cast<std::uint32_t>(token);
}
// No path. It may grow by a score before it is looked at.
inline constexpr TreeToken kDeadToken = TreeToken{0x3FFFFFFF} << 32;

// All units of a phone, by a frame: a path stays in its unit, or comes from the one before. What
// reaches the threshold dies. `scoreOf(k)`: what the frame costs in unit k. Returns the best path.
template <class ScoreOf>
inline TreeToken AdvanceTokens(const TreeToken* before, TreeToken* after, std::size_t nbrUnits,
                               TreeToken threshold, const ScoreOf& scoreOf) {
  TreeToken best = kDeadToken;
  TreeToken previous = kDeadToken;
  for (std::size_t k = 0; k != nbrUnits; ++k) {
    const TreeToken token = std::min(before[k], previous) + ToToken(scoreOf(k));
    previous = before[k];
    after[k] = token < threshold ? token : kDeadToken;
    best = std::min(best, after[k]);
  }
  return best;
}

// What the best path in the phone costs after a frame in which it stays in its unit.
template <class ScoreOf>
inline TreeBeam::Cost GetCostOfStaying(const TreeToken* tokens, std::size_t nbrUnits,
                                       const ScoreOf& scoreOf) {
  TreeToken best = kDeadToken;
  for (std::size_t k = 0; k != nbrUnits; ++k) {
    best = std::min(best, tokens[k] + ToToken(scoreOf(k)));
  }
  return CostOf(best);
}

}  // namespace tessal
