// How many states a calculator scores in a second: 3,000 states and 1,000 frames; all states, or
// another random fifth for each window, as decoders ask for them; windows of 1 and 10 frames.
//
// All rows of a table are measured in turn, many times, and the best time counts: whatever else the
// machine does then slows down all of them, or none.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "float_mixtures.h"
#include "tessal/authoring/model_builder.h"
#include "tessal/distance/scoring/dist_calc_factory.h"
#include "tessal/distance/scoring/dist_calc_nn.h"

namespace tessal::bench {
namespace {

constexpr std::uint32_t kStates = 3000;
constexpr std::uint32_t kComponents = 16;
constexpr std::uint32_t kFrames = 1000;
constexpr std::uint32_t kMaxWindow = 10;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

using States = std::vector<std::uint16_t>;

// Which states are asked for in each window.
std::vector<States> AskedStates(bool all) {
  std::mt19937 random(1);
  std::vector<States> asked(kFrames);
  for (States& states : asked) {
    for (std::uint32_t j = 0; j < kStates; j++) {
      if (all || random() % 5 == 0) states.push_back(static_cast<std::uint16_t>(j));
    }
  }
  return asked;
}

// Frames, with some more behind them for the last window.
using Frames = std::vector<std::vector<std::uint8_t>>;

// Each frame comes from some component of the model, with the deviation that it has.
Frames DrawFrames(const AcModHeader& header) {
  std::mt19937 random(2);
  std::normal_distribution<double> normal;
  Frames frames(kFrames + kMaxWindow, std::vector<std::uint8_t>(header.featureDim));
  for (auto& frame : frames) {
    std::size_t at = random() % (header.means.size() / header.featureDim) * header.featureDim;
    for (std::uint8_t& value : frame) {
      const double deviation =
          header.precisions.empty() ? 9 : std::sqrt(11816.0 / header.precisions[at]);
      value = static_cast<std::uint8_t>(
          std::clamp(header.means[at++] + deviation * normal(random), 0.0, 255.0));
    }
  }
  return frames;
}

struct Row {
  std::string name;
  std::uint32_t frames;  // of the 1,000; slow ones take fewer
  // Scores states in the window from `first` on.
  std::function<void(std::uint32_t first, std::uint32_t window, const States& states)> score;
  double best[2][2] = {};  // states in a second, all and a fifth, for both windows
};

void Measure(const char* title, int rounds, std::vector<Row>& rows) {
  static const std::vector<States> kAsked[2] = {AskedStates(true), AskedStates(false)};
  constexpr std::uint32_t kWindows[2] = {1, kMaxWindow};
  for (int round = 0; round < rounds; round++) {
    for (int part = 0; part < 2; part++) {
      for (int w = 0; w < 2; w++) {
        for (Row& row : rows) {
          std::size_t scores = 0;
          const auto begin = std::chrono::steady_clock::now();
          for (std::uint32_t f = 0; f < row.frames; f += kWindows[w]) {
            row.score(f, kWindows[w], kAsked[part][f]);
            scores += kAsked[part][f].size() * kWindows[w];
          }
          const std::chrono::duration<double> time = std::chrono::steady_clock::now() - begin;
          row.best[part][w] =
              std::max(row.best[part][w], static_cast<double>(scores) / time.count());
        }
      }
    }
  }
  std::printf("%s: million state scores a second, best of %d\n", title, rounds);
  std::printf("%-34s %21s %21s\n", "", "all states", "a random fifth");
  std::printf("%-34s %10s %10s %10s %10s\n", "window", "1", "10", "1", "10");
  for (const Row& row : rows) {
    std::printf("%-34s", row.name.c_str());
    for (const auto& part : row.best) {
      for (const double best : part) std::printf(" %10.2f", best / 1e6);
    }
    std::printf("\n");
  }
  std::printf("\n");
}

// A calculator, asked as decoders do: set a frame, look into its row, compute what is missing.
Row CalculatorRow(std::string name, std::uint32_t nbrFrames, DistCalc& calculator,
                  const Frames& frames) {
  return {std::move(name), nbrFrames,
          [&](std::uint32_t first, std::uint32_t window, const States& states) {
            if (calculator.GetBatchSize() != window) {
              calculator.SetParam(DISTCALC_PARAM_BATCHSIZE, window);
            }
            const std::uint8_t* vectors[kMaxWindow];
            for (std::uint32_t i = 0; i < window; i++) vectors[i] = frames[first + i].data();
            calculator.SetFrameFeatures({.vectors = {vectors, window}, .frameIndex = first});
            const Score* const row = calculator.FetchFrameScores().Row(first) + 1;
            for (const std::uint16_t j : states) {
              if (row[j] == SCORE_NOT_COMPUTED) calculator.ComputeStateScore(1u + j);
            }
          }};
}

// One group of one state, so that nothing but what is asked for is scored.
void AskForNothing(authoring::ModelSpec& spec) {
  spec.groups = {{1}};
  spec.groupStates = {{{.group = 0}}};
}

void MeasureType1(const char* title, int rounds, const authoring::RandomMixtures& mixtures) {
  authoring::ModelSpec spec;
  spec.type = 1;
  mixtures.FillIn(spec);
  AskForNothing(spec);
  const Ref<AcMod> model = authoring::LoadModel(spec);
  const Frames frames = DrawFrames(model->GetHeader());

  const FloatMixtures floats(model->GetHeader());
  std::vector<float> floatFrames(frames.size() * FloatMixtures::kRow);
  for (std::size_t f = 0; f < frames.size(); f++) {
    FloatMixtures::Convert(frames[f].data(), frames[f].size(),
                           &floatFrames[f * FloatMixtures::kRow]);
  }
  std::vector<std::uint16_t> scores(kStates * kMaxWindow);

  DistCalcNN plain(model, kMemory, 0);
  DistCalcNN avx2(model, kMemory, SimdSupport() & ~kSimdVnni);
  DistCalcNN best(model, kMemory);
  std::vector<Row> rows;
  rows.push_back(CalculatorRow("calculator, plain loops", 100, plain, frames));
  rows.push_back({"float loops, plain minimum", kFrames,
                  [&](std::uint32_t first, std::uint32_t window, const States& states) {
                    for (const std::uint16_t j : states) {
                      floats.Score(j, &floatFrames[first * FloatMixtures::kRow], window,
                                   &scores[j * kMaxWindow]);
                    }
                  }});
  rows.push_back(CalculatorRow("calculator, AVX2", kFrames, avx2, frames));
  rows.push_back(CalculatorRow("calculator, as this machine can", kFrames, best, frames));
  Measure(title, rounds, rows);
}

void MeasureType0() {
  const authoring::RandomMixtures mixtures(1, kStates, kComponents, 24);
  authoring::ModelSpec spec;
  mixtures.FillIn(spec);
  AskForNothing(spec);
  std::vector<Owned<DistCalc>> calculators;
  std::vector<Row> rows;
  Frames frames;
  for (const std::uint16_t mode : {0, 2, 4}) {
    spec.modeWord = mode;
    const Ref<AcMod> model = authoring::LoadModel(spec);
    if (frames.empty()) frames = DrawFrames(model->GetHeader());
    calculators.push_back(DistCalcFactory_Create(model, kTypeOfHeader, nullptr, kMemory));
    rows.push_back(
        CalculatorRow("mode " + std::to_string(mode), kFrames, *calculators.back(), frames));
  }
  Measure("Plain mixtures, 24 dimensions", 5, rows);
}

// A network with as many outputs as there are states, that sees 11 frames of 40 features.
void MeasureType2() {
  constexpr std::uint32_t kInputs = 440, kHidden = 512, kNetworkFrames = 200;
  std::mt19937 random(1);
  std::vector<std::int16_t> weights(kHidden * kStates);
  for (std::int16_t& weight : weights) weight = static_cast<std::int16_t>(random() % 201) - 100;
  const std::vector<std::int32_t> biases(kStates);
  const std::span allWeights(weights);
  const std::span allBiases(biases);
  const auto layer = [&](std::uint32_t inputs, std::uint32_t outputs, NNActivation activation) {
    return NNLayer{inputs,
                   outputs,
                   activation,
                   10,
                   allWeights.first(std::size_t{inputs} * outputs),
                   allBiases.first(outputs)};
  };
  authoring::ModelSpec spec;
  spec.type = 2;
  spec.featureDim = kInputs;
  spec.nbrDirectStates = kStates;
  spec.networkLayers = {layer(kInputs, kHidden, NNActivation::Relu),
                        layer(kHidden, kHidden, NNActivation::Relu),
                        layer(kHidden, kStates, NNActivation::Linear)};
  AskForNothing(spec);

  FrameArray inputs(kInputs, kMemory);
  const Frames frames(kNetworkFrames + kMaxWindow, std::vector<std::uint8_t>(kInputs));
  for (std::size_t f = 0; f < frames.size(); f++) {
    std::byte* const input = inputs.Append();
    for (std::uint32_t i = 0; i < kInputs; i++) input[i] = static_cast<std::byte>(random());
  }
  std::vector<Owned<DistCalc>> calculators;
  std::vector<Row> rows;
  for (const bool singleOutputs : {false, true}) {
    spec.networkInfo = NNInfo{.batchSize = kMaxWindow, .scoresSingleOutputs = singleOutputs};
    calculators.push_back(
        DistCalcFactory_Create(authoring::LoadModel(spec), kTypeOfHeader, &inputs, kMemory));
    rows.push_back(CalculatorRow(singleOutputs ? "one output at a time" : "the whole layer at once",
                                 kNetworkFrames, *calculators.back(), frames));
  }
  Measure("A network of 440, 512, 512 and 3,000 units", 5, rows);
}

}  // namespace
}  // namespace tessal::bench

int main() {
  using namespace tessal;
  authoring::RandomMixtures mixtures(1, bench::kStates, bench::kComponents, 39);
  bench::MeasureType1("Mixtures with precisions, 39 dimensions", 30, mixtures);
  // Components as training gives them lie near each other, so that several of them count: as often
  // as in models of recorded commands.
  for (std::size_t i = 0; i < mixtures.means.size(); i++) {
    const std::size_t state = bench::kComponents * 39;
    const std::size_t first = i / state * state + i % 39;
    const int centre = mixtures.means[first];
    mixtures.means[i] = static_cast<std::uint8_t>(centre + (mixtures.means[i] - centre) / 8);
    mixtures.varianceCodes[i] = mixtures.varianceCodes[first];
  }
  bench::MeasureType1("The same, components near each other", 10, mixtures);
  bench::MeasureType0();
  bench::MeasureType2();
}
