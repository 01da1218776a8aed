#include "tessal/fxnet/modules/fx_endpointer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <cmath>
#include <random>
#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr double kOne = 33554432;  // 1.0 as a log level
constexpr std::int32_t kDecibel = 7726200;

std::string ToText(const SpeechReport& report) {
  constexpr const char* kNames[] = {"begin", "withdrawn", "confirmed", "end",
                                    "ends",  "silence",   "resumed",   "longest"};
  std::string text = kNames[static_cast<std::size_t>(report.event)];
  text += ' ' + std::to_string(report.frame);
  if (report.event == SpeechEvent::Silence) {
    text += ':' + std::to_string(report.silence) + '/' + std::to_string(report.totalSilence);
  }
  return text + ", ";
}

// Feeds an endpointer with frames, one for each letter:
//
//   .  silence            v  a loud voice        n  loud noise that the estimator takes for speech
//   q  a voice too quiet to count                s  silence, after 30 frames of the same sound
//   b  a voice in the background, 40 decibels below the loudest sound
//   u  a voice that the estimator is `speech` sure of, of 255, `above` decibels above the noise
//   |  no frame: the utterance ends here, and another one begins
class Script {
 public:
  explicit Script(FxRate rate = FxRate::Hz8000, std::uint32_t frameShift = 0)
      : rate_(rate), endpointer_(rate), harness_(endpointer_) {
    if (frameShift != 0) endpointer_.SetFrameShift(frameShift);
    endpointer_.Activate();
    endpointer_.Reset();
    period_ = HzOf(rate) / 110;
  }

  FxEndpointer& endpointer() { return endpointer_; }
  // The side values that the host adds.
  std::uint16_t gate = 0;
  std::uint8_t flags = 0;
  std::int16_t clearness = 500;  // signal to noise, in hundredths of a decibel
  std::uint8_t speech = 240;
  int above = 30;

  // Sound is made as in a new script, and frames are told from `first` on.
  void BeginAnew(std::uint32_t first) {
    firstFrame_ = first;
    if (first == 0) nbrFrames_ = 0;  // new audio
    position_ = 0;
    random_.seed(testing::Seed(5));
  }

  // Returns the reports, those of silence only when asked for.
  std::string Run(std::string_view frames, bool withSilence = false) {
    std::string result;
    for (const char letter : frames) {
      if (letter == '|') {
        endpointer_.SetBoundaryFrame(nbrFrames_);
        endpointer_.Start();
        continue;
      }
      ++nbrFrames_;
      PushFrame(letter);
      harness_.Run();
      for (const SpeechReport& report : endpointer_.reports()) {
        SpeechReport counted = report;
        counted.frame -= firstFrame_;
        if (withSilence || report.event != SpeechEvent::Silence) result += ToText(counted);
      }
      const auto output = harness_.Read<std::uint8_t>(0);
      EXPECT_EQ(output.at(0), static_cast<std::uint8_t>(endpointer_.state()));
    }
    return result;
  }

 private:
  void PushFrame(char letter) {
    const bool isSound = std::string_view("vnqbu").find(letter) != std::string_view::npos;
    std::vector<std::int16_t> samples(endpointer_.GetInputSize(0) / 2);
    for (std::int16_t& sample : samples) {
      const bool isPulse = ++position_ % period_ < 2;
      const int noise = static_cast<int>(random_() % 2000) - 1000;
      sample = static_cast<std::int16_t>(letter == 'n' ? 5 * noise
                                         : isSound     ? (isPulse ? 15000 : noise / 20)
                                                       : noise / 50);
    }
    const std::int32_t noiseLevel = FactsOf(rate_).loudest - 50 * kDecibel;
    const int decibels = letter == 'q'   ? 2
                         : letter == 'b' ? 10
                         : letter == 'u' ? above
                         : isSound       ? 30
                                         : 0;
    const std::int32_t level = noiseLevel + decibels * kDecibel;
    harness_.Push<std::int16_t>(0, samples);
    harness_.Push<std::int32_t>(1, {noiseLevel});
    harness_.Push<std::uint8_t>(
        2, {letter == 'u' ? speech : static_cast<std::uint8_t>(isSound ? 255 : 0)});
    harness_.Push<std::int32_t>(3, {level});
    harness_.Push<std::int32_t>(4, {level});
    harness_.Push<std::int16_t>(5, {clearness});
    harness_.Push<std::uint32_t>(6, {letter == 's' ? 30u : 0u});
    // All energy in a few bands, or the same in all: a little less would already look like gaps.
    std::vector<std::int16_t> bands(endpointer_.GetInputSize(7) / 2);
    const double perBand = level - kOne * std::log(static_cast<double>(bands.size()));
    std::ranges::fill(bands, static_cast<std::int16_t>(std::lround(perBand / 65536)));
    if (letter == 'v' || letter == 'u') {
      std::fill(bands.begin() + 4, bands.end(), static_cast<std::int16_t>(noiseLevel >> 16));
    }
    harness_.Push<std::int16_t>(7, bands);
    harness_.Push<std::uint16_t>(8, {gate});
    harness_.Push<std::uint8_t>(9, {flags});
  }

  const FxRate rate_;
  FxEndpointer endpointer_;
  testing::ModuleHarness harness_;
  std::mt19937 random_{testing::Seed(5)};
  std::size_t position_ = 0;
  std::size_t period_;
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
    frames += std::string(std::max<std::size_t>(count, 1), letter);
  }
  return frames;
}

// Frames of 12 ms: an onset takes 5, a pause of more than 15 ends it, speech begins up to 8 frames
// before its onset and ends 10 after.
TEST(FxEndpointerTest, ReportsWhatHappens) {
  const struct {
    const char* name;
    std::string frames;
    std::string reports;
  } kCases[] = {
      {"speech", Repeat('.', 20) + Repeat('v', 20) + Repeat('.', 60),
       "begin 13, confirmed 25, end 91, ends 50, "},
      {"speech at once", Repeat('v', 10), "begin 1, confirmed 5, "},
      {"a click", Repeat('.', 20) + "vvv" + Repeat('.', 30), "begin 13, withdrawn 39, "},
      {"two syllables", Repeat('.', 20) + "vvv" + Repeat('.', 5) + Repeat('v', 5),
       "begin 13, confirmed 33, "},
      {"too quiet", Repeat('.', 20) + Repeat('q', 40), "begin 13, "},
      {"a short pause", Repeat('v', 10) + Repeat('.', 10) + Repeat('v', 10),
       "begin 1, confirmed 5, resumed 21, "},
      {"a long pause", Repeat('v', 10) + Repeat('.', 30) + Repeat('v', 10),
       "begin 1, confirmed 5, resumed 45, "},
      {"a click in silence", Repeat('v', 10) + Repeat('.', 30) + "vv" + Repeat('.', 30),
       "begin 1, confirmed 5, end 61, ends 20, "},
      {"a sound that had lasted", Repeat('v', 40) + Repeat('s', 30),
       "begin 1, confirmed 5, end 62, ends 21, "},
  };
  for (const auto& c : kCases) {
    Script script;
    script.endpointer().SetSettings({.isOn = true, .endSilenceMs = 600});  // 50 frames
    EXPECT_EQ(script.Run(c.frames), c.reports) << c.name;
  }
}

// In frames of 12 ms, as above.
TEST(FxEndpointerTest, VoicesBelowTheFloorAreSilence) {
  const struct {
    std::int32_t floor;
    std::string frames;
    std::string reports;
  } kCases[] = {
      {-6000, Repeat('v', 20) + Repeat('b', 200), "begin 1, confirmed 5, "},
      {-3000, Repeat('v', 20) + Repeat('b', 200), "begin 1, confirmed 5, end 86, ends 45, "},
      // The soft end of a word, and soft words within a sentence.
      {-3000, Repeat('v', 20) + Repeat('b', 15) + Repeat('.', 60),
       "begin 1, confirmed 5, end 86, ends 45, "},
      {-3000, Repeat('v', 20) + Repeat('b', 40) + Repeat('v', 20),
       "begin 1, confirmed 5, resumed 65, "},
      // They don't begin an utterance either, which may have a soft first sound.
      {-6000, Repeat('b', 100) + Repeat('v', 20), "begin 1, confirmed 5, "},
      {-3000, Repeat('b', 100) + Repeat('v', 20), "begin 85, confirmed 105, "},
  };
  for (const auto& c : kCases) {
    Script script;
    script.endpointer().SetSettings({.isOn = true, .endSilenceMs = 600, .levelFloor = c.floor});
    EXPECT_EQ(script.Run(c.frames), c.reports) << c.floor << ' ' << c.frames;
  }
}

TEST(FxEndpointerTest, TellsVoicesFromNoiseAtAllRates) {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    Script voice(rate), noise(rate);
    for (Script* const script : {&voice, &noise}) {
      script->endpointer().SetSettings({.isOn = true});
    }
    const std::string reports = voice.Run(Repeat('.', 20) + Repeat('v', 8));
    EXPECT_NE(reports.find("confirmed"), std::string::npos) << HzOf(rate);
    int nbrMistaken = 0;
    for (int i = 0; i < 5; ++i) {
      noise.endpointer().Reset();
      const std::string heard = noise.Run(Repeat('.', 20) + Repeat('n', 40));
      EXPECT_TRUE(heard.starts_with("begin")) << heard;
      nbrMistaken += heard.find("confirmed") != std::string::npos;
    }
    EXPECT_LE(nbrMistaken, 1) << HzOf(rate);  // one frame in 10,000 sounds like a strong voice
  }
}

TEST(FxEndpointerTest, TellsHowLongItHasBeenSilent) {
  Script script;
  script.endpointer().SetSettings({.isOn = true});
  // Every 50 ms, in frames of 12 ms.
  EXPECT_EQ(script.Run(Repeat('v', 10) + Repeat('.', 12) + "v" + Repeat('.', 5), true),
            "begin 1, confirmed 5, silence 10:5/5, silence 10:9/9, resumed 23, silence 23:5/5, ");
  // A long one, which speech ends only once it is sure.
  EXPECT_EQ(
      script.Run(Repeat('.', 21) + Repeat('v', 10) + Repeat('.', 5), true),
      "silence 23:9/9, silence 23:13/13, silence 23:17/17, silence 23:21/21, silence 23:25/25, "
      "resumed 54, silence 59:5/5, ");
}

// After 30 frames of silence, of which 50 end speech, something sounds, and isn't loud or sure enough
// to be speech. It may lengthen the silence, interrupt it, or keep it from ending at once.
TEST(FxEndpointerTest, SoundsInSilenceCountByTheirLength) {
  const struct {
    std::string sounds;
    std::int16_t clearness;
    std::string reports;
  } kCases[] = {
      {Repeat('q', 4), 500, "end 61, ends 20, "},
      {Repeat('u', 6), 500, "end 68, ends 20, "},
      {Repeat('u', 6), 1500, "end 62, ends 20, "},
      {Repeat('q', 6), 500, "end 97, ends 56, "},
      {Repeat('q', 6), 1500, "end 83, ends 20, "},
      {Repeat('q', 9), 1500, "end 100, ends 59, "},
      // Each sound by itself.
      {Repeat('q', 6) + "." + Repeat('u', 6), 500, "end 103, ends 56, "},
  };
  for (const auto& c : kCases) {
    Script script;
    script.endpointer().SetSettings({.isOn = true, .endSilenceMs = 600});
    script.clearness = c.clearness;
    script.Run(Repeat('v', 10));
    EXPECT_EQ(script.Run(Repeat('.', 30) + c.sounds + Repeat('.', 80)), c.reports)
        << c.sounds << ' ' << c.clearness;
  }
}

TEST(FxEndpointerTest, FollowsSoundsThatMixAllThat) {
  const struct {
    EndpointSettings settings;
    std::int16_t clearness;
    std::string frames;
    std::string reports;
  } kCases[] = {
      {{.isOn = true}, 500, "v3q2v5", "begin 1, confirmed 5, "},
      {{.isOn = true, .gateMode = 3}, 500, "v3q2v5", "begin 1, confirmed 7, "},
      {{.isOn = true, .endSilenceMs = 300, .longestSpeechMs = 300, .gateMode = 3},
       500,
       "q8v11v5s2q5|q11.8",
       "begin 1, confirmed 10, longest 25, ends 25, begin 26, "},
      {{.isOn = false},
       500,
       "q20v20s30v3|.2u30.3",
       "begin 0, confirmed 0, silence 11:31/31, silence 11:34/34, silence 11:38/38, silence "
       "11:42/42, silence 11:46/46, silence 11:50/50, silence 11:55/55, silence 11:59/59, begin "
       "65, confirmed 65, silence 11:59/63, silence 11:64/65, "},
      {{.isOn = true},
       500,
       "q20.11u16q20.20u8.17|",
       "begin 1, confirmed 48, silence 67:5/5, silence 67:9/9, silence 67:13/13, silence "
       "67:17/17, "},
      {{.isOn = false, .endSilenceMs = 300, .longestSpeechMs = 300, .gateMode = 3},
       2000,
       "v8q17v8s16|u11q11",
       "begin 0, confirmed 0, longest 25, ends 25, end 35, ends 14, silence 4:31/31, begin 35, "
       "confirmed 35, "},
      {{.isOn = true, .endSilenceMs = 300},
       500,
       "s16v30.2q11|q8",
       "begin 9, confirmed 21, resumed 49, begin 58, confirmed 58, "},
      {{.isOn = true, .endSilenceMs = 300},
       2000,
       "|v8v17v3.16q20.17",
       "begin 1, confirmed 5, silence 28:5/5, silence 28:9/9, silence 28:13/13, silence 64:16/16, "
       "silence 64:17/17, "},
      {{.isOn = true},
       500,
       "|v30s2q20s3s8q17",
       "begin 1, confirmed 5, silence 1:31/31, silence 1:53/53, silence 1:55/55, silence "
       "1:59/59, "},
      {{.isOn = true, .endSilenceMs = 300},
       500,
       "s1v11v30.17v1|.16v20",
       "begin 1, confirmed 6, silence 42:5/5, silence 42:9/9, silence 42:13/13, silence 42:17/17, "
       "begin 52, withdrawn 76, begin 77, confirmed 81, "},
      {{.isOn = false, .longestSpeechMs = 300, .gateMode = 3},
       2000,
       ".8v8q5.20u20",
       "begin 0, confirmed 0, longest 25, ends 25, "},
      {{.isOn = true, .endSilenceMs = 300},
       500,
       "v17q3.16v11.3s3.1q17",
       "begin 1, confirmed 5, silence 20:5/5, silence 20:9/9, silence 20:13/13, resumed 41, "
       "silence 37:15/15, silence 37:17/17, "},
      {{.isOn = true, .endSilenceMs = 300, .longestSpeechMs = 300, .gateMode = 3},
       2000,
       "v1||u30q17",
       "begin 1, begin 0, longest 26, ends 26, "},
      {{.isOn = true, .endSilenceMs = 300},
       2000,
       "v5v8.16q5.30",
       "begin 1, confirmed 5, silence 13:5/5, silence 13:9/9, silence 13:13/13, silence 13:24/45, "
       "silence 13:25/46, end 60, ends 23, "},
      {{.isOn = true},
       500,
       "q16s3v11.1s5",
       "begin 1, withdrawn 18, begin 17, confirmed 24, silence 20:13/13, "},
  };
  for (const auto& c : kCases) {
    Script script;
    script.endpointer().SetSettings(c.settings);
    script.clearness = c.clearness;
    EXPECT_EQ(script.Run(Expand(c.frames), true), c.reports) << c.frames;
  }
}

// In clear sound less sure signs will do.
TEST(FxEndpointerTest, SpeechNeedsLessToGoOnThanToBegin) {
  using State = FxEndpointer::State;
  const struct {
    std::int16_t clearness;
    std::uint8_t begin, goOn;  // what is just enough
  } kCases[] = {{1000, 231, 180}, {1001, 155, 103}};
  for (const auto& c : kCases) {
    for (const std::uint8_t missing : {0, 1}) {
      Script script;
      script.clearness = c.clearness;
      script.endpointer().SetSettings({.isOn = true});
      script.speech = c.begin - missing;
      script.Run("u");
      EXPECT_EQ(script.endpointer().state(), missing == 0 ? State::Onset : State::Silence);
      script.Run(Repeat('v', 10));
      script.speech = c.goOn - missing;
      script.Run("u");
      EXPECT_EQ(script.endpointer().state(), missing == 0 ? State::Speech : State::TrailingSilence);
    }
  }
}

// 4 decibels above the noise, and more where the host says that it is noisy.
TEST(FxEndpointerTest, SpeechMustBeLouderThanTheNoise) {
  const struct {
    std::uint32_t holdOption;
    std::uint8_t flags;
    std::int16_t clearness;
    int above;  // what is just enough
  } kCases[] = {{0, 1, 1501, 4}, {1, 0, 1501, 4},  {1, 1, 1000, 4}, {1, 1, 1001, 8},
                {1, 1, 1500, 8}, {1, 1, 1501, 12}, {2, 1, 1501, 12}};
  for (const auto& c : kCases) {
    for (const int missing : {0, 1}) {
      Script script;
      script.endpointer().SetSettings({.isOn = true, .holdOption = c.holdOption});
      script.flags = c.flags;
      script.clearness = c.clearness;
      script.speech = 255;
      script.above = c.above - missing;
      EXPECT_EQ(script.Run(Repeat('u', 10)), missing == 0 ? "begin 1, confirmed 5, " : "begin 1, ")
          << c.holdOption << int{c.flags} << ' ' << c.clearness;
    }
  }
}

// While the host holds speech back, only its own word for it counts.
TEST(FxEndpointerTest, TheHostCanHoldSpeechBack) {
  for (const std::uint32_t holdOption : {1u, 2u}) {
    for (const std::uint16_t gate : {0, 1}) {
      Script script;
      script.endpointer().SetSettings({.isOn = true, .gateMode = 3, .holdOption = holdOption});
      script.flags = 8;
      script.gate = gate;
      const bool isHeld = holdOption == 2 && gate == 0;
      EXPECT_EQ(script.Run(Repeat('v', 20)), isHeld ? "begin 1, " : "begin 1, confirmed 5, ");
      script.flags = 0;
      EXPECT_EQ(script.Run(Repeat('v', 20)), isHeld ? "confirmed 22, " : "");
    }
  }
}

// The judge is a new endpointer.
TEST(FxEndpointerTest, AnUtteranceKnowsNothingOfTheLast) {
  std::mt19937 random(testing::Seed(6));
  const auto draw = [&random] {
    std::string frames;
    for (int i = 0; i < 8; ++i) frames += Repeat("..vvnqbu"[random() % 8], 1 + random() % 30);
    frames.insert(random() % frames.size(), "|");
    return frames;
  };
  for (int trial = 0; trial < 200; ++trial) {
    Script used, fresh;
    EndpointSettings settings;
    const bool isNewAudio = trial % 2 == 0;
    settings.isOn = !isNewAudio || random() % 4 != 0;
    settings.endSilenceMs = random() % 2 == 0 ? 0 : 300;
    settings.longestSpeechMs = random() % 2 == 0 ? 0 : 600;
    settings.onsetMs = random() % 2 == 0 ? 0 : 60;
    const auto clearness = static_cast<std::int16_t>(random() % 2 * 2000);
    for (Script* const script : {&used, &fresh}) {
      script->endpointer().SetSettings(settings);
      script->clearness = clearness;
    }
    std::string before = draw();
    if (isNewAudio) {
      used.Run(before);
      used.endpointer().Reset();
      used.BeginAnew(0);
    } else {
      before += Repeat('.', 80);
      used.Run(before);
      const auto end = static_cast<std::uint32_t>(before.size() - 1);  // "|" is no frame
      used.endpointer().SetBoundaryFrame(end);
      used.endpointer().Start();
      used.BeginAnew(end);
    }
    // Sound that came at once could have begun in the last one.
    const std::string frames = Repeat('.', isNewAudio ? 0 : 8) + draw();
    EXPECT_EQ(used.Run(frames, true), fresh.Run(frames, true)) << before << ' ' << frames;
  }
}

TEST(FxEndpointerTest, WithoutEndpointingAllIsSpeechUpToTheLongest) {
  Script script;
  script.endpointer().SetSettings({.longestSpeechMs = 240});  // 20 frames
  EXPECT_EQ(script.Run(Repeat('.', 100)), "begin 0, confirmed 0, longest 20, ends 20, ");
  script.endpointer().RestartSpeechRun();
  EXPECT_EQ(script.Run(Repeat('.', 100)), "longest 120, ends 120, ");
}

TEST(FxEndpointerTest, AnUtteranceBeginsWhereTheLastOneEnded) {
  const struct {
    std::string before;
    std::string after;
    std::string reports;
    std::size_t end = std::string::npos;  // else of the first one: when it was noticed
  } kCases[] = {
      // In speech, and in an onset after silence, which must prove itself.
      {Repeat('v', 40), "v", "begin 32, confirmed 32, "},
      {Repeat('v', 10) + Repeat('.', 30) + "vv", Repeat('.', 30), "begin 34, withdrawn 58, "},
      {Repeat('v', 10) + Repeat('.', 30) + "vv", Repeat('v', 8), "begin 34, confirmed 45, "},
      // In silence it waits for the next sound.
      {Repeat('v', 10) + Repeat('.', 30), Repeat('.', 5) + "v", "begin 41, "},
      // Which may have begun softly before the end was noticed.
      {Repeat('v', 10) + Repeat('.', 30), "v", "begin 33, ", 15},
      {Repeat('v', 10) + Repeat('.', 30), "v", "begin 38, ", 37},
  };
  for (const auto& c : kCases) {
    Script script;
    script.endpointer().SetSettings({.isOn = true});
    script.Run(c.before);
    script.endpointer().SetBoundaryFrame(
        static_cast<std::uint32_t>(std::min(c.end, c.before.size())));
    script.endpointer().Start();
    EXPECT_EQ(script.Run(c.after), c.reports) << c.before;
  }
}

TEST(FxEndpointerTest, TheHostCanCloseTheGate) {
  const struct {
    std::uint32_t mode;
    std::uint16_t gate;
    bool isOpen;
  } kCases[] = {{0, 0, true}, {1, 0, false}, {1, 256, true},  {2, 0xff, false},
                {2, 0, true}, {3, 1, true},  {3, 0x80, false}};
  for (const auto& c : kCases) {
    Script script;
    script.endpointer().SetSettings({.isOn = true, .gateMode = c.mode});
    script.gate = c.gate;
    EXPECT_EQ(script.Run(Repeat('v', 10)), c.isOpen ? "begin 1, confirmed 5, " : "")
        << c.mode << ' ' << c.gate;
    // It can also end speech.
    script.gate = 256;
    script.Run(Repeat('v', 10));
    script.gate = c.gate;
    script.Run("v");
    EXPECT_EQ(script.endpointer().state(),
              c.isOpen ? FxEndpointer::State::Speech : FxEndpointer::State::TrailingSilence)
        << c.mode << ' ' << c.gate;
  }
}

TEST(FxEndpointerTest, RefusesFrameShiftsThatDoNotFit) {
  Script script(FxRate::Hz11000, 200);
  for (const std::uint32_t shift : {0u, 304u}) {
    EXPECT_THROW(script.endpointer().SetFrameShift(shift), ArgError);
    EXPECT_EQ(script.endpointer().GetInputSize(0), 400u);
  }
  script.endpointer().SetFrameShift(303);
  EXPECT_EQ(script.Run("v"), "begin 0, confirmed 0, ");
}

}  // namespace
}  // namespace tessal
