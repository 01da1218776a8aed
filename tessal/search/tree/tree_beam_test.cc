/*
 * Tests the beam without a tree: costs are made up, and the tests drop nodes as a search would.
 * They cover the limit under a flood of nodes, the smaller limit in a pause with the slow widening
 * after a cut, and the threshold that follows the number of nodes.
 */
#include "tessal/search/tree/tree_beam.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// A search that keeps what costs less than the threshold, with far more nodes than it may have.
TEST(TreeBeamTest, KeepsTheNumberOfNodesNearTheLimit) {
  std::mt19937 random(testing::Seed(1));
  // Spread costs can be parted by the threshold. Otherwise there are only 40 different costs with
  // about 500 nodes each, so moving the threshold by one can change the number by half the limit.
  for (const bool isSpread : {true, false}) {
    SCOPED_TRACE(isSpread);
    constexpr std::uint32_t kLimit = 1000;
    TreeBeam beam;
    beam.Start({2500, kLimit, 100});
    EXPECT_EQ(beam.threshold(), 3039);
    std::size_t nbrLive = 20000;
    for (int frame = 0; frame < 30; ++frame) {
      beam.BeginFrame(false, static_cast<std::uint32_t>(nbrLive));
      std::vector<TreeBeam::Cost> kept;
      TreeBeam::Cost best = 100000;
      for (std::size_t i = 0; i < 20000; ++i) {
        const auto cost =
            static_cast<TreeBeam::Cost>(50 + (isSpread ? random() % 3000 : random() % 40));
        if (cost >= beam.threshold()) continue;
        kept.push_back(cost);
        best = std::min(best, cost);
        if (!beam.IsCheckDue(kept.size())) continue;
        const std::size_t nbrExpected = kept.size() * 20000 / (i + 1);
        if (beam.IsTooMany(nbrExpected)) {
          const std::size_t nbrAllowed = beam.Narrow(kept, best, nbrExpected);
          EXPECT_GT(beam.threshold(), best);
          std::erase_if(kept, [&](auto value) { return value >= beam.threshold(); });
          // The allowed number may be the largest there is, so the subtraction is bounded to give
          // 0 instead of wrapping.
          std::size_t nbrTooMany = kept.size() - std::min(kept.size(), nbrAllowed);
          std::erase_if(kept, [&](auto value) {
            return value == beam.threshold() - 1 && nbrTooMany != 0 && nbrTooMany-- != 0;
          });
        }
        beam.PlanNextCheck(kept.size());
      }
      nbrLive = kept.size();
      // How many are still to come is only estimated.
      EXPECT_LE(nbrLive, kLimit * 105 / 100);
      EXPECT_GT(nbrLive, kLimit * 6 / 10);
    }
  }
}

TEST(TreeBeamTest, IsNarrowWhileNobodySpeaks) {
  TreeBeam beam;
  beam.Start({2500, 10000, 100});
  std::vector<TreeBeam::Cost> costs(150, 10);
  // Replaces the costs by 10, 20, up to 1500.
  std::ranges::generate(costs, [n = 0]() mutable { return 10 * ++n; });
  beam.BeginFrame(false, 150);
  EXPECT_FALSE(beam.IsTooMany(150));
  beam.BeginFrame(true, 150);
  EXPECT_TRUE(beam.IsTooMany(150));
  beam.Narrow(costs, 10, 150);
  // 100 * 150 * 19 / 150 / 20 = 95 nodes may stay, and the 95th costs 950.
  EXPECT_NEAR(beam.threshold(), 950, 50);
  beam.BeginFrame(true, 95);
  EXPECT_NEAR(beam.threshold(), 1050, 50) << "widens slowly";
  beam.BeginFrame(false, 95);
  // Leaving the pause opens the whole beam in one step.
  EXPECT_EQ(beam.threshold(), 3039);
}

// With (95 % of 1000 - nodes) * 1000 / 100000 for each frame.
TEST(TreeBeamTest, FollowsTheNumberOfNodes) {
  TreeBeam beam;
  beam.Start({2500, 1000, 100, TreeBeam::Following{95, 100000, -50, 3100}});
  beam.BeginFrame(false, 450);
  EXPECT_EQ(beam.threshold(), 3039 + 5);
  beam.BeginFrame(false, 3950);
  EXPECT_EQ(beam.threshold(), 3044 - 30);
  beam.BeginFrame(false, 100000);
  // The formula gives -990, which minStep bounds to -50.
  EXPECT_EQ(beam.threshold(), 3014 - 50);
  // Each frame without nodes adds 950 * 1000 / 100000 = 9, so 20 frames would pass 3100, where the
  // beam must stop.
  for (int frame = 0; frame < 20; ++frame) beam.BeginFrame(false, 0);
  EXPECT_EQ(beam.threshold(), 3100);
  // 100 steps of -50 would lead far below 0, where the threshold is held.
  for (int frame = 0; frame < 100; ++frame) beam.BeginFrame(false, 100000);
  EXPECT_EQ(beam.threshold(), 0);
}

}  // namespace
}  // namespace tessal
