// Fetching from the flat FST in the order of a search, beside a loop over plain arrays.
#include <benchmark/benchmark.h>

#include <vector>

#include "run_benchmarks.h"
#include "tessal/fst/depth_first.h"
#include "tessal/fst/flat.h"
#include "tessal/testing/fst_workloads.h"

namespace tessal::fst {
namespace {

// The frontier holds state ids of this very `fst`, so the two must stay together.
struct Workload {
  Ref<FSTFlat> fst;
  std::vector<StateId> frontier;
};

const Workload& Lexicon() {
  // Built on first use and kept, so that the benchmarks sharing it fetch the same states in the
  // same order.
  static const Workload workload = [] {
    const Ref<FSTFlat> fst = MakeLexicon(LexiconWords());
    return Workload{fst, RecordFrontier(*fst)};
  }();
  return workload;
}
const Workload& LexiconWalks() {
  // Shares the lexicon's network; only the order of fetching differs, so a difference in time
  // comes from the order.
  static const Workload workload{Lexicon().fst, RecordWalks(*Lexicon().fst)};
  return workload;
}
const Workload& Bigrams() {
  static const Workload workload = [] {
    const Ref<FSTFlat> fst = MakeBigramGrammar();
    return Workload{fst, RecordFrontier(*fst)};
  }();
  return workload;
}

void CountArcs(benchmark::State& state, std::uint64_t nbrArcs) {
  // Seconds per arc, as the inverse of a rate: 1,000,000 arcs in 0.005 s show as 5 ns.
  state.counters["s/arc"] = benchmark::Counter(
      static_cast<double>(nbrArcs), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

// Takes a function rather than a workload, so that a network is built when its benchmark runs, not
// while benchmarks are registered.
void FetchFlat(benchmark::State& state, const Workload& (*get)()) {
  const Workload& workload = get();
  std::uint64_t nbrArcs = 0;
  for (auto _ : state) nbrArcs += FetchFrontier(*workload.fst, workload.frontier);
  CountArcs(state, nbrArcs);
}

// The least that any FST can cost: no calls, no queries, no ownership.
void PlainArrays(benchmark::State& state, const Workload& (*get)()) {
  const Workload& workload = get();
  struct Record {
    // The last two fields stay 0 and aren't read; they make a record 16 bytes long.
    std::uint32_t firstArc, nbrArcs, flags, weight;
  };
  // Indexed by state id, hence one more than the highest id. States that the sort doesn't list
  // keep zero arcs.
  std::vector<Record> records(workload.fst->GetMaxStateId() + 1);
  std::vector<FSTArc> arcs;
  for (const StateId id : SortTopologically(*workload.fst).finished) {
    const FSTState from = workload.fst->FetchState(id, kQueryAny);
    // `firstArc` is taken before the state's arcs are appended: after a state with 3 arcs, the
    // next one starts at 3.
    records[id] = {static_cast<std::uint32_t>(arcs.size()),
                   static_cast<std::uint32_t>(from.Arcs().size()), 0, 0};
    arcs.insert(arcs.end(), from.Arcs().begin(), from.Arcs().end());
  }
  std::uint64_t nbrArcs = 0;
  for (auto _ : state) {
    std::uint32_t seen = 0;
    for (const StateId id : workload.frontier) {
      const Record& record = records[id];
      for (std::uint32_t i = 0; i < record.nbrArcs; ++i) {
        const FSTArc& arc = arcs[record.firstArc + i];
        // Mixes all four fields into one value, which is then kept, so that the compiler can't
        // leave out the loads.
        seen ^= arc.target + arc.input + arc.output + static_cast<std::uint32_t>(arc.weight);
      }
      nbrArcs += record.nbrArcs;
    }
    benchmark::DoNotOptimize(seen);
  }
  CountArcs(state, nbrArcs);
}

// Each workload is registered for both loops, so the cost of the FST's interface shows as the
// difference within a pair.
BENCHMARK_CAPTURE(FetchFlat, lexicon, Lexicon)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PlainArrays, lexicon, Lexicon)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FetchFlat, lexicon_walks, LexiconWalks)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PlainArrays, lexicon_walks, LexiconWalks)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FetchFlat, bigrams, Bigrams)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(PlainArrays, bigrams, Bigrams)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::fst

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
