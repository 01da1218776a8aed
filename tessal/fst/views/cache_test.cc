/*
 * Compares cached fetches with those of the source and counts how many reach the source, which
 * tells hits from misses where the answers are equal. The first tests cover purging, size limits
 * and Reset on a fixed source. The later ones change the source under a cache that keeps its
 * states, and let the source call back into the cache in the middle of a fetch.
 */
#include "tessal/fst/views/cache.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tessal/fst/views/inject.h"
#include "tessal/fst/views/partial.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// The counter sits between the cache and the source, so reading `source` directly, as for expected
// values, leaves `fetches` untouched. The members are declared in the order in which the
// constructor needs them.
struct Cached {
  Cached(std::uint32_t seed, std::uint32_t size)
      : source(MakeRandomFST(seed, CyclicFST())),
        counted(NewRef<CountingFST>(source)),
        cache(NewRef<FSTCache>(counted, size)) {}
  Ref<FSTFlat> source;
  Ref<CountingFST> counted;
  Ref<FSTCache> cache;
};

TEST(FSTCacheTest, AnswersLikeItsSource) {
  // Size 0 bypasses the cache, 1 and 2 both give generations of one state, and 5 gives two.
  for (const std::uint32_t size : {0u, 1u, 2u, 5u, 100u}) {
    const Cached c(size + 1, size);
    ASSERT_EQ(DifferenceOf(*c.source, *c.cache), "") << size;
    TestRandom random(size);
    std::vector<FSTState> held;
    for (int step = 0; step < 2000; ++step) {
      const StateId id = random() % 16;
      const FSTQuery query = 1 + random() % 15;
      const FSTState expected = c.source->FetchState(id, query);
      const FSTState state = c.cache->FetchState(id, query);
      ASSERT_EQ(bool{state}, bool{expected}) << size << ' ' << id << ' ' << query;
      if (!state) continue;
      ASSERT_EQ(state.id(), id);
      ASSERT_TRUE(std::ranges::equal(state.Arcs(), expected.Arcs()));
      held.push_back(state);
      if (random.Percent(2)) c.cache->Purge();
    }
  }
}

TEST(FSTCacheTest, WhatWasJustAddedSurvivesThePurge) {
  const Cached c(1, 4);
  const StateId initial = c.source->GetInitialStateId();
  c.cache->Add(initial);
  c.cache->Purge();
  EXPECT_EQ(c.counted->fetches, 1u);
  EXPECT_TRUE(c.cache->FetchState(initial, kQueryAny));
  EXPECT_EQ(c.counted->fetches, 1u);
  // It was asked for since the purge, so it stays once more, and then no longer.
  c.cache->Purge();
  EXPECT_EQ(c.cache->GetStateFlags(initial), c.source->GetStateFlags(initial));
  EXPECT_EQ(c.counted->fetches, 1u);
  c.cache->Purge();
  // One purge only moves the state into the old generation; the second one in a row drops it.
  c.cache->Purge();
  EXPECT_TRUE(c.cache->FetchState(initial, kQueryAny));
  EXPECT_EQ(c.counted->fetches, 2u);
}

TEST(FSTCacheTest, HoldsNoMoreThanItsSize) {
  const Cached c(2, 6);
  std::vector<StateId> ids;
  for (StateId id = 0; id < 16; ++id) {
    if (c.source->FetchState(id, kQueryAny)) ids.push_back(id);
  }
  ASSERT_GT(ids.size(), 10u);
  for (const StateId id : ids) c.cache->Add(id);
  c.counted->fetches = 0;
  // With 13 ids the young generation holds the last one and the old one the three before it; going
  // backwards moves two of those over and fills the young one without starting another.
  for (auto id = ids.rbegin(); id != ids.rbegin() + 3; ++id) c.cache->Add(*id);
  EXPECT_EQ(c.counted->fetches, 0u);
  for (const StateId id : ids) c.cache->Add(id);
  EXPECT_GE(c.counted->fetches, ids.size() - 6);

  c.cache->Resize(100);
  for (const StateId id : ids) c.cache->Add(id);
  c.counted->fetches = 0;
  for (const StateId id : ids) c.cache->Add(id);
  EXPECT_EQ(c.counted->fetches, 0u);
  // More than two states are held, so all of them go. A generation then has room for one, and
  // walking distinct ids in order misses each time.
  c.cache->Resize(2);
  for (const StateId id : ids) c.cache->Add(id);
  EXPECT_EQ(c.counted->fetches, ids.size());
}

TEST(FSTCacheTest, ResetDropsStatesUnlessTheyAreKept) {
  const Cached c(3, 100);
  const StateId initial = c.source->GetInitialStateId();
  c.cache->Add(initial);
  c.cache->Reset();
  c.cache->Add(initial);
  EXPECT_EQ(c.counted->fetches, 2u);
  EXPECT_EQ(c.counted->resets, 1u);
  // Switching on counts as a change and resets once, hence the third fetch; switching on again
  // below does nothing.
  c.cache->SetKeepsStates(true);
  c.cache->Add(initial);
  EXPECT_EQ(c.counted->fetches, 3u);
  c.counted->resets = 0;
  c.cache->SetKeepsStates(true);
  c.cache->Reset();
  c.cache->Add(initial);
  EXPECT_EQ(c.counted->fetches, 3u);
  EXPECT_EQ(c.counted->resets, 0u);
}

// A grammar whose states are kept is restricted for one utterance.
TEST(FSTCacheTest, ShowsNoStatesOfASourceThatHasChanged) {
  const Ref<FSTFlat> source = MakeRandomFST(5, CyclicFST());
  const auto partial = NewRef<FSTPartial>(source);
  FSTCache cache(partial, 100, true);
  ASSERT_EQ(DifferenceOf(*source, cache), "");

  cache.SetKeepsStates(false);
  partial->ModifyState(source->GetInitialStateId(), 0, FSTFlagStateIsFinal, true);
  // Works because keeping is off. The states cached by the first comparison would otherwise still
  // be shown.
  cache.Reset();
  ASSERT_EQ(DifferenceOf(*partial, cache), "");

  partial->ClearModifiedStates();
  cache.SetKeepsStates(true);
  cache.Reset();
  EXPECT_EQ(DifferenceOf(*source, cache), "");
}

// The virtual start of the partial FST has the id that the first state of the guest gets.
TEST(FSTCacheTest, LetsTheSourceNumberItsStatesAnewAfterAChange) {
  const auto host = MakeRandomFST(6, AcyclicFST());
  const auto inject = NewRef<FSTInject>(host, 1, 0);
  const StateId initial = host->GetInitialStateId();
  const StateId next = host->FetchState(initial, kQueryAny).Arcs()[0].target;
  inject->InitializeGroup(0, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 1);
  inject->InitializeGroupInstance(0, 0, initial, next, 0);
  const auto partial = NewRef<FSTPartial>(inject);
  partial->SetKeepsInitialState(true);
  partial->AddInitialStates(std::vector{next});
  FSTCache cache(partial, 1000, true);
  ASSERT_EQ(DifferenceOf(*partial, cache), "");

  cache.SetKeepsStates(false);
  // The cache still holds the virtual start under its old id here; switching keeping on drops it
  // and resets the source before anything is fetched.
  inject->SetGroupFst(0, MakeRandomFST(7, AcyclicFST()), kNoState, {});
  cache.SetKeepsStates(true);
  cache.Reset();
  const std::vector<FSTPath> paths = ListPaths(cache, 20);
  partial->Reset();
  EXPECT_EQ(paths, ListPaths(*partial, 20));
}

// Computes each state with the help of others, which it fetches through the cache above it.
class Recursive final : public FSTUnaryOperator {
 public:
  explicit Recursive(Ref<FST> source) : FSTUnaryOperator(source->kindId(), source) {}
  FSTState FetchState(StateId id, FSTQuery query) override {
    // On an empty cache, asking for state 0 with a largest id of 3 fetches 3, 2 and 1 to the end
    // first, and each purges while the outer FetchAny calls are still waiting.
    if (id + 1 <= source().GetMaxStateId()) cache->FetchState(id + 1, kQueryAny);
    cache->Purge();
    return source().FetchState(id, query);
  }
  FSTCache* cache = nullptr;
};

TEST(FSTCacheTest, TheSourceMayFetchThroughTheCache) {
  const Ref<FSTFlat> flat = MakeRandomFST(4, CyclicFST());
  for (const std::uint32_t size : {1u, 4u, 100u}) {
    const auto source = NewRef<Recursive>(flat);
    const auto cache = NewRef<FSTCache>(source, size);
    source->cache = cache.get();
    ASSERT_EQ(DifferenceOf(*flat, *cache), "") << size;
  }
}

}  // namespace
}  // namespace tessal::fst
