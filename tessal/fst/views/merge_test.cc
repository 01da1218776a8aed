#include "tessal/fst/views/merge.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tessal/fst/flat.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

TEST(FSTMergeTest, IsTheUnion) {
  RandomFSTOptions options = AcyclicFST();
  options.percentTags = 10;
  options.maxFinalWeight = 5;
  for (std::uint32_t seed = 1; seed <= 100; ++seed) {
    std::vector<FSTMerge::Part> parts;
    std::vector<FSTPath> expected;
    const std::uint32_t nbrParts = 1 + seed % 4;
    for (std::uint32_t i = 0; i < nbrParts; ++i) {
      const Ref<FSTFlat> part = MakeRandomFST(seed * 4 + i, options);
      // The first part stays as it is in most cases, as a host does.
      const std::uint32_t offset = seed % 5 == 0 ? 7 + i : 10 * i;
      for (FSTPath path : ListPaths(*part, 100)) {
        for (Label& label : path.input) {
          if (label != kLabelNoInput && offset != 0) label += 30;
        }
        for (Label& label : path.output) label += label < kLabelTagBit ? offset : 2 * offset;
        expected.push_back(path);
      }
      LabelMap labels{{}, offset, 2 * offset};
      if (offset != 0) labels.units = {30, 31, 32, 33, 34, 35};
      parts.push_back({part, labels});
    }
    std::sort(expected.begin(), expected.end());
    FSTMerge merge(parts);
    ASSERT_EQ(ListPaths(merge, 100), expected) << seed;
    merge.Reset();
    ASSERT_EQ(ListPaths(merge, 100), expected) << seed;
    for (StateId id = 0; id <= merge.GetMaxStateId(); ++id) {
      const FSTState state = merge.FetchState(id, kQueryAny);
      ASSERT_TRUE(!state || state.Arcs().size() <= merge.GetMaxBranchFactor());
    }
  }
}

TEST(FSTMergeTest, PartsWithoutStatesAddNothing) {
  const auto empty = NewRef<FSTFlat>(nullptr);
  const Ref<FSTFlat> full = MakeRandomFST(1, AcyclicFST());
  FSTMerge merge({{empty, {}}, {full, {}}});
  EXPECT_EQ(ListPaths(merge, 100), ListPaths(*full, 100));
  FSTMerge reversed({{full, {}}, {empty, {}}});
  EXPECT_EQ(ListPaths(reversed, 100), ListPaths(*full, 100));
  FSTMerge none({{empty, {}}, {empty, {}}});
  EXPECT_EQ(none.GetInitialStateId(), kNoState);
}

// As FSTCompact leaves them where the target is missing.
TEST(FSTMergeTest, ArcsThatLeadNowhereStillDo) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {kNoState, 1, 1, 0});
  builder.AddArc(0, {1, 2, 2, 0});
  builder.AddState(1, FSTFlagStateIsFinal);
  const Ref<FSTFlat> part = builder.Finish();
  FSTMerge merge({{NewRef<FSTFlat>(nullptr), {}}, {part, {}}});
  EXPECT_EQ(ListPaths(merge, 9), ListPaths(*part, 9));
}

TEST(FSTMergeTest, FetchesOnlyWhatIsAskedFor) {
  const auto a = NewRef<CountingFST>(MakeRandomFST(1, LargeFST()));
  const auto b = NewRef<CountingFST>(MakeRandomFST(2, LargeFST()));
  FSTMerge merge({{a, {}}, {b, {{}, 5, 5}}});
  const FSTState start = merge.FetchState(merge.GetInitialStateId(), kQueryAny);
  EXPECT_EQ(a->fetches + b->fetches, 0u);
  for (const FSTArc& arc : start.Arcs()) EXPECT_TRUE(merge.FetchState(arc.target, kQueryAny));
  EXPECT_EQ(a->fetches, 1u);
  EXPECT_EQ(b->fetches, 1u);
}

}  // namespace
}  // namespace tessal::fst
