#include "tessal/fxnet/modules/fx_noise_estimator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <random>
#include <vector>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/fxnet/modules/fx_analysis_window.h"
#include "tessal/fxnet/modules/fx_audio_frame.h"
#include "tessal/fxnet/modules/fx_filterbank.h"
#include "tessal/fxnet/modules/fx_spectrum.h"
#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"
#include "tessal/testing/test_sound.h"

namespace tessal {
namespace {

constexpr double kOne = 1 << 25;
constexpr double kDecibel = 0.2302585;  // of an energy, as a natural logarithm

// Bands of noise whose energies are known, and of speech over it, louder by `above` decibels in
// some of them.
class Bands {
 public:
  Bands(std::size_t size, std::uint32_t seed) : size_(size), random_(testing::Seed(seed)) {}

  double NoiseOf(std::size_t band) const { return 12 + 2 * std::sin(static_cast<double>(band)); }
  double noiseLevel() const {
    double sum = 0;
    for (std::size_t i = 0; i < size_; ++i) sum += std::exp(NoiseOf(i));
    return std::log(sum);
  }
  // 0 without speech in this band.
  double SpeechOf(std::size_t band, int frame, double above) const {
    const double shape = std::sin(0.4 * static_cast<double>(band) + 0.05 * frame);
    return shape > -0.5 ? std::exp(NoiseOf(band) + (above + 10 * shape) * kDecibel) : 0;
  }
  std::vector<std::int32_t> Next(int frame, double above) {
    std::gamma_distribution<double> gamma(8, 1. / 8);  // a band has several values of the spectrum
    std::vector<std::int32_t> bands(size_);
    for (std::size_t i = 0; i < size_; ++i) {
      const double energy =
          std::exp(NoiseOf(i)) * gamma(random_) + (above != 0 ? SpeechOf(i, frame, above) : 0);
      bands[i] = static_cast<std::int32_t>(std::lround(std::log(energy) * kOne));
    }
    return bands;
  }

 private:
  std::size_t size_;
  std::mt19937 random_;
};

TEST(FxNoiseEstimatorTest, TellsSpeechFromNoiseAndTakesThatAway) {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    const std::size_t size = FactsOf(rate).nbrBands;
    FxNoiseEstimator estimator(rate, FxNoiseEstimator::Role::Main);
    testing::ModuleHarness harness(estimator);
    estimator.Restart();
    Bands bands(size, 5);
    double probability[2] = {};
    int nbr[2] = {};
    double lowered = 0, speechError = 0;
    int nbrLowered = 0, nbrSpeechBands = 0;
    for (int frame = 0; frame < 900; ++frame) {
      const bool isSpeech = frame >= 200 && frame % 300 >= 200;
      const std::vector<std::int32_t> x = bands.Next(frame, isSpeech ? 20 : 0);
      harness.Push<std::int32_t>(0, std::span<const std::int32_t>(x));
      harness.Push<std::uint8_t>(1, {0});
      harness.Run();
      const std::vector<std::int16_t> clean = harness.Read<std::int16_t>(0);
      const std::uint8_t speech = harness.Read<std::uint8_t>(1).at(0);
      if (frame < 50) continue;
      // Before, during and after speech.
      ASSERT_NEAR(estimator.noiseLevel() / kOne, bands.noiseLevel(), 1.3 * kDecibel)
          << HzOf(rate) << ' ' << frame;
      if (frame % 100 < 15) continue;  // it takes a while to be sure
      probability[isSpeech] += speech;
      ++nbr[isSpeech];
      for (std::size_t i = 0; i < size; ++i) {
        const double out = clean[i] / 512.;
        if (!isSpeech) {
          lowered += x[i] / kOne - out;
          ++nbrLowered;
        } else if (const double energy = bands.SpeechOf(i, frame, 20);
                   std::log(energy + 1) > bands.NoiseOf(i) + 15 * kDecibel) {
          speechError += std::abs(out - std::log(energy));
          ++nbrSpeechBands;
        }
      }
    }
    EXPECT_LT(probability[0] / nbr[0], 50) << HzOf(rate);
    EXPECT_GT(probability[1] / nbr[1], 240) << HzOf(rate);
    EXPECT_GT(lowered / nbrLowered, 7 * kDecibel) << HzOf(rate);
    EXPECT_LT(speechError / nbrSpeechBands, 0.5 * kDecibel) << HzOf(rate);
    // Speech lies about 24 dB above: the mean over the bands that it has.
    EXPECT_NEAR(estimator.GetSignalToNoise(), 2500, 500) << HzOf(rate);
  }
}

// The log-spectral-amplitude estimator itself, which knows the noise.
class PlainSuppressor {
 public:
  explicit PlainSuppressor(std::size_t nbrBands) : before_(nbrBands, 1) {}

  // `energy` and the result as parts of the noise; `floor` is the lowest gain.
  double Suppress(std::size_t band, double energy, double floor) {
    const double now = 1 + std::max(energy - 0.75, 0.);
    const double prior = 0.33 * now + 0.67 * before_[band] - 1;
    double gain = floor;
    if (prior > 0) {
      const double share = prior / (1 + prior);
      gain = std::clamp(std::pow(share, 2) * std::exp(-std::expint(-now * share)), floor, 1.);
    }
    before_[band] = 1 + gain * energy;
    return gain * energy;
  }

 private:
  std::vector<double> before_;
};

TEST(FxNoiseEstimatorTest, SuppressesLikeThePlainEstimator) {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    const std::size_t size = FactsOf(rate).nbrBands;
    FxNoiseEstimator estimator(rate, FxNoiseEstimator::Role::Main);
    testing::ModuleHarness harness(estimator);
    estimator.Restart();
    Bands bands(size, 8);
    PlainSuppressor plain(size);
    double error[2] = {};
    int nbr[2] = {};
    for (int frame = 0; frame < 900; ++frame) {
      const bool isSpeech = frame >= 200 && frame % 300 >= 200;
      const std::vector<std::int32_t> x = bands.Next(frame, isSpeech ? 15 : 0);
      harness.Push<std::int32_t>(0, std::span<const std::int32_t>(x));
      harness.Push<std::uint8_t>(1, {0});
      harness.Run();
      const std::vector<std::int16_t> clean = harness.Read<std::int16_t>(0);
      // In very noisy speech less is taken away.
      const double floor =
          std::clamp(std::pow(10, estimator.GetSignalToNoise() / 1000. - 3), 0.05, 1.);
      for (std::size_t i = 0; i < size; ++i) {
        const double energy = std::exp(x[i] / kOne - bands.NoiseOf(i));
        const double expected = std::log(plain.Suppress(i, energy, floor)) + bands.NoiseOf(i);
        // Between the peaks of speech it fills valleys.
        if (frame < 50 || (isSpeech && energy < 4)) continue;
        error[isSpeech] += std::abs(clean[i] / 512. - expected);
        ++nbr[isSpeech];
      }
    }
    EXPECT_LT(error[0] / nbr[0], 0.4 * kDecibel) << HzOf(rate);
    EXPECT_LT(error[1] / nbr[1], 0.2 * kDecibel) << HzOf(rate);
  }
}

// From samples to the bands that the estimator gets.
class BandSource {
 public:
  explicit BandSource(FxRate rate)
      : data_(authoring::MakeFxConfigData({.rate = rate})),
        window_(rate, data_.window),
        spectrum_(rate),
        filterbank_(rate, FxFilterbank::Outputs::Three) {
    window_.SetFrameShift(FactsOf(rate).frameShift);
  }

  // Of the frame before, and their level; empty for the first one.
  std::pair<std::vector<std::int32_t>, double> Next(std::span<const std::int16_t> samples) {
    first_.Push<std::int16_t>(0, samples);
    first_.Push<std::uint8_t>(1, {0});
    first_.Run();
    const std::vector<std::int32_t> segment = first_.Read<std::int32_t>(0);
    if (segment.empty()) return {};
    second_.Push<std::int32_t>(0, std::span<const std::int32_t>(segment));
    second_.Run();
    const std::vector<std::int32_t> powers = second_.Read<std::int32_t>(0);
    third_.Push<std::int32_t>(0, std::span<const std::int32_t>(powers));
    third_.Run();
    return {third_.Read<std::int32_t>(0), third_.Read<std::int32_t>(2).at(0) / kOne};
  }

 private:
  FxConfigData data_;
  FxAnalysisWindow window_;
  FxSpectrum spectrum_;
  FxFilterbank filterbank_;
  testing::ModuleHarness first_{window_}, second_{spectrum_}, third_{filterbank_};
};

TEST(FxNoiseEstimatorTest, KnowsTheNoiseAroundAndUnderSpokenPhrases) {
  constexpr double kNoise = 150;
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    const std::size_t shift = FactsOf(rate).frameShift;
    const auto forEachFrame = [&](const testing::TestSound& sound, const auto& visit) {
      BandSource source(rate);
      for (std::size_t at = 0; at + shift <= sound.samples().size(); at += shift) {
        const auto [bands, level] = source.Next(sound.samples().subspan(at, shift));
        if (!bands.empty()) visit(at - shift, bands, level);
      }
    };
    testing::TestSound silence(HzOf(rate), 1, kNoise);
    silence.Pause(5000);
    double energy = 0;
    int nbrFrames = 0;
    forEachFrame(silence, [&](std::size_t, const auto&, double level) {
      energy += std::exp(level);
      ++nbrFrames;
    });
    const double noiseLevel = std::log(energy / nbrFrames);

    testing::TestSound sound(HzOf(rate), 2, kNoise);
    std::vector<std::pair<std::size_t, std::size_t>> phrases;
    for (const std::size_t phrase : {0, 7, 14}) {
      sound.Pause(1000);
      sound.Phrase(phrase, 3000);
      phrases.emplace_back(sound.lastBegin(), sound.samples().size());
    }
    sound.Pause(1000);
    FxNoiseEstimator estimator(rate, FxNoiseEstimator::Role::Main);
    testing::ModuleHarness harness(estimator);
    estimator.Restart();
    double probability[2] = {};
    int nbr[2] = {};
    double worst[2] = {};
    forEachFrame(sound, [&](std::size_t at, const std::vector<std::int32_t>& bands, double level) {
      harness.Push<std::int32_t>(0, std::span<const std::int32_t>(bands));
      harness.Push<std::uint8_t>(1, {0});
      harness.Run();
      const std::uint8_t speech = harness.Read<std::uint8_t>(1).at(0);
      if (at < HzOf(rate) / 2) return;
      const bool isPhrase = std::ranges::any_of(phrases, [at, &rate](const auto& phrase) {
        return at + HzOf(rate) / 20 >= phrase.first && at < phrase.second + HzOf(rate) / 10;
      });
      worst[isPhrase] =
          std::max(worst[isPhrase], std::abs(estimator.noiseLevel() / kOne - noiseLevel));
      const bool isLoud = level > noiseLevel + 10 * kDecibel;
      if (isPhrase != isLoud) return;
      probability[isLoud] += speech;
      ++nbr[isLoud];
    });
    EXPECT_LT(worst[0], 1 * kDecibel) << HzOf(rate);
    EXPECT_LT(worst[1], 1 * kDecibel) << HzOf(rate);
    EXPECT_LT(probability[0] / nbr[0], 50) << HzOf(rate);
    EXPECT_GT(probability[1] / nbr[1], 200) << HzOf(rate);
  }
}

// Also when the next recording begins muted.
TEST(FxNoiseEstimatorTest, KnowsTheNoiseWhileTheMicrophoneIsMuted) {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    constexpr std::uint8_t kMuted = kFrameIsConstant | kFrameIsNearlyConstant;
    const std::size_t size = FactsOf(rate).nbrBands;
    FxNoiseEstimator estimator(rate, FxNoiseEstimator::Role::Main);
    testing::ModuleHarness harness(estimator);
    Bands bands(size, 5);
    for (int frame = 0; frame < 600; ++frame) {
      if (frame % 300 == 0) estimator.Restart();
      const bool isMuted = frame % 300 >= 200 || (frame >= 300 && frame < 400);
      const std::vector<std::int32_t> x =
          isMuted ? std::vector<std::int32_t>(size, 0) : bands.Next(frame, 0);
      harness.Push<std::int32_t>(0, std::span<const std::int32_t>(x));
      harness.Push<std::uint8_t>(1, {isMuted ? kMuted : kFrameHasRun});
      harness.Run();
      const std::uint8_t speech = harness.Read<std::uint8_t>(1).at(0);
      if (frame < 20) continue;
      ASSERT_NEAR(estimator.noiseLevel() / kOne, bands.noiseLevel(), 1.3 * kDecibel) << frame;
      ASSERT_LT(speech, 230) << frame;  // with which speech begins
    }
  }
}

TEST(FxNoiseEstimatorTest, WarnsOfQuietAndOfNoisySpeech) {
  const struct {
    double above, gain;
    std::vector<LevelWarning> warnings;
  } kCases[] = {{25, 8, {}}, {25, -10, {LevelWarning::TooQuiet}}, {3, 8, {LevelWarning::TooNoisy}}};
  for (const auto& c : kCases) {
    FxNoiseEstimator estimator(FxRate::Hz16000, FxNoiseEstimator::Role::Main);
    testing::ModuleHarness harness(estimator);
    estimator.Restart();
    Bands bands(34, 6);
    for (int frame = 0; frame < 320; ++frame) {
      // Loud speech comes first: it doesn't count for what follows.
      const auto [above, gain] = frame < 160 ? std::pair(25., 8.) : std::pair(c.above, c.gain);
      if (frame == 160) estimator.EndSpeech();
      std::vector<std::int32_t> x = bands.Next(frame, frame % 160 >= 100 ? above : 0);
      for (std::int32_t& band : x) band += static_cast<std::int32_t>(gain * kOne / 2);
      harness.Push<std::int32_t>(0, std::span<const std::int32_t>(x));
      harness.Push<std::uint8_t>(1, {0});
      harness.Run();
    }
    estimator.EndSpeech();
    std::vector<LevelWarning> warnings;
    for (const LevelReport& report : estimator.reports()) warnings.push_back(report.warning);
    EXPECT_EQ(warnings, c.warnings) << c.above << ' ' << c.gain;
  }
}

// Hears bands that are louder by `gain`, a logarithm.
struct Listener {
  explicit Listener(std::uint32_t seed) : bands(34, seed) { estimator.Restart(); }
  void Hear(int frame, double above, double gain = 0) {
    x = bands.Next(frame, above);
    for (std::int32_t& band : x) band += static_cast<std::int32_t>(gain * kOne);
    harness.Push<std::int32_t>(0, std::span<const std::int32_t>(x));
    harness.Push<std::uint8_t>(1, {flags});
    Run();
  }
  void Run() {
    harness.Run();
    reports.insert(reports.end(), estimator.reports().begin(), estimator.reports().end());
  }
  // What a session holds: how loud the speaker is, if that is known.
  std::optional<double> GetSpeechLevel() const {
    ByteWriter state;
    estimator.SaveState(state, 5);
    if (LoadLe<std::uint32_t>(&state.bytes()[16]) == 0) return std::nullopt;
    return LoadLe<std::int32_t>(&state.bytes()[12]) / kOne;
  }

  FxNoiseEstimator estimator{FxRate::Hz16000, FxNoiseEstimator::Role::Main};
  testing::ModuleHarness harness{estimator};
  Bands bands;
  std::uint8_t flags = 0;  // of the samples
  std::vector<std::int32_t> x;
  std::vector<LevelReport> reports;
};

TEST(FxNoiseEstimatorTest, WarnsOnceInAnUtterance) {
  // The end of speech, or of the audio, and speech so long that its end isn't waited for.
  for (const int way : {0, 1, 2}) {
    Listener listener(6);
    for (int utterance = 0; utterance < 2; ++utterance) {
      listener.estimator.Restart();
      listener.harness.ResetQueues();
      listener.reports.clear();
      for (int frame = 0; frame < (way == 2 ? 330 : 160); ++frame) {
        listener.Hear(frame, frame >= 100 ? 25 : 0, -5);
      }
      EXPECT_EQ(listener.reports.size(), way == 2 ? 1u : 0u);
      for (int i = 0; i < 2; ++i) {
        if (way == 1) listener.harness.End();
        if (way == 1) listener.Run();
        if (way == 1) continue;
        listener.estimator.EndSpeech();
        const auto reports = listener.estimator.reports();
        listener.reports.insert(listener.reports.end(), reports.begin(), reports.end());
      }
      ASSERT_EQ(listener.reports.size(), 1u) << way << utterance;
      EXPECT_EQ(listener.reports[0].warning, LevelWarning::TooQuiet);
    }
  }
}

// Sound that begins loud is no background, if it drops soon.
TEST(FxNoiseEstimatorTest, WarnsWhenTheBackgroundDrops) {
  Listener listener(6);
  std::uint32_t firstFrame = 0;
  for (const int nbrLoud : {21, 21, 110}) {
    listener.estimator.Restart();
    listener.reports.clear();
    for (int frame = 0; frame < 200; ++frame) listener.Hear(frame, 0, frame < nbrLoud ? 2 : 0);
    if (nbrLoud > 100) {
      EXPECT_TRUE(listener.reports.empty());
    } else {
      // The next seven frames tell.
      ASSERT_EQ(listener.reports.size(), 1u);
      EXPECT_EQ(listener.reports[0].warning, LevelWarning::LevelDrop);
      EXPECT_EQ(listener.reports[0].frame, firstFrame + 27);
    }
    firstFrame += 200;
  }
}

// A fan that is switched on seems to speak, but speech is never the same for so long.
TEST(FxNoiseEstimatorTest, FindsOutThatTheBackgroundHasRisen) {
  Listener listener(6);
  std::vector<int> found;
  for (int frame = 0; frame < 400; ++frame) {
    listener.Hear(frame, 0, frame < 100 ? 0 : 3);
    const std::uint32_t stationary = listener.harness.Read<std::uint32_t>(3).at(0);
    if (stationary == 0) continue;
    EXPECT_EQ(stationary, 40u);
    found.push_back(frame);
  }
  ASSERT_EQ(found.size(), 1u);
  EXPECT_GT(found[0], 170);
  EXPECT_LT(found[0], 190);
  EXPECT_NEAR(listener.estimator.noiseLevel() / kOne, listener.bands.noiseLevel() + 3,
              1.3 * kDecibel);
}

// Where nothing else is known, as after a muted microphone, ten frames tell a room from speech.
TEST(FxNoiseEstimatorTest, TakesSteadySoundBehindSilenceForTheRoom) {
  for (const bool isSpeech : {false, true}) {
    Listener listener(6);
    for (int utterance = 0; utterance < 2; ++utterance) {
      listener.estimator.Forget();
      listener.estimator.Restart();
      std::vector<int> found;
      for (int frame = 0; frame < 60; ++frame) {
        const bool isMuted = frame < 20;
        listener.flags = isMuted ? kFrameIsConstant | kFrameIsNearlyConstant : 0;
        listener.Hear(frame, isSpeech && frame % 4 < 2 ? 25 : 0, isMuted ? -8 : 0);
        if (listener.estimator.hasFoundRoom()) found.push_back(frame);
      }
      EXPECT_EQ(found, isSpeech ? std::vector<int>{} : std::vector<int>{29}) << utterance;
      if (isSpeech) continue;
      EXPECT_NEAR(listener.estimator.noiseLevel() / kOne, listener.bands.noiseLevel(),
                  1.3 * kDecibel);
    }
  }
}

TEST(FxNoiseEstimatorTest, RemembersHowLoudTheSpeakerIs) {
  Listener listener(6);
  EXPECT_FALSE(listener.GetSpeechLevel());
  const auto hearWords = [&listener](int nbrFrames, double above) {
    for (int frame = 0; frame < nbrFrames; ++frame) {
      listener.Hear(frame, frame % 60 >= 20 ? above : 0);
    }
  };
  hearWords(2000, 25);
  const double level = listener.GetSpeechLevel().value();
  // One who speaks softly for once stays at least half as loud.
  listener.estimator.Restart();
  hearWords(6000, 12);
  EXPECT_NEAR(listener.GetSpeechLevel().value(), level - std::log(2), 0.01);
  // That was nothing.
  listener.estimator.RestoreLevel();
  EXPECT_EQ(listener.GetSpeechLevel(), level);
  listener.estimator.Forget();
  EXPECT_FALSE(listener.GetSpeechLevel());
  listener.estimator.Restart();
  hearWords(200, 12);
  EXPECT_LT(listener.GetSpeechLevel().value(), level - 1);
  listener.estimator.RestoreLevel();
  EXPECT_FALSE(listener.GetSpeechLevel());
}

TEST(FxNoiseEstimatorTest, LeavesBandsAsTheHostWants) {
  Listener plain(6), rising(6);
  plain.estimator.SetOptions({.suppresses = false});
  rising.estimator.SetOptions({.risingFrom = 10});
  for (int frame = 0; frame < 200; ++frame) {
    plain.Hear(frame, frame < 100 ? 0 : 20);
    rising.Hear(frame, frame < 100 ? 0 : 20);
    const std::vector<std::int16_t> same = plain.harness.Read<std::int16_t>(0);
    const std::vector<std::int16_t> risen = rising.harness.Read<std::int16_t>(0);
    for (std::size_t i = 0; i < same.size(); ++i) {
      ASSERT_EQ(same[i], std::lround(plain.x[i] / 65536.)) << frame << ' ' << i;
    }
    ASSERT_TRUE(std::is_sorted(risen.begin() + 9, risen.end())) << frame;
    ASSERT_FALSE(std::is_sorted(risen.begin(), risen.begin() + 10)) << frame;
  }
}

// A room that is louder than the one before.
TEST(FxNoiseEstimatorTest, ComparesNoUtteranceWithTheLastOne) {
  FxNoiseEstimator estimator(FxRate::Hz16000, FxNoiseEstimator::Role::Main);
  testing::ModuleHarness harness(estimator);
  for (const int gain : {0, 6}) {
    estimator.Restart();
    Bands bands(34, 6);
    for (int frame = 0; frame < 20; ++frame) {
      std::vector<std::int32_t> x = bands.Next(frame, 0);
      for (std::int32_t& band : x) band += static_cast<std::int32_t>(gain * kOne);
      harness.Push<std::int32_t>(0, std::span<const std::int32_t>(x));
      harness.Push<std::uint8_t>(1, {0});
      harness.Run();
      EXPECT_TRUE(estimator.reports().empty()) << gain << ' ' << frame;
    }
  }
}

TEST(FxNoiseEstimatorTest, BearsAnyBands) {
  std::mt19937 random(testing::Seed(7));
  FxNoiseEstimator estimator(FxRate::Hz16000, FxNoiseEstimator::Role::Main);
  testing::ModuleHarness harness(estimator);
  for (int i = 0; i < 3000; ++i) {
    if (i % 300 == 0) estimator.Restart();
    std::vector<std::int32_t> x(34);
    // What a filterbank can give: from ln 1 at the lowest exponent up.
    for (std::int32_t& band : x) {
      band = static_cast<std::int32_t>(random() % 1700000000) - 700000000;
    }
    harness.Push<std::int32_t>(0, std::span<const std::int32_t>(x));
    harness.Push<std::uint8_t>(1, {0});
    harness.Run();
    for (const std::size_t output : {0, 1, 2, 3, 4}) harness.Read<std::uint8_t>(output);
  }
  EXPECT_THROW(estimator.SetFrameShift(15), ArgError);
}

}  // namespace
}  // namespace tessal
