/*
 * Tries the tools on small FSTs built by hand, whose results are spelled out, and on random ones,
 * whose paths or counts are compared with those of the source. Paths are listed up to a given
 * length, since a cyclic FST can have any number of them. Random cases come from a fixed range of
 * seeds, and a failed assertion names its seed where the message has one. Some tests also add up
 * what changed over many seeds, so that a tool that does nothing can't pass.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <vector>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/toolkit/compact.h"
#include "tessal/fst/toolkit/minimize.h"
#include "tessal/fst/toolkit/normalize.h"
#include "tessal/fst/toolkit/number.h"
#include "tessal/fst/toolkit/remove_epsilon.h"
#include "tessal/fst/toolkit/repeat_symbol.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// Minimizing merges equal arcs and with them equal paths, so repeats must go before a comparison.
// std::unique drops only neighbours: this counts on ListPaths giving equal paths side by side.
std::vector<FSTPath> DistinctPaths(FST& fst, std::size_t maxLength) {
  std::vector<FSTPath> paths = ListPaths(fst, maxLength);
  paths.erase(std::unique(paths.begin(), paths.end()), paths.end());
  return paths;
}

// Few labels, so that many states are alike, in FSTs of all shapes.
std::vector<RandomFSTOptions> ShapesWithTwins() {
  std::vector<RandomFSTOptions> shapes = {AcyclicFST(), CyclicFST(), ChainFST(), CyclicFST(),
                                          WideFST()};
  // Makes all shapes poor in labels and weights first; the settings by index below then override
  // some of that, so they must come after it.
  for (RandomFSTOptions& shape : shapes) {
    shape.maxInput = 2;
    shape.percentOutput = 0;
    shape.maxWeight = 0;
  }
  shapes[2].nbrStates = 400;
  shapes[2].isCyclic = true;
  // This second cyclic shape has tagged states and two possible weights, so that states may differ
  // in more than their arcs' labels.
  shapes[3].nbrStates = 200;
  shapes[3].flags = FSTFlagStateIsTagged;
  shapes[3].maxWeight = 1;
  shapes[4].nbrStates = 40;
  shapes[4].maxArcs = 60;
  return shapes;
}

TEST(FSTMinimizeTest, LeavesNoTwoStatesAlike) {
  std::size_t nbrMerged = 0;
  for (const RandomFSTOptions& shape : ShapesWithTwins()) {
    for (std::uint32_t seed = 0; seed < 60; ++seed) {
      const Ref<FSTFlat> fst = MakeRandomFST(seed, shape);
      // Counted by a helper of the tests and not by the Bisimulation that FSTMinimize uses, so
      // that the two check each other.
      const std::size_t fewest = CountDistinctStates(*fst);
      const Ref<FSTFlat> minimal = FSTMinimize(*fst);
      ASSERT_EQ(minimal->NbrStates(), fewest) << "seed " << seed;
      ASSERT_EQ(CountDistinctStates(*minimal), fewest) << "seed " << seed;
      nbrMerged += fst->NbrStates() - fewest;
      // The shapes set to 400, 200 and 40 states above are checked by their counts alone; listing
      // the paths is left to small ones.
      if (shape.nbrStates > 20) continue;
      ASSERT_EQ(DistinctPaths(*fst, 6), DistinctPaths(*minimal, 6)) << "seed " << seed;
    }
  }
  // Without this the test would also pass if the random FSTs had no states to merge.
  EXPECT_GT(nbrMerged, 1000u);
}

// Two states on a cycle of their own are like one state with an arc to itself.
TEST(FSTMinimizeTest, MergesCycles) {
  FSTFlatBuilder builder;
  builder.SetInitialState(5);
  builder.AddArc(5, {6, 1, 1, 0});
  builder.AddArc(5, {9, 1, 1, 0});
  builder.AddState(6, FSTFlagStateIsFinal);
  builder.AddArc(6, {7, 2, 2, 0});
  builder.AddState(7, FSTFlagStateIsFinal);
  builder.AddArc(7, {6, 2, 2, 0});
  builder.AddState(9, FSTFlagStateIsFinal);
  builder.AddArc(9, {9, 2, 2, 0});
  const Ref<FSTFlat> minimal = FSTMinimize(*builder.Finish());
  // 6, 7 and 9 are all final and go on with 2:2 to a state of their own kind, so they become one.
  // The two arcs of 5 are then equal and only one stays; the other arc left is the loop.
  EXPECT_EQ(minimal->NbrStates(), 2u);
  EXPECT_EQ(minimal->NbrArcs(), 2u);
}

// Each state differs from the others only in how far it is from the final one, so they part one by
// one: an algorithm that looks at all of them each time would take minutes.
TEST(FSTMinimizeTest, HandlesLongChains) {
  constexpr StateId kNbrStates = 100000;
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  for (StateId id = 0; id < kNbrStates; ++id) {
    // Only state 0 is final, and state id is 100000 - id arcs away from it: 99999 is one arc away,
    // 1 is 99999. No two are alike, so none may be merged.
    builder.AddState(id, id == 0 ? FSTFlagStateIsFinal : 0);
    builder.AddArc(id, {(id + 1) % kNbrStates, 1, 1, 0});
  }
  EXPECT_EQ(FSTMinimize(*builder.Finish())->NbrStates(), kNbrStates);
}

TEST(FSTNormalizeTest, MovesFinalWeightsToArcs) {
  std::vector<RandomFSTOptions> shapes = {AcyclicFST(), CyclicFST()};
  for (RandomFSTOptions& shape : shapes) {
    // Negative final weights are moved as well, and the arcs that give them back get heavier by
    // it.
    shape.minFinalWeight = -7;
    shape.maxFinalWeight = 9;
    for (std::uint32_t seed = 0; seed < 100; ++seed) {
      const Ref<FSTFlat> fst = MakeRandomFST(seed, shape);
      const Ref<FSTFlat> normal = FSTNormalize(*fst);
      ASSERT_EQ(ListPaths(*fst, 5), ListPaths(*normal, 5)) << "seed " << seed;
      for (const StateId id : SortTopologically(*normal).finished) {
        const FSTState state = normal->FetchState(id, kQueryAny);
        ASSERT_TRUE(!state.IsFinal() || state.finalWeight() == 0);
        // A state keeps its epsilon arcs apart from the others, so each range is checked for its
        // own order.
        ASSERT_TRUE(std::ranges::is_sorted(state.EpsilonArcs(), ArcOrder()));
        ASSERT_TRUE(std::ranges::is_sorted(state.OtherArcs(), ArcOrder()));
      }
    }
  }
}

TEST(FSTNormalizeTest, LeavesBlockedArcsBlocked) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {1, 1, 1, kWeightBlocked});
  builder.AddArc(0, {1, 2, 2, 3});
  builder.AddState(1, FSTFlagStateIsFinal, -4);
  const Ref<FSTFlat> normal = FSTNormalize(*builder.Finish());
  const FSTState initial = normal->FetchState(0, kQueryAny);
  // Had the -4 of state 1 been added here too, the arc would have fallen below kWeightBlocked and
  // opened a path.
  EXPECT_EQ(initial.Arcs()[0].weight, kWeightBlocked);
  // 3 + -4, the arc's own weight and what state 1 gave up.
  EXPECT_EQ(initial.Arcs()[1].weight, -1);
}

// Nothing ends where that is blocked, but phrases go on.
TEST(FSTNormalizeTest, GoesThroughBlockedEnds) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {1, 1, 1, 3});
  builder.AddState(1, FSTFlagStateIsFinal, kWeightBlocked);
  builder.AddArc(1, {2, 2, 2, 4});
  builder.AddState(2, FSTFlagStateIsFinal, 5);
  const Ref<FSTFlat> fst = builder.Finish();
  // Weight 12 is 3 + 4 + 5. The path that would end in state 1 is missing, while the one through
  // it is there.
  const std::vector<FSTPath> only = {{{1, 2}, {1, 2}, 12}};
  EXPECT_EQ(ListPaths(*fst, 9), only);
  EXPECT_EQ(ListPaths(*FSTNormalize(*fst), 9), only);
  const Ref<FSTFlat> numbered = FSTNumber(*fst);
  // Counting the blocked end of state 1 as well would give 2.
  EXPECT_EQ(numbered->FetchState(0, kQueryAny).Arcs()[0].output, 1u);
}

// The words of a small dictionary, in the order that their numbers give them: a word stands behind
// all words that it begins.
TEST(FSTNumberTest, NumbersTexts) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {1, 'a', FST_LABEL_EPSILON, 0});
  builder.AddArc(0, {2, 'b', FST_LABEL_EPSILON, 0});
  builder.AddState(1, FSTFlagStateIsFinal);
  builder.AddArc(1, {2, 'b', FST_LABEL_EPSILON, 0});
  builder.AddState(2, FSTFlagStateIsFinal);
  // State 2 has one path, its own end; state 1 has that one and its own, so two. Walking with
  // these numbers puts ab at 1, a at 2 and b at 2 + 1 = 3.
  const Ref<FSTFlat> numbered = FSTNumber(*builder.Finish());
  const FSTState initial = numbered->FetchState(numbered->GetInitialStateId(), kQueryAny);
  EXPECT_EQ(initial.Arcs()[0].output, 2u);  // a, ab
  EXPECT_EQ(initial.Arcs()[1].output, 1u);  // b
  const FSTState a = numbered->FetchState(initial.Arcs()[0].target, kQueryAny);
  EXPECT_EQ(a.Arcs()[0].output, 1u);
}

TEST(FSTNumberTest, CountsPaths) {
  for (std::uint32_t seed = 0; seed < 100; ++seed) {
    const Ref<FSTFlat> fst = MakeRandomFST(seed, AcyclicFST());
    const Ref<FSTFlat> numbered = FSTNumber(*fst);
    const FSTState initial = numbered->FetchState(numbered->GetInitialStateId(), kQueryAny);
    // FSTNumber writes counts on arcs only, so the empty path, which takes none, must be added
    // here.
    std::size_t nbrPaths = initial.IsFinal() ? 1 : 0;
    for (const FSTArc& arc : initial.Arcs()) nbrPaths += arc.output;
    // The length limit has to exceed the longest path of the shape, or the list would be shorter
    // than the count.
    ASSERT_EQ(nbrPaths, ListPaths(*fst, 100).size()) << "seed " << seed;
  }
}

TEST(FSTNumberTest, RefusesWhatHasNoNumbers) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  // An arc from a state to itself is the smallest cycle.
  builder.AddArc(0, {0, 1, 1, 0});
  EXPECT_THROW(FSTNumber(*builder.Finish()), DataError);

  // Twice as many paths with every state.
  builder.SetInitialState(0);
  // State 33 has one path and each state before it twice as many as the next, so state 33 - k has
  // 2^k. Unchecked, state 0 would come to 2^33.
  for (StateId id = 0; id < 33; ++id) {
    builder.AddArc(id, {id + 1, 1, 1, 0});
    builder.AddArc(id, {id + 1, 2, 2, 0});
  }
  builder.AddState(33, FSTFlagStateIsFinal);
  // This needs a builder that Finish has left empty: with the arc from 0 to itself still there,
  // the check for cycles would throw before anything is counted.
  EXPECT_THROW(FSTNumber(*builder.Finish()), LimitError);
}

// Counts at the states that the search reaches from the initial one, which is all that matters to
// paths.
std::size_t CountEpsilonArcs(FST& fst) {
  std::size_t count = 0;
  for (const StateId id : SortTopologically(fst).finished) {
    count += fst.FetchState(id, kQueryAny).EpsilonArcs().size();
  }
  return count;
}

// Gives an input to every epsilon arc that leads to a smaller id: what going round a cycle without
// any input means is nobody's business.
Ref<FSTFlat> WithoutEpsilonCycles(FST& fst) {
  FSTFlatBuilder builder;
  builder.SetInitialState(fst.GetInitialStateId());
  for (const StateId id : SortTopologically(fst).finished) {
    const FSTState state = fst.FetchState(id, kQueryAny);
    builder.AddState(id, state.flags(), state.finalWeight());
    for (FSTArc arc : state.Arcs()) {
      // Ids can't grow all the way round a cycle, so each cycle has an arc to the same or a
      // smaller id. If that is an epsilon arc, it consumes something from here on, and no cycle of
      // epsilon arcs alone remains.
      if (arc.IsEpsilon() && arc.target <= id) arc.input = 1;
      builder.AddArc(id, arc);
    }
  }
  return builder.Finish();
}

TEST(FSTRemoveEpsilonLocalTest, KeepsPaths) {
  std::vector<RandomFSTOptions> shapes = {AcyclicFST(), AcyclicFST(), CyclicFST()};
  // The second shape has tagged states, so that epsilon arcs also cross word borders, where the
  // remover has to hold back.
  shapes[1].flags = FSTFlagStateIsTagged;
  shapes[1].percentTags = 20;
  for (RandomFSTOptions& shape : shapes) {
    shape.percentEpsilon = 40;
    shape.maxFinalWeight = 5;
    std::size_t before = 0;
    std::size_t after = 0;
    for (std::uint32_t seed = 0; seed < 300; ++seed) {
      const Ref<FSTFlat> fst = WithoutEpsilonCycles(*MakeRandomFST(seed, shape));
      const Ref<FSTFlat> smaller = FSTRemoveEpsilonLocal(*fst);
      ASSERT_EQ(ListPaths(*fst, 4), ListPaths(*smaller, 4)) << "seed " << seed;
      // Skipping and pulling up must pay for themselves: neither may leave more states or arcs
      // than there were.
      ASSERT_LE(smaller->NbrStates(), fst->NbrStates());
      ASSERT_LE(smaller->NbrArcs(), fst->NbrArcs());
      before += CountEpsilonArcs(*fst);
      after += CountEpsilonArcs(*smaller);
    }
    // Asked of the sum over all seeds, since a single FST may have no epsilon arc that can go. At
    // least a tenth must have gone for each shape.
    EXPECT_LT(after, before * 9 / 10);
  }
}

// 0 -1:7-> 1 -eps:eps-> 2 (tagged) -eps:8-> 3 (tagged) -2:eps-> 4 -eps-> 5 (final)
TEST(FSTRemoveEpsilonLocalTest, KeepsWordBorders) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {1, 1, 7, 1});
  builder.AddArc(1, {2, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 1});
  builder.AddState(2, FSTFlagStateIsTagged);
  builder.AddArc(2, {3, FST_LABEL_EPSILON, 8, 1});
  builder.AddState(3, FSTFlagStateIsTagged);
  builder.AddArc(3, {4, 2, FST_LABEL_EPSILON, 1});
  builder.AddArc(4, {5, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 1});
  builder.AddState(5, FSTFlagStateIsFinal);
  const Ref<FSTFlat> smaller = FSTRemoveEpsilonLocal(*builder.Finish());

  FSTFlatBuilder expected;
  expected.SetInitialState(0);
  expected.AddArc(0, {1, 1, 7, 1});
  // State 1 is untagged and 2 is tagged, so the arc between them marks a border and can be neither
  // skipped nor pulled up.
  expected.AddArc(1, {2, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 1});
  expected.AddState(2, FSTFlagStateIsTagged);
  // What is said between two borders stays alone.
  expected.AddArc(2, {3, FST_LABEL_EPSILON, 8, 1});
  expected.AddState(3, FSTFlagStateIsTagged);
  expected.AddArc(3, {4, 2, FST_LABEL_EPSILON, 1});
  // State 5 was final and had no arcs, so 4 has become final in its place, with the weight 1 of
  // the epsilon arc between them.
  expected.AddState(4, FSTFlagStateIsFinal, 1);
  EXPECT_EQ(DifferenceOf(*expected.Finish(), *smaller), "");
}

TEST(FSTRepeatSymbolTest, WaysToTheSameStateShareTheirRepeats) {
  constexpr std::uint16_t kSymbol = 0x9000;
  // Neither may be touched: the first consumes something else, and the second consumes the symbol
  // but has an output.
  const FSTArc kept[] = {{1, 8, FST_LABEL_EPSILON, 3}, {1, kSymbol, 7, 3}};
  FSTFlatBuilder builder;
  for (const FSTArc& arc : kept) builder.AddArc(0, arc);
  builder.AddArc(0, {7, kSymbol, FST_LABEL_EPSILON, 4});
  builder.AddArc(1, {7, kSymbol, FST_LABEL_EPSILON, -5});
  builder.AddState(7, FSTFlagStateIsFinal, 2);
  builder.SetInitialState(0);
  const Ref<FSTFlat> repeating = FSTRepeatSymbol(*builder.Finish(), kSymbol);

  const auto epsilon = [](StateId target, Weight weight) {
    return FSTArc{target, FST_LABEL_EPSILON, FST_LABEL_EPSILON, weight};
  };
  // The largest id is 7, so the loop gets 8 and 9. The ways from 0 and 1 both lead to 8 and keep
  // their weights 4 and -5, while the arcs of the loop weigh nothing. Epsilon arcs come first in a
  // state, though here they are added last.
  const std::map<StateId, std::vector<FSTArc>> expected = {
      {0, {epsilon(8, 4), kept[0], kept[1]}},
      {1, {epsilon(8, -5)}},
      {7, {}},
      {8, {{9, kSymbol, FST_LABEL_EPSILON, 0}}},
      {9, {epsilon(8, 0), epsilon(7, 0)}}};
  for (const auto& [id, arcs] : expected) {
    const FSTState state = repeating->FetchState(id, kQueryAny);
    EXPECT_TRUE(std::ranges::equal(state.Arcs(), arcs)) << id;
  }
  // Two loops, one for each way into state 7, would make seven states.
  EXPECT_EQ(repeating->NbrStates(), expected.size());
  EXPECT_EQ(repeating->GetFinalStateWeight(7), 2);
}

TEST(FSTCompactTest, CopiesKeepTheKindVersion) {
  const Ref<FSTFlat> source = MakeRandomFST(1, AcyclicFST());
  source->SetKindVersion(5);
  // A builder starts without the source's version, so tools that build anew have to set it after
  // Finish.
  for (const Ref<FSTFlat>& copy :
       {FSTFlat::FromFST(*source), FSTCompact(*source), FSTMinimize(*source), FSTNormalize(*source),
        FSTRemoveEpsilonLocal(*source)}) {
    EXPECT_EQ(copy->kindVersion(), 5u);
  }
}

TEST(FSTCompactTest, AcceptsFSTsWithoutStates) {
  // All five take an FST& and return a Ref<FSTFlat>, so that one list can hold them.
  for (const auto tool :
       {FSTCompact, FSTMinimize, FSTNormalize, FSTNumber, FSTRemoveEpsilonLocal}) {
    // Tools that make state 0 the initial one must first see whether there is a state at all;
    // otherwise an id would come back here.
    EXPECT_EQ(tool(*FSTFlatBuilder().Finish())->GetInitialStateId(), kNoState);
  }
}

TEST(FSTCompactTest, NumbersStatesWithoutGaps) {
  for (std::uint32_t seed = 0; seed < 20; ++seed) {
    const Ref<FSTFlat> fst = MakeRandomFST(seed, CyclicFST());
    const Ref<FSTFlat> compact = FSTCompact(*fst);
    ASSERT_EQ(DifferenceOf(*fst, *compact), "") << "seed " << seed;
    ASSERT_EQ(compact->GetInitialStateId(), 0u);
    // Ids from 0 to NbrStates() - 1 without gaps are what lets the other tools use them as indices
    // into vectors.
    ASSERT_EQ(compact->GetMaxStateId(), compact->NbrStates() - 1);
  }
}

// A damaged file of 100 bytes can have such ids, and must not cost gigabytes.
TEST(FSTCompactTest, NumbersStatesFarApart) {
  // The largest id that a state can have, as kNoState itself means none. A table indexed by the
  // old ids would need billions of entries for three states.
  constexpr StateId kFar = kNoState - 1;
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {kFar, 1, 1, 0});
  builder.AddArc(0, {kFar - 1, 2, 2, 0});  // missing
  builder.AddArc(kFar, {7, 3, 3, 0});
  builder.AddState(7, FSTFlagStateIsFinal);
  const Ref<FSTFlat> compact = FSTCompact(*builder.Finish());
  // New numbers follow the order in which states are reached: 0, then kFar as 1, then 7 as 2.
  EXPECT_EQ(compact->FetchState(0, kQueryAny).Arcs()[0].target, 1u);
  // An arc to a state that doesn't exist stays, but leads to kNoState, so the tools must test for
  // that before they use a target as an index.
  EXPECT_EQ(compact->FetchState(0, kQueryAny).Arcs()[1].target, kNoState);
  EXPECT_EQ(compact->FetchState(1, kQueryAny).Arcs()[0].target, 2u);
}

// State 3 is reached first and becomes 1; state 1 becomes 2.
TEST(FSTCompactTest, DoesNotClaimAnOrderThatTheNewNumbersChange) {
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {3, 1, 1, 0});
  builder.AddArc(0, {1, 2, 2, 0});
  builder.AddArc(0, {3, 2, 2, 0});
  builder.AddState(1, FSTFlagStateIsFinal);
  builder.AddState(3, FSTFlagStateIsFinal);
  const Ref<FSTFlat> sorted = builder.Finish();
  // Among the arcs 2:2, the one to 1 now stands before the one to 3.
  sorted->SortArcs();
  const Ref<FSTFlat> compact = FSTCompact(*sorted);
  const FSTState initial = compact->FetchState(0, kQueryAny);
  // With the new numbers, those two arcs lead to 2 and then to 1. The claim of sorted arcs was
  // true of the source, but copying it would be false here.
  EXPECT_FALSE(std::ranges::is_sorted(initial.Arcs(), ArcOrder()));
  EXPECT_FALSE(compact->properties().Has(kPropertyArcsSorted));
}

}  // namespace
}  // namespace tessal::fst
