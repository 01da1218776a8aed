#include "tessal/fst/operators/context_expand.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <set>
#include <sstream>

#include "tessal/fst/compiler/compiler.h"
#include "tessal/fst/depth_first.h"
#include "tessal/fst/flat.h"
#include "tessal/fst/stored_reader.h"
#include "tessal/fst/toolkit/minimize.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

using Unit = std::uint16_t;
constexpr NeutralUnits kNeutral{300, 301};
constexpr std::uint32_t kBoth = CTXEXPAND_MODE_BOUNDARYUNIT | CTXEXPAND_MODE_NULLARCS;

// Every phone in context has an entry of its own. Entry 0 is silence.
class Dictionary final : public ContextUnits {
 public:
  Unit GetCentreUnit(std::uint32_t entry) const override {
    return entry < keys_.size() ? keys_[entry][1] : kNoPhone;
  }
  Unit GetContextUnitEntry(Unit left, Unit centre, Unit right, PhonePosition position) override {
    const Key key{left, centre, right, position};
    const auto [entry, isNew] = entries_.try_emplace(key, static_cast<Unit>(keys_.size()));
    if (isNew) keys_.push_back(key);
    return entry->second;
  }

 private:
  using Key = std::array<Unit, 4>;
  std::map<Key, Unit> entries_;
  std::vector<Key> keys_{{kNeutral.anyPhone, kNeutral.pausePhone, kNeutral.anyPhone, 0}};
};

// A grammar whose words are unit strings. Its states are word boundaries; state 0 is the start.
struct WordArc {
  StateId from;
  StateId to;
  std::vector<Unit> units;  // none: an arc without word
  Label word;
  Weight weight;
};
struct WordGrammar {
  StateId nbrStates = 1;
  std::vector<WordArc> arcs;
  std::set<StateId> finals;
  Label noWord = FST_LABEL_EPSILON;  // both labels of arcs without word
  bool hasLoops = true;              // null arcs from each word boundary to itself
};

// Inside words all labels say their context; at both ends they only name their unit.
std::vector<std::uint16_t> SpellWord(const std::vector<Unit>& word, Dictionary& units) {
  std::vector<std::uint16_t> symbols;
  for (std::size_t i = 0; i < word.size(); ++i) {
    const bool isFirst = i == 0;
    const bool isLast = i + 1 == word.size();
    symbols.push_back(units.GetContextUnitEntry(
        isFirst ? kNeutral.anyPhone : word[i - 1], word[i],
        isLast ? kNeutral.anyPhone : word[i + 1],
        static_cast<PhonePosition>((isFirst ? 1 : 0) + (isLast ? 2 : 0))));
  }
  return symbols;
}

// One pronunciation for each label.
class Spellings final : public Transcriptions {
 public:
  explicit Spellings(std::vector<std::vector<std::uint16_t>> words)
      : words_(std::move(words)), spans_(words_.begin(), words_.end()) {}
  std::span<const Transcription> GetTranscriptions(Label word) const override {
    return std::span(spans_).subspan(word, 1);
  }
  std::uint64_t GetMemoryInUse() const override { return 0; }

 private:
  std::vector<std::vector<std::uint16_t>> words_;
  std::vector<Transcription> spans_;
};

Ref<FST> MakeNetwork(const WordGrammar& grammar, Dictionary& units) {
  FSTFlatBuilder builder;
  for (StateId state = 0; state < grammar.nbrStates; ++state) {
    const bool isFinal = grammar.finals.contains(state);
    builder.AddState(state, FSTFlagStateIsTagged | (isFinal ? FSTFlagStateIsFinal : 0), 0);
  }
  builder.SetInitialState(0);
  std::vector<std::vector<std::uint16_t>> words{{0}};  // silence
  for (const WordArc& arc : grammar.arcs) {
    if (arc.units.empty()) {
      builder.AddArc(arc.from, {arc.to, grammar.noWord, grammar.noWord, arc.weight});
    } else {
      builder.AddArc(arc.from, {arc.to, static_cast<Label>(words.size()), arc.word, arc.weight});
      words.push_back(SpellWord(arc.units, units));
    }
  }
  auto network = NewRef<FSTCompiler>(builder.Finish(), NewRef<Spellings>(std::move(words)), 0);
  if (!grammar.hasLoops) network->LeaveOutTagArcs();
  return network;
}

// What must come out, from the grammar alone: every sequence of words, and each of its word
// boundaries joined or in silence.
class ExpectedPaths {
 public:
  ExpectedPaths(const WordGrammar& grammar, Dictionary& units, std::size_t maxLength)
      : grammar_(grammar), units_(units), maxLength_(maxLength) {
    Walk(0, {}, {});
  }
  const std::set<FSTPath>& paths() const { return paths_; }

 private:
  struct Phone {
    Unit unit;
    PhonePosition position;
  };
  static constexpr Phone kSilence{kNeutral.pausePhone, 0};

  void Walk(StateId state, const std::vector<Phone>& phones, const FSTPath& soFar) {
    if (phones.size() > maxLength_) return;
    if (grammar_.finals.contains(state)) {
      AddPath(phones, kNeutral.pausePhone, soFar);
      // A path that ends where others go on may also end in the expectation of their units.
      for (const WordArc& arc : grammar_.arcs) {
        if (arc.from == state && !arc.units.empty()) AddPath(phones, arc.units[0], soFar);
      }
    }
    for (const WordArc& arc : grammar_.arcs) {
      if (arc.from != state) continue;
      for (const bool silence : {false, true}) {
        if (silence && (phones.empty() || arc.units.empty())) continue;
        std::vector<Phone> longer = phones;
        if (silence) longer.push_back(kSilence);
        for (const Unit unit : arc.units) longer.push_back({unit, 0});
        if (!arc.units.empty()) {
          longer[longer.size() - arc.units.size()].position |= 1;
          longer.back().position |= 2;
        }
        FSTPath path = soFar;
        if (!arc.units.empty()) path.output.push_back(arc.word);
        path.weight += arc.weight;
        Walk(arc.to, longer, path);
      }
    }
  }
  void AddPath(const std::vector<Phone>& phones, Unit behind, FSTPath path) {
    for (std::size_t i = 0; i < phones.size(); ++i) {
      const Unit left = i == 0 ? kNeutral.pausePhone : phones[i - 1].unit;
      const Unit right = i + 1 == phones.size() ? behind : phones[i + 1].unit;
      path.input.push_back(
          phones[i].unit == kNeutral.pausePhone
              ? 0
              : units_.GetContextUnitEntry(left, phones[i].unit, right, phones[i].position));
    }
    paths_.insert(path);
  }

  const WordGrammar& grammar_;
  Dictionary& units_;
  std::size_t maxLength_;
  std::set<FSTPath> paths_;
};

// Fetches every state once, in an order that depends on `seed`.
void FetchAll(FST& fst, std::uint32_t seed) {
  TestRandom random(seed);
  std::vector<StateId> open{fst.GetInitialStateId()};
  std::set<StateId> seen{open[0]};
  while (!open.empty()) {
    std::swap(open[random() % open.size()], open.back());
    const FSTState state = fst.FetchState(open.back(), kQueryAny);
    open.pop_back();
    ASSERT_TRUE(state);
    for (const FSTArc& arc : state.Arcs()) {
      if (seen.insert(arc.target).second) open.push_back(arc.target);
    }
  }
}

// Whether a search can come back to a state over epsilon arcs alone.
bool HasEpsilonCircle(FST& fst) {
  const Ref<FST> states = FSTFlat::FromFST(fst);
  for (StateId id = 0; id <= states->GetMaxStateId(); ++id) {
    std::vector<StateId> open{id};
    std::set<StateId> behind;
    while (!open.empty()) {
      const FSTState state = states->FetchState(open.back(), kQueryAny);
      open.pop_back();
      if (!state) continue;
      for (const FSTArc& arc : state.EpsilonArcs()) {
        if (behind.insert(arc.target).second) open.push_back(arc.target);
      }
    }
    if (behind.contains(id)) return true;
  }
  return false;
}

// Silence before the first word and behind the last one stays a loop, and isn't looked at here.
// With `joinSilence`, null arcs in a row count as one.
std::set<FSTPath> PathsBetweenSilence(FST& fst, std::size_t maxLength, bool joinSilence) {
  std::set<FSTPath> paths;
  for (FSTPath& path : ListPaths(fst, maxLength)) {
    if (!path.input.empty() && (path.input.front() == 0 || path.input.back() == 0)) continue;
    if (joinSilence) {
      const auto repeated =
          std::ranges::unique(path.input, [](Label a, Label b) { return a == 0 && b == 0; });
      path.input.erase(repeated.begin(), repeated.end());
    }
    paths.insert(path);
  }
  return paths;
}

std::string Difference(const std::set<FSTPath>& expected, const std::set<FSTPath>& actual) {
  std::ostringstream text;
  for (const FSTPath& path : expected) {
    if (!actual.contains(path)) text << "missing " << path << '\n';
  }
  for (const FSTPath& path : actual) {
    if (!expected.contains(path)) text << "unexpected " << path << '\n';
  }
  return text.str();
}

// How grammars may look.
struct Shape {
  const char* name;
  std::uint32_t percentEpsilon = 0;
  bool isCyclic = false;
  bool hasOpenEnds = false;  // final states at which other paths go on
  bool isMinimal = false;
  Label noWord = FST_LABEL_EPSILON;
  bool hasLoops = true;
};

WordGrammar RandomGrammar(TestRandom& random, const Shape& shape) {
  static constexpr Unit kUnits[] = {1, 253, 254, 255};
  WordGrammar grammar;
  grammar.nbrStates = static_cast<StateId>(random.Between(2, 5));
  const StateId last = grammar.nbrStates - 1;
  grammar.finals = {last};
  grammar.noWord = shape.noWord;
  grammar.hasLoops = shape.hasLoops;
  if (shape.hasOpenEnds) grammar.finals.insert(1);
  for (StateId from = 0; from < last; ++from) {
    for (int i = random.Between(1, 3); i > 0; --i) {
      const StateId lowest = shape.isCyclic && random.Percent(30) ? 0 : from + 1;
      WordArc arc{from,
                  static_cast<StateId>(random.Between(lowest, last)),
                  {},
                  static_cast<Label>(random.Between(1, 9)),
                  random.Between(-5, 5)};
      // At the edges of the utterance a null arc is silence like that of the loops there.
      const bool isEdge = shape.noWord == 0 && (from == 0 || arc.to == last);
      if (arc.to <= from || isEdge || !random.Percent(shape.percentEpsilon)) {
        for (int length = random.Between(1, 3); length > 0; --length) {
          arc.units.push_back(kUnits[random() % std::size(kUnits)]);
        }
      }
      grammar.arcs.push_back(arc);
    }
  }
  return grammar;
}

TEST(FSTContextExpandTest, PathsSayTheContextOfEveryUnit) {
  constexpr std::size_t kMaxLength = 7;
  const Shape kShapes[] = {{"words"},
                           {"epsilon arcs", 30},
                           {"cycles", 20, true},
                           {"open ends", 0, false, true},
                           {"minimal", 20, true, false, true},
                           {"null arcs", 20, false, false, false, 0},
                           {"no loops", 30, true, false, false, FST_LABEL_EPSILON, false}};
  for (const Shape& shape : kShapes) {
    for (std::uint32_t seed = 1; seed <= 40; ++seed) {
      SCOPED_TRACE(shape.name + (" " + std::to_string(seed)));
      TestRandom random(seed);
      const WordGrammar grammar = RandomGrammar(random, shape);
      Dictionary units;
      Ref<FST> network = MakeNetwork(grammar, units);
      if (shape.isMinimal) network = FSTMinimize(*network);
      const ExpectedPaths expected(grammar, units, kMaxLength);
      // One grammar in thousands has so many cycles that its paths can't be listed.
      if (expected.paths().size() > 3000) continue;
      for (std::uint32_t order = 0; order < 3; ++order) {
        FSTContextExpand expanded(network, units, kNeutral, kBoth);
        for (const bool isReset : {false, true}) {
          if (isReset) expanded.Reset();
          FetchAll(expanded, order);
          const auto paths = PathsBetweenSilence(expanded, kMaxLength, shape.noWord == 0);
          ASSERT_EQ(Difference(expected.paths(), paths), "") << "order " << order;
          ASSERT_FALSE(HasEpsilonCircle(expanded)) << "order " << order;
        }
      }
    }
  }
}

Label Plain(Dictionary& units, Unit unit) {
  return units.GetContextUnitEntry(kNeutral.anyPhone, unit, kNeutral.anyPhone, 0);
}
std::vector<FSTArc> ArcsOf(FST& fst, StateId id) {
  const FSTState state = fst.FetchState(id, kQueryAny);
  return {state.Arcs().begin(), state.Arcs().end()};
}
using Arcs = std::vector<FSTArc>;

TEST(FSTContextExpandTest, OnlyASecondNeighbourMakesAContextState) {
  Dictionary units;
  const Label a = Plain(units, 254);
  const Label b = Plain(units, 253);
  const Label c = Plain(units, 1);
  FSTFlatBuilder builder;
  builder.SetInitialState(0);
  builder.AddArc(0, {1, a, 5, 1});
  builder.AddArc(0, {1, a, 6, 2});
  builder.AddArc(0, {1, b, 7, 3});
  builder.AddArc(0, {1, b, 7, 3});
  builder.AddArc(1, {2, c, 8, 4});
  builder.AddState(1, FSTFlagStateIsFinal, 9);
  builder.AddState(2, FSTFlagStateIsFinal);
  FSTContextExpand expanded(builder.Finish(), units, kNeutral, kBoth);
  EXPECT_EQ(ArcsOf(expanded, 0), (Arcs{{1, a, 5, 1}, {1, a, 6, 2}, {3, b, 7, 3}}));
  EXPECT_EQ(ArcsOf(expanded, 1), (Arcs{{2, c, 8, 4}}));
  const Label inContext = units.GetContextUnitEntry(253, 1, kNeutral.pausePhone, 0);
  EXPECT_EQ(ArcsOf(expanded, 3), (Arcs{{2, inContext, 8, 4}}));
  EXPECT_EQ(expanded.GetFinalStateWeight(3), 9);
  EXPECT_FALSE(expanded.FetchState(4, kQueryAny));
  EXPECT_EQ(expanded.GetMaxStateId(), kNoState);
  // Behind anything but silence, a source state now needs a context state.
  expanded.Reset();
  EXPECT_EQ(ArcsOf(expanded, 0), (Arcs{{3, a, 5, 1}, {3, a, 6, 2}, {4, b, 7, 3}}));
}

// A label that names no unit lies between the neighbours, but hides neither from the other.
TEST(FSTContextExpandTest, LabelsWithoutUnitHandTheLeftNeighbourOn) {
  constexpr Label kNamesNothing = 0xFFFFFF00;
  Dictionary units;
  FSTFlatBuilder builder;
  for (StateId id = 0; id < 4; ++id) {
    builder.AddState(id, FSTFlagStateIsTagged | (id == 3 ? FSTFlagStateIsFinal : 0));
  }
  builder.SetInitialState(0);
  for (const Unit unit : {Unit{1}, Unit{2}}) builder.AddArc(0, {1, Plain(units, unit), unit, 0});
  builder.AddArc(1, {2, kNamesNothing, FST_LABEL_EPSILON, 0});
  builder.AddArc(2, {3, Plain(units, 3), 3, 0});
  FSTContextExpand expanded(builder.Finish(), units, kNeutral, 0);
  std::set<FSTPath> expected;
  for (const Unit unit : {Unit{1}, Unit{2}}) {
    expected.insert({{units.GetContextUnitEntry(kNeutral.pausePhone, unit, kNeutral.anyPhone, 3),
                      kNamesNothing, units.GetContextUnitEntry(unit, 3, kNeutral.pausePhone, 3)},
                     {unit, 3},
                     0});
  }
  EXPECT_EQ(Difference(expected, PathsBetweenSilence(expanded, 5, false)), "");
}

// A word of nothing but silence makes a context state that leaves the tags to another one. A null
// arc that comes later, with the same unit before it, needs them.
TEST(FSTContextExpandTest, TagsFollowNullArcsWhateverCameBefore) {
  constexpr Label kTag = kLabelTagBit | 1;
  constexpr Label kTag2 = kLabelTagBit | 2;
  Dictionary units;
  FSTFlatBuilder builder;
  for (StateId id = 0; id < 4; ++id) {
    builder.AddState(id, FSTFlagStateIsTagged | (id == 3 ? FSTFlagStateIsFinal : 0));
  }
  builder.SetInitialState(0);
  builder.AddArc(0, {1, kLabelNoInput, kTag2, 0});
  builder.AddArc(0, {1, Plain(units, kNeutral.pausePhone), 5, 0});
  builder.AddArc(0, {1, 0, kTag2, 0});
  builder.AddArc(1, {2, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 0});
  builder.AddArc(1, {3, kLabelNoInput, kTag, 0});
  builder.AddArc(1, {3, Plain(units, 1), 6, 0});
  builder.AddArc(2, {3, kLabelNoInput, kTag2, 0});
  FSTContextExpand expanded(builder.Finish(), units, kNeutral, kBoth);
  const std::vector<FSTPath> paths = ListPaths(expanded, 3);
  EXPECT_EQ(std::ranges::count(paths, FSTPath{{0, kLabelNoInput}, {kTag2, kTag}, 0}), 1);
}

// The network has a null arc where the expanded one has an epsilon arc.
TEST(FSTContextExpandTest, QueriesSeeTheExpandedArcs) {
  Dictionary units;
  const WordGrammar grammar{4, {{0, 1, {1}, 1, 0}, {1, 2, {}, 0, 0}, {2, 3, {2}, 2, 0}}, {3}, 0};
  FSTContextExpand expanded(MakeNetwork(grammar, units), units, kNeutral, kBoth);
  std::uint32_t nbrWithEpsilons = 0;
  for (StateId id : SortTopologically(expanded).finished) {
    const bool hasEpsilons = expanded.FetchState(id, kQueryAny).HasEpsilonArcs();
    EXPECT_EQ(bool(expanded.FetchState(id, kQueryHasEpsilonArcs)), hasEpsilons);
    EXPECT_EQ(bool(expanded.FetchState(id, kQueryNoEpsilonArcs)), !hasEpsilons);
    nbrWithEpsilons += hasEpsilons;
  }
  EXPECT_GT(nbrWithEpsilons, 0u);
}

TEST(FSTContextExpandTest, IsStoredAsItWasWalked) {
  Dictionary units;
  const WordGrammar grammar{3, {{0, 1, {1, 254}, 1, 5}, {1, 1, {2}, 2, 0}, {1, 2, {1}, 3, 0}}, {2}};
  FSTContextExpand expanded(MakeNetwork(grammar, units), units, kNeutral, kBoth);
  const Ref<FST> stored = FSTCreateFromBuffer(expanded.FillBuffer(), nullptr);
  EXPECT_EQ(stored->kindId(), FSTKIND_CONTEXTEXPAND);
  const ExpectedPaths expected(grammar, units, 6);
  EXPECT_EQ(Difference(expected.paths(), PathsBetweenSilence(*stored, 6, false)), "");
}

}  // namespace
}  // namespace tessal::fst
