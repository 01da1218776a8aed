/*
 * Checks the penalty formula by itself and then its effect on the weights of a state. The formula
 * is compared with the floating-point logarithm for each number below 65536, and with fixed values
 * beyond. The Weights helper builds a single state whose weights are all 1000, so that a 1000 in a
 * result marks a weight that was left alone.
 */
#include "tessal/fst/views/branch_penalty.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tessal/fst/flat.h"

namespace tessal::fst {
namespace {

TEST(FSTBranchPenaltyTest, PenaltyIsTheLogarithm) {
  for (std::uint32_t n = 1; n < 65536; ++n) {
    const double exact = std::floor(20 * std::log(static_cast<double>(n)));
    const double penalty = FSTBranchPenalty::Penalty(n);
    // Fixed-point steps cut bits off and never round up, so the result may fall 1 short.
    ASSERT_TRUE(penalty == exact || penalty == exact - 1) << n;
  }
  // The last two numbers have no leading zero bit, which leaves no fractional bits: the logarithm
  // is cut to 31 and the penalty is 31 * 13 = 403, below the exact 429.
  const std::pair<std::uint32_t, std::uint32_t> kKnown[] = {
      {1, 0},      {2, 13},      {3, 21},         {10, 46},         {100, 92},
      {1000, 138}, {65535, 221}, {1u << 31, 403}, {0xFFFFFFFF, 403}};
  for (const auto& [n, penalty] : kKnown) EXPECT_EQ(FSTBranchPenalty::Penalty(n), penalty) << n;
}

using Side = FSTBranchPenalty::LabelSide;

// Weights of a state's arcs and at last its final weight, before: 1000 each.
std::vector<Weight> Weights(const std::vector<std::pair<Label, Label>>& labels, bool isFinal,
                            Side side = Side::Output, std::uint32_t percent = 100) {
  FSTFlatBuilder builder;
  builder.AddState(0, isFinal ? FSTFlagStateIsFinal : 0, 1000);
  for (const auto& [input, output] : labels) builder.AddArc(0, {0, input, output, 1000});
  builder.SetInitialState(0);
  FSTBranchPenalty penalty(builder.Finish(), side, percent);
  const FSTState state = penalty.FetchState(0, kQueryAny);
  std::vector<Weight> weights;
  for (const FSTArc& arc : state.Arcs()) weights.push_back(arc.weight);
  weights.push_back(state.finalWeight());
  // A state that isn't final keeps its 1000 when fetched, yet its final weight is answered as
  // blocked.
  EXPECT_EQ(penalty.GetFinalStateWeight(0), isFinal ? state.finalWeight() : kWeightBlocked);
  return weights;
}

TEST(FSTBranchPenaltyTest, ChoicesShareOneWeight) {
  using W = std::vector<Weight>;
  EXPECT_EQ(Weights({{1, 1}}, false), (W{0, 1000}));
  EXPECT_EQ(Weights({}, true), (W{0}));
  // One arc and the possible end make two choices, 20 ln(2) = 13.8, cut to 13. Half of that,
  // below, is cut to 6.
  EXPECT_EQ(Weights({{1, 1}}, true), (W{13, 13}));
  EXPECT_EQ(Weights({{1, 1}}, true, Side::Output, 50), (W{6, 6}));
  EXPECT_EQ(Weights({{1, 0}, {1, FST_LABEL_EPSILON}, {1, kLabelNoInput}}, false),
            (W{1000, 1000, 1000, 1000}));
  // The epsilon arc doesn't count despite its output 3, nor does the arc with output 0. Two
  // choices remain.
  EXPECT_EQ(Weights({{FST_LABEL_EPSILON, 3}, {5, 0}, {6, 7}, {8, 9}}, false),
            (W{1000, 1000, 13, 13, 1000}));
  EXPECT_EQ(Weights({{5, 0}, {6, 7}, {0, 9}}, false, Side::Input), (W{13, 13, 1000, 1000}));
}

TEST(FSTBranchPenaltyTest, BlockedArcsAreNoChoice) {
  FSTFlatBuilder builder;
  // A blocked final weight is no choice either, so the arc with 500 stands alone and gets 20 ln(1)
  // = 0.
  builder.AddState(0, FSTFlagStateIsFinal, kWeightBlocked);
  builder.AddArc(0, {0, 1, 1, kWeightBlocked});
  builder.AddArc(0, {0, 2, 2, 500});
  builder.SetInitialState(0);
  const Ref<FSTFlat> source = builder.Finish();
  source->SortArcs();
  FSTBranchPenalty penalty(source);
  EXPECT_FALSE(penalty.properties().Has(kPropertyArcsSorted)) << "other weights, another order";
  const FSTState state = penalty.FetchState(0, kQueryAny);
  EXPECT_EQ(state.finalWeight(), kWeightBlocked);
  EXPECT_EQ(state.Arcs()[0].weight, kWeightBlocked);
  EXPECT_EQ(state.Arcs()[1].weight, 0);
}

}  // namespace
}  // namespace tessal::fst
