// Writes grammars from plain data: words with their pronunciations, and phrases.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "tessal/context/simple_fst_context.h"
#include "tessal/distance/model/ac_mod.h"

namespace tessal::authoring {

struct GrammarWord {
  std::string text;
  std::vector<std::string> pronunciations;  // any of them will do
  std::optional<std::uint32_t> userId = std::nullopt;
};

struct GrammarSpec {
  std::vector<GrammarWord> words;
  std::vector<std::string> phrases;    // words with blanks between them, and slots such as <name>
  bool isLoop = false;                 // any number of phrases, one after the other
  std::vector<fst::Weight> weights{};  // of the phrases; empty: 0
};

// The name of the slot that a word of a phrase stands for, as "name" in "<name>". Words of the list
// are never slots, however they are written.
std::optional<std::string> FindSlotName(const std::string& word);

// The grammar as a network of words over a dictionary of the model's phones in context, whose entry
// 0 is the pause. Words are labelled by their place in the list, from 1 on. Pauses may stand
// between words. Throws std::runtime_error for a word that isn't in the list or can't be
// pronounced.
//
// Once stored and loaded, its slots can be filled (context/layers/host_slots.h). No other kind of
// grammar has slots.
Ref<SimpleFstContext> MakeGrammar(Ref<AcMod> model, const GrammarSpec& spec);

// The same grammar for a search that begins at the end of the utterance.
void TurnRound(SimpleFstContext& grammar);

}  // namespace tessal::authoring
