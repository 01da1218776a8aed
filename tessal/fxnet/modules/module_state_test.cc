// What modules remember between utterances. A new module is the judge: whatever a used one has
// heard, and wherever it was broken off, it must go on like one that knows only what it may.
#include <gtest/gtest.h>

#include <concepts>
#include <functional>
#include <memory>
#include <random>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/fxnet/modules/fx_analysis_window.h"
#include "tessal/fxnet/modules/fx_audio_frame.h"
#include "tessal/fxnet/modules/fx_byte_streams.h"
#include "tessal/fxnet/modules/fx_decimator.h"
#include "tessal/fxnet/modules/fx_deltas.h"
#include "tessal/fxnet/modules/fx_feature_quantiser.h"
#include "tessal/fxnet/modules/fx_level_tracker.h"
#include "tessal/fxnet/modules/fx_mean_var_normaliser.h"
#include "tessal/fxnet/modules/fx_noise_estimator.h"
#include "tessal/fxnet/modules/fx_pitch_candidates.h"
#include "tessal/fxnet/modules/fx_pitch_contour.h"
#include "tessal/fxnet/modules/fx_pitch_tracker.h"
#include "tessal/fxnet/modules/fx_posterior_offset_transform.h"
#include "tessal/fxnet/modules/fx_relative_pitch.h"
#include "tessal/fxnet/modules/fx_selector.h"
#include "tessal/fxnet/modules/fx_spectrum.h"
#include "tessal/fxnet/modules/fx_stream_sync.h"
#include "tessal/testing/model_sections.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using Bytes = std::vector<std::byte>;

// From one seed comes one utterance: its length, and its frames.
struct Utterance {
  explicit Utterance(std::uint32_t seed)
      : random(seed),
        nbrFrames(1 + random() % (random() % 4 == 0 ? 300 : 60)),
        colour(random() % 4) {}
  std::mt19937 random;
  std::uint32_t nbrFrames;
  std::uint32_t colour;     // of the speaker and the room
  std::uint32_t frame = 0;  // the present one
  // A word, and silence.
  bool isSpeech() const { return frame % 40 >= 10 && frame % 40 < 30; }
};
using Fill = std::function<void(Utterance&, std::size_t input, std::span<std::byte> to)>;

void FillAnyBytes(Utterance& utterance, std::size_t, std::span<std::byte> to) {
  for (std::byte& byte : to) byte = static_cast<std::byte>(utterance.random());
}
template <class T>
void Store(std::span<std::byte> to, std::size_t at, T value) {
  StoreLe<T>(&to[at * sizeof(T)], value);
}
// Band energies or levels as i32 logarithms, and flags of the samples.
void FillLevels(Utterance& utterance, std::size_t input, std::span<std::byte> to) {
  const bool isMuted = utterance.colour == 3 && utterance.frame < 15;
  if (input != 0) to[0] = std::byte{isMuted ? kFrameIsConstant : kFrameHasRun};
  if (input != 0 || isMuted) return;
  for (std::size_t i = 0; i < to.size() / 4; ++i) {
    const std::uint32_t level = 380 + 20 * utterance.colour + (utterance.isSpeech() ? 250 : 0);
    Store(to, i, static_cast<std::int32_t>((level + utterance.random() % 20) << 20));
  }
}
void FillCandidates(Utterance& utterance, std::size_t input, std::span<std::byte> to) {
  if (input != 0) return FillAnyBytes(utterance, input, to);
  const std::uint32_t count = utterance.frame % 9 == 8 ? 0 : 3;
  Store(to, 0, count);
  for (std::uint32_t i = 0; i < count; ++i) {
    const std::uint32_t lag = i == 0 ? 40 + 10 * utterance.colour : 20 + utterance.random() % 90;
    Store(to, 1 + 2 * i, lag);
    Store(to, 2 + 2 * i, static_cast<std::int32_t>(-1000000 * static_cast<int>(i + 1)));
  }
}

struct Subject {
  std::string name;
  std::unique_ptr<FxModule> module;
  std::function<void()> restart;  // before each utterance
  Fill fill;
  std::function<void(std::uint32_t)> endBefore;  // a frame, told in the middle of an utterance
  std::function<Bytes()> getReports{};

  std::unique_ptr<testing::ModuleHarness> harness{};
};

template <class Module>
Subject MakeSubject(std::string name, std::unique_ptr<Module> module,
                    const std::invocable<Module&> auto& restart, Fill fill = FillAnyBytes) {
  Module& m = *module;
  Subject subject{
      std::move(name), std::move(module), [&m, restart] { restart(m); }, std::move(fill), {}};
  if constexpr (requires { m.reports(); }) {
    subject.getReports = [&m] {
      const auto bytes = std::as_bytes(m.reports());
      return Bytes(bytes.begin(), bytes.end());
    };
  }
  if constexpr (requires { m.EndBefore(0u); }) {
    subject.endBefore = [&m](std::uint32_t frame) { m.EndBefore(frame); };
  }
  subject.harness = std::make_unique<testing::ModuleHarness>(*subject.module);
  return subject;
}

enum class End { Whole, BrokenOff };

// All that comes out, and which outputs have ended.
std::vector<Bytes> Play(Subject& subject, std::uint32_t seed, End end) {
  Utterance utterance(seed);
  testing::ModuleHarness& harness = *subject.harness;
  FxModule& module = *subject.module;
  harness.ResetQueues();
  subject.restart();
  std::vector<Bytes> result;
  const auto run = [&] {
    harness.Run();
    for (std::size_t output = 0; output < module.nbrOutputs(); ++output) {
      for (Bytes frame; !(frame = harness.Read<std::byte>(output)).empty();) {
        frame.push_back(static_cast<std::byte>(output));
        result.push_back(frame);
      }
    }
    if (subject.getReports) result.push_back(subject.getReports());
  };
  const std::uint32_t told = utterance.random() % 80, endFrame = utterance.random() % 60;
  for (; utterance.frame < utterance.nbrFrames; ++utterance.frame) {
    for (std::size_t input = 0; input < module.nbrInputs(); ++input) {
      Bytes frame(module.GetInputSize(input));
      subject.fill(utterance, input, frame);
      if (module.IsInputAttached(input)) {
        harness.Push<std::byte>(input, std::span<const std::byte>(frame));
      }
    }
    if (utterance.frame == told && subject.endBefore) subject.endBefore(endFrame);
    run();
  }
  if (end == End::BrokenOff) return result;
  harness.End();
  for (int i = 0; i < 80; ++i) run();
  for (std::size_t output = 0; output < module.nbrOutputs(); ++output) {
    result.push_back({static_cast<std::byte>(harness.HasEnded(output))});
  }
  return result;
}

FxConfigData MakeTables(FxRate rate) { return authoring::MakeFxConfigData({.rate = rate}); }

Ref<const FmmiData> MakeOffsets() {
  authoring::FrontEndSpec spec;
  authoring::FmmiSpec& fmmi = spec.fmmi.emplace();
  fmmi.valuesPerFrame = 3;
  fmmi.nbrGaussians = 2;
  fmmi.means = {90, 100, 110, 150, 130, 120};
  fmmi.precisions.assign(6, 1);
  fmmi.scales.assign(6, 200);
  fmmi.constants = {0, 500};
  fmmi.levels = {-20, 30, 10, 25, -30, 5};
  for (int i = 0; i < 24; ++i) fmmi.elements.push_back(i % 3 == 0);
  for (int i = 0; i < 17 * 3; ++i) fmmi.timeWeights.push_back(static_cast<std::int16_t>(500 * i));
  return testing::ReadModelSections(spec)->fmmi;
}

std::vector<Subject> MakeSubjects() {
  constexpr FxRate kRate = FxRate::Hz16000;
  const auto restart = [](auto& m) { m.Restart(); };
  const FxConfigData tables = MakeTables(kRate);
  std::vector<Subject> subjects;
  const auto add = [&subjects](auto&&... args) {
    subjects.push_back(MakeSubject(std::forward<decltype(args)>(args)...));
  };
  add("analysis window", std::make_unique<FxAnalysisWindow>(kRate, tables.window),
      [](auto& m) { m.SetFrameShift(192); });
  add("derivatives", std::make_unique<FxDeltas>(kRate), restart);
  auto offsets = std::make_unique<FxPosteriorOffsetTransform>();
  offsets->SetModel(MakeOffsets(), 3);
  add("offsets", std::move(offsets), restart);
  add("hysteresis", std::make_unique<FxHysteresis>(), restart);
  add("delay", std::make_unique<FxDelayAlign>(), restart,
      [](Utterance& utterance, std::size_t, std::span<std::byte> to) {
        Store(to, 0, static_cast<std::uint16_t>(utterance.frame < 7 ? 0xffff : utterance.frame));
      });
  add("decimator", std::make_unique<FxDecimator>(kRate), restart);
  add("quantiser", std::make_unique<FxFeatureQuantiser>(kRate), restart);
  auto candidates = std::make_unique<FxPitchCandidates>(kRate);
  candidates->AddReader(FxPitchCandidates::Reader::Contour);
  add("pitch candidates", std::move(candidates), restart);
  add("pitch", std::make_unique<FxPitchTracker>(kRate), restart, FillCandidates);
  add("pitch contour", std::make_unique<FxPitchContour>(kRate), restart, FillCandidates);
  auto selector = std::make_unique<FxSelector>(kRate);
  selector->SetAvailable(31, 0);
  add("selector", std::move(selector), restart);
  add("look-back buffer", std::make_unique<FxStreamSync>(kRate), [](FxStreamSync& m) {
    m.Idle();
    m.BeginRecording();
    m.StartAt(0);
  });

  add("samples", std::make_unique<FxAudioFrame>(kRate), [](FxAudioFrame& m) {
    m.ClearFilter();
    m.Restart();
  });

  // Those that learn begin anew for another speaker.
  add(
      "noise", std::make_unique<FxNoiseEstimator>(kRate, FxNoiseEstimator::Role::Main),
      [](FxNoiseEstimator& m) {
        m.Forget();
        m.Restart();
      },
      FillLevels);
  add("level", std::make_unique<FxLevelTracker>(kRate), [](auto& m) { m.Reset(); }, FillLevels);
  add("relative pitch", std::make_unique<FxRelativePitch>(), [](FxRelativePitch& m) {
    m.ResetState();
    m.Restart();
  });
  for (const std::uint32_t kinds : {kPlainFeatures, kRangedFeatures}) {
    auto normaliser = std::make_unique<FxMeanVarNormaliser>(kRate, tables.priors);
    normaliser->SetModel(12, kinds);
    normaliser->SetActive(true);
    add("normaliser", std::move(normaliser), [](FxMeanVarNormaliser& m) {
      m.ResetState();
      EXPECT_TRUE(m.PrepareStart());
      m.Start();
    });
  }
  return subjects;
}

TEST(FxModuleStateTest, ARestartForgetsTheLastUtterance) {
  std::vector<Subject> used = MakeSubjects();
  std::mt19937 random(testing::Seed(1));
  for (int trial = 0; trial < 30; ++trial) {
    std::vector<Subject> fresh = MakeSubjects();
    for (std::size_t i = 0; i < used.size(); ++i) {
      Play(used[i], static_cast<std::uint32_t>(random()), End::BrokenOff);
      const auto seed = static_cast<std::uint32_t>(random());
      ASSERT_EQ(Play(used[i], seed, End::Whole), Play(fresh[i], seed, End::Whole))
          << used[i].name << ' ' << trial;
    }
  }
}

}  // namespace
}  // namespace tessal
