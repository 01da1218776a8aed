// Makes the weights of a grammar count more or less beside the acoustic scores.
#pragma once

#include "tessal/context/layers/ctx_layer.h"
#include "tessal/fst/views/scale_weights.h"

namespace tessal {

class CtxLayerScore final : public CtxLayer {
 public:
  CtxLayerScore(CtxLink& inner, ICtxLayerOwner& owner) : CtxLayer(inner), owner_(owner) {}

  // Whatever decides about the factor takes effect at once; when it can't, it keeps its old value.
  void SetParam(ParamId id, ParamValue value) override;

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges) override { return Restoring(scaled_); }

  ICtxLayerOwner& owner_;
  Ref<fst::FSTScaleWeights> scaled_;
};

}  // namespace tessal
