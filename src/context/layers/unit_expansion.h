// Has any speech recognised in some slots of a grammar, for a later search that knows better.
#pragma once

#include <vector>

#include "context/layers/ctx_layer.h"
#include "fst/flat.h"

namespace tessal {

// Shows a copy of the network in which the tags of the given slots have become a unit: speech
// between pauses.
class CtxLayerUnitExpansion final : public CtxLayer {
 public:
  // `model` must live as long as the layer.
  CtxLayerUnitExpansion(CtxLink& inner, const AcMod& model) : CtxLayer(inner), model_(model) {}

  // Takes effect at once; when it can't, the former slots stay. DataError when the model has no
  // unit for speech.
  void SetSlotIds(std::vector<fst::Label> slots);

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges) override { return Restoring(flat_); }
  HMMDict::EntryId GetSpeechUnitEntry(HMMDict& dict) const;

  const AcMod& model_;
  std::vector<fst::Label> slots_;
  Ref<fst::FSTFlat> flat_;
};

}  // namespace tessal
