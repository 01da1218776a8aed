/*
 * Puts a view that scales weights over the network it is given, and announces a new factor when
 * setting a parameter alters it.
 */
#include "context/layers/score.h"

namespace tessal {

CtxChanges CtxLayerScore::Rebuild(CtxChanges changes, CtxView& view) {
  auto scaled = scaled_;
  if ((changes & kFstChanged) != 0) {
    scaled = view.fst ? NewRef<fst::FSTScaleWeights>(view.fst) : nullptr;
  }
  // Without a new network, the existing view gets its factor in place.
  if (scaled && (changes & (kFstChanged | kScoreFactorChanged)) != 0) {
    scaled->factor = owner_.ComputeScoreFactor();
  }
  scaled_ = scaled;
  if (scaled) view.fst = std::move(scaled);
  return changes;
}

void CtxLayerScore::SetParam(ParamId id, ParamValue value) {
  const ParamValue old = owner_.AsCtx().Config().GetParam(id);
  CtxLayer::SetParam(id, value);
  try {
    if (scaled_ && owner_.ComputeScoreFactor() != scaled_->factor)
      NotifyChange(kScoreFactorChanged);
  } catch (...) {
    // The old value returns first, because Rebuild asks the owner for the factor again.
    CtxLayer::SetParam(id, old);
    NotifyChange(kScoreFactorChanged);
    throw;
  }
}

}  // namespace tessal
