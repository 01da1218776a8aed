#include "tessal/fst/views/patched.h"

#include <gtest/gtest.h>

#include "tessal/fst/views/build.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// A graph, and the FST that patches make of it: every change is made on both.
class Patches {
 public:
  explicit Patches(std::uint32_t seed) : random_(seed) {
    const Ref<FSTFlat> base = MakeRandomFST(seed, CyclicFST());
    patched = base;
    for (StateId id = 0; id <= base->GetMaxStateId(); ++id) {
      if (const FSTState state = base->FetchState(id, kQueryAny)) PutState(state);
    }
    const FSTState initial = base->FetchState(base->GetInitialStateId(), kQueryAny);
    graph.AddState(initial.id(), initial.flags(), initial.finalWeight(), true);
    firstId_ = base->GetMaxStateId() + 1;
  }

  // Replaces some states, by deltas or whole, and adds others.
  void AddPatch() {
    constexpr StateId kNbrStates = 6;
    const auto patch = NewRef<FSTBuild>();
    std::vector<FSTPatched::Replacement> map;
    for (const StateId id : ids_) {
      const bool isLater = !map.empty() && map.back().state >= id;
      if (map.size() == 4 || isLater || !random_.Percent(30)) continue;
      map.push_back({id, static_cast<StateId>(map.size())});
    }
    const auto nbrReplaced = static_cast<StateId>(map.size());
    for (StateId k = nbrReplaced; k < kNbrStates; ++k) PutState(NewState(firstId_ + k));

    for (StateId k = 0; k < kNbrStates; ++k) {
      const StateId id = k < nbrReplaced ? map[k].state : firstId_ + k;
      const std::uint32_t flags = random_() & (FSTFlagStateIsFinal | FSTFlagStateIsTagged);
      const Weight weight = random_.Between(0, 9);
      patch->AddState(k, flags, weight, k == 0);
      if (k < nbrReplaced && random_.Percent(50)) {
        patch->AddArc(k, FSTPatched::kDeltaArc);
        const FSTState old = graph.FetchState(id, kQueryAny);
        const bool isFinal = (flags & FSTFlagStateIsFinal) != 0;
        graph.AddState(id, old.flags() | flags, isFinal ? weight : old.finalWeight());
      } else {
        graph.PutState(NewState(id));
        graph.AddState(id, flags, weight);
      }
      for (std::uint32_t n = random_() % 4; n != 0; --n) {
        const FSTArc arc{ids_[random_() % ids_.size()],
                         random_.Percent(20) ? FST_LABEL_EPSILON : random_() % 9, random_() % 5,
                         random_.Between(0, 9)};
        patch->AddArc(k, arc);
        graph.AddArc(id, arc);
      }
    }
    patched = NewRef<FSTPatched>(patched, patch, firstId_, map);
    firstId_ += kNbrStates;
  }

  FSTBuild graph;
  Ref<FST> patched;

 private:
  FSTState NewState(StateId id) { return FSTStateDraft(*graph.statePool(), id).Finish(); }
  void PutState(const FSTState& state) {
    graph.PutState(state);
    ids_.push_back(state.id());
  }

  TestRandom random_;
  std::vector<StateId> ids_;
  StateId firstId_;
};

TEST(FSTPatchedTest, IsTheChangedGraph) {
  for (std::uint32_t seed = 1; seed <= 100; ++seed) {
    Patches patches(seed);
    FSTBuild& graph = patches.graph;
    for (int layer = 0; layer < 3; ++layer) {
      patches.AddPatch();
      FST& patched = *patches.patched;
      ASSERT_EQ(DifferenceOf(graph, patched), "") << seed;
      patched.Reset();
      ASSERT_EQ(DifferenceOf(graph, patched), "") << seed;
      for (StateId id = 0; id <= patched.GetMaxStateId(); ++id) {
        const FSTState state = graph.FetchState(id, kQueryAny);
        if (!state) continue;
        ASSERT_EQ(patched.GetStateFlags(id), state.flags()) << seed << ' ' << id;
        ASSERT_EQ(patched.GetFinalStateWeight(id), graph.GetFinalStateWeight(id)) << seed;
        ASSERT_LE(state.Arcs().size(), patched.GetMaxBranchFactor()) << seed;
      }
    }
  }
}

TEST(FSTPatchedTest, RefusesAWrongMap) {
  const Ref<FSTFlat> base = MakeRandomFST(1, CyclicFST());
  const auto make = [&](std::vector<FSTPatched::Replacement> map) {
    NewRef<FSTPatched>(base, base, 100u, std::move(map));
  };
  EXPECT_THROW(make({{5, 0}, {4, 1}}), DataError);
  EXPECT_THROW(make({{5, 0}, {5, 1}}), DataError);
  EXPECT_THROW(make({{100, 0}}), DataError);
}

TEST(FSTPatchedTest, FetchesOnlyWhatIsAskedFor) {
  const auto base = NewRef<CountingFST>(MakeRandomFST(1, LargeFST()));
  const auto patch = NewRef<CountingFST>(MakeRandomFST(2, CyclicFST()));
  const StateId replaced = base->GetInitialStateId();
  const StateId by = patch->GetInitialStateId();
  FSTPatched patched(base, patch, base->GetMaxStateId() + 1, {{replaced, by}});
  patched.Reset();
  EXPECT_EQ(base->fetches + patch->fetches, 0u);
  EXPECT_TRUE(patched.FetchState(replaced, kQueryAny));
  EXPECT_EQ(base->fetches, 0u);
  EXPECT_EQ(patch->fetches, 1u);
}

}  // namespace
}  // namespace tessal::fst
