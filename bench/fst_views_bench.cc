// What it costs to fetch the lexicon through each view, in the order of a search.
#include <benchmark/benchmark.h>

#include <cstdio>

#include "run_benchmarks.h"
#include "tessal/fst/views/cache.h"
#include "tessal/fst/views/inject.h"
#include "tessal/fst/views/merge.h"
#include "tessal/fst/views/partial.h"
#include "tessal/fst/views/patched.h"
#include "tessal/fst/views/scale_weights.h"
#include "tessal/testing/fst_workloads.h"

namespace tessal::fst {
namespace {

// Times how fast a recorded frontier of states is fetched from one lexicon, bare and behind six
// kinds of view. The lexicon is built on the first call and then shared, so the figures differ by
// the view alone. A maker such as Cached or Merged wraps it, and Fetch gets that maker as a
// function pointer, builds the FST, records its frontier and replays it in the timed loop.
Ref<FST> Lexicon() {
  static const Ref<FST> lexicon = MakeLexicon(LexiconWords());
  return lexicon;
}

Ref<FST> Cached() { return NewRef<FSTCache>(Lexicon(), 4096u); }
Ref<FST> Scaled() { return NewRef<FSTScaleWeights>(Lexicon(), 100u); }

Ref<FST> Partial() {
  const auto partial = NewRef<FSTPartial>(Lexicon());
  for (StateId id = 0; id < 100; ++id) partial->ModifyState(id, 0, 0, false);
  return partial;
}

Ref<FST> Patched() {
  // The third argument is the first id past those of the lexicon. The list of replacements is
  // empty, so this measures the view with nothing replaced.
  return NewRef<FSTPatched>(Lexicon(), NewRef<FSTFlat>(nullptr), Lexicon()->GetMaxStateId() + 1,
                            std::vector<FSTPatched::Replacement>());
}

// All words lie in a slot.
Ref<FST> Injected() {
  FSTFlatBuilder builder;
  builder.AddState(0);
  builder.AddState(1, FSTFlagStateIsFinal);
  builder.SetInitialState(0);
  const auto inject = NewRef<FSTInject>(builder.Finish(), 1u, std::uint16_t{0});
  inject->InitializeGroup(0, FST_LABEL_EPSILON, FST_LABEL_EPSILON, 1);
  inject->InitializeGroupInstance(0, 0, 0, 1, 0);
  inject->SetGroupFst(0, Lexicon(), kNoState, {{}, 1000, 1000});
  return inject;
}

Ref<FST> Merged() {
  return NewRef<FSTMerge>(std::vector<FSTMerge::Part>{{Lexicon(), {}}, {Lexicon(), {}}});
}

void Fetch(benchmark::State& state, Ref<FST> (*make)()) {
  const Ref<FST> fst = make();
  // Recorded from the view itself and outside the timed loop, so that neither building nor
  // recording counts.
  const std::vector<StateId> frontier = RecordFrontier(*fst);
  std::uint64_t nbrArcs = 0;
  for (auto _ : state) nbrArcs += FetchFrontier(*fst, frontier);
  // A rate divides the arcs by the time, and inverting it gives seconds for one arc: 2,000,000
  // arcs in 0.01 s make 5e-9. So views with different numbers of arcs can be compared.
  state.counters["s/arc"] = benchmark::Counter(
      static_cast<double>(nbrArcs), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

BENCHMARK_CAPTURE(Fetch, flat, Lexicon)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Fetch, scaled, Scaled)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Fetch, partial, Partial)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Fetch, patched, Patched)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Fetch, cached, Cached)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Fetch, injected, Injected)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Fetch, merged, Merged)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::fst

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
