#include "tessal/fst/views/partial.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <map>
#include <new>
#include <numeric>
#include <vector>

#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

struct Change {
  std::uint32_t cleared;
  std::uint32_t set;
  bool isClosed;
};

// The same changes made on a copy of the whole FST.
Ref<FSTFlat> Rebuild(FSTFlat& source, const std::map<StateId, Change>& changes,
                     const std::vector<StateId>& initial) {
  FSTFlatBuilder builder;
  for (StateId id = 0; id <= source.GetMaxStateId(); ++id) {
    const FSTState state = source.FetchState(id, kQueryAny);
    if (!state) continue;
    const auto change = changes.find(id);
    if (change == changes.end()) {
      builder.AddState(state);
      continue;
    }
    builder.AddState(id, (state.flags() & ~change->second.cleared) | change->second.set,
                     state.IsFinal() ? state.finalWeight() : 0);
    if (change->second.isClosed) continue;
    for (const FSTArc& arc : state.Arcs()) builder.AddArc(id, arc);
  }
  if (initial.size() == 1) {
    builder.SetInitialState(initial[0]);
  } else {
    const StateId start = source.GetMaxStateId() + 1;
    builder.SetInitialState(start);
    for (const StateId id : initial) {
      builder.AddArc(start, {id, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
    }
  }
  return builder.Finish();
}

std::vector<StateId> StatesOf(FST& fst) {
  std::vector<StateId> states;
  for (StateId id = 0; id <= fst.GetMaxStateId(); ++id) {
    if (fst.FetchState(id, kQueryAny)) states.push_back(id);
  }
  return states;
}

TEST(FSTPartialTest, IsTheChangedGraph) {
  RandomFSTOptions options = CyclicFST();
  options.flags = FSTFlagStateIsTagged;
  options.maxFinalWeight = 9;
  for (std::uint32_t seed = 1; seed <= 100; ++seed) {
    TestRandom random(seed);
    const Ref<FSTFlat> source = MakeRandomFST(seed, options);
    const std::vector<StateId> states = StatesOf(*source);
    FSTPartial partial(source);
    std::map<StateId, Change> changes;
    for (int i = 0; i < 8; ++i) {
      const Change kinds[] = {{FSTFlagStateIsFinal, 0, true},
                              {0, FSTFlagStateIsFinal, true},
                              {0, 0, false},
                              {FSTFlagStateIsTagged, FSTFlagStateIsFinal, false}};
      const StateId id = states[random() % states.size()];
      const Change change = kinds[random() % 4];
      partial.ModifyState(id, change.cleared, change.set, change.isClosed);
      changes[id] = change;  // replaces the one before
    }
    const StateId own = source->GetInitialStateId();
    ASSERT_EQ(DifferenceOf(*Rebuild(*source, changes, {own}), partial), "") << seed;

    const StateId other = states[random() % states.size()];
    const StateId third = states[random() % states.size()];
    if (other == own || third == own || other == third) continue;
    partial.AddInitialStates(std::vector{other});
    ASSERT_EQ(partial.GetInitialStateId(), other) << seed;
    partial.AddInitialStates(std::vector{third, other});
    ASSERT_EQ(DifferenceOf(*Rebuild(*source, changes, {other, third}), partial), "") << seed;
    partial.SetKeepsInitialState(true);
    partial.Reset();  // keeps all that was set
    ASSERT_EQ(DifferenceOf(*Rebuild(*source, changes, {own, other, third}), partial), "") << seed;
    for (const StateId id : StatesOf(partial)) {
      const FSTState state = partial.FetchState(id, kQueryAny);
      ASSERT_EQ(partial.GetStateFlags(id), state.flags()) << seed;
      ASSERT_EQ(bool{partial.FetchState(id, kQueryFinal)}, state.IsFinal()) << seed;
      ASSERT_EQ(partial.GetFinalStateWeight(id),
                state.IsFinal() ? state.finalWeight() : kWeightBlocked)
          << seed;
    }
    partial.ClearInitialStates();
    partial.ClearModifiedStates();
    ASSERT_EQ(DifferenceOf(*source, partial), "") << seed;
  }
}

TEST(FSTPartialTest, AddsAllInitialStatesOrNone) {
  const Ref<FSTFlat> source = MakeRandomFST(1, LargeFST());
  FSTPartial partial(source);
  std::vector<StateId> states(1000);
  std::iota(states.begin(), states.end(), 0);
  bool isDone = false;
  for (std::size_t count = 0; !isDone; ++count) {
    testing::FailGlobalAfter(count);
    try {
      partial.AddInitialStates(states);
      isDone = true;
    } catch (const std::bad_alloc&) {
    }
    testing::FailGlobalAfter(SIZE_MAX);
    if (!isDone) {
      ASSERT_EQ(partial.GetInitialStateId(), source->GetInitialStateId()) << count;
    }
  }
}

class WithoutMaxStateId final : public FSTUnaryOperator {
 public:
  explicit WithoutMaxStateId(Ref<FST> source) : FSTUnaryOperator(source->kindId(), source) {}
  FSTState FetchState(StateId id, FSTQuery query) override {
    return source().FetchState(id, query);
  }
  StateId GetMaxStateId() override { return kNoState; }
};

TEST(FSTPartialTest, BeginsAboveStatesThatOnlyAddedOnesLeadTo) {
  FSTFlatBuilder builder;
  builder.AddState(0, FSTFlagStateIsFinal);
  builder.SetInitialState(0);
  builder.AddArc(1, {5, 5, 5, 0});
  builder.AddArc(2, {3, 6, 6, 0});
  for (const StateId last : {3u, 5u}) builder.AddState(last, FSTFlagStateIsFinal);
  FSTPartial partial(NewRef<WithoutMaxStateId>(builder.Finish()));
  partial.SetKeepsInitialState(true);
  partial.AddInitialStates(std::vector{0u});
  EXPECT_EQ(partial.GetInitialStateId(), 0u) << "there is only one";
  for (const auto& [added, start] : {std::pair(2u, 4u), {1u, 6u}}) {
    partial.AddInitialStates(std::vector{added});
    EXPECT_EQ(partial.GetInitialStateId(), start);
  }
  EXPECT_EQ(partial.GetMaxBranchFactor(), 3u);

  // The start of the source may be blocked, too.
  EXPECT_TRUE(partial.FetchState(0, kQueryAny).IsFinal());
  partial.SetBlocksStart(true);
  EXPECT_FALSE(partial.FetchState(0, kQueryAny).IsFinal());
  partial.SetBlocksStart(false);
  EXPECT_TRUE(partial.FetchState(0, kQueryAny).IsFinal());
}

TEST(FSTPartialTest, LeavesThePauseWherePathsEnd) {
  constexpr FSTArc kPause{1, 0, 0, 0};
  FSTFlatBuilder builder;
  builder.AddArc(0, {1, 5, 5, 0});
  builder.AddState(1, 0, kWeightBlocked);  // as many FSTs say of states that aren't final
  builder.AddArc(1, {2, 6, 6, 0});
  builder.AddArc(1, {1, 0, 7, 0});
  builder.AddArc(1, kPause);
  builder.SetInitialState(0);
  FSTPartial partial(builder.Finish());
  partial.ModifyState(1, 0, FSTFlagStateIsFinal, true);
  const FSTState end = partial.FetchState(1, kQueryAny);
  ASSERT_EQ(end.Arcs().size(), 1u);
  EXPECT_EQ(end.Arcs()[0], kPause);
  EXPECT_EQ(end.finalWeight(), 0);
  partial.ModifyState(1, FSTFlagStateIsFinal, 0, true);
  EXPECT_TRUE(partial.FetchState(1, kQueryAny).Arcs().empty());
}

TEST(FSTPartialTest, TellsWhatWasModified) {
  FSTPartial partial(MakeRandomFST(1, CyclicFST()));
  constexpr std::uint32_t kFinal = FSTFlagStateIsFinal;
  EXPECT_FALSE(partial.CheckFlagsOfModifiedState(3, 0, 0, false, false));
  partial.ModifyState(3, kFinal, 0, true);
  EXPECT_TRUE(partial.CheckFlagsOfModifiedState(3, 0, 0, true, false));
  EXPECT_TRUE(partial.CheckFlagsOfModifiedState(3, kFinal, 0, false, false));
  EXPECT_FALSE(partial.CheckFlagsOfModifiedState(3, 0, kFinal, false, false));
  EXPECT_FALSE(partial.CheckFlagsOfModifiedState(3, 0, 0, false, true));
  partial.ModifyState(3, 0, 0, false);
  EXPECT_TRUE(partial.CheckFlagsOfModifiedState(3, 0, 0, false, false));
  EXPECT_FALSE(partial.CheckFlagsOfModifiedState(3, 0, 0, true, false));
  partial.AddInitialStates(std::vector<StateId>{3, 4});
  EXPECT_TRUE(partial.CheckFlagsOfModifiedState(3, 0, 0, false, true));
  EXPECT_TRUE(partial.CheckFlagsOfModifiedState(4, 0, 0, false, true));
  EXPECT_FALSE(partial.CheckFlagsOfModifiedState(4, 0, 0, false, false));
}

TEST(FSTPartialTest, ChangesFetchNothing) {
  const auto source = NewRef<CountingFST>(MakeRandomFST(1, LargeFST()));
  FSTPartial partial(source);
  for (StateId id = 0; id < 1000; ++id) partial.ModifyState(id, FSTFlagStateIsFinal, 0, true);
  partial.AddInitialStates(std::vector<StateId>{7, 8, 9});
  partial.Reset();
  EXPECT_EQ(partial.FetchState(partial.GetInitialStateId(), kQueryAny).Arcs().size(), 3u);
  EXPECT_EQ(source->fetches, 0u);
  partial.FetchState(8, kQueryAny);
  EXPECT_EQ(source->fetches, 1u);
}

// A search asks for the initial state in every frame.
TEST(FSTPartialTest, FindsInitialStatesWithoutAllocatingMemory) {
  FSTPartial partial(MakeRandomFST(1, CyclicFST()));
  partial.AddInitialStates(std::vector<StateId>{1, 2});
  std::size_t before = 0;
  for (int round = 0; round < 2; ++round) {
    before = testing::GlobalAllocations();
    EXPECT_EQ(partial.FetchState(partial.GetInitialStateId(), kQueryAny).Arcs().size(), 2u);
  }
  EXPECT_EQ(testing::GlobalAllocations(), before);
}

}  // namespace
}  // namespace tessal::fst
