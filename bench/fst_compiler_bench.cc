// From the start of an utterance to the first states of a large phrase list, and fetching from its
// network in the order of a search.
#include <benchmark/benchmark.h>

#include <string>
#include <utility>
#include <vector>

#include "run_benchmarks.h"
#include "tessal/fst/compiler/compact_rnd.h"
#include "tessal/fst/compiler/compiler.h"
#include "tessal/testing/fst_workloads.h"

namespace tessal::fst {
namespace {

constexpr std::uint32_t kFirstStates = 10000;

// One symbol a letter.
class SpelledWords final : public Transcriptions {
 public:
  // The spans view the letters in `symbols_`, so those must not change after construction.
  explicit SpelledWords(std::span<const std::string> words) : symbols_(words.size()) {
    for (std::size_t i = 0; i < words.size(); i++) {
      symbols_[i].assign(words[i].begin(), words[i].end());
      spans_.emplace_back(symbols_[i]);
    }
  }
  // A word has exactly one transcription, returned as a view of its entry. `word` must be below
  // the number of words, as nothing checks it.
  std::span<const Transcription> GetTranscriptions(Label word) const override {
    return {&spans_[word], 1};
  }
  std::uint64_t GetMemoryInUse() const override { return 0; }

 private:
  std::vector<std::vector<std::uint16_t>> symbols_;
  std::vector<Transcription> spans_;
};

struct PhraseList {
  Ref<FST> grammar;
  Ref<const Transcriptions> words;
};

// 100,000 arcs between two states.
const PhraseList& List() {
  // Built on the first call and shared by later ones. The benchmarks call it outside their timed
  // loops, so its cost isn't counted.
  static const PhraseList list = [] {
    const std::vector<std::string> words = LexiconWords();
    FSTFlatBuilder builder;
    builder.AddState(0);
    builder.AddState(1, FSTFlagStateIsFinal);
    builder.SetInitialState(0);
    for (Label word = 0; word < words.size(); word++) {
      // Input is the word's index, which also picks its transcription; output is one higher. Word
      // 1234 gives input 1234, output 1235 and weight 234.
      builder.AddArc(0, {1, word, word + 1, static_cast<Weight>(word % 1000)});
    }
    return PhraseList{builder.Finish(), NewRef<SpelledWords>(words)};
  }();
  return list;
}

// Fetches the states nearest to the initial one.
void FetchFirstStates(FST& fst) {
  // Serves as the queue of a breadth-first walk: `next` runs through it while new targets are
  // added behind. It must be indexed, since growing would invalidate iterators.
  std::vector<StateId> ids{fst.GetInitialStateId()};
  std::vector<char> seen;
  for (std::size_t next = 0; next < ids.size() && next < kFirstStates; next++) {
    const FSTState state = fst.FetchState(ids[next], kQueryAny);
    for (const FSTArc& arc : state.Arcs()) {
      // Ids aren't known in advance, so the marks grow on demand, with 1000 to spare: target 2500
      // may lengthen them to 3500.
      if (arc.target >= seen.size()) seen.resize(arc.target + 1000);
      if (!std::exchange(seen[arc.target], 1)) ids.push_back(arc.target);
    }
  }
  // Keeps the compiler from dropping the walk as unused.
  benchmark::DoNotOptimize(ids.data());
}

void FirstStatesAfterLoading(benchmark::State& state) {
  const PhraseList& list = List();
  for (auto _ : state) {
    // Made anew in each iteration, so that construction is timed along with the first fetches.
    const auto compiler = NewRef<FSTCompiler>(list.grammar, list.words, 10);
    compiler->Reset();
    FetchFirstStates(*compiler);
  }
}
BENCHMARK(FirstStatesAfterLoading)->Unit(benchmark::kMillisecond);

void FirstStatesAfterReset(benchmark::State& state) {
  // Made once outside the loop: only the reset and the fetches after it are timed.
  const auto compiler = NewRef<FSTCompiler>(List().grammar, List().words, 10);
  for (auto _ : state) {
    compiler->Reset();
    FetchFirstStates(*compiler);
  }
}
BENCHMARK(FirstStatesAfterReset)->Unit(benchmark::kMillisecond);

void CountArcs(benchmark::State& state, std::uint64_t nbrArcs) {
  // A rate is arcs per second; inverted, it is seconds per arc. 2,000,000 arcs in 0.01 s show as 5
  // ns.
  state.counters["s/arc"] = benchmark::Counter(
      static_cast<double>(nbrArcs), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

void Fetch(benchmark::State& state, FST& fst) {
  // Recorded before timing starts, and from the very network that is fetched, so the state ids fit
  // it.
  const std::vector<StateId> frontier = RecordFrontier(fst);
  std::uint64_t nbrArcs = 0;
  for (auto _ : state) nbrArcs += FetchFrontier(fst, frontier);
  CountArcs(state, nbrArcs);
}
void FetchCompiler(benchmark::State& state) {
  // The temporary reference lives until the call returns, which keeps the network alive throughout
  // the benchmark.
  Fetch(state, *NewRef<FSTCompiler>(List().grammar, List().words, 10));
}
void FetchFlatCopy(benchmark::State& state) {
  // Takes the same grammar, words and last argument as the compiler above, so the two times can be
  // compared.
  Fetch(state, *FSTCompactRnd_CreateFromFST(List().grammar, List().words, 10));
}
// More states of the grammar are in use than the compiler keeps records of.
PhraseList Bigrams() { return {MakeBigramGrammar(), NewRef<SpelledWords>(LexiconWords(20001))}; }
void FetchCompilerBigrams(benchmark::State& state) {
  // Built on each call of the benchmark function, unlike the phrase list, but still before the
  // timed loop.
  const PhraseList bigrams = Bigrams();
  Fetch(state, *NewRef<FSTCompiler>(bigrams.grammar, bigrams.words, 10));
}
void FetchFlatCopyBigrams(benchmark::State& state) {
  // The local holds references to grammar and words while the copy is made and fetched.
  const PhraseList bigrams = Bigrams();
  Fetch(state, *FSTCompactRnd_CreateFromFST(bigrams.grammar, bigrams.words, 10));
}
BENCHMARK(FetchCompiler)->Unit(benchmark::kMillisecond);
BENCHMARK(FetchFlatCopy)->Unit(benchmark::kMillisecond);
BENCHMARK(FetchCompilerBigrams)->Unit(benchmark::kMillisecond);
BENCHMARK(FetchFlatCopyBigrams)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::fst

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
