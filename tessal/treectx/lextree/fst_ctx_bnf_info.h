// The names of the rules of a grammar that becomes an FST.
//
// They come with the numbers of the grammar's nodes. While the compiler makes states of the nodes
// it asks here which of them begin and end a rule; then the nodes are resolved to states, and make
// the grammar information of the FST.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tessal/context/grammarinfo/ext_info.h"
#include "tessal/fst/fst.h"
#include "tessal/treectx/lextree/rule_block.h"
#include "tessal/treectx/lextree/rule_names.h"

namespace tessal {

// A node of the grammar and, once that is known, the state that it became.
struct BnfNode {
  std::uint32_t node = 0;
  fst::StateId state = 0;
  std::uint16_t attribute = 0;
  std::uint16_t flag = 0;  // of a start rule's node: what is said may begin here
};

// What a compiler tells about a node.
struct BnfNodeRecord {
  std::uint32_t node;
  fst::StateId exitState;
  fst::StateId entryState;
  std::uint16_t attribute;
  std::uint16_t flag;
};

class FstCtxBnfInfo final : public IExtInfoLookup {
 public:
  using Grammar = NamedGrammar<BnfNode>;

  // Reads a block as in rule_block.h. In the extended form each node has its state, attribute and
  // flag with it. DataError when the block is damaged.
  FstCtxBnfInfo(std::span<const std::byte> block, bool isExtended);

  const std::vector<Grammar>& grammars() const noexcept { return grammars_; }

  // By grammar, its rules before its start rules. `selection` as in RuleNames, but that start rules
  // at the top are those with a node whose flag is 1.
  std::vector<RuleDef> FetchRuleNames(std::uint32_t selection) const;
  // The first rule that is entered or left at the node.
  std::optional<RuleDef> FindActivatableByNode(std::uint32_t node) const;
  // The place of that rule; null: there is none.
  const Grammar::Place* FindNodePair(std::uint32_t node) const noexcept;

  // A place whose entry has no record is dropped; an exit without one gets the state
  // fst::kNoState. DataError when a node of a start rule has none; nothing has changed then.
  void ResolveNodes(std::span<const BnfNodeRecord> records);
  // `names` decides the ids: the label of a rule is its position there, with bit 30 set.
  // REQUIRES: nodes are resolved.
  void BuildExtInfo(std::span<const RuleDef> names, ExtInfo& info) const;

  // --- IExtInfoLookup, by node ---
  RuleNames LookupRule(fst::Label label) const override;
  TagName LookupTag(std::optional<std::string_view> grammar, fst::Label label) const override;
  std::optional<std::string_view> GetRuleName(std::uint32_t) const override { return std::nullopt; }

 private:
  std::vector<Grammar> grammars_;
};

}  // namespace tessal
