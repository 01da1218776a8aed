// All layers together, over a small grammar that has everything: rules, slots, tags and a form of
// four fields. It is searched as a stored network and as one that is compiled on the way.
#include "context/layered_fst_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <memory_resource>
#include <set>
#include <string>

#include "context/layers/fields.h"
#include "context/layers/fst_update.h"
#include "context/layers/guest_merge.h"
#include "context/layers/host_slots.h"
#include "context/layers/rules.h"
#include "context/simple_fst_context.h"
#include "testing/fst_probes.h"
#include "testing/model_builder.h"
#include "testing/phrases.h"
#include "testing/random_fst.h"

namespace tessal {
namespace {

using fst::kLabelNoInput;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using testing::Phrase;
using testing::PhrasesOf;

// All readers and writers below draw on it. It lives to the end of the program, so no stream can
// outlast its memory.
MemoryResource* const kMemory = std::pmr::new_delete_resource();

class TestLogger final : public EventLogger {
 public:
  // The view is copied into a string, since nothing says that the caller's buffer outlives the
  // call.
  void Log(std::string_view line) override { lines.emplace_back(line); }
  std::vector<std::string> lines;
};

// A letter's place here is its phone id: "." is 0, "a" is 1, "0" is 27 and "#" is 38. Model()
// names the phones in the same order, so both have to be read from this string. UnitOf() doesn't
// check for letters that aren't in it, so every letter that a test spells must be added here.
constexpr std::string_view kLetters = ".abcdefghijklmnopqrstuvwxyz0123456789?#";

// Phones are letters, and each has a unit of its own.
const Ref<AcMod>& Model() {
  // Built at the first call and then shared by all tests of the program. Unit ids are therefore
  // the same for every grammar, which lets TextsOf() compare units across grammars.
  static const Ref<AcMod> model = [] {
    testing::ModelSpec spec;
    spec.phones.clear();
    for (const char letter : kLetters) spec.phones.emplace_back(1, letter);
    const testing::RandomMixtures mixtures(1, static_cast<std::uint32_t>(kLetters.size()), 1,
                                           spec.featureDim);
    mixtures.FillIn(spec);
    return testing::LoadModel(spec);
  }();
  return model;
}
UnitId UnitOf(char letter) {
  const auto phone = static_cast<PhoneId>(kLetters.find(letter));
  return Model()->BorrowPhoneticTree().LookupTreeUnit(phone, 0);
}

// The data of a grammar in the making. Words are spelled as they are written.
struct GrammarData {
  // "." is spelled before any word, so it has the first place in the dictionary of each test
  // grammar.
  GrammarData() { Spell("."); }

  // Texts, ids and transcriptions are three lists with the word's number as their common index, so
  // they must grow together. Numbers count from 0. Each grammar with words adds "?" first, which
  // keeps 0 away from real words. A word with the default id shows up bare in the phrases, such as
  // "to"; "hello" with id 100 becomes "hello=0:100".
  std::uint32_t AddWord(const std::string& text, std::uint32_t id = 0xFFFFFFFF) {
    words.Add(text);
    ids.push_back(id);
    const auto word = static_cast<std::uint32_t>(ids.size() - 1);
    transcriptions->Resize(word + 1);
    transcriptions->Set(word, Spell(text));
    return word;
  }
  // Each letter becomes a dictionary entry of a single unit, so a word of five letters has five
  // input symbols. Called for its effect on the dictionary alone, it makes symbols available to
  // arcs that have units already.
  std::vector<std::uint16_t> Spell(const std::string& text) {
    std::vector<std::uint16_t> symbols;
    for (const char letter : text) {
      const UnitId unit = UnitOf(letter);
      symbols.push_back(dict->AddUnitSequence({&unit, 1}));
    }
    return symbols;
  }
  // The word's number is the input as well as the output. Such a network can't be searched by
  // sounds until the transcriptions replace the inputs by units.
  void AddWordArc(fst::StateId from, std::uint32_t word, fst::StateId to, fst::Weight weight = 0) {
    fst.AddArc(from, {to, word, word, weight});
  }
  // Such an arc takes no sound. With an output it is how a rule or tag gets into the phrase, as
  // "<greet>" does.
  void AddEpsilon(fst::StateId from, fst::StateId to, fst::Label output = fst::FST_LABEL_EPSILON) {
    fst.AddArc(from, {to, fst::FST_LABEL_EPSILON, output, 0});
  }

  fst::FSTFlatBuilder fst;
  Ref<FstTranscriptions> transcriptions = fst::MakeFST<FstTranscriptions>(0u);
  std::shared_ptr<HMMDict> dict = std::make_shared<HMMDict>(Model().get());
  std::shared_ptr<ExtInfo> extInfo = std::make_shared<ExtInfo>();
  // Null for grammars without a form. Store() then writes no field section.
  std::shared_ptr<FieldInfo> fieldInfo;
  WordStrings words = WordStrings::FlatList();
  std::vector<std::uint32_t> ids;
};

// How the network of a grammar is stored.
enum class Form { Compiled, Words, Units };

// Stores the grammar, whose network has units already or words. Those may be compiled first.
std::vector<std::byte> Store(GrammarData data, Form form, const std::string& identity = "") {
  // Words and ids are moved out of the data, which is why Store() takes it by value. The
  // dictionary and the infos hang on shared pointers, though, and the copy has them in common with
  // the original: renumbering below changes them in place.
  const auto grammar = fst::MakeFST<SimpleFstContext>(Model(), std::move(data.words));
  const Ref<fst::FSTFlat> words = data.fst.Finish();
  if (form == Form::Units) {
    grammar->SetFst(words);
  } else if (form == Form::Words) {
    grammar->SetSyntaxFst(words, data.transcriptions);
  } else {
    const auto compiler = fst::MakeFST<fst::FSTCompiler>(words, data.transcriptions, 0);
    // The compiled network has state numbers of its own, but slots, rules and fields refer to
    // states of the word network. Each state they name is made an entry state, which gives it a
    // number in the new network, and the pairs of old and new numbers are collected here for
    // Merge().
    StateIdMap ids;
    auto states = data.extInfo->FetchStateIds();
    if (data.fieldInfo)
      std::ranges::copy(data.fieldInfo->FetchStateIds(), std::back_inserter(states));
    for (const fst::StateId state : states) {
      // The rule "main" has no state of its own, so kNoState does turn up in the list and must not
      // reach the compiler.
      if (state != fst::kNoState) ids[state] = compiler->AddEntryState(state);
    }
    // Without this step the stored infos would still point at states of the word network, and a
    // slot or field would open at the wrong place.
    data.extInfo->Merge(ids);
    if (data.fieldInfo) data.fieldInfo->Merge(ids);
    grammar->SetFst(fst::FSTFlat::FromFST(*compiler));
  }
  grammar->SetHmmDict(data.dict);
  grammar->SetExtInfo(data.extInfo);
  grammar->SetIdTable(std::move(data.ids));
  // Without a base the language-model factor can't be set. At 100, a factor of 50 halves the
  // weights, which WeightsFollowTheFactor relies on.
  grammar->Config().SetParam(kLmFactorBase, 100);
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  grammar->Archive(writer);
  // The simple grammar that is stored here doesn't hold the field info, so it is written behind it
  // into the same stream, where the layered grammar finds it.
  if (data.fieldInfo) data.fieldInfo->Archive(writer);
  // The identity is what an update names as the grammar it was made for. Only the patch tests need
  // one.
  if (!identity.empty()) {
    writer.WriteSection(kIdentitySection, 0x10000, AsBytes(identity.data(), identity.size()));
  }
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

// Goes through the factory, as a host would, so that the stored type decides what is built. The
// cast is unchecked and holds because nothing but the layered grammar is registered. Callers pass
// temporary buffers, so the grammar has to manage without the bytes once this returns.
Ref<LayeredFstContext> Load(std::span<const std::byte> stored) {
  CtxFactory factory;
  AddLayeredFstContext(factory);
  const BlockStreamReader stream(OpenMemoryReader(stored, kMemory), kMemory);
  return Ref<LayeredFstContext>(
      static_cast<LayeredFstContext*>(factory.Create(stream, Model()).get()));
}

std::vector<std::byte> Save(LayeredFstContext& ctx) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  ctx.Archive(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

using Texts = std::set<std::string>;

// The phrases by their words. Checks on the way that every word has its own sounds.
Texts TextsOf(ICtx& ctx) {
  Texts texts;
  for (const Phrase& phrase : PhrasesOf(ctx)) {
    std::string text;
    std::vector<std::uint16_t> letters;
    for (const std::string& word : phrase.words) {
      text += (text.empty() ? "" : " ") + word;
      // Rules and tags, such as "<polite>=0:77", are in the phrase but make no sound, so they add
      // no letters.
      if (word[0] == '<') continue;
      // What follows "=" is the id. "hello=0:100" gives the units of h, e, l, l, o. Without "=",
      // find() returns npos and substr() takes the whole word.
      for (const char letter : word.substr(0, word.find('='))) {
        letters.push_back(UnitOf(letter));
      }
    }
    EXPECT_EQ(phrase.units, letters) << phrase;
    // PhrasesOf() returns a set, so equal phrases are one already. Two with the same text differ
    // in something else, such as the weight, and that is an error here.
    EXPECT_TRUE(texts.insert(text).second) << phrase;
  }
  return texts;
}

// --- the grammar with everything ---

constexpr fst::Label kGreet = 0x40000001;
// These labels share the output side of arcs with word numbers. Those count up from 0 and stay far
// below 0x40000000, so the two kinds can't be mixed up.
constexpr fst::Label kBye = 0x40000002;
constexpr fst::Label kName = 0x40000003;
constexpr fst::Label kTown = 0x40000004;
constexpr fst::Label kPolite = 0x40000005;
// The names "F0" to "F3", the literal in MakeFieldInfo() and the four draws in RandomTuples()
// depend on this number too and have to change with it.
constexpr std::uint32_t kFields = 4;
using Tuple = std::array<std::uint32_t, kFields>;  // a value 0, 1 or 2 for each field

// Field 1 with value 2 is "bz=0:12": the field picks the first letter, the value the second, and
// the id is 10 * field + value. Ids of different fields can't collide as long as values stay below
// 10. FullGrammar() cuts off the first two characters to get the written word.
std::string ValueText(std::uint32_t field, std::uint32_t value) {
  const std::string text{static_cast<char>('a' + field), static_cast<char>('x' + value)};
  return text + "=0:" + std::to_string(10 * field + value);
}

// Each field's states go by the ids of its values; the second state is where the field begins.
std::shared_ptr<FieldInfo> MakeFieldInfo(
    const std::map<std::vector<std::uint32_t>, fst::StateId>& prefixes) {
  // The info is written byte by byte in its stored form and then read back, so the tests use the
  // same reader as real grammars.
  ByteWriter properties;
  properties.U32(kFields);
  for (std::uint32_t i = 0; i < kFields; ++i) properties.U32(0xF);
  ByteWriter lists;
  // One list less than there are fields: a list tells where one can go on behind a field, and
  // nothing follows the last one.
  lists.U32(kFields - 1);
  for (std::uint32_t field = 0; field + 1 < kFields; ++field) {
    std::vector<std::array<std::uint32_t, 3>> entries;
    for (const auto& [prefix, state] : prefixes) {
      // A prefix of length field + 1 ends with a value of this field, so its state is the one
      // behind that value.
      if (prefix.size() != field + 1) continue;
      const std::vector<std::uint32_t> before(prefix.begin(), prefix.end() - 1);
      // If {0} leads to state 101 and {0, 2} to 103, field 1 gets the entry {12, 103, 101}. The
      // same id occurs in several entries when the value follows different beginnings. at() relies
      // on every shorter prefix, down to the empty one, being in the map.
      entries.push_back({10 * field + prefix.back(), state, prefixes.at(before)});
    }
    // Puts the entries of one id side by side, in the order of their states.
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
  // Four names of three bytes each: the twelfth byte is the zero that ends the literal, so the
  // last name is terminated like the others.
  stream.WriteSection(0x3506f7d8, 0x10000, AsBytes("F0\0F1\0F2\0F3", 12));
  stream.WriteSection(0x3506f7d9, 0x10000, lists.bytes());
  // From the inside out: the inner stream must be complete before the section that holds it ends,
  // and that one before its owner is closed.
  stream.Close();
  owner.EndSection();
  owner.Close();
  return FieldInfo::CreateFromStream(
      BlockStreamReader(OpenMemoryReader(out.bytes(), kMemory), kMemory));
}

//   greet: hello [name]        bye: <polite> bye name        to town        the tuples of the form
GrammarData FullGrammar(const std::set<Tuple>& tuples) {
  // The fixed part uses states up to 11, the form those from 100 on. The form is a tree: tuples
  // with the same beginning share states and arcs until they differ.
  GrammarData data;
  constexpr std::uint32_t kFinal = fst::FSTFlagStateIsFinal;
  // State 2 is final, so "hello" is a phrase even without a name. State 5, behind "bye", and state
  // 7, behind "to", aren't, so those two need a guest in their slot.
  for (const fst::StateId state : {2u, 3u, 6u, 8u}) data.fst.AddState(state, kFinal);
  const auto slot = [&](fst::StateId from, fst::Label label, fst::StateId to) {
    // No search gets through an arc with kLabelNoInput, so the slot stays shut until a guest fills
    // it. The weight 100 is in the slot's entry, not on the arc.
    data.fst.AddArc(from, {to, kLabelNoInput, label, 0});
    data.extInfo->AddSlot(label, label == kName ? "name" : "town",
                          std::vector<ExtInfo::SlotEntry>{{from, to, 100}});
  };
  // Takes word number 0, which the loop over the tuples uses for "not added yet".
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
  // "greet" is known by the label on its arc and shows in the phrases. "bye" is known by its state
  // 4, whose arc has no output, so its phrases begin with the tag "polite" instead.
  data.extInfo->AddActivatable(kGreet, "greet", std::vector<fst::StateId>{1});
  data.extInfo->AddRule(kBye, "bye", 4);
  data.extInfo->AddTag(kPolite, "polite", {0, 77});
  // Without a state, this rule stands for the beginning of the whole grammar.
  data.extInfo->AddRule(0x40000006, "main", fst::kNoState);

  // The empty prefix is state 100, where the form begins. Without tuples this state has no way
  // out, and the form adds no phrase.
  std::map<std::vector<std::uint32_t>, fst::StateId> prefixes{{{}, 100}};
  std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t> words;
  data.AddEpsilon(0, 100);
  for (const Tuple& tuple : tuples) {
    for (std::uint32_t field = 0; field < kFields; ++field) {
      const std::vector<std::uint32_t> before(tuple.begin(), tuple.begin() + field);
      const std::vector<std::uint32_t> prefix(tuple.begin(), tuple.begin() + field + 1);
      // Worked out before try_emplace(), which changes the size. With the empty prefix in the map,
      // the tuple {0, 2, 1, 0} gets states 101 to 104; {0, 2, 2, 0} after it shares 101 and 102
      // and adds 105 and 106.
      const auto next = static_cast<fst::StateId>(100 + prefixes.size());
      const auto [found, isNew] = prefixes.try_emplace(prefix, next);
      // Another tuple has brought this beginning already. A second arc for it would double its
      // phrases.
      if (!isNew) continue;
      // A value of a field is one word wherever it occurs in the tree. For a new key the map puts
      // in 0, and the reference lets the number be entered below.
      auto& word = words[{field, tuple[field]}];
      if (word == 0) {
        word = data.AddWord(ValueText(field, tuple[field]).substr(0, 2), 10 * field + tuple[field]);
      }
      data.fst.AddState(found->second, field + 1 == kFields ? kFinal : 0);
      data.AddWordArc(prefixes.at(before), word, found->second);
    }
  }
  data.fst.SetInitialState(0);
  data.fieldInfo = MakeFieldInfo(prefixes);
  return data;
}

// A list of random words, some of them behind a tag.
GrammarData ListGrammar(fst::TestRandom& random, const std::string& name) {
  GrammarData data;
  data.fst.AddState(1, fst::FSTFlagStateIsFinal);
  data.fst.AddState(0);
  data.fst.SetInitialState(0);
  // Every list uses this same label for its tag, whatever the name. A host with several guests
  // therefore has to keep their labels apart.
  data.AddEpsilon(0, 2, 0x40000000);
  data.extInfo->AddTag(0x40000000, name, {3, random() % 100});
  data.AddWord("?");
  const std::uint32_t nbrWords = 1 + random() % 4;
  for (std::uint32_t i = 0; i < nbrWords; ++i) {
    std::string text;
    for (std::uint32_t letter = 0; letter < 3; ++letter)
      text += static_cast<char>('a' + random() % 26);
    // The word starts at 0 or at 2, that is with or without the tag. If none starts at 2, the tag
    // leads nowhere and shows in no phrase. The number i at the end keeps the words of a list
    // distinct even if the letters repeat.
    data.AddWordArc(random() % 2 * 2, data.AddWord(text + std::to_string(i), random() % 100), 1);
  }
  return data;
}

// Draws until there are 12 different tuples out of the 81 possible ones.
std::set<Tuple> RandomTuples(fst::TestRandom& random) {
  std::set<Tuple> tuples;
  while (tuples.size() < 12)
    tuples.insert({random() % 3, random() % 3, random() % 3, random() % 3});
  return tuples;
}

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
  // A list, as a guest may be merged repeatedly, into one group or several. Removing a group must
  // leave its entries in other groups alone.
  std::vector<std::pair<std::uint32_t, Texts>> merged;  // with their groups

  Texts Phrases() const {
    Texts texts;
    const auto addAll = [&](const std::string& before, const std::string& slot) {
      const auto found = slots.find(slot);
      // An empty slot adds nothing, not even the words before it. "hello" alone is therefore
      // inserted separately.
      if (found == slots.end()) return;
      for (const std::string& text : found->second) texts.insert(before + " " + text);
    };
    // When the form starts behind its first field, the search begins in the middle of the network
    // and misses greet, bye and to. Merged guests don't hang on that beginning and stay in.
    if (!startsInside) {
      if (greet) {
        texts.insert("<greet> hello=0:100");
        addAll("<greet> hello=0:100", "name");
      }
      if (bye) addAll("<polite>=0:77 bye=0:101", "name");
      addAll("to", "town");
    }
    for (const Tuple& tuple : tuples) {
      if (!isKnown(tuple)) continue;
      std::string text;
      for (std::uint32_t i = start; i <= stop; ++i)
        text += (i == start ? "" : " ") + ValueText(i, tuple[i]);
      // Cutting can make tuples equal: {0, 1, 0, 0} and {2, 1, 0, 0} both leave "by=0:11" if field
      // 1 alone is said. The set keeps one of them, as the grammar is expected to.
      texts.insert(text);
    }
    for (const auto& [group, more] : merged) texts.insert(more.begin(), more.end());
    return texts;
  }
};

// The parameter is the form in which the host is stored. Guests choose their own, so mixed pairs
// occur as well.
class LayersTest : public ::testing::TestWithParam<Form> {
 protected:
  Ref<LayeredFstContext> Make(GrammarData data) { return Load(Store(std::move(data), GetParam())); }
};
INSTANTIATE_TEST_SUITE_P(, LayersTest, ::testing::Values(Form::Compiled, Form::Words),
                         [](const auto& param) {
                           return param.param == Form::Words ? "Words" : "Compiled";
                         });

// Goes through all ten ranges of fields, each first open and then narrowed to known ids. After
// each one, ResetFields() has to bring the full grammar back.
TEST_P(LayersTest, FieldsCutAndFilterTheForm) {
  fst::TestRandom random(3);
  Expected all;
  all.tuples = RandomTuples(random);
  const auto host = Make(FullGrammar(all.tuples));
  auto& fields = *host->QueryInterface<ICtxFieldActivation>();
  const std::string names[] = {"F0", "F1", "F2", "F3"};
  ASSERT_EQ(TextsOf(*host), all.Phrases());
  for (std::uint32_t start = 0; start < kFields; ++start) {
    for (std::uint32_t stop = start; stop < kFields; ++stop) {
      SCOPED_TRACE(names[start] + names[stop]);
      Expected expected = all;
      expected.start = start;
      expected.stop = stop;
      expected.startsInside = start > 0;
      fields.ActivateField(names[start], names[stop], FieldStatus::Open);
      EXPECT_EQ(TextsOf(*host), expected.Phrases());
      // Asked twice, here and elsewhere: the second search meets whatever the first one left
      // behind in the grammar.
      EXPECT_EQ(TextsOf(*host), expected.Phrases());
      fields.ResetFields();

      // Behind the field before, or within the field itself, from what the host knows.
      for (const std::uint32_t from : {start - 1, start}) {
        // With start 0, start - 1 wraps round to the largest number and is skipped here. So is 3,
        // the last field, which has no list to go on from.
        if (from >= kFields - 1) continue;
        const auto pick = [&] {
          // Taken from a tuple that exists, so the id is certain to be known. Both draws may give
          // the same value, which the grammar must accept as well.
          return (*std::next(all.tuples.begin(), random() % all.tuples.size()))[from];
        };
        const std::uint32_t value = pick();
        const std::uint32_t other = pick();
        const CtxUserId ids[] = {{0, 10 * from + value}, {0, 10 * from + other}};
        // Captured by value, since the function is kept in an object that outlives these
        // variables.
        expected.isKnown = [=](const Tuple& tuple) {
          return tuple[from] == value || tuple[from] == other;
        };
        // The status comes first: ActivateFieldFrom() is refused for a field that hasn't been
        // activated with one, as the end of this test shows.
        fields.ActivateField(names[start], names[stop], FieldStatus::KnownIds);
        EXPECT_EQ(fields.CheckUserIds(names[start], names[from], ids), std::nullopt);
        // In two steps, as a host does that learns more.
        fields.ActivateFieldFrom(names[start], names[from], {ids, 1});
        // Adds to the first id and doesn't replace it; the phrases of both values are expected.
        fields.ActivateFieldFrom(names[start], names[from], {ids + 1, 1});
        EXPECT_EQ(TextsOf(*host), expected.Phrases()) << from << value << other;
        EXPECT_EQ(TextsOf(*host), expected.Phrases());
        fields.ResetFields();
      }
      ASSERT_EQ(TextsOf(*host), all.Phrases());
    }
  }
  const CtxUserId unknown[] = {{0, 10}, {0, 99}};
  // The result is the index of the first id that isn't known. 10 is value 0 of F1, while 99
  // belongs to no value, so the answer is 1.
  EXPECT_EQ(fields.CheckUserIds("F2", "F1", unknown), 1u);
  EXPECT_THROW(fields.ActivateField("F9", {}, FieldStatus::Open), ArgError);
  EXPECT_THROW(fields.ActivateField("F1", "F9", FieldStatus::Open), ArgError);
  EXPECT_THROW(fields.ActivateFieldFrom("F1", "F0", unknown), ArgError);  // no status
  EXPECT_EQ(TextsOf(*host), all.Phrases());
}

// Random calls go to the grammar and, in parallel, to Expected, and the phrases are compared after
// each step. A failure is found again by its seed and step.
TEST_P(LayersTest, EverythingInRandomOrder) {
  for (std::uint32_t seed = 1; seed <= 12; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    Expected expected;
    expected.tuples = RandomTuples(random);
    const auto host = Make(FullGrammar(expected.tuples));
    std::vector<Ref<LayeredFstContext>> guests;
    std::vector<Texts> texts;
    for (int i = 0; i < 4; ++i) {
      guests.push_back(Load(Store(ListGrammar(random, "tag" + std::to_string(i)),
                                  i % 2 == 0 ? Form::Words : Form::Compiled)));
      // Taken while the guest still stands alone. Later the host must offer exactly these texts in
      // its slots and groups.
      texts.push_back(TextsOf(*guests.back()));
    }
    auto& slots = *host->QueryInterface<ICtxHostSlots>();
    auto& rules = *host->QueryInterface<ICtxRuleActivation>();
    auto& merge = *host->QueryInterface<ICtxGuestMerge>();
    auto& fields = *host->QueryInterface<ICtxFieldActivation>();
    // Has words, but no grammar.
    WordStrings word = WordStrings::FlatList();
    word.Add("?");
    const auto empty = fst::MakeFST<SimpleFstContext>(Model(), std::move(word));
    // Loads and updates nest, so the test counts how many are still open and closes just as many.
    std::uint32_t loads = 0;
    std::uint32_t updates = 0;
    for (int step = 0; step < 60; ++step) {
      const std::uint32_t guest = random() % 4;
      const std::string slot = random() % 2 == 0 ? "name" : "town";
      switch (random() % 14) {
        case 0:
        case 1:
        case 2:
          // With false as the last argument a guest may be replaced, so a filled slot simply
          // changes hands. This also works while the host is loaded or an update is open, and
          // shows in the next search.
          slots.AddGuest(slot, guests[guest], false);
          expected.slots[slot] = texts[guest];
          break;
        case 3:
          // The slot may be empty already; then the call changes nothing.
          slots.RemoveGuest(slot);
          expected.slots.erase(slot);
          break;
        case 4:
          if (random() % 2 == 0) {
            rules.ActivateRule("greet");
          } else {
            rules.ActivateAllRules();
          }
          expected.greet = true;
          break;
        case 5:
          if (random() % 2 == 0) {
            rules.DeactivateRule("greet");
          } else {
            // "All" means those like greet. The rule bye keeps its state, and so expected.bye
            // isn't touched here or above.
            rules.DeactivateAllRules();
          }
          expected.greet = false;
          break;
        case 6:
          expected.bye = !expected.bye;
          if (expected.bye) {
            rules.ActivateRule("bye");
          } else {
            rules.DeactivateRule("bye");
          }
          break;
        case 7: {
          const std::uint32_t group = random() % 3;
          merge.AddGuest(guests[guest], group);
          expected.merged.emplace_back(group, texts[guest]);
          break;
        }
        case 8: {
          const std::uint32_t group = random() % 3;
          merge.RemoveGroup(group);
          std::erase_if(expected.merged, [&](const auto& entry) { return entry.first == group; });
          break;
        }
        case 9:
          // Takes back the former range first. The empty second name below lets the form run to
          // its last field, so expected.stop stays as it is.
          fields.ResetFields();
          expected.start = random() % kFields;
          expected.startsInside = expected.start > 0;
          fields.ActivateField("F" + std::to_string(expected.start), {}, FieldStatus::Open);
          break;
        case 10:
          host->LoadOnRecognizer();
          ++loads;
          break;
        case 11:
          for (; loads != 0; --loads) host->UnloadFromRecognizer();
          break;
        case 12:
          // No update can begin on a loaded grammar. The other way round it works: case 10 loads
          // the host even while updates are open.
          if (loads != 0) {
            EXPECT_THROW(host->BeginUpdate(), StateError);
          } else {
            host->BeginUpdate();
            ++updates;
          }
          break;
        default:
          // What is refused changes nothing.
          EXPECT_THROW(slots.AddGuest("name", host, false), ArgError);
          EXPECT_THROW(merge.AddGuest(host, 0), ArgError);
          // Groups go from 0 to 2, so 3 is the first that is refused.
          EXPECT_THROW(merge.AddGuest(guests[0], 3), ArgError);
          EXPECT_THROW(slots.AddGuest("nowhere", guests[0], false), ArgError);
          // A tag has a label and a name as a rule does, but can't be switched.
          EXPECT_THROW(rules.DeactivateRule("polite"), ArgError);
          EXPECT_THROW(slots.AddGuest(slot, empty, false), StateError);
          EXPECT_THROW(merge.AddGuest(empty, 1), StateError);
          {
            // While somebody holds the network of a search, guests can't change. The block ends
            // that hold before the updates are committed.
            const SearchFst searching = host->FetchSearchFst();
            EXPECT_THROW(slots.AddGuest(slot, guests[guest], false), StateError);
          }
          // Commits need an unloaded grammar. If it is loaded, the updates stay open for a later
          // step.
          for (; updates != 0 && loads == 0; --updates) host->CommitUpdate();
      }
      ASSERT_EQ(TextsOf(*host), expected.Phrases()) << step;
    }
    // An update of the host may still be open here. The guests must be ready again all the same
    // once they are out of all slots and groups.
    for (; loads != 0; --loads) host->UnloadFromRecognizer();
    slots.RemoveGuest("name");
    slots.RemoveGuest("town");
    for (const std::uint32_t group : {0u, 1u, 2u}) merge.RemoveGroup(group);
    for (int i = 0; i < 4; ++i) {
      EXPECT_EQ(guests[i]->GetState(), kCtxStateReady);
      EXPECT_EQ(TextsOf(*guests[i]), texts[i]);
    }
  }
}

TEST_P(LayersTest, SlotsSayWhatTheyRefuse) {
  fst::TestRandom random(5);
  const auto host = Make(FullGrammar({{0, 0, 0, 0}}));
  const auto guest = Load(Store(ListGrammar(random, "tag"), Form::Words));
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  EXPECT_THAT(slots.FetchFreeSlots(), ElementsAre("name", "town"));
  // With true the guest is there to stay: the slot isn't listed as free any more and refuses a
  // replacement. RemoveGuest() still empties it further down.
  slots.AddGuest("name", guest, true);
  EXPECT_THAT(slots.FetchFreeSlots(), ElementsAre("town"));
  EXPECT_THROW(slots.AddGuest("name", guest, false), ArgError);
  EXPECT_EQ(slots.FindGuest(kName)->stay->ctx().get(), guest.get());
  EXPECT_EQ(slots.FindGuest(kTown), nullptr);

  // A grammar that stands in another one can't grow, and can't have that one inside.
  auto& inner = *guest->QueryInterface<ICtxGuestMerge>();
  const auto third = Load(Store(ListGrammar(random, "third"), Form::Compiled));
  // Refused because the guest stands in the host's slot. The same call goes through below, after
  // it has been taken out.
  EXPECT_THROW(inner.AddGuest(third, 0), StateError);
  TestLogger log;
  TestLogger guestLog;
  host->SetLogger(&log);
  guest->SetLogger(&guestLog);
  EXPECT_FALSE(inner.CheckGuest(*host, OnProblem::Log));
  EXPECT_FALSE(slots.CheckGuest(*host, "town", OnProblem::Log));
  // A slot whose guest is there to stay is reported just like one whose name is unknown, hence the
  // same line twice in the log. The grammar that is asked does the logging, not the one it is
  // asked about.
  EXPECT_FALSE(slots.CheckGuest(*guest, "name", OnProblem::Log));
  EXPECT_FALSE(slots.CheckGuest(*guest, "nowhere", OnProblem::Log));
  EXPECT_TRUE(slots.CheckGuest(*guest, "town", OnProblem::Log));
  EXPECT_THAT(guestLog.lines, ElementsAre("Guest context is the same as host context."));
  EXPECT_THAT(log.lines, ElementsAre("Guest context is the same as host context.",
                                     "Slot does not exist.", "Slot does not exist."));

  // A guest may bring guests of its own.
  slots.RemoveGuest("name");
  // Both are taken before the merge; afterwards the guest's own phrases would include those of the
  // third.
  const Texts thirdTexts = TextsOf(*third);
  const Texts guestTexts = TextsOf(*guest);
  inner.AddGuest(third, 0);
  slots.AddGuest("town", guest, false);
  Expected expected;
  expected.tuples = {{0, 0, 0, 0}};
  expected.slots["town"] = guestTexts;
  expected.slots["town"].insert(thirdTexts.begin(), thirdTexts.end());
  EXPECT_EQ(TextsOf(*host), expected.Phrases());
  // A grammar without a single state or word is refused as bad data.
  EXPECT_THROW(slots.AddGuest("name", Load(Store(GrammarData(), Form::Compiled)), false),
               DataError);
}

// Slots weigh 100, which the factor of the grammar scales too.
TEST_P(LayersTest, WeightsFollowTheFactor) {
  fst::TestRandom random(6);
  const auto host = Make(FullGrammar({}));
  const auto guest = Load(Store(ListGrammar(random, "tag"), Form::Words));
  host->QueryInterface<ICtxHostSlots>()->AddGuest("town", guest, false);
  // The words themselves weigh nothing, so the weight of a "to" phrase is that of the slot: 100 *
  // 50 / 100 = 50 once the factor is 50. -1 says that there was no such phrase.
  const auto weight = [&] {
    for (const Phrase& phrase : PhrasesOf(*host)) {
      if (phrase.words[0] == "to") return phrase.weight;
    }
    return std::int64_t{-1};
  };
  EXPECT_EQ(weight(), 100);
  host->Config().SetParam(kLmFactor, 50);
  EXPECT_EQ(weight(), 50);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), kLmFactorUnset);
  // Set before the factor, which is handed on to the guest when the host gets its new value.
  // Before that the guest's factor stayed unset.
  host->Config().SetParam(kFollowLmFactor, kSlotGuestsFollow);
  host->Config().SetParam(kLmFactor, 200);
  EXPECT_EQ(weight(), 200);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), 200u);
  // The guest's own refusal outweighs the host's wish: the host goes to 300, the guest stays at
  // 200. The slot's weight belongs to the host and follows it to 300.
  guest->Config().SetParam(kFollowLmFactor, kFollowsNoHost);
  host->Config().SetParam(kLmFactor, 300);
  EXPECT_EQ(weight(), 300);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), 200u);
}

TEST_P(LayersTest, TheMainRuleIsWhereTheGrammarBegins) {
  const auto host = Make(FullGrammar({{0, 0, 0, 0}}));
  auto& rules = *host->QueryInterface<ICtxRuleActivation>();
  const Texts all = TextsOf(*host);
  EXPECT_THAT(rules.FetchRules(kRuleNames), ElementsAre("bye", "main"));
  // greet is listed among the active names but not among the rules, because it was added as
  // activatable.
  EXPECT_THAT(rules.FetchRules(ICtxRuleActivation::kActiveRuleNames), ElementsAre("greet"));
  // Both have to go before nothing is left. The form and the town hang on the beginning of the
  // grammar, which "main" stands for.
  rules.DeactivateRule("main");
  rules.DeactivateRule("greet");
  EXPECT_THAT(rules.FetchRules(ICtxRuleActivation::kActiveRuleNames), IsEmpty());
  EXPECT_THAT(TextsOf(*host), IsEmpty());
  EXPECT_THAT(TextsOf(*host), IsEmpty());
  rules.ActivateRule("main");
  rules.ActivateAllRules();
  EXPECT_EQ(TextsOf(*host), all);
}

TEST_P(LayersTest, SavedGrammarsKeepTheirGuests) {
  fst::TestRandom random(7);
  const auto host = Make(FullGrammar(RandomTuples(random)));
  const auto guest = Load(Store(ListGrammar(random, "tag"), Form::Words));
  const auto other = Load(Store(ListGrammar(random, "other"), Form::Compiled));
  // Put into the group for guests that are stored, and before the guest itself goes into a slot,
  // as it can't take in others from then on.
  guest->QueryInterface<ICtxGuestMerge>()->AddGuest(other, ICtxGuestMerge::kStoredGuests);
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  slots.AddGuest("name", guest, false);
  slots.AddGuest("town", guest, false);
  host->QueryInterface<ICtxGuestMerge>()->AddGuest(other, ICtxGuestMerge::kStoredGuests);
  host->Config().SetParam(ZR_CTX_PARAM_BEAM, 1234);

  const auto saved = Save(*host);
  const auto loaded = Load(saved);
  EXPECT_EQ(PhrasesOf(*loaded), PhrasesOf(*host));
  EXPECT_EQ(loaded->Config().GetParam(ZR_CTX_PARAM_BEAM), 1234u);
  // The interface is withheld until the parameter allows it. Save() calls Archive() directly and
  // doesn't depend on it.
  EXPECT_EQ(loaded->QueryInterface<IArchivable>(), nullptr);
  loaded->Config().SetParam(kIsArchivable, 1);
  EXPECT_NE(loaded->QueryInterface<IArchivable>(), nullptr);
  // One context for both slots, which can't be filled again.
  auto& loadedSlots = *loaded->QueryInterface<ICtxHostSlots>();
  // The guest stood in both slots when the grammar was saved, and it has to come back as one
  // object, not as two copies.
  EXPECT_EQ(loadedSlots.BorrowGuest(0), loadedSlots.BorrowGuest(1));
  EXPECT_THAT(loadedSlots.FetchFreeSlots(), IsEmpty());
  EXPECT_THROW(loadedSlots.AddGuest("name", other, false), ArgError);
  EXPECT_EQ(PhrasesOf(*Load(Save(*loaded))), PhrasesOf(*host));
  // Nobody is left with an open update.
  loadedSlots.RemoveGuest("name");
  EXPECT_THAT(loadedSlots.FetchFreeSlots(), ElementsAre("name"));

  // Whatever is damaged, it is an error or a grammar that can be searched.
  int nbrLoaded = 0;
  for (int i = 0; i < 3000; ++i) {
    auto bytes = saved;
    fst::Damage(bytes, random);
    try {
      const auto damaged = Load(bytes);
      // The limits keep a damaged network with cycles or very many ways from running on.
      // PhrasesOf() throws a runtime_error when they are exceeded, which counts as searchable.
      PhrasesOf(*damaged, 12, 2000);
      ++nbrLoaded;
    } catch (const Error&) {
    } catch (const std::runtime_error&) {
      ++nbrLoaded;  // too many phrases
    }
  }
  // Makes sure that damage gets past the loader often enough for the search to be tested too.
  EXPECT_GT(nbrLoaded, 50);
}

// Two searches in turns through one guest see what each sees alone.
TEST_P(LayersTest, SearchesDontDisturbEachOther) {
  fst::TestRandom random(8);
  const auto guest = Load(Store(ListGrammar(random, "tag"), Form::Words));
  std::vector<Ref<LayeredFstContext>> hosts;
  for (int i = 0; i < 2; ++i) {
    hosts.push_back(Make(FullGrammar(RandomTuples(random))));
    hosts.back()->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
    hosts.back()->QueryInterface<ICtxHostSlots>()->AddGuest("town", guest, false);
  }
  const std::vector<std::set<Phrase>> alone{PhrasesOf(*hosts[0]), PhrasesOf(*hosts[1])};
  const SearchFst first = hosts[0]->FetchSearchFst();
  // Serves as a queue: states found are put at the end while the loop moves on by index. States
  // reached twice are queued twice, so the loop needs its limit of 60.
  std::vector<fst::FSTState> frontier{
      first->FetchState(first->GetInitialStateId(), fst::kQueryAny)};
  std::vector<std::string> seen;
  for (std::size_t i = 0; i < frontier.size() && i < 60; ++i) {
    // Others come and go between the steps.
    EXPECT_EQ(PhrasesOf(*hosts[i % 2]), alone[i % 2]);
    for (const fst::FSTArc& arc : frontier[i].Arcs()) {
      // Arcs of empty slots lead nowhere, and loops would queue the same state over and over.
      if (arc.input == kLabelNoInput || arc.target == frontier[i].id()) continue;
      frontier.push_back(first->FetchState(arc.target, fst::kQueryAny));
      ASSERT_TRUE(frontier.back());
    }
  }
  // State ids must keep their meaning as long as the search is held, whatever other searches did
  // in between.
  for (const fst::FSTState& state : frontier) {
    const fst::FSTState again = first->FetchState(state.id(), fst::kQueryAny);
    EXPECT_TRUE(std::ranges::equal(again.Arcs(), state.Arcs()));
  }
}

// --- patches ---

// A network as plain data, which can be edited by hand.
struct Graph {
  struct State {
    bool isFinal = false;
    std::vector<fst::FSTArc> arcs;
  };
  std::map<fst::StateId, State> states;
  // Arcs lead only to states of a higher rank, so that there is no cycle.
  std::map<fst::StateId, std::uint32_t> ranks;
  std::vector<std::string> words{"?"};

  fst::StateId end = 0;  // behind all states, and those of updates

  // Picks among the states of higher rank. If there are none, the arc is a loop that no search can
  // take, so the state gets no further phrase and the draw below isn't made from an empty list. At
  // least one word besides "?" is required, as the draw leaves number 0 out.
  fst::FSTArc RandomArc(fst::TestRandom& random, fst::StateId from) const {
    std::vector<fst::StateId> targets;
    for (const auto& [state, rank] : ranks) {
      if (rank > ranks.at(from)) targets.push_back(state);
    }
    if (targets.empty()) return {from, kLabelNoInput, 0x40000000, 0};
    const bool hasWord = random.Percent(50);
    const auto word = static_cast<fst::Label>(1 + random() % (words.size() - 1));
    return {targets[random() % targets.size()], 1 + random() % 5,
            hasWord ? word : fst::FST_LABEL_EPSILON, random.Between(0, 9)};
  }
};

GrammarData GrammarOf(const Graph& graph) {
  GrammarData data;
  // The arcs of the graph have units as inputs already, numbers 1 to 5. The letters are spelled
  // just so that the dictionary has entries for these.
  data.Spell("abcdefgh");
  // The id equals the word's number. Edit() writes its new words with the same rule, so a patched
  // grammar and a rebuilt one give the same phrases.
  for (std::uint32_t i = 0; i < graph.words.size(); ++i) data.AddWord(graph.words[i], i);
  for (const auto& [id, state] : graph.states) {
    data.fst.AddState(id, state.isFinal ? fst::FSTFlagStateIsFinal : 0);
    for (const fst::FSTArc& arc : state.arcs) data.fst.AddArc(id, arc);
  }
  data.fst.SetInitialState(0);
  return data;
}

// Changes the graph, and writes down the change as an update.
std::vector<std::byte> Edit(Graph& graph, fst::TestRandom& random, const std::string& madeFor,
                            const std::string& identity, std::optional<fst::StateId>* marked) {
  // Where the update's own states begin. The random gap of up to two ids shows that they needn't
  // follow directly on the old ones.
  const fst::StateId first = graph.end + random() % 3;
  const auto nbrOldWords = static_cast<std::uint32_t>(graph.words.size());
  for (int i = 0; i < 2; ++i) graph.words.push_back(identity + std::to_string(i));

  // Chosen before the new states join the graph, since an update can't both add a state and change
  // it. States from earlier updates can be among them.
  std::vector<fst::StateId> changed;
  for (const auto& [state, unused] : graph.states) {
    if (random.Percent(40)) changed.push_back(state);
  }
  // The new states come first, so that the changed ones can lead to them.
  const std::uint32_t nbrNew = 1 + random() % 3;
  // Ranks below 1000 leave state 5, which has 1000, as a target for every new state.
  for (std::uint32_t i = 0; i < nbrNew; ++i) graph.ranks[first + i] = random() % 1000;
  fst::FSTFlatBuilder network;
  // A place is a state's number inside the update, whereas arc targets are numbers of the patched
  // grammar. The delta arc marks a state whose arcs are added to the old ones; without it they
  // replace them.
  const auto put = [&](fst::StateId place, const Graph::State& state, bool isDelta) {
    network.AddState(place, state.isFinal ? fst::FSTFlagStateIsFinal : 0);
    for (const fst::FSTArc& arc : state.arcs) network.AddArc(place, arc);
    if (isDelta) network.AddArc(place, fst::FSTPatched::kDeltaArc);
  };
  const auto make = [&](fst::StateId state) {
    Graph::State made{random.Percent(30), {}};
    const std::uint32_t nbrArcs = 1 + random() % 2;
    for (std::uint32_t i = 0; i < nbrArcs; ++i) made.arcs.push_back(graph.RandomArc(random, state));
    return made;
  };
  for (std::uint32_t i = 0; i < nbrNew; ++i) {
    graph.states[first + i] = make(first + i);
    put(i, graph.states[first + i], false);
  }
  // Pairs of an old state and the place of its new version. With first = 7, two new states and
  // changes to 1 and 4, places 0 and 1 are states 7 and 8, and the pairs are (1, 2) and (4, 3).
  ByteWriter map;
  for (std::uint32_t i = 0; i < changed.size(); ++i) {
    const Graph::State made = make(changed[i]);
    const bool isDelta = random.Percent(50);
    put(nbrNew + i, made, isDelta);
    map.U32(changed[i]);
    map.U32(nbrNew + i);
    Graph::State& state = graph.states[changed[i]];
    // The graph repeats what the update means: a replaced state loses its arcs and its final mark,
    // while one with a delta keeps both and adds to them.
    if (!isDelta) state = {};
    state.isFinal |= made.isFinal;
    state.arcs.insert(state.arcs.end(), made.arcs.begin(), made.arcs.end());
  }
  network.SetInitialState(0);
  // The places of changed states take up numbers as well. In the example above, 7 + 2 + 2 = 11 is
  // the first that is free.
  graph.end = first + nbrNew + static_cast<std::uint32_t>(changed.size());

  // Words with a text and a short id.
  ByteWriter words;
  words.U32(2);
  words.U32(3);
  words.U32(5);
  std::uint32_t offset = 0;
  for (std::uint32_t i = 0; i < 3; ++i) {
    words.U32(offset);
    // An entry is one byte, four bytes of id and the text. "former0" takes 5 + 7 = 12 bytes, so
    // the offsets are 0, 12 and 24, the last one being the end.
    if (i < 2) offset += 5 + static_cast<std::uint32_t>(graph.words[nbrOldWords + i].size());
  }
  for (std::uint32_t i = nbrOldWords; i < graph.words.size(); ++i) {
    words.U8(5);
    words.U32(i);
    words.Bytes(AsBytes(graph.words[i].data(), graph.words[i].size()));
  }

  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, BINBLOCKFSTUPDATE_TYPE, 0x10000);
  writer.WriteSection(0x9430fb8c, 0x10000, network.Finish()->FillBuffer());
  writer.WriteSection(0x9430f9f4, 0x10000, std::as_bytes(std::span(&first, 1)));
  writer.WriteSection(0x9430fb1d, 0x10000, map.bytes());
  writer.WriteSection(0x487a9106, 0x10000, words.bytes());
  writer.WriteSection(kIdentitySection, 0x10000, AsBytes(identity.data(), identity.size()));
  // Gives the first new state a name, so the test can switch it off later as the rule "new".
  if (marked != nullptr) {
    *marked = first;
    ExtInfo info;
    info.AddActivatable(0x40000001, "new", std::vector<fst::StateId>{first});
    info.Archive(writer);
  }
  // The update is accepted just for a grammar, or another update, with this identity.
  const Dependency dependency{0x3506f4c8, madeFor};
  writer.WriteDependencies({&dependency, 1});
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

Ref<RandomReader> Open(std::span<const std::byte> bytes) {
  return OpenMemoryReader(bytes, kMemory);
}

TEST(PatchTest, UpdatesAreEditsOfTheNetwork) {
  // Counts the checks in which the edits changed the phrases. There are four per seed, 800 in all,
  // and more than half must differ, or the test would prove little.
  int nbrDifferent = 0;
  for (std::uint32_t seed = 1; seed <= 200; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    Graph graph;
    graph.words = {"?", "one", "two", "three"};
    graph.end = 6;
    for (fst::StateId id = 0; id < 6; ++id) {
      graph.ranks[id] = 200 * id;
      graph.states[id].isFinal = id == 5;
    }
    for (fst::StateId id = 0; id < 5; ++id) {
      for (int i = 0; i < 2; ++i) graph.states[id].arcs.push_back(graph.RandomArc(random, id));
    }
    const auto stored = Store(GrammarOf(graph), Form::Units, "grammar");
    const auto grammar = Load(stored);
    const auto original = PhrasesOf(*grammar);
    const auto check = [&](LayeredFstContext& ctx) {
      // The edited graph is stored and loaded afresh, without any update. The patched grammar must
      // be indistinguishable from it.
      const auto expected = PhrasesOf(*Load(Store(GrammarOf(graph), Form::Units)));
      EXPECT_EQ(PhrasesOf(ctx), expected);
      EXPECT_EQ(PhrasesOf(ctx), expected);
      nbrDifferent += expected != original;
    };
    std::optional<fst::StateId> marked;
    // Copied before the first edit, so the alternative update further down starts from the
    // unchanged grammar too.
    Graph other = graph;
    const auto former = Edit(graph, random, "grammar", "former", &marked);
    auto& patchable = *grammar->QueryInterface<IPatchable>();
    patchable.ApplyUpdate(Open(former), nullptr);
    check(*grammar);

    // One that was made for the changed grammar can't be applied alone, but merged.
    const auto further = Edit(graph, random, "former", "further", nullptr);
    UpdateRefusal refusal{};
    // With somewhere to put the reason, a refusal is reported there. With nullptr the same refusal
    // is thrown.
    patchable.ApplyUpdate(Open(further), &refusal);
    EXPECT_EQ(refusal, UpdateRefusal::WrongGrammar);
    EXPECT_THROW(patchable.ApplyUpdate(Open(further), nullptr), DataError);
    patchable.ApplyUpdate(Open(stored), &refusal);
    EXPECT_EQ(refusal, UpdateRefusal::WrongType);
    const auto update = FstUpdate::Open(Open(former), "grammar", Model().get(),
                                        fst::FSTStatePool::Create(), false, nullptr);
    // The further update fits the former one, whose identity it names. The two together are again
    // an update for "grammar", which can be applied.
    update->ApplyUpdate(Open(further), nullptr);
    MemoryOutputStream merged;
    BlockStreamWriter writer(merged, kMemory);
    update->Archive(writer);
    writer.Close();
    patchable.ApplyUpdate(Open(merged.bytes()), nullptr);
    check(*grammar);

    // What the former update named is still found.
    auto& rules = *grammar->QueryInterface<ICtxRuleActivation>();
    rules.DeactivateRule("new");
    // A state whose rule is off has no arcs and isn't final, so emptying it in the graph gives the
    // same phrases.
    graph.states[*marked] = {};
    check(*grammar);

    // The newest counts, not one on top of the other.
    const auto alternative = Edit(other, random, "grammar", "alternative", nullptr);
    patchable.ApplyUpdate(Open(alternative), nullptr);
    // The check reads the graph by reference, so it has to be the one that the alternative was
    // made from.
    graph = other;
    check(*grammar);
  }
  EXPECT_GT(nbrDifferent, 400);
}

// A network that is compiled while it is searched keeps only the states that its grammar
// information names.
TEST(PatchTest, UpdatesOfWordNetworksNameLastingStates) {
  const auto grammar = Load(Store(FullGrammar({}), Form::Words, "grammar"));
  const fst::StateId greet = grammar->BorrowExtInfo()->FindActivatable(kGreet)->states[0];
  // Beyond all states of the grammar, so first - 1 is an existing state and first + 1 is the
  // update's own final one.
  const fst::StateId first = grammar->FetchSearchFst()->GetMaxStateId() + 1;
  // Adds one arc with word 1, "hello", to the given state. Place 0 holds the delta for it, place 1
  // a final state.
  const auto update = [&](fst::StateId state, fst::StateId target) {
    fst::FSTFlatBuilder network;
    network.AddState(0);
    network.SetInitialState(0);
    network.AddArc(0, fst::FSTPatched::kDeltaArc);
    network.AddArc(0, {target, 1, 1, 0});
    network.AddState(1, fst::FSTFlagStateIsFinal);
    const std::uint32_t map[] = {state, 0};
    MemoryOutputStream out;
    BlockStreamWriter writer(out, kMemory, BINBLOCKFSTUPDATE_TYPE, 0x10000);
    writer.WriteSection(0x9430fb8c, 0x10000, network.Finish()->FillBuffer());
    writer.WriteSection(0x9430f9f4, 0x10000, std::as_bytes(std::span(&first, 1)));
    writer.WriteSection(0x9430fb1d, 0x10000, std::as_bytes(std::span(map)));
    const Dependency dependency{0x3506f4c8, "grammar"};
    writer.WriteDependencies({&dependency, 1});
    writer.Close();
    grammar->QueryInterface<IPatchable>()->ApplyUpdate(Open(out.bytes()), nullptr);
  };
  const auto before = PhrasesOf(*grammar);
  // The highest state isn't named by the grammar information, so an update may neither change it
  // nor lead to it, as the next line tries.
  EXPECT_THROW(update(first - 1, first + 1), DataError);
  EXPECT_THROW(update(greet, first - 1), DataError);
  EXPECT_EQ(PhrasesOf(*grammar), before);
  // The state behind greet is named, and the target comes with the update. The new arc makes
  // exactly one more phrase.
  update(greet, first + 1);
  EXPECT_EQ(PhrasesOf(*grammar).size(), before.size() + 1);
  EXPECT_EQ(PhrasesOf(*grammar).size(), before.size() + 1);
}

}  // namespace
}  // namespace tessal
