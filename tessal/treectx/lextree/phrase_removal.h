// Removes phrases from the rules of a lexical-tree grammar.
//
// Grammars that were compiled elsewhere share any of their words, not only the first ones:
//
//     call  \      / Ann \      / now
//             > - <        > - <
//     ring  /      \ Bob /      \ please
//
// Which of the words behind "Ann" have to go depends on what was said before it. So every word is
// visited once for each progress that the pattern may have made there. Where visits differ in what
// stays behind them, the word is copied: without "call Ann now", "call" leads to an "Ann" of its
// own, behind which only "please" is left.
//
// Whole phrases are followed by the names of their words, so one of many thousands goes as quickly
// as one of few. To look anywhere costs a walk through the rule.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "tessal/treectx/lextree/lex_tree_parts.h"
#include "tessal/treectx/lextree/rule_names.h"

namespace tessal {

// What a word must have to be removed.
struct WordPattern {
  std::optional<std::uint32_t> text;  // nothing: any will do
  std::uint32_t userId = WordNetwork::kNoId;
};

// Removes the phrases that match word by word or, with `anywhere`, somewhere in between. Switches
// the rule off when nothing is left. Returns how many phrases went at a place of the rule; of those
// that go round in circles, only some count. A call that fails changes nothing.
//
// Other rules may stand among the words. What is said there belongs to these, and matches nothing.
std::uint64_t RemovePhrases(LexTreeParts& parts, const RuleNames::Rule& rule,
                            std::span<const WordPattern> pattern, bool anywhere);

// Removes all phrases and switches the rule off. False when there are other rules among the words:
// nothing has changed then.
[[nodiscard]] bool ClearPhrases(LexTreeParts& parts, const RuleNames::Rule& rule);

}  // namespace tessal
