/*
 * Checks a growing FST against a flat one made from the same random steps, then checks with a few
 * hand-made states how it is stored and how a whole state is replaced. The growing one is read
 * between changes and made to run out of memory on the way, and neither may show in the result.
 * The last test walks one source twice to fill a two-pass compact FST.
 */
#include "tessal/fst/views/build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <new>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/fst/views/compact2.h"
#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// The oracle is FSTFlatBuilder, which is given the same, but read only at the end.
TEST(FSTBuildTest, CanBeReadWhileItGrows) {
  for (std::uint32_t seed = 1; seed <= 20; ++seed) {
    TestRandom random(seed);
    FSTFlatBuilder builder;
    FSTBuild build;
    const auto addState = [&](StateId id) {
      const std::uint32_t flags = random() & kStateFlags;
      const Weight weight = random.Between(0, 99);
      builder.AddState(id, flags, weight);
      build.AddState(id, flags, weight, id == 5);
    };
    addState(5);
    builder.SetInitialState(5);
    std::vector<FSTState> held;
    // Copies of the arcs as they were at the fetch; comparing them at the end shows that later
    // growth left the held states alone.
    std::vector<std::vector<FSTArc>> heldArcs;
    for (int step = 0; step < 300; ++step) {
      const StateId id = random() % 12;
      if (random.Percent(10)) {
        addState(id);
      } else if (random.Percent(20)) {
        if (const FSTState state = build.FetchState(id, kQueryAny)) {
          held.push_back(state);
          heldArcs.emplace_back(state.Arcs().begin(), state.Arcs().end());
        }
      } else {
        // The step number serves as the weight, so no two arcs of a seed are equal and a lost,
        // doubled or misplaced one shows up.
        const FSTArc arc{random() % 12, random.Percent(20) ? FST_LABEL_EPSILON : random() % 9, 1,
                         static_cast<Weight>(step)};
        builder.AddArc(id, arc);
        // Armed only after the builder has its arc, so that bad_alloc can strike just the build.
        // The retry gives the right result only if the failed call left no half-added arc behind.
        // Both ways out disarm it before anything else allocates.
        testing::FailGlobalAfter(random() % 2);
        try {
          build.AddArc(id, arc);
          testing::FailGlobalAfter(SIZE_MAX);
        } catch (const std::bad_alloc&) {
          testing::FailGlobalAfter(SIZE_MAX);
          build.AddArc(id, arc);
        }
      }
    }
    const Ref<FSTFlat> expected = builder.Finish();
    ASSERT_EQ(DifferenceOf(*expected, build), "") << seed;
    ASSERT_EQ(build.GetMaxBranchFactor(), expected->GetMaxBranchFactor()) << seed;
    ASSERT_EQ(build.GetMaxStateId(), expected->GetMaxStateId()) << seed;
    for (std::size_t i = 0; i < held.size(); ++i) {
      ASSERT_TRUE(std::ranges::equal(held[i].Arcs(), heldArcs[i])) << seed;
    }
  }
}

TEST(FSTBuildTest, IsStoredWithUnreachableStates) {
  FSTBuild build;
  EXPECT_THROW(build.FillBuffer(), DataError);
  build.AddState(3, FSTFlagStateIsTagged, 0, true);
  build.AddArc(4, {3, 1, 2, 5});
  for (const Ref<FST>& read : {FSTCreateFromBuffer(build.FillBuffer(), nullptr),
                               FSTCreateFromBuffer(build.Compact()->FillBuffer(), nullptr)}) {
    EXPECT_EQ(read->GetInitialStateId(), 3u);
    const FSTState other = read->FetchState(4, kQueryAny);
    ASSERT_TRUE(other);
    EXPECT_EQ(other.Arcs()[0], (FSTArc{3, 1, 2, 5}));
  }
  EXPECT_EQ(FSTCreateFromBuffer(build.FillBuffer(), nullptr)->kindId(), FSTKIND_BUILD);
  EXPECT_EQ(build.Compact()->kindId(), FSTKIND_COMPACT2);
}

TEST(FSTBuildTest, PutStateReplacesAllOfIt) {
  FSTBuild build;
  build.AddState(0, FSTFlagStateIsFinal, 0, true);
  build.AddArc(0, {0, 1, 2, 5});
  FSTStateDraft draft(build.FetchState(0, kQueryAny));
  // Output 2 becomes 9 in a draft made from the fetched state. Had PutState appended, there would
  // be three arcs after the next AddArc instead of two.
  draft.Arcs()[0].output = 9;
  build.PutState(std::move(draft).Finish());
  build.AddArc(0, {0, 3, 4, 5});
  const FSTState state = build.FetchState(0, kQueryFinal);
  ASSERT_EQ(state.Arcs().size(), 2u);
  EXPECT_EQ(state.Arcs()[0].output, 9u);
  EXPECT_EQ(state.Arcs()[1].output, 4u);
}

TEST(FSTCompact2Test, TakesTwoEqualPasses) {
  const Ref<FSTFlat> source = MakeRandomFST(7, CyclicFST());
  const auto walk = [&](FSTCompact2& compact, std::uint32_t pass, StateId missing) {
    const StateId initial = source->GetInitialStateId();
    // The initial state goes first, because the second pass takes its first state as the initial
    // one.
    compact.AddState(source->FetchState(initial, kQueryAny), pass);
    for (StateId id = 0; id <= source->GetMaxStateId(); ++id) {
      const FSTState state = source->FetchState(id, kQueryAny);
      if (state && id != initial && id != missing) compact.AddState(state, pass);
    }
  };
  FSTCompact2 compact(nullptr);
  walk(compact, 0, kNoState);
  walk(compact, 1, kNoState);
  const Ref<FSTFlat> result = compact.AddStateFinish();
  EXPECT_EQ(result->kindId(), FSTKIND_COMPACT2);
  EXPECT_EQ(DifferenceOf(*source, *result), "");

  FSTCompact2 changed(nullptr);
  walk(changed, 0, kNoState);
  // Leaves out the state whose search finished first. The initial one would not do, as the walk
  // adds it whatever `missing` says.
  walk(changed, 1, SortTopologically(*source).finished.front());  // the initial one comes last
  EXPECT_THROW(changed.AddStateFinish(), InconsistentError);
}

}  // namespace
}  // namespace tessal::fst
