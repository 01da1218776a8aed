/*
 * Runs both passes of FSTUnitExpand over small networks and checks which neighbours each unit
 * gets. Dictionary numbers the contexts that it is asked for, so that the input label of an
 * expanded arc can be turned back into left unit, centre, right unit and position. Expansion keeps
 * the order that the operator needs: walk through all states, StartExpansion, then fetch.
 */
#include "tessal/fst/operators/unit_expand.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <set>

#include "tessal/fst/depth_first.h"
#include "tessal/fst/flat.h"

namespace tessal::fst {
namespace {

using Unit = std::uint16_t;
// Above all units in the networks, so that they can't be mixed up with real neighbours in a key.
constexpr Unit kFinal = 300;
constexpr Unit kNeutral = 301;
constexpr Label kEps = FST_LABEL_EPSILON;

// Entry n below 10 is unit n without context; entry 10 has no unit.
class Dictionary final : public ContextUnits {
 public:
  using Key = std::array<Unit, 4>;

  Unit GetCentreUnit(std::uint32_t entry) const override {
    if (entry < 10) return static_cast<Unit>(entry);
    // Entries from 11 on are contexts made earlier, whose centre is the second number of the key.
    // An entry beyond the last key has no unit.
    return entry > 10 && entry - 11 < keys_.size() ? keys_[entry - 11][1] : kNoPhone;
  }
  Unit GetContextUnitEntry(Unit left, Unit centre, Unit right, PhonePosition position) override {
    // Added first and then searched from the front, so the search always finds something, and a
    // key that was there before keeps its number: A, A, B get 11, 11, 13.
    keys_.push_back({left, centre, right, position});
    return static_cast<Unit>(std::ranges::find(keys_, keys_.back()) - keys_.begin() + 11);
  }
  // Throws for a label below 11, that is, for an arc that was left without context.
  const Key& KeyOf(Label entry) const { return keys_.at(entry - 11); }

 private:
  std::vector<Key> keys_;
};

struct Arc {
  StateId from;
  FSTArc arc;
};

// States from 100 on are word boundaries; 199 is the last state.
Ref<FST> Network(const std::vector<Arc>& arcs) {
  FSTFlatBuilder builder;
  for (const Arc& arc : arcs) {
    // A state may come up many times, but its flags depend on its number alone, so each call says
    // the same.
    for (const StateId id : {arc.from, arc.arc.target}) {
      builder.AddState(
          id, (id >= 100 ? FSTFlagStateIsTagged : 0) | (id == 199 ? FSTFlagStateIsFinal : 0));
    }
    builder.AddArc(arc.from, arc.arc);
  }
  builder.SetInitialState(0);
  return builder.Finish();
}

class Expansion {
 public:
  explicit Expansion(const std::vector<Arc>& arcs, std::uint32_t mode = 0)
      : expand_(Network(arcs), units_, kFinal, kNeutral, mode) {
    FSTCount(expand_);
    expand_.StartExpansion();
  }
  // Leaves out epsilon arcs, and fails when two arcs of the state have the same key.
  std::set<Dictionary::Key> KeysAt(StateId id) {
    std::set<Dictionary::Key> keys;
    const FSTState state = expand_.FetchState(id, kQueryAny);
    for (const FSTArc& arc : state.OtherArcs()) {
      EXPECT_TRUE(keys.insert(units_.KeyOf(arc.input)).second);
    }
    return keys;
  }
  FSTUnitExpand& fst() { return expand_; }

 private:
  // Declared before expand_, which refers to it and so must be built after it and destroyed before
  // it.
  Dictionary units_;
  FSTUnitExpand expand_;
};

using Keys = std::set<Dictionary::Key>;

// Units 1 and 2 lead to a word of unit 5, behind which 3, an end and, over an epsilon arc, 4
// follow.
const std::vector<Arc> kWord{{0, {100, 1, 0, 0}},         {0, {100, 2, 0, 0}},
                             {100, {101, 5, 7, 9}},       {101, {1, 3, 0, 0}},
                             {101, {102, kEps, kEps, 0}}, {102, {1, 4, 0, 0}},
                             {102, {199, kEps, kEps, 0}}, {199, {102, kEps, kEps, 0}},
                             {1, {2, 6, 0, 0}},           {2, {199, 6, 0, 0}}};

TEST(FSTUnitExpandTest, FirstPassShowsTheSource) {
  Dictionary units;
  const Ref<FST> network = Network(kWord);
  FSTUnitExpand expand(network, units, kFinal, kNeutral);
  const FSTState state = expand.FetchState(101, kQueryAny);
  // The same address means that the first pass hands out the source's arcs without a copy.
  EXPECT_EQ(state.Arcs().data(), network->FetchState(101, kQueryAny).Arcs().data());
  EXPECT_FALSE(expand.FetchState(101, kQueryNoEpsilonArcs));
}

// Behind state 101 come 3 directly, 4 over one epsilon arc and the end over two, which with 1 and
// 2 in front makes 2 * 3 = 6 keys. Position 3 says that both ends are boundaries. States 102 and
// 199 form a circle of epsilon arcs, so this also checks that the passes come to an end; 102 gets
// the left units 5 from 101 and 6 from 199.
TEST(FSTUnitExpandTest, OneArcForEachPairOfNeighbours) {
  Expansion word(kWord);
  EXPECT_EQ(word.KeysAt(100), (Keys{{1, 5, 3, 3},
                                    {1, 5, 4, 3},
                                    {1, 5, kFinal, 3},
                                    {2, 5, 3, 3},
                                    {2, 5, 4, 3},
                                    {2, 5, kFinal, 3}}));
  const FSTState state = word.fst().FetchState(100, kQueryAny);
  for (const FSTArc& arc : state.Arcs()) {
    EXPECT_EQ(std::tuple(arc.target, arc.output, arc.weight), std::tuple(101u, 7u, 9));
  }
  // What is before an epsilon arc is before its target, also when that is fetched first.
  EXPECT_EQ(Expansion(kWord).KeysAt(102), (Keys{{5, 4, 6, 1}, {6, 4, 6, 1}}));
  // Nothing leads to the initial state, so that nothing can stand before its units.
  EXPECT_TRUE(word.KeysAt(0).empty());
}

// Neutral neighbours fall together: 1 and 2 become one on the left, 3 and 4 one on the right.
// kFinal stays on the right, since the end of a path is added without regard to the mode. With
// FINALAFTEREACH it appears on the left as well.
TEST(FSTUnitExpandTest, ModesHideNeighbours) {
  EXPECT_EQ(Expansion(kWord, UNITEXPAND_MODE_NEUTRALLEFT).KeysAt(100),
            (Keys{{kNeutral, 5, 3, 3}, {kNeutral, 5, 4, 3}, {kNeutral, 5, kFinal, 3}}));
  EXPECT_EQ(Expansion(kWord, UNITEXPAND_MODE_NEUTRALRIGHT).KeysAt(100),
            (Keys{{1, 5, kNeutral, 3}, {1, 5, kFinal, 3}, {2, 5, kNeutral, 3}, {2, 5, kFinal, 3}}));
  EXPECT_EQ(Expansion(kWord, UNITEXPAND_MODE_FINALAFTEREACH | UNITEXPAND_MODE_NEUTRALLEFT |
                                 UNITEXPAND_MODE_NEUTRALRIGHT)
                .KeysAt(100),
            (Keys{{kNeutral, 5, kNeutral, 3},
                  {kNeutral, 5, kFinal, 3},
                  {kFinal, 5, kNeutral, 3},
                  {kFinal, 5, kFinal, 3}}));
}

TEST(FSTUnitExpandTest, OtherArcsStay) {
  // State 101 has no arcs and so no right units: an arc that was expanded would vanish here. The
  // third and fourth have inputs without a unit.
  const std::vector<FSTArc> arcs{{101, kEps, kEps, 1},
                                 {101, 0, 0, 2},
                                 {101, 10, 7, 3},
                                 {101, 65535, 7, 4},
                                 {101, kLabelNoInput, kLabelTagBit, 5}};
  std::vector<Arc> network{{0, {100, 1, 0, 0}}, {0, {1, 1, 0, 0}}, {1, {100, 1, 0, 0}}};
  for (const FSTArc& arc : arcs) network.push_back({100, arc});
  Expansion expansion(network);
  const FSTState state = expansion.fst().FetchState(100, kQueryAny);
  EXPECT_EQ(std::vector(state.Arcs().begin(), state.Arcs().end()), arcs);
  // Inside a word.
  EXPECT_EQ(expansion.fst().FetchState(0, kQueryAny).Arcs()[0], (FSTArc{1, 1, 0, 0}));
}

}  // namespace
}  // namespace tessal::fst
