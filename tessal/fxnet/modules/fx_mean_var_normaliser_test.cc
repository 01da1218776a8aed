/*
 * Runs the normaliser frame by frame in a harness and compares its bytes with oracles that work in
 * double or look at a whole utterance. The oracles repeat its order of work, which is to learn, to
 * update when due and then to map, because the bytes depend on it. Other tests go through the
 * calls between utterances and through saved sessions, whole, cut short or in old layouts.
 * Features come from seeded generators, and each test begins with fresh modules whose only
 * knowledge is the prior.
 */
#include "tessal/fxnet/modules/fx_mean_var_normaliser.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::size_t kSize = 72;
// The prior has mean 0 and deviation 1000 in each dimension, so the oracles start with sums of 0
// and squares of 100 * 1000000.
constexpr double kPriorWeight = 100, kPriorMoment = 1000.0 * 1000.0;

struct Module {
  explicit Module(std::uint32_t type = 1)
      : module(FxRate::Hz8000, authoring::MakeFxConfigData({.rate = FxRate::Hz8000}).priors),
        harness(module) {
    module.SetModel(12, type);
    module.SetActive(true);
    // Activation comes first, then the side inputs are let go. Without them each frame counts at
    // once and the class never changes.
    for (const std::size_t input : {1, 2, 3}) module.SetInputUsed(input, false);
  }
  void Start() {
    harness.ResetQueues();
    EXPECT_TRUE(module.PrepareStart());
    module.Start();
  }
  std::vector<std::uint8_t> Run(std::span<const std::int16_t> frame) {
    harness.Push<std::int16_t>(0, frame);
    harness.Run();
    return harness.Read<std::uint8_t>(0);
  }

  FxMeanVarNormaliser module;
  testing::ModuleHarness harness;
};

// Dimension i varies by 50 + 20 i around 100 i.
class Features {
 public:
  explicit Features(std::uint32_t seed) : random_(testing::Seed(seed)) {}
  std::vector<std::int16_t> Next() {
    // The last three values are the energies to come. They stay 0, as features of kind 1 don't
    // have their energies mapped.
    std::vector<std::int16_t> frame(kSize + 3);
    std::normal_distribution<double> normal;
    for (std::size_t i = 0; i < kSize; ++i) {
      // Cut at 4 deviations, the largest value is 7100 + 4 * 1470 = 12980, which fits 16 bits.
      frame[i] = static_cast<std::int16_t>(
          std::lround(MeanOf(i) + std::clamp(normal(random_), -4., 4.) * DeviationOf(i)));
    }
    return frame;
  }
  static double MeanOf(std::size_t i) { return 100.0 * static_cast<double>(i); }
  static double DeviationOf(std::size_t i) { return 50 + 20.0 * static_cast<double>(i); }

 private:
  std::mt19937 random_;
};

// The statistics in double, brought up to date as often.
TEST(FxMeanVarNormaliserTest, FollowsMeanAndDeviation) {
  Module m;
  m.Start();
  Features features(1);
  std::vector<double> sums(kSize), squares(kSize, kPriorMoment * kPriorWeight);
  std::vector<double> means(kSize), deviations(kSize, 1000);
  for (int frame = 1; frame <= 3000; ++frame) {
    const std::vector<std::int16_t> x = features.Next();
    for (std::size_t i = 0; i < kSize; ++i) {
      sums[i] += x[i];
      squares[i] += double{1} * x[i] * x[i];
      // Between updates the old mean and deviation stay in use, as in the module. The weight ends
      // at 3100, so the limit on frames isn't reached and nothing is forgotten within this one
      // utterance.
      if (frame % 10 != 0) continue;
      means[i] = sums[i] / (kPriorWeight + frame);
      deviations[i] = std::sqrt(squares[i] / (kPriorWeight + frame) - means[i] * means[i]);
    }
    const std::vector<std::uint8_t> output = m.Run(x);
    for (std::size_t i = 0; i < kSize; ++i) {
      const double expected = std::clamp(127 + 51.2 * (x[i] - means[i]) / deviations[i], 0., 255.);
      ASSERT_NEAR(output[i], expected, 2) << frame << ' ' << i;
    }
  }
}

// Beside each frame stands whether an earlier one counts, and for how long. The oracle keeps all
// frames and lists of those that count.
TEST(FxMeanVarNormaliserTest, LearnsFromTheFramesThatCount) {
  // 100 ms in frames of 12 ms make 8, and 16 frames of delay plus the present one make 17.
  constexpr std::size_t kWindow = 8, kHistory = 17;  // frames
  std::mt19937 random(testing::Seed(4));
  Module m;
  for (const std::size_t input : {1, 2}) m.module.SetInputUsed(input, true);
  Features features(5);
  std::vector<double> sums(kSize), squares(kSize, kPriorMoment * kPriorWeight);
  // Grows to 100 + 5 * (16 + 110) = 730 at most, which is below the long memory of 1000. So the
  // oracle doesn't have to forget anything between utterances.
  double weight = kPriorWeight;
  std::vector<double> means(kSize), deviations(kSize, 1000);
  std::size_t nbrNew = 0;
  for (int utterance = 0; utterance < 5; ++utterance) {
    m.Start();
    std::vector<std::vector<std::int16_t>> frames;
    std::vector<std::uint8_t> scores;
    std::vector<std::size_t> windows[2];  // frames that count once speech is certain
    std::size_t window = 0;
    bool isMerged = false;
    const auto learn = [&](const std::vector<std::int16_t>& x) {
      for (std::size_t i = 0; i < kSize; ++i) {
        sums[i] += x[i];
        squares[i] += double{1} * x[i] * x[i];
      }
      ++nbrNew;
    };
    const auto update = [&] {
      weight += static_cast<double>(nbrNew);
      nbrNew = 0;
      for (std::size_t i = 0; i < kSize; ++i) {
        means[i] = sums[i] / weight;
        deviations[i] = std::sqrt(squares[i] / weight - means[i] * means[i]);
      }
    };
    for (int t = 0; t < 150; ++t) {
      frames.push_back(features.Next());
      // 7 of the 16 possible scores are usable, so good and bad frames are well mixed.
      scores.push_back(static_cast<std::uint8_t>(235 + random() % 16));  // 244 and more are good
      // Delays of 17 to 19 lie beyond the history and must have no effect.
      const std::size_t delay = random() % 20;
      const std::uint8_t mode = static_cast<std::uint8_t>(
          t < 40 ? (random() % 12 == 0 ? 1 : 2 + random() % 2) : random() % 9);
      // The first frame of an utterance brings in what the last one left pending, even if it is
      // less than 10 frames.
      if (t == 0 && nbrNew != 0) update();
      if (mode == 1) {
        windows[0].clear();
        windows[1].clear();
        window = 0;
      }
      if (frames.size() > delay && delay < kHistory && scores[frames.size() - 1 - delay] > 243) {
        const std::size_t frame = frames.size() - 1 - delay;
        if (mode == 2 || mode == 3) {
          if (windows[window].size() >= kWindow) {
            window = 1 - window;
            windows[window].clear();
          }
          windows[window].push_back(frame);
        } else if (mode >= 4) {
          // Both windows are added once, just before the first frame that counts for certain. What
          // is put into them later in the utterance stays out.
          if (!isMerged) {
            for (const auto& list : windows) {
              for (const std::size_t i : list) learn(frames[i]);
            }
          }
          isMerged = true;
          learn(frames[frame]);
        }
      }
      if (nbrNew >= 10) update();

      m.harness.Push<std::int16_t>(0, std::span<const std::int16_t>(frames.back()));
      m.harness.Push<std::uint8_t>(1, {scores.back()});
      m.harness.Push<std::uint8_t>(2, {mode, static_cast<std::uint8_t>(delay)});
      m.harness.Run();
      const std::vector<std::uint8_t> output = m.harness.Read<std::uint8_t>(0);
      for (std::size_t i = 0; i < kSize; ++i) {
        const double z = (frames.back()[i] - means[i]) / deviations[i];
        ASSERT_NEAR(output[i], std::clamp(127 + 51.2 * z, 0., 255.), 2)
            << utterance << ' ' << t << ' ' << i;
      }
    }
  }
  EXPECT_GT(weight, 1.5 * kPriorWeight);
}

// The weight of all that is known, as a session has it.
TEST(FxMeanVarNormaliserTest, ForgetsOldSpeechWhenNewSpeechBegins) {
  // 13 ms still counts as the usual length. 14 ms gives 1000 * 12 / 14 = 857, and 24 ms halves the
  // short memory to 250.
  const struct {
    std::uint32_t frameMs;
    bool isLong;
    std::uint32_t weight;
  } kCases[] = {
      {12, true, 1000}, {12, false, 500}, {13, true, 1000}, {14, true, 857}, {24, false, 250}};
  for (const auto& c : kCases) {
    Module m;
    // First the wrong memory, then another frame length, then the right memory: each call must
    // derive the times anew from the settings.
    m.module.SetUsesLongMemory(!c.isLong);
    m.module.SetModel(c.frameMs, 1);
    m.module.SetUsesLongMemory(c.isLong);
    Features features(7);
    const auto getWeight = [&m] {
      ByteWriter state;
      m.module.SaveState(state, 29);
      // Five fields of two bytes end the record: weight, total, level, class and whether the class
      // changed. The weight is thus 10 bytes from the end.
      return LoadLe<std::uint16_t>(&state.bytes()[state.size() - 10]);
    };
    m.Start();
    for (int i = 0; i < 2000; ++i) m.Run(features.Next());
    EXPECT_GT(getWeight(), 2000u);
    m.Start();
    m.Run(features.Next());
    // The first frame cuts the weight but is itself still pending, so the weight is exactly the
    // memory.
    EXPECT_EQ(getWeight(), c.weight) << c.frameMs;
    m.module.Forget();
    EXPECT_EQ(getWeight(), 200u);
  }
}

// What was said before enough was known of the speaker should be heard again.
TEST(FxMeanVarNormaliserTest, IsReadyToBeginAnewWithAnotherSpeaker) {
  Module m;
  m.module.SetInputUsed(3, true);
  Features features(8);
  std::uint8_t speaker = 1, lastSpeaker = 1;
  // Returns whether the utterance should be heard again. A new speaker shows up at frame 10 only,
  // so the first ten frames still carry the old class.
  const auto hear = [&](int nbrFrames) {
    m.Start();
    for (int i = 0; i < nbrFrames; ++i) {
      if (i == 10) lastSpeaker = speaker;
      m.harness.Push<std::uint8_t>(3, {lastSpeaker});
      m.Run(features.Next());
    }
    return m.module.IsReady();
  };
  // More than 4 frames must be learnt, so 4 aren't enough and 5 are.
  EXPECT_FALSE(hear(4));
  EXPECT_TRUE(hear(5));
  EXPECT_FALSE(hear(4));
  EXPECT_TRUE(hear(250));
  // More than 200 frames were heard before this start, so the statistics are good from its first
  // frame on.
  EXPECT_FALSE(hear(50));
  m.module.Forget();
  EXPECT_TRUE(hear(250));
  EXPECT_FALSE(hear(50));
  // That it is another one shows after some frames, and counts from the next utterance on.
  speaker = 2;
  EXPECT_FALSE(hear(50));
  // The change noted in the last utterance takes effect with the first frame of this one, which
  // makes the 5 frames learnt here count again.
  EXPECT_TRUE(hear(5));
  // The second time nothing is learnt.
  m.module.Freeze();
  EXPECT_FALSE(m.module.IsReady());
}

// Between the quietest and the loudest sound. The judge looks at the whole utterance.
TEST(FxMeanVarNormaliserTest, MapsEnergiesToTheirRange) {
  std::mt19937 random(testing::Seed(9));
  constexpr int kNone = 32767;
  for (int trial = 0; trial < 40; ++trial) {
    Module m(2);
    int lastLoudest = -32768;
    for (int utterance = 0; utterance < 4; ++utterance) {
      // The third utterance goes on in the same audio: without PrepareStart no fade may be looked
      // for, however its energies begin.
      const bool isNewAudio = utterance != 2;
      m.harness.ResetQueues();
      if (isNewAudio) {
        EXPECT_TRUE(m.module.PrepareStart());
      }
      m.module.Start();
      const int loudness = 1000 + static_cast<int>(random() % 2000);
      std::vector<int> energies(5 + random() % 200);
      for (int& energy : energies) {
        // One in nine is below 800 and so too quiet to become the floor; the others begin at 700,
        // on both sides of the limit of 801.
        energy = static_cast<int>(random() % 9 == 0 ? random() % 800 : 700 + random() % loudness);
      }
      // 21 is just over the step of 20 that makes a frame count as fading.
      if (random() % 2 == 0) energies[0] = energies[1] + 21;
      std::size_t nbrFading = 0;  // frames that go on with what was before
      while (isNewAudio && nbrFading < 3 && energies[nbrFading] > energies[nbrFading + 1] + 20) {
        ++nbrFading;
      }
      int ceiling = 0, firstCeiling = 0, loudest = 0;
      const auto run = [&](std::size_t t, bool isSecondPass) {
        // A frame comes with the energies of the next three.
        std::vector<std::int16_t> frame(kSize + 3);
        // The energy of the frame itself is the third value from the end of the features, and the
        // next three follow after them.
        for (std::size_t i = 0; i < 4; ++i) {
          frame[kSize + i - (i == 0 ? 3 : 1)] = static_cast<std::int16_t>(energies[t + i]);
        }
        // Reaches past 900 on both sides, so the mapping has to cut at 0 and at 255.
        frame[kSize - 2] = static_cast<std::int16_t>(random() % 2400 - 1200);
        frame[kSize - 1] = -450;
        int floor = kNone;
        // The window is the latest 94 energies including the three to come, or fewer near the
        // beginning.
        for (std::size_t i = t + 4 - std::min<std::size_t>(t + 4, 94); i < t + 4; ++i) {
          if (energies[i] >= 801) floor = std::min(floor, energies[i]);
        }
        const int guess = floor == kNone ? kNone : std::max(floor + 400, 1900);
        if (isSecondPass) {
          ceiling = loudest;
        } else {
          if (t == 0) {
            ceiling = std::max(lastLoudest >= 900 ? lastLoudest - 100 : guess, energies[2]);
            firstCeiling = ceiling;
          }
          if (ceiling == kNone && guess != kNone) ceiling = firstCeiling = guess;
          ceiling = std::max(ceiling, energies[t + 3]);
          // The first two frames don't count for the loudest; at first the third stands for them.
          loudest = t < 2 ? energies[2] : std::max(loudest, energies[t]);
        }
        const std::vector<std::uint8_t> output = m.Run(frame);
        const auto map = [](int value, int range) {
          return std::clamp(value * 255 / range, 0, 255);
        };
        const bool isHeard = t >= (isSecondPass ? 0 : nbrFading) && energies[t] >= floor;
        ASSERT_EQ(output[kSize - 3],
                  isHeard ? map(energies[t] - floor, std::max(ceiling - floor, 200)) : 0)
            << trial << ' ' << utterance << ' ' << t;
        ASSERT_EQ(output[kSize - 2], map(frame[kSize - 2] + 900, 1800));
        ASSERT_EQ(output[kSize - 1], 63);
      };
      for (std::size_t t = 0; t + 3 < energies.size(); ++t) run(t, false);
      // Heard again, it would be mapped otherwise.
      if (std::max(ceiling - loudest, ceiling - firstCeiling) > 150) {
        EXPECT_TRUE(m.module.IsReady()) << trial << ' ' << utterance;
      }
      // Hears the second utterance again with its loudest energy as the ceiling, and without a
      // fade.
      if (utterance == 1) {
        m.harness.ResetQueues();
        m.module.Freeze();
        for (std::size_t t = 0; t + 3 < energies.size(); ++t) run(t, true);
        if (trial % 2 == 0) m.module.Unfreeze();  // else the next utterance does
      }
      // The next utterance starts its ceiling from this, less 100, if it was at least 900.
      lastLoudest = loudest;
    }
  }
}

TEST(FxMeanVarNormaliserTest, LongSpeechStaysNormalised) {
  Module m;
  m.Start();
  Features features(2);
  // The weight reaches its limit after 32670 frames and then each 31760 frames, so it is cut to
  // 1000 three times. It ends at 4820.
  for (int frame = 0; frame < 100000; ++frame) m.Run(features.Next());
  const std::vector<std::int16_t> x = features.Next();
  const std::vector<std::uint8_t> output = m.Run(x);
  for (std::size_t i = 0; i < kSize; ++i) {
    const double expected = 127 + 51.2 * (x[i] - Features::MeanOf(i)) / Features::DeviationOf(i);
    // Mean and deviation are those of some thousand frames, so they are off by a few percent.
    EXPECT_NEAR(output[i], std::clamp(expected, 0., 255.), 10) << i;
  }
}

TEST(FxMeanVarNormaliserTest, GoesOnInTheNextSession) {
  for (const std::uint32_t type : {1u, 2u}) {
    Module m(type), other(type);
    Features features(3);
    m.Start();
    // 333 isn't a multiple of 10, so 3 frames are in the sums but not in the weight, and the
    // record has to carry them.
    for (int i = 0; i < 333; ++i) m.Run(features.Next());
    ByteWriter state;
    m.module.SaveState(state, 29);
    // For each dimension 4 + 4 + 4 + 2 + 2 + 2 = 18 bytes. The rest is 12 of header, 4 for the
    // kinds and 12 for the six last fields.
    ASSERT_EQ(state.size(), 18 * kSize + 28);
    // The last length tried is 1323, a single byte short. The same module then has to load the
    // whole record, so a failed attempt mustn't spoil it.
    for (std::size_t size = 0; size < state.size(); size += 7) {
      ByteReader cut(state.bytes().first(size), "cut");
      EXPECT_THROW(other.module.LoadState(cut, 6), DataError);
    }
    ByteReader in(state.bytes(), "state");
    other.module.LoadState(in, 6);
    // The first module starts anew as well, because a record doesn't hold the middle of an
    // utterance.
    m.Start();
    other.Start();
    for (int i = 0; i < 100; ++i) {
      const std::vector<std::int16_t> x = features.Next();
      ASSERT_EQ(other.Run(x), m.Run(x)) << i;
    }
    EXPECT_EQ(other.module.IsReady(), m.module.IsReady());
  }
}

// They have a part of the dimensions.
TEST(FxMeanVarNormaliserTest, LoadsOldSessions) {
  for (const std::uint32_t version : {4u, 5u}) {
    ByteWriter state;
    for (const std::uint32_t word : {0x434d5320u, 29u, version, 1u}) state.U32(word);
    // Mean 300 and deviation 500, unlike the prior, so that stored and missing dimensions give
    // different bytes.
    constexpr std::uint32_t kWeight = 1000, kMean = 300, kMoment = kMean * kMean + 500 * 500;
    for (int i = 0; i < 39; ++i) state.U32(kMean * kWeight);
    const std::uint64_t squares = std::uint64_t{kMoment} * kWeight;
    for (int i = 0; i < 39; ++i) state.U32(static_cast<std::uint32_t>(squares >> 16));
    for (int i = 0; i < 39; ++i) state.U32(static_cast<std::uint32_t>(squares & 0xffff));
    for (int i = 0; i < 39; ++i) state.U16(26214);
    for (int i = 0; i < 39; ++i) state.U16(static_cast<std::uint16_t>(-8));
    for (int i = 0; i < 39; ++i) state.U16(kMean);
    // Nothing pending, a weight of 1000, 500 frames in all and a level of 0. Version 5 adds the
    // class and whether it changed.
    for (const std::uint16_t word : {0, int{kWeight}, 500, 0}) state.U16(word);
    if (version == 5) state.U32(0);
    // 16 bytes in front, 39 * 18 = 702 for the dimensions and 8 for the four words make 726.
    EXPECT_EQ(state.size(), version == 4 ? 726u : 730u);
    Module m;
    ByteReader in(state.bytes(), "state");
    m.module.LoadState(in, version);
    EXPECT_TRUE(in.AtEnd());
    m.Start();
    std::vector<std::int16_t> x(kSize + 3, kMean);
    // Ten frames bring one update, so the frame after them is mapped with scales made from the
    // loaded sums and not with the stored ones.
    for (int i = 0; i < 10; ++i) m.Run(x);
    const std::vector<std::uint8_t> output = m.Run(x);
    const std::size_t part = (kSize - 3) / 3;
    for (std::size_t i = 0; i < kSize; ++i) {
      // Dimensions that weren't stored keep the prior: 300 is 0.3 of its deviation above the mean,
      // which gives about 142.
      const bool isStored = i >= 3 * part || i % part < 12;
      EXPECT_NEAR(output[i], isStored ? 127 : 127 + 51.2 * 0.3, 2) << i;
    }
  }
}

TEST(FxMeanVarNormaliserTest, RefusesPriorsThatDoNotVary) {
  authoring::FxPriors priors = authoring::MakeWidePriors(FxRate::Hz8000);
  // 1000 squared is 1000000, so with a second moment of kPriorMoment no variance is left.
  priors.means[7] = 1000;
  const FxConfigData data =
      authoring::MakeFxConfigData({.rate = FxRate::Hz8000, .priors = std::move(priors)});
  EXPECT_THROW(FxMeanVarNormaliser(FxRate::Hz8000, data.priors), DataError);
}

}  // namespace
}  // namespace tessal
