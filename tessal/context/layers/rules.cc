#include "tessal/context/layers/rules.h"

#include "tessal/platform/error.h"

namespace tessal {

void* CtxLayerRules::QueryInterface(InterfaceId id) {
  if (id == ICtxRuleActivation::kInterfaceId) return static_cast<ICtxRuleActivation*>(this);
  return CtxLayer::QueryInterface(id);
}

CtxChanges CtxLayerRules::Rebuild(CtxChanges changes, CtxView& view) {
  if ((changes & (kFstChanged | kExtInfoChanged)) != 0) {
    const bool hasRules = view.extInfo && view.fst &&
                          view.extInfo->GetNbrRules() + view.extInfo->GetNbrActivatables() != 0;
    partial_ = hasRules ? NewRef<fst::FSTPartial>(view.fst) : nullptr;
  }
  if (partial_) view.fst = partial_;
  return changes;
}

void CtxLayerRules::SwitchRule(std::string_view name, bool isActive) {
  if (!view().extInfo) throw ArgError("szRule, no activatable rules defined");
  if (const auto activatable = view().extInfo->FindActivatableByName(name)) {
    return Switch(activatable->states, isActive);
  }
  const auto rule = view().extInfo->FindRuleByName(name);
  if (!rule) throw ArgError("szRule, rule is not activatable");
  if (rule->state != fst::kNoState) return Switch({&rule->state, 1}, isActive);
  // The main rule has no state of its own: it is where the grammar begins, and that changes with
  // fields and slots.
  Apply([&] { partial_->SetBlocksStart(!isActive); });
}

void CtxLayerRules::Switch(std::span<const fst::StateId> states, bool isActive) {
  Apply([&] {
    for (const fst::StateId state : states) {
      partial_->ModifyState(state, isActive ? 0 : fst::FSTFlagStateIsFinal, 0, !isActive);
    }
  });
}

// When somebody can't follow a change, there is none.
template <class Change>
void CtxLayerRules::Apply(const Change& change) {
  const auto undo = partial_ ? partial_->MakeUndo() : [] {};
  try {
    change();
    // Only for the links outside: this one would begin anew.
    TellOuter(kFstChanged | kExtInfoChanged);
  } catch (...) {
    undo();
    throw;
  }
}

void CtxLayerRules::SwitchAll(bool isActive) {
  std::vector<fst::StateId> states;
  const std::uint32_t count = view().extInfo ? view().extInfo->GetNbrActivatables() : 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    const auto rule = view().extInfo->GetActivatableByIndex(i).states;
    states.insert(states.end(), rule.begin(), rule.end());
  }
  Switch(states, isActive);
}

std::vector<std::string> CtxLayerRules::FetchRules(std::uint32_t kinds) const {
  std::vector<std::string> names;
  if (!view().extInfo) return names;
  const bool onlyActive = kinds == kActiveRuleNames;
  for (const auto name : view().extInfo->FetchNames(onlyActive ? kActivatableNames : kinds)) {
    if (onlyActive) {
      const auto rule = view().extInfo->FindActivatableByName(name);
      // Closed states tell that it is off.
      if (rule && !rule->states.empty() &&
          partial_->CheckFlagsOfModifiedState(rule->states[0], 0, 0, true, false)) {
        continue;
      }
    }
    names.emplace_back(name);
  }
  return names;
}

}  // namespace tessal
