/*
 * Compares the grammar with a plain model of it: a multiset of phrases in which nothing is shared.
 * Random edits go to both, and after each step the phrases read back from tree and network must
 * equal those of the model. Helpers make words, grammars and stored streams, and walk the network
 * the way a search would. Further tests take hand-made and compiled grammars whose phrases share
 * words, fill the limits, let allocations fail, compare stored bytes and load damaged streams.
 */
#include "tessal/treectx/lextree/lex_tree_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <map>
#include <memory_resource>
#include <new>
#include <numeric>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/icf_writer.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/seed.h"
#include "tessal/treectx/icf/icf_compiler.h"
#include "tessal/treectx/lextree/network_walk.h"

namespace tessal {
namespace {

using namespace authoring;
using namespace testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using NodeId = WordNetwork::NodeId;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// Loaded at the first call and shared from then on, as loading it for each grammar would be
// repeated work. A test that needs more phones loads a model of its own.
Ref<AcMod> Model() {
  static const Ref<AcMod> model = LoadNeighbourModel("abcdef");
  return model;
}

struct Word {
  std::string text;  // "*": none, so that any will do
  std::uint32_t userId;
  std::vector<std::string> pronunciations;
};

// Words that look alike, sound alike, begin alike and are said in two ways.
const std::vector<Word> kWords = {{"a", 1, {"a"}},          {"a", 2, {"a"}},
                                  {"A", 1, {"a"}},          {"a", 1, {"a", "b"}},
                                  {"ab", 3, {"ab", "a b"}}, {"abc", 4, {"abc"}},
                                  {"bc", 5, {"bc", "cb"}},  {"fade", 6, {"fade", "fad"}}};

// What the model gives for each pronunciation alone.
LexTreePhraseWord Expected(const Word& word) {
  // The units are made with any phone on both sides and with the word as start and end at once, so
  // they do not depend on neighbouring words. Being a set, pronunciations that come to the same
  // units count once.
  const PhoneticTree& tree = Model()->BorrowPhoneticTree();
  std::set<std::vector<UnitId>> pronunciations;
  for (const std::string& text : word.pronunciations) {
    for (const auto& phones : Model()->FetchTranscriptionUnits(text)) {
      std::pmr::vector<UnitId> units;
      tree.MapPhonesToUnitsInContext(phones, tree.anyPhone, tree.anyPhone, kStartsWord | kEndsWord,
                                     units, nullptr);
      pronunciations.emplace(units.begin(), units.end());
    }
  }
  return {word.text, word.userId, pronunciations};
}

// Calls `use` with what the editor takes.
template <class Use>
auto WithWords(const std::vector<Word>& words, const Use& use) {
  // The items are complete before the first word refers to them. The words hold views of these
  // items and of the caller's texts, so `use` must not keep them after it returns.
  std::vector<std::vector<TranscriptionItem>> items;
  for (const Word& word : words) {
    std::vector<TranscriptionItem>& ways = items.emplace_back();
    for (const std::string& text : word.pronunciations) {
      ways.push_back({TranscriptionType::Text, text, {}});
    }
  }
  std::vector<LexTreeWord> parts;
  for (std::size_t i = 0; i != words.size(); ++i) {
    // With the zero at the end of the text, which some hosts count, too.
    const std::string_view text(words[i].text.c_str(), words[i].text.size() + 1);
    parts.push_back({text, words[i].userId, items[i]});
    // Replaces the text "*" by none at all; the model's counterpart of this is in Matches.
    if (words[i].text == "*") parts.back().text.reset();
  }
  return use(std::span<const LexTreeWord>(parts));
}

// False means that a word could not be transcribed. Exceptions such as LimitError and StateError
// pass through to the test.
bool Add(LexTreeContext& ctx, const RuleDef& rule, const std::vector<Word>& words) {
  return WithWords(words, [&](auto parts) { return ctx.AddWords(rule, parts).complete; });
}
std::uint64_t Remove(LexTreeContext& ctx, const RuleDef& rule, const std::vector<Word>& words,
                     bool anywhere = false) {
  return WithWords(words, [&](auto parts) { return ctx.RemoveWords(rule, parts, anywhere); });
}

std::vector<std::byte> Save(LexTreeContext& ctx) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  ctx.Archive(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

Ref<LexTreeContext> Load(std::span<const std::byte> stored) {
  CtxFactory factory;
  AddLexTreeContext(factory);
  const BlockStreamReader stream(OpenMemoryReader(stored, kMemory), kMemory);
  // The cast holds because this factory has been told of one kind of context and can create no
  // other.
  return Ref<LexTreeContext>(static_cast<LexTreeContext*>(factory.Create(stream, Model()).get()));
}

WordStrings MakeTexts() {
  WordStrings texts = WordStrings::OwnPool();
  texts.UseKeysAsWords();
  return texts;
}

// START - <start> - rule - "and" - the same rule, which may be followed by itself. The nodes of the
// last place may come first.
LexTreeParts MakeParts(const std::string& grammar, bool isLoop, bool isLastFirst,
                       WordStrings& texts) {
  auto dictionary = std::make_unique<HMMDict>(Model().get());
  const PhoneticTree& phones = Model()->BorrowPhoneticTree();
  LexicalTree tree({0, phones.anyPhone, phones.anyPhone}, phones.pausePhone, *dictionary);
  // The tree was made with the dictionary by reference. Moving the pointer leaves the dictionary
  // itself where it is, so the order of these lines does no harm; the tree must be made first,
  // though, while `dictionary` still points to it.
  LexTreeParts parts{std::move(dictionary), std::move(tree), WordNetwork(true, true), {}};
  WordNetwork& network = parts.network;
  const auto addNode = [&](const std::string& text, int flags = 0) {
    return network.AddNode(texts.Add(text), WordNetwork::kNoId,
                           static_cast<WordNetwork::Flags>(flags | WordNetwork::kActive));
  };
  const auto addPronunciation = [&](NodeId word, PhoneId phone) {
    const std::vector<PhoneId> symbols{phone};
    // A path of a single phone, given as a phone symbol and not as text.
    const auto path =
        parts.tree.MakePath({TranscriptionType::Phones, {}, symbols}, *parts.dictionary);
    parts.AddPronunciations(word, std::span(&path, 1));
  };
  const NodeId start = addNode(".START");
  addPronunciation(start, phones.pausePhone);
  const NodeId startRule = addNode("<start>", WordNetwork::kRule);
  std::vector<RuleNames::Place> places;
  // Runs through {false, true}, or through {true, false} when the last place is to come first. The
  // nodes are numbered in the order of this loop.
  for (const bool isLast : {isLastFirst, !isLastFirst}) {
    const NodeId entry = addNode("<names>", WordNetwork::kRule);
    // Only the last place ends a sentence; from the first one the way goes on to "and".
    const int final = isLast ? int{WordNetwork::kFinal} : 0;
    places.push_back({entry, addNode("<names>", WordNetwork::kRule | final)});
  }
  // Puts the places back in the order in which they are spoken, so that places[0] is the first one
  // whatever the numbers of its nodes.
  if (isLastFirst) std::ranges::reverse(places);
  const NodeId between = addNode("and");
  addPronunciation(between, 1);
  network.SetStartNode(start);
  network.SetStopNode(addNode(".STOP", WordNetwork::kRule));
  network.AddFollower(start, startRule);
  network.AddFollower(startRule, places[0].entry);
  network.AddFollower(places[0].exit, between);
  network.AddFollower(between, places[1].entry);
  // The way back leads from the last exit to the first entry, so the whole sentence with its "and"
  // is repeated, not a single phrase.
  if (isLoop) network.AddFollower(places[1].exit, places[0].entry);
  parts.rules.AddGrammar({grammar, {{"names", places}}, {{"<start>", {startRule}}}});
  return parts;
}

Ref<LexTreeContext> MakeTwoPlaces(const std::string& grammar, bool isLoop,
                                  bool isLastFirst = false) {
  WordStrings texts = MakeTexts();
  LexTreeParts parts = MakeParts(grammar, isLoop, isLastFirst, texts);
  return MakeRef<LexTreeContext>(kMemory, Model(), std::move(texts), std::move(parts));
}

// The judge: phrases without any sharing.
using Phrases = std::multiset<LexTreePhrase>;

bool Matches(const LexTreePhrase& phrase, const std::vector<Word>& words, bool anywhere) {
  // Pronunciations are not compared: phrases that differ in nothing else are removed together. A
  // text of "*" leaves just the user id to decide.
  const auto isEqual = [](const LexTreePhraseWord& a, const Word& b) {
    return (b.text == "*" || a.text == b.text) && a.userId == b.userId;
  };
  if (!anywhere) return std::ranges::equal(phrase, words, isEqual);
  // An empty pattern has to be asked for on its own, since std::ranges::search returns an empty
  // range for it, which is also its answer for "not found".
  return words.empty() || !std::ranges::search(phrase, words, isEqual).empty();
}

// Whether a search that hears these words, one after the other, is led along by tree and network.
bool IsHeard(LexTreeContext& ctx, const LexTreePhrase& phrase) {
  // Keeps the set of nodes at which the search may be after each word. From each of them it tries
  // all word ends of the tree and goes on with followers that have the right text. It does not ask
  // whether the sentence may end there, and a phrase without words is heard at once.
  NetworkWalk walk(ctx.GetNetwork());
  std::vector<NodeId> at{ctx.GetNetwork().GetStartNode()};
  for (const LexTreePhraseWord& word : phrase) {
    std::set<NodeId> next;
    for (LexicalTree::WordEndId end = 0; end != ctx.GetTree().GetWordEndLimit(); ++end) {
      for (const NodeId from : at) {
        std::vector<NodeId> followers;
        walk.FetchFollowers(from, end, followers);
        for (const NodeId node : followers) {
          if (ctx.FetchString(ctx.GetNetwork().GetText(node)) == word.text) next.insert(node);
        }
      }
    }
    // Comes from a set, so a node that is reached in several ways is followed once in the next
    // round.
    at.assign(next.begin(), next.end());
  }
  return !at.empty();
}

class LexTreeLanguageTest : public ::testing::TestWithParam<bool> {};

TEST_P(LexTreeLanguageTest, IsThatOfItsPhrases) {
  // The parameter says whether the sentence may be repeated, and odd and even seeds differ in the
  // order of the nodes. Of a hundred steps about 60 add a phrase, 36 remove, 2 clear the rule, and
  // 2 merge another grammar as long as there is none.
  for (std::uint32_t seed = 0; seed != 60; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    Ref<LexTreeContext> ctx = MakeTwoPlaces("mine", GetParam(), seed % 2 == 0);
    std::map<std::string, Phrases> expected{{"mine", {}}};
    for (int step = 0; step != 150; ++step) {
      const auto before = expected;
      // Taken before a possible reload, which makes a new context with a revision of its own; that
      // is why steps with a reload are not compared below.
      const std::uint64_t revision = ctx->GetRevision();
      const bool isLoaded = random() % 50 == 0;
      if (isLoaded) ctx = Load(Save(*ctx));
      auto rule = expected.begin();
      std::advance(rule, random() % expected.size());
      const RuleDef def{rule->first, "names"};
      Phrases& phrases = rule->second;
      std::vector<Word> words;
      // Seldom none.
      for (std::size_t n = random() % 40 == 0 ? 0 : 1 + random() % 3; n != 0; --n) {
        words.push_back(kWords[random() % kWords.size()]);
      }
      const std::uint32_t what = random() % 100;
      if (what < 60) {
        ASSERT_TRUE(Add(*ctx, def, words));
        LexTreePhrase phrase;
        for (const Word& word : words) phrase.push_back(Expected(word));
        // A rule holds the phrase without words at most once, whereas any other phrase counts as
        // often as it was added.
        if (!phrase.empty() || !phrases.contains(phrase)) phrases.insert(phrase);
      } else if (what < 96) {
        // Without words, a search anywhere would match all phrases, so the empty pattern is used
        // here for the whole phrase only.
        const bool anywhere = random() % 4 == 0 && !words.empty();
        for (Word& word : words) {
          if (random() % 8 == 0) word.text = "*";
        }
        // The model is reduced first, and the number it lost is what the grammar has to report.
        // Phrases count once there, although each stands at two places.
        const std::uint64_t nbrRemoved = std::erase_if(
            phrases, [&](const auto& phrase) { return Matches(phrase, words, anywhere); });
        ASSERT_EQ(Remove(*ctx, def, words, anywhere), nbrRemoved) << step;
      } else if (what < 98) {
        ctx->ClearRule(def);
        // The model is cleared only after the grammar, so an exception from ClearRule would end
        // the test before they part.
        phrases.clear();
      } else if (expected.size() == 1) {
        const Ref<LexTreeContext> other = MakeTwoPlaces("other", true);
        for (const Word& word : kWords) {
          // Eight phrases of two words with the same first word. The key by which the other
          // grammar knows a text need not be the one used here, so the merge has to translate
          // them.
          ASSERT_TRUE(Add(*other, {"other", "names"}, {kWords[0], word}));
          expected["other"].insert({Expected(kWords[0]), Expected(word)});
        }
        const std::vector<std::byte> stored = Save(*other);
        ctx->ApplyUpdate(OpenMemoryReader(stored, kMemory), nullptr);
      }
      if (!isLoaded) {
        // A change of phrases without a new revision would be an error. The reverse is allowed:
        // clearing an empty rule raises the revision, too.
        EXPECT_TRUE(ctx->GetRevision() != revision || expected == before) << what;
      }
      for (const auto& [grammar, all] : expected) {
        for (const std::size_t place : {0, 1}) {
          // A phrase goes to each place of its rule, and an edit that reached only one of them
          // would show here. The other grammar is compared as well, as no edit may spill over.
          ASSERT_EQ(PhrasesOfRule(*ctx, {grammar, "names"}, place), all) << step << ' ' << what;
        }
      }
    }
    // As searches see it, and nothing is left of what was removed.
    for (const auto& [grammar, all] : expected) {
      EXPECT_TRUE(all.empty() || IsHeard(*ctx, *all.begin()));
      ctx->ClearRule({grammar, "names"});
    }
    // A grammar from MakeParts has eight nodes without any phrase: the start, "<start>", two
    // places with entry and exit, "and", and ".STOP".
    EXPECT_EQ(ctx->GetNetwork().GetNbrNodes(), expected.size() * 8);
    // The silence and "and" remain, and with the root they make the three nodes of the tree.
    // Merged grammars share them, so their number does not matter here.
    EXPECT_EQ(ctx->GetTree().GetNbrWordEnds(), 2u);
    EXPECT_EQ(ctx->GetTree().nodes().GetNbrNodes(), 3u);
    const std::vector<std::byte> stored = Save(*ctx);
    const std::string_view text(reinterpret_cast<const char*>(stored.data()), stored.size());
    // Looks through the raw bytes, because a text that no phrase uses would not be noticed by
    // reading phrases back.
    EXPECT_EQ(text.find("fade"), text.npos);
  }
}

INSTANTIATE_TEST_SUITE_P(, LexTreeLanguageTest, ::testing::Bool());

// All sentences that a search can hear, as texts.
std::set<std::string> SentencesOf(LexTreeContext& ctx, std::size_t maxWords) {
  // Goes depth first through all followers. Being a set, it holds a sentence once even if several
  // ways through the network lead to it.
  std::set<std::string> sentences;
  NetworkWalk walk(ctx.GetNetwork());
  const std::function<void(NodeId, const std::string&, std::size_t)> go =
      [&](NodeId from, const std::string& said, std::size_t nbrWords) {
        // Asked before the length is checked, so that a sentence of exactly maxWords words is
        // still taken. The check after it is what ends the walk in a loop.
        if (walk.MayEnd(from)) sentences.insert(said);
        if (nbrWords == maxWords) return;
        std::vector<NodeId> followers;
        walk.FetchAllFollowers(from, followers);
        for (const NodeId word : followers) {
          go(word, said + *ctx.FetchString(ctx.GetNetwork().GetText(word)) + ' ', nbrWords + 1);
        }
      };
  go(ctx.GetNetwork().GetStartNode(), "", 0);
  return sentences;
}

TEST(LexTreeContextTest, HearsPhrasesAtEachPlaceOfTheirRule) {
  const RuleDef def{"g", "names"};
  Ref<LexTreeContext> ctx = MakeTwoPlaces("g", false);
  // Without phrases there is no way from entry to exit, so not even "and" can be said.
  EXPECT_THAT(SentencesOf(*ctx, 9), IsEmpty());
  // Two phrases at two places make 2 * 2 sentences.
  Add(*ctx, def, {kWords[0], kWords[5]});
  Add(*ctx, def, {kWords[6]});
  EXPECT_THAT(SentencesOf(*ctx, 9),
              ElementsAre("a abc and a abc ", "a abc and bc ", "bc and a abc ", "bc and bc "));
  // A phrase without words makes the rule optional, now and after loading.
  Add(*ctx, def, {});
  ctx->Config().SetParam(ZR_CTX_PARAM_BEAM, 1234);
  ctx = Load(Save(*ctx));
  EXPECT_EQ(ctx->Config().GetParam(ZR_CTX_PARAM_BEAM), 1234u);
  // With the empty phrase there are three choices at each place, so 3 * 3 sentences. The one with
  // the empty phrase at both places is "and " alone.
  EXPECT_EQ(SentencesOf(*ctx, 9).size(), 9u);
  EXPECT_EQ(SentencesOf(*ctx, 9).count("and "), 1u);

  // The whole sentence lies behind this start rule, so nothing can be said while it is off.
  ctx->DeactivateRule({"g", "<start>"});
  EXPECT_THAT(SentencesOf(*ctx, 9), IsEmpty());
  // A rule that was switched off is on again in the grammar that is loaded.
  EXPECT_EQ(SentencesOf(*Load(Save(*ctx)), 9).size(), 9u);
  ctx->ActivateAllRules();
  // An empty pattern that is not searched for anywhere matches the phrase without words and leaves
  // the others.
  EXPECT_EQ(Remove(*ctx, def, {}), 1u);
  EXPECT_EQ(Remove(*ctx, def, {kWords[6]}), 1u);
  EXPECT_THAT(SentencesOf(*ctx, 9), ElementsAre("a abc and a abc "));
}

TEST(LexTreeContextTest, RepeatsPhrasesInALoop) {
  for (const bool isLoop : {false, true}) {
    LexTreeSpec spec{.grammar = "g", .rule = "r"};
    spec.isLoop = isLoop;
    const auto ctx = MakeRef<LexTreeContext>(kMemory, Model(), spec);
    // The grammar holds no user ids, so the 1 in kWords[0] is ignored just as kNoId is.
    Add(*ctx, {"g", "r"}, {kWords[0], {"abc", WordNetwork::kNoId, {"abc"}}});
    const std::set<std::string> once{"a abc "};
    const std::set<std::string> often{"a abc ", "a abc a abc "};
    // Four words are room for the phrase twice. More repetitions exist in the loop but are cut off
    // by the limit.
    EXPECT_EQ(SentencesOf(*ctx, 4), isLoop ? often : once);
  }
}

TEST(LexTreeContextTest, SaysHowLargeItsSearchIs) {
  for (const std::uint16_t treeType : {0, 1}) {
    LexTreeSpec spec{.grammar = "g", .rule = "r"};
    spec.treeType = treeType;
    const auto ctx = NewRef<LexTreeContext>(Model(), spec);
    // Type 1 costs half as much again, rounded down: an empty grammar has 137 with type 0 and 137
    // * 3 / 2 = 205 with type 1.
    const auto size = [treeType](std::uint32_t nbrPaths) {
      return treeType == 1 ? (135 + nbrPaths) * 3 / 2 : 135 + nbrPaths;
    };
    // The root and the silence count one each.
    EXPECT_EQ(ctx->GetSearchSizeEstimate(), size(2));
    // So do the first two phones, later ones 0.82 and 0.67.
    Add(*ctx, {"g", "r"}, {{"abcd", 1, {"abcd"}}});
    // The four phones count 1 + 1 + 0.82 + 0.67 = 3.49, of which 3 remain; with root and silence
    // that makes 5, so 140 for type 0 and 210 for type 1.
    EXPECT_EQ(ctx->GetSearchSizeEstimate(), size(2 + 2 + 1));
  }
}

TEST(LexTreeContextTest, RefusedCallsChangeNothing) {
  const RuleDef def{"g", "names"};
  const auto ctx = MakeTwoPlaces("g", true);
  Add(*ctx, def, {kWords[0], kWords[4]});
  // The stored bytes and the revision are the measure for all refused calls that follow. The bytes
  // cover tree, network, rules, texts and parameters at once.
  const std::vector<std::byte> stored = Save(*ctx);
  const std::uint64_t revision = ctx->GetRevision();

  const TranscriptionStatus status =
      WithWords({kWords[4], {"x", 1, {"a", "?"}}, {"y", 1, {"?"}}},
                [&](auto words) { return ctx->AddWords(def, words); });
  // The first word is fine, and the second fails at its second way of being said, so word 1 and
  // pronunciation 1 are reported. The third word would fail as well but comes too late to be
  // named.
  EXPECT_EQ(status, (TranscriptionStatus{false, 1, 1}));
  // Start rules and ordinary rules are looked up apart: a start rule takes no phrases, and an
  // ordinary rule cannot be switched.
  EXPECT_THROW(Add(*ctx, {"g", "<start>"}, {kWords[0]}), ArgError);
  EXPECT_THROW(ctx->ActivateRule(def), ArgError);
  // The text is not in the pool, so this ends before the network is searched.
  EXPECT_EQ(Remove(*ctx, def, {{"never added", 1, {}}}), 0u);
  const auto namesake = MakeTwoPlaces("g", true);
  Add(*namesake, def, {kWords[6], kWords[7]});
  const std::vector<std::byte> refused = Save(*namesake);
  // Both grammars are called "g", and names must stay distinct after a merge. The failure comes
  // while parts and texts are being merged, so it also shows that neither keeps anything.
  EXPECT_THROW(ctx->ApplyUpdate(OpenMemoryReader(refused, kMemory), nullptr), DataError);
  MemoryOutputStream out;
  BlockStreamWriter(out, kMemory, 1, 0x10000).Close();
  UpdateRefusal refusal = UpdateRefusal::None;
  // As a place for the refusal is given, the wrong type is no exception here.
  ctx->ApplyUpdate(OpenMemoryReader(out.bytes(), kMemory), &refusal);
  EXPECT_EQ(refusal, UpdateRefusal::WrongType);
  EXPECT_EQ(Save(*ctx), stored);
  {
    // One reference beside the context's own is enough to lock the grammar. It goes at the end of
    // this block, and the edits further down depend on that.
    const Ref<RefCounted> lease = ctx->LeaseForSearch();
    EXPECT_THROW(Add(*ctx, def, {kWords[0]}), StateError);
    EXPECT_THROW(Remove(*ctx, def, {kWords[0]}), StateError);
    EXPECT_THROW(ctx->ClearRule(def), StateError);
    EXPECT_THROW(ctx->DeactivateAllRules(), StateError);
  }
  // Being loaded is a weaker lock than a lease: storing and merging are refused, but phrases may
  // still change.
  ctx->LoadOnRecognizer();
  EXPECT_THROW(Save(*ctx), StateError);
  const std::vector<std::byte> other = Save(*MakeTwoPlaces("other", true));
  EXPECT_THROW(ctx->ApplyUpdate(OpenMemoryReader(other, kMemory), nullptr), StateError);
  EXPECT_EQ(ctx->GetRevision(), revision);
  // Between two utterances phrases may change. Only the texts of those that go stay.
  const Word passing{kWords[0].text, 7, {"fed"}};
  EXPECT_TRUE(Add(*ctx, def, {passing}));
  EXPECT_EQ(Remove(*ctx, def, {passing}), 1u);
  ctx->UnloadFromRecognizer();
  EXPECT_EQ(Save(*ctx), stored);
}

// The second place of the rule has no room for what the first one took.
TEST(LexTreeContextTest, TakesAPhraseBackThatDoesNotFit) {
  const RuleDef def{"g", "names"};
  const auto ctx = MakeTwoPlaces("g", true);
  // A phrase stands at both places and so puts two words on the word end of "abc". This many
  // phrases bring it to its limit or one short of it.
  for (std::size_t i = 0; i != WordNetwork::kMaxWordsOfWordEnd / 2; ++i) {
    Add(*ctx, def, {kWords[5]});
  }
  const std::vector<std::byte> stored = Save(*ctx);
  // The new phrase fails at its last word, after nodes for "ab" have been made. These have to go
  // again, along with what the first place received.
  EXPECT_THROW(Add(*ctx, def, {kWords[4], kWords[5]}), LimitError);
  EXPECT_EQ(Save(*ctx), stored);
}

// As files may be in which the entries of removed words still stand before those of others.
std::vector<std::byte> WithFullDictionary(std::span<const std::byte> stored) {
  constexpr SectionId kDictionary = 0x15a9a792;
  constexpr SectionId kTree = 0x15a9a85a;
  const BlockStreamReader stream(OpenMemoryReader(stored, kMemory), kMemory);
  // Opens the dictionary on its own, without a model, since only its entries are needed.
  const HMMDict used(stream.OpenSection(kDictionary, 0)->bytes(), nullptr);
  HMMDict all(nullptr);
  // The sixteen low units spell the bits of i, so 5 gives 1, 0, 1, 0 and so on. As no two of these
  // sequences are alike, each adds an entry, and the sum reaches the limit exactly.
  for (UnitId i = 0; all.size() + used.size() != LexicalTree::kMaxEntries; ++i) {
    std::vector<UnitId> units(20);  // longer than those of words
    for (int bit = 0; bit != 16; ++bit) units[bit] = i >> bit & 1;
    all.AddUnitSequence(units);
  }
  // The used entries come behind the filling ones and get new numbers. The tree refers to entries
  // by number, so it has to be written with the same table.
  const std::vector<HMMDict::EntryId> numbers = all.Merge(used);
  ByteWriter entries, tree;
  all.WriteBuffer(entries);
  LexicalTree(stream.OpenSection(kTree, 0)->bytes(), used).WriteBuffer(numbers, tree);
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, stream.Type(), stream.Version());
  // All other sections are copied as they are, in their order and with their versions. They do not
  // have to follow the new numbers of the entries.
  for (std::uint32_t i = 0; i != stream.NbrSections(); ++i) {
    const SectionId id = stream.GetSectionId(i);
    const Section section = stream.OpenSectionAt(i);
    writer.WriteSection(id, section.version(),
                        id == kDictionary ? entries.bytes()
                        : id == kTree     ? tree.bytes()
                                          : section.bytes());
  }
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

// A host learns words as somebody says them, and drops the oldest. They have little in common.
TEST(LexTreeContextTest, HasRoomForNewWordsWhenOldOnesGo) {
  const Ref<AcMod> model = LoadNeighbourModel("abcdefghijklmnopqrstuvwxyz");
  const RuleDef def{"g", "r"};
  std::mt19937 random(testing::Seed(1));
  using Words = std::vector<LexTreePhrase>;
  const auto learn = [&](LexTreeContext& ctx, const RuleDef& rule, Words& words) {
    // Random sequences of this length hardly share a beginning, so each word needs many entries of
    // its own and the dictionary fills after a few.
    std::vector<std::uint16_t> units(4000);
    for (auto& unit : units) unit = static_cast<UnitId>(random() % model->GetHeader().NbrStates());
    const TranscriptionItem item{TranscriptionType::Units, {}, units};
    const std::string text = std::to_string(random());
    const LexTreeWord word{text, WordNetwork::kNoId, {&item, 1}};
    // The word is noted only after this call has returned. When it throws LimitError, `words`
    // still describes what the grammar holds, which the comparison after the full dictionary
    // relies on.
    ctx.AddWords(rule, {&word, 1});
    words.push_back({{text, WordNetwork::kNoId, {units}}});
  };
  const auto forgetOldest = [&](LexTreeContext& ctx, Words& words) {
    // Refers to the string within `words`, so that phrase may be erased only after the removal.
    const LexTreeWord oldest{*words.front()[0].text, WordNetwork::kNoId, {}};
    EXPECT_EQ(ctx.RemoveWords(def, {&oldest, 1}, false), 1u);
    words.erase(words.begin());
  };
  const auto all = [](const Words& words) { return std::multiset(words.begin(), words.end()); };

  const auto ctx = NewRef<LexTreeContext>(model, LexTreeSpec{"g", "r"});
  Words expected;
  for (int i = 0; i != 50; ++i) {
    learn(*ctx, def, expected);
    // The sixth word makes the first one go, so five stay. The entries of forgotten words have to
    // make room for the later ones.
    if (expected.size() > 5) forgetOldest(*ctx, expected);
    ASSERT_EQ(PhrasesOfRule(*ctx, def), all(expected)) << i;
  }
  // Without removing any, it is full one day.
  EXPECT_THROW(while (true) learn(*ctx, def, expected), LimitError);
  // The limit must not be met so early that the steps before, with at most six words at a time,
  // already came near it.
  EXPECT_GT(expected.size(), 10u);
  EXPECT_EQ(PhrasesOfRule(*ctx, def), all(expected));

  // Other grammars need room, too.
  while (expected.size() > 5) forgetOldest(*ctx, expected);
  const auto other = NewRef<LexTreeContext>(model, LexTreeSpec{"other", "r"});
  Words others;
  while (others.size() < 8) learn(*other, {"other", "r"}, others);
  // The stored grammar has as many entries as a dictionary can hold, nearly all of them unused.
  // The merge can succeed only if these are dropped before the two are put together.
  const std::vector<std::byte> stored = WithFullDictionary(Save(*other));
  ctx->ApplyUpdate(OpenMemoryReader(stored, kMemory), nullptr);
  EXPECT_EQ(PhrasesOfRule(*ctx, def), all(expected));
  EXPECT_EQ(PhrasesOfRule(*ctx, {"other", "r"}), all(others));
}

// Compiled grammars share the ends of phrases, and have rules in rules.
TEST(LexTreeContextTest, RemovesPhrasesAndLeavesTheirWordsToOthers) {
  const RuleDef def{"g", "names"};
  WordStrings texts = MakeTexts();
  LexTreeParts parts = MakeParts("g", false, false, texts);
  WordNetwork& network = parts.network;
  // The phrases are linked at the first place only, by hand, since AddWords would not make them
  // share their ends.
  const RuleNames::Place place = parts.rules.FindRule(def)->places.front();
  // Each node gets a character, so that a way through the network can be written as a string, with
  // "<" and ">" for entry and exit.
  std::map<char, NodeId> nodes{{'<', place.entry}, {'>', place.exit}};
  for (const char c : std::string("abcdemnqxyz123")) {
    // The digits stand for different nodes of one word.
    const char text = c < 'a' ? 'p' : c;
    nodes[c] = network.AddNode(texts.Add({text}), WordNetwork::kNoId);
  }
  // A rule without a text in the middle of a phrase. The phrase is read as "nz", but its two words
  // are not direct neighbours.
  nodes['#'] = network.AddNode(WordNetwork::kNoId, WordNetwork::kNoId,
                               WordNetwork::kRule | WordNetwork::kActive | WordNetwork::kBoundary);
  const auto link = [&](const std::string& way) {
    // Links neighbours only: "<bc" adds the ways to b and from b to c, and goes on from c by the
    // link that "<ac>" made.
    for (std::size_t i = 1; i != way.size(); ++i) {
      network.AddFollower(nodes[way[i - 1]], nodes[way[i]]);
    }
  };
  // (a|b) c, a, (d|e) m (x|y), n with another rule behind it, [p] p [p] q
  for (const char* const way :
       {"<ac>", "<bc", "a>", "<dmx>", "<em", "my>", "<n#z>", "<123q>", "<2q"}) {
    link(way);
  }
  // The parts move into the context here. `network` and `link` refer to what was moved from and
  // must not be used any more.
  const auto ctx = MakeRef<LexTreeContext>(kMemory, Model(), std::move(texts), std::move(parts));
  const auto phrases = [&] {
    std::set<std::string> all;
    for (const LexTreePhrase& phrase : PhrasesOfRule(*ctx, def)) {
      std::string text;
      for (const LexTreePhraseWord& word : phrase) text += *word.text;
      all.insert(text);
    }
    return all;
  };
  const auto remove = [&](const std::string& phrase, bool anywhere = false) {
    std::vector<Word> words;
    for (const char c : phrase) words.push_back({{c}, WordNetwork::kNoId, {}});
    return Remove(*ctx, def, words, anywhere);
  };
  // "ppq" can be said as 1-2-q and as 2-3-q, "pppq" as 1-2-3-q and "pq" as 2-q. The texts are
  // collected in a set, so "ppq" stands here once.
  std::set<std::string> expected{"a",   "ac", "bc", "dmx", "dmy", "emx",
                                 "emy", "nz", "pq", "ppq", "pppq"};
  ASSERT_EQ(phrases(), expected);
  // The rule between n and z is part of a phrase, so the rule cannot be cleared as a whole.
  EXPECT_THROW(ctx->ClearRule(def), ArgError);
  for (const char* const phrase : {"ac", "a", "bc", "dmx", "emy"}) {
    // Each of these phrases shares words with one that stays. After "ac" is gone, a must still
    // lead to the exit and b to c, so neither a nor c can simply be deleted.
    EXPECT_EQ(remove(phrase), 1u);
    expected.erase(phrase);
    EXPECT_EQ(phrases(), expected) << phrase;
  }
  EXPECT_EQ(remove("nz"), 0u) << "There is a rule between the words";
  // Of the four phrases through m, "dmx" and "emy" went before; "dmy" and "emx" are left.
  EXPECT_EQ(remove("m", true), 2u);
  EXPECT_EQ(remove("ppq"), 2u) << "There are two ways to say it";
  EXPECT_EQ(phrases(), (std::set<std::string>{"nz", "pppq", "pq"}));
  // No word stays for nothing.
  const WordNetwork& left = ctx->GetNetwork();
  // A word that nothing leads to can no longer be said, so it should have been removed with its
  // last phrase. Rules and the start node are excepted.
  for (NodeId node = 0; node != left.GetNodeLimit(); ++node) {
    if (!left.Exists(node) || left.IsRule(node) || node == left.GetStartNode()) continue;
    EXPECT_NE(left.GetNbrPredecessors(node), 0u) << *ctx->FetchString(left.GetText(node));
  }
}

// A grammar as a compiler may leave it: its phrases share any of their words, there are rules
// without a name between these, and "x" and "y" are said in rules of their own.
Ref<LexTreeContext> CompileShared(std::mt19937& random, bool hasCircles) {
  // Starts from a small ready-made grammar whose rule has its entry at node 2 and its exit at node
  // 3. Words are put between the two in four layers of one to three parts, and ways are drawn from
  // layer to layer at random.
  IcfSpec spec = MakeIcf(*Model(), {}, true);
  constexpr std::uint32_t kEntry = 2, kExit = 3;
  // The last node makes way for those that are added now; ".STOP" is appended after them at the
  // end.
  spec.nodes.pop_back();
  spec.nodes[kExit].followers.clear();
  const auto add = [&](const std::string& text) {
    IcfNode& node = spec.nodes.emplace_back(IcfNode{text});
    node.isRule = text[0] == '<';
    if (!node.isRule) {
      // The letters up to "c" are said as they are written. Texts beyond that, which are "x" and
      // "y", are all said as "f".
      const auto phones = Model()->FetchTranscriptionUnits(text[0] > 'c' ? "f" : text)[0];
      node.pronunciations = {{phones.begin(), phones.end()}};
    }
    return static_cast<std::uint32_t>(spec.nodes.size() - 1);
  };
  std::vector<RuleNames::Rule> rules{{"<phrases>", {{kEntry, kExit}}}};
  // Ways lead through some of the layers. Of each part: where it is entered and left.
  std::vector<std::vector<RuleNames::Place>> layers{{{kEntry, kEntry}}};
  for (int i = 0; i != 4; ++i) {
    layers.emplace_back();
    for (std::size_t n = 1 + random() % 3; n != 0; --n) {
      const std::uint32_t kind = random() % 16;
      // At most two rules of their own are made, "<x>" and then "<y>"; after that this kind
      // becomes an ordinary letter. Such a part is entered at one node and left at another, with
      // its word in between.
      if (kind == 0 && rules.size() != 3) {
        const std::string name = rules.size() == 1 ? "<x>" : "<y>";
        // The elements in braces are evaluated from left to right, so the entry gets the lower
        // number.
        const RuleNames::Place place{add(name), add(name)};
        const std::uint32_t word = add(name.substr(1, 1));
        spec.nodes[place.entry].followers = {word};
        spec.nodes[word].followers = {place.exit};
        rules.push_back({name, {place}});
        layers.back().push_back(place);
      } else {
        // One kind is a rule without a name that stands alone, so that words may have a rule
        // between them. The others are a letter from a to c, and the same letter may come again in
        // any layer.
        const std::uint32_t node = add(kind == 1 ? "<>" : std::string(1, "abc"[random() % 3]));
        layers.back().push_back({node, node});
      }
    }
  }
  layers.push_back({{kExit, kExit}});
  for (std::size_t to = 1; to != layers.size(); ++to) {
    for (const RuleNames::Place& part : layers[to]) {
      // From the layer before, and perhaps from others.
      for (std::size_t from = 0; from != to; ++from) {
        const bool isNext = from + 1 == to;
        // From the layer just before, one part is chosen that is linked in any case, so each part
        // can be reached from the entry. For earlier layers the value lies past the end and forces
        // nothing.
        const std::size_t least = isNext ? random() % layers[from].size() : layers[from].size();
        for (std::size_t k = 0; k != layers[from].size(); ++k) {
          // The remaining parts of the layer before are linked with a chance of one in two, those
          // of earlier layers with one in eight.
          if (k != least && random() % (isNext ? 2 : 8) != 0) continue;
          spec.nodes[layers[from][k].exit].followers.push_back(part.entry);
        }
      }
    }
  }
  // No way ends before the exit.
  const auto end = static_cast<std::uint32_t>(spec.nodes.size());
  // Starts behind the exit, so the nodes of the small grammar keep their followers. Together with
  // the forced links this puts each word on a way from entry to exit.
  for (IcfNode& node : std::span(spec.nodes).subspan(kExit + 1)) {
    if (node.followers.empty()) node.followers = {kExit};
  }
  for (int i = 0; hasCircles && i != 2; ++i) {
    // Picks from the four middle layers, so the entry and the exit of the phrases take no part in
    // circles.
    const auto anyPart = [&] {
      const std::vector<RuleNames::Place>& parts = layers[1 + random() % 4];
      return parts[random() % parts.size()];
    };
    std::vector<std::uint32_t>& followers = spec.nodes[anyPart().exit].followers;
    // The part may lie before, behind or be the same one, so a link drawn here need not close a
    // circle. One that exists already is not added twice.
    const std::uint32_t back = anyPart().entry;
    if (std::ranges::count(followers, back) == 0) followers.push_back(back);
  }
  spec.nodes.push_back({".STOP"});
  spec.nodes[kExit].followers = {end};
  RuleNames names;
  names.AddGrammar({"g", rules, {{"<start>", {1}}}});
  // The nodes are stored in the order in which they were made, so each keeps its number and the
  // table maps it to itself.
  std::vector<std::uint32_t> numbers(spec.nodes.size());
  std::iota(numbers.begin(), numbers.end(), 0u);
  ByteWriter out;
  names.WriteBuffer(numbers, out);
  spec.rules.assign(out.bytes().begin(), out.bytes().end());
  const std::vector<std::byte> stream = WriteIcf(*Model(), spec);
  const BlockStreamReader reader(OpenMemoryReader(stream, kMemory), kMemory);
  return CompileIcfToLexTree(IcfGrammar::Read(reader, *Model()), Model());
}

using Texts = std::multiset<std::string>;

// A multiset, so that a text counts as often as there are ways to say it.
Texts TextsOf(LexTreeContext& ctx, const std::string& rule) {
  Texts texts;
  for (const LexTreePhrase& phrase : PhrasesOfRule(ctx, {"g", rule})) {
    std::string text;
    for (const LexTreePhraseWord& word : phrase) text += *word.text;
    texts.insert(text);
  }
  return texts;
}

// Makes a word of each letter, with the letter as text and as pronunciation. Without user ids
// these patterns match the words of a compiled grammar by text alone.
std::vector<Word> Letters(const std::string& phrase) {
  std::vector<Word> words;
  for (const char c : phrase) words.push_back({{c}, WordNetwork::kNoId, {{c}}});
  return words;
}

// Against plain phrases. Of those that go round in circles, the short ones are compared.
TEST(LexTreeContextTest, EditsPhrasesThatShareTheirWords) {
  const RuleDef def{"g", "<phrases>"};
  constexpr std::size_t kMaxWords = 6;
  // The letters x and y occur only inside "<x>" and "<y>", so a text that has one of them leads
  // through such a rule.
  const auto isOfOtherRule = [](const std::string& text) {
    return text.find_first_of("xy") != std::string::npos;
  };
  int nbrWithRests = 0;
  for (std::uint32_t seed = 0; seed != 1000; ++seed) {
    std::mt19937 random(testing::Seed(seed));
    const bool hasCircles = seed % 2 != 0;
    Ref<LexTreeContext> ctx = CompileShared(random, hasCircles);
    const bool hasOtherRules = ctx->FetchRuleDefs(RULEDEF_SELECT_RULES).size() != 1;
    // As a search hears them, and how often each can be said.
    const auto hear = [&] {
      Texts heard;
      for (std::string sentence : SentencesOf(*ctx, kMaxWords)) {
        std::erase(sentence, ' ');
        heard.insert(sentence);
      }
      // With circles there is no end to the phrases, so only the sentences up to the limit can be
      // compared, each once. Without them all phrases are listed with their number, and both views
      // have to agree on the texts.
      if (hasCircles) return heard;
      Texts all = TextsOf(*ctx, "<phrases>");
      EXPECT_EQ(std::set(all.begin(), all.end()), std::set(heard.begin(), heard.end()));
      return all;
    };
    Texts expected = hear();
    for (int step = 0; step != 12; ++step) {
      // Some words of a phrase that there is, or of none.
      std::string phrase = "abcacb";
      if (!expected.empty() && random() % 8 != 0) {
        auto one = expected.begin();
        std::advance(one, random() % expected.size());
        phrase = *one;
      }
      const bool anywhere = random() % 2 == 0;
      // Takes one to four letters from a random position. The position may be the end of the
      // phrase, so the pattern may also be empty.
      if (anywhere) phrase = phrase.substr(random() % (phrase.size() + 1), 1 + random() % 4);
      const std::uint32_t what = random() % 10;
      SCOPED_TRACE(std::to_string(seed) + ' ' + std::to_string(step) + ' ' + phrase);
      if (what == 0) {
        ctx = Load(Save(*ctx));
      } else if (isOfOtherRule(phrase)) {
        // The x or y belongs to another rule, so the pattern does not match the words of this one
        // and nothing may go.
        EXPECT_EQ(Remove(*ctx, def, Letters(phrase), anywhere), 0u);
      } else if (what < 4 && !phrase.empty()) {
        ASSERT_TRUE(Add(*ctx, def, Letters(phrase)));
        // With circles `hear` returns each text once, so the model must not count a second one.
        // Without them a phrase that is added again is a further way to say it.
        if (!hasCircles || !expected.contains(phrase)) expected.insert(phrase);
      } else {
        const std::uint64_t nbrRemoved = std::erase_if(expected, [&](const std::string& text) {
          return anywhere ? text.find(phrase) != std::string::npos : text == phrase;
        });
        const std::uint64_t count = Remove(*ctx, def, Letters(phrase), anywhere);
        // The number is exact for plain phrases only. Ways through other rules and circles make it
        // differ from the number of texts, but it must not be 0 when a text is gone.
        EXPECT_TRUE(count == nbrRemoved || hasOtherRules || hasCircles);
        EXPECT_TRUE(count != 0 || nbrRemoved == 0);
      }
      ASSERT_EQ(hear(), expected);
    }
    // Where words go round in circles, another rule may be left only in longer sentences.
    if (std::ranges::any_of(SentencesOf(*ctx, kMaxWords + 2), isOfOtherRule)) {
      EXPECT_THROW(ctx->ClearRule(def), ArgError);
      EXPECT_EQ(hear(), expected);
    } else {
      ctx->ClearRule(def);
      EXPECT_EQ(hear(), Texts());
    }
    if (hasOtherRules) {
      // "<x>" has to keep its word, whether the rule around it was cleared or refused.
      EXPECT_EQ(TextsOf(*ctx, "<x>"), Texts{"x"});
    } else if (hasCircles && ctx->GetNetwork().GetNbrNodes() != 5) {
      ++nbrWithRests;
    } else {
      // Nothing is left of what was removed.
      EXPECT_EQ(ctx->GetNetwork().GetNbrNodes(), 5u);
      EXPECT_EQ(ctx->GetTree().GetNbrWordEnds(), 1u);
    }
  }
  // Words that lead only to each other may stay: in one grammar of 50,000.
  EXPECT_LE(nbrWithRests, 1);
}

TEST(LexTreeContextTest, AnEditThatFailsChangesNothing) {
  const RuleDef def{"g", "<phrases>"};
  for (std::uint32_t seed = 0; seed != 50; ++seed) {
    std::mt19937 random(testing::Seed(seed));
    const Ref<LexTreeContext> ctx = CompileShared(random, false);
    // Takes the last phrase in alphabetical order, so that there is something to remove in each
    // grammar. Circles are left out, as the list of phrases must have an end.
    const std::vector<Word> phrase = Letters(*TextsOf(*ctx, "<phrases>").rbegin());
    const auto add = [&] { Add(*ctx, def, {kWords[6], kWords[7]}); };
    const auto remove = [&] { Remove(*ctx, def, phrase); };
    for (const std::function<void()>& edit : {std::function<void()>(add), {remove}}) {
      // Taken anew for each edit, so the removal is measured against the grammar to which the
      // phrase was added before.
      const std::vector<std::byte> stored = Save(*ctx);
      bool hasFailed = true;
      // Lets the edit fail at its first allocation, then at a later one each time, until it gets
      // through. Thus each allocation within the edit fails once, and the stored bytes must be the
      // same before the next attempt.
      for (std::size_t nbrBlocks = 0; hasFailed; ++nbrBlocks) {
        ASSERT_EQ(Save(*ctx), stored) << seed << ' ' << nbrBlocks;
        FailGlobalAfter(nbrBlocks);
        try {
          edit();
          hasFailed = false;
        } catch (const std::bad_alloc&) {
        }
        // Allocations must work again before Save needs them, whether the edit went through or
        // not.
        FailGlobalAfter(SIZE_MAX);
      }
    }
  }
}

TEST(LexTreeContextTest, ReadsAndWritesTheStatedBytes) {
  // The silence and a word of three units, which is the only phrase of the rule "r".
  const std::pair<SectionId, const char*> sections[] = {
      {0x15a9a792, "00 00 00 00 03 00  01 07 01 00  02 ff 03 00 04 00  01 ff 05 00"},
      {0x15a9a85a,
       "00 00 09 00 09 00 ff ff  02 00 00 00  00 00 02 00  00 00 00 c0  01 80 02 00 00 40"},
      {0x15c17903, "01 00 00 01 00 00 00 00  01 00 01 02 03 00 00 00"},
      {0x15a9a891,
       "00 00 05 ff 06 00 00 00 00 00 00 00 05 00 00 00 24 00 00 00 3c 00 00 00 01 00 00 00"
       "04 84 84 21 a5 85 aa aa"
       "01 00 00 08 01 00 00 00  01 00 00 08 02 00 00 00  01 00 00 00 03 00 00 00  07 00 00 00"},
      {0x15c18a9a, "01 00 00 00 00 00 00 00  01 01 00 00 01 00 00 00"},
      {0x17331780,
       "00 00 02 00 01 00 00 00 67 00 aa aa"
       "01 00 00 00 72 00 aa aa 01 00 00 00 02 00 00 00 04 00 00 00"
       "01 00 00 00 73 00 aa aa 01 00 00 00 01 00 00 00"}};
  const auto bytesOf = [](const std::string& hex) {
    std::string digits = hex;
    std::erase(digits, ' ');
    // Two digits make a byte, so "ff" becomes 255. The spaces in the tables are for the reader and
    // are gone by now.
    std::vector<std::byte> bytes;
    for (std::size_t i = 0; i != digits.size(); i += 2) {
      bytes.push_back(static_cast<std::byte>(std::stoi(digits.substr(i, 2), nullptr, 16)));
    }
    return bytes;
  };
  const auto write = [&](const std::map<SectionId, const char*>& others) {
    MemoryOutputStream out;
    BlockStreamWriter writer(out, kMemory, 0x15a9a6ef, 0x20000);
    for (const auto& [id, hex] : sections) {
      // Sections named in `others` replace those of the table; an empty map writes the table as it
      // stands.
      const auto other = others.find(id);
      writer.WriteSection(id, 0x10000, bytesOf(other != others.end() ? other->second : hex));
    }
    writer.WriteDependencies(std::vector{Model()->GetDependencyInfo()});
    writer.Close();
    return std::vector<std::byte>(out.bytes().begin(), out.bytes().end());
  };

  const Ref<LexTreeContext> ctx = Load(write({}));
  // The word has no text, the user id 7 and one pronunciation of the units 3, 4 and 5.
  EXPECT_EQ(PhrasesOfRule(*ctx, {"g", "r"}), (Phrases{{{std::nullopt, 7, {{3, 4, 5}}}}}));
  // The silence and the word have changed places. Without the word, no sentence could begin.
  EXPECT_THROW(Load(write({{0x15c17903, "01 00 00 01 03 00 00 00  01 00 01 02 00 00 00 00"},
                           {0x15c18a9a, "01 01 00 00 01 00 00 00  01 00 00 00 00 00 00 00"}})),
               DataError);
  const std::vector<std::byte> stored = Save(*ctx);
  const BlockStreamReader stream(OpenMemoryReader(stored, kMemory), kMemory);
  for (const auto& [id, hex] : sections) {
    // What was read must be written again byte for byte, so the format is pinned down in both
    // directions.
    const Buffer section = *stream.FetchSection(id, 0, 0x10000);
    EXPECT_TRUE(std::ranges::equal(section.bytes(), bytesOf(hex))) << std::hex << id;
  }
}

// What is accepted can be edited and stored again.
TEST(LexTreeContextTest, SurvivesDamagedStreams) {
  const auto made = MakeTwoPlaces("g", true);
  // Eight by eight words make 64 phrases that share sounds and texts, so that damage has much to
  // hit.
  for (const Word& first : kWords) {
    for (const Word& last : kWords) Add(*made, {"g", "names"}, {first, last});
  }
  const std::vector<std::byte> stored = Save(*made);
  fst::TestRandom random(5);
  int nbrLoaded = 0;
  for (int i = 0; i != 5000; ++i) {
    std::vector<std::byte> damaged = stored;
    fst::Damage(damaged, random);
    Ref<LexTreeContext> ctx;
    try {
      ctx = Load(damaged);
    } catch (const Error&) {
      continue;
    }
    ++nbrLoaded;
    // The results of this call and of the walk are not looked at. They have to come to an end and
    // stay within bounds on whatever was accepted.
    ctx->GetSearchSizeEstimate();
    NetworkWalk walk(ctx->GetNetwork());
    for (LexicalTree::WordEndId end = 0; end != ctx->GetTree().GetWordEndLimit(); ++end) {
      std::vector<NodeId> words;
      walk.FetchFollowers(ctx->GetNetwork().GetStartNode(), end, words);
    }
    for (const RuleDef& def : ctx->FetchRuleDefs(RULEDEF_SELECT_RULES)) {
      // How many phrases go cannot be known, as damage may have changed texts or links. The edits
      // just have to work.
      Remove(*ctx, def, {kWords[0]}, true);
      Add(*ctx, def, {kWords[0], kWords[1]});
      try {
        ctx->ClearRule(def);
      } catch (const ArgError&) {  // there are other rules among the words
      }
    }
    // A grammar that was accepted and edited must be stored in a form that the reader accepts in
    // turn.
    EXPECT_NO_THROW(Load(Save(*ctx))) << i;
  }
  // If nearly all damaged streams were refused, the edits above would hardly be tried, and the
  // test would pass without saying much.
  EXPECT_GT(nbrLoaded, 100);
}

}  // namespace
}  // namespace tessal
