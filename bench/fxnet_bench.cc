// How long the signal processing of a frame takes: 16 kHz, frames of 12 ms, one thread.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "float_front_end.h"
#include "fxnet/graph/front_end_graph.h"
#include "fxnet/graph/front_end_tables.h"
#include "interleaved.h"
#include "testing/fx_config_builder.h"
#include "testing/model_sections.h"
#include "testing/test_sound.h"

namespace tessal::bench {
namespace {

constexpr FxRate kRate = FxRate::Hz16000;
constexpr std::size_t kShift = 192;
constexpr double kFrameNs = 12e6;
// A module with its queues, fed with frames that were recorded.
class Stage {
 public:
  using Frames = std::vector<std::vector<std::byte>>;

  Stage(std::string title, std::unique_ptr<FxModule> module, std::vector<const Frames*> inputs)
      : name(std::move(title)), module_(std::move(module)), inputs_(std::move(inputs)) {
    for (std::size_t i = 0; i < module_->nbrInputs(); ++i) {
      in_.push_back(std::make_unique<FrameQueue>(1, &nbrAppended_));
      in_.back()->SetFrameSize(module_->GetInputSize(i));
      module_->ConnectInput(i, *in_.back(), 0);
      if (i >= inputs_.size() || inputs_[i] == nullptr) in_.back()->Detach(0);
    }
    for (std::size_t i = 0; i < module_->nbrOutputs(); ++i) {
      out_.push_back(std::make_unique<FrameQueue>(1, &nbrAppended_));
      out_.back()->SetFrameSize(module_->GetOutputSize(i));
      module_->ConnectOutput(i, *out_.back());
    }
    outputs.resize(out_.size());
  }

  std::size_t Run() {
    for (std::size_t frame = 0; frame < nbrFrames(); ++frame) {
      Step(frame);
      for (const auto& queue : out_) {
        while (queue->Read(0)) {
        }
        queue->Trim();
      }
    }
    return nbrFrames();
  }
  // Fills `outputs`.
  void Record() {
    for (std::size_t frame = 0; frame < nbrFrames(); ++frame) {
      Step(frame);
      for (std::size_t i = 0; i < out_.size(); ++i) {
        while (const FxFrame read = out_[i]->Read(0)) {
          outputs[i].emplace_back(read.data, read.data + out_[i]->frameSize());
        }
        out_[i]->Trim();
      }
    }
  }

  const std::string name;
  std::vector<Frames> outputs;

 private:
  std::size_t nbrFrames() const { return inputs_[0]->size(); }
  void Step(std::size_t frame) {
    for (std::size_t i = 0; i < inputs_.size(); ++i) {
      if (inputs_[i] == nullptr) continue;
      const auto& data = (*inputs_[i])[std::min(frame, inputs_[i]->size() - 1)];
      std::memcpy(in_[i]->Append(), data.data(), data.size());
    }
    module_->Run();
  }

  std::unique_ptr<FxModule> module_;
  std::vector<const Frames*> inputs_;
  std::uint32_t nbrAppended_ = 0;
  std::vector<std::unique_ptr<FrameQueue>> in_, out_;
};

// Takes the place of the noise suppressor between bands and cepstrum.
class Rounder final : public FxModule {
 public:
  explicit Rounder(std::size_t size) : FxModule(1, 1), size_(size) {
    SetInputSize(0, static_cast<std::uint32_t>(4 * size));
    SetOutputSize(0, static_cast<std::uint32_t>(2 * size));
  }

 private:
  void Process(const FxInputs& inputs, std::uint32_t, bool) override {
    if (!inputs.Has(0)) return;
    const auto* const in = inputs.As<std::int32_t>(0);
    auto* const out = Append<std::int16_t>(0);
    for (std::size_t i = 0; i < size_; ++i) {
      out[i] = static_cast<std::int16_t>((in[i] + 0x8000) >> 16);
    }
  }
  const std::size_t size_;
};

// Modules in a row, joined as in a graph.
class Chain {
 public:
  explicit Chain(std::vector<std::unique_ptr<FxModule>> modules) : modules_(std::move(modules)) {
    for (std::size_t i = 0; i <= modules_.size(); ++i) {
      queues_.push_back(std::make_unique<FrameQueue>(1, &nbrAppended_));
      FrameQueue& queue = *queues_.back();
      queue.SetFrameSize(i < modules_.size() ? modules_[i]->GetInputSize(0)
                                             : modules_[i - 1]->GetOutputSize(0));
      if (i < modules_.size()) modules_[i]->ConnectInput(0, queue, 0);
      if (i > 0) modules_[i - 1]->ConnectOutput(0, queue);
    }
  }
  std::size_t Run(std::span<const std::int16_t> samples) {
    std::size_t nbrFrames = 0;
    for (std::size_t at = 0; at + kShift <= samples.size(); at += kShift, ++nbrFrames) {
      std::memcpy(queues_[0]->Append(), &samples[at], 2 * kShift);
      for (const auto& module : modules_) module->Run();
      while (queues_.back()->Read(0)) {
      }
      queues_.back()->Trim();
    }
    return nbrFrames;
  }

 private:
  std::vector<std::unique_ptr<FxModule>> modules_;
  std::uint32_t nbrAppended_ = 0;
  std::vector<std::unique_ptr<FrameQueue>> queues_;
};

// A graph that runs through a sound again and again.
class Listener {
 public:
  Listener(std::uint32_t features, bool isSpeech, std::span<const std::int16_t> samples)
      : graph_(kRate, testing::MakeFxConfigData({})), samples_(samples) {
    testing::FrontEndSpec model;
    model.frameShift = kShift;
    graph_.Configure(testing::ReadModelSections(model));
    graph_.SelectOutputs(features, {});
    EndpointSettings settings;
    settings.isOn = !isSpeech;  // else all sound is speech
    graph_.SetEndpointing(settings);
    graph_.Start();
  }
  std::size_t Run() {
    std::size_t nbrFrames = 0;
    for (std::size_t at = 0; at + kShift <= samples_.size(); at += kShift, ++nbrFrames) {
      std::memcpy(graph_.Append(HostInput::Samples), &samples_[at], 2 * kShift);
      graph_.Run();
      while (graph_.Pull(HostOutput::Features) != nullptr) {
      }
    }
    return nbrFrames;
  }

 private:
  FrontEndGraph graph_;
  std::span<const std::int16_t> samples_;
};

void Print(const Row& row, double baseline) {
  std::printf("  %-34s %8.0f ns", row.name.c_str(), row.best);
  if (baseline != 0) std::printf("   %5.2f times the baseline", row.best / baseline);
  std::printf("\n");
}

void RunAll() {
  testing::TestSound sound(HzOf(kRate), 1), noise(HzOf(kRate), 2);
  for (const std::size_t phrase : {15u, 16u, 17u}) {
    sound.Phrase(phrase);
    sound.Pause(200);
  }
  noise.Pause(6000);
  Stage::Frames samples;
  for (std::size_t at = 0; at + kShift <= sound.samples().size(); at += kShift) {
    const auto bytes = std::as_bytes(sound.samples().subspan(at, kShift));
    samples.emplace_back(bytes.begin(), bytes.end());
  }

  // The modules on the way to the default features, each with what the one before gave.
  const FxConfigData data = testing::MakeFxConfigData({});
  const auto params = [](std::uint8_t module) { return FxParams(kFrontEndParams, module, kRate); };
  std::vector<std::unique_ptr<Stage>> stages;
  const auto add = [&stages](const char* name, std::unique_ptr<FxModule> module,
                             std::vector<const Stage::Frames*> inputs) -> Stage& {
    stages.push_back(std::make_unique<Stage>(name, std::move(module), std::move(inputs)));
    stages.back()->Record();
    return *stages.back();
  };
  auto filter = std::make_unique<FxAudioFrame>(params(1));
  filter->SetFrameShift(kShift);
  const Stage& filtered = add("filter", std::move(filter), {&samples});
  auto cut = std::make_unique<FxAnalysisWindow>(params(2), data.window);
  cut->SetFrameShift(kShift);
  const Stage& window = add("window", std::move(cut), {&filtered.outputs[0], &filtered.outputs[1]});
  const Stage& spectrum =
      add("spectrum", std::make_unique<FxSpectrum>(params(3)), {&window.outputs[0]});
  const Stage& bands =
      add("bands", std::make_unique<FxFilterbank>(params(4), FxFilterbank::Outputs::Three),
          {&spectrum.outputs[0]});
  const Stage& clean =
      add("noise suppressor",
          std::make_unique<FxNoiseEstimator>(params(5), FxNoiseEstimator::Role::Main),
          {&bands.outputs[0], &window.outputs[1]});
  const Stage& levels =
      add("level tracker", std::make_unique<FxLevelTracker>(params(6)), {&clean.outputs[2]});
  auto median = std::make_unique<FxRunningMedian>(params(7));
  median->SetActive(true);
  const Stage& medians = add("median", std::move(median), {&clean.outputs[2]});
  auto endpointer = std::make_unique<FxEndpointer>(params(8));
  endpointer->SetFrameShift(kShift);
  endpointer->Activate();
  EndpointSettings settings;
  settings.isOn = true;
  endpointer->SetSettings(settings);
  endpointer->Reset();
  add("endpointer", std::move(endpointer),
      {&samples, &levels.outputs[0], &clean.outputs[1], &clean.outputs[2], &medians.outputs[0],
       &clean.outputs[4], &clean.outputs[3], &clean.outputs[0]});
  const Stage& cepstra =
      add("cepstrum", std::make_unique<FxCepstrum>(params(23)), {&clean.outputs[0]});
  auto derivatives = std::make_unique<FxDeltas>(params(28));
  derivatives->SetActive(true);
  const Stage& deltas = add("derivatives", std::move(derivatives), {&cepstra.outputs[0]});
  auto normaliser = std::make_unique<FxMeanVarNormaliser>(params(29), data.priors);
  normaliser->SetModel(12, 1);
  normaliser->SetActive(true);
  normaliser->PrepareStart();
  normaliser->Start();
  add("normaliser", std::move(normaliser), {&deltas.outputs[0]});

  std::vector<Row> rows;
  for (const auto& stage : stages) rows.push_back({stage->name, [&stage] { return stage->Run(); }});
  const std::size_t nbrStages = rows.size();

  const std::size_t context = (400 - kShift) / 2;
  FloatCepstrum floatCepstrum(data.window->values, GetBands(kRate, 0), 34);
  rows.push_back({"the same in float, with FFTW", [&] {
                    std::size_t nbrFrames = 0;
                    for (std::size_t at = kShift; at + kShift + context <= sound.samples().size();
                         at += kShift, ++nbrFrames) {
                      floatCepstrum.Run(&sound.samples()[at - context]);
                    }
                    return nbrFrames;
                  }});
  std::vector<std::unique_ptr<FxModule>> modules;
  auto first = std::make_unique<FxAnalysisWindow>(params(2), data.window);
  first->SetFrameShift(kShift);
  modules.push_back(std::move(first));
  modules.push_back(std::make_unique<FxSpectrum>(params(3)));
  modules.push_back(std::make_unique<FxFilterbank>(params(4), FxFilterbank::Outputs::Two));
  modules.push_back(std::make_unique<Rounder>(34));
  modules.push_back(std::make_unique<FxCepstrum>(params(23)));
  Chain chain(std::move(modules));
  rows.push_back({"integers", [&] { return chain.Run(sound.samples()); }});
  std::vector<std::vector<float>> logs;
  for (const auto& frame : bands.outputs[0]) {
    logs.emplace_back();
    for (std::size_t i = 0; i < frame.size(); i += 4) {
      logs.back().push_back(static_cast<float>(LoadLe<std::int32_t>(&frame[i])) / (1 << 25));
    }
  }
  FloatSuppressor floatSuppressor(logs[0].size());
  rows.push_back({"an estimator like it in float", [&] {
                    std::vector<float> result(logs[0].size());
                    for (const auto& frame : logs) floatSuppressor.Run(frame.data(), result.data());
                    return logs.size();
                  }});
  constexpr std::uint32_t kDefault = 0x50840, kAll = 0x2feff9;
  const std::size_t firstGraph = rows.size();
  std::vector<std::unique_ptr<Listener>> listeners;
  for (const auto& [name, features] : {std::pair{"default", kDefault}, {"all", kAll}}) {
    for (const bool isSpeech : {false, true}) {
      listeners.push_back(std::make_unique<Listener>(features, isSpeech,
                                                     isSpeech ? sound.samples() : noise.samples()));
      rows.push_back(
          {std::string(name) + (isSpeech ? " features, in speech" : " features, waiting"),
           [listener = listeners.back().get()] { return listener->Run(); }});
    }
  }
  Measure(rows);

  double all = 0;
  for (std::size_t i = 0; i < nbrStages; ++i) all += rows[i].best;
  std::printf("Modules on the way to the default features, each alone:\n");
  for (std::size_t i = 0; i < nbrStages; ++i) {
    std::printf("  %-34s %8.0f ns %5.1f %%\n", rows[i].name.c_str(), rows[i].best,
                100 * rows[i].best / all);
  }
  std::printf("From the window to the cepstrum:\n");
  Print(rows[nbrStages + 1], rows[nbrStages].best);
  Print(rows[nbrStages], 0);
  std::printf("Noise suppressor:\n");
  Print({"integers", nullptr, rows[4].best}, rows[nbrStages + 2].best);
  Print(rows[nbrStages + 2], 0);
  std::printf("The whole front end:\n");
  for (std::size_t i = firstGraph; i < rows.size(); ++i) {
    std::printf("  %-34s %8.0f ns   %6.0f times real time\n", rows[i].name.c_str(), rows[i].best,
                kFrameNs / rows[i].best);
  }
}

}  // namespace
}  // namespace tessal::bench

int main() { tessal::bench::RunAll(); }
