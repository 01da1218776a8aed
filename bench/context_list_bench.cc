// What editing a list of 100,000 phrases costs, beside the bare calls for the same phrases.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <memory_resource>
#include <optional>
#include <string>
#include <vector>

#include "run_benchmarks.h"
#include "tessal/context/list/list_context.h"
#include "tessal/context/word_transcription.h"
#include "tessal/fst/packed/packed_fst.h"
#include "tessal/fst/toolkit/minimize.h"
#include "tessal/fst/toolkit/normalize.h"
#include "tessal/testing/fst_workloads.h"
#include "tessal/testing/full_grammar.h"

namespace tessal::testing {
namespace {

// Also the number of different words: the n-th phrase begins with the n-th word.
constexpr std::uint32_t kPhrases = 100000;

const std::vector<std::string>& Words() {
  static const std::vector<std::string> words = fst::LexiconWords(kPhrases);
  return words;
}

// A phrase of `length` words, each pronounced as it is written.
struct Entries {
  // The items get their full number at once, because the entries point to them and a vector that
  // grows would move them. A copy of this object would still point into the original.
  Entries(std::uint32_t phrase, std::uint32_t length) : items(length) {
    for (std::uint32_t i = 0; i < length; ++i) {
      // The remainder keeps the number within the lexicon: the second word of phrase 99,999 is
      // 107,918 % 100,000 = 7,918.
      const std::uint32_t word = (phrase + i * 7919) % kPhrases;
      items[i] = {TranscriptionType::Text, Words()[word], {}};
      // Ids are one more than the word's number, so 0 is never used.
      entries.push_back({Words()[word], {0, word + 1}, {&items[i], 1}});
    }
  }
  std::vector<TranscriptionItem> items;
  std::vector<ListCtxEntry> entries;
};

// One call for each phrase, and no commit; benchmarks that need one do it themselves.
Ref<ListContext> MakeList(std::uint32_t length) {
  const auto list = NewRef<ListContext>(LetterModel(), ListIds::Both, 32u);
  for (std::uint32_t i = 0; i < kPhrases; ++i) list->AddEntries(Entries(i, length).entries);
  return list;
}

void Add(benchmark::State& state) {
  // Makes the lexicon before the clock runs.
  Words();
  for (auto _ : state) {
    benchmark::DoNotOptimize(MakeList(static_cast<std::uint32_t>(state.range(0))));
  }
}

// Does by hand what the phrases need: expand the pronunciations, enter each word in the table
// once, and add the sequence of labels to the minimized network. Building the Entries is part of
// the time here as it is in Add.
void AddBare(benchmark::State& state) {
  const auto length = static_cast<std::uint32_t>(state.range(0));
  const PhoneId anyPhone = LetterModel()->BorrowPhoneticTree().anyPhone;
  for (auto _ : state) {
    HMMDict dictionary(LetterModel().get());
    FstTranscriptionTable table;
    fst::FSTIncrementalMinimization phrases;
    for (std::uint32_t i = 0; i < kPhrases; ++i) {
      const Entries phrase(i, length);
      std::vector<PronunciationRecord> records;
      for (const ListCtxEntry& entry : phrase.entries) records.push_back({entry.items});
      const TranscriptionExpansion expansion(records, *LetterModel(),
                                             std::pmr::new_delete_resource());
      std::vector<fst::FSTLabels> labels;
      for (std::uint32_t k = 0; k < length; ++k) {
        const std::uint32_t word = phrase.entries[k].userId.low;
        // With one word to a phrase, no word is ever found here. With three, each word occurs in
        // three phrases, so it is transcribed the first time and only gets another use the other
        // two times.
        std::optional<std::uint32_t> entry = table.Find(word);
        if (entry) {
          table.AddUse(*entry);
        } else {
          // Only the first pronunciation of the word is taken.
          entry = table.Add(word, MakeWordTranscription(expansion[k][0], anyPhone, dictionary));
        }
        labels.push_back({*entry, word, 0});
      }
      phrases.AddSequence(labels);
    }
    benchmark::DoNotOptimize(phrases);
  }
}
BENCHMARK(Add)->Arg(1)->Arg(3)->Unit(benchmark::kMillisecond);
BENCHMARK(AddBare)->Arg(1)->Arg(3)->Unit(benchmark::kMillisecond);

// One by one; the list is made anew in between, which doesn't count.
void Remove(benchmark::State& state, bool byId) {
  for (auto _ : state) {
    state.PauseTiming();
    const auto list = MakeList(1);
    state.ResumeTiming();
    for (std::uint32_t i = 0; i < kPhrases; ++i) {
      Entries phrase(i, 1);
      // Leaves the user id alone to find the phrase by; otherwise text and id are both given.
      if (byId) phrase.entries[0].spelling.reset();
      list->RemoveEntries(phrase.entries, fst::FSTIncrementalMinimization::Match::Whole);
    }
    // Removals that find nothing could look fast, so a list that isn't empty at the end is an
    // error instead of a result.
    if (!list->FetchUserIds().empty()) state.SkipWithError("words are left");
  }
}
BENCHMARK_CAPTURE(Remove, byText, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Remove, byId, true)->Unit(benchmark::kMillisecond);

void Memory(benchmark::State& state) {
  // The lexicon has to exist before the first reading, or its strings would count as part of the
  // list.
  Words();
  for (auto _ : state) {
    const auto before = mallinfo2();
    const auto list = MakeList(1);
    const auto after = mallinfo2();
    // Large blocks are mapped on their own and not counted in uordblks, so both fields are needed.
    // The list is still alive at the second reading.
    state.counters["bytes/word"] =
        static_cast<double>(after.uordblks + after.hblkhd - before.uordblks - before.hblkhd) /
        kPhrases;
  }
}
BENCHMARK(Memory)->Iterations(1)->Unit(benchmark::kMillisecond);

std::uint64_t FetchFirstStates(ListContext& list) {
  const SearchFst network = list.FetchSearchFst();
  std::vector<fst::StateId> states{network->GetInitialStateId()};
  std::uint64_t nbrArcs = 0;
  // By index, because the vector grows within the loop.
  for (std::size_t i = 0; i < states.size() && i < 10000; ++i) {
    const fst::FSTState state = network->FetchState(states[i], fst::kQueryAny);
    nbrArcs += state.Arcs().size();
    for (const fst::FSTArc& arc : state.Arcs()) {
      // Skips only loops to the state itself; a state reached by several arcs is queued and
      // fetched again. Once 10,000 are queued, further arcs still count, but their targets are not
      // fetched.
      if (arc.target != states[i] && states.size() < 10000) states.push_back(arc.target);
    }
  }
  return nbrArcs;
}

void Commit(benchmark::State& state) {
  const auto level = static_cast<ParamValue>(state.range(0));
  for (auto _ : state) {
    state.PauseTiming();
    // A fresh list for each pass, so that each commit has all phrases before it.
    const auto list = MakeList(1);
    // Set before the commit that it is meant for.
    list->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
    state.ResumeTiming();
    list->Commit();
  }
}
BENCHMARK(Commit)->DenseRange(0, 3)->Unit(benchmark::kMillisecond);

void PackDirectly(benchmark::State& state) {
  const auto list = MakeList(1);
  list->Commit();
  for (auto _ : state) {
    // Nothing of it is compiled yet.
    const SearchFst network = list->FetchSearchFst();
    // Minimized, then normalized, then packed, each step working on the result of the one before.
    // The argument 2 packs with 0xF00, 3 with 0.
    const auto smallest = fst::FSTMinimize(*network);
    benchmark::DoNotOptimize(
        fst::FSTPacked3::FromFST(*fst::FSTNormalize(*smallest), state.range(0) == 2 ? 0xF00 : 0));
  }
}
BENCHMARK(PackDirectly)->Arg(2)->Arg(3)->Unit(benchmark::kMillisecond);

void FirstStates(benchmark::State& state) {
  const auto list = MakeList(1);
  list->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL,
                          static_cast<ParamValue>(state.range(0)));
  // Committed once, outside the clock: only fetching the network and its first states is measured.
  list->Commit();
  for (auto _ : state) benchmark::DoNotOptimize(FetchFirstStates(*list));
}
BENCHMARK(FirstStates)->DenseRange(0, 3)->Unit(benchmark::kMillisecond);

void OneMorePhrase(benchmark::State& state) {
  const auto list = MakeList(1);
  list->Commit();
  std::uint32_t i = 0;
  for (auto _ : state) {
    // Two words, where the list was filled with phrases of one, so the phrase is new for the first
    // 100,000 passes. The list grows by one with each pass.
    list->AddEntries(Entries(i++, 2).entries);
    list->Commit();
    benchmark::DoNotOptimize(FetchFirstStates(*list));
  }
}
BENCHMARK(OneMorePhrase)->Unit(benchmark::kMillisecond);

// In a phone book, where all names stand in one tag, or each in its own.
void OneMoreName(benchmark::State& state, bool hasIds) {
  const auto list = NewRef<ListContext>(LetterModel(), ListIds::Both, 32u);
  const auto add = [&](std::uint32_t i, std::uint32_t length) {
    Entries name(i, length);
    // Own ids run from 100,000 to 199,999 for the names of one word and from 200,000 on for those
    // of two, so no two names share one.
    const ListCtxEntry tag{"who", {0, hasIds ? i + length * kPhrases : 1}, {}, ListCtxEntry::Tag};
    // The same tag goes before and behind the words and encloses the name.
    name.entries.insert(name.entries.begin(), tag);
    name.entries.push_back(tag);
    list->AddEntries(name.entries);
  };
  for (std::uint32_t i = 0; i < kPhrases; ++i) add(i, 1);
  std::uint32_t i = 0;
  for (auto _ : state) {
    // Names of two words, so that none of them repeats one of those added before the clock ran.
    add(i++, 2);
    list->Commit();
    benchmark::DoNotOptimize(FetchFirstStates(*list));
  }
}
BENCHMARK_CAPTURE(OneMoreName, oneId, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(OneMoreName, ownIds, true)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal::testing

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
