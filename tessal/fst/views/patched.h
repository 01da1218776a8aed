// A grammar with a patch laid over it.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/fst/unary_operator.h"

namespace tessal::fst {

// Some states of the base are replaced by states of the patch, which may lead to new ones. The
// state k of the patch has the id `firstId` + k here, and the patch's arcs lead to ids of this FST:
// below `firstId` to the base, from there on to the patch. A base can itself be patched.
//
// A replacement can be a delta: its arcs and flags are added to what the state has in the base. It
// says so with the arc kDeltaArc, which leads nowhere.
class FSTPatched final : public FSTUnaryOperator {
 public:
  struct Replacement {
    StateId state;     // of the base
    StateId replaced;  // by this state of the patch
  };
  // DataError when the states in `map` aren't in ascending order, or not in the base.
  FSTPatched(Ref<FST> base, Ref<FST> patch, StateId firstId, std::vector<Replacement> map);

  static constexpr FSTArc kDeltaArc{kNoState, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0};
  static bool HasDeltaArcs(const FSTState& state) noexcept;
  // `state` with all that `delta` adds. The result is a delta when `state` is one.
  static FSTState MergeStates(const FSTState& state, const FSTState& delta);

  FSTState FetchState(StateId id, FSTQuery query) override;
  std::uint32_t GetStateFlags(StateId id) override;
  Weight GetFinalStateWeight(StateId id) override;
  StateId GetMaxStateId() override;
  std::uint32_t GetMaxBranchFactor() override;
  void Reset() override;
  // The base, then the patch.
  std::uint32_t GetMaxNbrComponentFsts() override { return 2; }
  FST* BorrowComponentFst(std::uint32_t index) override;
  FSTMemoryInfo GetMemoryInfo() override;

 private:
  // The state of the patch that stands for `id`; kNoState when the base has it.
  StateId FindInPatch(StateId id) const noexcept;

  Ref<FST> patch_;
  StateId firstId_;
  std::vector<Replacement> map_;
};

}  // namespace tessal::fst
