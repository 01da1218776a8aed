// The names by which a host knows the parts of a grammar, and where in its word network they are.
//
// Phrases are added to and removed from rules. Start rules are switched on and off; what is said
// always begins in one of them, and results name it. The rules of one grammar may have the names of
// another's.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/bytes.h"
#include "treectx/lextree/word_network.h"

namespace tessal {

struct RuleDef {
  std::string grammar;
  std::string rule;

  friend bool operator==(const RuleDef&, const RuleDef&) = default;
};

// Which rules FetchRuleDefs lists, ORed.
inline constexpr std::uint32_t RULEDEF_SELECT_TOPLEVEL = 1;  // start rules at the network's start
inline constexpr std::uint32_t RULEDEF_SELECT_STARTRULES = 2;
inline constexpr std::uint32_t RULEDEF_SELECT_RULES = 4;

class RuleNames {
 public:
  using NodeId = WordNetwork::NodeId;

  // A rule that is used in several places of a grammar has a copy of its phrases in each.
  struct Place {
    NodeId entry;
    NodeId exit;
  };
  struct Rule {
    std::string name;
    std::vector<Place> places;  // at least one
  };
  struct StartRule {
    std::string name;
    std::vector<NodeId> nodes;
  };
  struct Grammar {
    std::string name;
    std::vector<Rule> rules;
    std::vector<StartRule> startRules;
  };

  RuleNames() = default;
  // Reads the body of a stored section. DataError when it is damaged, names nodes from `nbrNodes`
  // on, or has no start rule.
  RuleNames(std::span<const std::byte> section, std::uint32_t nbrNodes);
  // Appends the body of a section to `out`, with the numbers that nodes have there.
  void WriteBuffer(std::span<const NodeId> numbers, ByteWriter& out) const;

  const std::vector<Grammar>& grammars() const noexcept { return grammars_; }
  void AddGrammar(Grammar grammar) { grammars_.push_back(std::move(grammar)); }

  // The first one of that name; null: there is none. Good until a grammar is added.
  const Rule* FindRule(const RuleDef& def) const noexcept;
  const StartRule* FindStartRule(const RuleDef& def) const noexcept;
  // The first start rule that has the node.
  std::optional<RuleDef> FindNodeOwner(NodeId node) const;
  // By grammar, its rules before its start rules.
  std::vector<RuleDef> FetchRuleDefs(std::uint32_t selection, const WordNetwork& network) const;

 private:
  std::vector<Grammar> grammars_;
};

}  // namespace tessal
