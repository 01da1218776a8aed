// How many hypotheses the search of a tree of pronunciations should follow at a time.
#pragma once

#include <cstdint>

#include "tessal/treectx/prefix_tree.h"

namespace tessal {

class HMMDict;

// Grows with the number of ways that lead through the next few units behind the widest branches.
// Costs a look at every node, and more for wide ones. The entries of leaves don't matter. Phones
// that don't know their neighbours are harder to tell apart.
std::uint32_t EstimateSearchSize(const PrefixTree& tree, const HMMDict& dictionary,
                                 bool knowsNeighbours);

}  // namespace tessal
