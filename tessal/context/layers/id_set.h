// Compiles a grammar over words into the network that is searched.
#pragma once

#include "tessal/context/layers/ctx_layer.h"

namespace tessal {

// The network is compiled while it is searched, and numbers its states as they are met. Only the
// states that grammar and field information name are registered: they keep their ids, and the
// information that this layer shows has them in place of the grammar's own. So whoever remembers
// states over an utterance may remember only these.
//
// Ids are given in the order in which the grammar information and then the field information name
// the states, from 0.
class CtxLayerIdSet final : public CtxLayer {
 public:
  CtxLayerIdSet(CtxLink& inner, ICtxLayerOwner& owner) : CtxLayer(inner), owner_(owner) {}

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges) override {
    return Restoring(compiled_, extInfo_, fieldInfo_, nbrKeptStates_);
  }

  ICtxLayerOwner& owner_;
  Ref<fst::FSTCompiler> compiled_;
  std::shared_ptr<const ExtInfo> extInfo_;
  std::shared_ptr<const FieldInfo> fieldInfo_;
  fst::StateId nbrKeptStates_ = 0;
};

}  // namespace tessal
