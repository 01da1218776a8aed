// How large the network of a grammar can become, without making it.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/fst/compiler/grammar_record.h"

namespace tessal::fst {

struct NetworkSize {
  // A bound: tails that several states of the grammar share are counted for each of them.
  std::uint32_t maxStateId = 0;
  std::uint32_t maxBranchFactor = 0;
};

// Walks through the grammar from its initial state and from `entryStates`, and through the tree of
// pronunciations of every state.
NetworkSize MeasureNetwork(const GrammarSource& source, std::span<const StateId> entryStates,
                           bool tagArcs);

}  // namespace tessal::fst
