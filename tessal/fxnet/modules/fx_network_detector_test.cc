/*
 * Tests the speech detector with sound written as strings, one letter for each frame. A made-up
 * network turns one feature into a score, so a letter settles both what the network says and how
 * loud the frame is. Script feeds the letters through a harness, turns the detector's reports into
 * text with frame numbers, and keeps scores and states for tests that need them. Scores and states
 * lag by kDelay frames, so some tests add frames at the end to see the outcome of the last ones.
 */
#include "tessal/fxnet/modules/fx_network_detector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <random>
#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::uint32_t kFeatures = 35;
constexpr std::uint32_t kWindow = 19;  // frames, nine on each side
constexpr std::size_t kDelay = 10;

// A network whose score is four times the first feature of the frame in the middle.
Ref<const NeuralNetSection> MakeNetwork(std::uint32_t nbrInputs = kFeatures * kWindow) {
  MemoryResource* const memory = std::pmr::get_default_resource();
  // One row of weights for each output. With x as the feature, the outputs are 20 - x and 20 + 3x;
  // the equal biases cancel in their difference, 4x, so 10 scores 40.
  std::vector<std::int16_t> weights(2 * nbrInputs);
  // With only 35 inputs there is no place 315 to set, and the weights stay zero.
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
//   |  no frame: the utterance ends here, and another one begins
class Script {
 public:
  Script() : detector_(FxRate::Hz16000, MakeNetwork()), harness_(detector_) {
    // 192 samples at 16 kHz are 12 ms, so 600 ms in the settings are 50 frames.
    detector_.SetFrameShift(192);
    detector_.Activate();
    detector_.Reset();
  }

  FxNetworkDetector& detector() { return detector_; }
  std::vector<std::int32_t> scores;
  std::string states;
  // The side values that the host adds.
  std::int8_t gate = 0;
  std::uint8_t flags = 0;

  // Forgets what came out, and tells frames from `first` on.
  void BeginAnew(std::size_t first) {
    scores.clear();
    states.clear();
    firstFrame_ = static_cast<std::uint32_t>(first);
    // Boundaries are counted from the start of the audio, so the count goes on when another
    // utterance follows in the same audio.
    if (first == 0) nbrFrames_ = 0;  // new audio
  }

  std::string Run(std::string_view frames, bool withSilence = false) {
    std::string result;
    for (const char letter : frames) {
      if (letter == '|') {
        // Frames count from 0, so the number of frames so far is also the number of the next one:
        // after "v5" the boundary is 5.
        detector_.SetBoundaryFrame(nbrFrames_);
        detector_.Start();
        continue;
      }
      ++nbrFrames_;
      // The scores become 400, 60 and -400. Both '.' and '_' get the last one; they differ only in
      // the loudness passed to Step.
      const int feature = letter == 'v' ? 100 : letter == 'w' ? 15 : -100;
      Step(static_cast<std::int8_t>(feature), letter != '_');
      for (const SpeechReport& report : detector_.reports()) {
        if (!withSilence && report.event == SpeechEvent::Silence) continue;
        constexpr const char* kNames[] = {"begin", "withdrawn", "confirmed", "end",
                                          "ends",  "silence",   "resumed",   "longest"};
        // The event's number picks the name, so the names must stand in the order of SpeechEvent.
        result += kNames[static_cast<std::size_t>(report.event)];
        result += ' ' + std::to_string(report.frame - firstFrame_);
        if (report.event == SpeechEvent::Silence) result += ':' + std::to_string(report.silence);
        result += ", ";
      }
    }
    return result;
  }

  void Step(std::int8_t feature, bool isLoud) {
    harness_.Push<std::int8_t>(0, {feature});
    harness_.Push<std::int32_t>(1, {isLoud ? 0x30000000 : 0x10000000});
    harness_.Push<std::int8_t>(2, {gate});
    harness_.Push<std::uint8_t>(3, {flags});
    harness_.Run();
    const auto state = harness_.Read<std::uint8_t>(0);
    EXPECT_EQ(state.at(1), kDelay);
    states += static_cast<char>('0' + state.at(0));
    scores.push_back(harness_.Read<std::int32_t>(1).at(0));
  }

 private:
  // harness_ is built from detector_ and must stay declared after it.
  FxNetworkDetector detector_;
  testing::ModuleHarness harness_;
  std::uint32_t nbrFrames_ = 0, firstFrame_ = 0;
};

std::string Repeat(char letter, std::size_t count) { return std::string(count, letter); }

// Each letter as often as the number behind it says.
std::string Expand(std::string_view text) {
  std::string frames;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const char letter = text[i];
    std::size_t count = 0;
    for (; i + 1 < text.size() && std::isdigit(text[i + 1]); ++i)
      count = 10 * count + text[i + 1] - '0';
    // A letter without a number has count 0, which is raised to one: "v3|_2" gives "vvv|__".
    frames += std::string(std::max<std::size_t>(count, 1), letter);
  }
  return frames;
}

// Frames of 12 ms: three peaks make speech, which begins up to 8 frames before its onset and ends
// 10 after.
TEST(FxNetworkDetectorTest, ReportsWhatHappens) {
  // In the first case speech fills frames 20 to 39: it begins at 20 - 8 = 12, ends at 40 + 10 =
  // 50, and the end is reported at 40 + 50 = 90. With frames too quiet for speech that report
  // comes ten frames sooner, as many as kDelay. The pause of 30 frames in the last case is shorter
  // than 50, so speech resumes instead of ending.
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
  // Outside the onset two frames share the score of the first: -50 and -51 both give -200, -56 and
  // -57 both -224. From 10 to -15 each frame has its own, 40 to 56 and then -60.
  const std::vector<std::int8_t> features = {-50, -51, -52, -53, 10, 11, 12, 13, 14, -15, -56, -57};
  for (const std::int8_t feature : features) script.Step(feature, true);
  // Two quiet frames, which get no score, and then kDelay more that only push out the outcome of
  // the fourteen before them.
  for (std::size_t i = 0; i < 2; ++i) script.Step(0, false);
  for (std::size_t i = 0; i < kDelay; ++i) script.Step(0, false);
  const std::int32_t none = FxNetworkDetector::kNoScore;
  std::vector<std::int32_t> expected(kDelay, none);
  for (const std::int32_t score : {-200, -200, -208, -208, 40, 44, 48, 52, 56, -60, -224, -224}) {
    expected.push_back(score);
  }
  expected.insert(expected.end(), {none, none});
  EXPECT_EQ(script.scores, expected);
  // Ten places of delay, state 1 for the four low frames, 2 for the five from 10 to 14, and 1
  // again from -15 on.
  EXPECT_EQ(script.states, "000000000011112222211111");
}

TEST(FxNetworkDetectorTest, TellsHowLongItHasBeenSilent) {
  Script script;
  script.detector().SetSettings({.isOn = true});
  // A report of silence gives the frame where it began and its length so far, so both belong to
  // the same pause, four frames apart.
  EXPECT_EQ(script.Run(Repeat('v', 10) + Repeat('.', 20), true),
            "begin 0, confirmed 3, silence 10:5, silence 10:9, ");
}

TEST(FxNetworkDetectorTest, TheLongestSpeechIsReportedOnce) {
  Script script;
  script.detector().SetSettings({.isOn = true, .longestSpeechMs = 252});  // 21 frames, a half batch
  EXPECT_EQ(script.Run(Repeat('v', 100)), "begin 0, confirmed 3, longest 22, ends 22, ");
  // Frame numbers go on in the second run. Of the first 100 frames 90 had come out at this point,
  // and 90 + 22 = 112.
  script.detector().RestartSpeechRun();
  EXPECT_EQ(script.Run(Repeat('v', 100)), "longest 112, ends 112, ");
}

TEST(FxNetworkDetectorTest, AnUtteranceBeginsWhereTheLastOneEnded) {
  // In the first two cases the boundary is 50 and the utterance begins at once, at 50 - 8 = 42. In
  // the third the onset comes at 54, which gives 46. In the last the onset began at 30, ahead of
  // the boundary at 42, and the utterance still reaches back to 30 - 8 = 22; the third peak, at
  // 44, confirms it.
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

TEST(FxNetworkDetectorTest, FollowsSoundsThatMixAllThat) {
  // 60 ms are 5 frames, 300 ms are 25. In the second case the new utterance begins at 53, where
  // the last one ends, so the two join without gap or overlap.
  const struct {
    EndpointSettings settings;
    std::string frames;
    std::string reports;
  } kCases[] = {
      {{.isOn = true},
       "v5|_13v30.4w20",
       "begin 0, confirmed 3, silence 5:10, silence 5:13, resumed 21, "},
      {{.isOn = false, .endSilenceMs = 60},
       "v3_13v5v30.3_10|v13",
       "begin 0, confirmed 0, end 53, ends 53, begin 53, confirmed 53, "},
      {{.isOn = false, .endSilenceMs = 60},
       ".1v30.12|v30|.1w5",
       "begin 0, confirmed 0, begin 34, confirmed 34, begin 65, confirmed 65, "},
      {{.isOn = true}, "v1v1w3v4", "begin 0, confirmed 7, "},
      {{.isOn = true, .endSilenceMs = 300}, ".30w2w30v5v8", "begin 23, confirmed 64, "},
      {{.isOn = true, .endSilenceMs = 60}, "|v1w3.5v13", "begin 4, confirmed 13, "},
      {{.isOn = true}, "v4_12v20", "begin 0, confirmed 3, silence 4:11, resumed 19, "},
  };
  for (const auto& c : kCases) {
    Script script;
    script.detector().SetSettings(c.settings);
    // Twelve more frames outlast the delay of ten, so what the last letters cause is still
    // reported.
    EXPECT_EQ(script.Run(Expand(c.frames) + Repeat('.', 12), true), c.reports) << c.frames;
  }
}

TEST(FxNetworkDetectorTest, TheHostCanCloseTheGateAndHoldSpeechBack) {
  // Gate mode 0 ignores a gate of -1, while modes 2 and 3 report nothing with it. The last row
  // holds speech back with hold option 2, flag 8 and gate 0 together; the three rows before it
  // each change one of these, and speech is reported at once.
  const struct {
    std::uint32_t gateMode, holdOption;
    std::int8_t gate;
    std::uint8_t flags;
    const char* reports;         // while the flags are set,
    const char* reportsAfter{};  // and when they no longer are
  } kCases[] = {{0, 0, -1, 8, "begin 0, confirmed 3, ", ""},
                {2, 0, -1, 8, "", ""},
                {3, 0, -1, 8, "", ""},
                {3, 0, 0, 8, "begin 0, confirmed 3, ", ""},
                {3, 1, 0, 8, "begin 0, confirmed 3, ", ""},
                {3, 2, 0, 4, "begin 0, confirmed 3, ", ""},
                {3, 2, 1, 8, "begin 0, confirmed 3, ", ""},
                // The onset is too long to be told as a whole.
                {3, 2, 0, 8, "", "begin 9, confirmed 50, "}};
  for (const auto& c : kCases) {
    Script script;
    script.detector().SetSettings(
        {.isOn = true, .gateMode = c.gateMode, .holdOption = c.holdOption});
    script.gate = c.gate;
    script.flags = c.flags;
    EXPECT_EQ(script.Run(Repeat('v', 48)), c.reports) << c.gateMode << c.holdOption << int{c.gate};
    // The gate keeps its value, so the rows that it closes stay silent in the second run too.
    script.flags = 0;
    EXPECT_EQ(script.Run(Repeat('v', 40)), c.reportsAfter) << c.gateMode << c.holdOption;
  }
}

// The judge is a new detector.
TEST(FxNetworkDetectorTest, AnUtteranceKnowsNothingOfTheLast) {
  std::mt19937 random(testing::Seed(6));
  const auto draw = [&random] {
    std::string frames;
    for (int i = 0; i < 8; ++i) frames += Repeat("..vvvw_"[random() % 7], 1 + random() % 30);
    // The mark goes in ahead of an existing letter, so at least one frame follows it.
    frames.insert(random() % frames.size(), "|");
    return frames;
  };
  for (int trial = 0; trial < 300; ++trial) {
    const bool isNewAudio = trial % 2 == 0;
    EndpointSettings settings;
    // With detection off an utterance reaches back behind its boundary, as 42 for 50 shows above.
    // A new detector has no frames before its first, so in running audio the two would differ.
    settings.isOn = !isNewAudio || random() % 4 != 0;
    settings.endSilenceMs = random() % 2 == 0 ? 0 : 300;
    settings.longestSpeechMs = random() % 2 == 0 ? 0 : 600;
    settings.holdOption = 2;
    Script used, fresh;
    for (Script* const script : {&used, &fresh}) script->detector().SetSettings(settings);
    std::string before = draw();
    if (isNewAudio) {
      // Together with hold option 2, flag 8 can leave an onset held back, which Reset must forget
      // as well.
      used.flags = random() % 2 * 8;
      used.Run(before);
      used.flags = 0;
      used.detector().Reset();
      used.BeginAnew(0);
    } else {
      // Frames are judged in pairs.
      before += Repeat('.', 80 + (before.size() + 1) % 2);
      used.Run(before);
      const std::size_t end = before.size() - 1;  // "|" is no frame
      used.detector().SetBoundaryFrame(static_cast<std::uint32_t>(end));
      used.detector().Start();
      used.BeginAnew(end);
    }
    // Sound that came at once could have begun in the last one.
    const std::string frames = Repeat('.', isNewAudio ? 0 : 20) + draw();
    ASSERT_EQ(used.Run(frames, true), fresh.Run(frames, true)) << before << ' ' << frames;
    // In running audio the first scores and states still belong to frames before the boundary,
    // because of the delay, while a new detector has none to give. Only the reports can be
    // compared there.
    if (!isNewAudio) continue;
    ASSERT_EQ(used.scores, fresh.scores);
    ASSERT_EQ(used.states, fresh.states);
  }
}

TEST(FxNetworkDetectorTest, IsAvailableOnlyWithANetworkThatFits) {
  FxNetworkDetector without(FxRate::Hz16000, {});
  EXPECT_FALSE(without.IsAvailable());
  EXPECT_THROW(without.Activate(), NotSupportedError);
  // 35 inputs instead of 35 * 19 = 665. This is wrong data, and so another error than for no
  // network at all.
  FxNetworkDetector foreign(FxRate::Hz16000, MakeNetwork(kFeatures));
  EXPECT_THROW(foreign.Activate(), DataError);
  FxNetworkDetector good(FxRate::Hz16000, MakeNetwork());
  EXPECT_TRUE(good.IsAvailable());
  // The network still fits; gate mode 1 alone makes the detector unavailable.
  good.SetSettings({.gateMode = 1});
  EXPECT_FALSE(good.IsAvailable());
  // There are no peak scores for other rates.
  EXPECT_FALSE(FxNetworkDetector(FxRate::Hz8000, MakeNetwork()).IsAvailable());
}

}  // namespace
}  // namespace tessal
