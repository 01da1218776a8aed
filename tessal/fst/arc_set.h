// Sets of arcs and of state ids, which number what is in them.
#pragma once

#include <cstdint>

#include "tessal/fst/arc.h"
#include "tessal/fst/indexed_set.h"

namespace tessal::fst {

struct ArcHash {
  std::uint64_t operator()(const FSTArc& arc) const noexcept {
    return HashWords(arc.target, arc.input, arc.output, arc.weight);
  }
};
using ArcSet = IndexedSet<FSTArc, ArcHash>;

struct StateIdHash {
  std::uint64_t operator()(StateId id) const noexcept { return HashWords(id); }
};
using StateIdSet = IndexedSet<StateId, StateIdHash>;

}  // namespace tessal::fst
