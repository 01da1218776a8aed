// What stored formats cost: size, fetching in the order of a search, and encoding.
//
// "of_flat" is the size relative to 16 bytes an arc and 12 a state. A search should take at most
// four times as long to fetch from a stored FST as from the flat one.
//
// The smallest stored form takes less than 0.4 of the flat one: packed for the lexicon, in field
// syntax for the bigrams. Packed bigrams take more. Of the 7.9 bytes of an arc, 1 says what
// follows, 3 are its labels, 2 its target and nearly 2 its weight, which has nothing to do with
// that of the arc before; 0.4 of the flat form would leave half a byte for it.
#include <benchmark/benchmark.h>

#include <array>
#include <numeric>
#include <string>
#include <vector>

#include "run_benchmarks.h"
#include "tessal/fst/compiler/compiler.h"
#include "tessal/fst/compressed.h"
#include "tessal/fst/depth_first.h"
#include "tessal/fst/field_syntax.h"
#include "tessal/fst/flat.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/fst/toolkit/compact.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

struct Workload {
  std::string name;
  Ref<FSTFlat> fst;
  std::vector<StateId> frontier;
  Workload(std::string title, Ref<FSTFlat> flat)
      : name(std::move(title)), fst(std::move(flat)), frontier(RecordFrontier(*fst)) {}
};

struct Format {
  std::string name;
  Ref<FST> (*encode)(FST& source);
};

template <std::uint32_t kOptions>
Ref<FST> Pack(FST& source) {
  return FSTPacked3::FromFST(source, kOptions);
}

// Each word is its own symbol, so that the compiled network is the grammar itself.
class WordsAsSymbols final : public Transcriptions {
 public:
  WordsAsSymbols() {
    std::iota(symbols_.begin(), symbols_.end(), std::uint16_t{0});
    for (const std::uint16_t& symbol : symbols_) words_.emplace_back(&symbol, 1);
  }
  std::span<const Transcription> GetTranscriptions(Label word) const override {
    return {&words_[word], 1};
  }
  std::uint64_t GetMemoryInUse() const override { return 0; }

 private:
  std::array<std::uint16_t, 0x8000> symbols_;
  std::vector<Transcription> words_;
};

Ref<FST> Compile(FST& source) {
  const auto compiler = NewRef<FSTCompiler>(FSTFlat::FromFST(source), NewRef<WordsAsSymbols>(), 0);
  FSTCount(*compiler);  // its states come into being when they are fetched
  return compiler;
}

const auto kSecondsEach = benchmark::Counter::kIsRate | benchmark::Counter::kInvert;

void Fetch(benchmark::State& state, const Workload& workload, const Format& format) {
  const Ref<FST> fst = format.encode(*workload.fst);
  const std::vector<StateId> frontier = MapFrontier(workload.frontier, *fst);
  double nbrArcs = 0;
  for (auto _ : state) nbrArcs += static_cast<double>(FetchFrontier(*fst, frontier));
  state.counters["s/arc"] = benchmark::Counter(nbrArcs, kSecondsEach);

  const auto size = static_cast<double>(fst->FillBuffer().size());
  const auto allArcs = static_cast<double>(workload.fst->NbrArcs());
  state.counters["bytes/arc"] = size / allArcs;
  state.counters["of_flat"] = size / (16 * allArcs + 12.0 * workload.fst->NbrStates());
}

void Encode(benchmark::State& state, const Workload& workload, const Format& format) {
  for (auto _ : state) format.encode(*workload.fst);
  const double nbrArcs = static_cast<double>(workload.fst->NbrArcs() * state.iterations());
  state.counters["s/arc"] = benchmark::Counter(nbrArcs, kSecondsEach);
}

Ref<FSTFlat> MakeBigrams(std::int64_t nbrArcs) {
  return MakeBigramGrammar(static_cast<std::uint32_t>(nbrArcs / 50), 50);
}
// Half of the states are in chains, many of which spell the same.
Ref<FSTFlat> MakeShuffledChains(std::int64_t nbrArcs) {
  RandomFSTOptions options = LargeFST();
  options.nbrStates = static_cast<std::uint32_t>(nbrArcs * 2 / 3);
  return MakeRandomFST(1, options);
}
// The same, its states numbered as a walk meets them.
Ref<FSTFlat> MakeChains(std::int64_t nbrArcs) { return FSTCompact(*MakeShuffledChains(nbrArcs)); }

// Time should grow in line with size, but for what the memory adds: "walk" is one depth-first walk
// through the same FST, which has nothing to do but wait for it.
void EncodeBySize(benchmark::State& state, Ref<FSTFlat> (*make)(std::int64_t nbrArcs),
                  void (*encode)(FST& source)) {
  const Ref<FSTFlat> fst = make(state.range(0));
  for (auto _ : state) encode(*fst);
  const double nbrArcs = static_cast<double>(fst->NbrArcs() * state.iterations());
  state.counters["s/arc"] = benchmark::Counter(nbrArcs, kSecondsEach);
}
void Sizes(benchmark::internal::Benchmark* bench) {
  bench->Arg(100000)->Arg(1000000)->Arg(4000000)->ArgName("arcs")->Unit(benchmark::kMillisecond);
}
void Walk(FST& source) { FSTCount(source); }
void PackOnly(FST& source) { FSTPacked3::FromFST(source); }
BENCHMARK_CAPTURE(EncodeBySize, bigrams_walk, MakeBigrams, Walk)->Apply(Sizes);
BENCHMARK_CAPTURE(EncodeBySize, bigrams_packed, MakeBigrams, PackOnly)->Apply(Sizes);
BENCHMARK_CAPTURE(EncodeBySize, chains_walk, MakeChains, Walk)->Apply(Sizes);
BENCHMARK_CAPTURE(EncodeBySize, chains_packed, MakeChains, PackOnly)->Apply(Sizes);
BENCHMARK_CAPTURE(EncodeBySize, shuffled_chains_walk, MakeShuffledChains, Walk)->Apply(Sizes);
BENCHMARK_CAPTURE(EncodeBySize, shuffled_chains_packed, MakeShuffledChains, PackOnly)->Apply(Sizes);

void RegisterAll() {
  static const std::vector<Format> formats = {
      {"flat", [](FST& source) -> Ref<FST> { return FSTFlat::FromFST(source); }},
      {"compiler", Compile},
      {"compressed", [](FST& source) -> Ref<FST> { return FSTCompressed::FromFST(source); }},
      {"field_syntax", [](FST& source) -> Ref<FST> { return FSTFieldSyntax::FromFST(source); }},
      {"packed", Pack<0>},
      {"packed_fast", Pack<kPackedFast>},
      {"packed_odl", Pack<kPackedOdl>},
      {"packed_dummy", Pack<static_cast<std::uint32_t>(FSTPackedFormat::Dummy)>},
      {"packed_generic", Pack<static_cast<std::uint32_t>(FSTPackedFormat::Generic)>},
  };
  static const std::vector<Workload> workloads = {
      {"lexicon", MakeLexicon(LexiconWords())},
      {"bigrams", MakeBigramGrammar()},
  };
  for (const Workload& workload : workloads) {
    for (const Format& format : formats) {
      const std::string name = "/" + workload.name + "/" + format.name;
      benchmark::RegisterBenchmark(("Fetch" + name).c_str(), Fetch, workload, format)
          ->Unit(benchmark::kMillisecond);
      benchmark::RegisterBenchmark(("Encode" + name).c_str(), Encode, workload, format)
          ->Unit(benchmark::kMillisecond);
    }
  }
}

}  // namespace
}  // namespace tessal::fst

int main(int argc, char** argv) {
  return tessal::RunBenchmarks(argc, argv, tessal::fst::RegisterAll);
}
