/*
 * Keeps the rules of a grammar with the nodes where they are entered and left, and tells them to
 * the search. All methods work on `grammars_`, read from the rule block. Lookups by node need
 * nothing more, but BuildExtInfo writes states: unless the block brought them along, ResolveNodes
 * has to replace the nodes by their records first. Labels are positions in a list of names, which
 * FetchRuleNames makes and the caller passes back.
 */
#include "tessal/treectx/lextree/fst_ctx_bnf_info.h"

#include <algorithm>
#include <string>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

using Grammar = FstCtxBnfInfo::Grammar;

// Has to be the bit that LabelOf in icf_to_fst.cc sets, or the names wouldn't belong to the labels
// on the arcs. The rule at position 2 gets 0x40000002.
constexpr fst::Label kRuleLabelBit = 0x40000000;
constexpr const char* kDamaged = "Error in BNF+ data.";

bool HasNode(const Grammar::Place& place, std::uint32_t node) noexcept {
  return place.entry.node == node || place.exit.node == node;
}

// Calls `found` with the first rule that is entered or left at the node, among those of `grammar`.
template <class Found>
bool FindPlace(const std::vector<Grammar>& grammars, std::optional<std::string_view> name,
               std::uint32_t node, const Found& found) {
  for (const Grammar& grammar : grammars) {
    // Without a name all grammars are searched.
    if (name && grammar.name != *name) continue;
    for (const Grammar::Rule& rule : grammar.rules) {
      for (const Grammar::Place& place : rule.places) {
        if (!HasNode(place, node)) continue;
        found(grammar, rule, place);
        return true;
      }
    }
  }
  return false;
}

// The rule without the signs around its name; a name of one character has none.
std::string NameInExtInfo(const RuleDef& def) {
  // The first and the last character go, whatever they are: grammar "g" with rule "<city>" gives
  // "g#city", and with rule "x" it gives "g#x".
  const std::string& rule = def.rule;
  return def.grammar + "#" + (rule.size() < 2 ? rule : rule.substr(1, rule.size() - 2));
}

template <class T>
void AddOnce(std::vector<T>& list, const T& element) {
  // Keeps the order in which elements first came.
  if (std::ranges::find(list, element) == list.end()) list.push_back(element);
}

}  // namespace

FstCtxBnfInfo::FstCtxBnfInfo(std::span<const std::byte> block, bool isExtended)
    : grammars_(ReadRuleBlock<BnfNode>(block, [&](ByteReader& in) {
        // A node takes 4 bytes, or 12 in an extended block. `isExtended` has to fit the block, or
        // each later number would be read from the wrong place.
        BnfNode node;
        node.node = in.U32();
        if (isExtended) {
          node.state = in.U32();
          node.attribute = in.U16();
          node.flag = in.U16();
        }
        return node;
      })) {}

std::vector<RuleDef> FstCtxBnfInfo::FetchRuleNames(std::uint32_t selection) const {
  // A start rule is at the top level if one of its nodes has flag 1. Without an extended block,
  // the flags come from ResolveNodes, so this choice depends on it having run.
  const auto isSelected = [&](const Grammar::StartRule& rule) {
    if ((selection & RULEDEF_SELECT_STARTRULES) != 0) return true;
    return (selection & RULEDEF_SELECT_TOPLEVEL) != 0 &&
           std::ranges::any_of(rule.nodes, [](const BnfNode& node) { return node.flag == 1; });
  };
  std::vector<RuleDef> names;
  // Within each grammar the rules come before the start rules. Rules a and b with start rule s
  // give the positions 0, 1 and 2, which become labels, so another order or selection changes
  // them.
  for (const Grammar& grammar : grammars_) {
    if ((selection & RULEDEF_SELECT_RULES) != 0) {
      for (const Grammar::Rule& rule : grammar.rules) names.push_back({grammar.name, rule.name});
    }
    for (const Grammar::StartRule& rule : grammar.startRules) {
      if (isSelected(rule)) names.push_back({grammar.name, rule.name});
    }
  }
  return names;
}

std::optional<RuleDef> FstCtxBnfInfo::FindActivatableByNode(std::uint32_t node) const {
  std::optional<RuleDef> def;
  // Start rules are not looked at, as they have nodes but no places.
  FindPlace(grammars_, std::nullopt, node, [&](const auto& grammar, const auto& rule, const auto&) {
    def = {grammar.name, rule.name};
  });
  return def;
}

const Grammar::Place* FstCtxBnfInfo::FindNodePair(std::uint32_t node) const noexcept {
  // The result points into `grammars_` and is lost when ResolveNodes replaces that. MakeSyntax
  // therefore asks before the nodes are resolved.
  const Grammar::Place* place = nullptr;
  FindPlace(grammars_, std::nullopt, node,
            [&](const auto&, const auto&, const auto& found) { place = &found; });
  return place;
}

IExtInfoLookup::RuleNames FstCtxBnfInfo::LookupRule(fst::Label label) const {
  for (const Grammar& grammar : grammars_) {
    for (const Grammar::StartRule& rule : grammar.startRules) {
      // Here the label is a node number, not one with the rule bit. If several start rules have
      // the node, the first one answers.
      const auto isNode = [&](const BnfNode& node) { return node.node == label; };
      if (std::ranges::any_of(rule.nodes, isNode)) return {grammar.name, rule.name};
    }
  }
  return {};
}

IExtInfoLookup::TagName FstCtxBnfInfo::LookupTag(std::optional<std::string_view> grammar,
                                                 fst::Label label) const {
  TagName tag;
  // If nothing is found, the name stays as it was made.
  tag.found = FindPlace(grammars_, grammar, label,
                        [&](const auto&, const auto& rule, const auto&) { tag.name = rule.name; });
  return tag;
}

void FstCtxBnfInfo::ResolveNodes(std::span<const BnfNodeRecord> records) {
  std::vector<BnfNodeRecord> sorted(records.begin(), records.end());
  // The search below finds the first of equal nodes, and a stable sort leaves that to be the one
  // that came first in `records`.
  std::ranges::stable_sort(sorted, {}, &BnfNodeRecord::node);
  const auto find = [&](std::uint32_t node) -> const BnfNodeRecord* {
    const auto at = std::ranges::lower_bound(sorted, node, {}, &BnfNodeRecord::node);
    return at != sorted.end() && at->node == node ? &*at : nullptr;
  };
  // The work is done on a copy, so `grammars_` stays as it was if a start rule can't be resolved.
  std::vector<Grammar> grammars = grammars_;
  for (Grammar& grammar : grammars) {
    for (Grammar::Rule& rule : grammar.rules) {
      std::vector<Grammar::Place> places;
      for (const Grammar::Place& place : rule.places) {
        const BnfNodeRecord* const entry = find(place.entry.node);
        const BnfNodeRecord* const exit = find(place.exit.node);
        // A place that can't be entered is dropped, but one whose exit alone is missing stays,
        // with kNoState as the state of the exit. With a record for entry 4 and none for exit 7,
        // the place keeps 4 and loses 7.
        if (entry == nullptr) continue;
        places.push_back({{entry->node, entry->entryState, entry->attribute, entry->flag},
                          exit != nullptr
                              ? BnfNode{exit->node, exit->exitState, exit->attribute, exit->flag}
                              : BnfNode{0, fst::kNoState, 0, 0}});
      }
      rule.places = std::move(places);
    }
    for (Grammar::StartRule& rule : grammar.startRules) {
      for (BnfNode& node : rule.nodes) {
        const BnfNodeRecord* const record = find(node.node);
        // For start rules a missing node is an error, and not left out as a place is.
        if (record == nullptr) throw DataError(kDamaged);
        node = {record->node, record->entryState, record->attribute, record->flag};
      }
    }
  }
  grammars_ = std::move(grammars);
}

void FstCtxBnfInfo::BuildExtInfo(std::span<const RuleDef> names, ExtInfo& info) const {
  // The names get their labels by position, so `names` must be the list that the FST was labelled
  // with, and must have every rule looked up below.
  for (std::size_t i = 0; i != names.size(); ++i) {
    info.AddName(kRuleLabelBit | static_cast<fst::Label>(i), NameInExtInfo(names[i]));
  }
  const auto labelOf = [&](const RuleDef& def) {
    return kRuleLabelBit | static_cast<fst::Label>(std::ranges::find(names, def) - names.begin());
  };
  for (const Grammar& grammar : grammars_) {
    for (const Grammar::StartRule& rule : grammar.startRules) {
      const fst::Label label = labelOf({grammar.name, rule.name});
      std::vector<fst::StateId> states;
      for (const BnfNode& node : rule.nodes) {
        // Only nodes with a flag are added as rules, which for a compiled grammar are those right
        // behind the start. The activatable entry gets the states of all nodes, each once.
        if (node.flag != 0) info.AddRule(label, std::nullopt, node.state);
        AddOnce(states, node.state);
      }
      info.AddActivatable(label, std::nullopt, states);
    }
    for (const Grammar::Rule& rule : grammar.rules) {
      std::vector<IExtInfo::SlotEntry> entries;
      for (const Grammar::Place& place : rule.places) {
        AddOnce(entries, IExtInfo::SlotEntry{place.entry.state, place.exit.state, 0});
      }
      // A rule that has lost all its places still gets its slot, with no entries.
      info.AddSlot(labelOf({grammar.name, rule.name}), std::nullopt, entries);
    }
  }
}

}  // namespace tessal
