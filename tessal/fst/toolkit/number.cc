/*
 * Counts the paths from each state to an end and writes the count of an arc's target into its
 * output. States come in the order in which a depth-first search finishes them, so the count of a
 * target is ready before an arc to it needs it. That holds only without cycles, which are refused
 * first.
 */
#include "tessal/fst/toolkit/number.h"

#include <cstddef>
#include <cstdint>
#include <vector>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/toolkit/compact.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

Ref<FSTFlat> FSTNumber(FST& source) {
  Ref<FSTFlat> copy = FSTCompact(source);
  const FSTTopoSort order = SortTopologically(*copy);
  if (order.isCyclic) throw DataError("Cannot number the paths of a cyclic FST");

  std::vector<std::uint64_t> nbrPaths(order.finished.size());  // from each state
  for (const StateId id : order.finished) {
    const bool isFinal = (copy->GetStateFlags(id) & FSTFlagStateIsFinal) != 0;
    // The path that ends here counts too, unless its final weight blocks it.
    nbrPaths[id] = isFinal && copy->GetFinalStateWeight(id) != kWeightBlocked ? 1 : 0;
    for (FSTArc& arc : copy->EditArcs(id)) {
      const bool canBeTaken = arc.weight != kWeightBlocked && arc.target != kNoState;
      const std::uint64_t count = canBeTaken ? nbrPaths[arc.target] : 0;
      // Fits a label, as the target has passed the check below.
      arc.output = static_cast<Label>(count);
      nbrPaths[id] += count;
    }
    // Larger numbers would be taken for FST_LABEL_EPSILON and its like.
    if (nbrPaths[id] >= FST_LABEL_EPSILON) throw LimitError("Too many paths in FST");
  }
  return copy;
}

}  // namespace tessal::fst
