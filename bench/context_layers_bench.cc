// What it costs to fetch a grammar of 100,000 words through the layers of its context, in the order
// of a search, beside the same network without them.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <memory_resource>
#include <string>

#include "file_callbacks.h"
#include "run_benchmarks.h"
#include "tessal/context/layers/fields.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/context/layers/rules.h"
#include "tessal/context/simple_fst_context.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/testing/full_grammar.h"

namespace tessal::testing {
namespace {

// The grammar with everything, and the words beside it.
GrammarData Words(std::size_t count) {
  GrammarData data = FullGrammar({{0, 0, 0, 0}, {1, 1, 1, 1}});
  // The words hang between this state and the next, reached by an epsilon from state 0. The states
  // of FullGrammar have to stay below this number, or the words would be mixed up with them.
  constexpr fst::StateId kStart = 10000;
  data.AddEpsilon(0, kStart);
  data.fst.AddState(kStart + 1, fst::FSTFlagStateIsFinal);
  // Each word is a single arc between the same two states, so the first of them has as many arcs
  // as there are words.
  for (const std::string& word : fst::LexiconWords(count)) {
    data.AddWordArc(kStart, data.AddWord(word), kStart + 1, 10);
  }
  return data;
}

Ref<LayeredFstContext> Grammar() {
  // Built and stored once for all benchmarks. Each call loads a context of its own, so that
  // changes made by one benchmark don't reach another.
  static const std::vector<std::byte> stored = StoreGrammar(Words(100000), Form::Words);
  return LoadGrammar(stored);
}

Ref<fst::FST> Compiled() {
  // The words that Grammar stores, but compiled straight from network and transcriptions, without
  // a context around them.
  GrammarData data = Words(100000);
  return NewRef<fst::FSTCompiler>(data.fst.Finish(), data.transcriptions, 0);
}
// Copied out in full, so that a fetch has nothing left to compile: the lower end of the
// comparison.
Ref<fst::FST> Flat() { return fst::FSTFlat::FromFST(*Compiled()); }

void Fetch(benchmark::State& state, fst::FST& fst) {
  // Recorded before the clock runs; each pass then fetches the same states in the same order.
  const std::vector<fst::StateId> frontier = fst::RecordFrontier(fst);
  std::uint64_t nbrArcs = 0;
  for (auto _ : state) nbrArcs += fst::FetchFrontier(fst, frontier);
  // A rate turned upside down: total time divided by the arcs of all passes. A million arcs in 10
  // ms show as 10 ns.
  state.counters["s/arc"] = benchmark::Counter(
      static_cast<double>(nbrArcs), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
}

// Takes a function, so that a network is built only when its benchmark runs. The temporary
// reference keeps it alive until Fetch returns.
void FetchNetwork(benchmark::State& state, Ref<fst::FST> (*make)()) { Fetch(state, *make()); }
BENCHMARK_CAPTURE(FetchNetwork, flat, Flat)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(FetchNetwork, compiled, Compiled)->Unit(benchmark::kMillisecond);

// The layers are there, but nothing has been changed in them; what this takes beyond the bare
// networks is the price of having them.
void FetchUntouched(benchmark::State& state) {
  const Ref<LayeredFstContext> grammar = Grammar();
  Fetch(state, *grammar->FetchSearchFst());
}
BENCHMARK(FetchUntouched)->Unit(benchmark::kMillisecond);

// Everything that can be done with a grammar has been done.
void FetchChanged(benchmark::State& state) {
  const Ref<LayeredFstContext> grammar = Grammar();
  // Used twice below: in the slot "name" and merged into the grammar itself.
  const auto guest = LoadGrammar(StoreGrammar(Words(10000), Form::Words));
  grammar->Config().SetParam(kLmFactor, 150);
  grammar->QueryInterface<ICtxHostSlots>()->AddGuest("name", guest, false);
  grammar->QueryInterface<ICtxRuleActivation>()->DeactivateRule("bye");
  grammar->QueryInterface<ICtxFieldActivation>()->ActivateField("F0", "F1", FieldStatus::Open);
  grammar->QueryInterface<ICtxGuestMerge>()->AddGuest(guest, 0);
  // Fetched after all the changes, so that the network reflects every one of them.
  Fetch(state, *grammar->FetchSearchFst());
}
BENCHMARK(FetchChanged)->Unit(benchmark::kMillisecond);

void FillSlot(benchmark::State& state) {
  const Ref<LayeredFstContext> grammar = Grammar();
  const auto guest = LoadGrammar(StoreGrammar(Words(10000), Form::Words));
  auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
  // Added and removed in the same pass, so that each pass finds the slot as the first one did. The
  // time is that of both calls, with no network fetched.
  for (auto _ : state) {
    slots.AddGuest("name", guest, false);
    slots.RemoveGuest("name");
  }
}
BENCHMARK(FillSlot)->Unit(benchmark::kMillisecond);

// A grammar whose packed network takes some 50 MB, in a file that the system has in memory.
const std::string& LargeFile() {
  // The file is written on the first call only; later calls just return its path.
  static const std::string path = [] {
    const std::string name = std::filesystem::temp_directory_path() / "tessal_context_bench";
    const Ref<fst::FSTFlat> bigrams = fst::MakeBigramGrammar(100000, 55);
    bigrams->SortArcs();
    const auto grammar = NewRef<SimpleFstContext>(LetterModel());
    grammar->SetFst(fst::FSTPacked3::FromFST(*bigrams, fst::kPackedFast));
    grammar->SetHmmDict(std::make_shared<HMMDict>(LetterModel().get()));
    MemoryOutputStream out;
    BlockStreamWriter writer(out, std::pmr::new_delete_resource());
    grammar->Archive(writer);
    // Closed before the bytes are taken, so that the stream has all that was written.
    writer.Close();
    // The temporary stream is destroyed at the end of the statement, which flushes and closes the
    // file before anyone opens it.
    std::ofstream(name, std::ios::binary)
        .write(reinterpret_cast<const char*>(out.bytes().data()),
               static_cast<std::streamsize>(out.bytes().size()));
    return name;
  }();
  return path;
}

Ref<RandomReader> OpenFile(const std::string& path) {
  return OpenCallbackReader(kFileCallbacks, std::fopen(path.c_str(), "rb"),
                            std::pmr::new_delete_resource());
}

void LoadLarge(benchmark::State& state) {
  // Writes the file, if need be, before the clock runs.
  LargeFile();
  for (auto _ : state) benchmark::DoNotOptimize(LoadGrammar(OpenFile(LargeFile())));
}
// A yardstick for LoadLarge: what it takes merely to read the same file and touch all of it.
void ReadAndSum(benchmark::State& state) {
  LargeFile();
  std::uint64_t sum = 0;
  for (auto _ : state) {
    const Ref<RandomReader> reader = OpenFile(LargeFile());
    // Whole words of 8 bytes; up to 7 bytes at the end of the file are not read.
    std::vector<std::uint64_t> words(reader->Size() / 8);
    reader->ReadAt(0, std::as_writable_bytes(std::span(words)));
    for (const std::uint64_t word : words) sum += word;
  }
  benchmark::DoNotOptimize(sum);
  state.counters["MB"] = static_cast<double>(std::filesystem::file_size(LargeFile())) / 1e6;
}
BENCHMARK(LoadLarge)->Unit(benchmark::kMillisecond);
BENCHMARK(ReadAndSum)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::testing

int main(int argc, char** argv) {
  const int result = tessal::RunBenchmarks(argc, argv);
  std::error_code ignored;
  // Has to be the name that LargeFile uses. With the error code, nothing is thrown if the file
  // isn't there, as when a filter left out the benchmarks that write it.
  std::filesystem::remove(std::filesystem::temp_directory_path() / "tessal_context_bench", ignored);
  return result;
}
