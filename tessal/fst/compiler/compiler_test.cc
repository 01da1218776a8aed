#include "tessal/fst/compiler/compiler.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <limits>
#include <map>
#include <set>

#include "tessal/fst/compiler/compact_rnd.h"
#include "tessal/fst/depth_first.h"
#include "tessal/fst/views/inject.h"
#include "tessal/fst/views/partial.h"
#include "tessal/fst/views/scale_weights.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/testing/compare_fst.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

using Symbols = std::vector<std::uint16_t>;

class Spellings final : public Transcriptions {
 public:
  explicit Spellings(std::map<Label, std::vector<Symbols>> words, bool keepSilent = false)
      : words_(std::move(words)), keepSilent_(keepSilent) {
    for (const auto& [word, variants] : words_) {
      for (const Symbols& symbols : variants) spans_[word].push_back(symbols);
    }
  }
  std::span<const Transcription> GetTranscriptions(Label word) const override {
    const auto found = spans_.find(word);
    if (found != spans_.end()) return found->second;
    static constexpr std::uint16_t kNone[] = {kSymbolNoInput};
    static const Transcription kNoInput(kNone);
    return {&kNoInput, keepSilent_ ? 1u : 0u};
  }
  std::uint64_t GetMemoryInUse() const override { return 0; }

 private:
  std::map<Label, std::vector<Symbols>> words_;
  std::map<Label, std::vector<Transcription>> spans_;
  bool keepSilent_;
};

Ref<Spellings> Spell(std::map<Label, std::vector<Symbols>> words, bool keepSilent = false) {
  return NewRef<Spellings>(std::move(words), keepSilent);
}

struct GrammarArc {
  StateId from;
  FSTArc arc;
};
Ref<FST> Grammar(std::vector<GrammarArc> arcs, StateId finalState, std::uint32_t flags = 0) {
  FSTFlatBuilder builder;
  for (const GrammarArc& arc : arcs) builder.AddArc(arc.from, arc.arc);
  builder.AddState(arcs.empty() ? 0 : arcs[0].from, flags);
  builder.AddState(finalState, FSTFlagStateIsFinal | flags);
  builder.SetInitialState(arcs.empty() ? 0 : arcs[0].from);
  return builder.Finish();
}

// Every path of the grammar, with every pronunciation of its words. Nothing of the compiler's tree
// is in here. As ListPaths, it leaves out paths that come back to a state by epsilon arcs alone.
class SpelledPaths {
 public:
  SpelledPaths(FST& grammar, const Transcriptions& words, Weight penalty, std::size_t maxLength)
      : grammar_(grammar), words_(words), penalty_(penalty), maxLength_(maxLength) {
    Walk(grammar.GetInitialStateId(), {});
    std::ranges::sort(paths_);
  }
  const std::vector<FSTPath>& paths() const { return paths_; }

 private:
  void Walk(StateId id, const FSTPath& soFar) {
    const FSTState state = grammar_.FetchState(id, kQueryAny);
    if (!state || std::ranges::count(byEpsilon_, id) != 0) return;
    byEpsilon_.push_back(id);
    WalkArcs(state, soFar);
    byEpsilon_.pop_back();
  }
  void WalkArcs(const FSTState& state, const FSTPath& soFar) {
    if (state.IsFinal()) {
      FSTPath path = soFar;
      path.weight += state.finalWeight();
      paths_.push_back(path);
    }
    for (const FSTArc& arc : state.Arcs()) {
      if (arc.IsEpsilon()) {
        Step(arc, {}, arc.weight, soFar);
      } else {
        for (const Transcription symbols : words_.GetTranscriptions(arc.input)) {
          Step(arc, symbols, std::int64_t{arc.weight} + (IsWordLabel(arc.output) ? penalty_ : 0),
               soFar);
        }
      }
    }
  }
  void Step(const FSTArc& arc, Transcription symbols, std::int64_t weight, FSTPath path) {
    for (const std::uint16_t symbol : symbols) path.input.push_back(SymbolLabel(symbol));
    if (path.input.size() > maxLength_) return;
    if (IsWordLabel(arc.output)) path.output.push_back(arc.output);
    path.weight += weight;
    std::vector<StateId> kept;
    if (!symbols.empty()) kept.swap(byEpsilon_);
    Walk(arc.target, path);
    if (!symbols.empty()) kept.swap(byEpsilon_);
  }

  FST& grammar_;
  const Transcriptions& words_;
  Weight penalty_;
  std::size_t maxLength_;
  std::vector<StateId> byEpsilon_;  // reached since the last input label
  std::vector<FSTPath> paths_;
};

std::vector<FSTPath> WithoutRepeats(std::vector<FSTPath> paths) {
  paths.erase(std::unique(paths.begin(), paths.end()), paths.end());
  return paths;
}

TEST(FSTCompilerTest, NetworkIsTheGrammarSpelledOut) {
  std::size_t nbrPaths = 0;
  for (std::uint32_t seed = 1; seed <= 200; seed++) {
    SCOPED_TRACE(seed);
    TestRandom random(seed);
    std::map<Label, std::vector<Symbols>> words;
    for (Label word = 1; word <= 5; word++) {
      for (int variants = random.Between(word == 5 ? 0 : 1, 2); variants > 0; variants--) {
        Symbols symbols(static_cast<std::size_t>(random.Between(1, 6)));
        // Few symbols, so that words begin alike; some are labels above 0x8000.
        for (auto& symbol : symbols)
          symbol = static_cast<std::uint16_t>(random.Percent(80) ? 7 : 0x8001);
        words[word].push_back(symbols);
      }
    }
    RandomFSTOptions options = seed % 2 == 0 ? AcyclicFST() : CyclicFST();
    options.nbrStates = 8;
    options.percentFinal = 40;
    options.minWeight = -30;
    options.maxWeight = 30;
    options.maxFinalWeight = 9;
    const Ref<FST> grammar = MakeRandomFST(seed, options);
    const Ref<Spellings> spellings = Spell(words);
    const Weight penalty = random.Between(-10, 50);
    const std::size_t maxLength = 9;

    const auto compiler = NewRef<FSTCompiler>(grammar, spellings, penalty);
    const auto expected =
        WithoutRepeats(SpelledPaths(*grammar, *spellings, penalty, maxLength).paths());
    EXPECT_EQ(WithoutRepeats(ListPaths(*compiler, maxLength, SIZE_MAX)), expected);
    nbrPaths += expected.size();

    const FSTCounts counts = FSTCount(*compiler);
    EXPECT_LE(counts.maxStateId, compiler->GetMaxStateId());
    EXPECT_LE(counts.maxBranchFactor, compiler->GetMaxBranchFactor());
    for (StateId id = 0; id <= counts.maxStateId; id++) {
      const FSTState state = compiler->FetchState(id, kQueryAny);
      EXPECT_EQ(compiler->GetFinalStateWeight(id), state ? state.finalWeight() : kWeightBlocked);
    }

    const Ref<FSTFlat> eager = FSTCompactRnd_CreateFromFST(grammar, spellings, penalty);
    EXPECT_EQ(DifferenceOf(*compiler, *eager), "");
  }
  EXPECT_GT(nbrPaths, 2000u);
}

TEST(FSTCompilerTest, WordsThatBeginAlikeShareStatesAndTheirLeastWeight) {
  const Ref<FST> grammar =
      Grammar({{0, {1, 10, 10, 10}}, {0, {1, 11, 11, 4}}, {0, {1, 12, 12, 3}}}, 1);
  const auto compiler =
      NewRef<FSTCompiler>(grammar, Spell({{10, {{5, 7}}}, {11, {{5, 9}}}, {12, {{6, 7, 8}}}}), 100);

  const FSTState initial = compiler->FetchState(compiler->GetInitialStateId(), kQueryAny);
  ASSERT_EQ(initial.Arcs().size(), 2u);
  const FSTArc shared = initial.Arcs()[0];
  EXPECT_EQ(shared, (FSTArc{shared.target, 5, FST_LABEL_EPSILON, 104}));
  const FSTArc single = initial.Arcs()[1];
  EXPECT_EQ(single, (FSTArc{single.target, 6, 12, 103}));

  const StateId end = compiler->GetMappedStateId(1);
  const FSTState prefix = compiler->FetchState(shared.target, kQueryAny);
  ASSERT_EQ(prefix.Arcs().size(), 2u);
  const StateId target = prefix.Arcs()[0].target;
  EXPECT_EQ(prefix.Arcs()[0], (FSTArc{target, 7, 10, 6}));
  EXPECT_EQ(prefix.Arcs()[1], (FSTArc{target, 9, 11, 0}));
  EXPECT_EQ(compiler->GetMappedStateId(1), target);
  EXPECT_EQ(end, kNoState);  // it had not come into being

  const FSTState tail = compiler->FetchState(single.target, kQueryAny);
  ASSERT_EQ(tail.Arcs().size(), 1u);
  EXPECT_EQ(tail.Arcs()[0], (FSTArc{tail.Arcs()[0].target, 7, FST_LABEL_EPSILON, 0}));
  EXPECT_FALSE(compiler->FetchState(single.target, kQueryHasEpsilonArcs | kQueryFinal));
}

TEST(FSTCompilerTest, RepeatedArcsGiveOnePathAmongWordsThatSoundTheSame) {
  const FSTArc red{1, 1, 1, 3};
  const FSTArc read{1, 2, 2, 3};
  const auto compiler = NewRef<FSTCompiler>(Grammar({{0, red}, {0, read}, {0, red}, {0, read}}, 1),
                                            Spell({{1, {{5, 7, 8}}}, {2, {{5, 7, 8}}}}), 10);
  EXPECT_EQ(ListPaths(*compiler, 3),
            (std::vector<FSTPath>{{{5, 7, 8}, {1}, 13}, {{5, 7, 8}, {2}, 13}}));
}

TEST(FSTCompilerTest, WeightsOfAnySizeAddUp) {
  constexpr Weight kLow = std::numeric_limits<Weight>::min();
  const struct {
    Weight first, second;  // of two words that begin alike
    Weight third;          // of a word alone
    Weight expectedThird;
  } kCases[] = {{-5, -3, -5, -5},
                {-40000, 7, -40000, -40000},
                {32767, 40000, 40000, 32767},
                {kLow / 2, 100, 0, 0}};
  for (const auto& c : kCases) {
    const Ref<FST> grammar =
        Grammar({{0, {1, 1, 1, c.first}}, {0, {1, 2, 2, c.second}}, {0, {1, 3, 3, c.third}}}, 1);
    const auto compiler =
        NewRef<FSTCompiler>(grammar, Spell({{1, {{5, 7}}}, {2, {{5, 9}}}, {3, {{6, 7}}}}), 0);
    std::map<Label, std::int64_t> weights;
    for (const FSTPath& path : ListPaths(*compiler, 5)) weights[path.output[0]] = path.weight;
    EXPECT_EQ(weights,
              (std::map<Label, std::int64_t>{{1, c.first}, {2, c.second}, {3, c.expectedThird}}));
  }
  // So do those of groups that are large enough to have their minima at hand.
  TestRandom random(1);
  std::map<Label, std::vector<Symbols>> words;
  std::vector<GrammarArc> arcs;
  std::map<Label, std::int64_t> expected;
  for (Label word = 1; word <= 500; word++) {
    words[word] = {{static_cast<std::uint16_t>(word % 3), static_cast<std::uint16_t>(word), 7}};
    expected[word] = random.Between(-1000, 1000);
    arcs.push_back({0, {1, word, word, static_cast<Weight>(expected[word])}});
  }
  const auto large = NewRef<FSTCompiler>(Grammar(arcs, 1), Spell(words), 0);
  std::map<Label, std::int64_t> weights;
  for (const FSTPath& path : ListPaths(*large, 3)) weights[path.output[0]] = path.weight;
  EXPECT_EQ(weights, expected);
  const FSTState initial = large->FetchState(large->GetInitialStateId(), kQueryAny);
  for (const FSTArc& arc : initial.Arcs()) {
    std::int64_t least = 1000;
    for (const auto& [word, weight] : expected) {
      if (word % 3 == arc.input) least = std::min(least, weight);
    }
    EXPECT_EQ(arc.weight, least);
  }

  // The limit is that of the word, not of the penalty on top.
  const auto expensive = NewRef<FSTCompiler>(
      Grammar({{0, {1, 1, 1, 32760}}, {0, {1, 2, 2, 3}}, {0, {1, 3, 3, 32760}}}, 1),
      Spell({{1, {{5, 7}}}, {2, {{6, 7}}}, {3, {{6, 9, 9}}}}), 50000);
  for (const FSTPath& path : ListPaths(*expensive, 5)) {
    EXPECT_EQ(path.weight, path.output[0] == 2 ? 50003 : 82760);
  }

  // No way stays no way.
  const Ref<FST> blocked =
      Grammar({{0, {1, 1, 1, kWeightBlocked}}, {0, {1, 2, 2, kWeightBlocked}}}, 1);
  const auto compiler = NewRef<FSTCompiler>(blocked, Spell({{1, {{5, 7}}}, {2, {{6, 9}}}}), 10);
  EXPECT_TRUE(ListPaths(*compiler, 5).empty());
}

TEST(FSTCompilerTest, ArcsWithoutPronunciation) {
  const Label tag = kLabelTagBit | 3;
  const Ref<FST> grammar = Grammar(
      {{0, {1, FST_LABEL_EPSILON, 9, 1}}, {0, {1, kLabelNoInput, tag, 2}}, {0, {1, 50, 50, 3}}}, 1,
      FSTFlagStateIsTagged);
  const auto kept = NewRef<FSTCompiler>(grammar, Spell({}, true), 100);
  const FSTState state = kept->FetchState(kept->GetInitialStateId(), kQueryHasEpsilonArcs);
  ASSERT_TRUE(state);
  const StateId end = kept->GetMappedStateId(1);
  EXPECT_EQ(std::vector(state.Arcs().begin(), state.Arcs().end()),
            (std::vector<FSTArc>{{end, FST_LABEL_EPSILON, 9, 1},
                                 {end, kLabelNoInput, tag, 2},
                                 {end, kLabelNoInput, 50, 3},
                                 {state.id(), 0, 0, 0}}));

  const auto dropped = NewRef<FSTCompiler>(grammar, Spell({}), 100);
  EXPECT_EQ(dropped->FetchState(dropped->GetInitialStateId(), kQueryAny).Arcs().size(), 3u);

  const Ref<FSTFlat> untagged = FSTCompactRnd_CreateFromFST(grammar, Spell({}), 100, false);
  EXPECT_EQ(untagged->FetchState(0, kQueryAny).Arcs().size(), 2u);
}

TEST(FSTCompilerTest, EntryStatesKeepTheirIds) {
  const Ref<FST> grammar = Grammar({{0, {1, 1, 1, 0}}, {1, {2, 1, 1, 0}}, {5, {2, 1, 1, 0}}}, 2);
  const auto compiler = NewRef<FSTCompiler>(grammar, Spell({{1, {{5, 7, 8}}}}), 0);
  FSTCount(*compiler);
  const StateId bound = compiler->GetMaxStateId();
  EXPECT_EQ(compiler->AddEntryState(2), 0u);
  EXPECT_EQ(compiler->AddEntryState(5), 1u);
  EXPECT_EQ(compiler->AddEntryState(2), 0u);
  EXPECT_GT(compiler->GetMaxStateId(), bound);  // from state 5 a further network is reached

  for (int utterance = 0; utterance < 2; utterance++) {
    EXPECT_EQ(compiler->GetMappedStateId(2), 0u);
    EXPECT_EQ(compiler->GetMappedStateId(5), 1u);
    FSTCount(*compiler);
    compiler->Reset();
    EXPECT_EQ(compiler->GetInitialStateId(), 2u);
  }
}

// The rest of word 1 takes the ids 2 and 3 in the copy. Word 2 leads to a state 3 that isn't there.
TEST(FSTCompilerTest, StatesThatTheGrammarLacksAreNotThereInTheCopyEither) {
  const Ref<FST> grammar = Grammar({{0, {1, 1, 1, 0}}, {0, {3, 2, 2, 0}}}, 1);
  const Ref<Spellings> words = Spell({{1, {{5, 7, 8}}}, {2, {{6}}}});
  const Ref<FSTFlat> copy = FSTCompactRnd_CreateFromFST(grammar, words, 0);
  EXPECT_EQ(ListPaths(*copy, 5), (std::vector<FSTPath>{{{5, 7, 8}, {1}, 0}}));
}

// Says nothing of its size, as some views do.
class UnmeasuredFST final : public FSTUnaryOperator {
 public:
  explicit UnmeasuredFST(Ref<FST> source) : FSTUnaryOperator(FSTKIND_OPERATOR, source) {}
  FSTState FetchState(StateId id, FSTQuery query) override {
    return source().FetchState(id, query);
  }
  StateId GetMaxStateId() override { return kNoState; }
};

// The largest id that anybody can learn: fetches all states that have one.
StateId LargestIdOf(FSTCompiler& compiler) {
  StateId largest = compiler.GetInitialStateId();
  for (StateId id = 0; id <= largest; id++) {
    const FSTState state = compiler.FetchState(id, kQueryAny);
    if (!state) continue;
    for (const FSTArc& arc : state.Arcs()) largest = std::max(largest, arc.target);
  }
  return largest;
}

TEST(FSTCompilerTest, NoIdIsAboveTheBound) {
  // A chain that only its entry reaches, and arcs to states that the grammar doesn't have.
  const Ref<FST> grammar = Grammar({{0, {1, 1, 1, 0}},
                                    {0, {70, 1, 1, 0}},
                                    {0, {71, 1, 1, 0}},
                                    {0, {72, 1, 1, 0}},
                                    {2, {3, 1, 1, 0}},
                                    {3, {4, 1, 1, 0}},
                                    {4, {5, 1, 1, 0}}},
                                   5);
  for (const Ref<FST>& source : {grammar, Ref<FST>(NewRef<UnmeasuredFST>(grammar))}) {
    const auto compiler = NewRef<FSTCompiler>(source, Spell({{1, {{5}}}}), 0);
    EXPECT_LE(LargestIdOf(*compiler), compiler->GetMaxStateId());
    for (const StateId entry : {2, 80, 81, 82}) compiler->AddEntryState(entry);
    EXPECT_LE(LargestIdOf(*compiler), compiler->GetMaxStateId());
  }
}

TEST(FSTCompilerTest, RecordsAreKeptUpToTheLimit) {
  const Ref<CountingFST> grammar =
      NewRef<CountingFST>(Grammar({{0, {1, 1, 1, 0}}, {1, {2, 1, 1, 0}}, {2, {3, 1, 1, 0}}}, 3));
  const GrammarSource source{grammar, Spell({{1, {{5}}}}), 0};
  GrammarRecordCache cache(2);
  for (const StateId state : {0, 1, 2}) cache.Fetch(source, state);
  EXPECT_EQ(cache.size(), 2u);
  grammar->fetches = 0;
  const Ref<GrammarRecord> held = cache.Fetch(source, 1);
  EXPECT_EQ(grammar->fetches, 0u);
  for (const StateId state : {0, 2, 3}) cache.Fetch(source, state);
  EXPECT_EQ(cache.Fetch(source, 1), held);  // it was in use
  EXPECT_THROW(cache.Fetch(source, 0x10000000), LimitError);
}

// The first words of a long list are needed again and again, while many small states come and go.
TEST(FSTCompilerTest, LargeRecordsOutlastSmallOnes) {
  FSTFlatBuilder list;
  for (StateId id = 1; id <= 2000; ++id) {
    list.AddArc(0, {id, 1, id, 0});
    list.AddArc(id, {2001, 1, id, 0});
  }
  list.SetInitialState(0);
  const Ref<CountingFST> grammar = NewRef<CountingFST>(list.Finish());
  const GrammarSource source{grammar, Spell({{1, {{5}}}}), 0};
  GrammarRecordCache cache(10);
  for (StateId id = 0; id <= 2000; ++id) cache.Fetch(source, id);
  EXPECT_EQ(cache.size(), 11u);
  grammar->fetches = 0;
  EXPECT_EQ(cache.Fetch(source, 0)->entries.size(), 2000u);
  EXPECT_EQ(grammar->fetches, 0u);
}

TEST(FSTCompilerTest, FetchedStatesAreKeptUntilWhatTheyComeFromChanges) {
  const Ref<CountingFST> grammar =
      NewRef<CountingFST>(Grammar({{0, {1, 1, 1, 0}}, {0, {1, FST_LABEL_EPSILON, 9, 0}}}, 1));
  const auto compiler = NewRef<FSTCompiler>(grammar, Spell({{1, {{5, 7}, {5, 8}}}}), 0);
  const auto paths = ListPaths(*compiler, 5);
  const StateId end = compiler->GetMappedStateId(1);
  grammar->fetches = 0;
  EXPECT_EQ(ListPaths(*compiler, 5), paths);
  EXPECT_TRUE(compiler->FetchState(0, kQueryHasEpsilonArcs));
  EXPECT_FALSE(compiler->FetchState(0, kQueryNoEpsilonArcs | kQueryFinal));
  EXPECT_TRUE(compiler->FetchState(end, kQueryFinal));
  EXPECT_FALSE(compiler->FetchState(end, kQueryHasEpsilonArcs));
  EXPECT_EQ(grammar->fetches, 0u);

  compiler->AddEntryState(1);
  for (int step = 0; step < 3; step++) {
    if (step == 1) compiler->SetCacheSize(1);
    if (step == 2) compiler->SetTranscriptions(Spell({{1, {{6}}}}));
    EXPECT_EQ(compiler->GetMappedStateId(1), 0u);
    EXPECT_EQ(compiler->GetMappedStateId(0), 1u);  // the initial state follows
    EXPECT_EQ(ListPaths(*compiler, 5),
              step < 2 ? paths : (std::vector<FSTPath>{{{}, {9}, 0}, {{6}, {1}, 0}}));
  }
  EXPECT_EQ(compiler->GetMaxBranchFactor(), 2u);
}

// What changes beneath the compiler shows after the next reset, whatever the operator.
TEST(FSTCompilerTest, ResetForgetsWhatTheGrammarWas) {
  const Ref<FST> words = Grammar({{0, {1, 1, 1, 100}}, {1, {2, 2, 2, 50}}, {0, {2, 3, 3, 7}}}, 2);
  const Ref<FST> guest = Grammar({{0, {1, 4, 4, 9}}, {1, {2, 1, 1, 3}}}, 2);
  const auto scaled = NewRef<FSTScaleWeights>(words);
  const auto partial = NewRef<FSTPartial>(words);
  partial->ModifyState(1, 0, 0, true);
  const auto injected = NewRef<FSTInject>(words, 1, 0);
  injected->InitializeGroup(0, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 1);
  injected->InitializeGroupInstance(0, 0, 0, 2, 5);

  const Ref<Spellings> spellings =
      Spell({{1, {{5, 7}}}, {2, {{5, 8, 9}}}, {3, {{6}}}, {4, {{5, 7}, {7, 7, 7}}}});
  const struct {
    const char* name;
    Ref<FST> grammar;
    std::function<void()> change;
  } kCases[] = {
      {"score factor", scaled, [&] { scaled->factor = 300; }},
      {"closed state opens", partial, [&] { partial->ModifyState(1, 0, 0, false); }},
      {"guest comes in", injected, [&] { injected->SetGroupFst(0, guest, kNoState, {}); }},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const auto compiler = NewRef<FSTCompiler>(c.grammar, spellings, 10);
    const auto before = ListPaths(*compiler, 12);
    compiler->GetMaxStateId();
    c.change();
    compiler->Reset();
    const auto after = ListPaths(*compiler, 12);
    EXPECT_NE(after, before);
    EXPECT_EQ(after, ListPaths(*NewRef<FSTCompiler>(c.grammar, spellings, 10), 12));
    EXPECT_LE(FSTCount(*compiler).maxStateId, compiler->GetMaxStateId());
  }
}

TEST(FSTCompilerTest, SizesAreArchivedAndLoaded) {
  const Ref<FST> grammar = Grammar({{0, {1, 1, 1, 0}}}, 1);
  const Ref<Spellings> words = Spell({{1, {{5, 7, 8}, {5, 9}}}});
  const auto compiler = NewRef<FSTCompiler>(grammar, words, 0);
  const StateId maxStateId = compiler->GetMaxStateId();
  std::vector<std::byte> stored = compiler->ArchiveSizes();

  const Ref<CountingFST> counted = NewRef<CountingFST>(grammar);
  const auto other = NewRef<FSTCompiler>(counted, words, 0);
  other->LoadSizes(stored);
  counted->fetches = 0;
  EXPECT_EQ(other->GetMaxBranchFactor(), 2u);
  EXPECT_EQ(counted->fetches, 0u);
  EXPECT_EQ(other->GetMaxStateId(), maxStateId);

  stored.resize(stored.size() - 4);
  const auto partly = NewRef<FSTCompiler>(counted, words, 0);
  partly->LoadSizes(stored);
  EXPECT_EQ(partly->GetMaxBranchFactor(), 2u);  // computed
  EXPECT_GT(counted->fetches, 0u);

  // A damaged record, which says too little, isn't believed: views that number further states
  // behind the largest would give one id to two of them.
  std::vector<std::byte> damaged = compiler->ArchiveSizes();
  StoreLe<std::uint32_t>(&damaged[damaged.size() - 8], 1);
  partly->LoadSizes(damaged);
  EXPECT_THROW(FSTCount(*partly), DataError);

  EXPECT_THROW(partly->LoadSizes(std::span(stored).first(10)), DataError);
  EXPECT_THROW(partly->LoadSizes(grammar->FillBuffer()), DataError);
}

}  // namespace
}  // namespace tessal::fst
