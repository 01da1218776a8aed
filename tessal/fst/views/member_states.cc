/*
 * Translates labels and hands out state ids for FSTs that show several others as one. IdOf numbers
 * a member's states in the order in which they are met, and Renumber calls it for each arc that
 * leads somewhere.
 */
#include "tessal/fst/views/member_states.h"

#include <algorithm>

#include "tessal/fst/depth_first.h"
#include "tessal/platform/error.h"

namespace tessal::fst {

Label LabelMap::Input(Label label) const {
  if (units.empty() || !IsWordLabel(label)) return label;
  // With units {0, 40, 41}, label 2 becomes 41 and label 3 throws.
  if (label >= units.size()) throw InconsistentError("Unit label without HMM dictionary entry");
  return units[label];
}

void LabelMap::Apply(FSTStateDraft& draft) const {
  if (ChangesNothing()) return;
  for (FSTArc& arc : draft.Arcs()) {
    arc.input = Input(arc.input);
    arc.output = Output(arc.output);
  }
}

StateId MemberStates::IdOf(const State& state) {
  if (first_ == kNoState) first_ = FirstFreeStateId(host_);
  const std::uint32_t index = states_.FindOrAdd(state).first;
  if (index >= std::min(kMostStates, kNoState - first_)) throw LimitError("Too many FST states");
  return first_ + index;
}

void MemberStates::Renumber(FSTStateDraft& draft, std::uint32_t member) {
  for (FSTArc& arc : draft.Arcs()) {
    if (arc.target != kNoState) arc.target = IdOf({member, arc.target});
  }
}

void MemberStates::Clear() noexcept {
  // The next IdOf asks the host again for its first free id.
  first_ = kNoState;
  states_.Clear();
}

}  // namespace tessal::fst
