/*
 * Checks the arithmetic of the scaling view on single weights, and then that a scaled automaton
 * can be written, read back and compared while its source stays as it was.
 */
#include "tessal/fst/views/scale_weights.h"

#include <gtest/gtest.h>

#include <limits>

#include "tessal/fst/stored_reader.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

constexpr Weight kMin = std::numeric_limits<Weight>::min();

TEST(FSTScaleWeightsTest, RoundsDownAndClamps) {
  // Doubling 0x60000000 gives 0xC0000000, too much for 32 signed bits, so it ends at the upper
  // limit. kMin times -1 is 1 << 31, and >> 7 makes that 1 << 24.
  const struct {
    std::int32_t factor;
    Weight weight;
    Weight scaled;
  } kCases[] = {
      {128, -1, -1},
      {128, kMin, kMin},
      {64, 5, 2},
      {64, -5, -3},
      {1, -1, -1},
      {0, 77, 0},
      {256, 0x60000000, kWeightBlocked - 1},
      {256, -0x60000000, kMin},
      {-1, kMin, 1 << 24},
      {-128, 100, -100},
      {-256, kMin, kWeightBlocked - 1},
      {0, kWeightBlocked, kWeightBlocked},
      {256, kWeightBlocked, kWeightBlocked},
  };
  for (const auto& c : kCases) {
    FSTFlatBuilder builder;
    builder.AddState(0, FSTFlagStateIsFinal, c.weight);
    builder.AddArc(0, {0, 1, 1, c.weight});
    // Epsilon arcs carry weights too and must be scaled like the others.
    builder.AddArc(0, {0, FST_LABEL_EPSILON, 1, c.weight});
    builder.SetInitialState(0);
    FSTScaleWeights scaled(builder.Finish());
    scaled.factor = c.factor;  // owners change it after construction
    const FSTState state = scaled.FetchState(0, kQueryFinal);
    EXPECT_EQ(state.Arcs()[0].weight, c.scaled) << c.factor << ' ' << c.weight;
    EXPECT_EQ(state.Arcs()[1].weight, c.scaled) << c.factor << ' ' << c.weight;
    EXPECT_EQ(state.finalWeight(), c.scaled) << c.factor << ' ' << c.weight;
    // This query doesn't go through FetchState, so it is checked on its own.
    EXPECT_EQ(scaled.GetFinalStateWeight(0), c.scaled) << c.factor << ' ' << c.weight;
  }
}

TEST(FSTScaleWeightsTest, LeavesTheSourceAloneAndCanBeStored) {
  const Ref<FSTFlat> source = MakeRandomFST(3, CyclicFST());
  const auto scaled = NewRef<FSTScaleWeights>(source, 300);
  const Ref<FST> read = FSTCreateFromBuffer(scaled->FillBuffer(), nullptr);
  EXPECT_EQ(read->kindId(), FSTKIND_SCALEWEIGHTS);
  EXPECT_EQ(DifferenceOf(*scaled, *read), "");
  // Were these equal, the comparison above would also pass for a view that scales nothing.
  EXPECT_NE(DifferenceOf(*source, *read), "");
  EXPECT_EQ(DifferenceOf(*MakeRandomFST(3, CyclicFST()), *source), "");
}

}  // namespace
}  // namespace tessal::fst
