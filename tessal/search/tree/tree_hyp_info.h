// Completes hypotheses from a word list: the texts and the user ids of their words.
#pragma once

#include "tessal/context/ctx.h"
#include "tessal/result/hypothesis.h"

namespace tessal {

class TreeHypInfo final : public IHypothesisTransform {
 public:
  // `context` must outlive this.
  explicit TreeHypInfo(ICtx& context) : context_(context) {}

  // The label of a word, its number in the list, becomes the low half of its user id. So each
  // hypothesis is completed once.
  void Transform(NBestHypothesis& hypothesis) override {
    for (NBestItem& item : hypothesis.items) {
      item.text = context_.FetchString(item.label);
      item.userId = context_.GetUserId(item.label);
      item.label = item.userId.low;
    }
  }

 private:
  ICtx& context_;
};

}  // namespace tessal
