/*
 * Drives FxVoicing with synthetic voices, noise and extreme signals at three rates and looks at
 * the share of frames that count as voiced. Further tests cover the smoothing over frames, Reset,
 * and the decimator on its own. MakeVoice and MakeNoise supply the audio; ShareOfVoiced cuts it
 * into frames, pushes and analyses each one, and counts.
 */
#include "tessal/fxnet/modules/fx_voicing.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

struct RateCase {
  FxRate rate;
  std::uint32_t frameSize;
};

// The first and the last are 12 ms long; 192 samples at 16000 Hz become 96 after halving.
constexpr RateCase kRates[] = {
    {FxRate::Hz8000, 96},
    {FxRate::Hz11000, 110},
    {FxRate::Hz16000, 192},
};

// Pulses through a resonance near 700 Hz, in noise 20 dB below.
std::vector<std::int16_t> MakeVoice(FxRate rate, double pitch, double seconds) {
  const double hz = HzOf(rate);
  // The radius of the pole sets how long a pulse rings: about 0.96 at 8000 Hz, for a bandwidth of
  // 100 Hz.
  const double pole = std::exp(-std::numbers::pi * 100 / hz);
  const double turn = 2 * pole * std::cos(2 * std::numbers::pi * 700 / hz);
  std::mt19937 random(testing::Seed(7));
  std::normal_distribution<double> noise(0, 1);
  std::vector<double> sound;
  double energy = 0, phase = 0, last = 0, before = 0;
  for (std::size_t i = 0; i < static_cast<std::size_t>(seconds * hz); ++i) {
    phase += pitch / hz;
    const bool isPulse = phase >= 1;
    // The remainder is kept, so that periods that are no whole number of samples come out right on
    // average: 300 Hz at 8000 Hz is 26.7 samples.
    if (isPulse) phase -= 1;
    const double value = (isPulse ? 1 : 0) + turn * last - pole * pole * before;
    before = last;
    last = value;
    sound.push_back(value);
    energy += value * value;
  }
  const double scale = 2000 / std::sqrt(energy / static_cast<double>(sound.size()));
  std::vector<std::int16_t> samples;
  for (const double value : sound) {
    samples.push_back(static_cast<std::int16_t>(value * scale + 200 * noise(random)));
  }
  return samples;
}

std::vector<std::int16_t> MakeNoise(FxRate rate, double seconds) {
  std::mt19937 random(testing::Seed(11));
  std::normal_distribution<double> noise(0, 2000);
  std::vector<std::int16_t> samples(static_cast<std::size_t>(seconds * HzOf(rate)));
  for (std::int16_t& sample : samples) sample = static_cast<std::int16_t>(noise(random));
  return samples;
}

// The share of frames that reach the threshold of the endpointer.
double ShareOfVoiced(const RateCase& rate, std::span<const std::int16_t> samples) {
  constexpr std::uint32_t kThreshold = 8;
  FxVoicing voicing(rate.rate);
  voicing.SetFrameSize(rate.frameSize);
  double nbrFrames = 0, nbrVoiced = 0;
  // Samples that don't fill a last frame are left out. Needs more than six frames, or the share
  // would be 0 / 0.
  for (std::size_t i = 0; i + rate.frameSize <= samples.size(); i += rate.frameSize) {
    voicing.PushFrame(samples.subspan(i, rate.frameSize));
    const std::uint32_t value = voicing.Analyse();
    // These frames are analysed too, as the medians need their values.
    if (i / rate.frameSize < 6) continue;  // until the window and the medians are full
    nbrVoiced += value >= kThreshold;
    ++nbrFrames;
  }
  return nbrVoiced / nbrFrames;
}

TEST(FxVoicingTest, VoicesAreVoicedAndNoiseIsNot) {
  for (const RateCase& rate : kRates) {
    // At 8000 Hz these are periods from 100 down to 26.7 samples, inside the searched lags of 22
    // to 114.
    for (const double pitch : {80.0, 100.0, 140.0, 200.0, 300.0}) {
      EXPECT_GE(ShareOfVoiced(rate, MakeVoice(rate.rate, pitch, 1)), 0.95)
          << HzOf(rate.rate) << ' ' << pitch;
    }
    // 0.008 on average.
    EXPECT_LE(ShareOfVoiced(rate, MakeNoise(rate.rate, 20)), 0.03) << HzOf(rate.rate);
  }
}

TEST(FxVoicingTest, OneVoicedFrameIsNotEnough) {
  const RateCase& rate = kRates[0];
  const std::vector<std::int16_t> voice = MakeVoice(rate.rate, 120, 0.5);
  FxVoicing voicing(rate.rate);
  voicing.SetFrameSize(rate.frameSize);
  std::vector<std::uint32_t> values;
  for (std::size_t i = 0; i + 96 <= voice.size(); i += 96) {
    voicing.PushFrame(std::span(voice).subspan(i, 96));
    // By now the window is full of voice, but the medians start afresh. The first value is the
    // median of one voiced frame and two zeros; the second has two voiced frames out of three.
    if (i == 96 * 20) voicing.ClearHistory();
    if (i >= 96 * 20) values.push_back(voicing.Analyse());
  }
  EXPECT_EQ(values[0], 0u);
  EXPECT_GT(values[1], 8u);
}

// Else the end of a loud utterance would hide the begin of a quiet one.
TEST(FxVoicingTest, AResetForgetsAllSound) {
  for (const RateCase& rate : kRates) {
    std::vector<std::int16_t> quiet = MakeVoice(rate.rate, 120, 0.2);
    for (std::int16_t& sample : quiet) sample /= 100;
    const std::vector<std::int16_t> loud(rate.frameSize, 32767);
    FxVoicing used(rate.rate), fresh(rate.rate);
    for (FxVoicing* const voicing : {&used, &fresh}) voicing->SetFrameSize(rate.frameSize);
    for (int i = 0; i < 5; ++i) used.PushFrame(loud);
    // Fills the medians as well, so that Reset has more than the audio to clear.
    used.Analyse();
    used.Reset();
    for (std::size_t i = 0; i + rate.frameSize <= quiet.size(); i += rate.frameSize) {
      for (FxVoicing* const voicing : {&used, &fresh}) {
        voicing->PushFrame(std::span(quiet).subspan(i, rate.frameSize));
      }
      EXPECT_EQ(used.Analyse(), fresh.Analyse()) << HzOf(rate.rate) << ' ' << i;
    }
  }
}

TEST(FxVoicingTest, BearsAnySound) {
  for (const RateCase& rate : kRates) {
    std::vector<std::int16_t> silence(4000);
    EXPECT_EQ(ShareOfVoiced(rate, silence), 0);
    // The loudest there is, to overflow what can: a square wave, and one sign alone.
    std::vector<std::int16_t> square(4000), constant(4000, -32768);
    // A period of 80 samples, or 40 after halving, lies within the searched lags at each rate.
    for (std::size_t i = 0; i < square.size(); ++i) square[i] = i / 40 % 2 == 0 ? 32767 : -32768;
    EXPECT_EQ(ShareOfVoiced(rate, constant), 0);
    EXPECT_GE(ShareOfVoiced(rate, square), 0.95) << HzOf(rate.rate);
  }
}

TEST(FxHalfbandDecimatorTest, KeepsLowTonesAndDropsHighOnes) {
  const auto levelOf = [](double frequency) {
    std::vector<std::int16_t> tone(3200), halved(1600);
    for (std::size_t i = 0; i < tone.size(); ++i) {
      const double angle = 2 * std::numbers::pi * frequency * static_cast<double>(i) / 16000;
      tone[i] = static_cast<std::int16_t>(std::lround(20000 * std::sin(angle)));
    }
    FxHalfbandDecimator decimator;
    decimator.Run(tone, halved);
    double energy = 0;
    for (std::size_t i = 20; i < halved.size(); ++i) energy += double{1} * halved[i] * halved[i];
    // In decibels relative to the tone that went in, whose mean square is 20000 * 20000 / 2. The
    // 1600 outputs less the 20 skipped while the filter settles leave 1580; the small term keeps
    // the logarithm finite.
    return 10 * std::log10(energy / (1580 * 20000.0 * 20000.0 / 2) + 1e-12);
  };
  for (const double low : {200.0, 1000.0, 2900.0, 3400.0}) EXPECT_NEAR(levelOf(low), 0, 1) << low;
  // Above 4000 Hz a tone would fold back into the halved audio: 5000 Hz would turn up at 3000 Hz.
  for (const double high : {5000.0, 6100.0, 7700.0}) EXPECT_LT(levelOf(high), -40) << high;
}

}  // namespace
}  // namespace tessal
