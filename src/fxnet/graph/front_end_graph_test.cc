/*
 * Feeds spoken phrases, with pauses around them, to a front end at three rates and checks the
 * reported speech events against where the sound itself is loud. A Listener keeps one graph,
 * configured once and used for one phrase after another. Each Listen clears the results of the
 * last, starts the graph, gives it a frame shift of samples per pass, gathers reports and features
 * after each pass, and stops the graph. The expected times are measured from the samples, so they
 * hold for any phrase.
 */
#include "fxnet/graph/front_end_graph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "platform/error.h"
#include "testing/fx_config_builder.h"
#include "testing/test_sound.h"

namespace tessal {
namespace {

using testing::TestSound;
using Kind = FrontEndReport::Kind;

constexpr std::uint32_t kDefaultFeatures = 1u << 5;  // cepstra with their derivatives
constexpr FxRate kRates[] = {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000};

// In samples: 96 at 8000 Hz and 192 at 16000 Hz are both 12 ms, while 110 at 11000 Hz are 10 ms.
std::uint32_t FrameShiftOf(FxRate rate) {
  return rate == FxRate::Hz8000 ? 96 : rate == FxRate::Hz11000 ? 110 : 192;
}

FxNNConfig ModelOf(FxRate rate) {
  FxNNConfig model;
  model.samplingFrequency = HzOf(rate);
  model.frameShift = FrameShiftOf(rate);
  model.noiseMode = model.featureKinds = 1;
  return model;
}

class Listener {
 public:
  FrontEndGraph graph;
  std::vector<FrontEndReport> reports;
  std::vector<std::vector<std::byte>> features;

  explicit Listener(FxRate rate, std::uint32_t mask = kDefaultFeatures)
      : graph(rate, testing::MakeFxConfigData({.rate = rate})), rate_(rate) {
    graph.Configure(MakeRef<FxNNDescriptor>(std::pmr::get_default_resource(), ModelOf(rate)));
    graph.SelectOutputs(mask, {});
    EndpointSettings settings;
    settings.isOn = true;
    // Well below the 1500 ms of pause that the test puts behind a phrase, so the end can be
    // noticed before the samples run out.
    settings.endSilenceMs = 500;
    graph.SetEndpointing(settings);
  }

  // An utterance; ends before the sound does when speech does.
  void Listen(std::span<const std::int16_t> samples) {
    reports.clear();
    features.clear();
    const std::uint32_t shift = FrameShiftOf(rate_);
    graph.Start();
    bool isGoingOn = true;
    for (std::size_t at = 0; isGoingOn; at += shift) {
      // A rest shorter than a shift is never fed: of 1000 samples at 16000 Hz, five frames take
      // 960 and the last 40 are left out.
      const bool hasFrame = at + shift <= samples.size();
      if (hasFrame) {
        std::memcpy(graph.Append(HostInput::Samples), &samples[at], 2 * shift);
      } else {
        graph.MarkEnded();
      }
      // Run stands first so that `||` can't skip it. Once the samples are used up, passes go on
      // for as long as Run returns true, which lets frames still held in the graph come out.
      isGoingOn = graph.Run() || hasFrame;
      for (const FrontEndReport& report : graph.reports()) {
        // Silence is reported from time to time, so the number of such reports would depend on the
        // length of the pauses; the test counts the others.
        if (report.kind != Kind::Silence) reports.push_back(report);
      }
      // A pulled frame is good only until the next call, hence the copy.
      while (const std::byte* const frame = graph.Pull(HostOutput::Features)) {
        features.emplace_back(frame, frame + graph.GetFeatureBytes());
      }
      if (graph.HasEnded(HostOutput::Features)) isGoingOn = false;
    }
    graph.Stop();
  }

  // Frame 50 at 16000 Hz gives 50 * 192 / 16000 = 0.6 s.
  double SecondsOf(std::uint32_t frame) const {
    return static_cast<double>(frame) * FrameShiftOf(rate_) / HzOf(rate_);
  }

 private:
  // Declared after `graph` and so initialised after it; the constructor must hand its parameter to
  // the graph, not this member.
  const FxRate rate_;
};

// Where something louder than a tenth of the loudest sample begins and ends, in seconds.
std::pair<double, double> FindSound(const TestSound& sound) {
  const auto loudness = [](std::int16_t sample) { return std::abs(int{sample}); };
  // Needs at least one sample, as the maximum of an empty range is undefined.
  const int most = loudness(std::ranges::max(sound.samples(), {}, loudness));
  const auto isLoud = [&](std::int16_t sample) { return loudness(sample) > most / 10; };
  const auto samples = sound.samples();
  const auto first = std::ranges::find_if(samples, isLoud) - samples.begin();
  // One past the last loud sample: if that has index 3, the result is 4.
  const auto last = samples.rend() - std::find_if(samples.rbegin(), samples.rend(), isLoud);
  const double hz = sound.samplingFrequency();
  return {static_cast<double>(first) / hz, static_cast<double>(last) / hz};
}

TEST(FrontEndGraphTest, FindsPhrasesAndMakesFeatures) {
  for (const FxRate rate : kRates) {
    Listener listener(rate);
    for (std::size_t phrase = 0; phrase < testing::GetSpokenPhrases().size(); phrase += 5) {
      SCOPED_TRACE(std::to_string(HzOf(rate)) +
                   " Hz: " + std::string(testing::GetSpokenPhrases()[phrase].text));
      TestSound sound(HzOf(rate), 7);
      sound.Pause(700);
      sound.Phrase(phrase);
      sound.Pause(1500);
      listener.Listen(sound.samples());
      std::vector<FrontEndReport> reports = listener.reports;
      std::erase_if(reports, [](const auto& report) { return report.kind == Kind::SpeechResumed; });
      // Stops here on any other count, since the lines below index up to 3.
      ASSERT_EQ(reports.size(), 4u);
      const auto [begin, end] = FindSound(sound);
      EXPECT_EQ(reports[0].kind, Kind::SpeechStarted);
      // Allows a begin from 0.2 s before the loud part to 0.04 s after its start.
      EXPECT_NEAR(listener.SecondsOf(reports[0].frame), begin - 0.08, 0.12);
      EXPECT_EQ(reports[1].kind, Kind::SpeechConfirmed);
      EXPECT_EQ(reports[2].kind, Kind::EndDecided);
      EXPECT_EQ(reports[3].kind, Kind::SpeechEnded);
      // From 0.1 s before the loud part ends to 0.3 s after.
      EXPECT_NEAR(listener.SecondsOf(reports[3].frame), end + 0.1, 0.2);
      // They begin where speech does, and go on until its end is noticed.
      EXPECT_GE(listener.features.size(), reports[3].frame - reports[0].frame);
    }
  }
}

}  // namespace
}  // namespace tessal
