// How fast the searches are: on a few commands, on many names, and on a loop of a few thousand
// words. Beside them the search that anybody would write first, with the same beam and limit.
//
// "s/s" says how many seconds a search takes for a second of sound: 0.1 is ten times faster than
// speech. Scores come from a table, so only the search counts. "wrong" is the share of words that
// weren't heard right: the sound is so noisy that no search gets all of them.
#include <benchmark/benchmark.h>

#include <map>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "plain_search.h"
#include "result/n_best_result.h"
#include "run_benchmarks.h"
#include "search/fst/fst_decoder.h"
#include "search/fst/fst_result_builder.h"
#include "search/fst/hash_space.h"
#include "testing/fst_workloads.h"
#include "testing/grammar_builder.h"
#include "testing/matrix_scores.h"
#include "testing/model_builder.h"
#include "testing/word_errors.h"

namespace tessal {
namespace {

using testing::MatrixScores;

constexpr std::uint32_t kFrameMs = 10;
constexpr std::uint32_t kUnitsPerPhone = 3;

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
};
constexpr Task kCommands{"commands", 50, 2, false, 600};
constexpr Task kNames{"names", 20000, 2, false, 400};
constexpr Task kLoop{"loop", 5000, 1, true, 200};

struct Workload {
  Ref<AcMod> model;
  Ref<SimpleFstContext> grammar;
  std::vector<Utterance> utterances;
  std::uint32_t nbrFrames = 0;
};

// Letters are phones, and each has three units of its own.
Ref<AcMod> MakeModel() {
  testing::ModelSpec spec;
  spec.phones.clear();
  for (char letter = 'a'; letter <= 'z'; ++letter) spec.phones.emplace_back(1, letter);
  spec.phones.emplace_back("#");
  const auto nbrPhones = static_cast<std::uint32_t>(spec.phones.size());
  const testing::RandomMixtures mixtures(1, nbrPhones * kUnitsPerPhone, 1, spec.featureDim);
  mixtures.FillIn(spec);

  std::vector<PhoneticTreeNode> nodes;
  std::vector<std::uint32_t> roots;
  for (std::uint32_t i = 0; i < nbrPhones * kUnitsPerPhone; ++i) {
    roots.push_back(i);
    nodes.push_back({-128, 0, static_cast<std::uint16_t>(1 + i), 1, 0});
  }
  const std::vector<std::uint8_t> trees(nbrPhones, kUnitsPerPhone);
  const std::vector<std::uint8_t> answers((nbrPhones + 1) * 2);
  PhoneticTree& tree = spec.tree.emplace();
  tree.nbrPhones = tree.treeWord10 = static_cast<std::uint16_t>(nbrPhones - 1);
  tree.contextRowLimit = static_cast<std::uint16_t>(nbrPhones);
  tree.nbrQuestions = 2;
  tree.nbrRootsPerPhone = kUnitsPerPhone;
  tree.treesPerPhone = trees;
  tree.answers = answers;
  tree.roots = roots;
  tree.nodes = nodes;
  return testing::LoadModel(spec);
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

Workload MakeWorkload(const Task& task) {
  std::mt19937 random(1);
  const std::vector<std::string> texts =
      fst::LexiconWords(task.nbrWords == 1 ? task.nbrPhrases : std::min(task.nbrPhrases, 4000u));
  testing::GrammarSpec spec;
  for (const std::string& text : texts) spec.words.push_back({text, {text}});
  std::vector<std::vector<std::string>> phrases;
  for (std::uint32_t i = 0; i < task.nbrPhrases; ++i) {
    std::vector<std::string>& phrase = phrases.emplace_back(1, texts[i % texts.size()]);
    while (phrase.size() < task.nbrWords) phrase.push_back(texts[random() % texts.size()]);
    std::string& text = spec.phrases.emplace_back();
    for (const std::string& word : phrase) text += (text.empty() ? "" : " ") + word;
  }
  spec.isLoop = task.isLoop;
  Workload made;
  made.model = MakeModel();
  made.grammar = testing::MakeGrammar(made.model, spec);
  made.grammar->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
  for (int i = 0; i < 20; ++i) {
    Utterance& utterance = made.utterances.emplace_back();
    for (std::uint32_t n = task.isLoop ? 8 : 1; n > 0; --n) {
      const std::vector<std::string>& phrase = phrases[random() % phrases.size()];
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

void Search(benchmark::State& state, const Task& task, std::uint32_t space, ParamValue maxActive) {
  const Workload& workload = WorkloadOf(task);
  IConfig& config = workload.grammar->Config();
  config.SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, space);
  config.SetParam(ZR_CTX_PARAM_MAXACTIVE, maxActive);
  FrameArray frames(1, std::pmr::new_delete_resource());
  for (std::uint32_t i = 0; i < workload.nbrFrames; ++i) *frames.Append() = std::byte{0};
  std::vector<MatrixScores> scores;
  scores.reserve(workload.utterances.size());
  for (const Utterance& utterance : workload.utterances) scores.emplace_back(utterance.scores);
  std::uint64_t nbrSlots = 0;
  Measure(state, workload, [&](const Utterance& utterance) {
    MatrixScores& source =
        scores[static_cast<std::size_t>(&utterance - workload.utterances.data())];
    DecoderSetup setup;
    setup.context = workload.grammar;
    setup.scores = &source;
    setup.frames = &frames;
    setup.audioType.SetPCM16(16000, kFrameMs);
    FSTDP search(setup);
    testing::Decode(search, source);
    std::vector<std::string> words;
    if (search.CloseLattice()) {
      const Ref<IResult> result = FstResultBuilder().Build(search, 1, kNoFrame);
      for (const NBestItem& item : result->As<NBestResult>()->BorrowHypothesis(0).items) {
        words.push_back(workload.grammar->FetchString(item.label).value_or("?"));
      }
    }
    nbrSlots += search.GetNbrSlotsVisited();
    return words;
  });
  state.counters["slots/s"] =
      benchmark::Counter(static_cast<double>(nbrSlots), benchmark::Counter::kIsRate);
}

void Plain(benchmark::State& state, const Task& task, std::size_t maxActive) {
  const Workload& workload = WorkloadOf(task);
  ICtxFstView& view = *workload.grammar->QueryInterface<ICtxFstView>();
  Measure(state, workload, [&](const Utterance& utterance) {
    const SearchFst network = view.FetchSearchFst();
    PlainSearch search(*network, *view.BorrowHmmDict(), 2500, maxActive);
    std::vector<std::string> words;
    for (const fst::Label label : search.Decode(utterance.scores)) {
      words.push_back(workload.grammar->FetchString(label).value_or("?"));
    }
    return words;
  });
}

#define TESSAL_SEARCH(task)                                                      \
  BENCHMARK_CAPTURE(Plain, task, k##task, 10000)->Unit(benchmark::kMillisecond); \
  BENCHMARK_CAPTURE(Search, task, k##task, FSTSEARCH_DEFAULT, 10000)             \
      ->Unit(benchmark::kMillisecond);                                           \
  BENCHMARK_CAPTURE(Search, task##Narrow, k##task, FSTSEARCH_DEFAULT, 1000)      \
      ->Unit(benchmark::kMillisecond);                                           \
  BENCHMARK_CAPTURE(Search, task##TwoFrames, k##task, FSTSEARCH_TWOFRAME, 10000) \
      ->Unit(benchmark::kMillisecond);                                           \
  BENCHMARK_CAPTURE(Search, task##Hash, k##task, FSTSEARCH_HASH, 10000)          \
      ->Unit(benchmark::kMillisecond)
TESSAL_SEARCH(Commands);
TESSAL_SEARCH(Names);
TESSAL_SEARCH(Loop);

}  // namespace
}  // namespace tessal

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
