/*
 * Reads, writes, merges and searches the names of rules together with the nodes that they stand
 * for. Nodes are checked when a block is read; after that, Merge and WriteBuffer use them as plain
 * indexes into tables of new numbers, which must have an entry for each node that is named.
 * Grammars stay in the order in which they came, and searches start at the front, so an earlier
 * name hides an equal later one.
 */
#include "tessal/treectx/lextree/rule_names.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint32_t kRuleNamesFormat = 0x20000;

// `rules` chooses between the two lists of a grammar. A grammar without the rule doesn't end the
// search, as a later one may have the same name. The result points into `grammars`.
template <class Grammars, class Rules>
auto FindIn(const Grammars& grammars, const RuleDef& def, Rules RuleNames::Grammar::* rules)
    -> const typename Rules::value_type* {
  for (const RuleNames::Grammar& grammar : grammars) {
    if (grammar.name != def.grammar) continue;
    for (const auto& rule : grammar.*rules) {
      if (rule.name == def.rule) return &rule;
    }
  }
  return nullptr;
}

// The reader stops at the first zero, so a name must not contain one.
void WriteName(const std::string& name, ByteWriter& out) {
  out.Bytes(AsBytes(name.c_str(), name.size() + 1));
  out.AlignTo(4, 0xAA);
}

}  // namespace

RuleNames::RuleNames(std::span<const std::byte> section, const WordNetwork& network)
    : grammars_(ReadRuleBlock<NodeId>(section, [&](ByteReader& in) {
        const NodeId node = in.U32();
        // The limit is tested first, so that IsRule is asked only about numbers in range. Start
        // rules pass through here too.
        in.Check(node < network.GetNodeLimit() && network.IsRule(node));
        return node;
      })) {
  // Editors change each place once.
  const auto nodesOf = [](const Place& place) { return std::pair(place.entry, place.exit); };
  for (Grammar& grammar : grammars_) {
    for (Rule& rule : grammar.rules) {
      // std::ranges::unique finds only neighbours, hence the sorting: (5,7) (3,4) (5,7) becomes
      // (3,4) (5,7) (5,7), and one (5,7) goes.
      std::ranges::sort(rule.places, {}, nodesOf);
      const auto repeated = std::ranges::unique(rule.places, {}, nodesOf);
      rule.places.erase(repeated.begin(), repeated.end());
    }
  }
}

bool RuleNames::HasGrammar(std::string_view name) const noexcept {
  return std::ranges::find(grammars_, name, &Grammar::name) != grammars_.end();
}

void RuleNames::Merge(const RuleNames& other, std::span<const NodeId> nodes) {
  // Works on a copy, so `other` keeps its own numbers. It must not be this object, whose list
  // grows in the loop. With `nodes` 0, 8, 9, the place (1,2) becomes (8,9).
  for (Grammar grammar : other.grammars_) {
    for (Rule& rule : grammar.rules) {
      for (Place& place : rule.places) place = {nodes[place.entry], nodes[place.exit]};
    }
    for (StartRule& rule : grammar.startRules) {
      for (NodeId& node : rule.nodes) node = nodes[node];
    }
    grammars_.push_back(std::move(grammar));
  }
}

// Counts and elements must keep the order in which ReadRuleBlock takes them.
void RuleNames::WriteBuffer(std::span<const NodeId> numbers, ByteWriter& out) const {
  const auto count = [&](const auto& list) { out.U32(static_cast<std::uint32_t>(list.size())); };
  out.U32(kRuleNamesFormat);
  count(grammars_);
  for (const Grammar& grammar : grammars_) {
    WriteName(grammar.name, out);
    count(grammar.rules);
    for (const Rule& rule : grammar.rules) {
      WriteName(rule.name, out);
      count(rule.places);
      for (const Place& place : rule.places) {
        out.U32(numbers[place.entry]);
        out.U32(numbers[place.exit]);
      }
    }
    count(grammar.startRules);
    for (const StartRule& rule : grammar.startRules) {
      WriteName(rule.name, out);
      count(rule.nodes);
      for (const NodeId node : rule.nodes) out.U32(numbers[node]);
    }
  }
}

const RuleNames::Rule* RuleNames::FindRule(const RuleDef& def) const noexcept {
  return FindIn(grammars_, def, &Grammar::rules);
}

const RuleNames::StartRule* RuleNames::FindStartRule(const RuleDef& def) const noexcept {
  return FindIn(grammars_, def, &Grammar::startRules);
}

// Returns copies of the names, which stay good when grammars are added.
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
  const auto isSelected = [&](const StartRule& rule) {
    // This flag includes the top-level rules, so a start rule is listed once even if both flags
    // are set. For TOPLEVEL alone, one node behind the network's start is enough, active or not.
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
