// A grammar as a lexical tree, as its searches and its editors see it.
//
// The tree (lexical_tree.h) has the pronunciations, the network (word_network.h) says which words
// may follow each other. A search walks down the tree; at a word end it asks the network which of
// the words that end there may follow the word said before.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/lexicon/transcription_expansion.h"
#include "tessal/distance/model/ctx_stream_info.h"
#include "tessal/distance/phones/transcription.h"
#include "tessal/platform/host_text.h"
#include "tessal/treectx/lextree/lexical_tree.h"
#include "tessal/treectx/lextree/rule_names.h"
#include "tessal/treectx/lextree/word_network.h"

namespace tessal {

// The private parameters with which the search is set. How they work together is told in the
// decoder.
inline constexpr ParamId kLexTreeFixedQuota = 0x207653a5;        // 0
inline constexpr ParamId kLexTreeEvenShare = 0x207653a6;         // percent; 90
inline constexpr ParamId kLexTreeOddShare = 0x207653a7;          // percent; 60
inline constexpr ParamId kLexTreeOddMinimum = 0x207653a8;        // 150
inline constexpr ParamId kLexTreeEvenMinimum = 0x207653a9;       // 30
inline constexpr ParamId kLexTreeBucketLimit = 0x207653aa;       // 0: as many as seem fit
inline constexpr ParamId kLexTreeInstanceFloor = 0x207653ab;     // 0: as many as seem fit
inline constexpr ParamId kLexTreeExpandsRulePaths = 0x207653ac;  // 1
inline constexpr ParamId kLexTreeGroupShare = 0x207653ad;        // percent; 100
inline constexpr ParamId kLexTreeLookaheadDepth = 0x207653ae;    // 20

class ILexTreeCtx {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_LEXTREE;
  virtual ~ILexTreeCtx() = default;

  // None of these change while somebody has a lease.
  virtual const HMMDict& GetHmmDict() const = 0;
  virtual const LexicalTree& GetTree() const = 0;
  virtual const WordNetwork& GetNetwork() const = 0;
  virtual const RuleNames& GetRuleNames() const = 0;

  // Another number than before when the grammar has changed since, rules that were switched
  // included: what was derived from it must be made anew.
  virtual std::uint64_t GetRevision() const = 0;
  // As long as the handle lives, changes are refused with a StateError. For the first search and
  // for the second one, whose words are nodes of the network; it must end before a host gets the
  // result.
  virtual Ref<RefCounted> LeaseForSearch() = 0;

  // How many phones in progress a search of this grammar should allow for. Costs a walk through the
  // tree.
  virtual std::uint32_t GetSearchSizeEstimate() const = 0;
  // Writes the grammar as a stream inside another one.
  virtual void ArchiveAsDependency(BlockStreamWriter& writer) = 0;
};

// One word of a phrase.
struct LexTreeWord {
  std::optional<HostText> text;
  std::uint32_t userId = WordNetwork::kNoId;  // all ones: none
  std::span<const TranscriptionItem> items;   // how it is said; any of them will do
};

// Changes the phrases of a grammar. The next search hears the change; nothing is compiled.
//
// An ArgError says that there is no such rule, a StateError that the grammar is being searched. A
// call that fails changes nothing.
class IRuleDef {
 public:
  static constexpr InterfaceId kInterfaceId = 0x17901f5a;
  virtual ~IRuleDef() = default;

  // Adds a phrase to a rule, and switches the rule on. The same phrase may be there several times.
  // A status that isn't complete names the word, and perhaps the item, because of which nothing was
  // added. LimitError when the grammar is full.
  virtual TranscriptionStatus AddWords(const RuleDef& ruleDef,
                                       std::span<const LexTreeWord> words) = 0;
  // Removes the phrases that consist of these words or, with `anywhere`, that have them side by
  // side. A word is known by its text and its user id together; one without text stands for all
  // with its user id. Returns how many there were: 0 is no failure. LimitError when words that
  // other phrases need must be copied, and the grammar is full.
  virtual std::uint64_t RemoveWords(const RuleDef& ruleDef, std::span<const LexTreeWord> words,
                                    bool anywhere) = 0;
  // Removes all phrases of a rule. An ArgError when they lead through other rules.
  virtual void ClearRule(const RuleDef& ruleDef) = 0;

  // For start rules.
  virtual void ActivateRule(const RuleDef& ruleDef) = 0;
  virtual void DeactivateRule(const RuleDef& ruleDef) = 0;
  virtual void ActivateAllRules() = 0;
  virtual void DeactivateAllRules() = 0;

  // `selection`: RULEDEF_SELECT_...
  virtual std::vector<RuleDef> FetchRuleDefs(std::uint32_t selection) const = 0;
};

}  // namespace tessal
