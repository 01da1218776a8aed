// How long a host waits for a phrase that it adds to a rule of 20,000, and what phrases take in
// memory: in a lexical tree and, for comparison, in a list.
//
// "OneMorePhrase" goes from the call that adds the phrase to the moment at which the next search
// can take its first frame: the list is committed, and its first states are compiled; of the tree,
// a search begins.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <string>
#include <utility>
#include <vector>

#include "run_benchmarks.h"
#include "tessal/context/list/list_context.h"
#include "tessal/search/lextree/lex_tree_decoder.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/treectx/lextree/lex_tree_context.h"

namespace tessal::testing {
namespace {

constexpr std::uint32_t kPhrases = 20000;

const std::vector<std::string>& Words() {
  static const std::vector<std::string> words = fst::LexiconWords(kPhrases);
  return words;
}

// A name of two words, each pronounced as it is written.
template <class Entry>
struct PhraseOf {
  explicit PhraseOf(std::uint32_t n) {
    for (std::uint32_t i = 0; i != 2; ++i) {
      const std::uint32_t word = (n + i * 7919) % kPhrases;
      items[i] = {TranscriptionType::Text, Words()[word], {}};
      entries[i].items = {&items[i], 1};
      SetWord(entries[i], Words()[word], word);
    }
  }
  static void SetWord(ListCtxEntry& entry, const std::string& text, std::uint32_t userId) {
    entry.spelling = text;
    entry.userId = {0, userId};
  }
  static void SetWord(LexTreeWord& word, const std::string& text, std::uint32_t userId) {
    word.text = text;
    word.userId = userId;
  }

  TranscriptionItem items[2];
  Entry entries[2];
};

class Tree {
 public:
  Tree()
      : ctx_(NewRef<LexTreeContext>(LetterModel(),
                                    LexTreeSpec{"contacts", "names", 0, false, true, true})),
        search_(SetupFor(ctx_)) {}

  void Add(std::uint32_t n) {
    ctx_->AddWords({"contacts", "names"}, PhraseOf<LexTreeWord>(n).entries);
  }
  void BeginSearch() {
    search_.Start(0);
    search_.ReleaseSearchData();
  }

 private:
  static DecoderSetup SetupFor(Ref<ICtx> context) {
    DecoderSetup setup;
    setup.context = std::move(context);
    setup.audioType.SetPCM16(16000, 10);
    return setup;
  }

  Ref<LexTreeContext> ctx_;
  LexTreeDP search_;
};

class List {
 public:
  List() : ctx_(NewRef<ListContext>(LetterModel(), ListIds::Both, 32u)) {}

  void Add(std::uint32_t n) { ctx_->AddEntries(PhraseOf<ListCtxEntry>(n).entries); }
  void BeginSearch() {
    ctx_->Commit();
    const SearchFst network = ctx_->FetchSearchFst();
    const fst::FSTState first = network->FetchState(network->GetInitialStateId(), fst::kQueryAny);
    for (const fst::FSTArc& arc : first.Arcs()) {
      benchmark::DoNotOptimize(network->FetchState(arc.target, fst::kQueryAny));
    }
  }

 private:
  Ref<ListContext> ctx_;
};

template <class Grammar>
void OneMorePhrase(benchmark::State& state) {
  Grammar grammar;
  std::uint32_t n = 0;
  for (; n != kPhrases; ++n) grammar.Add(n);
  grammar.BeginSearch();
  for (auto _ : state) {
    grammar.Add(n++);
    grammar.BeginSearch();
  }
}
BENCHMARK(OneMorePhrase<Tree>)->Unit(benchmark::kMicrosecond);
BENCHMARK(OneMorePhrase<List>)->Unit(benchmark::kMicrosecond);

template <class Grammar>
void AllPhrases(benchmark::State& state) {
  Words();
  for (auto _ : state) {
    const auto before = mallinfo2();
    Grammar grammar;
    for (std::uint32_t n = 0; n != kPhrases; ++n) grammar.Add(n);
    grammar.BeginSearch();
    const auto after = mallinfo2();
    state.counters["bytes/phrase"] =
        static_cast<double>(after.uordblks + after.hblkhd - before.uordblks - before.hblkhd) /
        kPhrases;
  }
}
BENCHMARK(AllPhrases<Tree>)->Iterations(1)->Unit(benchmark::kMillisecond);
BENCHMARK(AllPhrases<List>)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::testing

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
