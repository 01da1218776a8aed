// How long the signal processing of a frame takes: 16 kHz, frames of 12 ms, one thread.
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "float_front_end.h"
#include "interleaved.h"
#include "tessal/authoring/fx_config_builder.h"
#include "tessal/fxnet/graph/front_end_graph.h"
#include "tessal/testing/model_sections.h"
#include "tessal/testing/test_sound.h"

namespace tessal::bench {
namespace {

// Measures what one frame costs in the integer signal processing: each module alone, two parts of
// it beside float versions, and the whole graph. Path sends a sound through the modules once and
// records what each gives, so that a Stage can later be timed on real input without those before
// it. Chain joins modules directly and Listener drives the complete graph. All of them are timed
// as Rows, whose functions return the number of frames they ran and whose `best` is printed after
// Measure.
constexpr FxRate kRate = FxRate::Hz16000;
// Goes with kRate and kFrameNs: 192 samples at 16,000 a second are 12 ms. If one of the three
// changes, the others must follow.
constexpr std::size_t kShift = 192;
constexpr double kFrameNs = 12e6;

// A module with its queues, fed with frames that were recorded.
class Stage {
 public:
  using Frames = std::vector<std::vector<std::byte>>;

  // The recordings aren't copied, so they have to outlive the stage and stay where they are.
  Stage(std::string title, std::unique_ptr<FxModule> module, std::vector<const Frames*> inputs)
      : name(std::move(title)), module_(std::move(module)), inputs_(std::move(inputs)) {
    for (std::size_t i = 0; i < module_->nbrInputs(); ++i) {
      in_.push_back(std::make_unique<FrameQueue>(1, &nbrAppended_));
      in_.back()->SetFrameSize(module_->GetInputSize(i));
      module_->ConnectInput(i, *in_.back(), 0);
      // An input without a recording, because the list is shorter or has a nullptr there, still
      // gets a queue, but its reader is detached and Step appends nothing to it.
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
        // A module can give no frame or several in one step, so the queue is read until it is
        // empty. The frames are dropped, as only the time matters here.
        while (queue->Read(0)) {
        }
      }
    }
    return nbrFrames();
  }
  // Fills `outputs`.
  void Record() {
    // Uses the same module as Run, so its inner state has already been through the whole sound
    // when it is timed.
    for (std::size_t frame = 0; frame < nbrFrames(); ++frame) {
      Step(frame);
      for (std::size_t i = 0; i < out_.size(); ++i) {
        while (const FxFrame read = out_[i]->Read(0)) {
          outputs[i].emplace_back(read.data, read.data + out_[i]->frameSize());
        }
      }
    }
  }

  const std::string name;
  std::vector<Frames> outputs;

 private:
  // The first input sets the length, so it can't be a nullptr.
  std::size_t nbrFrames() const { return inputs_[0]->size(); }
  void Step(std::size_t frame) {
    for (std::size_t i = 0; i < inputs_.size(); ++i) {
      if (inputs_[i] == nullptr) continue;
      // A recording can be shorter than the first one if a module gave fewer frames. Its last
      // frame is then repeated: with 498 frames, steps 498 and 499 get frame 497 again. An empty
      // recording has no frame to repeat and must not be given.
      const auto& data = (*inputs_[i])[std::min(frame, inputs_[i]->size() - 1)];
      std::memcpy(in_[i]->Append(), data.data(), data.size());
    }
    module_->Run();
  }

  std::unique_ptr<FxModule> module_;
  std::vector<const Frames*> inputs_;
  // All queues of the stage hold its address. It is declared before them, so it goes after them,
  // and the stage must not move in memory.
  std::uint32_t nbrAppended_ = 0;
  std::vector<std::unique_ptr<FrameQueue>> in_, out_;
};

// Takes the place of the noise suppressor between bands and cepstrum.
class Rounder final : public FxModule {
 public:
  // Sizes are in bytes: 32-bit values come in and 16-bit values go out.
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
      // Keeps the upper half, rounded to the nearest: 0x17fff gives 1 and 0x18000 gives 2. The
      // shift alone would give 1 for both.
      out[i] = static_cast<std::int16_t>((in[i] + 0x8000) >> 16);
    }
  }
  const std::size_t size_;
};

// Modules in a row, joined as in a graph.
class Chain {
 public:
  explicit Chain(std::vector<std::unique_ptr<FxModule>> modules) : modules_(std::move(modules)) {
    // One queue more than there are modules: queue i takes the output of module i - 1 and feeds
    // module i. Only input 0 and output 0 of a module are joined.
    for (std::size_t i = 0; i <= modules_.size(); ++i) {
      queues_.push_back(std::make_unique<FrameQueue>(1, &nbrAppended_));
      FrameQueue& queue = *queues_.back();
      // The reader of a queue decides its frame size. The last queue has no module behind it and
      // takes the size of what the last module gives, so there must be at least one module.
      queue.SetFrameSize(i < modules_.size() ? modules_[i]->GetInputSize(0)
                                             : modules_[i - 1]->GetOutputSize(0));
      if (i < modules_.size()) modules_[i]->ConnectInput(0, queue, 0);
      if (i > 0) modules_[i - 1]->ConnectOutput(0, queue);
    }
  }
  std::size_t Run(std::span<const std::int16_t> samples) {
    std::size_t nbrFrames = 0;
    // A rest that is shorter than a frame is dropped: 1000 samples make five frames, and 40 are
    // left over.
    for (std::size_t at = 0; at + kShift <= samples.size(); at += kShift, ++nbrFrames) {
      std::memcpy(queues_[0]->Append(), &samples[at], 2 * kShift);
      // From front to back, so that a frame can pass through the whole chain in one turn.
      for (const auto& module : modules_) module->Run();
      while (queues_.back()->Read(0)) {
      }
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
  // Takes a view of the samples, so the sound must outlive the listener.
  Listener(std::uint32_t features, bool isSpeech, std::span<const std::int16_t> samples)
      : graph_(kRate, authoring::MakeFxConfigData({})), samples_(samples) {
    authoring::FrontEndSpec model;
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
      // Features are taken out after each frame, so that they don't pile up in the graph from run
      // to run.
      while (graph_.Pull(HostOutput::Features) != nullptr) {
      }
    }
    return nbrFrames;
  }

 private:
  FrontEndGraph graph_;
  std::span<const std::int16_t> samples_;
};

struct Sounds {
  Sounds() {
    for (const std::size_t phrase : {15u, 16u, 17u}) {
      speech.Phrase(phrase);
      speech.Pause(200);
    }
    // Has no phrases, for the measurements that wait for speech.
    noise.Pause(6000);
  }
  testing::TestSound speech{HzOf(kRate), 1}, noise{HzOf(kRate), 2};
};

// A module of the front end, ready for frames.
template <typename Module, typename... More>
std::unique_ptr<Module> Make(const More&... more) {
  std::unique_ptr<Module> module;
  // The modules differ in how they are made and started, so each step is taken only if the module
  // has it. One that needs no arguments gets neither the rate nor `more`. If a method below is
  // renamed in a module, its call is silently left out here, so these names must be kept in step.
  if constexpr (std::is_default_constructible_v<Module>) {
    module = std::make_unique<Module>();
  } else {
    module = std::make_unique<Module>(kRate, more...);
  }
  if constexpr (requires { module->Activate(); }) module->Activate();
  if constexpr (requires { module->SetFrameShift(kShift); }) module->SetFrameShift(kShift);
  if constexpr (requires { module->SetActive(true); }) module->SetActive(true);
  return module;
}

std::unique_ptr<FxModule> MakeEndpointer() {
  auto endpointer = Make<FxEndpointer>();
  EndpointSettings settings;
  settings.isOn = true;
  endpointer->SetSettings(settings);
  endpointer->Reset();
  return endpointer;
}

std::unique_ptr<FxModule> MakeNormaliser(const FxConfigData& data) {
  auto normaliser = Make<FxMeanVarNormaliser>(data.priors);
  // The model is set before the normaliser is prepared and started.
  normaliser->SetModel(12, 1);
  normaliser->PrepareStart();
  normaliser->Start();
  return normaliser;
}

// With a model's matrix, for all values of a frame.
std::unique_ptr<FxModule> MakeTransform() {
  constexpr std::uint16_t kNbrInputs = 102, kNbrOutputs = 34;
  authoring::FrontEndSpec model;
  model.lda.emplace();
  model.lda->nbrOutputs = kNbrOutputs;
  model.lda->firstShift = 8;
  // Each output has one weight more than there are inputs, which makes 34 * 103 = 3502.
  model.lda->weights.assign(kNbrOutputs * (kNbrInputs + 1), 7);
  auto transform = std::make_unique<FxLinearTransform>(0);
  // It looks at the queue that it gets its frames from.
  std::uint32_t nbrAppended = 0;
  // This queue ends with the function. It serves only while the matrix is set, and the Stage that
  // takes the module connects it to a queue of its own before it runs.
  FrameQueue queue(1, &nbrAppended);
  queue.SetFrameSize(kNbrInputs);
  transform->ConnectInput(0, queue, 0);
  transform->SetMatrix(testing::ReadModelSections(model)->lda);
  return transform;
}

// The modules on the way to features, each with what the ones before gave.
class Path {
 public:
  Path(const FxConfigData& data, std::span<const std::int16_t> sound) {
    // All samples are cut into frames before the first Add, because Add runs its module at once
    // over the whole recording.
    for (std::size_t at = 0; at + kShift <= sound.size(); at += kShift) {
      const auto bytes = std::as_bytes(sound.subspan(at, kShift));
      samples_.emplace_back(bytes.begin(), bytes.end());
    }
    // The place in the list of inputs is the number of the module's input. A module can be added
    // only after those it listens to, as it needs their finished recordings.
    const auto& filtered = Add("filter", Make<FxAudioFrame>(), {&samples_});
    const auto& window =
        Add("window", Make<FxAnalysisWindow>(data.window), {&filtered[0], &filtered[1]});
    const auto& spectrum = Add("spectrum", Make<FxSpectrum>(), {&window[0]});
    const auto& bands =
        Add("bands", Make<FxFilterbank>(FxFilterbank::Outputs::Three), {&spectrum[0]});
    const auto& clean =
        Add("noise suppressor", Make<FxNoiseEstimator>(FxNoiseEstimator::Role::Main),
            {&bands[0], &window[1]});
    bandEnergies = &bands[0];
    // Has to follow directly on adding the noise suppressor, while that is still the last stage.
    suppressor = &stages.back();
    const auto& levels = Add("level tracker", Make<FxLevelTracker>(), {&clean[2]});
    const auto& medians = Add("median", Make<FxRunningMedian>(), {&clean[2]});
    Add("endpointer", MakeEndpointer(),
        {&samples_, &levels[0], &clean[1], &clean[2], &medians[0], &clean[4], &clean[3],
         &clean[0]});
    const auto& cepstra = Add("cepstrum", Make<FxCepstrum>(), {&clean[0]});
    const auto& deltas = Add("derivatives", Make<FxDeltas>(), {&cepstra[0]});
    const auto& normalised = Add("normaliser", MakeNormaliser(data), {&deltas[0]});
    Add("matrix", MakeTransform(), {&normalised[0]});
  }

  // A deque, because stages keep pointers to each other's recordings, and `suppressor` points to a
  // stage: adding at the end leaves the others in place, where a vector could move them.
  std::deque<Stage> stages;
  Stage* suppressor;
  const Stage::Frames* bandEnergies;

 private:
  const std::vector<Stage::Frames>& Add(const char* name, std::unique_ptr<FxModule> module,
                                        std::vector<const Stage::Frames*> inputs) {
    Stage& stage = stages.emplace_back(name, std::move(module), std::move(inputs));
    stage.Record();
    return stage.outputs;
  }

  Stage::Frames samples_;
};

void MeasureModules(Path& path) {
  std::vector<Row> rows;
  for (Stage& stage : path.stages) rows.push_back({stage.name, [&stage] { return stage.Run(); }});
  Measure(rows);
  // The shares are of the sum of the modules' own times, not of a run of the whole graph.
  double all = 0;
  for (const Row& row : rows) all += row.best;
  std::printf("Modules on the way to features, each alone:\n");
  for (const Row& row : rows) {
    std::printf("  %-34s %8.0f ns %5.1f %%\n", row.name.c_str(), row.best, 100 * row.best / all);
  }
}

void Compare(const char* title, Row integers, Row baseline) {
  std::vector<Row> rows{std::move(integers), std::move(baseline)};
  Measure(rows);
  std::printf("%s:\n", title);
  // Above 1 the integers are slower: 1.50 means half as much time again as the baseline.
  std::printf("  %-34s %8.0f ns   %5.2f times the baseline\n", rows[0].name.c_str(), rows[0].best,
              rows[0].best / rows[1].best);
  std::printf("  %-34s %8.0f ns\n", rows[1].name.c_str(), rows[1].best);
}

void CompareCepstra(const FxConfigData& data, std::span<const std::int16_t> sound) {
  constexpr std::size_t kNbrBands = 34;
  std::vector<std::unique_ptr<FxModule>> modules;
  modules.push_back(Make<FxAnalysisWindow>(data.window));
  modules.push_back(Make<FxSpectrum>());
  modules.push_back(Make<FxFilterbank>(FxFilterbank::Outputs::Two));
  modules.push_back(std::make_unique<Rounder>(kNbrBands));
  modules.push_back(Make<FxCepstrum>());
  Chain chain(std::move(modules));

  FloatCepstrum floats(data.window->values, GetBands(kRate, 0), kNbrBands);
  const auto runFloats = [&] {
    // The samples that the window needs on either side of the frame. With a window of 400 values,
    // it would be (400 - 192) / 2 = 104.
    const std::size_t context = (data.window->values.size() - kShift) / 2;
    std::size_t nbrFrames = 0;
    // Starts at the second frame and stops early enough for the window to find its context on both
    // sides. It therefore runs fewer frames than the chain, which is why it counts its own.
    for (std::size_t at = kShift; at + kShift + context <= sound.size(); at += kShift) {
      floats.Run(&sound[at - context]);
      ++nbrFrames;
    }
    return nbrFrames;
  };
  Compare("From the window to the cepstrum", {"integers", [&] { return chain.Run(sound); }},
          {"the same in float, with FFTW", runFloats});
}

void CompareSuppressors(Stage& integers, const Stage::Frames& bandEnergies) {
  std::vector<std::vector<float>> logs;
  for (const auto& frame : bandEnergies) {
    logs.emplace_back();
    for (std::size_t i = 0; i < frame.size(); i += 4) {
      // Four little-endian bytes are one number with 25 bits after the point: 0x03000000 becomes
      // 1.5. This is done ahead, so that the float version isn't charged for it.
      logs.back().push_back(static_cast<float>(LoadLe<std::int32_t>(&frame[i])) / (1 << 25));
    }
  }
  FloatSuppressor floats(logs[0].size());
  const auto runFloats = [&] {
    std::vector<float> clean(logs[0].size());
    for (const auto& frame : logs) floats.Run(frame.data(), clean.data());
    return logs.size();
  };
  Compare("Noise suppressor", {"integers", [&] { return integers.Run(); }},
          {"an estimator like it in float", runFloats});
}

void MeasureFrontEnds(const Sounds& sounds) {
  constexpr std::uint32_t kDefault = 0x50840, kAll = 0x2feff9;
  // All four listeners exist at once, each with its own graph. The waiting ones have endpointing
  // on and hear a sound without phrases; for the others all sound is speech.
  Listener waiting(kDefault, false, sounds.noise.samples());
  Listener hearing(kDefault, true, sounds.speech.samples());
  Listener waitingForAll(kAll, false, sounds.noise.samples());
  Listener hearingAll(kAll, true, sounds.speech.samples());
  std::vector<Row> rows = {
      {"default features, waiting", [&] { return waiting.Run(); }},
      {"default features, in speech", [&] { return hearing.Run(); }},
      {"all features, waiting", [&] { return waitingForAll.Run(); }},
      {"all features, in speech", [&] { return hearingAll.Run(); }},
  };
  Measure(rows);
  std::printf("The whole front end:\n");
  for (const Row& row : rows) {
    // The length of a frame divided by its cost: 12,000 ns make 1000 times real time.
    std::printf("  %-34s %8.0f ns   %6.0f times real time\n", row.name.c_str(), row.best,
                kFrameNs / row.best);
  }
}

void RunAll() {
  // Declared first, so that it goes last: the listeners look at its samples without copying them.
  const Sounds sounds;
  const FxConfigData data = authoring::MakeFxConfigData({});
  Path path(data, sounds.speech.samples());
  MeasureModules(path);
  CompareCepstra(data, sounds.speech.samples());
  CompareSuppressors(*path.suppressor, *path.bandEnergies);
  MeasureFrontEnds(sounds);
}

}  // namespace
}  // namespace tessal::bench

int main() { tessal::bench::RunAll(); }
