/*
 * Sends single arcs through the view, each beside a fixed neighbour, and compares what comes back
 * with the arc expected.
 */
#include "tessal/fst/views/replace_tag_labels.h"

#include <gtest/gtest.h>

#include "tessal/fst/flat.h"

namespace tessal::fst {
namespace {

constexpr Label kTag = kLabelTagBit | 5;

FSTArc Replace(const FSTArc& arc, std::uint16_t symbol) {
  FSTFlatBuilder builder;
  builder.AddArc(0, {0, 3, 4, 5});  // never changes
  builder.AddArc(0, arc);
  builder.SetInitialState(0);
  // The list is given out of order and holds 7, which has no tag bit.
  FSTReplaceTagLabels replaced(builder.Finish(), symbol, {kLabelTagBit | 9, 7, kTag});
  const FSTState state = replaced.FetchState(0, kQueryAny);
  for (const FSTArc& found : state.Arcs()) {
    // The neighbour is skipped here, so an arc equal to it must not be passed in.
    if (found != FSTArc{0, 3, 4, 5}) return found;
  }
  return {};
}

TEST(FSTReplaceTagLabelsTest, ReplacesOnlyGivenTagsWithoutInput) {
  const FSTArc tag{1, kLabelNoInput, kTag, 3};
  EXPECT_EQ(Replace(tag, 12), (FSTArc{1, 12, FST_LABEL_EPSILON, 3}));
  // The symbol has its top bit set and must still come out unchanged.
  EXPECT_EQ(Replace(tag, 0x9000), (FSTArc{1, 0x9000, FST_LABEL_EPSILON, 3}));

  const FSTArc kept[] = {
      {1, kLabelNoInput, kLabelTagBit | 6, 3},  // another tag
      {1, kLabelNoInput, 7, 3},                 // in the list, but no tag
      {1, FST_LABEL_EPSILON, kTag, 3},
      {1, 8, kTag, 3},
  };
  for (const FSTArc& arc : kept) EXPECT_EQ(Replace(arc, 12), arc);
}

}  // namespace
}  // namespace tessal::fst
