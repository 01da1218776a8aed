// Small grammars that have everything: rules, slots, tags, fields and updates, as data, as stored
// contexts, and as the lists of phrases that they should accept.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "tessal/context/fst_transcriptions.h"
#include "tessal/context/layered_fst_context.h"
#include "tessal/context/word_strings.h"
#include "tessal/fst/flat.h"
#include "tessal/platform/bytes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::testing {

// Its phones are letters, digits and "?", each with a unit of its own; "." is the pause.
const Ref<AcMod>& LetterModel();
UnitId UnitOf(char letter);

// The data of a grammar in the making. Words are spelled as they are written.
struct GrammarData {
  GrammarData();
  // For a model whose phones are these letters, and others behind them. "." is the pause.
  GrammarData(Ref<AcMod> acMod, std::string letters);

  // Returns the word, which is also the label of its pronunciation.
  std::uint32_t AddWord(const std::string& text, std::uint32_t id = 0xFFFFFFFF) {
    return AddWord(text, id, text);
  }
  // For texts that aren't written as they are said.
  std::uint32_t AddWord(const std::string& text, std::uint32_t id, const std::string& sound);
  // The entries of the letters.
  std::vector<std::uint16_t> Spell(const std::string& text);
  void AddWordArc(fst::StateId from, std::uint32_t word, fst::StateId to, fst::Weight weight = 0) {
    fst.AddArc(from, {to, word, word, weight});
  }
  void AddEpsilon(fst::StateId from, fst::StateId to, fst::Label output = fst::FST_LABEL_EPSILON) {
    fst.AddArc(from, {to, fst::FST_LABEL_EPSILON, output, 0});
  }

  Ref<AcMod> model;
  std::string phones;
  fst::FSTFlatBuilder fst;
  Ref<FstTranscriptions> transcriptions;
  std::shared_ptr<HMMDict> dict;
  std::shared_ptr<ExtInfo> extInfo;
  std::shared_ptr<FieldInfo> fieldInfo;  // null: no fields
  WordStrings words;
  std::vector<std::uint32_t> ids;
};

// How the network of a grammar is stored.
enum class Form {
  Words,     // as it is, with the pronunciations of its words
  Compiled,  // as the network of units that a compiler makes of it
  Packed,    // the same, to be read on demand, with states that outlive the utterance
  Units,     // as it is; its labels are entries of the dictionary
};
// A context stream. Updates ask for the identity. `type` 0: that of ordinary grammars.
std::vector<std::byte> StoreGrammar(GrammarData data, Form form, const std::string& identity = "",
                                    StreamType type = 0);
Ref<LayeredFstContext> LoadGrammar(Ref<RandomReader> stored);
Ref<LayeredFstContext> LoadGrammar(std::span<const std::byte> stored);
std::vector<std::byte> SaveGrammar(LayeredFstContext& ctx);

// The phrases of a grammar by their words, as PhrasesOf writes them. Throws std::runtime_error when
// a word doesn't sound as it is written.
using Texts = std::set<std::string>;
Texts TextsOf(ICtx& ctx);

// --- the grammar with everything ---

constexpr fst::Label kGreet = 0x40000001;
constexpr fst::Label kBye = 0x40000002;
constexpr fst::Label kName = 0x40000003;
constexpr fst::Label kTown = 0x40000004;
constexpr fst::Label kPolite = 0x40000005;
constexpr std::uint32_t kFields = 4;
using Tuple = std::array<std::uint32_t, kFields>;  // a value 0, 1 or 2 for each field

std::string ValueText(std::uint32_t field, std::uint32_t value);
std::set<Tuple> RandomTuples(fst::TestRandom& random);

//   greet: hello [name]        bye: <polite> bye name        to town        the tuples of the form
//
// "greet" can be switched off, and so can the rules "bye" and "main". "name" and "town" are slots
// of weight 100. The fields F0 to F3 have values with the user ids 10 * field + value.
GrammarData FullGrammar(const std::set<Tuple>& tuples);

// A list of a few random words, some of them behind a tag.
GrammarData ListGrammar(fst::TestRandom& random, const std::string& tag);

// "`first` <dish> `second` <town>". The words have the user ids 100 and 101.
constexpr fst::Label kDish = 0x40000007;
GrammarData SlotGrammar(Ref<AcMod> model, std::string letters, const std::string& first,
                        const std::string& second);

// What the host should accept, from nothing but the lists of its parts.
struct Expected {
  std::set<Tuple> tuples;
  bool greet = true;
  bool bye = true;
  std::map<std::string, Texts> slots;
  // The part of the form that is said; without the whole rest unless it begins with the first.
  std::uint32_t start = 0;
  std::uint32_t stop = kFields - 1;
  std::function<bool(const Tuple&)> isKnown = [](const Tuple&) { return true; };
  bool startsInside = false;
  std::string update;                                   // what it has added to the rule "greet"
  std::vector<std::pair<std::uint32_t, Texts>> merged;  // with their groups

  Texts Phrases() const;
};

// --- updates ---

// The sections of an update.
struct UpdateSpec {
  fst::StateId firstState;
  Ref<fst::FST> network;
  ByteWriter map{};
  std::vector<std::string> words{};
  std::uint32_t firstId = 0;  // the ids of the words follow each other
  std::string identity{};
  std::string madeFor{};
  const ExtInfo* extInfo = nullptr;
};
std::vector<std::byte> WriteUpdate(const UpdateSpec& update);

// A new word, "h", that can be said at a state of a grammar whose identity is "grammar" and which
// has `nbrWords` words.
std::vector<std::byte> OneMoreWord(const LayeredFstContext& grammar, fst::StateId at,
                                   std::uint32_t nbrWords, std::uint32_t id);

}  // namespace tessal::testing
