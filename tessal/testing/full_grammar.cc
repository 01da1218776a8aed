/*
 * Builds small grammars in memory, stores and reloads them, and works out which phrases they
 * should accept. GrammarData collects the words, their sounds letter by letter, the network and
 * what is known of its states. StoreGrammar writes that in one of several network forms,
 * LoadGrammar reads it back through a factory, and TextsOf lists the phrases of the result in the
 * notation of Expected::Phrases. WriteUpdate and OneMoreWord make streams that add to a grammar.
 * LetterModel serves both building and checking, so the unit ids agree.
 */
#include "tessal/testing/full_grammar.h"

#include <algorithm>
#include <iterator>
#include <memory_resource>
#include <sstream>
#include <stdexcept>

#include "tessal/authoring/model_builder.h"
#include "tessal/context/layers/fst_update.h"
#include "tessal/context/list/list_context.h"
#include "tessal/context/simple_fst_context.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/testing/phrases.h"

namespace tessal::testing {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// A letter's place is its phone id: '.' is 0, 'a' is 1 and 'z' is 26. LetterModel and UnitOf both
// rely on this order.
constexpr std::string_view kLetters = ".abcdefghijklmnopqrstuvwxyz0123456789?#";

// Each field's states go by the ids of its values; the second state is where the field begins.
std::shared_ptr<FieldInfo> MakeFieldInfo(
    const std::map<std::vector<std::uint32_t>, fst::StateId>& prefixes) {
  ByteWriter properties;
  properties.U32(kFields);
  for (std::uint32_t i = 0; i < kFields; ++i) properties.U32(0xF);
  ByteWriter lists;
  lists.U32(kFields - 1);
  for (std::uint32_t field = 0; field + 1 < kFields; ++field) {
    std::vector<std::array<std::uint32_t, 3>> entries;
    for (const auto& [prefix, state] : prefixes) {
      if (prefix.size() != field + 1) continue;
      const std::vector<std::uint32_t> before(prefix.begin(), prefix.end() - 1);
      // Holds the value's id, the state behind the value and the state before it. Value 2 of field
      // 1 has id 12, as in FullGrammar. `at` throws if a shorter prefix is missing, so the map
      // needs the empty one too.
      entries.push_back({10 * field + prefix.back(), state, prefixes.at(before)});
    }
    std::ranges::sort(entries);
    lists.U32(field + 1);
    lists.U32(3);
    lists.U32(static_cast<std::uint32_t>(entries.size()));
    for (const auto& entry : entries) lists.Array<std::uint32_t>(entry);
  }
  MemoryOutputStream out;
  BlockStreamWriter owner(out, kMemory, 1, 0x10000);
  BlockStreamWriter stream(owner.BeginSubStream(BINBLOCKFIELDINFO_TYPE, 0x10000), kMemory,
                           BINBLOCKFIELDINFO_TYPE, 0x10000);
  stream.WriteSection(0x3506f7d7, 0x10000, properties.bytes());
  // Four names of two characters, each with a closing zero, make 12 bytes; the last zero is the
  // literal's own.
  stream.WriteSection(0x3506f7d8, 0x10000, AsBytes("F0\0F1\0F2\0F3", 12));
  stream.WriteSection(0x3506f7d9, 0x10000, lists.bytes());
  // The inner stream has to be closed before its section ends in `owner`, and `owner` before the
  // bytes are read.
  stream.Close();
  owner.EndSection();
  owner.Close();
  return FieldInfo::CreateFromStream(
      BlockStreamReader(OpenMemoryReader(out.bytes(), kMemory), kMemory));
}

}  // namespace

const Ref<AcMod>& LetterModel() {
  static const Ref<AcMod> model = [] {
    authoring::ModelSpec spec;
    spec.phones.clear();
    for (const char letter : kLetters) spec.phones.emplace_back(1, letter);
    const authoring::RandomMixtures mixtures(1, static_cast<std::uint32_t>(kLetters.size()), 1,
                                             spec.featureDim);
    mixtures.FillIn(spec);
    return authoring::LoadModel(spec);
  }();
  return model;
}
UnitId UnitOf(char letter) {
  // REQUIRES: the letter is in kLetters, since the position found is used as the phone id
  // unchecked.
  const auto phone = static_cast<PhoneId>(kLetters.find(letter));
  return LetterModel()->BorrowPhoneticTree().LookupTreeUnit(phone, 0);
}

GrammarData::GrammarData() : GrammarData(LetterModel(), std::string(kLetters)) {}

// `acMod` is moved from here, so `dict` takes its pointer from `model`, which has to be
// initialised first.
GrammarData::GrammarData(Ref<AcMod> acMod, std::string letters)
    : model(std::move(acMod)),
      phones(std::move(letters)),
      transcriptions(NewRef<FstTranscriptions>(0u)),
      dict(std::make_shared<HMMDict>(model.get())),
      extInfo(std::make_shared<ExtInfo>()),
      words(WordStrings::FlatList()) {
  Spell(".");
}

std::uint32_t GrammarData::AddWord(const std::string& text, std::uint32_t id,
                                   const std::string& sound) {
  // `words`, `ids` and `transcriptions` grow together, and the index they share is the word's
  // number, from 0 on.
  words.Add(text);
  ids.push_back(id);
  const auto word = static_cast<std::uint32_t>(ids.size() - 1);
  transcriptions->Resize(word + 1);
  transcriptions->Set(word, Spell(sound));
  return word;
}

std::vector<std::uint16_t> GrammarData::Spell(const std::string& text) {
  std::vector<std::uint16_t> symbols;
  for (const char letter : text) {
    // `phones` must list the letters in the order of the model's phones, as the position is taken
    // for the id.
    const auto phone = static_cast<PhoneId>(phones.find(letter));
    const UnitId unit = model->BorrowPhoneticTree().LookupTreeUnit(phone, 0);
    symbols.push_back(dict->AddUnitSequence({&unit, 1}));
  }
  return symbols;
}

// Units and Words keep the state ids of `data`. The other forms compile the network, which gives
// the states new ids, so `extInfo` and `fieldInfo` have to be remapped before they are archived.
std::vector<std::byte> StoreGrammar(GrammarData data, Form form, const std::string& identity,
                                    StreamType type) {
  const auto grammar = NewRef<SimpleFstContext>(data.model, std::move(data.words));
  const Ref<fst::FSTFlat> words = data.fst.Finish();
  if (form == Form::Units) {
    grammar->SetFst(words);
  } else if (form == Form::Words) {
    grammar->SetSyntaxFst(words, data.transcriptions);
  } else {
    const auto compiler = NewRef<fst::FSTCompiler>(words, data.transcriptions, 0);
    StateIdMap ids;
    auto states = data.extInfo->FetchStateIds();
    if (data.fieldInfo)
      std::ranges::copy(data.fieldInfo->FetchStateIds(), std::back_inserter(states));
    for (const fst::StateId state : states) {
      // States that the infos name become entry states, which gives them an id in the compiled
      // network. A rule may have no state, like "main" in FullGrammar, and is passed over. This
      // must be done before FromFST copies the network.
      if (state != fst::kNoState) ids[state] = compiler->AddEntryState(state);
    }
    data.extInfo->Merge(ids);
    if (data.fieldInfo) data.fieldInfo->Merge(ids);
    const Ref<fst::FSTFlat> compiled = fst::FSTFlat::FromFST(*compiler);
    grammar->SetFst(compiled);
    if (form == Form::Packed) {
      compiled->SortArcs();
      const Ref<fst::FSTPacked3> packed = fst::FSTPacked3::FromFST(*compiled);
      // Ids move in two steps. If state 4 was compiled to 17 and 17 packed to 250, the first Merge
      // has already put 17 into the infos, so this map must lead from 17, not from 4.
      StateIdMap packedIds;
      for (const auto& [unused, id] : ids) packedIds[id] = packed->GetMappedStateId(id);
      data.extInfo->Merge(packedIds);
      if (data.fieldInfo) data.fieldInfo->Merge(packedIds);
      grammar->SetFst(packed);
      grammar->Params().SetFactoryParam(kReadFstOnDemand, 1);
      grammar->Params().SetParam(kKeepSearchStates, 1);
    }
  }
  grammar->SetHmmDict(data.dict);
  grammar->SetExtInfo(data.extInfo);
  grammar->SetIdTable(std::move(data.ids));
  grammar->Config().SetParam(kLmFactorBase, 100);
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  if (type != 0) writer.SetStreamType(type, 0x20000);
  grammar->Archive(writer);
  if (data.fieldInfo) data.fieldInfo->Archive(writer);
  if (!identity.empty()) {
    writer.WriteSection(kIdentitySection, 0x10000, AsBytes(identity.data(), identity.size()));
  }
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

Ref<LayeredFstContext> LoadGrammar(Ref<RandomReader> stored) {
  CtxFactory factory;
  AddLayeredFstContext(factory);
  AddListContext(factory);
  const BlockStreamReader stream(std::move(stored), kMemory);
  // REQUIRES: a stream from which the factory makes a LayeredFstContext, as the cast isn't
  // checked.
  return Ref<LayeredFstContext>(
      static_cast<LayeredFstContext*>(factory.Create(stream, LetterModel()).get()));
}

Ref<LayeredFstContext> LoadGrammar(std::span<const std::byte> stored) {
  return LoadGrammar(OpenMemoryReader(stored, kMemory));
}

std::vector<std::byte> SaveGrammar(LayeredFstContext& ctx) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  ctx.Archive(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

Texts TextsOf(ICtx& ctx) {
  Texts texts;
  for (const Phrase& phrase : PhrasesOf(ctx)) {
    std::string text;
    std::vector<std::uint16_t> letters;
    for (const std::string& word : phrase.words) {
      text += (text.empty() ? "" : " ") + word;
      // Words that begin with '<', such as "<greet>", belong to the text but have no sound.
      if (word[0] == '<') continue;
      // Just the part before '=' is spoken: "bye=0:101" is compared as b, y, e. A word without '='
      // is taken whole, as find then gives npos.
      for (const char letter : word.substr(0, word.find('='))) {
        letters.push_back(UnitOf(letter));
      }
    }
    // Two checks in one: the units must spell the words, and no text may come twice, which the set
    // alone would hide.
    if (phrase.units != letters || !texts.insert(text).second) {
      std::ostringstream message;
      message << "sounds like another phrase: " << phrase;
      throw std::runtime_error(message.str());
    }
  }
  return texts;
}

std::string ValueText(std::uint32_t field, std::uint32_t value) {
  // Field 1 with value 2 gives "bz=0:12". Values from 0 to 2 stay within x, y and z, and ids of
  // different fields can't meet while values are below 10.
  const std::string text{static_cast<char>('a' + field), static_cast<char>('x' + value)};
  return text + "=0:" + std::to_string(10 * field + value);
}

GrammarData FullGrammar(const std::set<Tuple>& tuples) {
  GrammarData data;
  constexpr std::uint32_t kInner = fst::FSTFlagStateIsTagged;
  constexpr std::uint32_t kFinal = kInner | fst::FSTFlagStateIsFinal;
  // Three branches leave state 0 besides the tuples: by 1 with "hello" to 2, by 4 and 9 with "bye"
  // to 5, and by 11 with "to" to 7. State 2 is final, so "hello" can stand alone; 5 and 7 aren't,
  // so the others need their slot filled.
  for (const fst::StateId state : {0u, 1u, 4u, 5u, 7u, 9u, 11u, 100u}) {
    data.fst.AddState(state, kInner);
  }
  for (const fst::StateId state : {2u, 3u, 6u, 8u}) data.fst.AddState(state, kFinal);
  // A slot is an arc without input that has the slot's label as output. ExtInfo notes both of its
  // ends, twice for the name slot, which occurs in two places.
  const auto slot = [&](fst::StateId from, fst::Label label, fst::StateId to) {
    data.fst.AddArc(from, {to, fst::kLabelNoInput, label, 0});
    data.extInfo->AddSlot(label, label == kName ? "name" : "town",
                          std::vector<ExtInfo::SlotEntry>{{from, to, 100}});
  };
  // Takes word number 0, which the tuples below need as the sign of a word not yet added.
  data.AddWord("?");
  data.AddEpsilon(0, 1, kGreet);
  data.AddWordArc(1, data.AddWord("hello", 100), 2);
  slot(2, kName, 3);
  data.AddEpsilon(0, 4);
  data.AddEpsilon(4, 9, kPolite);
  data.AddWordArc(9, data.AddWord("bye", 101), 5);
  slot(5, kName, 6);
  data.AddEpsilon(0, 11);
  data.AddWordArc(11, data.AddWord("to"), 7);
  slot(7, kTown, 8);
  data.extInfo->AddActivatable(kGreet, "greet", std::vector<fst::StateId>{1});
  data.extInfo->AddRule(kBye, "bye", 4);
  data.extInfo->AddTag(kPolite, "polite", {0, 77});
  data.extInfo->AddRule(0x40000006, "main", fst::kNoState);

  std::map<std::vector<std::uint32_t>, fst::StateId> prefixes{{{}, 100}};
  std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t> words;
  data.AddEpsilon(0, 100);
  for (const Tuple& tuple : tuples) {
    for (std::uint32_t field = 0; field < kFields; ++field) {
      const std::vector<std::uint32_t> before(tuple.begin(), tuple.begin() + field);
      const std::vector<std::uint32_t> prefix(tuple.begin(), tuple.begin() + field + 1);
      // New prefixes get the next free id. {0,1,0,0} takes 101 to 104; {0,1,2,0} then shares 101
      // and 102 and adds 105 and 106. A known prefix uses up no id, as the map doesn't grow.
      const auto next = static_cast<fst::StateId>(100 + prefixes.size());
      const auto [found, isNew] = prefixes.try_emplace(prefix, next);
      if (!isNew) continue;
      auto& word = words[{field, tuple[field]}];
      if (word == 0) {
        word = data.AddWord(ValueText(field, tuple[field]).substr(0, 2), 10 * field + tuple[field]);
      }
      // Final states stand behind the last field alone, so a phrase needs values for all fields.
      data.fst.AddState(found->second, field + 1 == kFields ? kFinal : kInner);
      data.AddWordArc(prefixes.at(before), word, found->second);
    }
  }
  data.fst.SetInitialState(0);
  data.fieldInfo = MakeFieldInfo(prefixes);
  return data;
}

GrammarData ListGrammar(fst::TestRandom& random, const std::string& tag) {
  GrammarData data;
  constexpr std::uint32_t kInner = fst::FSTFlagStateIsTagged;
  data.fst.AddState(1, kInner | fst::FSTFlagStateIsFinal);
  data.fst.AddState(0, kInner);
  data.fst.AddState(2, kInner);
  data.fst.SetInitialState(0);
  data.AddEpsilon(0, 2, 0x40000000);
  data.extInfo->AddTag(0x40000000, tag, {3, random() % 100});
  data.AddWord("?");
  const std::uint32_t nbrWords = 1 + random() % 4;
  for (std::uint32_t i = 0; i < nbrWords; ++i) {
    std::string text;
    for (std::uint32_t letter = 0; letter < 3; ++letter)
      text += static_cast<char>('a' + random() % 26);
    // The word starts at state 0 or, behind the tag, at state 2. The index at its end keeps words
    // different even if their letters are equal.
    data.AddWordArc(random() % 2 * 2, data.AddWord(text + std::to_string(i), random() % 100), 1);
  }
  return data;
}

GrammarData SlotGrammar(Ref<AcMod> model, std::string letters, const std::string& first,
                        const std::string& second) {
  GrammarData data(std::move(model), std::move(letters));
  constexpr std::uint32_t kInner = fst::FSTFlagStateIsTagged;
  for (const fst::StateId state : {0u, 1u, 2u, 3u}) data.fst.AddState(state, kInner);
  data.fst.AddState(4, kInner | fst::FSTFlagStateIsFinal);
  data.fst.SetInitialState(0);
  const auto addSlot = [&](fst::StateId from, fst::Label label, const char* name) {
    data.fst.AddArc(from, {from + 1, fst::kLabelNoInput, label, 0});
    data.extInfo->AddSlot(label, name, std::vector<ExtInfo::SlotEntry>{{from, from + 1, 0}});
  };
  data.AddWord("");
  data.AddWordArc(0, data.AddWord(first, 100), 1);
  addSlot(1, kDish, "dish");
  data.AddWordArc(2, data.AddWord(second, 101), 3);
  addSlot(3, kTown, "town");
  return data;
}

std::set<Tuple> RandomTuples(fst::TestRandom& random) {
  std::set<Tuple> tuples;
  // The set drops repeats, so this goes on until 12 of the 3 * 3 * 3 * 3 = 81 possible tuples are
  // in.
  while (tuples.size() < 12)
    tuples.insert({random() % 3, random() % 3, random() % 3, random() % 3});
  return tuples;
}

Texts Expected::Phrases() const {
  Texts texts;
  const auto addAll = [&](const std::string& before, const std::string& slot) {
    const auto found = slots.find(slot);
    // A slot without an entry lets no phrase through.
    if (found == slots.end()) return;
    for (const std::string& text : found->second) texts.insert(before + " " + text);
  };
  if (!startsInside) {
    if (greet) {
      texts.insert("<greet> hello=0:100");
      if (!update.empty()) texts.insert("<greet> " + update);
      addAll("<greet> hello=0:100", "name");
    }
    if (bye) addAll("<polite>=0:77 bye=0:101", "name");
    addAll("to", "town");
  }
  for (const Tuple& tuple : tuples) {
    if (!isKnown(tuple)) continue;
    std::string text;
    // Spells the fields from `start` to `stop`, both included: 1 to 2 of {0,1,2,0} gives "by=0:11
    // cz=0:22". Tuples that agree there give one text.
    for (std::uint32_t i = start; i <= stop; ++i)
      text += (i == start ? "" : " ") + ValueText(i, tuple[i]);
    texts.insert(text);
  }
  for (const auto& [group, more] : merged) texts.insert(more.begin(), more.end());
  return texts;
}

std::vector<std::byte> WriteUpdate(const UpdateSpec& update) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, BINBLOCKFSTUPDATE_TYPE, 0x10000);
  writer.WriteSection(0x9430fb8c, 0x10000, update.network->FillBuffer());
  writer.WriteSection(0x9430f9f4, 0x10000, std::as_bytes(std::span(&update.firstState, 1)));
  writer.WriteSection(0x9430fb1d, 0x10000, update.map.bytes());
  if (!update.words.empty()) {
    // Each entry has its flags, a short id and a text.
    ByteWriter offsets;
    ByteWriter entries;
    offsets.U32(0);
    // An offset is noted after each entry, with 0 in front, so n entries have n + 1 offsets. The
    // word "h" takes 1 + 4 + 1 = 6 bytes, which gives 0 and 6.
    for (std::uint32_t i = 0; i < update.words.size(); ++i) {
      entries.U8(5);
      entries.U32(update.firstId + i);
      entries.Bytes(AsBytes(update.words[i].data(), update.words[i].size()));
      offsets.U32(static_cast<std::uint32_t>(entries.size()));
    }
    ByteWriter words;
    words.U32(static_cast<std::uint32_t>(update.words.size()));
    words.U32(static_cast<std::uint32_t>(update.words.size() + 1));
    words.U32(5);
    words.Bytes(offsets.bytes());
    words.Bytes(entries.bytes());
    writer.WriteSection(0x487a9106, 0x10000, words.bytes());
  }
  writer.WriteSection(kIdentitySection, 0x10000,
                      AsBytes(update.identity.data(), update.identity.size()));
  if (update.extInfo != nullptr) update.extInfo->Archive(writer);
  const Dependency dependency{0x3506f4c8, update.madeFor};
  writer.WriteDependencies({&dependency, 1});
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

std::vector<std::byte> OneMoreWord(const LayeredFstContext& grammar, fst::StateId at,
                                   std::uint32_t nbrWords, std::uint32_t id) {
  const UnitId h = UnitOf('h');
  const auto entries = grammar.BorrowHmmDict()->entries();
  // The entry's index is the input label of the new arc. REQUIRES: the grammar's dictionary has an
  // entry that begins with h, as the spelling of "hello" brings one.
  const auto found = std::ranges::find_if(
      entries, [h](const HMMDictEntry& entry) { return entry.units()[0] == h; });
  // The network numbers its own states 0 and 1, but its arcs name targets counted from
  // `firstState`: state 1 is 1048576 + 1.
  UpdateSpec update{1 << 20, nullptr};
  fst::FSTFlatBuilder network;
  network.AddState(0);
  network.SetInitialState(0);
  network.AddArc(0, fst::FSTPatched::kDeltaArc);
  // Word numbers start at 0, so the first new word has the number `nbrWords` and follows those of
  // the grammar.
  network.AddArc(
      0, {update.firstState + 1, static_cast<fst::Label>(found - entries.begin()), nbrWords, 0});
  network.AddState(1, fst::FSTFlagStateIsFinal | fst::FSTFlagStateIsTagged);
  network.AddArc(1, {update.firstState + 1, 0, 0, 0});
  update.network = network.Finish();
  // Pairs the grammar's state `at` with state 0 of the network, where the new word begins.
  update.map.U32(at);
  update.map.U32(0);
  update.words = {"h"};
  update.firstId = id;
  update.madeFor = "grammar";
  return WriteUpdate(update);
}

}  // namespace tessal::testing
