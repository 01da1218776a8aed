/*
 * Finds rules by name and start rules by node, scanning the grammars in the order in which they
 * were added. Lookups by name share one template and return pointers into the stored vectors; the
 * other results are copies of the names. For the list of rules, the word network tells which start
 * rules lie directly behind its start.
 */
#include "treectx/lextree/rule_names.h"

#include <algorithm>

#include "platform/error.h"

namespace tessal {
namespace {

template <class Grammars, class Rules>
auto FindIn(const Grammars& grammars, const RuleDef& def, Rules RuleNames::Grammar::*rules) -> const
    typename Rules::value_type* {
  for (const RuleNames::Grammar& grammar : grammars) {
    // A grammar of that name without the rule does not end the search: a later one with the same
    // name may have it.
    if (grammar.name != def.grammar) continue;
    for (const auto& rule : grammar.*rules) {
      if (rule.name == def.rule) return &rule;
    }
  }
  return nullptr;
}

}  // namespace

const RuleNames::Rule* RuleNames::FindRule(const RuleDef& def) const noexcept {
  return FindIn(grammars_, def, &Grammar::rules);
}

const RuleNames::StartRule* RuleNames::FindStartRule(const RuleDef& def) const noexcept {
  return FindIn(grammars_, def, &Grammar::startRules);
}

// Entries and exits of editable rules are not looked at, so they have no owner unless a start rule
// lists them too.
std::optional<RuleDef> RuleNames::FindNodeOwner(NodeId node) const {
  for (const Grammar& grammar : grammars_) {
    for (const StartRule& rule : grammar.startRules) {
      if (std::ranges::find(rule.nodes, node) != rule.nodes.end()) {
        return RuleDef{grammar.name, rule.name};
      }
    }
  }
  return std::nullopt;
}

std::vector<RuleDef> RuleNames::FetchRuleDefs(std::uint32_t selection,
                                              const WordNetwork& network) const {
  const std::span<const NodeId> topLevel = network.RulesAfter(network.GetStartNode());
  const auto isTopLevel = [&](NodeId node) {
    return std::ranges::find(topLevel, node) != topLevel.end();
  };
  // RULEDEF_SELECT_STARTRULES includes the top-level ones, so a selection of 3 still lists a start
  // rule once. A selection of 0 gives an empty list.
  const auto isSelected = [&](const StartRule& rule) {
    if ((selection & RULEDEF_SELECT_STARTRULES) != 0) return true;
    return (selection & RULEDEF_SELECT_TOPLEVEL) != 0 &&
           std::ranges::any_of(rule.nodes, isTopLevel);
  };
  std::vector<RuleDef> defs;
  for (const Grammar& grammar : grammars_) {
    if ((selection & RULEDEF_SELECT_RULES) != 0) {
      for (const Rule& rule : grammar.rules) defs.push_back({grammar.name, rule.name});
    }
    for (const StartRule& rule : grammar.startRules) {
      if (isSelected(rule)) defs.push_back({grammar.name, rule.name});
    }
  }
  return defs;
}

}  // namespace tessal
