// How fast the searches are: on a few commands, on many names, and on a loop of a few thousand
// words. Beside them the search that anybody would write first, with the same beam and limit.
//
// "s/s" says how many seconds a search takes for a second of sound: 0.1 is ten times faster than
// speech. "slot" is the time for each unit of the network in which there was a path, in each
// frame. "wrong" is the share of words that weren't heard right: the sound is so noisy that no
// search gets all of them. "MB" is what a search holds at its end, without the network.
//
// Scores come from a table and the network is compiled, so only the search counts. "Compiling"
// shows what it adds that states of the network are made when somebody gets there, and "Model" what
// a search takes that asks a calculator for its scores, with and without prefetching.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "feature_search.h"
#include "run_benchmarks.h"
#include "search_workload.h"
#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/search/lextree/lex_tree_decoder.h"
#include "tessal/search/search_factory.h"

namespace tessal {
namespace {

// The first search of a lexical tree with the same phrases. "live" is the number of phones in
// progress and waiting words in a frame. The limit counts these, where other searches count units,
// and is chosen so that as many units live.
void LexTree(benchmark::State& state, const Task& task, std::uint32_t maxActive) {
  const Workload& workload = WorkloadOf(task);
  const Ref<LexTreeContext> grammar = authoring::MakeLexTree(workload.model, workload.spec);
  grammar->Params().SetParam(ZR_CTX_PARAM_MAXACTIVE, maxActive);
  SearchInputs inputs(workload);
  std::uint64_t nbrLive = 0;
  std::ptrdiff_t mostBytes = 0;
  Measure(state, workload, [&](const Utterance& utterance) {
    MatrixScores& source = inputs.ScoresOf(utterance);
    const DecoderSetup setup = testing::SetupFor(grammar, source);
    const auto before = static_cast<std::ptrdiff_t>(mallinfo2().uordblks);
    LexTreeDP search(setup);
    search.Start(0);
    testing::ForEachStep(source, 1, false, [&](std::uint32_t) {
      search.ProcessFrame();
      nbrLive += search.GetNbrLive();
    });
    mostBytes = std::max(mostBytes, static_cast<std::ptrdiff_t>(mallinfo2().uordblks) - before);
    std::vector<std::string> texts;
    const std::vector<LexTreeSentence> best = search.FetchBest(1);
    if (best.empty()) return texts;
    for (const LexTreeSentence::Word& word : std::span(best[0].words).subspan(1)) {
      texts.push_back(grammar->FetchString(grammar->GetNetwork().GetText(word.node)).value_or("?"));
    }
    return texts;
  });
  state.counters["live"] = benchmark::Counter(static_cast<double>(nbrLive) / workload.nbrFrames,
                                              benchmark::Counter::kAvgIterations);
  state.counters["MB"] = static_cast<double>(mostBytes) / 1e6;
}

// 624 states of 16 components each.
void SearchWithModel(benchmark::State& state, const Task& task, bool prefetches) {
  constexpr std::uint32_t kNbrQuestions = 3;
  constexpr std::uint32_t kNbrComponents = 16;
  authoring::ModelSpec spec;
  const authoring::RandomMixtures mixtures(1, (kNbrPhones * kUnitsPerPhone) << kNbrQuestions,
                                           kNbrComponents, spec.featureDim);
  const Workload workload = MakeGrammar(task, MakeModel(kNbrQuestions, mixtures, spec));
  const PhoneticTree& tree = workload.model->BorrowPhoneticTree();
  const AudioType type = authoring::FeatureTypeOf(*workload.model);
  std::mt19937 random(1);
  std::vector<std::vector<std::byte>> vectors;
  const std::vector<std::string>& said = workload.phrases[random() % workload.phrases.size()];
  for (const std::string& word : said) {
    std::vector<PhoneId> phones;
    for (const char letter : word) phones.push_back(static_cast<PhoneId>(letter - 'a'));
    std::pmr::vector<UnitId> units;
    tree.MapPhonesToUnits(phones, 0, phones.size(), kStartsWord | kEndsWord, units);
    for (const UnitId unit : units) {
      for (std::uint32_t frame = 2 + random() % 3; frame > 0; --frame) {
        std::vector<std::byte>& vector = vectors.emplace_back(type.GetFrameSizeBytes());
        const std::size_t component = (unit - 1u) * kNbrComponents + random() % kNbrComponents;
        for (std::uint32_t i = 0; i < spec.featureDim; ++i) {
          const int value = mixtures.means[component * spec.featureDim + i] +
                            static_cast<int>(random() % 61) - 30;
          vector[i] = std::byte(std::clamp(value, 0, 255));
        }
      }
    }
  }
  SearchFactory searches;
  std::size_t nbrErrors = 0;
  for (auto _ : state) {
    const Ref<IResult> result =
        SearchFeatures(searches, workload.grammar, type, vectors, prefetches);
    nbrErrors = CountWordErrors(said, WordsOf(*result, *workload.grammar));
  }
  const double seconds = static_cast<double>(vectors.size()) * kFrameMs / 1000.0;
  state.counters["s/s"] = benchmark::Counter(
      seconds, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
  state.counters["wrong"] = static_cast<double>(nbrErrors) / static_cast<double>(said.size());
}

#define TESSAL_SEARCH(task)                                                                \
  BENCHMARK_CAPTURE(Plain, task, k##task)->Unit(benchmark::kMillisecond);                  \
  BENCHMARK_CAPTURE(Search, task, k##task, FSTSEARCH_DEFAULT, true)                        \
      ->Unit(benchmark::kMillisecond);                                                     \
  BENCHMARK_CAPTURE(Search, task##Compiling, k##task, FSTSEARCH_DEFAULT, false)            \
      ->Unit(benchmark::kMillisecond);                                                     \
  BENCHMARK_CAPTURE(Search, task##TwoFrames, k##task, FSTSEARCH_TWOFRAME, true)            \
      ->Unit(benchmark::kMillisecond);                                                     \
  BENCHMARK_CAPTURE(Search, task##Hash, k##task, FSTSEARCH_HASH, true)                     \
      ->Unit(benchmark::kMillisecond);                                                     \
  BENCHMARK_CAPTURE(LexTree, task, k##task, 2 * kMaxActive / kUnitsPerPhone)               \
      ->Unit(benchmark::kMillisecond);                                                     \
  BENCHMARK_CAPTURE(SearchWithModel, task, k##task, false)->Unit(benchmark::kMillisecond); \
  BENCHMARK_CAPTURE(SearchWithModel, task##Prefetched, k##task, true)->Unit(benchmark::kMillisecond)
TESSAL_SEARCH(Commands);
TESSAL_SEARCH(Names);
TESSAL_SEARCH(Loop);

}  // namespace
}  // namespace tessal

int main(int argc, char** argv) {
  // By default the heap gives memory back or keeps it depending on what was freed before, and a
  // search that gets it anew takes about a fifth longer. Here it always keeps it, so that no figure
  // depends on which benchmarks ran first.
  mallopt(M_MMAP_THRESHOLD, 32 << 20);
  mallopt(M_TRIM_THRESHOLD, 1 << 30);
  return tessal::RunBenchmarks(argc, argv);
}
