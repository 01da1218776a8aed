/*
 * Builds a small FST in which two arcs qualify for replacement and three only resemble such arcs,
 * then compares the copy arc by arc, for two values of the symbol.
 */
#include "fst/views/replace_tag_labels.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tessal::fst {
namespace {

using ::testing::ElementsAre;

constexpr Label kTag = kLabelTagBit | 5;

std::vector<FSTArc> ArcsOf(FST& fst, StateId state) {
  const FSTState fetched = fst.FetchState(state, kQueryAny);
  return {fetched.Arcs().begin(), fetched.Arcs().end()};
}

TEST(ReplaceTagLabelsTest, OnlyGivenTagsWithoutInputBecomeTheSymbol) {
  const FSTArc kept[] = {
      {1, kLabelNoInput, kLabelTagBit | 6, 3},  // another tag
      {1, kLabelNoInput, 7, 3},                 // in the list, but no tag
      {1, 8, kTag, 3},
  };
  for (const std::uint16_t symbol : {12, 0x9000}) {
    FSTFlatBuilder builder;
    for (const FSTArc& arc : kept) builder.AddArc(0, arc);
    // State 7 has the highest id, so the new pair is 8 and 9. Two entrances with different weights
    // lead to the same target and must share that pair.
    builder.AddArc(0, {7, kLabelNoInput, kTag, 4});
    builder.AddArc(1, {7, kLabelNoInput, kTag, -5});
    builder.AddState(7, FSTFlagStateIsFinal, 2);
    builder.SetInitialState(0);
    // The list is out of order, with kTag + 4 before kTag, so finding kTag depends on the sorting
    // in the copy. The 7 is there to match the output of the second kept arc, which lacks the tag
    // bit.
    const Ref<FSTFlat> made = ReplaceTagLabels(*builder.Finish(), symbol, {kTag + 4, 7, kTag});

    // Both lead to the same states, between which the symbol repeats.
    const auto epsilon = [](StateId target, Weight weight) {
      return FSTArc{target, FST_LABEL_EPSILON, FST_LABEL_EPSILON, weight};
    };
    // The epsilon arc is added after the kept ones but expected in front of them, and it carries
    // the weight 4 of the arc it replaces.
    EXPECT_THAT(ArcsOf(*made, 0), ElementsAre(epsilon(8, 4), kept[0], kept[1], kept[2]));
    EXPECT_THAT(ArcsOf(*made, 1), ElementsAre(epsilon(8, -5)));
    EXPECT_THAT(ArcsOf(*made, 8), ElementsAre(FSTArc{9, symbol, FST_LABEL_EPSILON, 0}));
    EXPECT_THAT(ArcsOf(*made, 9), ElementsAre(epsilon(8, 0), epsilon(7, 0)));
    EXPECT_EQ(made->GetFinalStateWeight(7), 2);
  }
}

}  // namespace
}  // namespace tessal::fst
