// Makes all weights of an FST count more or less.
#pragma once

#include "tessal/fst/views/rewrite_operator.h"

namespace tessal::fst {

class FSTScaleWeights final : public FSTRewriteOperator {
 public:
  // This factor leaves all weights as they are, half of it halves them.
  static constexpr std::int32_t kOne = 128;

  explicit FSTScaleWeights(Ref<FST> source, std::int32_t factor = kOne);

  Weight GetFinalStateWeight(StateId id) override;
  FSTMemoryInfo GetMemoryInfo() override;

  // Negative ones turn costs into gains. May be changed at any time; counts for the states that are
  // fetched afterwards.
  std::int32_t factor;

 private:
  // Rounds down. What is blocked stays blocked, and nothing else becomes so.
  Weight Scale(Weight weight) const noexcept;
  bool Concerns(const FSTState&) const override { return factor != kOne; }
  void Rewrite(FSTStateDraft& draft) const override;
};

}  // namespace tessal::fst
