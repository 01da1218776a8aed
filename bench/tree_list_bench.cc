// What it costs to put 100,000 names on a word list and to load it, beside a phrase list.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <memory_resource>
#include <string>
#include <vector>

#include "run_benchmarks.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/context/list/list_context.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/treectx/words/tree_context.h"

namespace tessal::testing {
namespace {

constexpr std::uint32_t kNames = 100000;

const std::vector<std::string>& Names() {
  static const std::vector<std::string> names = fst::LexiconWords(kNames);
  return names;
}

// Every letter is a phone.
const Ref<AcMod>& Model() {
  static const Ref<AcMod> model = [] {
    authoring::ModelSpec spec;
    spec.phones.clear();
    for (char letter = 'a'; letter <= 'z'; ++letter) spec.phones.emplace_back(1, letter);
    spec.phones.emplace_back("#");
    spec.AddWakeUpSymbols();
    const authoring::RandomMixtures mixtures(1, 30, 1, spec.featureDim);
    mixtures.FillIn(spec);
    return authoring::LoadModel(spec);
  }();
  return model;
}

struct WordList {
  using Context = TreeContext;
  static Ref<TreeContext> Make() {
    const auto list = NewRef<TreeContext>(Model(), TREECTX_OPT_FLATLIST);
    for (std::uint32_t i = 0; i < kNames; ++i) {
      const TranscriptionItem item{TranscriptionType::Text, Names()[i], {}};
      const TreeCtxWord word{Names()[i], i, {&item, 1}};
      list->AddStrings({&word, 1});
    }
    return list;
  }
};

struct PhraseList {
  using Context = ListContext;
  static Ref<ListContext> Make() {
    const auto list = NewRef<ListContext>(Model(), ListIds::Both, 32u);
    for (std::uint32_t i = 0; i < kNames; ++i) {
      const TranscriptionItem item{TranscriptionType::Text, Names()[i], {}};
      const ListCtxEntry entry{Names()[i], {0, i}, {&item, 1}};
      list->AddEntries({&entry, 1});
    }
    list->Commit();
    return list;
  }
};

template <class List>
void Add(benchmark::State& state) {
  for (auto _ : state) {
    const struct mallinfo2 before = mallinfo2();
    const auto list = List::Make();
    const struct mallinfo2 after = mallinfo2();
    state.counters["bytes/word"] =
        static_cast<double>(after.uordblks + after.hblkhd - before.uordblks - before.hblkhd) /
        kNames;
  }
  state.counters["words/s"] =
      benchmark::Counter(kNames, benchmark::Counter::kIsIterationInvariantRate);
}
BENCHMARK(Add<WordList>)->Unit(benchmark::kMillisecond);
BENCHMARK(Add<PhraseList>)->Unit(benchmark::kMillisecond);

template <class List>
void Load(benchmark::State& state) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource());
  List::Make()->Archive(writer);
  writer.Close();
  CtxFactory factory;
  AddTreeContext(factory);
  AddListContext(factory);
  for (auto _ : state) {
    const BlockStreamReader stream(OpenMemoryReader(out.bytes(), std::pmr::new_delete_resource()),
                                   std::pmr::new_delete_resource());
    benchmark::DoNotOptimize(factory.Create(stream, Model()));
  }
  state.counters["stored bytes/word"] = static_cast<double>(out.bytes().size()) / kNames;
}
BENCHMARK(Load<WordList>)->Unit(benchmark::kMillisecond);
BENCHMARK(Load<PhraseList>)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::testing

int main(int argc, char** argv) {
  return tessal::RunBenchmarks(argc, argv, [] { tessal::testing::Names(); });
}
