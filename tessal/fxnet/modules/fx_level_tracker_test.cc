#include "tessal/fxnet/modules/fx_level_tracker.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr double kOne = 33554432;            // 1.0 as a log level
constexpr double kDecibel = 0.2302585;       // of energy
constexpr double kNoise = 14, kSpeech = 22;  // 35 dB between them

class Tracker {
 public:
  Tracker() : module(FxRate::Hz16000), harness_(module) {}

  // Returns the threshold.
  double Run(double level) {
    harness_.Push<std::int32_t>(0, {static_cast<std::int32_t>(level * kOne)});
    harness_.Run();
    return harness_.Read<std::int32_t>(0).at(0) / kOne;
  }

  FxLevelTracker module;

 private:
  testing::ModuleHarness harness_;
};

// A sentence of 60 frames, then silence for 40.
double LevelAt(int frame, std::mt19937& random) {
  const double spread = static_cast<double>(random() % 1000) / 1000 - 0.5;
  return (frame % 100 < 60 ? kSpeech + 2 * std::sin(frame * 0.3) : kNoise) + spread;
}

TEST(FxLevelTrackerTest, TheThresholdStaysBetweenNoiseAndSpeech) {
  Tracker tracker;
  std::mt19937 random(testing::Seed(4));
  for (int i = 0; i < 2; ++i) EXPECT_NEAR(tracker.Run(kNoise), kNoise + 1.5, 1e-6);
  for (int i = 0; i < 200; ++i) {
    const double threshold = tracker.Run(kNoise + static_cast<double>(random() % 100) / 100);
    EXPECT_GT(threshold, kNoise + 0.5);
    EXPECT_LT(threshold, kNoise + 4);
  }
  // For long enough to pass any limit that sums might have.
  for (int i = 0; i < 20000; ++i) {
    const double threshold = tracker.Run(LevelAt(i, random));
    EXPECT_GT(threshold, kNoise) << i;
    EXPECT_LT(threshold, kSpeech - 2) << i;
  }
}

// The same in floating point, from a sorted list of the last levels.
TEST(FxLevelTrackerTest, TheThresholdFollowsNoiseAndSpread) {
  constexpr double kBin = 20.5 / 149;
  Tracker tracker;
  std::mt19937 random(testing::Seed(10));
  std::vector<double> levels;  // rounded to bins
  std::vector<double> all;
  double noise = 0, spread = 1;
  for (int frame = 0; frame < 3000; ++frame) {
    // Rooms change, and some frames are beyond both ends.
    const double level = frame % 97 == 0   ? 8
                         : frame % 89 == 0 ? 33
                                           : LevelAt(frame, random) + frame / 1000;
    const double threshold = tracker.Run(level);
    if (frame < 2) continue;
    if (frame == 2) noise = level;
    levels.push_back(std::clamp(std::round((level - 10.5) / kBin), 0., 149.) * kBin + 10.5);
    const std::size_t first = levels.size() - std::min<std::size_t>(levels.size(), 40);
    std::vector<double> sorted(levels.begin() + static_cast<std::ptrdiff_t>(first), levels.end());
    std::ranges::sort(sorted);
    const auto share =
        static_cast<std::size_t>(std::ceil(static_cast<double>(sorted.size()) * 0.1499));
    const double low = sorted[share - 1], high = sorted[sorted.size() - share];
    noise += low <= noise ? 0.05 * (low - noise) : 0.01 * std::min(low - noise, 0.5);
    if (all.size() >= 20 && all[all.size() - 20] - noise < spread + 0.5) {
      const double difference = high - spread - noise;
      spread += difference > 0 ? 0.02 * std::min(difference, 0.1) : 0.2 * difference;
      spread = std::max(spread, 0.46);
    }
    all.push_back(level);
    ASSERT_NEAR(threshold, noise + 1.5 * spread, kBin) << frame;
  }
}

TEST(FxLevelTrackerTest, DigitalSilenceIsTheLowestLevel) {
  Tracker tracker;
  for (int i = 0; i < 100; ++i) tracker.Run(-64);
  EXPECT_LT(tracker.Run(-64), 12);
}

TEST(FxLevelTrackerTest, GoesOnAfterLoadingAsIfNothingHadBeen) {
  for (const int nbrBefore : {0, 1, 17, 500}) {
    Tracker first, second;
    std::mt19937 random(testing::Seed(5));
    for (int i = 0; i < nbrBefore; ++i) first.Run(LevelAt(i, random));
    for (int i = 0; i < 60; ++i) second.Run(LevelAt(i, random));
    ByteWriter out;
    out.U8(1);  // records begin at multiples of 4
    first.module.SaveState(out);
    EXPECT_EQ(out.size(), 4 + 514u);
    ByteReader in(out.bytes(), "Invalid state");
    in.Skip(1);
    second.module.LoadState(in);
    EXPECT_TRUE(in.AtEnd());
    for (int i = 0; i < 200; ++i) {
      const double level = LevelAt(i, random);
      ASSERT_EQ(first.Run(level), second.Run(level)) << nbrBefore << ' ' << i;
    }
  }
}

TEST(FxLevelTrackerTest, DamagedStateIsRefusedOrHarmless) {
  Tracker tracker;
  std::mt19937 random(testing::Seed(6));
  for (int i = 0; i < 100; ++i) tracker.Run(LevelAt(i, random));
  ByteWriter out;
  tracker.module.SaveState(out);
  const std::vector<std::byte> good(out.bytes().begin(), out.bytes().end());
  int nbrRefused = 0;
  for (std::size_t i = 0; i < good.size(); ++i) {
    std::vector<std::byte> bad = good;
    bad[i] ^= std::byte{0xff};
    for (const std::span<const std::byte> bytes :
         {std::span<const std::byte>(bad), std::span<const std::byte>(good).first(i)}) {
      ByteReader in(bytes, "Invalid state");
      try {
        tracker.module.LoadState(in);
      } catch (const DataError&) {
        ++nbrRefused;
      }
      for (int frame = 0; frame < 45; ++frame) tracker.Run(LevelAt(frame, random));
    }
  }
  EXPECT_GT(nbrRefused, 514 + 300);  // all that are cut, and all with wrong counts
}

// A host that does as it is told.
TEST(FxLevelTrackerTest, SteersSpeechToItsTarget) {
  constexpr double kTarget = 0x35666666 / kOne - 8 * kDecibel;
  for (const double error : {-10.0, 0.0, 10.0}) {  // dB
    Tracker tracker;
    std::mt19937 random(testing::Seed(8));
    std::uint16_t gain = 16384;
    tracker.module.SetGainTracking(gain, true);
    int nbrLateRequests = 0;
    for (int i = 0; i < 60000; ++i) {
      const double level = LevelAt(i, random) + kTarget - (kSpeech + 2) + error * kDecibel;
      tracker.Run(level + 2 * std::log(gain / 16384.0));
      if (!tracker.module.report()) continue;
      EXPECT_FALSE(tracker.module.report()->isAtLimit);
      gain = tracker.module.report()->gain;
      tracker.module.AcknowledgeGain(gain);
      nbrLateRequests += i > 50000;
    }
    EXPECT_NEAR(20 * std::log10(gain / 16384.0), -error, 4) << error;
    EXPECT_LE(nbrLateRequests, 20) << error;  // one in five sentences
  }
}

TEST(FxLevelTrackerTest, WarnsWhenTheGainIsAtItsEnd) {
  const struct {
    std::uint16_t gain;
    double louder;
  } kCases[] = {{65535, -3}, {1, 5}};
  for (const auto& c : kCases) {
    Tracker tracker;
    std::mt19937 random(testing::Seed(9));
    tracker.module.SetGainTracking(c.gain, true);
    int nbrWarnings = 0;
    for (int i = 0; i < 10000; ++i) {
      tracker.Run(LevelAt(i, random) + c.louder);
      nbrWarnings += tracker.module.report() && tracker.module.report()->isAtLimit;
    }
    EXPECT_EQ(nbrWarnings, 1) << c.gain;
  }
}

// Speech that is always as loud, by a host that does as it is told.
class SteeredHost {
 public:
  explicit SteeredHost(bool isLoose) { tracker.module.SetGainTracking(gain, isLoose); }
  void Speak(int nbrFrames, double decibels) {
    constexpr double kTarget = 0x35666666 / kOne - 8 * kDecibel;
    for (int i = 0; i < nbrFrames; ++i) {
      const double level = kTarget + decibels * kDecibel - (i % 100 < 60 ? 0 : kSpeech - kNoise);
      tracker.Run(level + 2 * std::log(gain / 16384.0));
      if (!tracker.module.report()) continue;
      gain = tracker.module.report()->gain;
      gains.push_back(gain);
      tracker.module.AcknowledgeGain(gain);
    }
  }
  Tracker tracker;
  std::uint16_t gain = 16384;
  std::vector<int> gains;
};

TEST(FxLevelTrackerTest, AGainThatHasSettledChangesLittle) {
  for (const bool isLoose : {false, true}) {
    SteeredHost host(isLoose);
    host.Speak(20000, 0);
    const int settled = host.gain;
    host.Speak(20000, -10);
    EXPECT_EQ(host.gain, settled + (isLoose ? 13107 : 7864));
    // Until the speaker or the host's wishes change.
    for (const int way : {0, 1, 2}) {
      SteeredHost free(isLoose);
      free.Speak(20000, 0);
      if (way == 0) free.tracker.module.Reset();
      if (way == 1) free.tracker.module.SetGainTracking(16384, !isLoose);
      if (way == 2) free.tracker.module.SetGainTracking(free.gain = 17000, isLoose);
      free.Speak(20000, -10);
      EXPECT_GT(free.gain, settled + 20000) << way;
    }
  }
}

TEST(FxLevelTrackerTest, AsksOnceUntilTheHostAnswers) {
  for (const int delay : {1, 30, 49, 100, 100000}) {
    Tracker tracker;
    std::mt19937 random(testing::Seed(8));
    tracker.module.SetGainTracking(16384, true);
    int nbrRequests = 0, asked = 0;
    for (int i = 0; i < 5000; ++i) {
      tracker.Run(LevelAt(i, random) - 3);
      if (tracker.module.report()) {
        EXPECT_TRUE(nbrRequests == 0 || i - asked > delay) << delay;
        ++nbrRequests;
        asked = i;
      }
      if (nbrRequests != 0 && i - asked == delay) tracker.module.AcknowledgeGain(16384);
    }
    EXPECT_EQ(nbrRequests == 1, delay > 5000) << delay;
  }
}

// The level of speech is told anew twice in each sentence. The first time behind an answer shows what
// the answer has done, unless that took the host too long; then the next request may come.
TEST(FxLevelTrackerTest, AsksAgainWhenItHasHeardEnough) {
  constexpr double kTarget = 0x35666666 / kOne - 8 * kDecibel;
  for (const int delay : {1, 30, 49, 50, 60, 120}) {
    Tracker tracker;
    std::uint16_t gain = 16384;
    tracker.module.SetGainTracking(gain, true);
    int nbrRequests = 0, asked = 0, nbrTold = 0;
    for (int i = 0; i < 2000; ++i) {
      const double level = kTarget - 12 * kDecibel - (i % 100 < 60 ? 0 : kSpeech - kNoise);
      tracker.Run(level + 2 * std::log(gain / 16384.0));
      nbrTold += i % 100 == 59 || i % 100 == 98;
      if (const auto& report = tracker.module.report()) {
        EXPECT_FALSE(report->isAtLimit);
        EXPECT_TRUE(i < 400 || nbrTold == (delay < 50 ? 2 : 1)) << delay << ' ' << i;
        ++nbrRequests;
        asked = i;
        gain = report->gain;
      }
      if (i - asked != delay) continue;
      tracker.module.AcknowledgeGain(gain);
      nbrTold = 0;
    }
    EXPECT_GT(nbrRequests, 8) << delay;
  }
}

// Whether the host's gain is steered belongs to the host, not to what was learnt.
TEST(FxLevelTrackerTest, LearntLevelsServeHostsWithAndWithoutGain) {
  constexpr double kTarget = 0x35666666 / kOne - 8 * kDecibel;
  constexpr std::uint16_t kGain = 16384;
  const auto levelAt = [](int frame, std::mt19937& random) {
    return LevelAt(frame, random) + kTarget - (kSpeech + 2);
  };
  for (const bool wasTracked : {false, true}) {
    for (const bool isTrackedFirst : {false, true}) {
      std::mt19937 random(testing::Seed(8));
      Tracker first, second;
      if (wasTracked) first.module.SetGainTracking(kGain, true);
      for (int i = 0; i < 2000; ++i) first.Run(levelAt(i, random));
      ByteWriter out;
      first.module.SaveState(out);
      ByteReader in(out.bytes(), "Invalid state");
      if (isTrackedFirst) second.module.SetGainTracking(kGain, true);
      second.module.LoadState(in);
      second.module.SetGainTracking(kGain, true);
      for (int i = 0; i < 100; ++i) {
        second.Run(levelAt(i, random));
        if (!second.module.report()) continue;
        EXPECT_NEAR(second.module.report()->gain, kGain, kGain / 4) << wasTracked << isTrackedFirst;
        break;
      }
    }
  }
}

}  // namespace
}  // namespace tessal
