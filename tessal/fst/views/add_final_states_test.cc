#include "tessal/fst/views/add_final_states.h"

#include <gtest/gtest.h>

#include "tessal/fst/flat.h"
#include "tessal/testing/compare_fst.h"

namespace tessal::fst {
namespace {

Ref<FSTFlat> Chain(std::uint32_t flagsOf1, bool withExtraArcs) {
  FSTFlatBuilder builder;
  builder.AddArc(0, {1, 1, 1, 0});
  if (withExtraArcs) builder.AddArc(0, {2, FST_LABEL_EPSILON, 7, 9});
  builder.AddArc(1, {2, 2, 2, 0});
  // As search networks and stored FSTs have it.
  builder.AddState(1, flagsOf1, flagsOf1 == 0 ? kWeightBlocked : 0);
  builder.AddState(2, FSTFlagStateIsFinal, 4);
  builder.SetInitialState(0);
  return builder.Finish();
}

TEST(FSTAddFinalStatesTest, AddsFinalStatesAndArcs) {
  const std::vector<FSTArc> extra{{2, FST_LABEL_EPSILON, 7, 9}};
  FSTAddFinalStates more(Chain(0, false), {0, 1, 2, 99}, 0, extra);
  EXPECT_EQ(DifferenceOf(*Chain(FSTFlagStateIsFinal, true), more), "");
  EXPECT_EQ(more.GetMaxBranchFactor(), 2u);

  // Queries are tested on what the states have become.
  EXPECT_TRUE(more.FetchState(1, kQueryFinal));
  EXPECT_FALSE(more.FetchState(0, kQueryFinal));
  EXPECT_TRUE(more.FetchState(0, kQueryHasEpsilonArcs));
  EXPECT_FALSE(more.FetchState(0, kQueryNoEpsilonArcs));
  EXPECT_FALSE(more.FetchState(99, kQueryAny));
  EXPECT_EQ(more.GetStateFlags(0), FSTFlagStateHasEpsilonArcs);
  EXPECT_EQ(more.GetStateFlags(1), FSTFlagStateIsFinal);
  EXPECT_EQ(more.GetFinalStateWeight(1), 0);

  // Without extra arcs the designated state stays as it is.
  FSTAddFinalStates none(Chain(0, false), {0}, 0, {});
  EXPECT_EQ(DifferenceOf(*Chain(0, false), none), "");
}

}  // namespace
}  // namespace tessal::fst
