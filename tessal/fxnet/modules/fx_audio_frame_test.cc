/*
 * Runs the module on frames of 110 samples at 11000 Hz and checks its three results: filtered
 * samples, flags and warnings. Most tests go through a small struct that pushes a frame, runs one
 * pass and reads what came out. The filter keeps its state between such calls, which several tests
 * rely on, and the last test carries that state into a second module.
 */
#include "tessal/fxnet/modules/fx_audio_frame.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <numbers>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/test_sound.h"

namespace tessal {
namespace {

constexpr std::size_t kShift = 110;

// The harness is built from the module, so the module has to be declared first.
struct Module {
  FxAudioFrame module{FxRate::Hz11000};
  testing::ModuleHarness harness{module};

  std::vector<std::int16_t> Run(std::span<const std::int16_t> frame) {
    harness.Push<std::int16_t>(0, frame);
    harness.Run();
    return harness.Read<std::int16_t>(0);
  }
  int RunFlags(std::span<const std::int16_t> frame) {
    Run(frame);
    return harness.Read<std::uint8_t>(1).at(0);
  }
};

TEST(FxAudioFrameTest, TakesTheConstantPartAway) {
  Module m;
  testing::TestSound sound(11000, 1);
  sound.Vowel(1000, 120);
  const double pole = 1 - 2 * std::numbers::pi * 50 / 11000;
  double x1 = 0, y1 = 0;
  for (std::size_t at = 0; at + kShift <= sound.samples().size(); at += kShift) {
    std::vector<std::int16_t> frame(sound.samples().begin() + at,
                                    sound.samples().begin() + at + kShift);
    for (std::int16_t& sample : frame) sample += 1000;
    const std::vector<std::int16_t> output = m.Run(frame);
    for (std::size_t i = 0; i < kShift; ++i) {
      y1 = frame[i] - x1 + pole * y1;
      x1 = frame[i];
      // Each output is rounded by up to a half, and the feedback can add that up to 0.5 / 0.0286,
      // about 17. The tolerance leaves room for this.
      ASSERT_NEAR(output[i], y1, 30) << at + i;
    }
  }
}

TEST(FxAudioFrameTest, CutsOutputsThatAreTooLarge) {
  Module m;
  // From one end of the range to the other, which is twice as far as an output can go.
  std::vector<std::int16_t> frame(kShift, -32768);
  // This lets the output decay towards 0, so that the jump in the next frame is nearly the full
  // 65535.
  m.Run(frame);
  std::fill(frame.begin() + 50, frame.end(), std::int16_t{32767});
  const std::vector<std::int16_t> output = m.Run(frame);
  EXPECT_LT(output[49], 0);
  EXPECT_EQ(output[50], 32767);
  // The input no longer changes, so this is the pole times the output before, about 31831. It
  // shows that the cut value is what is fed back.
  EXPECT_NEAR(output[51], 32767 * (1 - 2 * std::numbers::pi * 50 / 11000), 2);
}

TEST(FxAudioFrameTest, MarksRunsOfEqualSamples) {
  Module m;
  // A quarter of the frame is 110 / 4 = 27 samples, so 26 are one too few.
  for (const std::size_t length : {26u, 27u}) {
    for (const std::size_t begin : {std::size_t{0}, std::size_t{40}, kShift - length}) {
      std::vector<std::int16_t> frame(kShift);
      // Neighbours differ by 49 or 51 and no value reaches 777, so the only run is the one put in
      // below.
      for (std::size_t i = 0; i < kShift; ++i) frame[i] = static_cast<std::int16_t>(i % 2 * 50 + i);
      std::fill_n(frame.begin() + begin, length, std::int16_t{777});
      EXPECT_EQ(m.RunFlags(frame), length == 27 ? kFrameHasRun : 0) << begin;
    }
  }
}

TEST(FxAudioFrameTest, MarksConstantFrames) {
  Module m;
  for (const int value : {0, -700}) {
    std::vector<std::int16_t> frame(kShift, static_cast<std::int16_t>(value));
    EXPECT_EQ(m.RunFlags(frame), kFrameHasRun | kFrameIsConstant | kFrameIsNearlyConstant);
    // Wherever the odd sample is, at least 59 equal ones remain on one side, hence the run flag
    // each time.
    for (const std::size_t at : {std::size_t{0}, std::size_t{50}, kShift - 1}) {
      for (const int change : {1, 6, 7, -6, -7}) {
        frame[at] = static_cast<std::int16_t>(value + change);
        EXPECT_EQ(m.RunFlags(frame),
                  kFrameHasRun | (std::abs(change) <= 6 ? kFrameIsNearlyConstant : 0))
            << at;
      }
      frame[at] = static_cast<std::int16_t>(value);
    }
  }
}

TEST(FxAudioFrameTest, WarnsOfSoundThatIsTooLoudOrDead) {
  Module m;
  std::vector<std::int16_t> frame(kShift, 5);
  // Copies the reports, since the next pass clears them.
  const auto run = [&] {
    m.Run(frame);
    return std::vector<AudioReport>(m.module.reports().begin(), m.module.reports().end());
  };
  // Five seconds of nothing but a little noise, 55000 samples.
  for (int utterance = 0; utterance < 2; ++utterance) {
    m.module.Restart();
    m.harness.ResetQueues();
    // A range of 32 is the most that doesn't count as a signal.
    frame[3] = 5 + 32;
    for (int i = 1; i < 500; ++i) ASSERT_TRUE(run().empty()) << i;
    EXPECT_EQ(run(), (std::vector<AudioReport>{{AudioWarning::NoSignal, 500}}));
    EXPECT_TRUE(run().empty());
    // This reaches the limit for loud samples. Frame 502 is the first such frame and gives no
    // report; 503 is the second.
    frame[3] = -30000;
    EXPECT_TRUE(run().empty());
    EXPECT_EQ(run(), (std::vector<AudioReport>{{AudioWarning::Saturated, 503}}));
    EXPECT_TRUE(run().empty());
  }
}

TEST(FxAudioFrameTest, GoesOnInTheNextSession) {
  Module m, other;
  const std::vector<std::int16_t> frame(kShift, 20000);
  m.Run(frame);
  ByteWriter state;
  m.module.SaveState(state);
  ByteReader cut(state.bytes().first(state.size() - 1), "cut");
  EXPECT_THROW(other.module.LoadState(cut), DataError);
  ByteReader in(state.bytes(), "state");
  other.module.LoadState(in);
  EXPECT_TRUE(in.AtEnd());
  // With an empty filter the other module would start at 20000; with the loaded one it goes on
  // from the decayed output.
  EXPECT_EQ(other.Run(frame), m.Run(frame));
}

}  // namespace
}  // namespace tessal
