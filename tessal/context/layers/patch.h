// Lays stored updates over a grammar.
#pragma once

#include <string>

#include "tessal/context/layers/ctx_layer.h"
#include "tessal/context/layers/fst_update.h"
#include "tessal/fst/views/scale_weights.h"

namespace tessal {

// The newest update counts, in the place of the one before: each of them was made for the grammar
// as it was loaded. To have the changes of several, merge them into one.
class CtxLayerPatch final : public CtxLayer, public IPatchable {
 public:
  // `identity` is the grammar's; without one it takes no updates.
  CtxLayerPatch(CtxLink& inner, ICtxLayerOwner& owner, std::string identity, bool onDemand)
      : CtxLayer(inner), owner_(owner), identity_(std::move(identity)), onDemand_(onDemand) {}

  std::optional<std::string> FetchString(std::uint32_t word) override;
  CtxUserId GetUserId(std::uint32_t word) override;
  void SetParam(ParamId id, ParamValue value) override;
  void* QueryInterface(InterfaceId id) override;

  // StateError while the grammar is searched or stands in another one.
  void ApplyUpdate(Ref<RandomReader> update, UpdateRefusal* refusal) override;

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges) override { return Restoring(scaled_, patched_); }
  // The first word of the update; nothing when it has none.
  std::optional<std::uint32_t> FirstWord() const noexcept;

  ICtxLayerOwner& owner_;
  std::string identity_;
  bool onDemand_;
  std::unique_ptr<FstUpdate> update_;
  Ref<fst::FSTScaleWeights> scaled_;  // the network of the update, as CtxLayerScore does it
  Ref<fst::FSTPatched> patched_;
};

}  // namespace tessal
