#include "tessal/fxnet/modules/fx_network_detector.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"

namespace tessal {
namespace {

constexpr std::uint32_t kFeatures = 35;
constexpr std::uint32_t kWindow = 19;  // frames, nine on each side
constexpr std::size_t kDelay = 10;

// A network whose score is four times the first feature of the frame in the middle.
Ref<const NeuralNetSection> MakeNetwork(std::uint32_t nbrInputs = kFeatures * kWindow) {
  MemoryResource* const memory = std::pmr::get_default_resource();
  std::vector<std::int16_t> weights(2 * nbrInputs);
  if (nbrInputs > 9 * kFeatures) {
    weights[9 * kFeatures] = -1;
    weights[nbrInputs + 9 * kFeatures] = 3;
  }
  const std::vector<std::int32_t> biases = {20, 20};
  NNLayer layer;
  layer.inputs = nbrInputs;
  layer.outputs = 2;
  layer.weights = weights;
  layer.biases = biases;
  NNInfo info;
  info.inputType = NNType::I8;
  return MakeRef<NeuralNetSection>(
      memory, Section(NeuralNet::Write(info, {&layer, 1}, memory), NeuralNetSection::kVersion),
      memory);
}

// Feeds a detector with frames, one for each letter:
//
//   .  silence with some noise    _  too quiet to be speech    v  speech
//   w  a little like speech: keeps an onset going, but is no peak
class Script {
 public:
  Script() : detector_(FxRate::Hz16000, MakeNetwork()), harness_(detector_) {
    detector_.SetFrameShift(192);
    detector_.Activate();
    detector_.Reset();
  }

  FxNetworkDetector& detector() { return detector_; }
  std::vector<std::int32_t> scores;
  std::string states;

  std::string Run(std::string_view frames, bool withSilence = false) {
    std::string result;
    for (const char letter : frames) {
      const int feature = letter == 'v' ? 100 : letter == 'w' ? 15 : -100;
      Step(static_cast<std::int8_t>(feature), letter != '_');
      for (const SpeechReport& report : detector_.reports()) {
        if (!withSilence && report.event == SpeechEvent::Silence) continue;
        constexpr const char* kNames[] = {"begin", "withdrawn", "confirmed", "end",
                                          "ends",  "silence",   "resumed",   "longest"};
        result += kNames[static_cast<std::size_t>(report.event)];
        result += ' ' + std::to_string(report.frame);
        if (report.event == SpeechEvent::Silence) result += ':' + std::to_string(report.silence);
        result += ", ";
      }
    }
    return result;
  }

  void Step(std::int8_t feature, bool isLoud) {
    harness_.Push<std::int8_t>(0, {feature});
    harness_.Push<std::int32_t>(1, {isLoud ? 0x30000000 : 0x10000000});
    harness_.Push<std::uint16_t>(2, {0});
    harness_.Push<std::uint8_t>(3, {0});
    harness_.Run();
    const auto state = harness_.Read<std::uint8_t>(0);
    EXPECT_EQ(state.at(1), kDelay);
    states += static_cast<char>('0' + state.at(0));
    scores.push_back(harness_.Read<std::int32_t>(1).at(0));
  }

 private:
  FxNetworkDetector detector_;
  testing::ModuleHarness harness_;
};

std::string Repeat(char letter, std::size_t count) { return std::string(count, letter); }

// Frames of 12 ms: three peaks make speech, which begins up to 8 frames before its onset and ends
// 10 after.
TEST(FxNetworkDetectorTest, ReportsWhatHappens) {
  const struct {
    const char* name;
    std::string frames;
    std::string reports;
  } kCases[] = {
      {"speech", Repeat('.', 20) + Repeat('v', 20) + Repeat('.', 70),
       "begin 12, confirmed 23, end 90, ends 50, "},
      {"silence that can be foreseen", Repeat('.', 20) + Repeat('v', 20) + Repeat('_', 70),
       "begin 12, confirmed 23, end 80, ends 50, "},
      {"a click", Repeat('.', 20) + "vv" + Repeat('.', 30), ""},
      {"no peaks", Repeat('.', 20) + Repeat('w', 60), ""},
      {"peaks too far apart", Repeat('.', 20) + "vvwwwwwvvwwwwwvvwwwww" + Repeat('.', 20), ""},
      {"a short pause", Repeat('v', 10) + "...." + Repeat('v', 20), "begin 0, confirmed 3, "},
      {"a long pause", Repeat('v', 10) + Repeat('.', 30) + Repeat('v', 20),
       "begin 0, confirmed 3, resumed 43, "},
  };
  for (const auto& c : kCases) {
    Script script;
    script.detector().SetSettings({.isOn = true, .endSilenceMs = 600});  // 50 frames
    EXPECT_EQ(script.Run(c.frames), c.reports) << c.name;
  }
}

TEST(FxNetworkDetectorTest, JudgesEveryFrameOnlyInOnsets) {
  Script script;
  script.detector().SetSettings({.isOn = true});
  const std::vector<std::int8_t> features = {-50, -51, -52, -53, 10, 11, 12, 13, 14, -15, -56, -57};
  for (const std::int8_t feature : features) script.Step(feature, true);
  for (std::size_t i = 0; i < 2; ++i) script.Step(0, false);
  for (std::size_t i = 0; i < kDelay; ++i) script.Step(0, false);
  const std::int32_t none = FxNetworkDetector::kNoScore;
  std::vector<std::int32_t> expected(kDelay, none);
  for (const std::int32_t score : {-200, -200, -208, -208, 40, 44, 48, 52, 56, -60, -224, -224}) {
    expected.push_back(score);
  }
  expected.insert(expected.end(), {none, none});
  EXPECT_EQ(script.scores, expected);
  EXPECT_EQ(script.states, "000000000011112222211111");
}

TEST(FxNetworkDetectorTest, TellsHowLongItHasBeenSilent) {
  Script script;
  script.detector().SetSettings({.isOn = true});
  EXPECT_EQ(script.Run(Repeat('v', 10) + Repeat('.', 20), true),
            "begin 0, confirmed 3, silence 10:5, silence 10:9, ");
}

TEST(FxNetworkDetectorTest, TheLongestSpeechIsReportedOnce) {
  Script script;
  script.detector().SetSettings({.isOn = true, .longestSpeechMs = 252});  // 21 frames, a half batch
  EXPECT_EQ(script.Run(Repeat('v', 100)), "begin 0, confirmed 3, longest 22, ends 22, ");
  script.detector().RestartSpeechRun();
  EXPECT_EQ(script.Run(Repeat('v', 100)), "longest 112, ends 112, ");
}

TEST(FxNetworkDetectorTest, AnUtteranceBeginsWhereTheLastOneEnded) {
  const struct {
    bool isOn;
    std::string before;
    std::string after;
    std::string reports;
  } kCases[] = {
      {true, Repeat('v', 50), "vv", "begin 42, confirmed 42, "},
      {false, Repeat('.', 50), "..", "begin 42, confirmed 42, "},
      // In silence it waits for the next sound.
      {true, Repeat('v', 10) + Repeat('.', 40), "...." + Repeat('v', 20),
       "begin 46, confirmed 57, "},
      // An onset after silence must prove itself. Then nothing of it is missing, though the last
      // utterance ended behind it.
      {true, Repeat('v', 10) + Repeat('.', 20) + Repeat('w', 12), Repeat('w', 4) + Repeat('.', 20),
       ""},
      {true, Repeat('v', 10) + Repeat('.', 20) + Repeat('w', 12), Repeat('v', 20),
       "begin 22, confirmed 44, "},
  };
  for (const auto& c : kCases) {
    Script script;
    script.detector().SetSettings({.isOn = c.isOn});
    script.Run(c.before);
    script.detector().SetBoundaryFrame(static_cast<std::uint32_t>(c.before.size()));
    script.detector().Start();
    EXPECT_EQ(script.Run(c.after), c.reports) << c.before;
  }
}

TEST(FxNetworkDetectorTest, IsAvailableOnlyWithANetworkThatFits) {
  FxNetworkDetector without(FxRate::Hz16000, {});
  EXPECT_FALSE(without.IsAvailable());
  EXPECT_THROW(without.Activate(), NotSupportedError);
  FxNetworkDetector foreign(FxRate::Hz16000, MakeNetwork(kFeatures));
  EXPECT_THROW(foreign.Activate(), DataError);
  FxNetworkDetector good(FxRate::Hz16000, MakeNetwork());
  EXPECT_TRUE(good.IsAvailable());
  good.SetSettings({.gateMode = 1});
  EXPECT_FALSE(good.IsAvailable());
  // There are no peak scores for other rates.
  EXPECT_FALSE(FxNetworkDetector(FxRate::Hz8000, MakeNetwork()).IsAvailable());
}

}  // namespace
}  // namespace tessal
