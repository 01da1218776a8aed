#include "tessal/context/layers/id_set.h"

#include <algorithm>
#include <utility>

namespace tessal {
namespace {

// Registers states and records the ids that the network gives them.
class Registry {
 public:
  explicit Registry(fst::FSTCompiler& network) : network_(network) {}

  void Add(fst::StateId state) {
    const fst::StateId id = network_.AddEntryState(state);
    ids.try_emplace(state, id);
    nbrStates = std::max(nbrStates, id + 1);
  }
  template <class Info>
  void AddAll(const std::shared_ptr<const Info>& info) {
    if (info) std::ranges::for_each(info->FetchStateIds(), [this](auto state) { Add(state); });
  }

  StateIdMap ids;
  fst::StateId nbrStates = 0;

 private:
  fst::FSTCompiler& network_;
};

template <class Info>
std::shared_ptr<const Info> Renumbered(const std::shared_ptr<const Info>& info,
                                       const StateIdMap& ids) {
  if (!info) return nullptr;
  auto copy = std::make_shared<Info>(*info);
  copy->Merge(ids);
  return copy;
}

}  // namespace

CtxChanges CtxLayerIdSet::Rebuild(CtxChanges changes, CtxView& view) {
  auto compiled = compiled_;
  if ((changes & kFstChanged) != 0) {
    compiled = view.fst ? owner_.CompileSyntaxFst(view.fst, view.transcriptions) : nullptr;
    // Nothing below changes but weights.
    if (compiled) compiled->KeepSizes();
    changes |= kExtInfoChanged | kFieldInfoChanged;
  }
  if (compiled && (changes & (kExtInfoChanged | kFieldInfoChanged)) != 0) {
    changes |= kExtInfoChanged | kFieldInfoChanged;
    Registry registry(*compiled);
    registry.AddAll(view.extInfo);
    registry.AddAll(view.fieldInfo);
    // The mark for "where the grammar begins" takes up an id, but stays a mark for those who read
    // it. The state that it stands for gets one of its own.
    const fst::StateId initial = view.fst->GetInitialStateId();
    if (registry.ids.contains(fst::kNoState) && initial != fst::kNoState) registry.Add(initial);
    registry.ids.erase(fst::kNoState);
    auto extInfo = Renumbered(view.extInfo, registry.ids);
    fieldInfo_ = Renumbered(view.fieldInfo, registry.ids);
    extInfo_ = std::move(extInfo);
    nbrKeptStates_ = registry.nbrStates;
  }
  compiled_ = compiled;
  if (compiled) {
    view.fst = std::move(compiled);
    view.extInfo = extInfo_;
    view.fieldInfo = fieldInfo_;
    view.nbrKeptStates = nbrKeptStates_;
  }
  view.transcriptions = nullptr;
  return changes;
}

}  // namespace tessal
