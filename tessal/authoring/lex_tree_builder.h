// Makes lexical-tree grammars from plain data, and tells in plain forms what one has.
#pragma once

#include <compare>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/fst/flat.h"
#include "tessal/treectx/lextree/lex_tree_context.h"

namespace tessal::authoring {

// The grammar "grammar" with all phrases in the rule "phrases", with texts and user ids. Throws
// std::runtime_error for a word that isn't in the list or can't be pronounced.
Ref<LexTreeContext> MakeLexTree(Ref<AcMod> model, const GrammarSpec& spec,
                                std::uint16_t treeType = 0);

// A word as a phrase has it.
struct LexTreePhraseWord {
  std::optional<std::string> text;
  std::uint32_t userId;
  std::set<std::vector<UnitId>> pronunciations;  // their units

  friend auto operator<=>(const LexTreePhraseWord&, const LexTreePhraseWord&) = default;
};
using LexTreePhrase = std::vector<LexTreePhraseWord>;

// All phrases of a rule at one of its places. REQUIRES: no word can follow itself within the rule.
std::multiset<LexTreePhrase> PhrasesOfRule(LexTreeContext& ctx, const RuleDef& ruleDef,
                                           std::size_t place = 0);

// What a lexical-tree search looks through, for FindBestPath.
struct LexTreeFst {
  Ref<fst::FSTFlat> network;
  std::unique_ptr<HMMDict> dictionary;
};

// Words are labelled by their nodes in the word network, plus one. A pause, which is the silence
// state alone, may stand behind every word and belongs to its time. The first unit of the first
// word, the silence at the beginning, may last no frame, unless it is the only one. That word alone
// is no sentence. Every word but the first costs `wordPenalty`. For small grammars: there is an arc
// for each word, pronunciation and word that may follow.
LexTreeFst WriteAsFst(ILexTreeCtx& grammar, const AcMod& model, fst::Weight wordPenalty = 0);

}  // namespace tessal::authoring
