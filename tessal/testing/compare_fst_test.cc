/*
 * Checks the comparison, the path listing and the state count on FSTs whose answers are known, and
 * the random FST generator on its shapes. Rebuild mirrors the state ids and reverses the arcs, so
 * its result must pass for equal until one arc is altered. Diamond is small enough to work out its
 * paths and weights by hand.
 */
#include "tessal/testing/compare_fst.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tessal/fst/depth_first.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// The same FST with other ids and its arcs in another order. `change` may alter one arc.
Ref<FSTFlat> Rebuild(FST& fst, std::int64_t changedArc = -1, void (*change)(FSTArc&) = nullptr) {
  FSTFlatBuilder builder;
  const StateId largest = fst.GetMaxStateId();
  const std::vector<StateId> states = SortTopologically(fst).finished;
  // Counts arcs over all copied states, not per state. The default `changedArc` of -1 matches no
  // count, so the null `change` isn't called.
  std::int64_t next = 0;
  for (const StateId id : states) {
    const FSTState state = fst.FetchState(id, kQueryAny);
    // Mirrored ids stay different and within range: with a largest id of 7, state 2 becomes 5 and
    // 7 becomes 0.
    builder.AddState(largest - id, state.flags(), state.finalWeight());
    for (auto arc = state.Arcs().rbegin(); arc != state.Arcs().rend(); ++arc) {
      FSTArc copy = *arc;
      copy.target = largest - copy.target;
      // The target is mirrored before the change, so `change` sets a target in terms of the new
      // ids.
      if (next++ == changedArc) change(copy);
      builder.AddArc(largest - id, copy);
    }
  }
  builder.SetInitialState(largest - fst.GetInitialStateId());
  return builder.Finish();
}

TEST(CompareFSTTest, SeesEveryChangeButNotIdsAndOrder) {
  const RandomFSTOptions shapes[] = {AcyclicFST(), CyclicFST(), ChainFST(), WideFST()};
  TestRandom random(5);
  for (std::uint32_t seed = 0; seed < 45; ++seed) {
    // Seeds 1 and 41 take the wide shape; the others go round the first three by seed % 3.
    RandomFSTOptions options = shapes[seed % 40 == 1 ? 3 : seed % 3];
    options.flags = kStateFlags;
    const Ref<FSTFlat> fst = MakeRandomFST(seed, options);
    ASSERT_EQ(DifferenceOf(*fst, *Rebuild(*fst)), "") << seed;
    // Without arcs there is nothing to alter, and the remainder below would divide by zero.
    if (fst->NbrArcs() == 0) continue;
    const auto arc = static_cast<std::int64_t>(random() % fst->NbrArcs());
    ASSERT_NE(DifferenceOf(*fst, *Rebuild(*fst, arc, [](FSTArc& a) { ++a.weight; })), "") << seed;
    ASSERT_NE(DifferenceOf(*fst, *Rebuild(*fst, arc, [](FSTArc& a) { a.output ^= 1; })), "");
    // A new state without arcs isn't like any other.
    ASSERT_NE(DifferenceOf(*fst, *Rebuild(*fst, arc, [](FSTArc& a) { a.target = 100000; })), "");
  }
}

// 0 -a-> 1 -b-> 3, 0 -c-> 2 -b-> 3, and from 3 back to 0 without input.
Ref<FSTFlat> Diamond() {
  FSTFlatBuilder builder;
  builder.AddArc(0, {1, 1, 11, 1});
  builder.AddArc(0, {2, 3, 0, 2});
  builder.AddArc(1, {3, 2, FST_LABEL_EPSILON, 4});
  builder.AddArc(2, {3, 2, FST_LABEL_EPSILON, 4});
  builder.AddArc(3, {0, FST_LABEL_EPSILON, 12, 8});
  // Leads straight to the final state, so a listing that followed blocked arcs would show a path
  // with input 9.
  builder.AddArc(0, {3, 9, 9, kWeightBlocked});
  builder.AddState(3, FSTFlagStateIsFinal, 100);
  builder.SetInitialState(0);
  return builder.Finish();
}

TEST(CompareFSTTest, ListsPathsUpToALength) {
  using ::testing::UnorderedElementsAre;
  // 1 + 4 + 100 makes 105 and 2 + 4 + 100 makes 106. A second round needs four input labels, one
  // more than the limit.
  EXPECT_THAT(ListPaths(*Diamond(), 3),
              UnorderedElementsAre(FSTPath{{1, 2}, {11}, 105}, FSTPath{{3, 2}, {}, 106}));
  const std::vector<FSTPath> longer = ListPaths(*Diamond(), 4);
  // Two paths of one round and 2 * 2 of two rounds. The one below weighs 1 + 4 + 8 + 2 + 4 + 100 =
  // 119.
  EXPECT_EQ(longer.size(), 6u);
  EXPECT_THAT(longer, ::testing::Contains(FSTPath{{1, 2, 3, 2}, {11, 12}, 119}));
  EXPECT_THROW(ListPaths(*Diamond(), 4, 5), std::runtime_error);
}

TEST(CompareFSTTest, CountsStatesThatCanBeToldApart) {
  EXPECT_EQ(CountDistinctStates(*Diamond()), 3u);  // 1 and 2 are the same

  // Labels and weights that would cancel out.
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {1, 1, 1, 0});
  builder.AddArc(0, {2, 2, 2, 0});
  // 66 xor 0 equals 67 xor 1, so a hash that mixed output and weight this way would take states 1
  // and 2 for one.
  builder.AddArc(1, {3, 5, 66, 0});
  builder.AddArc(2, {3, 5, 67, 1});
  builder.AddState(3, FSTFlagStateIsFinal);
  EXPECT_EQ(CountDistinctStates(*builder.Finish()), 4u);
}

TEST(RandomFSTTest, ShapesAreWhatTheySay) {
  constexpr std::uint32_t kNbrFSTs = 20;
  // In all of them: a single one may spell only long chains, or have few arcs.
  std::uint32_t nbrChainStates = 0;
  std::uint32_t nbrWideArcs = 0;
  for (std::uint32_t seed = 0; seed < kNbrFSTs; ++seed) {
    const Ref<FSTFlat> chains = MakeRandomFST(seed, ChainFST());
    EXPECT_FALSE(SortTopologically(*chains).isCyclic);
    EXPECT_EQ(chains->NbrStates(), ChainFST().nbrStates);
    for (const StateId id : SortTopologically(*chains).finished) {
      const FSTState state = chains->FetchState(id, kQueryNoEpsilonArcs);
      nbrChainStates += state && state.Arcs().size() == 1 &&
                        state.Arcs()[0].output == FST_LABEL_EPSILON &&
                        state.Arcs()[0].weight == 0 && !state.IsFinal();
    }
    nbrWideArcs += MakeRandomFST(seed, WideFST())->GetMaxBranchFactor();
  }
  EXPECT_GT(nbrChainStates, kNbrFSTs * ChainFST().nbrStates / 4);
  EXPECT_LT(nbrChainStates, kNbrFSTs * ChainFST().nbrStates * 3 / 4);
  EXPECT_GT(nbrWideArcs, kNbrFSTs * 1000);
  EXPECT_GT(MakeRandomFST(1, LargeFST())->NbrArcs(), 35000u);
}

}  // namespace
}  // namespace tessal::fst
