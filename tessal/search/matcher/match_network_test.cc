/*
 * Checks against an exact search that two words in a row cost two word penalties, however many
 * sounds or pronunciations they have.
 */
#include "tessal/search/matcher/match_network.h"

#include <gtest/gtest.h>

#include <vector>

#include "tessal/testing/reference_search.h"

namespace tessal {
namespace {

TEST(MatchNetworkTest, CountsThePenaltyOnceForEachWord) {
  HMMDict dictionary(nullptr);
  for (const UnitId unit : {0, 1, 2}) dictionary.AddUnitSequence(std::vector<UnitId>{unit});
  MatchNetwork network(30);
  const fst::StateId behind = network.AddWord(MatchNetwork::kBegin, 7, {{1, 2, 1}, {2}}, false);
  network.AddWord(behind, 8, {{2, 1}}, true);
  // With scores of zero the cost is penalties alone, and eight frames outlast the longest way of 3
  // + 2 units.
  const testing::MatrixScores::Matrix scores(8, std::vector<Score>(3));
  const testing::ReferencePath best = testing::FindBestPath(*network.Finish(), dictionary, scores);
  EXPECT_EQ(best.cost, 2 * 30);
  EXPECT_EQ(best.words.size(), 2u);
}

}  // namespace
}  // namespace tessal
