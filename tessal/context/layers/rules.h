// Switches rules of a grammar on and off.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/layers/ctx_layer.h"
#include "tessal/fst/views/partial.h"

namespace tessal {

class ICtxRuleActivation {
 public:
  static constexpr InterfaceId kInterfaceId = 0x34ce3a36;
  virtual ~ICtxRuleActivation() = default;

  // What was switched off can't be said. ArgError for a name that no rule has.
  virtual void DeactivateRule(std::string_view name) = 0;
  virtual void ActivateRule(std::string_view name) = 0;
  // All that were made to be switched: the activatable ones.
  virtual void DeactivateAllRules() = 0;
  virtual void ActivateAllRules() = 0;

  // The names of rules, as for IExtInfo::FetchNames; kActiveRuleNames alone lists the activatable
  // ones that are switched on.
  static constexpr std::uint32_t kActiveRuleNames = 8;
  virtual std::vector<std::string> FetchRules(std::uint32_t kinds) const = 0;
};

// Another grammar, or other grammar information, begins with all rules switched on.
class CtxLayerRules final : public CtxLayer, public ICtxRuleActivation {
 public:
  explicit CtxLayerRules(CtxLink& inner) : CtxLayer(inner) {}

  void* QueryInterface(InterfaceId id) override;

  void DeactivateRule(std::string_view name) override { SwitchRule(name, false); }
  void ActivateRule(std::string_view name) override { SwitchRule(name, true); }
  void DeactivateAllRules() override { SwitchAll(false); }
  void ActivateAllRules() override { SwitchAll(true); }
  std::vector<std::string> FetchRules(std::uint32_t kinds) const override;

 private:
  CtxChanges Rebuild(CtxChanges changes, CtxView& view) override;
  std::function<void()> MakeUndo(CtxChanges) override { return Restoring(partial_); }
  void SwitchRule(std::string_view name, bool isActive);
  void Switch(std::span<const fst::StateId> states, bool isActive);
  template <class Change>
  void Apply(const Change& change);
  void SwitchAll(bool isActive);

  Ref<fst::FSTPartial> partial_;  // null: there is no rule
};

}  // namespace tessal
