// Turns the labels on a path through an FST grammar into what the host knows: words, tags and the
// name of the rule.
#pragma once

#include "tessal/context/ctx.h"
#include "tessal/result/hypothesis.h"

namespace tessal {

class FstHypInfo final : public IHypothesisTransform {
 public:
  // REQUIRES: the context that the host knows; it must outlive this.
  explicit FstHypInfo(ICtx& context) : context_(context) {}

  void Transform(NBestHypothesis& hypothesis) override;

 private:
  ICtx& context_;
};

}  // namespace tessal
