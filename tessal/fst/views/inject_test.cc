/*
 * Tests injection against plain substitution: random grammars are made once with marks and once
 * with holes, and the paths of the injected view must equal those that come from writing guest
 * paths over the marks. Smaller tests change instances and guests one call at a time, nest views
 * in each other, and count fetches. One guest changes its ids after Reset, which makes leftovers
 * of old numbers show as wrong paths.
 */
#include "tessal/fst/views/inject.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>

#include "tessal/fst/views/join_tags.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// Numbers its states in the order in which they are met, and anew after Reset.
class NumberedWhenMet final : public FST {
 public:
  explicit NumberedWhenMet(Ref<FST> source) : FST(source->kindId(), nullptr), source_(source) {}
  StateId GetInitialStateId() override { return IdOf(source_->GetInitialStateId()); }
  FSTState FetchState(StateId id, FSTQuery query) override {
    if (id >= met_.size()) return {};
    FSTStateDraft draft(source_->FetchState(met_[id], kQueryAny));
    draft.SetId(id);
    for (FSTArc& arc : draft.Arcs()) arc.target = IdOf(arc.target);
    return std::move(draft).Finish(query);
  }
  // Three entries for the same state: the search in IdOf stops at the first, so the initial state
  // stays 0, but the next state met gets 3 where it had 1 before. A stale id 1 thus shows the
  // initial state instead of failing.
  void Reset() override { met_.assign(3, source_->GetInitialStateId()); }

 private:
  StateId IdOf(StateId state) {
    const auto found = std::find(met_.begin(), met_.end(), state);
    if (found != met_.end()) return static_cast<StateId>(found - met_.begin());
    met_.push_back(state);
    return static_cast<StateId>(met_.size() - 1);
  }
  Ref<FST> source_;
  std::vector<StateId> met_;
};

constexpr Label kSlotMark = 900;                 // + group: an arc where a guest belongs
constexpr Label kSlotLabel = kLabelTagBit | 70;  // + group

struct SlotArc {
  StateId from;
  FSTArc arc;
  std::uint32_t group;
};

// A random grammar, once with marked arcs in its slots, and once with holes.
struct Host {
  explicit Host(std::uint32_t seed) {
    RandomFSTOptions options = AcyclicFST();
    options.nbrStates = 8;
    const Ref<FSTFlat> whole = MakeRandomFST(seed, options);
    TestRandom random(seed);
    FSTFlatBuilder marked;
    FSTFlatBuilder holes;
    for (StateId id = 0; id <= whole->GetMaxStateId(); ++id) {
      const FSTState state = whole->FetchState(id, kQueryAny);
      if (!state) continue;
      marked.AddState(id, state.flags(), state.finalWeight());
      holes.AddState(id, state.flags(), state.finalWeight());
      for (FSTArc arc : state.Arcs()) {
        if (!random.Percent(35)) {
          marked.AddArc(id, arc);
          holes.AddArc(id, arc);
          continue;
        }
        const std::uint32_t group = random() % 3;
        // Marked on both sides, so that Substitute can find the slot in the output as well, where
        // its position may differ.
        arc.input = arc.output = kSlotMark + group;
        marked.AddArc(id, arc);
        slots.push_back({id, arc, group});
      }
    }
    marked.SetInitialState(whole->GetInitialStateId());
    holes.SetInitialState(whole->GetInitialStateId());
    withMarks = marked.Finish();
    withHoles = holes.Finish();
  }
  Ref<FSTFlat> withMarks;
  Ref<FSTFlat> withHoles;
  std::vector<SlotArc> slots;
};

using Paths = std::vector<FSTPath>;

// Writes the paths of the guests in the place of the marks.
Paths Substitute(Paths paths, const Paths (&guests)[3]) {
  // Works off a stack of paths: the first mark of a path is replaced by each guest path in turn
  // and the results go back on the stack, until no mark is left. Two marks with 3 guest paths each
  // give 9 paths; a guest without paths makes the path vanish.
  Paths result;
  while (!paths.empty()) {
    // Taken out into an object of its own, because emplace_back below can move the elements of
    // `paths`.
    const FSTPath path = std::move(paths.back());
    paths.pop_back();
    const auto at = std::find_if(path.input.begin(), path.input.end(),
                                 [](Label label) { return label >= kSlotMark; });
    if (at == path.input.end()) {
      result.push_back(path);
      continue;
    }
    const auto before = at - path.input.begin();
    const auto outputBefore =
        std::find(path.output.begin(), path.output.end(), *at) - path.output.begin();
    for (const FSTPath& guest : guests[*at - kSlotMark]) {
      FSTPath& next = paths.emplace_back(path);
      const auto put = [](std::vector<Label>& into, std::ptrdiff_t place,
                          const std::vector<Label>& from) {
        // Turns {4, 901, 6} and a guest path {7, 8} into {4, 7, 8, 6}.
        into.erase(into.begin() + place);
        into.insert(into.begin() + place, from.begin(), from.end());
      };
      put(next.input, before, guest.input);
      put(next.output, outputBefore, guest.output);
      next.weight += guest.weight;
    }
  }
  std::sort(result.begin(), result.end());
  return result;
}

constexpr std::size_t kAnyLength = 1000;

TEST(FSTInjectTest, IsSubstitution) {
  RandomFSTOptions options = AcyclicFST();
  options.nbrStates = 4;
  // Final weights other than 0 have to turn up on the way to the exit.
  options.maxFinalWeight = 7;
  std::size_t nbrSubstituted = 0;
  for (std::uint32_t seed = 1; seed <= 150; ++seed) {
    const Host host(seed);
    FSTInject inject(host.withHoles, 3, 11);
    std::uint32_t nbrInstances[3] = {};
    for (const SlotArc& slot : host.slots) ++nbrInstances[slot.group];
    for (std::uint32_t group = 0; group < 3; ++group) {
      inject.InitializeGroup(group, FST_LABEL_EPSILON, kSlotLabel + group, nbrInstances[group]);
    }
    for (const SlotArc& slot : host.slots) {
      // Hands out the numbers from the top: a group with 3 slots gets 2, 1 and 0.
      inject.InitializeGroupInstance(slot.group, --nbrInstances[slot.group], slot.from,
                                     slot.arc.target, slot.arc.weight);
    }
    // Group 2 stays empty.
    Paths guests[3];
    for (std::uint32_t group = 0; group < 2; ++group) {
      Ref<FST> guest = MakeRandomFST(seed * 3 + group, options);
      guests[group] = ListPaths(*guest, kAnyLength);
      for (FSTPath& path : guests[group]) {
        // Does by hand what the label map passed to SetGroupFst does: input 2 becomes 98, the
        // entry at index 2 of the table, and outputs grow by 50. The slot's label comes first
        // because it stands on the arc into the guest.
        for (Label& label : path.input) label = 100 - label;
        for (Label& label : path.output) label += 50;
        path.output.insert(path.output.begin(), kSlotLabel + group);
      }
      // Wrapped after its paths were listed, and only in one group, so both a fixed and a changing
      // numbering are covered.
      if (group == 1) guest = NewRef<NumberedWhenMet>(guest);
      inject.SetGroupFst(group, guest, kNoState, {{100, 99, 98, 97, 96, 95}, 50, 1000});
    }
    const Paths marked = ListPaths(*host.withMarks, kAnyLength);
    const Paths expected = Substitute(marked, guests);
    nbrSubstituted += expected.size();
    ASSERT_EQ(ListPaths(inject, kAnyLength), expected) << seed;
    inject.Reset();
    ASSERT_EQ(ListPaths(inject, kAnyLength), expected) << seed;

    inject.ClearGroupFst(0);
    guests[0].clear();
    ASSERT_EQ(ListPaths(inject, kAnyLength), Substitute(marked, guests)) << seed;
  }
  EXPECT_GT(nbrSubstituted, 2000u);
}

Ref<FSTFlat> Word(Label word) {
  FSTFlatBuilder builder;
  builder.AddArc(0, {1, word, word, 0});
  builder.AddState(1, FSTFlagStateIsFinal);
  // No arc leads to state 2. It is for tests that enter the guest elsewhere than at its initial
  // state.
  builder.AddArc(2, {1, word + 1, word + 1, 0});
  builder.SetInitialState(0);
  return builder.Finish();
}

TEST(FSTInjectTest, InstancesCanBeChanged) {
  FSTFlatBuilder builder;
  builder.AddState(0);
  builder.AddState(1, FSTFlagStateIsFinal);
  builder.SetInitialState(0);
  FSTInject inject(builder.Finish(), 1, 0);
  EXPECT_EQ(inject.GetMaxStateId(), 1u);
  inject.InitializeGroup(0, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 2);
  inject.InitializeGroupInstance(0, 0, 0, 1, 5);
  inject.SetGroupFst(0, Word(3), kNoState, {});
  const auto path = [](Label word, std::int64_t weight) { return FSTPath{{word}, {word}, weight}; };
  EXPECT_EQ(ListPaths(inject, 9), Paths{path(3, 5)});
  inject.UpdateGroupInstanceWeight(0, 0, 8);
  EXPECT_EQ(ListPaths(inject, 9), Paths{path(3, 8)});
  inject.InitializeGroupInstance(0, 0, 0, 1, 9);  // once more, and it is still one
  inject.InitializeGroupInstance(0, 1, 1, 1, 1);
  // Instance 1 now runs from state 1 back to it, so paths could go round again; length 1 leaves
  // just the plain one.
  EXPECT_EQ(ListPaths(inject, 1), Paths{path(3, 9)});
  // Moves instance 1 to the entry state that instance 0 has, so both show the guest side by side,
  // with weights 1 and 9.
  inject.InitializeGroupInstance(0, 1, 0, 1, 1);
  EXPECT_EQ(ListPaths(inject, 9), (Paths{path(3, 1), path(3, 9)}));
  inject.SetGroupFst(0, Word(3), 2, {});  // entered at another state
  EXPECT_EQ(ListPaths(inject, 9), (Paths{path(4, 1), path(4, 9)}));
  FSTFlatBuilder loops;
  // Three loops and the exit arc make 4 arcs, more than the 2 entry arcs of the host, so this
  // guest decides the largest branch factor.
  loops.AddState(0, FSTFlagStateIsFinal, 5);
  for (const Label word : {5u, 6u, 7u}) loops.AddArc(0, {0, word, word, 0});
  loops.SetInitialState(0);
  FSTFlatBuilder nothing;
  nothing.AddState(0, FSTFlagStateIsFinal);
  nothing.SetInitialState(0);
  for (const Ref<FSTFlat>& guest : {Word(3), loops.Finish(), nothing.Finish()}) {
    inject.SetGroupFst(0, guest, kNoState, {});
    inject.FetchState(0, kQueryAny);  // numbers the states of the guest
    for (StateId id = 0; id <= inject.GetMaxStateId(); ++id) {
      const FSTState state = inject.FetchState(id, kQueryAny);
      if (!state) continue;
      EXPECT_EQ(inject.GetStateFlags(id), state.flags());
      EXPECT_EQ(state.finalWeight(), 0);
      EXPECT_EQ(inject.GetFinalStateWeight(id), state.IsFinal() ? 0 : kWeightBlocked);
      EXPECT_LE(state.Arcs().size(), inject.GetMaxBranchFactor());
    }
  }
  inject.InitializeGroup(0, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 1);
  // The guest is still set, but the group's one instance has no entry state yet.
  EXPECT_EQ(ListPaths(inject, 9), Paths{});

  EXPECT_THROW(inject.SetGroupFst(1, {}, kNoState, {}), ArgError);
  EXPECT_THROW(inject.UpdateGroupInstanceWeight(0, 1, 0), ArgError);
  inject.InitializeGroupInstance(0, 0, 0, 1, 5);
  inject.SetGroupFst(0, Word(3), kNoState, {{0, 1, 2}, 0, 0});
  // Word 3 lies past the end of the table of 3 units; this shows only when the state is fetched.
  EXPECT_THROW(ListPaths(inject, 9), InconsistentError);
}

// A phone book in hundreds of places may have more states than there are ids. Whoever stands around
// it would have to walk through all of them to find a free one.
TEST(FSTInjectTest, KnowsItsLargestIdWithAnyNumberOfGuests) {
  Ref<FST> guest = NewRef<FSTJoinTags>(Word(3), [](Label) { return std::nullopt; });
  for (int depth = 0; depth != 3; ++depth) {
    const auto inject = NewRef<FSTInject>(Word(1), 1, 0);
    inject->InitializeGroup(0, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 300);
    for (std::uint32_t i = 0; i != 300; ++i) inject->InitializeGroupInstance(0, i, 0, 1, 0);
    inject->SetGroupFst(0, guest, kNoState, {});
    // Each round puts the last view into 300 places, so after three rounds the innermost guest
    // occurs 27 million times. kNoState would mean that the largest id is unknown.
    EXPECT_NE(inject->GetMaxStateId(), kNoState) << depth;
    guest = inject;
  }
}

TEST(FSTInjectTest, FetchesOnlyWhatIsAskedFor) {
  const auto host = NewRef<CountingFST>(MakeRandomFST(1, LargeFST()));
  const auto guest = NewRef<CountingFST>(MakeRandomFST(2, LargeFST()));
  const StateId initial = host->GetInitialStateId();
  FSTInject inject(host, 1, 0);
  inject.InitializeGroup(0, FST_LABEL_EPSILON, kSlotLabel, 2);
  inject.InitializeGroupInstance(0, 0, initial, initial, 0);
  inject.InitializeGroupInstance(0, 1, initial, initial, 0);
  inject.SetGroupFst(0, guest, kNoState, {{}, 5, 5});
  inject.Reset();
  EXPECT_EQ(host->resets, 1u);
  EXPECT_EQ(guest->resets, 1u);
  EXPECT_EQ(host->fetches + guest->fetches, 0u);
  const FSTState entry = inject.FetchState(inject.GetInitialStateId(), kQueryHasEpsilonArcs);
  EXPECT_EQ(host->fetches, 1u);
  EXPECT_EQ(guest->fetches, 0u);
  for (const FSTArc& arc : entry.EpsilonArcs()) {
    if (arc.output != kSlotLabel) continue;
    // Both instances lead to the same guest state, but each has its own id for it, so it is
    // fetched twice.
    EXPECT_TRUE(inject.FetchState(arc.target, kQueryAny));
  }
  EXPECT_EQ(host->fetches, 1u);
  EXPECT_EQ(guest->fetches, 2u);
}

}  // namespace
}  // namespace tessal::fst
