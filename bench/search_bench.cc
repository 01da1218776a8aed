// How fast the searches are, on a loop of a few thousand words in a long utterance.
//
// "s/s" says how many seconds a search takes for a second of sound: 0.1 is ten times faster than
// speech. Scores come from a table, so only the search counts.
#include <benchmark/benchmark.h>

#include <random>
#include <string>
#include <utility>
#include <vector>

#include "run_benchmarks.h"
#include "search/fst/fst_decoder.h"
#include "search/fst/hash_space.h"
#include "testing/fst_workloads.h"
#include "testing/grammar_builder.h"
#include "testing/matrix_scores.h"
#include "testing/model_builder.h"

namespace tessal {
namespace {

using testing::MatrixScores;

constexpr std::uint32_t kNbrWords = 5000;
constexpr std::uint32_t kNbrFrames = 1000;
constexpr std::uint32_t kFrameMs = 10;
constexpr std::uint32_t kUnitsPerPhone = 3;

// Letters are phones, and each has three units of its own.
struct Workload {
  Ref<AcMod> model;
  Ref<SimpleFstContext> words;
  MatrixScores::Matrix scores;
};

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

// Some of the words, three frames to a unit, in noise.
MatrixScores::Matrix Say(const std::vector<std::string>& words, std::uint32_t nbrStates) {
  std::mt19937 random(1);
  MatrixScores::Matrix scores;
  while (scores.size() < kNbrFrames) {
    for (const char letter : words[random() % words.size()]) {
      for (std::uint32_t unit = 0; unit < kUnitsPerPhone; ++unit) {
        const std::uint32_t said =
            1 + static_cast<std::uint32_t>(letter - 'a') * kUnitsPerPhone + unit;
        for (int frame = 0; frame < 3; ++frame) {
          std::vector<Score>& row = scores.emplace_back();
          for (std::uint32_t state = 0; state < nbrStates; ++state) {
            row.push_back(static_cast<Score>(random() % 150 + (state == said ? 0 : 120)));
          }
        }
      }
    }
  }
  scores.resize(kNbrFrames);
  return scores;
}

const Workload& Words() {
  static const Workload workload = [] {
    const std::vector<std::string> texts = fst::LexiconWords(kNbrWords);
    testing::GrammarSpec spec;
    for (const std::string& text : texts) spec.words.push_back({text, {text}});
    spec.phrases = texts;
    spec.isLoop = true;
    Workload made;
    made.model = MakeModel();
    made.words = testing::MakeGrammar(made.model, spec);
    made.words->Config().SetParam(ZR_CTX_PRIVPARAM_SINGLEPASS, 1);
    made.scores = Say(texts, made.model->GetHeader().NbrStates());
    return made;
  }();
  return workload;
}

void Search(benchmark::State& state, std::uint32_t space, ParamValue maxActive) {
  const Workload& workload = Words();
  IConfig& config = workload.words->Config();
  config.SetParam(ZR_FSTCTX_PRIVPARAM_SEARCHSPACE, space);
  config.SetParam(ZR_CTX_PARAM_MAXACTIVE, maxActive);
  FrameArray frames(1, std::pmr::new_delete_resource());
  for (std::uint32_t i = 0; i < kNbrFrames; ++i) *frames.Append() = std::byte{0};
  MatrixScores scores(workload.scores);
  DecoderSetup setup;
  setup.context = workload.words;
  setup.scores = &scores;
  setup.frames = &frames;
  setup.audioType.SetPCM16(16000, kFrameMs);
  FSTDP search(setup);
  for (auto _ : state) {
    testing::Decode(search, scores);
    if (!search.CloseLattice()) state.SkipWithError("nothing was heard");
    search.ReleaseSearchData();
  }
  using benchmark::Counter;
  const double seconds = kNbrFrames * kFrameMs / 1000.0;
  state.counters["s/s"] = Counter(seconds, Counter::kIsIterationInvariantRate | Counter::kInvert);
  state.counters["slots/s"] =
      Counter(static_cast<double>(search.GetNbrSlotsVisited()), Counter::kIsIterationInvariantRate);
}
BENCHMARK_CAPTURE(Search, OneFrame, FSTSEARCH_DEFAULT, 10000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Search, OneFrameNarrow, FSTSEARCH_DEFAULT, 1000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Search, TwoFrames, FSTSEARCH_TWOFRAME, 10000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Search, Hash, FSTSEARCH_HASH, 10000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tessal

int main(int argc, char** argv) { return tessal::RunBenchmarks(argc, argv); }
