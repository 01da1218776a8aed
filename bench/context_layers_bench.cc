// What it costs to fetch a grammar of 100,000 words through the layers of its context, in the order
// of a search, beside the same network without them.
#include <benchmark/benchmark.h>

#include "context/layers/fields.h"
#include "context/layers/guest_merge.h"
#include "context/layers/host_slots.h"
#include "context/layers/rules.h"
#include "run_benchmarks.h"
#include "testing/fst_workloads.h"
#include "testing/full_grammar.h"

namespace tessal::testing {
namespace {

// The grammar with everything, and the words beside it.
GrammarData Words(std::size_t count) {
  GrammarData data = FullGrammar({{0, 0, 0, 0}, {1, 1, 1, 1}});
  constexpr fst::StateId kStart = 10000;
  data.AddEpsilon(0, kStart);
  data.fst.AddState(kStart + 1, fst::FSTFlagStateIsFinal);
  for (const std::string& word : fst::LexiconWords(count)) {
    data.AddWordArc(kStart, data.AddWord(word), kStart + 1, 10);
  }
  return data;
}

Ref<LayeredFstContext> Grammar() {
  static const std::vector<std::byte> stored = StoreGrammar(Words(100000), Form::Words);
  return LoadGrammar(stored);
}

Ref<fst::FST> Compiled() {
  GrammarData data = Words(100000);
  return fst::MakeFST<fst::FSTCompiler>(data.fst.Finish(), data.transcriptions, 0);
}
Ref<fst::FST> Flat() { return fst::FSTFlat::FromFST(*Compiled()); }

void Fetch(benchmark::State& state, fst::FST& fst) {
  const std::vector<fst::StateId> frontier = fst::RecordFrontier(fst);
  std::uint64_t nbrArcs = 0;
  for (auto _ : state) nbrArcs += fst::FetchFrontier(fst, frontier);
  state.counters["s/arc"] = benchmark::Counter(
      static_cast<double>(nbrArcs), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

void FetchNetwork(benchmark::State& state, Ref<fst::FST> (*make)()) { Fetch(state, *make()); }
BENCHMARK_CAPTURE(FetchNetwork, flat, Flat)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FetchNetwork, compiled, Compiled)->Unit(benchmark::kMillisecond);

void FetchUntouched(benchmark::State& state) {
  const Ref<LayeredFstContext> grammar = Grammar();
  Fetch(state, *grammar->FetchSearchFst());
}
BENCHMARK(FetchUntouched)->Unit(benchmark::kMillisecond);

// Everything that can be done with a grammar has been done.
void FetchChanged(benchmark::State& state) {
  const Ref<LayeredFstContext> grammar = Grammar();
  const auto guest = LoadGrammar(StoreGrammar(Words(10000), Form::Words));
  grammar->Config().SetParam(kLmFactor, 150);
  grammar->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
  grammar->QueryInterface<ICtxRuleActivation>()->DeactivateRule("bye");
  grammar->QueryInterface<ICtxFieldActivation>()->ActivateField("F0", "F1", FieldStatus::Open);
  grammar->QueryInterface<ICtxGuestMerge>()->AddGuest(guest, 0);
  Fetch(state, *grammar->FetchSearchFst());
}
BENCHMARK(FetchChanged)->Unit(benchmark::kMillisecond);

void FillSlot(benchmark::State& state) {
  const Ref<LayeredFstContext> grammar = Grammar();
  const auto guest = LoadGrammar(StoreGrammar(Words(10000), Form::Words));
  auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
  for (auto _ : state) {
    slots.AddGuest("name", guest, false);
    slots.RemoveGuest("name");
  }
}
BENCHMARK(FillSlot)->Unit(benchmark::kMillisecond);

void Load(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(Grammar());
}
BENCHMARK(Load)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::testing

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
