// How fast word lists are searched: 20,000 phrases of two words, with pauses round the words.
// Beside the tree the search that anybody would write first, and that of the same phrases as a
// grammar; all have the same beam and limit.
//
// "s/s", "wrong" and "MB" are those of search_bench. "node" is the time for each node of the tree
// that lived in a frame, and "nodes" how many did.
#include <malloc.h>

#include <algorithm>
#include <string>
#include <vector>

#include "run_benchmarks.h"
#include "search_workload.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/search/tree/tree_decoder.h"

namespace tessal {
namespace {

constexpr Task kPhrases{"phrases", 20000, 2, false, 400, 20, true};

std::vector<std::string> Hear(TreeDP& search, TreeContext& list) {
  std::vector<std::string> texts;
  const std::vector<TreeWordEnd> best = search.FetchBest(1);
  if (best.empty()) return texts;
  std::vector<std::uint32_t> words;
  list.GetTree().FetchWords(best.front().value, words);
  for (const std::uint32_t word : words) texts.push_back(list.FetchString(word).value_or("?"));
  return texts;
}

void Tree(benchmark::State& state, std::uint32_t treeType) {
  const Workload& workload = WorkloadOf(kPhrases);
  const Ref<TreeContext> list = authoring::MakeWordList(workload.model, workload.spec, 0, treeType);
  list->Params().SetParam(ZR_CTX_PARAM_MAXACTIVE, kMaxActive);
  SearchInputs inputs(workload);
  std::uint64_t nbrNodes = 0;
  std::ptrdiff_t mostBytes = 0;
  Measure(state, workload, [&](const Utterance& utterance) {
    MatrixScores& source = inputs.ScoresOf(utterance);
    const DecoderSetup setup = testing::SetupFor(list, source);
    const auto before = static_cast<std::ptrdiff_t>(mallinfo2().uordblks);
    TreeDP search(setup);
    search.Start(0);
    testing::ForEachStep(source, 1, false, [&](std::uint32_t) {
      search.ProcessFrame();
      nbrNodes += search.GetNbrLive();
    });
    mostBytes = std::max(mostBytes, static_cast<std::ptrdiff_t>(mallinfo2().uordblks) - before);
    return Hear(search, *list);
  });
  using benchmark::Counter;
  state.counters["node"] =
      Counter(static_cast<double>(nbrNodes), Counter::kIsRate | Counter::kInvert);
  state.counters["nodes"] =
      Counter(static_cast<double>(nbrNodes) / workload.nbrFrames, Counter::kAvgIterations);
  state.counters["MB"] = static_cast<double>(mostBytes) / 1e6;
}

BENCHMARK_CAPTURE(Plain, phrases, kPhrases)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Search, phrases, kPhrases, FSTSEARCH_DEFAULT, true)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Tree, fullContext, 0)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Tree, noContext, 2)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
