// All layers together, over a small grammar that has everything: rules, slots, tags and a form of
// four fields. It is searched as a stored network and as one that is compiled on the way.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <memory_resource>
#include <set>
#include <string>

#include "context/fst_ctx_params.h"
#include "context/fst_transcriptions.h"
#include "context/layers/fields.h"
#include "context/layers/guest_merge.h"
#include "context/layers/host_slots.h"
#include "context/layers/id_set.h"
#include "context/layers/rules.h"
#include "context/layers/score.h"
#include "testing/phrases.h"
#include "testing/random_fst.h"

namespace tessal {
namespace {

using fst::kLabelNoInput;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using testing::Phrase;
using testing::PhrasesOf;

// A resource that lives as long as the program, so configs, writers and readers can keep the bare
// pointer without anyone owning it.
MemoryResource* const kMemory = std::pmr::new_delete_resource();

// Keeps the lines in the order they came, so that a test can compare the whole log at once and
// also notice a line too many.
class TestLogger final : public EventLogger {
 public:
  // The view may point into a buffer of the caller, so a string of its own is made from it.
  void Log(std::string_view line) override { lines.emplace_back(line); }
  std::vector<std::string> lines;
};

// The data of a grammar in the making. Words are spelled as they are written: the unit of a letter
// is its character.
struct GrammarData {
  // The result is dropped; the call is made for its effect on `dict`, which thus knows the unit of
  // "." before any word is spelled. It can run here because the members below are initialized
  // before the body.
  GrammarData() { Spell("."); }

  // The number of a word is its index in `texts`, `ids` and `transcriptions`, so the three must
  // grow together. In FullGrammar "?" comes first and gets 0, then "hello" gets 1.
  std::uint32_t AddWord(const std::string& text, CtxUserId id) {
    texts.push_back(text);
    ids.push_back(id);
    const auto word = static_cast<std::uint32_t>(texts.size() - 1);
    // The table has to grow before Set, since `word` is the index just behind its former end.
    transcriptions->Resize(word + 1);
    transcriptions->Set(word, Spell(text));
    return word;
  }
  // Each letter becomes a sequence of one unit, whose value is the character code. TextsOf relies
  // on this when it compares the units of a phrase with its letters.
  std::vector<std::uint16_t> Spell(const std::string& text) {
    std::vector<std::uint16_t> symbols;
    for (const char letter : text) {
      const UnitId unit = static_cast<UnitId>(letter);
      symbols.push_back(dict->AddUnitSequence({&unit, 1}));
    }
    return symbols;
  }
  // The word is both input and output of the arc, so what is heard and what is reported carry the
  // same number.
  void AddWordArc(fst::StateId from, std::uint32_t word, fst::StateId to, fst::Weight weight = 0) {
    fst.AddArc(from, {to, word, word, weight});
  }
  // An `output` other than epsilon puts a mark on a path without asking for a sound. Rules and
  // tags get into the phrases this way, as with kGreet and kPolite.
  void AddEpsilon(fst::StateId from, fst::StateId to, fst::Label output = fst::FST_LABEL_EPSILON) {
    fst.AddArc(from, {to, fst::FST_LABEL_EPSILON, output, 0});
  }

  fst::FSTFlatBuilder fst;
  // Begins with room for no words; AddWord makes it longer one word at a time.
  Ref<FstTranscriptions> transcriptions = fst::MakeFST<FstTranscriptions>(0u);
  std::shared_ptr<HMMDict> dict = std::make_shared<HMMDict>(nullptr);
  std::shared_ptr<ExtInfo> extInfo = std::make_shared<ExtInfo>();
  // Stays null for a grammar without a form, as in ListGrammar, so its users have to check.
  std::shared_ptr<FieldInfo> fieldInfo;
  std::vector<std::string> texts;
  std::vector<CtxUserId> ids;
};

// A context with all layers, as short as it can be.
class TestCtx final : public ICtx, public ICtxFst, public IGuestFstCtx, public ICtxLayerHost {
 public:
  // The layers go in from the innermost to the outermost, as each one is built on the one before.
  // CtxLayerIdSet is needed just for a syntax, because Data has compiled the network itself
  // otherwise. At the end `data_` also becomes the outer neighbour of the top layer, where its
  // NotifyChange collects what comes out of the stack.
  TestCtx(GrammarData data, bool isSyntax) : data_(*this, std::move(data), isSyntax) {
    Add<CtxLayerScore>(*this);
    if (isSyntax) Add<CtxLayerIdSet>(*this);
    Add<CtxLayerHostSlots>(*this);
    Add<CtxLayerFields>(*this);
    Add<CtxLayerRules>();
    Add<CtxLayerGuestMerge>(*this);
    top().SetOuter(&data_);
  }
  // Takes the layers down from the outside in, since each holds a reference to the one below it.
  // The vector's own destructor promises no such order.
  ~TestCtx() override {
    while (!layers_.empty()) layers_.pop_back();
  }

  std::uint32_t GetKind() const override { return top().view().kind; }
  AcMod* BorrowAcMod() const override { return nullptr; }
  ICtx* BorrowParentCtx() const override { return nullptr; }
  void SetParentCtx(Ref<ICtx>) override {}
  IConfig& Config() override { return config_; }
  std::uint32_t GetDecodingStrategy() const override { return 0; }
  bool HasStrings() const override { return true; }
  bool HasIdMap() const override { return true; }
  bool HasUserIds() const override { return true; }
  // Goes through the top layer and not straight to Data, whose lists know the words of its own
  // grammar and throw for any other number.
  std::optional<std::string> FetchString(std::uint32_t word) override {
    return top().FetchString(word);
  }
  CtxUserId GetUserId(std::uint32_t word) override { return top().GetUserId(word); }
  void LoadOnRecognizer() override { top().BeginUse(CtxUse::Recognizer); }
  void UnloadFromRecognizer() override { top().EndUse(CtxUse::Recognizer); }
  bool IsLoadedOnRecognizer() const override { return false; }

  // The use begins before the view is read, so the network is fetched and reset while it already
  // counts as searched. The returned object holds the lease, and until that is gone
  // CheckCanChangeGrammar throws.
  SearchFst FetchSearchFst() override {
    // Ties the use to a reference count: the constructor begins it, and the release of the last
    // reference ends it. It holds a plain reference to the top layer, so the context must outlive
    // the search.
    struct Lease final : RefCounted {
      explicit Lease(CtxLink& link) : top(link) { top.BeginUse(CtxUse::Search); }
      ~Lease() override { top.EndUse(CtxUse::Search); }
      CtxLink& top;
    };
    auto lease = fst::MakeFST<Lease>(top());
    top().view().fst->Reset();
    return SearchFst(top().view().fst, std::move(lease));
  }
  // This pointer and the two below are borrowed from the current view. They own nothing, so don't
  // keep them across a change of the context.
  const HMMDict* BorrowHmmDict() const override { return top().view().hmmDict.get(); }
  const IExtInfo* BorrowExtInfo() const override { return top().view().extInfo.get(); }
  const IExtInfoLookup* BorrowExtInfoLookup() const override { return top().view().lookup.get(); }
  bool HasRules() const override { return false; }

  // Returns a copy of the view, whose references keep the network and its information alive on the
  // guest's side.
  CtxView FetchGuestView() override { return top().view(); }
  std::uint32_t GetNbrWords() const override { return top().view().nbrIds; }
  std::uint32_t GetSearchCacheSize() override { return top().GetSearchCacheSize(); }
  // A test sets `refused` to play a guest that can't be used. The throw comes before the use is
  // passed on, so there is no count to take back.
  void BeginUse(CtxUse use) override {
    if (refused == use) throw StateError(7);
    top().BeginUse(use);
  }
  void EndUse(CtxUse use) noexcept override { top().EndUse(use); }
  bool Contains(const ICtx& ctx) const override { return top().Contains(ctx); }
  void SetParamByHost(ParamId id, ParamValue value) override { top().SetParam(id, value); }

  ICtx& AsCtx() override { return *this; }
  // Turns percent into a fixed-point factor in which 128 stands for 1: 100 gives 128, 50 gives 64.
  // The cast comes before the multiplication so that a negative value, kept in an unsigned
  // parameter, works too: -100 gives -12800 / 100 = -128.
  std::int32_t ComputeScoreFactor() override {
    return static_cast<std::int32_t>(config_.GetParam(kLmFactor)) * 128 / 100;
  }
  // CtxLayerIdSet calls this when the grammar below it has changed and keeps the result until the
  // next such change. A context that isn't a syntax has no such layer and compiles in
  // Data::Compile.
  Ref<fst::FSTCompiler> CompileSyntaxFst(Ref<fst::FST> grammar,
                                         Ref<const fst::Transcriptions> transcriptions) override {
    return fst::MakeFST<fst::FSTCompiler>(std::move(grammar), std::move(transcriptions), 0);
  }
  // A running search or a stay in another context forbids changes. Being loaded on the recognizer
  // or having an update open does not, and the random test changes the grammar in both states.
  void CheckCanChangeGrammar() const override {
    if (Uses(CtxUse::Search) + Uses(CtxUse::Guest) != 0) throw StateError(8);
  }
  EventLogger* logger() const override { return &logger_; }

  // Reads the counts at the bottom of the stack, so it shows the uses that have come through all
  // the layers.
  std::uint32_t Uses(CtxUse use) const { return data_.uses[static_cast<std::size_t>(use)]; }
  CtxLink& top() const { return *layers_.back(); }
  // Told of all changes that reach the context.
  CtxChanges changes = 0;
  // Empty means that no use is refused, since an empty optional equals no value.
  std::optional<CtxUse> refused;
  // Mutable because logger() is const and still hands out a pointer through which lines are added.
  mutable TestLogger logger_;

 private:
  // The casts matter: with several bases, each interface sits at its own address within the
  // object, and a void pointer can't be adjusted later. Other ids go down the layers, which is how
  // the tests reach slots, rules, fields and merging; Data ends that search with null.
  void* QueryInterfaceById(InterfaceId id) override {
    if (id == ICtxFst::kInterfaceId) return static_cast<ICtxFst*>(this);
    if (id == IGuestFstCtx::kInterfaceId) return static_cast<IGuestFstCtx*>(this);
    return top().QueryInterface(id);
  }

  // Both ends of the stack: as the innermost link it supplies the grammar, strings, ids and use
  // counts, and as the outer neighbour of the top layer it receives the changes.
  class Data final : public CtxLink {
   public:
    // `extInfo` and `lookup` in the view are one and the same object, so the renumbering in
    // Compile shows in both. Compile has to come last because it works on the view filled here.
    Data(TestCtx& ctx, GrammarData data, bool isSyntax)
        : ctx_(ctx), texts_(std::move(data.texts)), ids_(std::move(data.ids)) {
      view_.fst = data.fst.Finish();
      view_.transcriptions = data.transcriptions;
      view_.hmmDict = data.dict;
      view_.extInfo = data.extInfo;
      view_.lookup = data.extInfo;
      view_.fieldInfo = data.fieldInfo;
      view_.ruleIdLimit = data.extInfo->GetMaxId();
      view_.nbrIds = view_.nbrStrings = static_cast<std::uint32_t>(texts_.size());
      if (!isSyntax) Compile(*data.extInfo, data.fieldInfo.get());
    }
    // at() throws for a number that isn't a word of this grammar, so a layer that passes down a
    // wrong number makes the test fail instead of reading past the end.
    std::optional<std::string> FetchString(std::uint32_t word) override { return texts_.at(word); }
    CtxUserId GetUserId(std::uint32_t word) override { return ids_.at(word); }
    void BeginUse(CtxUse use) override { ++uses[static_cast<std::size_t>(use)]; }
    // The counts are unsigned: an end without a begin turns 0 into 4294967295, which the checks
    // for 0 at the end of the random test would show.
    void EndUse(CtxUse use) noexcept override { --uses[static_cast<std::size_t>(use)]; }
    bool Contains(const ICtx&) const override { return false; }
    // The last station of a parameter on its way down the layers; here the value is stored.
    void SetParam(ParamId id, ParamValue value) override { ctx_.config_.Set(id, value); }
    std::uint32_t GetSearchCacheSize() override { return 0; }
    void* QueryInterface(InterfaceId) override { return nullptr; }
    // Adds the bits up, so `changes` holds all that was reported since the context was made and
    // not just the latest call.
    void NotifyChange(CtxChanges changes) override { ctx_.changes |= changes; }

    std::array<std::uint32_t, kNbrCtxUses> uses{};

   private:
    // The network that a compiler would have stored, with the information that goes with it.
    void Compile(ExtInfo& extInfo, FieldInfo* fieldInfo) {
      // The exchange leaves the view without transcriptions, as CtxLayerIdSet does too: the
      // compiler has them now, and the finished network is no longer one over words.
      const auto compiler =
          fst::MakeFST<fst::FSTCompiler>(view_.fst, std::exchange(view_.transcriptions, {}), 0);
      StateIdMap ids;
      // Both kinds of information name states of the grammar, and each of those needs an id in the
      // network. They are gathered first, because Merge wants one map with all the new numbers.
      auto states = extInfo.FetchStateIds();
      if (fieldInfo != nullptr)
        std::ranges::copy(fieldInfo->FetchStateIds(), std::back_inserter(states));
      for (const fst::StateId state : states) {
        // kNoState isn't a state but the mark of the rule "main" for where the grammar begins, so
        // there is nothing to register.
        if (state != fst::kNoState) ids[state] = compiler->AddEntryState(state);
      }
      // From here on the information speaks of the ids of the network and no longer of the states
      // of the grammar. It has to happen together with the exchange of `view_.fst` below, or the
      // two wouldn't fit each other.
      extInfo.Merge(ids);
      if (fieldInfo != nullptr) fieldInfo->Merge(ids);
      view_.fst = fst::FSTFlat::FromFST(*compiler);
    }

    TestCtx& ctx_;
    std::vector<std::string> texts_;
    std::vector<CtxUserId> ids_;
  };

  // The way of a parameter is a loop: SetParam hands it to the top layer, the layers pass it down,
  // and Data stores it with Set. So the layers take part in each change made through the config.
  class Params final : public ConfigObject {
   public:
    explicit Params(TestCtx& ctx) : ConfigObject(kMemory), ctx_(ctx) {
      // The factor starts at 100 percent, which leaves weights as they are. The other three start
      // at 0; in particular, guests don't follow the factor of their host until they are told to.
      params_.AddPublicParam(kLmFactor, 100, ParameterCheck_NoCheck);
      params_.AddPublicParam(kFollowLmFactor, 0, ParameterCheck_NoCheck);
      params_.AddPublicParam(kReadFstOnDemand, 0, ParameterCheck_NoCheck);
      params_.AddPublicParam(kKeepSearchStates, 0, ParameterCheck_NoCheck);
    }
    void SetParam(ParamId id, ParamValue value) override { ctx_.top().SetParam(id, value); }
    // Writes directly, without the layers. If Data called SetParam instead, the call would go
    // round for ever.
    void Set(ParamId id, ParamValue value) { params_.SetParam(id, value); }

   private:
    TestCtx& ctx_;
  };

  // Puts a layer on top of the last one, or on Data if it is the first, and then reports
  // everything as changed so that the layer builds its state from what lies below. The arguments
  // are taken as references, so `*this` arrives as the context itself and not as a copy.
  template <class Layer, class... Args>
  void Add(Args&... args) {
    CtxLink& inner = layers_.empty() ? static_cast<CtxLink&>(data_) : *layers_.back();
    // `inner` refers to the layer and not to the vector's element, so it stays good when the
    // vector grows.
    layers_.push_back(std::make_unique<Layer>(inner, args...));
    layers_.back()->NotifyChange(kAllChanged);
  }

  // The order of these members counts. The config exists before the layers that may ask for its
  // values, and `layers_` is destroyed before the data that the lowest layer refers to.
  Params config_{*this};
  Data data_;
  std::vector<std::unique_ptr<CtxLayer>> layers_;
};

using Texts = std::set<std::string>;

// The phrases by their words. Checks on the way that every word has its own sounds.
Texts TextsOf(ICtx& ctx) {
  Texts texts;
  // Each phrase becomes one line with spaces between its words, the form that Expected::Phrases()
  // builds from its lists.
  for (const Phrase& phrase : PhrasesOf(ctx)) {
    std::string text;
    std::vector<std::uint16_t> letters;
    for (const std::string& word : phrase.words) {
      text += (text.empty() ? "" : " ") + word;
      // Names of rules and tags, such as "<greet>", appear among the words but have no sounds, so
      // they add no letters.
      if (word[0] == '<') continue;
      // The user id is cut off before spelling: "hello=0:100" leaves "hello". A word without an
      // id, such as "to", has no "=", and substr then takes all of it.
      for (const char letter : word.substr(0, word.find('='))) {
        letters.push_back(static_cast<std::uint16_t>(letter));
      }
    }
    EXPECT_EQ(phrase.units, letters) << phrase;
    // The set would hide a phrase that is listed twice, so the insertion itself is checked.
    EXPECT_TRUE(texts.insert(text).second) << phrase;
  }
  return texts;
}

// --- the grammar with everything ---

constexpr fst::Label kGreet = 0x40000001;
// Unlike the other labels here, this one is on no arc. The rule "bye" is known by its state 4
// alone, so its phrases begin with no mark of the rule.
constexpr fst::Label kBye = 0x40000002;
// Slots and marks share the output side of the arcs with the word numbers. Those count up from 0,
// so they don't come near these labels.
constexpr fst::Label kName = 0x40000003;
constexpr fst::Label kTown = 0x40000004;
constexpr fst::Label kPolite = 0x40000005;
// More or fewer fields also need a change to the names written in MakeFieldInfo and to the four
// numbers drawn in RandomTuples.
constexpr std::uint32_t kFields = 4;
using Tuple = std::array<std::uint32_t, kFields>;  // a value 0, 1 or 2 for each field

// Gives a value as it is shown in a phrase: field 1 with value 2 is "bz=0:12". The first two
// characters are the word itself, and FullGrammar cuts them out for AddWord.
std::string ValueText(std::uint32_t field, std::uint32_t value) {
  const std::string text{static_cast<char>('a' + field), static_cast<char>('x' + value)};
  return text + "=0:" + std::to_string(10 * field + value);
}

// Each field's states go by the ids of its values; the second state is where the field begins.
std::shared_ptr<FieldInfo> MakeFieldInfo(
    const std::map<std::vector<std::uint32_t>, fst::StateId>& prefixes) {
  ByteWriter properties;
  properties.U32(kFields);
  for (std::uint32_t i = 0; i < kFields; ++i) properties.U32(0xF);
  ByteWriter lists;
  // The last field gets no list, as no field follows it. That is why the field test skips it as a
  // place to start from.
  lists.U32(kFields - 1);
  for (std::uint32_t field = 0; field + 1 < kFields; ++field) {
    std::vector<std::array<std::uint32_t, 3>> entries;
    for (const auto& [prefix, state] : prefixes) {
      // Picks the prefixes that end with this field. The empty prefix never fits, so back() and
      // end() - 1 below have an element to work with.
      if (prefix.size() != field + 1) continue;
      const std::vector<std::uint32_t> before(prefix.begin(), prefix.end() - 1);
      // An entry holds the id, the state behind the value and the state before it. If {1} is state
      // 103 and {1, 2} is state 105, field 1 gets {12, 105, 103}. at() finds the shorter prefix
      // because FullGrammar enters a tuple field by field.
      entries.push_back({10 * field + prefix.back(), state, prefixes.at(before)});
    }
    // The map goes by prefix, where {0, 2} comes before {1, 0} and would put id 12 ahead of 10.
    // The sort brings the entries into the order of their ids.
    std::ranges::sort(entries);
    lists.U32(field + 1);
    lists.U32(3);
    lists.U32(static_cast<std::uint32_t>(entries.size()));
    for (const auto& entry : entries) lists.Array<std::uint32_t>(entry);
  }
  MemoryOutputStream out;
  // The field information is written as a block within an outer stream and read back, so the tests
  // get it through the same reader as stored data.
  BlockStreamWriter owner(out, kMemory, 1, 0x10000);
  BlockStreamWriter stream(owner.BeginSubStream(BINBLOCKFIELDINFO_TYPE, 0x10000), kMemory,
                           BINBLOCKFIELDINFO_TYPE, 0x10000);
  stream.WriteSection(0x3506f7d7, 0x10000, properties.bytes());
  // The twelve bytes are four names of two letters, each with its zero; the last zero is the one
  // that ends the literal.
  stream.WriteSection(0x3506f7d8, 0x10000, AsBytes("F0\0F1\0F2\0F3", 12));
  stream.WriteSection(0x3506f7d9, 0x10000, lists.bytes());
  // The inner stream is closed first, then the section that holds it, then the outer stream. The
  // bytes are complete only after that.
  stream.Close();
  owner.EndSection();
  owner.Close();
  return FieldInfo::CreateFromStream(
      BlockStreamReader(OpenMemoryReader(out.bytes(), kMemory), kMemory));
}

//   greet: hello [name]        bye: <polite> bye name        to town        the tuples of the form
GrammarData FullGrammar(const std::set<Tuple>& tuples) {
  GrammarData data;
  constexpr std::uint32_t kFinal = fst::FSTFlagStateIsFinal;
  // State 2 is final, so "hello" may stand alone. States 5 and 7 are not: without a guest in the
  // slot, "bye" and "to" lead to no phrase at all.
  for (const fst::StateId state : {2u, 3u, 6u, 8u}) data.fst.AddState(state, kFinal);
  // The arc has no input that could be heard, so a slot blocks the way until a guest fills it. The
  // arc itself weighs 0; the weight of 100 stands in the slot's entry.
  const auto slot = [&](fst::StateId from, fst::Label label, fst::StateId to) {
    data.fst.AddArc(from, {to, kLabelNoInput, label, 0});
    data.extInfo->AddSlot(label, label == kName ? "name" : "town",
                          std::vector<ExtInfo::SlotEntry>{{from, to, 100}});
  };
  // Takes the number 0 without being on any arc, so that 0 can mean "no word yet" in `words`
  // below.
  data.AddWord("?", {});
  data.AddEpsilon(0, 1, kGreet);
  data.AddWordArc(1, data.AddWord("hello", {0, 100}), 2);
  slot(2, kName, 3);
  // The rule "bye" gets the plain state 4 of its own, and the tag comes on the next arc. Thus the
  // rule can be switched by its state, with the tag inside it.
  data.AddEpsilon(0, 4);
  data.AddEpsilon(4, 9, kPolite);
  data.AddWordArc(9, data.AddWord("bye", {1, 100}), 5);
  slot(5, kName, 6);
  data.AddEpsilon(0, 11);
  data.AddWordArc(11, data.AddWord("to", {}), 7);
  slot(7, kTown, 8);
  data.extInfo->AddActivatable(kGreet, "greet", std::vector<fst::StateId>{1});
  data.extInfo->AddRule(kBye, "bye", 4);
  data.extInfo->AddTag(kPolite, "polite", {0, 77});
  data.extInfo->AddRule(0x40000006, "main", fst::kNoState);

  // The form is a tree in which tuples share their common beginnings. The empty prefix is its
  // root; states from 100 up stay clear of those of the rules.
  std::map<std::vector<std::uint32_t>, fst::StateId> prefixes{{{}, 100}};
  std::map<std::pair<std::uint32_t, std::uint32_t>, std::uint32_t> words;
  // Without any tuples this leads to a state that is not final and has no way on, so the form then
  // adds no phrases.
  data.AddEpsilon(0, 100);
  for (const Tuple& tuple : tuples) {
    for (std::uint32_t field = 0; field < kFields; ++field) {
      const std::vector<std::uint32_t> before(tuple.begin(), tuple.begin() + field);
      const std::vector<std::uint32_t> prefix(tuple.begin(), tuple.begin() + field + 1);
      // The size is taken before the insertion and already counts the root, so the first new state
      // is 101. {0, 0, 0, 0} takes 101 to 104; {0, 0, 0, 1} after it shares 101 to 103 and adds
      // 105.
      const auto next = static_cast<fst::StateId>(100 + prefixes.size());
      const auto [found, isNew] = prefixes.try_emplace(prefix, next);
      // A known prefix already has its state and the arc to it; a second arc would give the same
      // phrase twice.
      if (!isNew) continue;
      // One word serves a value of a field wherever it occurs in the tree, so many arcs may carry
      // it, and all of them share one user id.
      auto& word = words[{field, tuple[field]}];
      if (word == 0) {
        word = data.AddWord(ValueText(field, tuple[field]).substr(0, 2),
                            {0, 10 * field + tuple[field]});
      }
      // Only the state behind the last field is final, so a tuple counts when it is said in full.
      data.fst.AddState(found->second, field + 1 == kFields ? kFinal : 0);
      data.AddWordArc(prefixes.at(before), word, found->second);
    }
  }
  data.fst.SetInitialState(0);
  // Has to wait for the loop, since the lists name the states of all prefixes.
  data.fieldInfo = MakeFieldInfo(prefixes);
  return data;
}

// A list of random words, some of them behind a tag.
GrammarData ListGrammar(fst::TestRandom& random, const std::string& name) {
  GrammarData data;
  data.fst.AddState(1, fst::FSTFlagStateIsFinal);
  // Words start at state 0, or at state 2 behind the tag, and all end in state 1.
  data.fst.AddState(0);
  data.fst.SetInitialState(0);
  data.AddEpsilon(0, 2, 0x40000000);
  data.extInfo->AddTag(0x40000000, name, {3, random() % 100});
  data.AddWord("?", {});
  const std::uint32_t nbrWords = 1 + random() % 4;
  for (std::uint32_t i = 0; i < nbrWords; ++i) {
    std::string text;
    for (std::uint32_t letter = 0; letter < 3; ++letter)
      text += static_cast<char>('a' + random() % 26);
    // The first number is 0 or 2, which decides whether the word stands behind the tag. The index
    // at the end of the text keeps words apart even if their random letters agree.
    data.AddWordArc(random() % 2 * 2, data.AddWord(text + std::to_string(i), {0, random() % 100}),
                    1);
  }
  return data;
}

std::set<Tuple> RandomTuples(fst::TestRandom& random) {
  std::set<Tuple> tuples;
  // The set ignores repeated tuples, so the loop counts distinct ones. It comes to an end because
  // there are 81 of them.
  while (tuples.size() < 12)
    tuples.insert({random() % 3, random() % 3, random() % 3, random() % 3});
  return tuples;
}

// What the host should accept, from nothing but the lists of its parts.
struct Expected {
  std::set<Tuple> tuples;
  bool greet = true;
  bool bye = true;
  // A slot that isn't in the map has no guest.
  std::map<std::string, Texts> slots;
  // The part of the form that is said; without the whole rest unless it begins with the first.
  std::uint32_t start = 0;
  std::uint32_t stop = kFields - 1;
  // Sees the whole tuple, so it can also judge a field before `start`, which isn't said.
  std::function<bool(const Tuple&)> isKnown = [](const Tuple&) { return true; };
  // When the form is entered behind its first field, the rest of the host grammar can't be said;
  // merged guests still can.
  bool startsInside = false;
  std::vector<std::pair<std::uint32_t, Texts>> merged;  // with their groups

  // A shortened form makes tuples fall together, and the set keeps one of them. With `start` 1 and
  // `stop` 2, both {0, 1, 2, 0} and {1, 1, 2, 2} become "by=0:11 cz=0:22".
  Texts Phrases() const {
    Texts texts;
    const auto addAll = [&](const std::string& before, const std::string& slot) {
      const auto found = slots.find(slot);
      // An empty slot adds nothing, as its arc can't be passed. For "hello" the shorter phrase is
      // added separately.
      if (found == slots.end()) return;
      for (const std::string& text : found->second) texts.insert(before + " " + text);
    };
    if (!startsInside) {
      if (greet) {
        texts.insert("<greet> hello=0:100");
        addAll("<greet> hello=0:100", "name");
      }
      if (bye) addAll("<polite>=0:77 bye=1:100", "name");
      addAll("to", "town");
    }
    for (const Tuple& tuple : tuples) {
      if (!isKnown(tuple)) continue;
      std::string text;
      for (std::uint32_t i = start; i <= stop; ++i)
        text += (i == start ? "" : " ") + ValueText(i, tuple[i]);
      texts.insert(text);
    }
    for (const auto& [group, more] : merged) texts.insert(more.begin(), more.end());
    return texts;
  }
};

// The parameter says whether the host is a syntax (true) or a stored network (false). Both must
// accept the same phrases.
class LayersTest : public ::testing::TestWithParam<bool> {
 protected:
  Ref<TestCtx> Make(GrammarData data) { return fst::MakeFST<TestCtx>(std::move(data), GetParam()); }
};
INSTANTIATE_TEST_SUITE_P(, LayersTest, ::testing::Bool(),
                         [](const auto& param) { return param.param ? "Syntax" : "Plain"; });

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
      // The second reading finds the network as the first one left it, so it shows whether a
      // search leaves traces.
      EXPECT_EQ(TextsOf(*host), expected.Phrases());
      fields.ResetFields();

      // Behind the field before, or within the field itself, from what the host knows.
      for (const std::uint32_t from : {start - 1, start}) {
        // For `start` 0 the subtraction wraps to 4294967295, which this test skips along with the
        // last field, for which there is no list.
        if (from >= kFields - 1) continue;
        const auto pick = [&] {
          // Takes the value from an existing tuple, so its id is surely in the field's list. Both
          // picks may be the same value; the filter then lets just that one through.
          return (*std::next(all.tuples.begin(), random() % all.tuples.size()))[from];
        };
        const std::uint32_t value = pick();
        const std::uint32_t other = pick();
        const CtxUserId ids[] = {{0, 10 * from + value}, {0, 10 * from + other}};
        // Captures by value, because `expected` lives longer than the variables of this round.
        expected.isKnown = [=](const Tuple& tuple) {
          return tuple[from] == value || tuple[from] == other;
        };
        fields.ActivateField(names[start], names[stop], FieldStatus::KnownIds);
        EXPECT_EQ(fields.CheckUserIds(names[start], names[from], ids), std::nullopt);
        // In two steps, as a host does that learns more.
        fields.ActivateFieldFrom(names[start], names[from], {ids, 1});
        fields.ActivateFieldFrom(names[start], names[from], {ids + 1, 1});
        EXPECT_EQ(TextsOf(*host), expected.Phrases()) << from << value << other;
        EXPECT_EQ(TextsOf(*host), expected.Phrases());
        fields.ResetFields();
      }
      ASSERT_EQ(TextsOf(*host), all.Phrases());
    }
  }
  // Id 10 is value 0 of F1, while 99 belongs to no field. The answer is the index of the first
  // unknown id, here 1.
  const CtxUserId unknown[] = {{0, 10}, {0, 99}};
  EXPECT_EQ(fields.CheckUserIds("F2", "F1", unknown), 1u);
  EXPECT_THROW(fields.ActivateField("F9", {}, FieldStatus::Open), ArgError);
  EXPECT_THROW(fields.ActivateField("F1", "F9", FieldStatus::Open), ArgError);
  EXPECT_THROW(fields.ActivateFieldFrom("F1", "F0", unknown), ArgError);  // no status
  EXPECT_EQ(TextsOf(*host), all.Phrases());
}

TEST_P(LayersTest, EverythingInRandomOrder) {
  for (std::uint32_t seed = 1; seed <= 12; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    Expected expected;
    expected.tuples = RandomTuples(random);
    const auto host = Make(FullGrammar(expected.tuples));
    std::vector<Ref<TestCtx>> guests;
    std::vector<Texts> texts;
    for (int i = 0; i < 4; ++i) {
      // Guests of both kinds take turns, so either kind of host meets either kind of guest.
      guests.push_back(
          fst::MakeFST<TestCtx>(ListGrammar(random, "tag" + std::to_string(i)), i % 2 == 0));
      // What a guest accepts is read from the guest itself while it still stands alone; the host
      // is then measured against that.
      texts.push_back(TextsOf(*guests.back()));
    }
    auto& slots = *host->QueryInterface<ICtxHostSlots>();
    auto& rules = *host->QueryInterface<ICtxRuleActivation>();
    auto& merge = *host->QueryInterface<ICtxGuestMerge>();
    auto& fields = *host->QueryInterface<ICtxFieldActivation>();
    // Counts the uses still open, so that each one begun can be ended once.
    std::uint32_t loads = 0;
    std::uint32_t updates = 0;
    for (int step = 0; step < 60; ++step) {
      const std::uint32_t guest = random() % 4;
      const std::string slot = random() % 2 == 0 ? "name" : "town";
      // Slots get three of the fourteen cases, so that they are filled more often than emptied.
      switch (random() % 14) {
        case 0:
        case 1:
        case 2:
          slots.AddGuest(slot, guests[guest], false);
          expected.slots[slot] = texts[guest];
          break;
        case 3:
          slots.RemoveGuest(slot);
          expected.slots.erase(slot);
          break;
        case 4:
          if (random() % 2 == 0) {
            rules.ActivateRule("greet");
          } else {
            // "greet" is the one rule that these calls for all rules switch here; "bye" keeps its
            // state, and `expected.bye` isn't touched.
            rules.ActivateAllRules();
          }
          expected.greet = true;
          break;
        case 5:
          if (random() % 2 == 0) {
            rules.DeactivateRule("greet");
          } else {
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
          // The same guest may come in several times, also in one group. A list with group numbers
          // lets RemoveGroup take away just its own entries.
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
          // The former activation has to go first. `stop` needs no change, as an empty second name
          // means the form goes on to its last field.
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
          host->top().BeginUse(CtxUse::Update);
          ++updates;
          break;
        default:
          // What is refused changes nothing.
          EXPECT_THROW(slots.AddGuest("name", host, false), ArgError);
          EXPECT_THROW(merge.AddGuest(host, 0), ArgError);
          EXPECT_THROW(merge.AddGuest(guests[0], 3), ArgError);
          EXPECT_THROW(slots.AddGuest("nowhere", guests[0], false), ArgError);
          EXPECT_THROW(rules.DeactivateRule("polite"), ArgError);
          // The guest now throws when its use begins. The check after the switch then shows that
          // the host has kept its former guests.
          guests[guest]->refused = CtxUse::Guest;
          EXPECT_THROW(slots.AddGuest(slot, guests[guest], false), StateError);
          EXPECT_THROW(merge.AddGuest(guests[guest], 1), StateError);
          guests[guest]->refused.reset();
          {
            // In a block of its own, so that the lease ends before the phrases are read and before
            // the next step changes the grammar.
            const SearchFst searching = host->FetchSearchFst();
            EXPECT_THROW(slots.AddGuest(slot, guests[guest], false), StateError);
          }
          for (; updates != 0; --updates) host->top().EndUse(CtxUse::Update);
      }
      ASSERT_EQ(TextsOf(*host), expected.Phrases()) << step;
    }
    for (; loads != 0; --loads) host->UnloadFromRecognizer();
    slots.RemoveGuest("name");
    slots.RemoveGuest("town");
    for (const std::uint32_t group : {0u, 1u, 2u}) merge.RemoveGroup(group);
    for (int i = 0; i < 4; ++i) {
      // Updates begun on the host may still be open here. A guest that has been removed must be
      // free of them all the same.
      for (const CtxUse use : {CtxUse::Guest, CtxUse::Recognizer, CtxUse::Search, CtxUse::Update}) {
        EXPECT_EQ(guests[i]->Uses(use), 0u);
      }
      EXPECT_EQ(TextsOf(*guests[i]), texts[i]);
    }
  }
}

TEST_P(LayersTest, SlotsSayWhatTheyRefuse) {
  fst::TestRandom random(5);
  const auto host = Make(FullGrammar({{0, 0, 0, 0}}));
  const auto guest = fst::MakeFST<TestCtx>(ListGrammar(random, "tag"), true);
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  EXPECT_THAT(slots.FetchFreeSlots(), ElementsAre("name", "town"));
  // With `true` the guest holds its slot: another AddGuest is refused and the slot counts as not
  // there. With `false`, as in the random test, a later guest replaces it. RemoveGuest works for
  // both.
  slots.AddGuest("name", guest, true);
  EXPECT_THAT(slots.FetchFreeSlots(), ElementsAre("town"));
  EXPECT_THROW(slots.AddGuest("name", guest, false), ArgError);
  EXPECT_EQ(slots.FindGuest(kName)->stay->ctx().get(), guest.get());
  EXPECT_EQ(slots.FindGuest(kTown), nullptr);

  // A grammar that stands in another one can't grow, and can't have that one inside.
  auto& inner = *guest->QueryInterface<ICtxGuestMerge>();
  const auto third = fst::MakeFST<TestCtx>(ListGrammar(random, "third"), false);
  EXPECT_THROW(inner.AddGuest(third, 0), StateError);
  EXPECT_FALSE(inner.CheckGuest(*host, OnProblem::Log));
  EXPECT_FALSE(slots.CheckGuest(*host, "town", OnProblem::Log));
  EXPECT_FALSE(slots.CheckGuest(*guest, "name", OnProblem::Log));
  EXPECT_FALSE(slots.CheckGuest(*guest, "nowhere", OnProblem::Log));
  EXPECT_TRUE(slots.CheckGuest(*guest, "town", OnProblem::Log));
  // One line for the three calls: merging the host into its own guest is reported like merging a
  // context into itself. The StateError before it leaves no line.
  EXPECT_THAT(guest->logger_.lines, ElementsAre("Guest context is the same as host context."));
  EXPECT_THAT(host->logger_.lines, ElementsAre("Guest context is the same as host context.",
                                               "Slot does not exist.", "Slot does not exist."));

  // A guest may bring guests of its own.
  slots.RemoveGuest("name");
  // Both are read before the merge, since the guest's own phrases would include those of the third
  // one afterwards.
  const Texts thirdTexts = TextsOf(*third);
  const Texts guestTexts = TextsOf(*guest);
  inner.AddGuest(third, 0);
  slots.AddGuest("town", guest, false);
  Expected expected;
  expected.tuples = {{0, 0, 0, 0}};
  expected.slots["town"] = guestTexts;
  expected.slots["town"].insert(thirdTexts.begin(), thirdTexts.end());
  EXPECT_EQ(TextsOf(*host), expected.Phrases());
  EXPECT_THROW(slots.AddGuest("name", fst::MakeFST<TestCtx>(GrammarData(), false), false),
               DataError);
}

// Slots weigh 100, which the factor of the grammar scales too.
TEST_P(LayersTest, WeightsFollowTheFactor) {
  fst::TestRandom random(6);
  const auto host = Make(FullGrammar({}));
  const auto guest = fst::MakeFST<TestCtx>(ListGrammar(random, "tag"), true);
  host->QueryInterface<ICtxHostSlots>()->AddGuest("town", guest, false);
  // The words of the guest weigh nothing, so the weight of a phrase with "to" is that of the slot
  // after scaling.
  const auto weight = [&] {
    for (const Phrase& phrase : PhrasesOf(*host)) {
      if (phrase.words[0] == "to") return phrase.weight;
    }
    return std::int64_t{-1};
  };
  EXPECT_EQ(weight(), 100);
  host->Config().SetParam(kLmFactor, 50);
  EXPECT_EQ(weight(), 50);
  // The guest keeps its factor as long as the host hasn't asked its slot guests to follow.
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), 100u);
  host->Config().SetParam(kFollowLmFactor, kSlotGuestsFollow);
  host->Config().SetParam(kLmFactor, 200);
  EXPECT_EQ(weight(), 200);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), 200u);
  // The guest's own setting beats the host's wish, so it stays at 200 when the host goes on to
  // -100.
  guest->Config().SetParam(kFollowLmFactor, kFollowsNoHost);
  host->Config().SetParam(kLmFactor, static_cast<ParamValue>(-100));
  EXPECT_EQ(weight(), -100);
  EXPECT_EQ(guest->Config().GetParam(kLmFactor), 200u);
}

TEST_P(LayersTest, TheMainRuleIsWhereTheGrammarBegins) {
  const auto host = Make(FullGrammar({{0, 0, 0, 0}}));
  auto& rules = *host->QueryInterface<ICtxRuleActivation>();
  const Texts all = TextsOf(*host);
  EXPECT_THAT(rules.FetchRules(kRuleNames), ElementsAre("bye", "main"));
  EXPECT_THAT(rules.FetchRules(ICtxRuleActivation::kActiveRuleNames), ElementsAre("greet"));
  // Neither call is enough alone: "main" closes the way in from the start of the grammar, and
  // "greet" can be said on its own. "bye" remains active but has no guest in its slot, so it
  // yields no phrase.
  rules.DeactivateRule("main");
  rules.DeactivateRule("greet");
  EXPECT_THAT(rules.FetchRules(ICtxRuleActivation::kActiveRuleNames), IsEmpty());
  EXPECT_THAT(TextsOf(*host), IsEmpty());
  EXPECT_THAT(TextsOf(*host), IsEmpty());
  rules.ActivateRule("main");
  rules.ActivateAllRules();
  EXPECT_EQ(TextsOf(*host), all);
}

}  // namespace
}  // namespace tessal
