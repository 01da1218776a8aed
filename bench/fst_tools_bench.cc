// Making the smallest network of 100,000 words, at once and word by word.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <string>
#include <utility>
#include <vector>

#include "run_benchmarks.h"
#include "tessal/fst/toolkit/incremental_minimization.h"
#include "tessal/fst/toolkit/minimize.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

const std::vector<std::string>& Words() {
  // Made once, so that all benchmarks work on the same words and none times their making.
  static const std::vector<std::string> words = LexiconWords();
  return words;
}

// One state for every beginning of a word.
Ref<FSTFlat> MakeTree(const std::vector<std::string>& words) {
  FSTFlatBuilder builder;
  builder.AddState(0);
  builder.SetInitialState(0);
  StateId nbrStates = 1;
  // `path[k]` is the state after k letters of the word before.
  std::vector<StateId> path = {0};  // the states of the word before
  const std::string* before = nullptr;
  for (const std::string& word : words) {
    std::size_t shared = 0;
    // Compares with the preceding word only, so words must be sorted for every beginning to get a
    // single state. If the new word is the shorter one, indexing at its length yields a null
    // character, which ends the match.
    while (before != nullptr && shared < before->size() && (*before)[shared] == word[shared]) {
      ++shared;
    }
    // Keeps the states of the shared letters: "cat" after "car" keeps three, the initial one
    // included, and adds one state for "t".
    path.resize(shared + 1);
    for (std::size_t i = shared; i < word.size(); ++i) {
      // The next free id becomes the arc's target, so ids are handed out without gaps.
      builder.AddArc(path.back(), {nbrStates, static_cast<Label>(word[i]), FST_LABEL_EPSILON, 0});
      path.push_back(nbrStates++);
    }
    builder.AddState(path.back(), FSTFlagStateIsFinal);
    before = &word;
  }
  return builder.Finish();
}

void CheckStates(benchmark::State& state, std::size_t nbrStates) {
  // The lexicon built from sorted words sets the mark, worked out once, after the caller's timed
  // loop. A result with more states turns the benchmark into an error instead of a time.
  static const std::size_t fewest = MakeLexicon(Words())->NbrStates();
  if (nbrStates > fewest) state.SkipWithError("more states than needed");
  state.counters["states"] = static_cast<double>(nbrStates);
}

// The tree of the words, then the smallest network.
void MinimizeTree(benchmark::State& state) {
  const std::vector<std::string>& words = Words();
  std::size_t nbrStates = 0;
  // Building the tree is inside the timed loop, since it is part of the cost of this way.
  for (auto _ : state) nbrStates = FSTMinimize(*MakeTree(words))->NbrStates();
  CheckStates(state, nbrStates);
}

// The baseline: all words are known, sorted, and nothing is ever changed.
void BuildFromSortedWords(benchmark::State& state) {
  const std::vector<std::string>& words = Words();
  std::size_t nbrStates = 0;
  for (auto _ : state) nbrStates = MakeLexicon(words)->NbrStates();
  CheckStates(state, nbrStates);
}

std::vector<std::vector<FSTLabels>> Spell(const std::vector<std::string>& words) {
  std::vector<std::vector<FSTLabels>> sequences;
  for (const std::string& word : words) {
    std::vector<FSTLabels>& sequence = sequences.emplace_back();
    for (const char letter : word) {
      // A letter is an input label with an empty output and no weight, like the arcs of the tree.
      sequence.push_back({static_cast<Label>(letter), FST_LABEL_EPSILON, 0});
    }
  }
  return sequences;
}

std::vector<std::string> Shuffled(std::vector<std::string> words) {
  // The fixed seed gives the same order in every run, so times can be compared.
  TestRandom random(1);
  // Swaps each place, from the last down, with a random one at or before it: for i = 5, place 4
  // with one of 0 to 4.
  for (std::size_t i = words.size(); i > 1; --i) std::swap(words[i - 1], words[random() % i]);
  return words;
}

// Every hundredth word somebody looks at the first state, and holds it until the next time.
void AddWordByWord(benchmark::State& state, bool isSorted) {
  // Spelling and shuffling happen before timing starts.
  const auto sequences = Spell(isSorted ? Words() : Shuffled(Words()));
  std::size_t nbrStates = 0;
  for (auto _ : state) {
    auto fst = NewRef<FSTIncrementalMinimization>();
    // Declared after `fst`, so the held state is released first at the end of an iteration.
    FSTState initial;
    for (std::size_t i = 0; i < sequences.size(); ++i) {
      fst->AddSequence(sequences[i]);
      // Taken after words 100, 200 and so on; the assignment drops the state held before. The last
      // one is still held during the collection below.
      if (i % 100 == 99) initial = fst->FetchState(fst->GetInitialStateId(), kQueryAny);
    }
    fst->GarbageCollection();
    // Counts up to the highest id, so unused ids below it would count as states too.
    nbrStates = fst->GetMaxStateId() + 1;
  }
  CheckStates(state, nbrStates);
}

// Phrases that all begin differently, or all go on differently after a first word.
void AddPhrases(benchmark::State& state, Label nbrFirstWords) {
  for (auto _ : state) {
    auto fst = NewRef<FSTIncrementalMinimization>();
    FSTState initial;
    for (Label i = 0; i < 100000; ++i) {
      // With 100000 first words this equals i; with 1 it is always 0. Phrase 12345 is thus 12345,
      // 12345, 7 or 0, 12345, 7. In the second case the state after the first word gains an arc
      // with every phrase.
      const Label first = i % nbrFirstWords;
      const FSTLabels phrase[] = {{first, first, 0}, {i, i, 0}, {7, 7, 0}};
      fst->AddSequence(phrase);
      if (i % 100 == 99) initial = fst->FetchState(fst->GetInitialStateId(), kQueryAny);
    }
  }
}

BENCHMARK(BuildFromSortedWords)->Unit(benchmark::kMillisecond);
BENCHMARK(MinimizeTree)->Unit(benchmark::kMillisecond);
// The same words in both orders, so the two times show what the order of adding costs.
BENCHMARK_CAPTURE(AddWordByWord, sorted, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(AddWordByWord, shuffled, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(AddPhrases, all_begin_differently, 100000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(AddPhrases, all_begin_alike, 1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::fst

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
