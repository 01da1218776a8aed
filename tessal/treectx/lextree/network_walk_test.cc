/*
 * Compares NetworkWalk with a simple search on 200 small random networks. PlainReach works out the
 * rules and words behind a node as sets. The test puts together what FetchFollowers() yields for
 * the three word ends, expects the same words, and checks for the active words whether
 * FindRulePath() agrees and gives steps that exist.
 */
#include "tessal/treectx/lextree/network_walk.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;

// The judge goes round as often as there are nodes, and asks for no lists.
struct PlainReach {
  PlainReach(const WordNetwork& network, NodeId from) : rules{from} {
    // A way without repeats has fewer steps than there are nodes, so that many rounds find every
    // rule. The loop inside runs over a copy, as `rules` grows meanwhile.
    for (NodeId round = 0; round != network.GetNodeLimit(); ++round) {
      for (const NodeId rule : std::set<NodeId>(rules)) {
        for (const NodeId next : network.RulesAfter(rule)) {
          if (network.IsActive(next)) rules.insert(next);
        }
      }
    }
    for (const NodeId rule : rules) {
      for (const NodeId word : network.WordsAfter(rule)) {
        if (network.IsActive(word)) words.insert(word);
      }
    }
  }
  std::set<NodeId> rules;
  std::set<NodeId> words;
};

// Rules lead to rules, also back to themselves; some are off.
TEST(NetworkWalkTest, FindsWhatFollowsThroughRules) {
  std::mt19937 random(testing::Seed(11));
  for (int run = 0; run != 200; ++run) {
    WordNetwork network(false, false);
    constexpr NodeId kNbrNodes = 12;
    constexpr WordNetwork::WordEndId kNbrWordEnds = 3;
    for (NodeId node = 0; node != kNbrNodes; ++node) {
      // Of the eight kinds, 1, 3 and 5 are active rules, 7 is an inactive rule, and the even ones
      // are active words.
      const int kind = static_cast<int>(random() % 8);
      network.AddNode(0, 0,
                      static_cast<WordNetwork::Flags>((kind % 2 != 0 ? WordNetwork::kRule : 0) |
                                                      (kind != 7 ? WordNetwork::kActive : 0)));
      if (!network.IsRule(node)) network.AddWordEnd(node, random() % kNbrWordEnds);
    }
    for (int i = 0; i != 25; ++i) network.AddFollower(random() % kNbrNodes, random() % kNbrNodes);

    NetworkWalk walk(network);
    for (NodeId from = 0; from != kNbrNodes; ++from) {
      const PlainReach plain(network, from);
      std::set<NodeId> found;
      for (WordNetwork::WordEndId wordEnd = 0; wordEnd != kNbrWordEnds; ++wordEnd) {
        std::vector<NodeId> words;
        walk.FetchFollowers(from, wordEnd, words);
        // A word has one word end here, so it may turn up just once in the three answers together.
        for (const NodeId word : words) ASSERT_TRUE(found.insert(word).second) << run;
      }
      ASSERT_EQ(found, plain.words) << run << ' ' << from;

      for (NodeId word = 0; word != kNbrNodes; ++word) {
        if (network.IsRule(word) || !network.IsActive(word)) continue;
        std::vector<NodeId> rules;
        ASSERT_EQ(walk.FindRulePath(from, word, &rules), plain.words.contains(word)) << run;
        // The way leads step by step from the word back to where it began.
        NodeId to = word;
        // Empty when there is no way. No node is quiet here, so no rule is left out and neighbours
        // in the list must follow one another directly.
        for (const NodeId rule : rules) {
          const auto steps =
              network.IsRule(to) ? network.RulesAfter(rule) : network.WordsAfter(rule);
          ASSERT_EQ(std::ranges::count(steps, to), 1) << run;
          to = rule;
        }
      }
    }
  }
}

}  // namespace
}  // namespace tessal
