// Has any speech recognised in some slots of a grammar, for a later search that knows better.
#pragma once

#include <optional>
#include <vector>

#include "tessal/context/layers/ctx_layer.h"
#include "tessal/fst/flat.h"

namespace tessal {

// Shows a copy of the network in which the tags of the given slots have become a unit: speech
// between pauses. The copy is made by RefreshGuests(), when anything has changed since then.
class CtxLayerUnitExpansion final : public CtxLayer {
 public:
  // `model` must live as long as the layer. AddLayer throws a DataError when it has no unit for
  // speech.
  CtxLayerUnitExpansion(CtxLink& inner, const AcMod& model) : CtxLayer(inner), model_(model) {}

  void SetSlotIds(std::vector<fst::Label> slots);
  void RefreshGuests() override;

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges) override { return Restoring(speech_); }
  HMMDict::EntryId GetSpeechUnitEntry(HMMDict& dict) const;

  const AcMod& model_;
  std::vector<fst::Label> slots_;
  HMMDict::EntryId speech_ = 0;
  std::optional<std::uint64_t> copiedChange_;  // the last one that the copy shows
};

}  // namespace tessal
