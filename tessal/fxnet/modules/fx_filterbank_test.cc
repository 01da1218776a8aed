/*
 * Checks the way from samples to logarithmic bands against floating point, then the tables of the
 * bands, then the noise that FxSpectrum adds. In the first test each module has its own harness,
 * and outputs are read and pushed on by hand, so each result has to be matched with the samples it
 * came from. The tests of the tables run no module and look only at what GetBands returns.
 */
#include "tessal/fxnet/modules/fx_filterbank.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "tessal/authoring/fx_config_builder.h"
#include "tessal/fxnet/modules/fx_analysis_window.h"
#include "tessal/fxnet/modules/fx_spectrum.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/plain_bands.h"
#include "tessal/testing/test_sound.h"

namespace tessal {
namespace {

constexpr double kOne = 1 << 25;

// From samples to bands, beside the same in floating point: no scaled blocks, no fast transform.
TEST(FxFilterbankTest, BandsOfSpeechAreThoseOfTheRealTransform) {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    const FxConfigData data = authoring::MakeFxConfigData({.rate = rate});
    FxAnalysisWindow window(rate, data.window);
    FxSpectrum spectrum(rate);
    FxFilterbank filterbank(rate, FxFilterbank::Outputs::Three);
    testing::ModuleHarness first(window), second(spectrum), third(filterbank);
    const std::size_t shift = FactsOf(rate).frameShift;
    // What a window has beyond the shift is split evenly between the samples before and after.
    const std::size_t context = (FactsOf(rate).windowSize - shift) / 2;
    window.SetFrameShift(static_cast<std::uint32_t>(shift));

    testing::TestSound sound(HzOf(rate), 3);
    sound.Vowel(400, 110, 200);
    sound.Phrase(16);
    const double tone = 2 * std::numbers::pi * 1000 / HzOf(rate);
    std::vector<std::int16_t> samples(sound.samples().begin(), sound.samples().end());
    // Twenty shifts of a loud pure tone, which puts most of its energy into few bands.
    for (std::size_t i = 0; i < 20 * shift; ++i) {
      samples.push_back(static_cast<std::int16_t>(20000 * std::sin(tone * static_cast<double>(i))));
    }
    std::size_t nbrCompared = 0, nbrRough = 0;
    for (std::size_t frame = 0; (frame + 1) * shift <= samples.size(); ++frame) {
      // The layout changes with each frame, so all of them are tried at each rate, and so is
      // switching between frames.
      const std::size_t layout = frame % kNbrBandLayouts;
      first.Push<std::int16_t>(0, std::span(samples).subspan(frame * shift, shift));
      first.Push<std::uint8_t>(1, {0});
      first.Run();
      // A segment needs samples from after it, so it comes out one frame late. For frame 1, begin
      // would be -context, which wraps because it is unsigned.
      if (frame < 2) continue;
      const std::size_t begin = (frame - 1) * shift - context;  // of the segment that came out
      while (true) {
        const std::vector<std::int32_t> segment = first.Read<std::int32_t>(0);
        if (segment.empty()) break;
        second.Push<std::int32_t>(0, std::span<const std::int32_t>(segment));
        second.Run();
      }
      // Reading until nothing is left keeps the newest spectrum. Older ones, as from the frames
      // skipped above, are passed over.
      std::vector<std::int32_t> powers, next;
      while (!(next = second.Read<std::int32_t>(0)).empty()) powers = next;
      filterbank.SetLayout(layout);
      third.Push<std::int32_t>(0, std::span<const std::int32_t>(powers));
      third.Run();
      const std::vector<std::int32_t> bands = third.Read<std::int32_t>(0);
      EXPECT_EQ(third.Read<std::uint8_t>(1).at(0), layout);
      const std::int32_t total = third.Read<std::int32_t>(2).at(0);

      std::vector<double> expected;
      double expectedTotal = 0;
      for (const double energy :
           testing::FindBandEnergies(rate, layout, *data.window, &samples[begin])) {
        expected.push_back(std::log(energy));
        expectedTotal += energy;
      }
      const double loudest = std::ranges::max(expected);
      ASSERT_EQ(bands.size(), expected.size());
      for (std::size_t c = 0; c < expected.size(); ++c) {
        if (expected[c] < loudest - 2 * std::numbers::ln10) continue;  // 20 dB below
        // 0.2 in a natural logarithm is about 0.9 dB of energy. Errors above 0.1, about 0.4 dB,
        // are let through here but counted, and few of them are allowed at the end.
        ASSERT_NEAR(bands[c] / kOne, expected[c], 0.2) << HzOf(rate) << ' ' << frame << ' ' << c;
        nbrRough += std::abs(bands[c] / kOne - expected[c]) > 0.1;
        ++nbrCompared;
      }
      ASSERT_NEAR(total / kOne, std::log(expectedTotal), 0.1) << frame;
    }
    // Without this the test would pass even if nearly all bands were skipped as too quiet.
    EXPECT_GT(nbrCompared, 500u);
    EXPECT_LE(nbrRough, 3u);
  }
}

// The weights of a channel must leave room for powers of 24 bits.
TEST(BandLayoutTest, BandsFitTheSpectrumAndTheirSums) {
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    for (std::size_t layout = 0; layout < kNbrBandLayouts; ++layout) {
      std::uint32_t lastStart = 0;
      for (const Band& band : GetBands(rate, layout)) {
        std::uint32_t sum = 0;
        for (const std::uint16_t weight : band.weights) sum += weight;
        // 256 * (2^24 - 1) is 2^32 - 256, so the sums of SumBands fit 32 bits. The first band
        // checked by its weights below is right at the limit: 9 + 141 + 105 + 1 = 256.
        EXPECT_LE(sum, 256u);
        // Bands that reach the end of the spectrum may weigh less. An empty band has a sum of 0,
        // so it passes only if it starts at kSpectrumSize.
        if (band.start + band.weights.size() < kSpectrumSize) {
          EXPECT_GE(sum >> band.shift, 20u);  // else quiet speech would not count as speech
        }
        EXPECT_LE(band.start + band.weights.size(), kSpectrumSize);
        EXPECT_GE(band.start, lastStart);
        lastStart = band.start;
      }
    }
  }
}

// What is known of the bands that others use.
TEST(BandLayoutTest, BandsHaveTheirPlaces) {
  struct Places {
    std::size_t first, last;   // values of the spectrum
    std::size_t fewest, most;  // in a band
    bool operator==(const Places&) const = default;
  };
  constexpr Places kPlaces[3][kNbrBandLayouts] = {
      {{9, 118, 4, 17}, {9, 112, 4, 16}, {10, 123, 4, 18}, {12, 128, 3, 18}},
      {{4, 128, 3, 18}, {4, 121, 3, 17}, {4, 128, 3, 17}, {5, 128, 2, 18}},
      {{3, 128, 2, 18}, {3, 128, 2, 21}, {3, 128, 3, 16}, {4, 128, 3, 15}}};
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    for (std::size_t layout = 0; layout < kNbrBandLayouts; ++layout) {
      // The smallest values start at the top and the largest at 0, so that the first band that is
      // not empty replaces them.
      Places places{kSpectrumSize, 0, kSpectrumSize, 0};
      std::size_t nbrEmpty = 0;
      for (const Band& band : GetBands(rate, layout)) {
        const std::size_t size = band.weights.size();
        // An empty band has no last value and would make fewest 0, so it is only counted.
        if (size == 0) {
          ++nbrEmpty;
          continue;
        }
        places.first = std::min<std::size_t>(places.first, band.start);
        places.last = std::max(places.last, band.start + size - 1);
        places.fewest = std::min(places.fewest, size);
        places.most = std::max(places.most, size);
      }
      EXPECT_EQ(places, kPlaces[static_cast<std::size_t>(rate)][layout]) << HzOf(rate) << layout;
      EXPECT_EQ(nbrEmpty, rate == FxRate::Hz11000 && layout == 3 ? 1u : 0u);
    }
  }

  // Neighbours overlap: the first band takes the values 4 to 7, the second 5 to 8.
  constexpr std::size_t kStarts[] = {4,  5,  7,  8,  10, 11, 13, 15, 16, 19, 21, 23, 26, 28,  31,
                                     34, 38, 41, 45, 49, 54, 59, 64, 69, 75, 81, 88, 95, 103, 111};
  constexpr std::size_t kSizes[] = {4, 4, 3, 4, 4,  4,  4,  4,  5,  5,  5,  6,  6,  7,  7,
                                    8, 8, 9, 9, 10, 10, 10, 11, 12, 13, 14, 15, 16, 16, 18};
  const std::span<const Band> bands = GetBands(FxRate::Hz11000, 0);
  for (std::size_t i = 0; i < bands.size(); ++i) {
    EXPECT_EQ(bands[i].start, kStarts[i]);
    EXPECT_EQ(bands[i].weights.size(), kSizes[i]);
    // The filterbank shifts its sums right by this: band 0 is divided by 8, bands 1 to 10 by 4,
    // bands 11 to 20 by 2 and the rest by 1.
    EXPECT_EQ(bands[i].shift, i == 0 ? 3 : i <= 10 ? 2 : i <= 20 ? 1 : 0);
  }
  EXPECT_EQ(bands[0].weights, (std::vector<std::uint16_t>{9, 141, 105, 1}));
  EXPECT_EQ(bands[1].weights, (std::vector<std::uint16_t>{1, 52, 75, 9}));
  EXPECT_EQ(bands[2].weights, (std::vector<std::uint16_t>{29, 86, 32}));
}

// The order of the runs matters, as one spectrum serves them all: Restart begins an utterance, and
// its noise depends on how loud the one before was.
TEST(FxSpectrumTest, AddsNoiseAsLoudAsTheLastUtteranceMakesItSeemRight) {
  for (const std::uint32_t mode : {2u, 3u}) {
    FxSpectrum spectrum(FxRate::Hz16000);
    testing::ModuleHarness harness(spectrum);
    spectrum.SetNoiseMode(mode);
    spectrum.Restart();
    const auto run = [&](std::int32_t level) {
      std::vector<std::int32_t> frame(256);
      for (std::size_t i = 0; i < frame.size(); ++i) {
        frame[i] =
            static_cast<std::int32_t>(level * 32768.0 * std::sin(static_cast<double>(i) * 0.7));
      }
      harness.Push<std::int32_t>(0, std::span<const std::int32_t>(frame));
      harness.Run();
      const std::vector<std::int32_t> out = harness.Read<std::int32_t>(0);
      double total = 0;
      for (std::size_t k = 1; k < out.size(); ++k) total += static_cast<std::uint32_t>(out[k]);
      // The first word holds the exponent of the powers. Without any power this would be minus
      // infinity, so a quiet frame above 0 dB shows that noise was added.
      return std::log10(std::ldexp(total, static_cast<std::int16_t>(out[0]))) * 10;
    };
    const double quiet = run(0);
    const double loud = run(10000);
    EXPECT_GT(quiet, 0) << mode;
    // A loud frame hides the noise, also when the shift that this takes is longer than a word.
    EXPECT_NEAR(run(20000) - loud, 20 * std::log10(2), 0.1) << mode;
    EXPECT_LT(quiet, loud - 20) << mode;
    // After a quiet utterance the noise is quieter.
    spectrum.Restart();
    // The utterance before this one had the loud frames. The next one follows a single silent
    // frame, so its noise has to be more than 10 dB lower.
    const double afterLoud = run(0);
    spectrum.Restart();
    EXPECT_LT(run(0), afterLoud - 10) << mode;
  }
}

}  // namespace
}  // namespace tessal
