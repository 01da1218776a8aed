/*
 * Checks compiled grammars by what can be said with them. A grammar is written as a stream,
 * compiled to one of three kinds of context, and listed by SaidIn as words with their units.
 * Expected works out the same multiset from the spec and the model without the compiler, so order
 * doesn't count but duplicates do. Later tests send the contexts through storage, add phrases to
 * them, compare error texts and damage the streams.
 */
#include "tessal/treectx/icf/icf_compiler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <memory_resource>
#include <set>
#include <string>
#include <vector>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/layered_fst_context.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/layers/rules.h"
#include "tessal/context/list/list_context.h"
#include "tessal/fst/toolkit/minimize.h"
#include "tessal/testing/icf_writer.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/phrases.h"

namespace tessal {
namespace {

using namespace authoring;
using namespace testing;
using ::testing::ElementsAre;
using Units = std::vector<UnitId>;

// Word trees are asked for this rule by its two names; the FST contexts know it by the single
// string "g#phrases".
const RuleDef kPhrases{"g", "<phrases>"};

// Loaded once, at first use, and shared by the tests, so that expected and compiled units come
// from the same model.
const Ref<AcMod>& Model() {
  static const Ref<AcMod> model = LoadNeighbourModel("abcdef");
  return model;
}

// "play" has two pronunciations, so the five phrases give 2 + 2 + 1 + 1 + 2 = 8 ways. "Ann" has no
// user id, which covers words without one.
const GrammarSpec kGrammar{
    .words = {{"play", {"ab", "ba"}, 7}, {"stop", {"cd"}, 8}, {"Ann", {"a"}}, {"Bob", {"fade"}, 9}},
    .phrases = {"play Ann", "play Bob", "stop", "Bob", "play Ann Bob"}};

template <class T>
Ref<T> Compile(std::span<const std::byte> stream, const IcfTarget& target) {
  const BlockStreamReader reader(OpenMemoryReader(stream, std::pmr::new_delete_resource()),
                                 std::pmr::new_delete_resource());
  const Ref<ICtx> ctx = CompileIcfStream(reader, Model(), target);
  // The cast gives null where the context is of another kind than the caller expects.
  return Ref<T>(dynamic_cast<T*>(ctx.get()));
}
template <class T>
Ref<T> Compile(const IcfSpec& spec, const IcfTarget& target) {
  // The stream is a temporary and gone after this call, so a context can't go on reading from it.
  return Compile<T>(WriteIcf(*Model(), spec), target);
}

// What is said, in the words of the grammar, and one way to say it.
struct Said {
  std::vector<std::string> words;
  Units units;
  // Compares words first, then units; std::multiset needs the order.
  friend auto operator<=>(const Said&, const Said&) = default;
};

std::string NameOf(const std::string& text, std::uint32_t userId) {
  // 0xFFFFFFFF stands for a word without a user id. "play" with 7 becomes "play=0:7", the form in
  // which the FST phrases name their words.
  return userId == 0xFFFFFFFF ? text : text + "=0:" + std::to_string(userId);
}

// Every phrase as the model gives each of its pronunciations alone, with `neighbour` around it.
std::multiset<Said> Expected(const GrammarSpec& spec, PhoneId neighbour) {
  const PhoneticTree& tree = Model()->BorrowPhoneticTree();
  std::multiset<Said> all;
  for (const std::string& phrase : spec.phrases) {
    // Begins with one empty way, which each word multiplies by its pronunciations: "play Ann Bob"
    // goes from 1 to 2 and stays at 2.
    std::vector<Said> ways(1);
    std::istringstream texts(phrase);
    for (std::string text; texts >> text;) {
      // Each word of a phrase must stand in `spec.words`, as the result is used without a check.
      const auto word = std::ranges::find(spec.words, text, &GrammarWord::text);
      std::vector<Said> longer;
      for (const Said& way : ways) {
        for (const std::string& pronunciation : word->pronunciations) {
          std::pmr::vector<UnitId> units;
          // The word is mapped as if it stood alone: it both starts and ends here, and `neighbour`
          // is on either side whatever the phrase has there.
          tree.MapPhonesToUnitsInContext(Model()->FetchTranscriptionUnits(pronunciation)[0],
                                         neighbour, neighbour, kStartsWord | kEndsWord, units,
                                         nullptr);
          longer.push_back(way);
          longer.back().words.push_back(NameOf(text, word->userId.value_or(0xFFFFFFFF)));
          longer.back().units.insert(longer.back().units.end(), units.begin(), units.end());
        }
      }
      ways = longer;
    }
    all.insert(ways.begin(), ways.end());
  }
  return all;
}

// Without the names of rules.
std::multiset<Said> SaidIn(FstContext& ctx) {
  std::multiset<Said> all;
  for (const Phrase& phrase : PhrasesOf(ctx)) {
    Said said{phrase.words, phrase.units};
    // Names of rules begin with '<' and aren't in Expected, so they have to go before the
    // comparison.
    std::erase_if(said.words, [](const std::string& word) { return word[0] == '<'; });
    all.insert(said);
  }
  return all;
}

std::multiset<Said> SaidIn(LexTreeContext& ctx) {
  std::multiset<Said> all;
  // A phrase here holds words that each carry their pronunciations, so these are multiplied out as
  // in Expected to give one entry for each way.
  for (const LexTreePhrase& phrase : PhrasesOfRule(ctx, kPhrases)) {
    std::vector<Said> ways(1);
    for (const LexTreePhraseWord& word : phrase) {
      std::vector<Said> longer;
      for (const Said& way : ways) {
        for (const Units& units : word.pronunciations) {
          longer.push_back(way);
          longer.back().words.push_back(NameOf(word.text.value_or(""), word.userId));
          longer.back().units.insert(longer.back().units.end(), units.begin(), units.end());
        }
      }
      ways = longer;
    }
    all.insert(ways.begin(), ways.end());
  }
  return all;
}

std::multiset<Said> SaidIn(TreeContext& ctx) {
  std::multiset<Said> all;
  // The entry at the root is the pause. It is skipped in the ways below, because Expected has
  // units for words only.
  const std::uint16_t pause = ctx.GetTree().GetEntry(PrefixTree::kRoot);
  for (const WordTreeWay& way : WaysOf(ctx.GetTree())) {
    Said said;
    for (const std::uint32_t word : way.words) {
      said.words.push_back(NameOf(ctx.FetchString(word).value_or(""), ctx.GetUserId(word).low));
    }
    for (const std::uint16_t entry : way.entries) {
      if (entry == pause) continue;
      for (const UnitId unit : ctx.GetHmmDict()[entry].units()) said.units.push_back(unit);
    }
    all.insert(said);
  }
  return all;
}

constexpr IcfTarget kToFst{CTXKIND_FST};
constexpr IcfTarget kToLexTree{CTXKIND_LEXTREE};
// Three words are allowed because "play Ann Bob" has as many; with 2 the compiler refuses the
// grammar.
constexpr IcfTarget kToWordTree{CTXKIND_TREE, 0, 3};

TEST(IcfCompilerTest, MakesTheSamePhrasesOfEveryKind) {
  const PhoneticTree& phones = Model()->BorrowPhoneticTree();
  for (const bool hasBytes : {false, true}) {
    for (const bool isSwapped : {false, true}) {
      // The two kinds with rules need the rules in the stream, while the word tree refuses them.
      // That is why the spec is made again without them further down, and its two switches are set
      // again.
      IcfSpec spec = MakeIcf(*Model(), kGrammar, true);
      spec.hasBytes = hasBytes;
      spec.isSwapped = isSwapped;
      EXPECT_EQ(SaidIn(*Compile<SimpleFstContext>(spec, kToFst)),
                Expected(kGrammar, phones.anyPhone));
      EXPECT_EQ(SaidIn(*Compile<LexTreeContext>(spec, kToLexTree)),
                Expected(kGrammar, phones.anyPhone));

      spec = MakeIcf(*Model(), kGrammar, false);
      spec.hasBytes = hasBytes;
      spec.isSwapped = isSwapped;
      // A word tree takes its units with the pause as neighbour, where the other two kinds leave
      // the neighbour open.
      EXPECT_EQ(SaidIn(*Compile<TreeContext>(spec, kToWordTree)),
                Expected(kGrammar, phones.pausePhone));
    }
  }
}

// The start needn't be the first node, and the last nodes needn't have names.
TEST(IcfCompilerTest, BeginsAtTheStart) {
  const PhoneticTree& phones = Model()->BorrowPhoneticTree();
  for (const IcfTarget& target : {kToFst, kToLexTree, kToWordTree}) {
    IcfSpec spec = MakeIcf(*Model(), kGrammar, target.kind != CTXKIND_TREE);
    const auto end = static_cast<std::uint32_t>(spec.nodes.size() - 1);
    // The steps must keep this order. If the end is node 7, links to it are turned to 8 first;
    // then the start node, with its links already changed, is copied to 7, which pushes the end to
    // 8. Last, node 0 becomes a node to which nothing leads.
    for (IcfNode& node : spec.nodes) std::ranges::replace(node.followers, end, end + 1);
    // The copied start node and the end behind it lie outside the first `end` nodes and so go
    // without names.
    spec.start = spec.nbrNamed = end;
    spec.nodes.insert(spec.nodes.end() - 1, spec.nodes.front());
    spec.nodes.front() = {"nothing"};
    if (target.kind == CTXKIND_FST) {
      EXPECT_EQ(SaidIn(*Compile<SimpleFstContext>(spec, target)),
                Expected(kGrammar, phones.anyPhone));
    } else if (target.kind == CTXKIND_LEXTREE) {
      EXPECT_EQ(SaidIn(*Compile<LexTreeContext>(spec, target)),
                Expected(kGrammar, phones.anyPhone));
    } else {
      const Ref<TreeContext> list = Compile<TreeContext>(spec, target);
      EXPECT_EQ(SaidIn(*list), Expected(kGrammar, phones.pausePhone));
      // The start word keeps the number of its node, here the one before the last.
      EXPECT_EQ(list->GetStartWord(), end);
    }
  }
}

// The pause, a word that is phone 2, and the end.
TEST(IcfCompilerTest, ReadsAStreamWrittenByHand) {
  // The other tests would also pass if writer and reader shared a wrong layout. This one fixes the
  // bytes themselves.
  IcfSpec spec;
  spec.nodes = {{".START", 0, {{0}}, {1}}, {"b", 5, {{2}}, {2}}, {".STOP"}};
  spec.hasBytes = true;
  const auto network = WriteIcfNetwork(spec);
  std::vector<int> bytes;
  for (const std::byte byte : network) bytes.push_back(std::to_integer<int>(byte));
  // The whole has 240 bytes: 184 at the head, mostly zero, then 4 single bytes and 13 numbers of 4
  // bytes, the lowest byte first.
  std::vector<int> expected(184);
  expected[0] = 6;
  expected[152] = expected[160] = expected[172] = 2;
  expected[156] = 3;
  for (const int byte : {3, 0, 2, 0}) expected.push_back(byte);
  for (const int word : {4, 5, 6, 6, 1, 2, 4, 5, 6, 6, 1, 2, 3}) {
    for (const int byte : {word, 0, 0, 0}) expected.push_back(byte);
  }
  EXPECT_EQ(bytes, expected);
  const Ref<TreeContext> list = Compile<TreeContext>(spec, kToWordTree);
  // Only the words are compared; the units are left to the tests that use Expected.
  EXPECT_THAT(SaidIn(*list), ElementsAre(::testing::Field(&Said::words, ElementsAre("b=0:5"))));
}

TEST(IcfCompilerTest, KeepsRules) {
  const IcfSpec spec = MakeIcf(*Model(), kGrammar, true);
  const Ref<SimpleFstContext> grammar = Compile<SimpleFstContext>(spec, kToFst);
  const IExtInfo& info = *grammar->BorrowExtInfo();
  const SearchFst network = grammar->FetchSearchFst();
  const auto rule = info.FindRuleByName("g#start");
  // Stops the test here if the rule is missing, since it is dereferenced next.
  ASSERT_TRUE(rule);
  EXPECT_THAT(info.FindActivatableByName("g#start")->states, ElementsAre(rule->state));
  const auto places = info.FindSlotByName("g#phrases")->entries;
  ASSERT_EQ(places.size(), 1u);
  // The place of the phrases must stay marked in the network, as guests are put in there later.
  // Its exit is final because a sentence may end behind a phrase.
  EXPECT_NE(network->GetStateFlags(places[0].entry) & fst::FSTFlagStateLabelsSlot, 0u);
  EXPECT_NE(network->GetStateFlags(places[0].exit) & fst::FSTFlagStateIsFinal, 0u);

  // No state is there twice.
  EXPECT_EQ(fst::FSTFlat::FromFST(*network)->NbrStates(), fst::FSTMinimize(*network)->NbrStates());

  // A rule without phrases waits for some.
  GrammarSpec empty = kGrammar;
  // Only the phrases go; the words stay in the spec, so Expected can still look up "stop" below.
  empty.phrases.clear();
  const Ref<LexTreeContext> tree =
      Compile<LexTreeContext>(MakeIcf(*Model(), empty, true), kToLexTree);
  // Node 2 is the entry of the rule of phrases. It stays inactive until a phrase is added.
  EXPECT_FALSE(tree->GetNetwork().IsActive(2));
  const TranscriptionItem item{TranscriptionType::Text, "cd", {}};
  const LexTreeWord word{"stop", 8, std::span(&item, 1)};
  ASSERT_TRUE(tree->AddWords(kPhrases, std::span(&word, 1)).complete);
  empty.phrases = {"stop"};
  EXPECT_EQ(SaidIn(*tree), Expected(empty, Model()->BorrowPhoneticTree().anyPhone));
}

// Results name the start rule through which a phrase has come.
TEST(IcfCompilerTest, TellsStartRulesApart) {
  // Nodes 1 and 2 are two rules without pronunciations, each leading to one word: "Ann" comes
  // through the first and "song" through the second.
  IcfSpec spec;
  spec.nodes = {{".START", 0, {{0}}, {1, 2}}, {"<call>", 0, {}, {3}, true},
                {"<play>", 0, {}, {4}, true}, {"Ann", 7, {{1}}, {5}},
                {"song", 8, {{2}}, {5}},      {".STOP"}};
  RuleNames names;
  names.AddGrammar({"g", {}, {{"<call>", {1}}, {"<play>", {2}}}});
  // The node numbers are mapped to themselves, so the names written here fit the nodes of the spec
  // as they stand.
  const WordNetwork::NodeId numbers[] = {0, 1, 2, 3, 4, 5};
  ByteWriter rules;
  names.WriteBuffer(numbers, rules);
  spec.rules.assign(rules.bytes().begin(), rules.bytes().end());
  std::set<std::vector<std::string>> said;
  // PhrasesOf is used directly, since SaidIn would drop the very names that are checked here.
  for (const Phrase& phrase : PhrasesOf(*Compile<SimpleFstContext>(spec, kToFst))) {
    said.insert(phrase.words);
  }
  EXPECT_THAT(said,
              ElementsAre(ElementsAre("<g#call>", "Ann=0:7"), ElementsAre("<g#play>", "song=0:8")));
}

template <class T>
Ref<T> SaveAndLoad(IArchivable& ctx) {
  // The factory must know each kind that is loaded. A grammar of rules goes in as a
  // SimpleFstContext and comes back as a LayeredFstContext, which can switch its rules and take
  // guests.
  CtxFactory factory;
  AddLayeredFstContext(factory);
  AddLexTreeContext(factory);
  AddTreeContext(factory);
  const std::vector<std::byte> stream = ArchiveToBytes(ctx);
  const BlockStreamReader reader(OpenMemoryReader(stream, std::pmr::new_delete_resource()),
                                 std::pmr::new_delete_resource());
  return Ref<T>(dynamic_cast<T*>(factory.Create(reader, Model()).get()));
}

// What the stored network says of a node.
bool IsFinal(LexTreeContext& ctx, WordNetwork::NodeId node) {
  return ctx.GetNetwork().IsFinal(node);
}

// A sentence may end behind the last word of each phrase, which leads there through an exit. Where
// an entry leads there alone, there are no phrases as yet, and no way.
TEST(IcfCompilerTest, MarksTheLastWords) {
  IcfSpec spec = MakeIcf(*Model(), kGrammar, true);
  const Ref<LexTreeContext> tree = Compile<LexTreeContext>(spec, kToLexTree);
  // The words begin at node 4, behind the entry 2 and the exit 3 of the rule; the last node is the
  // end itself and is left out.
  for (WordNetwork::NodeId node = 4; node + 1 != spec.nodes.size(); ++node) {
    // A word that leads to the exit, node 3, is the last of some phrase, even if others can follow
    // it: "Ann" ends "play Ann" but goes on in "play Ann Bob".
    const bool isLast = std::ranges::count(spec.nodes[node].followers, 3u) != 0;
    EXPECT_EQ(IsFinal(*tree, node), isLast) << node;
  }
  const auto end = static_cast<std::uint32_t>(spec.nodes.size() - 1);
  // With the end as the only follower of the entry, the words can no longer be reached from the
  // rule.
  spec.nodes[2].followers = {end};
  EXPECT_FALSE(Compile<LexTreeContext>(spec, kToLexTree)->GetNetwork().IsActive(2));
}

TEST(IcfCompilerTest, MakesGrammarsThatCanBeStored) {
  const IcfSpec spec = MakeIcf(*Model(), kGrammar, true);
  const std::multiset<Said> expected = Expected(kGrammar, Model()->BorrowPhoneticTree().anyPhone);
  const auto grammar = SaveAndLoad<LayeredFstContext>(*Compile<SimpleFstContext>(spec, kToFst));
  EXPECT_EQ(SaidIn(*grammar), expected);
  auto& rules = *grammar->QueryInterface<ICtxRuleActivation>();
  // It is the only start rule, so without it nothing can be said. Switching it on again must bring
  // back the same phrases.
  rules.DeactivateRule("g#start");
  EXPECT_THAT(SaidIn(*grammar), ::testing::IsEmpty());
  rules.ActivateRule("g#start");
  EXPECT_EQ(SaidIn(*grammar), expected);

  // More phrases for a rule, also for one that had none.
  const auto more = NewRef<ListContext>(Model(), ListIds::Both, 32);
  const TranscriptionItem item{TranscriptionType::Text, "eb", {}};
  const ListCtxEntry entry{"Eve", {0, 11}, std::span(&item, 1)};
  ASSERT_TRUE(more->AddEntries(std::span(&entry, 1)).complete);
  more->Commit();
  const std::multiset<Said> eve = Expected({.words = {{"Eve", {"eb"}, 11}}, .phrases = {"Eve"}},
                                           Model()->BorrowPhoneticTree().anyPhone);
  GrammarSpec empty = kGrammar;
  empty.phrases.clear();
  const auto emptyGrammar = SaveAndLoad<LayeredFstContext>(
      *Compile<SimpleFstContext>(MakeIcf(*Model(), empty, true), kToFst));
  // Though it has no phrases, the rule must come through storage with its slot, or the guest below
  // would have no place.
  EXPECT_THAT(SaidIn(*emptyGrammar), ::testing::IsEmpty());
  emptyGrammar->QueryInterface<ICtxHostSlots>()->AddGuest("g#phrases", more, false);
  EXPECT_EQ(SaidIn(*emptyGrammar), eve);
  // Here the guest joins phrases that were compiled in: the 8 ways stay and "Eve" makes a ninth.
  grammar->QueryInterface<ICtxHostSlots>()->AddGuest("g#phrases", more, false);
  std::multiset<Said> expectedWithEve = expected;
  expectedWithEve.insert(eve.begin(), eve.end());
  EXPECT_EQ(SaidIn(*grammar), expectedWithEve);

  EXPECT_EQ(SaidIn(*SaveAndLoad<LexTreeContext>(*Compile<LexTreeContext>(spec, kToLexTree))),
            expected);
  const auto list = Compile<TreeContext>(MakeIcf(*Model(), kGrammar, false), kToWordTree);
  // Compared with the list itself, not with `expected`, whose units were taken with anyPhone as
  // neighbour.
  EXPECT_EQ(SaidIn(*SaveAndLoad<TreeContext>(*list)), SaidIn(*list));
}

// An update has other words than its list, and as many as it likes.
TEST(IcfCompilerTest, MakesUpdatesOfWordLists) {
  const GrammarSpec update{.words = {{"Eve", {"eb"}, 11}}, .phrases = {"Eve"}};
  const auto list = Compile<TreeContext>(MakeIcf(*Model(), kGrammar, false), kToWordTree);
  // The update is compiled as a word list of its own and handed over in its stored form.
  const std::vector<std::byte> stored =
      ArchiveToBytes(*Compile<TreeContext>(MakeIcf(*Model(), update, false), kToWordTree));
  list->ApplyUpdate(OpenMemoryReader(stored, std::pmr::new_delete_resource()), nullptr);
  const PhoneId pause = Model()->BorrowPhoneticTree().pausePhone;
  std::multiset<Said> expected = Expected(kGrammar, pause);
  // A multiset takes over duplicates too, so nothing is lost in the merge.
  expected.merge(Expected(update, pause));
  EXPECT_EQ(SaidIn(*list), expected);
  // The words of the update must also be there after the merged list has been stored.
  EXPECT_EQ(SaidIn(*SaveAndLoad<TreeContext>(*list)), expected);
}

std::string ErrorOf(const IcfSpec& spec, const IcfTarget& target) {
  // An empty string means that the grammar compiled. Other exceptions than Error pass through and
  // fail the test.
  try {
    Compile<ICtx>(spec, target);
  } catch (const Error& error) {
    return error.what();
  }
  return "";
}

TEST(IcfCompilerTest, TellsWhatAGrammarLacks) {
  const std::string noRules =
      "Buffer is missing section BINBLOCKCTXICF_SECTIONID_BNFINFO or section occurs more than once";
  const IcfSpec plain = MakeIcf(*Model(), kGrammar, false);
  const IcfSpec ruled = MakeIcf(*Model(), kGrammar, true);
  IcfSpec nameless = ruled;
  // Without texts and user ids the words can't be told apart by the caller, unless an ID mapping
  // stands in for them, as the FST kind shows below.
  nameless.hasTexts = nameless.hasUserIds = false;
  EXPECT_EQ(ErrorOf(plain, kToFst), noRules);
  EXPECT_EQ(ErrorOf(plain, kToLexTree), noRules);
  EXPECT_EQ(ErrorOf(ruled, kToWordTree),
            "TreeContextBuilder excepts section BINBLOCKCTXICF_SECTIONID_BNFINFO to be absent!");
  EXPECT_EQ(ErrorOf(nameless, kToFst), "ID mapping is missing from ICF stream!");
  EXPECT_EQ(ErrorOf(nameless, kToLexTree), "Icf stream should have Ids or Strings for TreeCtx");
  nameless.hasIdMapping = true;
  EXPECT_EQ(ErrorOf(nameless, kToFst), "");
  // "play Ann Bob" has three words.
  EXPECT_EQ(ErrorOf(plain, {CTXKIND_TREE, 0, 2}), "Loops are not supported in Tree context! ");
  EXPECT_THROW(Compile<ICtx>(plain, {CTXKIND_TREE, 3}), InternalError);
  // The modes of this kind end at 4, so 5 is the first beyond them.
  EXPECT_THROW(Compile<ICtx>(ruled, {CTXKIND_LEXTREE, 5}), InternalError);
}

// Behind each of 40 words come two others, and the last of them can't be said.
TEST(IcfCompilerTest, GivesUpWhereWaysLeadNowhere) {
  // Two choices in each of 40 steps make 2 to the power of 40 ways, far too many to try one by
  // one. The limit of 100 words is well above the length of a way, so it isn't what stops the
  // compiler.
  IcfSpec spec;
  spec.nodes = {{".START", 0, {{0}}, {1, 2}}};
  for (std::uint32_t i = 1; i <= 80; ++i) {
    // Both nodes of a pair lead to the next pair: 1 and 2 give 3, so they go to 3 and 4, and 79
    // and 80 go to 81 and 82.
    const std::uint32_t next = i + 2 - (i + 1) % 2;
    spec.nodes.push_back({"a", 0, {{1}}, {next, next + 1}});
  }
  // Nodes 81 and 82 have no pronunciation, so no way reaches the end, node 83.
  spec.nodes.push_back({"b", 0, {}, {83}});
  spec.nodes.push_back({"b", 0, {}, {83}});
  spec.nodes.push_back({".STOP"});
  EXPECT_THROW(Compile<TreeContext>(spec, {CTXKIND_TREE, 0, 100}), LimitError);
}

// Whatever a damaged stream says, there is an error, or a grammar that can be saved and loaded.
TEST(IcfCompilerTest, RefusesDamagedStreams) {
  for (const IcfTarget& target : {kToFst, kToLexTree, kToWordTree}) {
    const IcfSpec spec = MakeIcf(*Model(), kGrammar, target.kind != CTXKIND_TREE);
    const std::vector<std::byte> whole = WriteIcf(*Model(), spec);
    // A stream cut short must fail at each length, also with no bytes at all.
    for (std::size_t size = 0; size < whole.size(); ++size) {
      EXPECT_THROW(Compile<ICtx>(std::span(whole).first(size), target), Error) << size;
    }
    for (std::size_t at = 0; at != whole.size(); ++at) {
      // Each byte is damaged in three ways: its lowest bit, one higher bit, and all bits at once.
      for (const std::byte flip : {std::byte{0x01}, std::byte{0x20}, std::byte{0xFF}}) {
        std::vector<std::byte> damaged = whole;
        damaged[at] ^= flip;
        Ref<ICtx> ctx;
        try {
          // Only an Error may come out of this. Another exception would leave the loop and fail
          // the test.
          ctx = Compile<ICtx>(damaged, target);
        } catch (const Error&) {
          continue;
        }
        // Some damage leaves a grammar that still compiles, for instance with other numbers in it.
        // What it says isn't checked, only that it can be stored and read back; the kind and the
        // place of the byte are printed if not.
        EXPECT_NO_THROW(SaveAndLoad<ICtx>(dynamic_cast<IArchivable&>(*ctx)))
            << std::hex << target.kind << std::dec << ' ' << at;
      }
    }
  }
}

}  // namespace
}  // namespace tessal
