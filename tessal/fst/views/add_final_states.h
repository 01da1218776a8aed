// Lets paths end in more states than they do in the source.
//
// It is for hosts that make a grammar of the beginnings of another one's phrases, once and for all.
// Grammars that change between utterances have an FSTPartial.
#pragma once

#include <vector>

#include "tessal/fst/arc_set.h"
#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// Makes given states final, with the weight that they have (0 when it was blocked), and gives one
// designated state more epsilon arcs. The designated state doesn't become final, even when it is
// among the others.
class FSTAddFinalStates final : public FSTUnaryOperator {
 public:
  // `epsilonState` may be kNoState. REQUIRES: `extraArcs` are epsilon arcs.
  FSTAddFinalStates(Ref<FST> source, const std::vector<StateId>& finalStates, StateId epsilonState,
                    std::vector<FSTArc> extraArcs);

  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override { return FST::GetFinalStateWeight(id); }
  std::uint32_t GetMaxBranchFactor() override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  bool HasExtraArcs(StateId id) const noexcept {
    return id == epsilonState_ && !extraArcs_.empty();
  }
  bool BecomesFinal(StateId id) const {
    return id != epsilonState_ && finalStates_.Find(id) != finalStates_.kNone;
  }

  StateIdSet finalStates_;
  StateId epsilonState_;
  std::vector<FSTArc> extraArcs_;
};

}  // namespace tessal::fst
