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
#include <malloc.h>

#include <algorithm>
#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "feature_search.h"
#include "plain_search.h"
#include "result/n_best_result.h"
#include "run_benchmarks.h"
#include "search/fst/fst_decoder.h"
#include "search/fst/fst_result_builder.h"
#include "search/fst/hash_space.h"
#include "search/search_factory.h"
#include "testing/fst_workloads.h"
#include "testing/grammar_builder.h"
#include "testing/matrix_scores.h"
#include "testing/model_builder.h"
#include "testing/word_errors.h"

namespace tessal {
namespace {

using testing::MatrixScores;

constexpr std::uint32_t kFrameMs = 10;
// What a grammar has unless somebody changes it.
constexpr std::int32_t kBeam = 2500;
constexpr std::size_t kMaxActive = 10000;
constexpr std::uint32_t kUnitsPerPhone = 3;
constexpr std::uint16_t kNbrPhones = 27;

// What is said, and how it sounds.
struct Utterance {
  std::vector<std::string> words;
  MatrixScores::Matrix scores;
};

struct Task {
  const char* name;
  std::uint32_t nbrPhrases;
  std::uint32_t nbrWords;  // of a phrase
  bool isLoop;
  std::uint32_t noise;  // so strong that no search hears all words
  std::uint32_t nbrUtterances;
};
constexpr Task kCommands{"commands", 50, 2, false, 600, 400};
constexpr Task kNames{"names", 20000, 2, false, 400, 20};
constexpr Task kLoop{"loop", 5000, 1, true, 260, 20};

struct Workload {
  Ref<AcMod> model;
  Ref<SimpleFstContext> grammar;
  Ref<SimpleFstContext> uncompiled;
  std::vector<std::vector<std::string>> phrases;
  std::vector<Utterance> utterances;
  std::uint32_t nbrFrames = 0;
};

// Letters are phones. Each has three units of its own for each of the first `nbrQuestions` bits of
// the letter before it.
Ref<AcMod> MakeModel(std::uint32_t nbrQuestions, const testing::RandomMixtures& mixtures,
                     testing::ModelSpec spec) {
  spec.phones.clear();
  for (char letter = 'a'; letter <= 'z'; ++letter) spec.phones.emplace_back(1, letter);
  spec.phones.emplace_back("#");
  mixtures.FillIn(spec);

  std::vector<PhoneticTreeNode> nodes;
  std::uint16_t nbrUnits = 1;
  const auto addTree = [&](const auto& self, std::uint16_t question) -> void {
    if (question == nbrQuestions) {
      nodes.push_back({-128, 0, nbrUnits++, 1, 0});
      return;
    }
    const std::size_t at = nodes.size();
    nodes.push_back({-1, 0, question, 1, 0});
    self(self, question + 1);
    nodes[at].yes = static_cast<std::uint16_t>(nodes.size() - at);
    self(self, question + 1);
  };
  std::vector<std::uint32_t> roots;
  for (std::uint32_t i = 0; i < kNbrPhones * kUnitsPerPhone; ++i) {
    roots.push_back(static_cast<std::uint32_t>(nodes.size()));
    addTree(addTree, 0);
  }
  const std::vector<std::uint8_t> trees(kNbrPhones, kUnitsPerPhone);
  std::vector<std::uint8_t> answers((kNbrPhones + 1) * (nbrQuestions + 2));
  for (std::uint32_t phone = 0; phone < kNbrPhones; ++phone) {
    for (std::uint32_t i = 0; i < nbrQuestions; ++i) {
      answers[phone * (nbrQuestions + 2) + i] = phone >> i & 1;
    }
  }
  PhoneticTree& tree = spec.tree.emplace();
  tree.nbrPhones = tree.treeWord10 = kNbrPhones - 1;
  tree.contextRowLimit = kNbrPhones;
  tree.nbrQuestions = static_cast<std::uint16_t>(nbrQuestions + 2);
  tree.nbrRootsPerPhone = kUnitsPerPhone;
  tree.treesPerPhone = trees;
  tree.answers = answers;
  tree.roots = roots;
  tree.nodes = nodes;
  return testing::LoadModel(spec);
}

// For scores from tables, the mixtures don't matter.
Ref<AcMod> MakeModel() {
  testing::ModelSpec spec;
  const testing::RandomMixtures mixtures(1, kNbrPhones * kUnitsPerPhone, 1, spec.featureDim);
  return MakeModel(0, mixtures, spec);
}

// Two to four frames to a unit, in noise.
MatrixScores::Matrix Say(const std::vector<std::string>& words, std::uint32_t nbrStates,
                         std::uint32_t noise, std::mt19937& random) {
  MatrixScores::Matrix scores;
  for (const std::string& word : words) {
    for (const char letter : word) {
      for (std::uint32_t unit = 0; unit < kUnitsPerPhone; ++unit) {
        const std::uint32_t said =
            1 + static_cast<std::uint32_t>(letter - 'a') * kUnitsPerPhone + unit;
        for (std::uint32_t frame = 2 + random() % 3; frame > 0; --frame) {
          std::vector<Score>& row = scores.emplace_back();
          for (std::uint32_t state = 0; state < nbrStates; ++state) {
            // The sum of two has a peak in its middle.
            row.push_back(static_cast<Score>(random() % noise + random() % noise +
                                             (state == said ? 0 : 150)));
          }
        }
      }
    }
  }
  return scores;
}

// Phrases and a grammar for them, whose network is compiled.
Workload MakeGrammar(const Task& task, Ref<AcMod> model) {
  std::mt19937 random(1);
  const std::vector<std::string> texts =
      fst::LexiconWords(task.nbrWords == 1 ? task.nbrPhrases : std::min(task.nbrPhrases, 4000u));
  testing::GrammarSpec spec;
  for (const std::string& text : texts) spec.words.push_back({text, {text}});
  Workload made;
  for (std::uint32_t i = 0; i < task.nbrPhrases; ++i) {
    std::vector<std::string>& phrase = made.phrases.emplace_back(1, texts[i % texts.size()]);
    while (phrase.size() < task.nbrWords) phrase.push_back(texts[random() % texts.size()]);
    std::string& text = spec.phrases.emplace_back();
    for (const std::string& word : phrase) text += (text.empty() ? "" : " ") + word;
  }
  spec.isLoop = task.isLoop;
  made.model = std::move(model);
  made.grammar = testing::MakeGrammar(made.model, spec);
  made.uncompiled = testing::MakeGrammar(made.model, spec);
  for (const auto& grammar : {made.grammar, made.uncompiled}) {
    grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
  }
  const Ref<fst::FSTFlat> network = fst::FSTFlat::FromFST(*made.grammar->FetchSearchFst());
  made.grammar->SetFst(network);
  return made;
}

Workload MakeWorkload(const Task& task) {
  Workload made = MakeGrammar(task, MakeModel());
  std::mt19937 random(1);
  for (std::uint32_t i = 0; i < task.nbrUtterances; ++i) {
    Utterance& utterance = made.utterances.emplace_back();
    for (std::uint32_t n = task.isLoop ? 8 : 1; n > 0; --n) {
      const std::vector<std::string>& phrase = made.phrases[random() % made.phrases.size()];
      utterance.words.insert(utterance.words.end(), phrase.begin(), phrase.end());
    }
    utterance.scores =
        Say(utterance.words, made.model->GetHeader().NbrStates(), task.noise, random);
    made.nbrFrames += static_cast<std::uint32_t>(utterance.scores.size());
  }
  return made;
}

const Workload& WorkloadOf(const Task& task) {
  static std::map<std::string, Workload> workloads;
  const auto found = workloads.find(task.name);
  if (found != workloads.end()) return found->second;
  return workloads.emplace(task.name, MakeWorkload(task)).first->second;
}

// `hear(utterance)` gives the words.
template <class Hear>
void Measure(benchmark::State& state, const Workload& workload, Hear hear) {
  std::size_t nbrWords = 0, nbrErrors = 0;
  for (auto _ : state) {
    nbrWords = nbrErrors = 0;
    for (const Utterance& utterance : workload.utterances) {
      nbrErrors += testing::CountWordErrors(utterance.words, hear(utterance));
      nbrWords += utterance.words.size();
    }
  }
  using benchmark::Counter;
  const double seconds = workload.nbrFrames * kFrameMs / 1000.0;
  state.counters["s/s"] = Counter(seconds, Counter::kIsIterationInvariantRate | Counter::kInvert);
  state.counters["wrong"] = static_cast<double>(nbrErrors) / static_cast<double>(nbrWords);
}

std::vector<std::string> WordsOf(IResult& result, SimpleFstContext& grammar) {
  std::vector<std::string> words;
  const auto* const nBest = result.As<NBestResult>();
  if (nBest->GetNbrHypotheses() == 0) return words;
  for (const NBestItem& item : nBest->BorrowHypothesis(0).items) {
    words.push_back(grammar.FetchString(item.label).value_or("?"));
  }
  return words;
}

void Search(benchmark::State& state, const Task& task, std::uint32_t space, bool isCompiled) {
  const Workload& workload = WorkloadOf(task);
  const Ref<SimpleFstContext>& grammar = isCompiled ? workload.grammar : workload.uncompiled;
  grammar->Config().SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, space);
  FrameArray frames(1, std::pmr::new_delete_resource());
  for (std::uint32_t i = 0; i < workload.nbrFrames; ++i) *frames.Append() = std::byte{0};
  std::vector<MatrixScores> scores;
  scores.reserve(workload.utterances.size());
  for (const Utterance& utterance : workload.utterances) scores.emplace_back(utterance.scores, 0);
  std::uint64_t nbrSlots = 0;
  // The first search may free more than it takes: what was kept of the grammar before it changed.
  std::ptrdiff_t mostBytes = 0;
  Measure(state, workload, [&](const Utterance& utterance) {
    MatrixScores& source =
        scores[static_cast<std::size_t>(&utterance - workload.utterances.data())];
    DecoderSetup setup;
    setup.context = grammar;
    setup.scores = &source;
    setup.frames = &frames;
    setup.audioType.SetPCM16(16000, kFrameMs);
    const auto before = static_cast<std::ptrdiff_t>(mallinfo2().uordblks);
    FSTDP search(setup);
    testing::Decode(search, source);
    mostBytes = std::max(mostBytes, static_cast<std::ptrdiff_t>(mallinfo2().uordblks) - before);
    nbrSlots += search.GetNbrSlotsVisited();
    if (!search.CloseLattice()) return std::vector<std::string>();
    return WordsOf(*FstResultBuilder().Build(search, 1, kNoFrame), *grammar);
  });
  state.counters["slot"] = benchmark::Counter(
      static_cast<double>(nbrSlots), benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
  state.counters["MB"] = static_cast<double>(mostBytes) / 1e6;
}

// 624 states of 16 components each.
void SearchWithModel(benchmark::State& state, const Task& task, bool prefetches) {
  constexpr std::uint32_t kNbrQuestions = 3;
  constexpr std::uint32_t kNbrComponents = 16;
  testing::ModelSpec spec;
  const testing::RandomMixtures mixtures(1, (kNbrPhones * kUnitsPerPhone) << kNbrQuestions,
                                         kNbrComponents, spec.featureDim);
  const Workload workload = MakeGrammar(task, MakeModel(kNbrQuestions, mixtures, spec));
  const PhoneticTree& tree = workload.model->BorrowPhoneticTree();
  const AudioType type = testing::FeatureTypeOf(*workload.model);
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
    nbrErrors = testing::CountWordErrors(said, WordsOf(*result, *workload.grammar));
  }
  const double seconds = static_cast<double>(vectors.size()) * kFrameMs / 1000.0;
  state.counters["s/s"] = benchmark::Counter(
      seconds, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
  state.counters["wrong"] = static_cast<double>(nbrErrors) / static_cast<double>(said.size());
}

void Plain(benchmark::State& state, const Task& task) {
  const Workload& workload = WorkloadOf(task);
  ICtxFstView& view = *workload.grammar->QueryInterface<ICtxFstView>();
  Measure(state, workload, [&](const Utterance& utterance) {
    const SearchFst network = view.FetchSearchFst();
    PlainSearch search(*network, *view.BorrowHmmDict(), kBeam, kMaxActive);
    std::vector<std::string> words;
    for (const fst::Label label : search.Decode(utterance.scores)) {
      words.push_back(workload.grammar->FetchString(label).value_or("?"));
    }
    return words;
  });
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
  BENCHMARK_CAPTURE(SearchWithModel, task, k##task, false)->Unit(benchmark::kMillisecond); \
  BENCHMARK_CAPTURE(SearchWithModel, task##Prefetched, k##task, true)->Unit(benchmark::kMillisecond)
TESSAL_SEARCH(Commands);
TESSAL_SEARCH(Names);
TESSAL_SEARCH(Loop);

}  // namespace
}  // namespace tessal

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
