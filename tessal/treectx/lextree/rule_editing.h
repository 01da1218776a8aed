// Adds phrases to the rules of a lexical-tree grammar. How they go again is told in
// phrase_removal.h.
//
// The phrases of a rule lie between its entry and its exit, once at each place where the rule is
// used. They share their first words, as far as text, user id and pronunciations are equal, but
// never the last one: after "play" of 20,000 phrases that begin with it, one search goes on and not
// 20,000. So a phrase is one last word, and the same phrase may be there several times.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/treectx/lextree/lex_tree_parts.h"
#include "tessal/treectx/lextree/rule_names.h"

namespace tessal {

// A word that is added; at least one pronunciation.
struct PhraseWord {
  std::uint32_t text = WordNetwork::kNoId;
  std::uint32_t userId = WordNetwork::kNoId;
  std::vector<LexTreeParts::Path> pronunciations;
};

// Switches the rule on. A phrase without words makes the rule optional; there is never more than
// one. LimitError when the grammar is full; it is then as it was.
void AddPhrase(LexTreeParts& parts, const RuleNames::Rule& rule, std::span<const PhraseWord> words);

}  // namespace tessal
