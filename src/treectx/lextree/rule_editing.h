// Adds phrases to the rules of a lexical-tree grammar, and removes them.
//
// The phrases of a rule lie between its entry and its exit, once at each place where the rule is
// used. They share their first words, as far as text, user id and pronunciations are equal, but
// never the last one: after "play" of 20,000 phrases that begin with it, one search goes on and not
// 20,000. So a phrase is one last word, and the same phrase may be there several times.
//
// Grammars that were compiled elsewhere may share the ends of phrases, too, or have other rules
// among the words. A phrase is removed where no other one needs what goes with it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "treectx/lextree/lex_tree_parts.h"
#include "treectx/lextree/rule_names.h"

namespace tessal {

// A word that is added; at least one pronunciation.
struct PhraseWord {
  std::uint32_t text = WordNetwork::kNoId;
  std::uint32_t userId = WordNetwork::kNoId;
  std::vector<LexTreeParts::Path> pronunciations;
};

// What a word must have to be removed.
struct WordPattern {
  std::optional<std::uint32_t> text;  // nothing: any will do
  std::uint32_t userId = WordNetwork::kNoId;
};

// Switches the rule on. A phrase without words makes the rule optional; there is never more than
// one. LimitError when the grammar is full; it is then as it was.
void AddPhrase(LexTreeParts& parts, const RuleNames::Rule& rule, std::span<const PhraseWord> words);

// Removes the phrases that match word by word or, with `anywhere`, somewhere in between. Switches
// the rule off when nothing is left. Returns how many phrases went at the first place of the rule.
std::uint64_t RemovePhrases(LexTreeParts& parts, const RuleNames::Rule& rule,
                            std::span<const WordPattern> pattern, bool anywhere);

// Removes all phrases and switches the rule off. False when there are other rules among the words:
// nothing has changed then.
[[nodiscard]] bool ClearPhrases(LexTreeParts& parts, const RuleNames::Rule& rule);

}  // namespace tessal
