/*
 * Edits small random grammars with AddPhrase, RemovePhrases and ClearPhrases and compares them
 * before and after. MakeRandomGrammar builds a word network with two rules in it, Edit changes one
 * of these, SentencesOf then lists what can be said, and CheckParts recounts the links of the
 * network. Grammars without circles get both checks, wild ones only the second, since listing
 * their sentences might never end. Each seed has one generator for the grammar and its edits, so
 * another order of draws gives other cases.
 */
#include "tessal/treectx/lextree/rule_editing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <iterator>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/seed.h"
#include "tessal/treectx/lextree/phrase_removal.h"

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;
using Flags = WordNetwork::Flags;
using Texts = std::multiset<std::string>;

// What the rule nodes start with. SentencesOf passes over rules without kActive, so phrases behind
// them would not count as said.
constexpr Flags kActiveRule = WordNetwork::kRule | WordNetwork::kActive;

// The model is loaded at the first call and kept, so that the thousands of grammars made here
// share it.
const AcMod& Model() {
  static const Ref<AcMod> model = testing::LoadNeighbourModel("abc");
  return *model;
}

// Words are letters.
PhraseWord MakeWord(LexTreeParts& parts, char letter) {
  // The letters a, b and c get the phones 1, 2 and 3. The text is the character code itself, which
  // SentencesOf turns back into the letter.
  const std::vector<PhoneId> phones{static_cast<PhoneId>(letter - 'a' + 1)};
  return {static_cast<std::uint32_t>(letter),
          WordNetwork::kNoId,
          {parts.tree.MakePath({TranscriptionType::Phones, {}, phones}, *parts.dictionary)}};
}

// The nodes of a place, where nothing leads back: what its entry leads to before the exit.
std::set<NodeId> NodesWithin(const WordNetwork& network, const RuleNames::Place& place) {
  std::set<NodeId> nodes{place.entry};
  // Inserting into a std::set leaves the iterator good, and the loop reaches the new nodes because
  // followers have higher numbers than the node before them. With a link from node 6 back to 4,
  // node 4 would be added but never looked at.
  for (const NodeId node : nodes) {  // those that are added come later
    if (node == place.exit) continue;
    for (const auto followers : {network.RulesAfter(node), network.WordsAfter(node)}) {
      nodes.insert(followers.begin(), followers.end());
    }
  }
  nodes.erase(place.exit);
  return nodes;
}

char RandomLetter(std::mt19937& random) { return static_cast<char>('a' + random() % 3); }

// As a compiler may leave it: phrases share beginnings and ends and lead through other rules, and
// the two rules "r" and "q" lie anywhere. Unless it is `wild`, nothing leads back, and no node is
// the entry of one place and the entry or exit of another.
LexTreeParts MakeRandomGrammar(std::mt19937& random, bool wild) {
  LexTreeParts parts = LexTreeParts::MakeEmpty(Model(), 0, true, false);
  WordNetwork& network = parts.network;
  // 8 to 13 nodes. Node 0 is a word and the start; 1 and 2 are always rules, so there is an entry
  // and an exit to choose even if no other rule comes up.
  const NodeId nbrNodes = 8 + random() % 6;
  std::vector<NodeId> rules{1, 2};
  for (NodeId node = 0; node != nbrNodes; ++node) {
    const bool isRule = node == 1 || node == 2 || (node != 0 && random() % 3 == 0);
    const char letter = RandomLetter(random);
    network.AddNode(isRule ? WordNetwork::kNoId : letter, WordNetwork::kNoId,
                    isRule ? kActiveRule : WordNetwork::kActive);
    if (!isRule) parts.AddPronunciations(node, MakeWord(parts, letter).pronunciations);
    if (isRule && node > 2) rules.push_back(node);
  }
  network.SetStartNode(0);
  for (int i = 0; i != 16; ++i) {
    // The last node gets no follower, which leaves at least one number above `from`: with 8 nodes
    // and `from` 6, the target is 6 + 1 + 0 = 7.
    const NodeId from = random() % (nbrNodes - 1);
    network.AddFollower(from,
                        wild ? random() % nbrNodes : from + 1 + random() % (nbrNodes - from - 1));
  }
  RuleNames::Grammar grammar{"g", {}, {{"s", {rules[0]}}}};
  std::set<NodeId> entries;
  for (const char* const name : {"r", "q"}) {
    std::vector<RuleNames::Place> places;
    for (std::size_t n = 1 + random() % 3; n != 0; --n) {
      // `rules` is in ascending order. Entries take even positions and exits odd ones behind them,
      // so no node is both. With 5 rules, the entry is at 0 or 2; behind 2 the exit is at 2 + 1 +
      // 0 = 3, behind 0 it is at 1 or 3. A wild exit may be any rule, even the entry itself.
      const std::size_t entry = random() % (rules.size() - 1) / 2 * 2;
      const std::size_t exit = entry + 1 + random() % (rules.size() - entry - 1) / 2 * 2;
      const RuleNames::Place place{rules[entry], rules[wild ? random() % rules.size() : exit]};
      const auto isSame = [&](const RuleNames::Place& other) {
        return other.entry == place.entry && other.exit == place.exit;
      };
      // A draw that is skipped isn't repeated. As "r" chooses first, "q" may end up with fewer
      // places than were drawn, or with none, unless the grammar is wild.
      if (wild ? std::ranges::any_of(places, isSame) : entries.contains(place.entry)) continue;
      places.push_back(place);
      entries.insert(place.entry);
      network.SetFlags(place.entry, WordNetwork::kBoundary, true);
      network.SetFlags(place.exit, WordNetwork::kBoundary, true);
    }
    grammar.rules.push_back({name, places});
  }
  parts.rules.AddGrammar(grammar);
  // No sentence ends within a rule that stands in another one: compilers make no such rules, and
  // what leads there goes when nothing is left behind them.
  std::set<NodeId> inner;
  // `1 - rule` is the other one of the two rules, so each is tried as the outer one.
  for (std::size_t rule = 0; !wild && rule != 2; ++rule) {
    for (const RuleNames::Place& outer : grammar.rules[rule].places) {
      const std::set<NodeId> around = NodesWithin(network, outer);
      for (const RuleNames::Place& place : grammar.rules[1 - rule].places) {
        if (around.contains(place.entry)) inner.merge(NodesWithin(network, place));
      }
    }
  }
  // Where a final rule follows, a node is final itself; but none before an entry for that.
  for (NodeId node = nbrNodes; node-- != 1;) {
    // Nodes come from the last down to 1, so the rules that follow a node already have their flag
    // when it asks for it. Node 0 isn't visited and gets no flag here.
    const auto rulesAfter = network.RulesAfter(node);
    const bool isFinal = std::ranges::any_of(
        rulesAfter, [&](NodeId rule) { return network.IsFinal(rule) && !entries.contains(rule); });
    const bool isLast =
        rulesAfter.empty() && !entries.contains(node) && !inner.contains(node) && random() % 3 == 0;
    if (isFinal || isLast) network.SetFlags(node, WordNetwork::kFinal, true);
  }
  return parts;
}

// All that can be said, once for each way to say it.
Texts SentencesOf(const WordNetwork& network) {
  Texts texts;
  // Ends only where nothing leads back. A text is added on the way into a word, so that of the
  // start node itself is never said. Rules count only while they are active; words are followed
  // whatever their flags.
  const std::function<void(NodeId, const std::string&)> go = [&](NodeId node,
                                                                 const std::string& said) {
    if (network.IsFinal(node)) texts.insert(said);
    for (const NodeId rule : network.RulesAfter(node)) {
      if (network.IsActive(rule)) go(rule, said);
    }
    for (const NodeId word : network.WordsAfter(node)) {
      go(word, said + static_cast<char>(network.GetText(word)));
    }
  };
  go(network.GetStartNode(), "");
  return texts;
}

// What the parts know twice must agree.
void CheckParts(const LexTreeParts& parts) {
  const WordNetwork& network = parts.network;
  // Indexed by node number. Numbers below the limit may belong to no node, which is why both loops
  // ask Exists first.
  std::vector<std::uint32_t> nbrPredecessors(network.GetNodeLimit());
  std::uint32_t nbrNodes = 0;
  for (NodeId node = 0; node != network.GetNodeLimit(); ++node) {
    if (!network.Exists(node)) continue;
    ++nbrNodes;
    for (const auto followers : {network.RulesAfter(node), network.WordsAfter(node)}) {
      for (const NodeId follower : followers) {
        ASSERT_TRUE(network.Exists(follower));
        ++nbrPredecessors[follower];
      }
    }
  }
  ASSERT_EQ(nbrNodes, network.GetNbrNodes());
  for (NodeId node = 0; node != network.GetNodeLimit(); ++node) {
    if (!network.Exists(node)) continue;
    ASSERT_EQ(network.GetNbrPredecessors(node), nbrPredecessors[node]);
  }
  // A word end must be in the tree exactly as long as some word of the network has it. An edit
  // that drops one side alone fails here.
  for (LexicalTree::WordEndId end = 0; end != parts.tree.GetWordEndLimit(); ++end) {
    const bool exists = parts.tree.GetNode(end) != LexicalTree::kNoNode;
    ASSERT_EQ(exists, !network.GetWordsAt(end).empty());
  }
}

// A random edit. Returns the words that it was about; none when a rule was cleared.
std::string Edit(LexTreeParts& parts, std::mt19937& random) {
  const RuleNames::Rule& rule = parts.rules.grammars()[0].rules[random() % 2];
  // Of the ten values, 0 clears, 1 to 4 add and 5 to 9 remove.
  const std::uint32_t what = random() % 10;
  // Either result will do: other rules may stand among the words, and then ClearPhrases refuses.
  if (what == 0) {
    (void)ClearPhrases(parts, rule);
    return "";
  }
  std::string phrase;
  std::vector<PhraseWord> words;
  std::vector<WordPattern> pattern;
  for (std::size_t n = 1 + random() % 2; n != 0; --n) {
    phrase += RandomLetter(random);
    words.push_back(MakeWord(parts, phrase.back()));
    // The user id stays kNoId, which is what MakeWord and MakeRandomGrammar give their words.
    pattern.push_back({words.back().text});
  }
  if (what < 5) {
    AddPhrase(parts, rule, words);
  } else {
    RemovePhrases(parts, rule, pattern, random() % 2 == 0);
  }
  return phrase;
}

TEST(RuleEditingTest, ChangesOnlySentencesWithThePhrase) {
  for (std::uint32_t seed = 0; seed != 5000; ++seed) {
    std::mt19937 random(testing::Seed(seed));
    LexTreeParts parts = MakeRandomGrammar(random, false);
    for (int step = 0; step != 10; ++step) {
      SCOPED_TRACE(std::to_string(seed) + ' ' + std::to_string(step));
      const Texts before = SentencesOf(parts.network);
      const std::string phrase = Edit(parts, random);
      Texts changed;
      // Repeats count: a sentence with three ways to say it before and two after is in `changed`
      // once.
      std::ranges::set_symmetric_difference(before, SentencesOf(parts.network),
                                            std::inserter(changed, changed.end()));
      for (const std::string& sentence : changed) {
        ASSERT_NE(sentence.find(phrase), std::string::npos) << sentence << " without " << phrase;
      }
      ASSERT_NO_FATAL_FAILURE(CheckParts(parts));
    }
  }
}

TEST(RuleEditingTest, KeepsTreeAndNetworkSoundInAnyGrammar) {
  for (std::uint32_t seed = 0; seed != 5000; ++seed) {
    std::mt19937 random(testing::Seed(seed));
    // Here an exit may be its own entry, and places of the two rules may coincide.
    LexTreeParts parts = MakeRandomGrammar(random, true);
    for (int step = 0; step != 20; ++step) {
      SCOPED_TRACE(std::to_string(seed) + ' ' + std::to_string(step));
      Edit(parts, random);
      ASSERT_NO_FATAL_FAILURE(CheckParts(parts));
    }
  }
}

// A walk round the circle for each phrase would take minutes.
TEST(RuleEditingTest, TriesSharedEndsOnce) {
  LexTreeParts parts = LexTreeParts::MakeEmpty(Model(), 0, true, false);
  WordNetwork& network = parts.network;
  const NodeId entry = network.AddNode(0, 0, kActiveRule);
  const NodeId exit = network.AddNode(0, 0, kActiveRule);
  // All 200,000 words lead to this one, which leads only to itself; nothing leads to `exit`.
  const NodeId last = network.AddNode('b', 0);
  network.AddFollower(last, last);
  std::vector<NodeId> words;
  for (int i = 0; i != 200000; ++i) {
    words.push_back(network.AddNode('a', 0));
    network.AddFollower(words.back(), last);
  }
  network.AddFollowers(entry, words);
  const std::vector<WordPattern> pattern{{'a'}};
  // The rule isn't in `parts.rules`: the call gets its places directly.
  EXPECT_EQ(RemovePhrases(parts, {"r", {{entry, exit}}}, pattern, true), 0u);
}

}  // namespace
}  // namespace tessal
