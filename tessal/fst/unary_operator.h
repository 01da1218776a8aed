// The base of FSTs that show another FST in a changed form.
#pragma once

#include <cstdint>
#include <utility>

#include "tessal/fst/fst.h"

namespace tessal::fst {

// Answers everything but FetchState from the source. A subclass overrides what it changes; one that
// changes flags or final weights must answer GetStateFlags and GetFinalStateWeight to match.
//
// Most operators fetch, rewrite and test:
//
//   FSTState MyOperator::FetchState(StateId id, FSTQuery query) {
//     FSTState state = source().FetchState(id, kQueryAny);
//     if (!state) return {};
//     FSTStateDraft draft(std::move(state));
//     for (FSTArc& arc : draft.Arcs()) ...
//     return std::move(draft).Finish(query);
//   }
class FSTUnaryOperator : public FST {
 public:
  StateId GetInitialStateId() override { return source_->GetInitialStateId(); }
  // GetStateFlags stays the base's, which fetches the state from this operator.
  Weight GetFinalStateWeight(StateId id) override { return source_->GetFinalStateWeight(id); }
  StateId GetMaxStateId() override { return source_->GetMaxStateId(); }
  std::uint32_t GetMaxBranchFactor() override { return source_->GetMaxBranchFactor(); }
  void Reset() override { source_->Reset(); }
  std::uint32_t GetMaxNbrComponentFsts() override { return 1; }
  FST* BorrowComponentFst(std::uint32_t index) override {
    return index == 0 ? source_.get() : nullptr;
  }
  FSTMemoryInfo GetMemoryInfo() override { return source_->GetMemoryInfo(); }
  void SetStatePool(Ref<FSTStatePool> pool) override {
    source_->SetStatePool(pool);
    FST::SetStatePool(std::move(pool));
  }

 protected:
  // Takes pool and kind version over from the source; of its properties none is known.
  FSTUnaryOperator(std::uint32_t kindId, Ref<FST> source)
      : FST(kindId, source->statePool()), source_(std::move(source)) {
    SetKindVersion(source_->kindVersion());
  }

  FST& source() const noexcept { return *source_; }

  // `set` are known and true from now on, `cleared` known and false, `forgotten` unknown, and
  // `inherited` what the source says.
  void InheritProperties(std::uint32_t set, std::uint32_t cleared, std::uint32_t forgotten,
                         std::uint32_t inherited) noexcept {
    properties().Inherit(source_->properties(), inherited);
    properties().Forget(forgotten);
    properties().Set(cleared, false);
    properties().Set(set, true);
  }

 private:
  Ref<FST> source_;
};

}  // namespace tessal::fst
