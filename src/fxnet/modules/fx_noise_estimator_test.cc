#include "fxnet/modules/fx_noise_estimator.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>
#include <vector>

#include "fxnet/graph/front_end_tables.h"
#include "platform/error.h"
#include "testing/module_harness.h"

namespace tessal {
namespace {

constexpr double kOne = 1 << 25;
constexpr double kDecibel = 0.2302585;  // of an energy, as a natural logarithm

// Bands of noise whose energies are known, and of speech over it, louder by `above` decibels in
// some of them.
class Bands {
 public:
  Bands(std::size_t size, std::uint32_t seed) : size_(size), random_(seed) {}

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
    const FxParams params(kFrontEndParams, 5, rate);
    const std::size_t size = params.GetUnsigned(1);
    FxNoiseEstimator estimator(params, FxNoiseEstimator::Role::Main);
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

TEST(FxNoiseEstimatorTest, WarnsOfQuietAndOfNoisySpeech) {
  const FxParams params(kFrontEndParams, 5, FxRate::Hz16000);
  const struct {
    double above, gain;
    std::vector<LevelWarning> warnings;
  } kCases[] = {{25, 8, {}}, {25, -10, {LevelWarning::TooQuiet}}, {3, 8, {LevelWarning::TooNoisy}}};
  for (const auto& c : kCases) {
    FxNoiseEstimator estimator(params, FxNoiseEstimator::Role::Main);
    testing::ModuleHarness harness(estimator);
    estimator.Restart();
    Bands bands(34, 6);
    for (int frame = 0; frame < 160; ++frame) {
      std::vector<std::int32_t> x = bands.Next(frame, frame >= 100 ? c.above : 0);
      for (std::int32_t& band : x) band += static_cast<std::int32_t>(c.gain * kOne / 2);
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

TEST(FxNoiseEstimatorTest, BearsAnyBands) {
  std::mt19937 random(7);
  FxNoiseEstimator estimator(FxParams(kFrontEndParams, 5, FxRate::Hz16000),
                             FxNoiseEstimator::Role::Main);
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
