/*
 * Builds two random models and expects windows of frames to get the same scores as single frames.
 * The first has overlapping groups and a filler, the second splits its feature vector into three
 * weighted parameter sets.
 */
#include "distance/dist_calc.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

#include "distance/dist_calc_proxy.h"
#include "testing/model_builder.h"
#include "testing/score_windows.h"

namespace tessal {
namespace {

using testing::ModelSpec;
using testing::RandomMixtures;

TEST(DistCalcTest, WindowsDoNotShowInScores) {
  const RandomMixtures single(1, 30, 3, 24);
  ModelSpec spec;
  single.FillIn(spec);
  spec.scoreShift = 2;
  spec.groups = {{3, 4, 5, 6}, {6, 7, 8}, {20}};
  spec.groupStates = {{{.group = 0}}, {{.group = 1, .offset = 5}, {.group = 2}}, {{.group = 2}}};
  spec.fillerGroupState = 1;
  EXPECT_EQ(testing::CompareWindowsWithSingleFrames(LoadModel(spec), 1), "");

  const RandomMixtures multi(2, 20, 4, 39);
  ModelSpec sets;
  multi.FillIn(sets);
  sets.scoreShift = 2;
  // One count for each pair of state and set: 10 states times 3 sets, two components each.
  const std::vector<std::uint8_t> counts(3 * 10, 2);
  sets.nbrDirectStates = 10;
  sets.componentCounts = counts;
  sets.paramSets = {{.dimStart = 0, .weight = 7}, {.dimStart = 20, .weight = 9}, {.dimStart = 37}};
  EXPECT_EQ(testing::CompareWindowsWithSingleFrames(LoadModel(sets), 2), "");
}

}  // namespace
}  // namespace tessal
