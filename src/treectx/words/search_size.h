// How many hypotheses the search of a word tree should follow at a time.
#pragma once

#include <cstdint>

#include "treectx/words/word_tree.h"

namespace tessal {

class HMMDict;

// Grows with the number of ways that lead through the next few units behind the widest branches.
// Costs a look at every node, and more for wide ones.
std::uint32_t EstimateSearchSize(const WordTree& tree, const HMMDict& dictionary);

}  // namespace tessal
