/*
 * These tests check how states share their arcs, how a draft turns a state into a changed one, and
 * how the pool gets its blocks back. States come from a flat FST or from a draft on a pool, and
 * Finish consumes the draft, hence the moves. Whether arcs were copied shows in the address of the
 * first one, which is compared before and after each step. The last test is about the arithmetic
 * of weights and labels alone.
 */
#include "tessal/fst/state.h"

#include <gtest/gtest.h>

#include "tessal/fst/flat.h"

namespace tessal::fst {
namespace {

constexpr FSTArc kWord{7, 5, 6, 1};
constexpr FSTArc kEpsilon{8, FST_LABEL_EPSILON, 0, 2};

TEST(FSTStateTest, ArcsAreCopiedOnlyWhenSharedAndChanged) {
  FSTFlatBuilder builder;
  // Arc i has i as its input, so that an arc found later tells where it was built.
  for (std::uint32_t i = 0; i < 100000; ++i) builder.AddArc(0, {0, i, i, 0});
  builder.SetInitialState(0);
  Ref<FSTFlat> flat = builder.Finish();

  FSTState state = flat->FetchState(0, kQueryAny);
  const FSTArc* const arcs = state.Arcs().data();
  FSTState other = state;
  // The id belongs to the state and not to the shared arcs, so setting it copies nothing.
  other.SetId(3);
  EXPECT_EQ(other.Arcs().data(), arcs);
  EXPECT_EQ(flat->FetchState(0, kQueryAny).Arcs().data(), arcs);
  EXPECT_EQ(state.id(), 0u);

  // `state` and `flat` still hold the same arcs, so writing through the draft has to go to a copy.
  FSTStateDraft draft(std::move(other));
  // The last arc is changed, as a copy that was cut short would show here.
  draft.Arcs()[99999].weight = 5;
  FSTState changed = std::move(draft).Finish();
  EXPECT_EQ(changed.id(), 3u);
  EXPECT_EQ(changed.Arcs()[99999].weight, 5);
  EXPECT_EQ(state.Arcs()[99999].weight, 0);

  // Nobody else holds the changed state, so the next change is made in place.
  const FSTArc* const own = changed.Arcs().data();
  changed = FSTStateDraft(std::move(changed)).Finish();
  EXPECT_EQ(changed.Arcs().data(), own);

  // States outlive their FST and its pool.
  flat = nullptr;
  EXPECT_EQ(state.Arcs()[99999].input, 99999u);
}

TEST(FSTStateTest, TheLastHolderOfAnFSTChangesItsOwnArcs) {
  FSTFlatBuilder builder;
  builder.AddArc(0, kWord);
  builder.AddArc(1, kEpsilon);
  builder.SetInitialState(0);
  // The FST is a temporary that is gone after this line, which leaves the state as the last
  // holder. State 1 is used because taking the first arc built, kWord, for its own would be
  // noticed.
  FSTState state = builder.Finish()->FetchState(1, kQueryAny);
  state = FSTStateDraft(std::move(state)).Finish();
  ASSERT_EQ(state.Arcs().size(), 1u);
  EXPECT_EQ(state.Arcs()[0], kEpsilon);
}

TEST(FSTStateTest, FinishPutsEpsilonArcsFirstAndTestsTheQueryLast) {
  const Ref<FSTStatePool> pool = FSTStatePool::Create();
  // Gives an empty state when the query refuses what was built.
  const auto make = [&](FSTQuery query, std::initializer_list<FSTArc> arcs,
                        std::uint32_t flags = 0) {
    FSTStateDraft draft(*pool, 1);
    draft.SetFlags(flags);
    for (const FSTArc& arc : arcs) draft.AddArc(arc);
    return std::move(draft).Finish(query);
  };

  // The arcs go in as word, epsilon, word, epsilon. Finish puts the two epsilon arcs at 0 and 1,
  // so kWord is at 2 and the first of the others, and it adds the epsilon flag to the one given.
  const FSTState mixed =
      make(kQueryHasEpsilonArcs, {kWord, kEpsilon, {9, 1, 1, 1}, kEpsilon}, FSTFlagStateIsTagged);
  ASSERT_TRUE(mixed);
  EXPECT_EQ(mixed.flags(), FSTFlagStateIsTagged | FSTFlagStateHasEpsilonArcs);
  EXPECT_EQ(mixed.EpsilonArcs().size(), 2u);
  EXPECT_EQ(mixed.Arcs()[1], kEpsilon);
  EXPECT_EQ(mixed.OtherArcs()[0], kWord);

  // Flags say nothing about epsilon arcs, the arcs do.
  EXPECT_FALSE(make(kQueryHasEpsilonArcs, {kWord}, FSTFlagStateHasEpsilonArcs));
  EXPECT_TRUE(make(kQueryNoEpsilonArcs, {kWord}, FSTFlagStateHasEpsilonArcs));
  EXPECT_FALSE(make(kQueryNoEpsilonArcs, {kEpsilon}));
  EXPECT_FALSE(make(kQueryFinal, {kWord}));
  // The parts of a query are alternatives: this state has no epsilon arc, but being final is
  // enough.
  EXPECT_TRUE(make(kQueryFinal | kQueryHasEpsilonArcs, {kWord}, FSTFlagStateIsFinal));

  // A label that a rewriting turns into epsilon counts as well.
  FSTStateDraft draft(make(kQueryAny, {kWord}));
  draft.Arcs()[0].input = FST_LABEL_EPSILON;
  EXPECT_TRUE(std::move(draft).Finish(kQueryHasEpsilonArcs));
}

TEST(FSTStateTest, PoolReusesBlocksAndKeepsFewLargeOnes) {
  const Ref<FSTStatePool> pool = FSTStatePool::Create(8);
  // The draft dies at the end of the line and its block returns to the pool. The pointer is only
  // compared afterwards, not followed.
  const FSTArc* before = FSTStateDraft(*pool, 0, 50).Arcs().data();
  EXPECT_EQ(FSTStateDraft(*pool, 0, 60).Arcs().data(), before);

  {
    std::vector<FSTState> states;
    for (StateId id = 0; id < 100; ++id) {
      FSTStateDraft draft(*pool, id);
      // State `id` gets id * 100 + 1 arcs, from 1 up to 9901, so the drafts must grow while they
      // are filled.
      for (std::uint32_t i = 0; i <= id * 100; ++i) draft.AddArc({id, i, i, 0});
      states.push_back(std::move(draft).Finish());
    }
    for (StateId id = 0; id < 100; ++id) {
      ASSERT_EQ(states[id].Arcs().size(), id * 100 + 1);
      ASSERT_EQ(states[id].Arcs().back(), (FSTArc{id, id * 100, id * 100, 0}));
    }
  }
  // The states held 495100 arcs at the same time, but the bound is 65536, so the pool can't have
  // kept all their blocks.
  EXPECT_LT(pool->IdleBytes(), 2u * 2 * 16384 * sizeof(FSTArc));
}

TEST(ArcTest, SumsAndShiftsSpareTheSpecialValues) {
  EXPECT_EQ(AddWeights(kWeightBlocked, -57), kWeightBlocked);
  // A sum stops one short of kWeightBlocked, so that adding never blocks an arc by accident.
  EXPECT_EQ(AddWeights(kWeightBlocked - 1, 57), kWeightBlocked - 1);
  EXPECT_EQ(AddWeights(std::numeric_limits<Weight>::min(), -1), std::numeric_limits<Weight>::min());
  for (const Label label : {0u, 0xFFFFFFFEu, 0xFFFFFFFFu}) EXPECT_EQ(ShiftLabel(label, 10), label);
  EXPECT_EQ(ShiftLabel(1, 10), 11u);
}

}  // namespace
}  // namespace tessal::fst
