// Making the smallest network of 100,000 words, at once.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <stdexcept>
#include <string>
#include <vector>

#include "fst/toolkit/minimize.h"
#include "testing/fst_workloads.h"

namespace tessal::fst {
namespace {

const std::vector<std::string>& Words() {
  static const std::vector<std::string> words = LexiconWords();
  return words;
}

// One state for every beginning of a word.
Ref<FSTFlat> MakeTree(const std::vector<std::string>& words) {
  FSTFlatBuilder builder;
  builder.AddState(0);
  builder.SetInitialState(0);
  StateId nbrStates = 1;
  std::vector<StateId> path = {0};  // the states of the word before
  const std::string* before = nullptr;
  for (const std::string& word : words) {
    std::size_t shared = 0;
    while (before != nullptr && shared < before->size() && (*before)[shared] == word[shared]) {
      ++shared;
    }
    path.resize(shared + 1);
    for (std::size_t i = shared; i < word.size(); ++i) {
      builder.AddArc(path.back(), {nbrStates, static_cast<Label>(word[i]), FST_LABEL_EPSILON, 0});
      path.push_back(nbrStates++);
    }
    builder.AddState(path.back(), FSTFlagStateIsFinal);
    before = &word;
  }
  return builder.Finish();
}

void CheckStates(benchmark::State& state, std::size_t nbrStates) {
  static const std::size_t fewest = MakeLexicon(Words())->NbrStates();
  if (nbrStates > fewest) state.SkipWithError("more states than needed");
  state.counters["states"] = static_cast<double>(nbrStates);
}

// The tree of the words, then the smallest network.
void MinimizeTree(benchmark::State& state) {
  const std::vector<std::string>& words = Words();
  std::size_t nbrStates = 0;
  for (auto _ : state) nbrStates = FSTMinimize(*MakeTree(words))->NbrStates();
  CheckStates(state, nbrStates);
}

BENCHMARK(MinimizeTree)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::fst

int main(int argc, char** argv) {
  try {
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
  } catch (const std::runtime_error& error) {
    std::fprintf(stderr, "fst_tools_bench: %s\n", error.what());
    return 1;
  }
}
