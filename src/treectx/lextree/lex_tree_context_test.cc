/*
 * Makes random edits to a lexical-tree grammar and holds it against a plain multiset of phrases,
 * in which nothing is shared. A step may add, remove or clear phrases, store and reload the
 * context, or merge in a second grammar; the multiset gets the same change, and the phrases read
 * back from both places of the rule must then equal it. Grammars are built node by node over one
 * model, which also gives the expected units without going through the tree. At the end the rules
 * are cleared, and the counts of nodes and word ends must be those of grammars without phrases.
 */
#include "treectx/lextree/lex_tree_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory_resource>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "testing/fst_probes.h"
#include "testing/lex_tree_builder.h"
#include "testing/neighbour_model.h"
#include "treectx/lextree/network_walk.h"

namespace tessal {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using NodeId = WordNetwork::NodeId;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

// One model serves all contexts, so units from Expected can be compared with those read back from
// any of them.
Ref<AcMod> Model() {
  static const Ref<AcMod> model = LoadNeighbourModel("abcdef");
  return model;
}

struct Word {
  std::string text;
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
  const PhoneticTree& tree = Model()->BorrowPhoneticTree();
  // A set, so that neither the order of the ways nor two ways with equal units make a difference.
  std::set<std::vector<UnitId>> pronunciations;
  for (const std::string& text : word.pronunciations) {
    for (const auto& phones : Model()->FetchTranscriptionUnits(text)) {
      std::pmr::vector<UnitId> units;
      tree.MapPhonesToUnitsInContext(phones, tree.AnyPhone(), tree.AnyPhone(),
                                     kStartsWord | kEndsWord, units, nullptr);
      pronunciations.emplace(units.begin(), units.end());
    }
  }
  return {word.text, word.userId, pronunciations};
}

// Calls `use` with what the editor takes.
template <class Use>
auto WithWords(const std::vector<Word>& words, const Use& use) {
  std::vector<std::vector<TranscriptionItem>> items;
  for (const Word& word : words) {
    std::vector<TranscriptionItem>& ways = items.emplace_back();
    for (const std::string& text : word.pronunciations) {
      ways.push_back({TranscriptionType::Text, text, {}});
    }
  }
  std::vector<LexTreeWord> parts;
  for (std::size_t i = 0; i != words.size(); ++i) {
    parts.push_back({words[i].text, words[i].userId, items[i]});
  }
  // The span points into `parts`, which ends with this call. What `use` returns must not refer to
  // it.
  return use(std::span<const LexTreeWord>(parts));
}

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
  // The writer is closed before the bytes are read, and they are copied because `out` ends here.
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

Ref<LexTreeContext> Load(std::span<const std::byte> stored) {
  CtxFactory factory;
  AddLexTreeContext(factory);
  const BlockStreamReader stream(OpenMemoryReader(stored, kMemory), kMemory);
  // The cast is unchecked: `stored` must hold a lexical-tree context, as Save writes it.
  return Ref<LexTreeContext>(static_cast<LexTreeContext*>(factory.Create(stream, Model()).get()));
}

// START - <start> - rule - "and" - the same rule, which may be followed by itself
Ref<LexTreeContext> MakeTwoPlaces(const std::string& grammar, bool isLoop) {
  WordStrings texts = WordStrings::OwnPool();
  texts.UseKeysAsWords();
  auto dictionary = std::make_unique<HMMDict>(Model().get());
  const PhoneticTree& phones = Model()->BorrowPhoneticTree();
  // The tree is given the dictionary before its owner moves into `parts`. Moving a unique_ptr
  // leaves the dictionary at its address.
  LexicalTree tree({0, phones.AnyPhone(), phones.AnyPhone()}, phones.WordBoundaryPhone(),
                   *dictionary);
  LexTreeParts parts{std::move(dictionary), std::move(tree), WordNetwork(true, true), {}};
  // This refers into `parts`, as the lambdas below do, so the network must be complete before
  // `parts` is moved into the context.
  WordNetwork& network = parts.network;
  const auto addNode = [&](const std::string& text, int flags = 0) {
    return network.AddNode(texts.Add(text), WordNetwork::kNoId,
                           static_cast<WordNetwork::Flags>(flags | WordNetwork::kActive));
  };
  const auto addPronunciation = [&](NodeId word, PhoneId phone) {
    const std::vector<PhoneId> symbols{phone};
    const auto path =
        parts.tree.MakePath({TranscriptionType::Phones, {}, symbols}, *parts.dictionary);
    parts.AddPronunciations(word, std::span(&path, 1));
  };
  const NodeId start = addNode(".START");
  addPronunciation(start, phones.WordBoundaryPhone());
  const NodeId startRule = addNode("<start>", WordNetwork::kRule);
  std::vector<RuleNames::Place> places;
  // The first exit is not final, since "and" has to follow it; the second one is. Entries and
  // exits have the same text, so only their node ids tell them apart.
  for (const int final : {0, int{WordNetwork::kFinal}}) {
    const NodeId entry = addNode("<names>", WordNetwork::kRule);
    places.push_back({entry, addNode("<names>", WordNetwork::kRule | final)});
  }
  const NodeId between = addNode("and");
  addPronunciation(between, 1);
  network.SetStartNode(start);
  network.SetStopNode(addNode(".STOP", WordNetwork::kRule));
  network.AddFollower(start, startRule);
  network.AddFollower(startRule, places[0].entry);
  network.AddFollower(places[0].exit, between);
  network.AddFollower(between, places[1].entry);
  // This decides how last words are tied to the second exit. With the loop that exit has a
  // follower, so they get a step to it as well as the final flag; without it they get the flag
  // alone.
  if (isLoop) network.AddFollower(places[1].exit, places[0].entry);
  parts.rules.AddGrammar({grammar, {{"names", places}}, {{"<start>", {startRule}}}});
  return MakeRef<LexTreeContext>(kMemory, Model(), std::move(texts), std::move(parts));
}

// The judge: phrases without any sharing.
using Phrases = std::multiset<LexTreePhrase>;

// Pronunciations do not count. Removing "a" with user id 1 takes the entry said {"a"} and the one
// said {"a", "b"}, but neither "A" with id 1 nor "a" with id 2.
bool Matches(const LexTreePhrase& phrase, const std::vector<Word>& words, bool anywhere) {
  const auto isEqual = [](const LexTreePhraseWord& a, const Word& b) {
    return a.text == b.text && a.userId == b.userId;
  };
  if (!anywhere) return std::ranges::equal(phrase, words, isEqual);
  // For an empty pattern search returns an empty range, just as for no match, so that case is
  // asked first.
  return words.empty() || !std::ranges::search(phrase, words, isEqual).empty();
}

// Whether a search that hears these words, one after the other, is led along by tree and network.
bool IsHeard(LexTreeContext& ctx, const LexTreePhrase& phrase) {
  // `at` holds the nodes where the search can be. For each word, all word ends are tried from all
  // of them, and the followers with that text are the next ones, each kept once however many word
  // ends lead there. User ids are not compared. Once `at` is empty, it stays empty.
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
    at.assign(next.begin(), next.end());
  }
  return !at.empty();
}

// The parameter is `isLoop` of the grammar "mine".
class LexTreeLanguageTest : public ::testing::TestWithParam<bool> {};

TEST_P(LexTreeLanguageTest, IsThatOfItsPhrases) {
  for (std::uint32_t seed = 0; seed != 60; ++seed) {
    SCOPED_TRACE(seed);
    // The standard fixes what mt19937 yields for a seed, and plain remainders are taken of it, so
    // a traced seed repeats the same edits.
    std::mt19937 random(seed);
    Ref<LexTreeContext> ctx = MakeTwoPlaces("mine", GetParam());
    std::map<std::string, Phrases> expected{{"mine", {}}};
    for (int step = 0; step != 150; ++step) {
      auto rule = expected.begin();
      std::advance(rule, random() % expected.size());
      const RuleDef def{rule->first, "names"};
      Phrases& phrases = rule->second;
      std::vector<Word> words;
      // Seldom none.
      for (std::size_t n = random() % 40 == 0 ? 0 : 1 + random() % 3; n != 0; --n) {
        words.push_back(kWords[random() % kWords.size()]);
      }
      // 0 to 59 adds, 60 to 95 removes, 96 clears, 97 and 98 reload, and 99 merges, which does
      // nothing once there are two grammars.
      const std::uint32_t what = random() % 100;
      if (what < 60) {
        ASSERT_TRUE(Add(*ctx, def, words));
        LexTreePhrase phrase;
        for (const Word& word : words) phrase.push_back(Expected(word));
        // Equal phrases add up, but the empty one is there at most once: adding it again finds the
        // exit already behind the entry.
        if (!phrase.empty() || !phrases.contains(phrase)) phrases.insert(phrase);
      } else if (what < 96) {
        // An empty pattern found anywhere would match all phrases. Without `anywhere` it takes the
        // empty phrase alone.
        const bool anywhere = random() % 4 == 0 && !words.empty();
        const std::uint64_t nbrRemoved = std::erase_if(
            phrases, [&](const auto& phrase) { return Matches(phrase, words, anywhere); });
        // A phrase that goes from both places counts once.
        ASSERT_EQ(Remove(*ctx, def, words, anywhere), nbrRemoved) << step;
      } else if (what < 97) {
        ctx->ClearRule(def);
        phrases.clear();
      } else if (what < 99) {
        // Later steps edit the reloaded context, so it must be fit for editing and not just for
        // reading.
        ctx = Load(Save(*ctx));
      } else if (expected.size() == 1) {
        // The rule is called "names" here too, so only the grammar's name keeps the two apart
        // after the merge.
        const Ref<LexTreeContext> other = MakeTwoPlaces("other", true);
        for (const Word& word : kWords) {
          ASSERT_TRUE(Add(*other, {"other", "names"}, {kWords[0], word}));
          expected["other"].insert({Expected(kWords[0]), Expected(word)});
        }
        const std::vector<std::byte> stored = Save(*other);
        ctx->ApplyUpdate(OpenMemoryReader(stored, kMemory), nullptr);
      }
      // The grammar that was not edited is compared as well, since an edit must leave the other
      // one's phrases alone.
      for (const auto& [grammar, all] : expected) {
        for (const std::size_t place : {0, 1}) {
          ASSERT_EQ(PhrasesOfRule(*ctx, {grammar, "names"}, place), all) << step << ' ' << what;
        }
      }
    }
    // As searches see it, and nothing is left of what was removed.
    for (const auto& [grammar, all] : expected) {
      // When "other" has its turn, "mine" is already cleared, so the phrase must be found along
      // the nodes of "other".
      EXPECT_TRUE(all.empty() || IsHeard(*ctx, *all.begin()));
      ctx->ClearRule({grammar, "names"});
    }
    // MakeTwoPlaces adds 8 nodes: start, start rule, two entries, two exits, "and" and stop. With
    // the second grammar that makes 16.
    EXPECT_EQ(ctx->GetNetwork().GetNbrNodes(), expected.size() * 8);
    // The pronunciations of start and "and" remain. They are the same in both grammars, so the
    // tree has them once and the count does not grow with a merge.
    EXPECT_EQ(ctx->GetTree().GetNbrWordEnds(), 2u);
    EXPECT_EQ(ctx->GetTree().nodes().GetNbrNodes(), 3u);
  }
}

INSTANTIATE_TEST_SUITE_P(, LexTreeLanguageTest, ::testing::Bool());

}  // namespace
}  // namespace tessal
