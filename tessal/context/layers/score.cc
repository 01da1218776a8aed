#include "tessal/context/layers/score.h"

namespace tessal {

CtxChanges CtxLayerScore::Rebuild(CtxChanges changes, CtxView& view) {
  if ((changes & kFstChanged) != 0) {
    scaled_ =
        view.fst ? NewRef<fst::FSTScaleWeights>(view.fst, owner_.ComputeScoreFactor()) : nullptr;
  }
  if (scaled_) view.fst = scaled_;
  return changes;
}

void CtxLayerScore::SetParam(ParamId id, ParamValue value) {
  const ParamValue old = owner_.AsCtx().Config().GetParam(id);
  CtxLayer::SetParam(id, value);
  if (!scaled_) return;
  try {
    const std::int32_t factor = owner_.ComputeScoreFactor();
    if (scaled_->factor == factor) return;
    scaled_->factor = factor;
    owner_.NoteChange();
  } catch (...) {
    CtxLayer::SetParam(id, old);
    throw;
  }
}

}  // namespace tessal
