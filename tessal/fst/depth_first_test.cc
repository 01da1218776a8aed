#include "tessal/fst/depth_first.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "tessal/fst/flat.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// The textbook's recursive walk.
struct Recursive {
  FST& fst;
  std::vector<StateId> finished;
  std::map<StateId, bool> isOnPath;
  bool isCyclic = false;
  std::uint64_t nbrArcs = 0;

  void Visit(StateId id) {
    isOnPath[id] = true;
    for (const FSTArc& arc : fst.FetchState(id, kQueryAny).Arcs()) {
      ++nbrArcs;
      if (!isOnPath.contains(arc.target)) {
        Visit(arc.target);
      } else {
        isCyclic |= isOnPath[arc.target];
      }
    }
    isOnPath[id] = false;
    finished.push_back(id);
  }
};

TEST(DepthFirstTest, AgreesWithTheRecursiveWalk) {
  for (std::uint32_t seed = 0; seed < 200; ++seed) {
    const Ref<FST> fst = MakeRandomFST(seed, seed % 2 == 0 ? AcyclicFST() : CyclicFST());
    Recursive expected{*fst, {}, {}};
    expected.Visit(fst->GetInitialStateId());

    CountingFST counting(fst);
    const FSTTopoSort sorted = SortTopologically(counting);
    ASSERT_EQ(sorted.finished, expected.finished) << seed;
    ASSERT_EQ(sorted.isCyclic, expected.isCyclic) << seed;
    ASSERT_EQ(counting.fetches, expected.finished.size()) << seed;

    const FSTCounts counts = FSTCount(*fst);
    ASSERT_EQ(counts.nbrStates, expected.finished.size());
    ASSERT_EQ(counts.nbrArcs, expected.nbrArcs);
    ASSERT_EQ(counts.maxStateId, *std::ranges::max_element(expected.finished));
  }
}

TEST(DepthFirstTest, WalksLongChainsAndPassesOverMissingStates) {
  constexpr std::uint32_t kLength = 300000;
  FSTFlatBuilder builder;
  for (std::uint32_t i = 0; i < kLength; ++i) builder.AddArc(i, {i + 1, 1, 1, 0});
  builder.AddArc(5, {0xFFFFFFF0, 1, 1, 0});  // must not cost gigabytes
  builder.SetInitialState(0);
  const Ref<FSTFlat> fst = builder.Finish();
  const FSTTopoSort sorted = SortTopologically(*fst);
  ASSERT_EQ(sorted.finished.size(), kLength);  // the last target is missing, too
  EXPECT_EQ(sorted.finished.front(), kLength - 1);
  EXPECT_EQ(sorted.finished.back(), 0u);
  EXPECT_FALSE(sorted.isCyclic);
  EXPECT_EQ(FirstFreeStateId(*fst), kLength);
}

TEST(DepthFirstTest, WalksToStatesFarApart) {
  constexpr StateId kFar = kNoState - 1;
  FSTFlatBuilder builder;
  builder.AddArc(0, {kFar, 1, 1, 0});
  builder.AddArc(kFar, {7, 1, 1, 0});
  builder.AddArc(7, {kFar, 1, 1, 0});
  builder.SetInitialState(0);
  const FSTTopoSort sorted = SortTopologically(*builder.Finish());
  EXPECT_EQ(sorted.finished, (std::vector<StateId>{7, kFar, 0}));
  EXPECT_TRUE(sorted.isCyclic);
}

}  // namespace
}  // namespace tessal::fst
