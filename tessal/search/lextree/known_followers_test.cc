/*
 * Compares remembered answers with those of a walk, for 500 words and 500 word ends of a random
 * network.
 */
#include "tessal/search/lextree/known_followers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// Also when there are more questions than answers can be remembered.
TEST(KnownFollowersTest, AnswersAsAWalkDoes) {
  constexpr WordNetwork::NodeId kNbrWords = 500;
  std::mt19937 random(testing::Seed(1));
  WordNetwork network(false, false);
  for (WordNetwork::NodeId word = 0; word != kNbrWords; ++word) {
    network.AddNode(0, 0);
    for (int i = 0; i != 10; ++i) network.AddWordEnd(word, random() % kNbrWords);
  }
  // A loop of its own, as a follower may also have a higher number than the word.
  for (WordNetwork::NodeId word = 0; word != kNbrWords; ++word) {
    for (int i = 0; i != 50; ++i) network.AddFollower(word, random() % kNbrWords);
  }
  NetworkWalk walk(network);
  KnownFollowers known(walk);
  for (WordNetwork::NodeId word = 0; word != kNbrWords; ++word) {
    // These are 250000 questions, and 131072 answers and words are kept at most, so all is
    // forgotten at least once.
    for (WordNetwork::WordEndId wordEnd = 0; wordEnd != kNbrWords; ++wordEnd) {
      std::vector<WordNetwork::NodeId> expected;
      walk.FetchFollowers(word, wordEnd, expected);
      // The second round gets its answer from memory.
      for (int round = 0; round != 2; ++round) {
        ASSERT_TRUE(std::ranges::equal(known.Fetch(word, wordEnd), expected))
            << word << ' ' << wordEnd;
      }
    }
  }
}

}  // namespace
}  // namespace tessal
