/*
 * Checks FSTArcClosure on small networks, with and without a grammar that tells slots and tags
 * from other labels. Most tests hand a list of arcs to the Closure helper, which builds the
 * network, fetches state 0 through the operator and returns its arcs sorted, so that expectations
 * don't depend on the order in which ways are found. A state that can't be fetched and one without
 * arcs both come back as an empty list.
 */
#include "tessal/fst/views/arc_closure.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tessal/fst/flat.h"

namespace tessal::fst {
namespace {

constexpr Label kEps = FST_LABEL_EPSILON;
// All three labels carry the tag bit; only the answers of Grammar tell them apart. kRule is
// neither slot nor tag there.
constexpr Label kSlot = kLabelTagBit | 1;
constexpr Label kTag = kLabelTagBit | 2;
constexpr Label kRule = kLabelTagBit | 3;

class Grammar final : public GrammarInfo {
 public:
  std::uint32_t GetNbrRules() const override { return 0; }
  Rule GetRuleByIndex(std::uint32_t) const override { return {}; }
  std::uint32_t GetNbrRules2() const override { return 0; }
  Rule GetRule2ByIndex(std::uint32_t) const override { return {}; }
  std::optional<Activatable> FindActivatable(Label) const override { return {}; }
  std::optional<Slot> FindSlot(Label label) const override {
    return label == kSlot ? std::optional(Slot{0, kSlot, {}}) : std::nullopt;
  }
  bool IsTag(Label label) const override { return label == kTag; }
};

struct Arc {
  StateId from;
  FSTArc arc;
};

// State 0 is the start, states from 100 on are word boundaries.
std::vector<FSTArc> Closure(const std::vector<Arc>& arcs, const GrammarInfo* info = nullptr) {
  FSTFlatBuilder builder;
  builder.AddState(0, FSTFlagStateIsTagged);
  for (const StateId boundary : {100u, 101u}) builder.AddState(boundary, FSTFlagStateIsTagged);
  for (const Arc& arc : arcs) builder.AddArc(arc.from, arc.arc);
  builder.SetInitialState(0);
  FSTArcClosure closure(builder.Finish(), info);
  const FSTState state = closure.FetchState(0, kQueryAny);
  if (!state) return {};
  // The closure takes only the final flag over from the source, so the tagged flag that state 0
  // was given must be gone.
  EXPECT_EQ(state.flags() & FSTFlagStateIsTagged, 0u);
  std::vector<FSTArc> result(state.Arcs().begin(), state.Arcs().end());
  std::sort(result.begin(), result.end(), ArcOrder());
  return result;
}

using Arcs = std::vector<FSTArc>;

// Open ways form a stack, so the second arc from state 1 to 100 is followed first and gives 10 + 2
// = 12. The cheaper way of 11 has the same target and labels and is dropped.
TEST(FSTArcClosureTest, OneArcForEachBoundaryAndWord) {
  // Word 7 on two ways, the last arc of which is followed first; word 8 spelled with two arcs.
  EXPECT_EQ(Closure({{0, {1, 5, 7, 10}},
                     {0, {2, 6, kEps, 1}},
                     {1, {100, 5, kEps, 1}},
                     {1, {100, 6, kEps, 2}},
                     {2, {101, 5, 8, 3}},
                     {2, {100, 6, 9, 4}}}),
            (Arcs{{100, 7, 0, 12}, {101, 8, 0, 4}, {100, 9, 0, 5}}));
}

// State 0 has a single arc, so it is passed over together with its weight 1: the results cost 2
// and 3, not 3 and 4. The loop at state 1 carries a word's input label and adds nothing. State 0
// is tagged and thus a boundary like 100.
TEST(FSTArcClosureTest, LeadsBackToWhereItBegan) {
  EXPECT_EQ(
      Closure({{0, {1, 5, kEps, 1}}, {1, {1, 5, kEps, 1}}, {1, {0, 5, 7, 2}}, {1, {100, 5, 8, 3}}}),
      (Arcs{{0, 7, 0, 2}, {100, 8, 0, 3}}));
}

TEST(FSTArcClosureTest, PathsMayEndBetweenWords) {
  FSTFlatBuilder builder;
  builder.AddState(0, FSTFlagStateIsFinal, 4);
  builder.AddArc(0, {1, 5, 7, 1});
  // Final without being tagged is enough for a boundary. The closure stops here, and word 8 behind
  // it must not show up.
  builder.AddState(1, FSTFlagStateIsFinal);
  builder.AddArc(1, {2, 6, 8, 2});
  builder.AddState(2, FSTFlagStateIsTagged);
  builder.SetInitialState(0);
  FSTArcClosure closure(builder.Finish(), nullptr);
  const FSTState state = closure.FetchState(0, kQueryFinal);
  ASSERT_TRUE(state);
  EXPECT_EQ(state.finalWeight(), 4);
  ASSERT_EQ(state.Arcs().size(), 1u);
  EXPECT_EQ(state.Arcs()[0], (FSTArc{1, 7, 0, 1}));
}

// Adding 57 to kWeightBlocked - 1 must stop at kWeightBlocked - 1, or a way that is open would
// count as blocked. Word 8 vanishes because the only arc of state 2 is blocked, which ends the
// chain there.
TEST(FSTArcClosureTest, BlockedArcsBlockTheWay) {
  EXPECT_EQ(Closure({{0, {1, 5, 7, 57}},
                     {0, {2, 6, 8, 57}},
                     {1, {100, 5, kEps, kWeightBlocked}},
                     {1, {100, 6, kEps, kWeightBlocked - 1}},
                     {1, {101, 6, kEps, kWeightBlocked}},
                     {2, {3, 6, kEps, kWeightBlocked}},
                     {3, {100, 6, kEps, 0}}}),
            (Arcs{{100, 7, 0, kWeightBlocked - 1}}));
}

// Arcs to a boundary keep their weights 1 to 4. The loops at state 0 with a slot or rule label
// come out with weight 0 instead of 5 and 6, and the last loop, which has neither, is left out.
TEST(FSTArcClosureTest, TagsAndSlots) {
  const std::vector<Arc> arcs{{0, {100, kLabelNoInput, kSlot, 1}},
                              {0, {100, kLabelNoInput, kTag, 2}},
                              {0, {101, kLabelNoInput, kRule, 3}},
                              {0, {101, kEps, 4, 4}},
                              {0, {0, kLabelNoInput, kSlot, 5}},
                              {0, {0, kLabelNoInput, kRule, 6}},
                              {0, {0, 0, 0, 7}}};
  const Grammar info;
  Arcs expected{{100, kSlot, 0, 1}, {100, kEps, kTag, 2}, {101, kLabelNoInput, kRule, 3},
                {101, kEps, 4, 4},  {0, kSlot, 0, 0},     {0, kLabelNoInput, kRule, 0}};
  std::sort(expected.begin(), expected.end(), ArcOrder());
  EXPECT_EQ(Closure(arcs, &info), expected);
}

// What has no end in the network must have one here: cycles between boundaries, as chains and with
// choices, and a missing state.
TEST(FSTArcClosureTest, Ends) {
  // States 2 and 3 form a chain without an exit. The walk meets its landmark again and gives up
  // word 7, while word 8 is still found.
  EXPECT_EQ(Closure({{0, {1, 5, 7, 1}},
                     {0, {100, 5, 8, 1}},
                     {1, {2, 5, kEps, 1}},
                     {2, {3, 5, kEps, 1}},
                     {3, {2, 5, kEps, 1}}}),
            (Arcs{{100, 8, 0, 1}}));
  // Here the cycle has choices. State 1 is reached a second time with word 7 and weight 3, but
  // weight isn't part of the comparison, so it isn't expanded again.
  EXPECT_EQ(Closure({{0, {1, 5, 7, 1}},
                     {0, {100, 5, 8, 1}},
                     {1, {2, 5, kEps, 1}},
                     {1, {100, 5, kEps, 1}},
                     {2, {1, 5, kEps, 1}},
                     {2, {101, 5, kEps, 1}}}),
            (Arcs{{100, 7, 0, 2}, {101, 7, 0, 3}, {100, 8, 0, 1}}));
  // State 99 doesn't exist. That makes the whole closure of state 0 fail, not just this way.
  EXPECT_EQ(Closure({{0, {1, 5, 7, 1}}, {1, {99, 5, kEps, 1}}}), Arcs{});
}

// Many ways through few states: each pair of state and word is followed once.
TEST(FSTArcClosureTest, ManyWaysCostLittle) {
  std::vector<Arc> arcs;
  // Two arcs at each step make 2^60 ways, and keep the states from being passed over as a chain.
  // None has a word yet, so they all meet in one entry for each state.
  for (StateId i = 0; i < 60; ++i) {
    arcs.push_back({i, {i + 1, 5, kEps, 1}});
    arcs.push_back({i, {i + 1, 6, kEps, 1}});
  }
  arcs.push_back({60, {100, 5, 7, 1}});
  arcs.push_back({60, {101, 5, 7, 1}});
  EXPECT_EQ(Closure(arcs).size(), 2u);
}

}  // namespace
}  // namespace tessal::fst
