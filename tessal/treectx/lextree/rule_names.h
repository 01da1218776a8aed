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

#include "tessal/platform/bytes.h"
#include "tessal/treectx/lextree/rule_block.h"
#include "tessal/treectx/lextree/word_network.h"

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

  using Grammar = NamedGrammar<NodeId>;
  using Place = Grammar::Place;
  using Rule = Grammar::Rule;
  using StartRule = Grammar::StartRule;

  RuleNames() = default;
  // Reads the body of a stored section, a block as in rule_block.h. DataError when it is damaged or
  // doesn't fit the network.
  RuleNames(std::span<const std::byte> section, const WordNetwork& network);
  // Appends the body of a section to `out`, with the numbers that nodes have there.
  void WriteBuffer(std::span<const NodeId> numbers, ByteWriter& out) const;

  const std::vector<Grammar>& grammars() const noexcept { return grammars_; }
  bool HasGrammar(std::string_view name) const noexcept;
  void AddGrammar(Grammar grammar) { grammars_.push_back(std::move(grammar)); }
  // Appends the grammars of another network, whose nodes have got the numbers `nodes` here.
  void Merge(const RuleNames& other, std::span<const NodeId> nodes);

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
