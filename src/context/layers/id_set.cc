#include "context/layers/id_set.h"

#include "platform/error.h"

namespace tessal {
namespace {

// Registers the states and records the ids that the network gives them.
void Register(std::span<const fst::StateId> states, fst::FSTCompiler& network, StateIdMap& ids) {
  for (const fst::StateId state : states) ids.try_emplace(state, network.AddEntryState(state));
}

}  // namespace

CtxChanges CtxLayerIdSet::Rebuild(CtxChanges changes, CtxView& view) {
  auto compiled = compiled_;
  if ((changes & kFstChanged) != 0) {
    compiled = view.fst ? host_.CompileSyntaxFst(view.fst, view.transcriptions) : nullptr;
    changes |= kExtInfoChanged | kFieldInfoChanged;
  }
  auto extInfo = extInfo_;
  auto fieldInfo = fieldInfo_;
  if (compiled && (changes & (kExtInfoChanged | kFieldInfoChanged)) != 0) {
    changes |= kExtInfoChanged | kFieldInfoChanged;
    StateIdMap ids;
    if (view.extInfo) Register(view.extInfo->FetchStateIds(), *compiled, ids);
    if (view.fieldInfo) Register(view.fieldInfo->FetchStateIds(), *compiled, ids);
    // The mark for "where the grammar begins" takes up an id, but stays a mark for those who read
    // it. The state that it stands for gets one of its own.
    if (ids.erase(fst::kNoState) != 0) {
      const fst::StateId initial = view.fst->GetInitialStateId();
      if (initial != fst::kNoState) compiled->AddEntryState(initial);
    }
    extInfo = nullptr;
    fieldInfo = nullptr;
    if (view.extInfo) {
      const auto renumbered = std::make_shared<ExtInfo>(*view.extInfo);
      renumbered->Merge(ids);
      extInfo = renumbered;
    }
    if (view.fieldInfo) {
      const auto renumbered = std::make_shared<FieldInfo>(*view.fieldInfo);
      renumbered->Merge(ids);
      fieldInfo = renumbered;
    }
  }
  compiled_ = compiled;
  extInfo_ = extInfo;
  fieldInfo_ = fieldInfo;
  if (compiled) {
    view.fst = std::move(compiled);
    view.extInfo = std::move(extInfo);
    view.fieldInfo = std::move(fieldInfo);
  }
  view.transcriptions = nullptr;
  return changes;
}

}  // namespace tessal
