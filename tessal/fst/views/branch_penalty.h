// Makes words cost more where there are many to choose from.
#pragma once

#include "tessal/fst/views/rewrite_operator.h"

namespace tessal::fst {

// All labelled arcs of a state get the same weight in place of their own: about 20 ln(n), where n
// is the number of choices. Ending in a final state is one of them and costs the same. Epsilon arcs
// and arcs without label keep their weight and don't count; nor do blocked ones, which are none to
// choose and stay blocked.
class FSTBranchPenalty final : public FSTRewriteOperator {
 public:
  enum class LabelSide { Output, Input };

  // `side` tells which label of an arc must be there for the arc to count; `percent` is the share
  // of the penalty that is applied.
  explicit FSTBranchPenalty(Ref<FST> source, LabelSide side = LabelSide::Output,
                            std::uint32_t percent = 100);

  Weight GetFinalStateWeight(StateId id) override { return FST::GetFinalStateWeight(id); }
  FSTMemoryInfo GetMemoryInfo() override;

  // The whole penalty of `choices` choices: 20 ln(choices), at most 1 less below 65536 choices.
  // REQUIRES: choices > 0.
  static std::uint32_t Penalty(std::uint32_t choices) noexcept;

 private:
  bool IsChoice(const FSTArc& arc) const noexcept;
  bool Concerns(const FSTState&) const override { return true; }
  void Rewrite(FSTStateDraft& draft) const override;

  LabelSide side_;
  std::uint32_t percent_;
};

}  // namespace tessal::fst
