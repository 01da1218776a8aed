/*
 * Counts states and arcs in the first pass, and in the second fills a builder that was given
 * exactly that much room.
 */
#include "tessal/fst/views/compact2.h"

#include "tessal/fst/stored.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

void FSTCompact2::AddState(const FSTState& state, std::uint32_t pass) {
  Count& count = counts_[pass];
  if (pass == 1) {
    // First state of the second pass: it becomes the initial one.
    if (count.states == 0) {
      builder_.Reserve(counts_[0].states, counts_[0].arcs);
      builder_.SetInitialState(state.id());
    }
    builder_.AddState(state);
  }
  ++count.states;
  count.arcs += state.Arcs().size();
}

Ref<FSTFlat> FSTCompact2::AddStateFinish() {
  if (!(counts_[0] == counts_[1])) throw InconsistentError("FST changed between two passes");
  return builder_.Finish(FSTKIND_COMPACT2);
}

}  // namespace tessal::fst
