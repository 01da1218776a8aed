#include "tessal/context/layers/patch.h"

#include <gtest/gtest.h>

#include <map>
#include <memory_resource>
#include <optional>

#include "tessal/context/layers/fields.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/layers/rules.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/phrases.h"

namespace tessal {
namespace {

using namespace testing;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

Ref<RandomReader> OpenBytes(std::span<const std::byte> bytes) {
  return OpenMemoryReader(bytes, kMemory);
}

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

  fst::FSTArc RandomArc(fst::TestRandom& random, fst::StateId from) const {
    std::vector<fst::StateId> targets;
    for (const auto& [state, rank] : ranks) {
      if (rank > ranks.at(from)) targets.push_back(state);
    }
    if (targets.empty()) return {from, fst::kLabelNoInput, 0x40000000, 0};
    const bool hasWord = random.Percent(50);
    const auto word = static_cast<fst::Label>(1 + random() % (words.size() - 1));
    return {targets[random() % targets.size()], 1 + random() % 5,
            hasWord ? word : fst::FST_LABEL_EPSILON, random.Between(0, 9)};
  }
};

GrammarData GrammarOf(const Graph& graph) {
  GrammarData data;
  data.Spell("abcdefgh");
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
  const fst::StateId first = graph.end + random() % 3;
  const auto nbrOldWords = static_cast<std::uint32_t>(graph.words.size());
  for (int i = 0; i < 2; ++i) graph.words.push_back(identity + std::to_string(i));

  std::vector<fst::StateId> changed;
  for (const auto& [state, unused] : graph.states) {
    if (random.Percent(40)) changed.push_back(state);
  }
  // The new states come first, so that the changed ones can lead to them.
  const std::uint32_t nbrNew = 1 + random() % 3;
  for (std::uint32_t i = 0; i < nbrNew; ++i) graph.ranks[first + i] = random() % 1000;
  fst::FSTFlatBuilder network;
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
  ByteWriter map;
  for (std::uint32_t i = 0; i < changed.size(); ++i) {
    const Graph::State made = make(changed[i]);
    const bool isDelta = random.Percent(50);
    put(nbrNew + i, made, isDelta);
    map.U32(changed[i]);
    map.U32(nbrNew + i);
    Graph::State& state = graph.states[changed[i]];
    if (!isDelta) state = {};
    state.isFinal |= made.isFinal;
    state.arcs.insert(state.arcs.end(), made.arcs.begin(), made.arcs.end());
  }
  network.SetInitialState(0);
  graph.end = first + nbrNew + static_cast<std::uint32_t>(changed.size());

  UpdateSpec update{first, network.Finish(), std::move(map)};
  update.words = {graph.words.begin() + nbrOldWords, graph.words.end()};
  update.firstId = nbrOldWords;
  update.identity = identity;
  update.madeFor = madeFor;
  ExtInfo info;
  if (marked != nullptr) {
    *marked = first;
    info.AddActivatable(0x40000001, "new", std::vector<fst::StateId>{first});
    update.extInfo = &info;
  }
  return WriteUpdate(update);
}

// What both updates do one after the other, as one for the grammar "grammar".
std::vector<std::byte> Merge(std::span<const std::byte> former,
                             std::span<const std::byte> further) {
  const auto update = FstUpdate::Open(OpenBytes(former), "grammar", LetterModel().get(),
                                      fst::FSTStatePool::Create(), false, nullptr);
  update->ApplyUpdate(OpenBytes(further), nullptr);
  MemoryOutputStream merged;
  BlockStreamWriter writer(merged, kMemory);
  update->Archive(writer);
  writer.Close();
  return {merged.bytes().begin(), merged.bytes().end()};
}

TEST(PatchTest, UpdatesAreEditsOfTheNetwork) {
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
    const auto stored = StoreGrammar(GrammarOf(graph), Form::Units, "grammar");
    const auto grammar = LoadGrammar(stored);
    const auto original = PhrasesOf(*grammar);
    const auto check = [&](LayeredFstContext& ctx) {
      const auto same = LoadGrammar(StoreGrammar(GrammarOf(graph), Form::Units));
      const ParamValue factor = 25 * (random() % 6);
      for (LayeredFstContext* const changed : {&ctx, same.get()}) {
        changed->Config().SetParam(kLmFactor, factor);
      }
      const auto expected = PhrasesOf(*same);
      EXPECT_EQ(PhrasesOf(ctx), expected);
      EXPECT_EQ(PhrasesOf(ctx), expected);
      nbrDifferent += expected != original;
    };
    std::optional<fst::StateId> marked;
    Graph other = graph;
    const auto former = Edit(graph, random, "grammar", "former", &marked);
    auto& patchable = *grammar->QueryInterface<IPatchable>();
    patchable.ApplyUpdate(OpenBytes(former), nullptr);
    check(*grammar);

    // One that was made for the changed grammar can't be applied alone, but merged.
    const auto further = Edit(graph, random, "former", "further", nullptr);
    UpdateRefusal refusal{};
    patchable.ApplyUpdate(OpenBytes(further), &refusal);
    EXPECT_EQ(refusal, UpdateRefusal::WrongGrammar);
    EXPECT_THROW(patchable.ApplyUpdate(OpenBytes(further), nullptr), DataError);
    patchable.ApplyUpdate(OpenBytes(stored), &refusal);
    EXPECT_EQ(refusal, UpdateRefusal::WrongType);
    const auto merged = Merge(former, further);
    patchable.ApplyUpdate(OpenBytes(merged), nullptr);
    check(*grammar);

    // What the former update named is still found.
    auto& rules = *grammar->QueryInterface<ICtxRuleActivation>();
    rules.DeactivateRule("new");
    graph.states[*marked] = {};
    check(*grammar);

    // The newest counts, not one on top of the other.
    const auto alternative = Edit(other, random, "grammar", "alternative", nullptr);
    patchable.ApplyUpdate(OpenBytes(alternative), nullptr);
    graph = other;
    check(*grammar);
  }
  EXPECT_GT(nbrDifferent, 400);
}

TEST(PatchTest, UpdatesMayChangeNamesOnly) {
  const auto rename = [](const char* name, fst::StateId firstState, const std::string& madeFor) {
    fst::FSTFlatBuilder network;
    network.AddState(0);
    network.SetInitialState(0);
    UpdateSpec update{firstState, network.Finish()};
    ExtInfo info;
    info.AddActivatable(kGreet, name, std::vector<fst::StateId>{1});
    update.extInfo = &info;
    update.identity = name;
    update.madeFor = madeFor;
    return WriteUpdate(update);
  };
  const auto grammar = LoadGrammar(StoreGrammar(FullGrammar({}), Form::Compiled, "grammar"));
  const auto two = Merge(rename("hello", 1000, "grammar"), rename("hi", 2000, "hello"));
  const auto merged = Merge(two, rename("hey", 3000, "hi"));
  grammar->QueryInterface<IPatchable>()->ApplyUpdate(OpenBytes(merged), nullptr);
  EXPECT_EQ(grammar->QueryInterface<ICtxRuleActivation>()->FetchRules(kActivatableNames),
            std::vector<std::string>{"hey"});
  EXPECT_TRUE(TextsOf(*grammar).contains("<hey> hello=0:100"));
}

// Here "q" is new, and of what follows the first field two values have changed places.
TEST(PatchTest, UpdatesMayBringSoundsAndFields) {
  Expected expected;
  expected.tuples = {{0, 0, 0, 0}, {1, 1, 1, 1}};
  GrammarData data = FullGrammar(expected.tuples);
  const std::shared_ptr<FieldInfo> fieldInfo = data.fieldInfo;
  const std::shared_ptr<HMMDict> dictionary = data.dict;
  const auto stored = StoreGrammar(std::move(data), Form::Compiled, "grammar");
  const auto stateBehind = [&](std::uint32_t userId) {
    const CtxUserId id{0, userId};
    return fieldInfo->GetStates(0, {&id, 1}).first[0];
  };
  const fst::StateId behindFirst = stateBehind(0);
  const fst::StateId behindSecond = stateBehind(1);
  fieldInfo->Merge({{behindFirst, behindSecond}, {behindSecond, behindFirst}});
  const UnitId unit = UnitOf('q');
  const std::uint16_t entry = dictionary->AddUnitSequence({&unit, 1});

  const auto write = [&](bool isFormer) {
    UpdateSpec update{isFormer ? 1u << 20 : 1u << 21, nullptr};
    fst::FSTFlatBuilder network;
    network.AddState(0);
    network.SetInitialState(0);
    if (!isFormer) {
      const auto grammar = LoadGrammar(stored);
      network.AddArc(0, fst::FSTPatched::kDeltaArc);
      network.AddArc(0, {update.firstState + 1, entry, grammar->GetNbrStrings(), 0});
      network.AddState(1, fst::FSTFlagStateIsFinal | fst::FSTFlagStateIsTagged);
      update.map.U32(grammar->BorrowExtInfo()->FindActivatable(kGreet)->states[0]);
      update.map.U32(0);
      update.words = {"q"};
      update.firstId = 5;
    }
    update.network = network.Finish();
    update.identity = isFormer ? "former" : "further";
    update.madeFor = isFormer ? "grammar" : "former";
    const std::vector<std::byte> written = WriteUpdate(update);
    if (isFormer) return written;

    const BlockStreamReader sections(OpenBytes(written), kMemory);
    MemoryOutputStream out;
    BlockStreamWriter writer(out, kMemory, sections.Type(), sections.Version());
    for (std::uint32_t i = 0; i < sections.NbrSections(); ++i) {
      const Section section = sections.OpenSectionAt(i);
      writer.WriteSection(sections.GetSectionId(i), section.version(), section.bytes());
    }
    fieldInfo->Archive(writer);
    ByteWriter sounds;
    dictionary->WriteBuffer(sounds);
    writer.WriteSection(BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT, 0x10000, sounds.bytes());
    writer.Close();
    return std::vector<std::byte>(out.bytes().begin(), out.bytes().end());
  };
  const auto merged = Merge(write(true), write(false));
  const auto grammar = LoadGrammar(stored);
  UpdateRefusal refusal = UpdateRefusal::WrongType;
  grammar->QueryInterface<IPatchable>()->ApplyUpdate(OpenBytes(merged), &refusal);
  EXPECT_EQ(refusal, UpdateRefusal::None);
  expected.update = "q=0:5";
  EXPECT_EQ(TextsOf(*grammar), expected.Phrases());

  auto& fields = *grammar->QueryInterface<ICtxFieldActivation>();
  const CtxUserId first{0, 0};
  fields.ActivateField("F1", {}, FieldStatus::KnownIds);
  fields.ActivateFieldFrom("F1", "F0", {&first, 1});
  expected.start = 1;
  expected.startsInside = true;
  expected.isKnown = [](const Tuple& tuple) { return tuple[0] == 1; };
  EXPECT_EQ(TextsOf(*grammar), expected.Phrases());
}

// A network that is compiled while it is searched keeps only the states that its grammar
// information names.
TEST(PatchTest, UpdatesOfWordNetworksNameLastingStates) {
  const auto grammar = LoadGrammar(StoreGrammar(FullGrammar({}), Form::Words, "grammar"));
  const auto before = PhrasesOf(*grammar);
  const fst::StateId last = grammar->FetchSearchFst()->GetMaxStateId();
  const auto update = OneMoreWord(*grammar, last, grammar->GetNbrStrings(), 1);
  EXPECT_THROW(grammar->QueryInterface<IPatchable>()->ApplyUpdate(OpenBytes(update), nullptr),
               DataError);
  EXPECT_EQ(PhrasesOf(*grammar), before);
}

// Neither an update nor what fills its slots is saved with the grammar.
TEST(PatchTest, SavedGrammarsAreAsBeforeTheUpdate) {
  const auto grammar = LoadGrammar(StoreGrammar(FullGrammar({}), Form::Compiled, "grammar"));
  const Texts before = TextsOf(*grammar);
  const fst::StateId greet = grammar->BorrowExtInfo()->FindActivatable(kGreet)->states[0];
  constexpr fst::Label kMore = 0x40000009;
  UpdateSpec update{1 << 20, nullptr};
  fst::FSTFlatBuilder network;
  network.AddState(0);
  network.SetInitialState(0);
  network.AddArc(0, fst::FSTPatched::kDeltaArc);
  network.AddArc(0, {update.firstState + 1, fst::kLabelNoInput, kMore, 0});
  network.AddState(1, fst::FSTFlagStateIsFinal);
  update.network = network.Finish();
  update.map.U32(greet);
  update.map.U32(0);
  update.madeFor = "grammar";
  ExtInfo info;
  info.AddSlot(kMore, "more", std::vector<ExtInfo::SlotEntry>{{greet, update.firstState + 1, 0}});
  update.extInfo = &info;
  grammar->QueryInterface<IPatchable>()->ApplyUpdate(OpenBytes(WriteUpdate(update)), nullptr);

  fst::TestRandom random(5);
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  grammar->QueryInterface<ICtxHostSlots>()->AddGuest("more", guest, false);
  EXPECT_GT(TextsOf(*grammar).size(), before.size());
  EXPECT_EQ(TextsOf(*LoadGrammar(SaveGrammar(*grammar))), before);
}

TEST(PatchTest, DamagedUpdatesChangeNothing) {
  fst::TestRandom random(9);
  const auto grammar =
      LoadGrammar(StoreGrammar(FullGrammar({{0, 0, 0, 0}}), Form::Compiled, "grammar"));
  const auto original = PhrasesOf(*grammar);
  const fst::StateId greet = grammar->BorrowExtInfo()->FindActivatable(kGreet)->states[0];
  const auto update = OneMoreWord(*grammar, greet, grammar->GetNbrStrings(), 1);
  auto& patchable = *grammar->QueryInterface<IPatchable>();
  patchable.ApplyUpdate(OpenBytes(update), nullptr);
  ASSERT_EQ(PhrasesOf(*grammar).size(), original.size() + 1);
  // What is refused leaves slots, fields, rules and guests alone. What is applied begins anew.
  const auto guest = LoadGrammar(StoreGrammar(ListGrammar(random, "tag"), Form::Words));
  const auto apply = [&] {
    patchable.ApplyUpdate(OpenBytes(update), nullptr);
    grammar->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
    grammar->QueryInterface<ICtxFieldActivation>()->ActivateField("F1", {}, FieldStatus::Open);
    grammar->QueryInterface<ICtxRuleActivation>()->DeactivateRule("bye");
  };
  grammar->QueryInterface<ICtxGuestMerge>()->AddGuest(guest, 0);
  apply();
  const auto shown = PhrasesOf(*grammar);
  int nbrApplied = 0;
  for (int i = 0; i < 10000; ++i) {
    auto bytes = update;
    fst::Damage(bytes, random);
    bool isApplied = false;
    try {
      UpdateRefusal refusal{};
      patchable.ApplyUpdate(OpenBytes(bytes), &refusal);
      isApplied = refusal == UpdateRefusal::None;
      if (isApplied) PhrasesOf(*grammar, 12);
    } catch (const Error&) {
    }
    if (isApplied) {
      ++nbrApplied;
      apply();
    }
    ASSERT_EQ(grammar->QueryInterface<ICtxHostSlots>()->GetNbrFilledSlots(), 1u) << i;
    if (i % 50 == 0) {
      ASSERT_EQ(PhrasesOf(*grammar), shown);
    }
  }
  EXPECT_GT(nbrApplied, 100);
}

}  // namespace
}  // namespace tessal
