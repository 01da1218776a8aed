/*
 * Checks the way back from search networks to grammars: random grammars go through FSTCompiler and
 * must come back, then small networks made by hand are fetched state by state. Arcs are compared
 * as lists, so their order is checked along with their contents. TagTable and Spellings supply the
 * tags and pronunciations that the operator and the compiler ask for. The hand-made tests mostly
 * go through Syntax, which builds a network, wraps it and returns the arcs of state 0.
 */
#include "tessal/fst/operators/search_to_syntax.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "tessal/fst/compiler/compiler.h"
#include "tessal/fst/flat.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

constexpr Label kEps = FST_LABEL_EPSILON;
// Each of these four labels is looked up in a table of its own in TagTable, so a result shows
// which table let an arc through.
constexpr Label kRule = kLabelTagBit | 1;
constexpr Label kRule2 = kLabelTagBit | 2;
constexpr Label kActivatable = kLabelTagBit | 3;
constexpr Label kSlot = kLabelTagBit | 4;

// Empty unless a test fills it, so by default no tag is found. The two Find methods know one label
// each and give nothing for others.
class TagTable final : public GrammarInfo {
 public:
  std::vector<Rule> rules;
  std::vector<Rule> rules2;
  std::vector<StateId> activatable;
  std::vector<SlotEntry> slot;

  std::uint32_t GetNbrRules() const override { return static_cast<std::uint32_t>(rules.size()); }
  Rule GetRuleByIndex(std::uint32_t index) const override { return rules.at(index); }
  std::uint32_t GetNbrRules2() const override { return static_cast<std::uint32_t>(rules2.size()); }
  Rule GetRule2ByIndex(std::uint32_t index) const override { return rules2.at(index); }
  std::optional<Activatable> FindActivatable(Label label) const override {
    if (label != kActivatable) return {};
    return Activatable{0, label, activatable};
  }
  std::optional<Slot> FindSlot(Label label) const override {
    if (label != kSlot) return {};
    return Slot{0, label, slot};
  }
  bool IsTag(Label) const override { return false; }
};

// Word w has w % 3 + 1 pronunciations, which begin alike for many words.
class Spellings final : public Transcriptions {
 public:
  explicit Spellings(Label nbrWords) {
    // Word 0 gets an entry too, so Spellings(9) covers ten words; GetTranscriptions throws for a
    // word above that.
    for (Label word = 0; word <= nbrWords; ++word) {
      for (Label variant = 0; variant <= word % 3; ++variant) {
        // Word 4 gets 4 % 3 + 1 = 2 variants, {1, 9, 14, 0x8000} and {1, 9, 14, 0x8001}, which
        // differ in the last unit alone. Words 2, 6 and 8 begin with 1, 9 as well.
        symbols_[word].push_back({static_cast<std::uint16_t>(1 + word % 2), 9,
                                  static_cast<std::uint16_t>(10 + word),
                                  static_cast<std::uint16_t>(0x8000 + variant)});
      }
      // Done after the last push_back for this word. Later words don't move the list, since the
      // nodes of a std::map stay where they are.
      spans_[word].assign(symbols_[word].begin(), symbols_[word].end());
    }
  }
  std::span<const Transcription> GetTranscriptions(Label word) const override {
    return spans_.at(word);
  }
  std::uint64_t GetMemoryInUse() const override { return 0; }

 private:
  std::map<Label, std::vector<std::vector<std::uint16_t>>> symbols_;
  std::map<Label, std::vector<Transcription>> spans_;
};

// `words` and `expected` grow side by side and differ only in the output label of word arcs: the
// compiler gets the word there, while the operator's arcs carry 0.
TEST(FSTSearchToSyntax3Test, GivesGrammarsBackFromTheirNetworks) {
  for (std::uint32_t seed = 1; seed <= 100; ++seed) {
    SCOPED_TRACE(seed);
    TestRandom random(seed);
    const StateId nbrStates = static_cast<StateId>(random.Between(1, 8));
    FSTFlatBuilder words;
    FSTFlatBuilder expected;
    for (StateId state = 0; state < nbrStates; ++state) {
      // The last state is always final, so that even a network of one state has an end. Every
      // state is tagged, because each state of a grammar is a word boundary.
      const bool isFinal = state + 1 == nbrStates || random.Percent(20);
      const std::uint32_t flags = FSTFlagStateIsTagged | (isFinal ? FSTFlagStateIsFinal : 0);
      words.AddState(state, flags, isFinal ? -3 : 0);
      expected.AddState(state, flags, isFinal ? -3 : 0);
      std::vector<std::pair<Label, StateId>> seen;
      for (int i = random.Between(0, 6); i > 0; --i) {
        const Label word = static_cast<Label>(random.Between(1, 9));
        const StateId target = static_cast<StateId>(random.Between(0, nbrStates - 1));
        // The operator makes one arc of all paths with the same word and target. A second draw of
        // word 4 to state 2 would leave two arcs in `expected` against one in the result.
        if (std::ranges::count(seen, std::pair(word, target)) != 0) continue;
        seen.emplace_back(word, target);
        const Weight weight = random.Between(-50, 1000);
        words.AddArc(state, {target, word, word, weight});
        expected.AddArc(state, {target, word, 0, weight});
      }
      if (random.Percent(20)) {
        // Leads to the next state, and from the last one back to state 0; with a single state it
        // is a loop. It must come back unchanged, weight included.
        const FSTArc epsilon{(state + 1) % nbrStates, kEps, kEps, 5};
        words.AddArc(state, epsilon);
        expected.AddArc(state, epsilon);
      }
    }
    words.SetInitialState(0);
    expected.SetInitialState(0);
    const TagTable info;
    const auto network = NewRef<FSTCompiler>(words.Finish(), NewRef<Spellings>(9u), 0);
    FSTSearchToSyntax3 grammar(network, info);
    ASSERT_EQ(DifferenceOf(*expected.Finish(), grammar), "");
  }
}

struct Arc {
  StateId from;
  FSTArc arc;
};

// State 0 is the start, states from 100 on are word boundaries.
Ref<FST> Network(const std::vector<Arc>& arcs) {
  // Only the start and the boundaries are added by hand. States such as 1 and 2 come in through
  // their arcs and get no tag here, so paths run on through them.
  FSTFlatBuilder builder;
  builder.AddState(0);
  for (const StateId boundary : {100u, 101u}) builder.AddState(boundary, FSTFlagStateIsTagged);
  for (const Arc& arc : arcs) builder.AddArc(arc.from, arc.arc);
  builder.SetInitialState(0);
  return builder.Finish();
}

// Copies the arcs, so that the result can outlive the state, which its callers pass as a
// temporary.
std::vector<FSTArc> ArcsOf(const FSTState& state) {
  return {state.Arcs().begin(), state.Arcs().end()};
}

// The default `info` is a temporary, but it lives until the call is over and so outlasts the
// operator that refers to it.
std::vector<FSTArc> Syntax(const std::vector<Arc>& arcs, const TagTable& info = {}) {
  FSTSearchToSyntax3 syntax(Network(arcs), info);
  return ArcsOf(syntax.FetchState(0, kQueryAny));
}

using Arcs = std::vector<FSTArc>;

// The weights are sums along the path. Word 7 reaches state 100 with 1 + 10 = 11 and 1 + 20 = 21,
// of which 21 stays, and state 101 over an epsilon arc with 1 + 30 = 31. The path without a word
// gives label 0 and 2 + 40 = 42.
TEST(FSTSearchToSyntax3Test, EachWordAndBoundaryIsOneArc) {
  // Word 7 twice to state 100, once to 101; a path without a word; the first of two labels counts.
  EXPECT_EQ(Syntax({{0, {1, 5, 7, 1}},
                    {0, {2, 5, kEps, 2}},
                    {1, {100, 6, 8, 10}},
                    {1, {100, 7, kEps, 20}},
                    {1, {101, kEps, kEps, 30}},
                    {2, {100, 6, kEps, 40}}}),
            (Arcs{{100, 0, 0, 42}, {100, 7, 0, 21}, {101, 7, 0, 31}}));
  // Epsilon arcs of the start stay and aren't followed.
  EXPECT_EQ(Syntax({{0, {1, kEps, 3, 1}}, {0, {100, 5, 7, 1}}, {1, {100, 6, 8, 10}}}),
            (Arcs{{1, kEps, 3, 1}, {100, 7, 0, 1}}));
}

// Word 7 reaches state 100 on a blocked path and on an open one of 57 + 3 = 60, and the open one
// must win. The sum 57 + (kWeightBlocked - 1) stops at kWeightBlocked - 1, so that an open path
// isn't taken for a blocked one. The loop at state 2 is no fault, since only a blocked arc leads
// there.
TEST(FSTSearchToSyntax3Test, BlockedPathsDontHideOpenOnes) {
  EXPECT_EQ(Syntax({{0, {1, 5, 7, 57}},
                    {0, {2, 5, 7, kWeightBlocked}},
                    {1, {100, 6, kEps, kWeightBlocked}},
                    {1, {100, 7, kEps, 3}},
                    {1, {101, 7, kEps, kWeightBlocked - 1}},
                    {2, {100, 6, kEps, 1}},
                    {2, {2, 6, kEps, 1}}}),
            (Arcs{{100, 7, 0, 60}, {101, 7, 0, kWeightBlocked - 1}}));
}

TEST(FSTSearchToSyntax3Test, TagsGoByTheGrammarInformation) {
  TagTable info;
  info.rules = {{0, kRule, 0}, {1, kRule, 100}};
  info.rules2 = {{0, kRule2, 101}};
  info.activatable = {0, 100};
  info.slot = {{1, 101, 0}};
  const std::vector<Arc> arcs{
      {0, {0, kLabelNoInput, kRule, 1}},           // a loop that the rule table has
      {0, {100, kLabelNoInput, kRule, 2}},         // no loop
      {0, {101, kLabelNoInput, kRule2, 3}},        // in the second table, anywhere
      {0, {100, kLabelNoInput, kRule2, 4}},        // not with this state
      {0, {0, kLabelNoInput, kActivatable, 5}},    // a loop
      {0, {100, kLabelNoInput, kActivatable, 6}},  // no loop
      {0, {1, 5, 7, 7}},
      {1, {101, kLabelNoInput, kSlot, 8}},  // on the way; its own weight
      {1, {100, kLabelNoInput, kSlot, 9}},  // not this entry
      {1, {100, 0, 0, 10}},
      {1, {1, 0, 0, 11}},  // a boundary's mark
  };
  // The slot arc has weight 8 and not 7 + 8 = 15, and its label has moved from output to input.
  // Word 7 gives no arc, because no arc of state 1 goes on with a unit.
  EXPECT_EQ(Syntax(arcs, info), (Arcs{{0, kLabelNoInput, kRule, 1},
                                      {0, kLabelNoInput, kActivatable, 5},
                                      {101, kLabelNoInput, kRule2, 3},
                                      {100, 0, 0, 10},
                                      {101, kSlot, 0, 8}}));
}

TEST(FSTSearchToSyntax3Test, CyclesInsideWordsAreFaults) {
  std::vector<Arc> arcs{{0, {1, 5, 7, 1}}};
  // Links 1 to 100 with 99 arcs of weight 1; with the arc from state 0 the path weighs 100.
  for (StateId i = 1; i < 100; ++i) arcs.push_back({i, {i + 1, 5, kEps, 1}});
  EXPECT_EQ(Syntax(arcs), (Arcs{{100, 7, 0, 100}}));  // long, but no cycle
  // The circles have 99, 40 and 1 states, so they are both longer and shorter than the 32 steps
  // between the frames that checkLink points to.
  for (const StateId back : {1u, 60u, 99u}) {
    arcs.push_back({99, {back, 5, kEps, 1}});
    EXPECT_THROW(Syntax(arcs), DataError) << back;
    arcs.pop_back();
  }
}

TEST(FSTSearchToSyntax3Test, OwnersMayChangeArcsAndFlags) {
  const TagTable info;
  FSTSearchToSyntax3 syntax(
      Network({{0, {1, 5, kEps, 1}}, {1, {100, 6, 7, 1}}, {1, {101, 0, 0, 2}}}), info);
  EXPECT_FALSE(syntax.FetchState(0, kQueryHasEpsilonArcs));
  EXPECT_TRUE(syntax.FetchState(0, kQueryNoEpsilonArcs));

  std::vector<StateId> asked;
  // Turns the arc with labels 0 and 0 into an epsilon arc, which the source doesn't have at this
  // place.
  syntax.arcFilter = [&](StateId state, FSTArc& arc) {
    asked.push_back(state);
    if (arc.input == 0 && arc.output == 0) arc.input = arc.output = kEps;
  };
  syntax.epsilonArc = [](StateId, FSTArc& arc) { arc.weight += 100; };
  // Expects word 7 only: the arc with labels 0 and 0 isn't reported as a path.
  syntax.pathReport = [](Label word, std::span<const std::uint16_t> units) {
    EXPECT_EQ(word, 7u);
    EXPECT_EQ(std::vector(units.begin(), units.end()), (std::vector<std::uint16_t>{5, 6}));
  };
  // The state has got an epsilon arc, which a query must see.
  EXPECT_FALSE(syntax.FetchState(0, kQueryNoEpsilonArcs));
  // The refused fetch has walked the paths too and left its own entries.
  asked.clear();
  // The weight 102 is 2 + 100: epsilonArc runs after arcFilter and also sees the epsilon arc that
  // the filter made.
  EXPECT_EQ(ArcsOf(syntax.FetchState(0, kQueryHasEpsilonArcs)),
            (Arcs{{101, kEps, kEps, 102}, {100, 7, 0, 2}}));
  // The arc with labels 0 and 0 is asked about with state 1, where it was found, the word with
  // state 0, which is fetched.
  EXPECT_EQ(asked, (std::vector<StateId>{1, 0}));

  EXPECT_TRUE(syntax.FetchState(100, kQueryAny).IsTagged());
  syntax.clearFlags = FSTFlagStateIsTagged;
  EXPECT_FALSE(syntax.FetchState(100, kQueryAny).IsTagged());
}

}  // namespace
}  // namespace tessal::fst
