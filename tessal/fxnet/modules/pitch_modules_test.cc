// The modules that search for the pitch, alone and one after the other.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <limits>
#include <numbers>
#include <random>
#include <vector>

#include "tessal/fxnet/modules/fx_pitch_candidates.h"
#include "tessal/fxnet/modules/fx_pitch_contour.h"
#include "tessal/fxnet/modules/fx_pitch_tracker.h"
#include "tessal/fxnet/modules/fx_relative_pitch.h"
#include "tessal/platform/error.h"
#include "tessal/testing/module_harness.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using testing::ModuleHarness;
using Candidates = std::vector<PitchCandidate>;

// Values are Q25, so 1.0 is 2 to the power of 25. A value divided by this is the argument for
// std::exp that gives the share that repeats.
constexpr double kOne = 33554432;  // 1.0 as a logarithm

// Builds the layout that CandidatesOf reads: the count, then lag and value of each candidate.
// {{50, -100000}} becomes 1, 50, 4294867296, the last being the two's complement of the value. The
// order is kept, so the caller must put the best candidate first.
std::vector<std::uint32_t> MakeFrame(const Candidates& candidates) {
  std::vector<std::uint32_t> frame = {static_cast<std::uint32_t>(candidates.size())};
  for (const PitchCandidate& candidate : candidates) {
    frame.push_back(candidate.lag);
    frame.push_back(static_cast<std::uint32_t>(candidate.value));
  }
  return frame;
}

// At 16000 Hz the modules get every second sample.
double SamplesPerSecond(FxRate rate) { return rate == FxRate::Hz11000 ? 11000 : 8000; }

// Pulses through two resonances, whose distance follows `pitchAt` (seconds), with some noise.
std::vector<std::int16_t> MakeVowel(double hz, double seconds,
                                    const std::function<double(double)>& pitchAt) {
  std::mt19937 random(testing::Seed(12));
  std::normal_distribution<double> noise(0, 30);
  double phase = 0;
  double state[2][2] = {};
  std::vector<std::int16_t> samples;
  for (std::size_t i = 0; i < static_cast<std::size_t>(seconds * hz); ++i) {
    // The phase counts periods. At 8000 Hz a pitch of 75 adds 0.009375 per sample, so a pulse
    // comes after 106 or 107 samples.
    phase += pitchAt(static_cast<double>(i) / hz) / hz;
    double value = phase >= 1 ? 1 : 0;
    // Taking off 1 instead of setting 0 keeps the fraction, so periods that are no whole number of
    // samples are still right on average.
    if (phase >= 1) phase -= 1;
    for (std::size_t k = 0; k < 2; ++k) {
      const double pole = std::exp(-std::numbers::pi * 90 / hz);
      const double angle = 2 * std::numbers::pi * (k == 0 ? 650 : 1100) / hz;
      const double next =
          value + 2 * pole * std::cos(angle) * state[k][0] - pole * pole * state[k][1];
      // The exchange moves the last output to the place of the one before it. The second resonance
      // then filters what the first one gives.
      state[k][1] = std::exchange(state[k][0], next);
      value = next;
    }
    samples.push_back(static_cast<std::int16_t>(500 * value + noise(random)));
  }
  return samples;
}

// The sound repeats exactly after 50 samples. At 11000 Hz periods from 22 to 158 samples are
// searched, so 50, 100 and 150 all fit. Hence at least three candidates are expected, and the best
// may be any multiple of 50.
TEST(FxPitchCandidatesTest, TheBestCandidateIsThePeriod) {
  std::vector<std::int16_t> sound(1100);
  for (std::size_t i = 0; i < sound.size(); ++i) {
    sound[i] = static_cast<std::int16_t>(i % 50 < 8 ? 32767 - 4000 * (i % 50) : 0);
  }
  // Each run has its own module, so nothing carries over between the cases. It returns the
  // candidates of the last of ten frames, when the window has long been full.
  const auto run = [&sound](std::optional<FxPitchCandidates::Reader> reader, std::uint8_t speech) {
    FxPitchCandidates module(FxRate::Hz11000);
    ModuleHarness harness(module);
    if (reader) module.AddReader(*reader);
    std::vector<std::uint32_t> frame;
    for (std::size_t i = 0; i < sound.size(); i += 110) {
      harness.Push<std::int16_t>(0, std::span<const std::int16_t>(sound).subspan(i, 110));
      harness.Push<std::uint8_t>(1, {speech});
      harness.Run();
      frame = harness.Read<std::uint32_t>(0);
      // The window and the longest period don't fit in less than three frames.
      EXPECT_TRUE(i >= 220 || frame.at(0) == 0);
    }
    return frame;
  };
  // 138 is kPitchSpeech, the lowest probability that still counts as speech.
  const std::vector<std::uint32_t> frame = run(FxPitchCandidates::Reader::Tracker, 138);
  const auto candidates = CandidatesOf(frame.data());
  ASSERT_GE(candidates.size(), 3u);
  EXPECT_EQ(candidates[0].lag % 50, 0u);
  EXPECT_NEAR(candidates[0].value / kOne, 0, 0.01);
  EXPECT_TRUE(std::ranges::is_sorted(candidates, std::greater(), &PitchCandidate::value));

  // One below the limit the tracker gets no candidates, while the contour gets them even at 0.
  // Without a reader there are none, however sure the speech is.
  EXPECT_EQ(run(FxPitchCandidates::Reader::Tracker, 137)[0], 0u);
  EXPECT_GE(run(FxPitchCandidates::Reader::Contour, 0)[0], 3u);
  EXPECT_EQ(run(std::nullopt, 255)[0], 0u);
}

// Runs a module over frames of candidates until it is empty, and returns its output.
template <class T>
std::vector<std::vector<T>> RunAll(FxModule& module,
                                   const std::vector<std::vector<std::uint32_t>>& frames,
                                   std::int16_t clearness = 2000, std::uint8_t speech = 255) {
  ModuleHarness harness(module);
  // The 20 extra rounds push nothing. They let a module that looks ahead hand out the frames it
  // still holds.
  for (std::size_t i = 0; i < frames.size() + 20; ++i) {
    if (i < frames.size()) {
      harness.Push<std::uint32_t>(0, frames[i]);
      if (module.nbrInputs() > 1) {
        harness.Push<std::int16_t>(1, {clearness});
        harness.Push<std::uint8_t>(2, {speech});
      }
    }
    // The end is announced before the last frame is run, so the module meets both in the same
    // round. With no frames at all this would never be true, so callers must pass at least one.
    if (i + 1 == frames.size()) harness.End();
    harness.Run();
  }
  std::vector<std::vector<T>> outputs;
  for (auto output = harness.Read<T>(0); !output.empty(); output = harness.Read<T>(0)) {
    outputs.push_back(output);
  }
  EXPECT_TRUE(harness.HasEnded(0));
  return outputs;
}

// A voice that glides from 75 to 350 Hz.
TEST(FxPitchModulesTest, FollowAGlidingVoice) {
  constexpr double kSeconds = 6;
  // The pitch grows by the same factor in equal times, so it passes 162 Hz, the geometric mean,
  // after 3 seconds.
  const auto pitchAt = [](double time) { return 75 * std::pow(350 / 75.0, time / kSeconds); };
  for (const FxRate rate : {FxRate::Hz8000, FxRate::Hz11000, FxRate::Hz16000}) {
    const double hz = SamplesPerSecond(rate);
    const std::vector<std::int16_t> sound = MakeVowel(hz, kSeconds, pitchAt);
    FxPitchCandidates candidates(rate);
    ModuleHarness harness(candidates);
    candidates.AddReader(FxPitchCandidates::Reader::Tracker);
    candidates.AddReader(FxPitchCandidates::Reader::Contour);
    // The size is in bytes, and a sample has two.
    const std::size_t frameSize = candidates.GetInputSize(0) / 2;
    std::vector<std::vector<std::uint32_t>> frames;
    for (std::size_t i = 0; i + frameSize <= sound.size(); i += frameSize) {
      harness.Push<std::int16_t>(0, std::span<const std::int16_t>(sound).subspan(i, frameSize));
      harness.Push<std::uint8_t>(1, {255});
      harness.Run();
      frames.push_back(harness.Read<std::uint32_t>(0));
    }
    // Both modules read the same frames, so their outputs can be compared with the same pitch at
    // the same index.
    FxPitchTracker tracker(rate);
    FxPitchContour contour(rate);
    const auto tracked = RunAll<std::uint8_t>(tracker, frames);
    const auto fitted = RunAll<std::uint32_t>(contour, frames);
    ASSERT_EQ(tracked.size(), frames.size());
    ASSERT_EQ(fitted.size(), frames.size());
    double nbrFitted = 0;
    // Ten frames at either end are left out: the first have no candidates yet, and at the end the
    // contour lacks the frames that should follow.
    for (std::size_t i = 10; i + 10 < frames.size(); ++i) {
      // The middle of the two windows that were compared.
      const double end = static_cast<double>((i + 1) * frameSize) / hz;
      // The windows lie one period apart, so their middle is half a period earlier than that of
      // the later one. At 100 Hz this looks 0.0055 + 0.005 = 0.0105 seconds back.
      const double pitch = pitchAt(end - 0.0055 - 0.5 / pitchAt(end));
      // The tracker's byte counts steps of 2 Hz, which is why 1 Hz is added to the tolerance. The
      // contour below counts steps of 1/64 Hz.
      EXPECT_NEAR(tracked[i][0] * 2, pitch, 0.03 * pitch + 1) << hz << ' ' << i;
      EXPECT_GE(tracked[i][1], 126) << i;  // it rises
      if (fitted[i][0] == 0) continue;
      ++nbrFitted;
      EXPECT_NEAR(fitted[i][0] / 64.0, pitch, 0.03 * pitch) << hz << ' ' << i;
    }
    // The twenty frames left out above still count in the divisor. Of 600 frames at most 580 could
    // be fitted, and 541 must be.
    EXPECT_GT(nbrFitted / static_cast<double>(frames.size()), 0.9) << hz;
  }
}

// A smooth period of 40 to 80 samples, hidden among others.
std::vector<Candidates> MakeLattice(std::size_t nbrFrames, std::size_t nbrOthers,
                                    std::mt19937& random) {
  std::vector<Candidates> lattice;
  double lag = 45 + random() % 30;
  // The factor per frame lies between 0.983 and 1.017. Even after the 12 steps of the longest
  // lattice the lag stays within the 16 to 115 samples allowed at 8000 Hz.
  const double change = 1 + (static_cast<double>(random() % 100) - 50) / 3000;
  for (std::size_t i = 0; i < nbrFrames; ++i) {
    const auto makeValue = [&random](std::uint32_t least) {
      return -static_cast<std::int32_t>(random() % 8000000 + least);
    };
    // The smooth period is at best -1000000, a share of 0.97, while the others reach 0. So it is
    // often not the best of its frame, and only the path as a whole can reveal it. Braces are
    // evaluated from left to right, which fixes the order of the random draws.
    Candidates frame = {{static_cast<std::uint32_t>(std::lround(lag)), makeValue(1000000)}};
    for (std::size_t k = 0; k < nbrOthers; ++k) {
      frame.push_back({20 + static_cast<std::uint32_t>(random() % 90), makeValue(0)});
    }
    // Frames must have the best candidate first, and the tests below also take candidates[0] for
    // it.
    std::ranges::sort(frame, std::greater(), &PitchCandidate::value);
    lattice.push_back(frame);
    lag *= change;
  }
  return lattice;
}

// Calls `visit` with every way to choose one of `nbrOf(i)` things for each i below `size`.
void ForEachPath(std::size_t size, const std::function<std::size_t(std::size_t)>& nbrOf,
                 const std::function<void(const std::vector<std::size_t>&)>& visit) {
  // Counts like an odometer whose first digit turns fastest: a digit that reaches its limit goes
  // back to 0 and carries to the next. When the carry leaves the last digit, all ways have been
  // visited. Each nbrOf(i) must be at least 1.
  std::vector<std::size_t> path(size);
  for (;;) {
    visit(path);
    std::size_t i = 0;
    while (i < size && ++path[i] == nbrOf(i)) path[i++] = 0;
    if (i == size) return;
  }
}

// Costs as the textbook has them, in units of 1.0 = 32768.
double CostOf(const PitchCandidate& candidate) {
  // The same cost as PitchCost with the weight for 8000 Hz, but without rounding. Lag 50 with
  // value 0 costs 2 - (1 - 8550 / 65536) = 1.13, where the integers give 37043 / 32768.
  return 2 - (1 - candidate.lag * 171 / 65536.0) * std::exp(candidate.value / kOne);
}

// The first output is that of the best path through the eight frames known by then.
TEST(FxPitchTrackerTest, FindsTheBestOfAllPaths) {
  // What no pitch costs beside the best candidate, by how clear the sound is.
  constexpr std::pair<std::int16_t, double> kCosts[] = {{-1000, 1.3}, {499, 1.3},  {500, 1.2},
                                                        {1499, 1.1},  {1999, 1.0}, {2000, 0.9},
                                                        {2999, 0.9},  {3000, 0.8}, {9000, 0.8}};
  std::mt19937 random(testing::Seed(13));
  int nbrVoiced = 0;
  for (int trial = 0; trial < 60; ++trial) {
    std::vector<Candidates> lattice = MakeLattice(8, 2, random);
    // Down to voices so weak that no pitch costs less.
    const auto weaker = static_cast<std::int32_t>(random() % 33000000);
    for (Candidates& candidates : lattice) {
      // All values drop by the same amount, so the frames stay sorted.
      for (PitchCandidate& candidate : candidates) candidate.value -= weaker;
    }
    std::vector<std::vector<std::uint32_t>> frames;
    for (const Candidates& candidates : lattice) frames.push_back(MakeFrame(candidates));
    FxPitchTracker tracker(FxRate::Hz8000);
    const auto& [clearness, unvoicedCost] =
        kCosts[static_cast<std::size_t>(trial) % std::size(kCosts)];
    const auto output = RunAll<std::uint8_t>(tracker, frames, clearness, 138);
    // The same tracker is used again, so it must forget the first run. With the probability one
    // below the limit, even strong candidates must give no pitch.
    tracker.Restart();
    EXPECT_EQ(RunAll<std::uint8_t>(tracker, frames, clearness, 137)[0][0], 0) << "no speech";

    // `second` is the least cost among paths that begin with another lag than the best one. Paths
    // that differ only later give the same first output and don't make it doubtful.
    double least = std::numeric_limits<double>::max(), second = least;
    std::uint32_t first = 0;
    // Choice 0 is no pitch, 1 to 3 are the candidates: 65536 paths in each trial.
    ForEachPath(
        8, [](std::size_t) { return 4; },
        [&](const std::vector<std::size_t>& path) {
          double cost = 0;
          for (std::size_t i = 0; i < path.size(); ++i) {
            const Candidates& candidates = lattice[i];
            const bool isVoiced = path[i] > 0;
            // No pitch costs more the stronger the best candidate is. With an unvoiced cost of 0.9
            // and a share of 1 it costs 1.9, against 1.13 for lag 50. With a share of 0.5 it costs
            // 1.4, against 1.57, and wins.
            cost += isVoiced ? CostOf(candidates[path[i] - 1])
                             : std::min(std::exp(candidates[0].value / kOne) + unvoicedCost, 2.0);
            if (i == 0) continue;
            const bool wasVoiced = path[i - 1] > 0;
            if (isVoiced != wasVoiced) cost += 0.5;
            if (isVoiced && wasVoiced) {
              // The factor double{1} prevents an integer division, which would turn 50 / 51 into
              // 0.
              cost += std::abs(std::log(double{1} * candidates[path[i] - 1].lag /
                                        lattice[i - 1][path[i - 1] - 1].lag));
            }
          }
          const std::uint32_t lag = path[0] > 0 ? lattice[0][path[0] - 1].lag : 0;
          if (cost < least) {
            if (lag != first) second = least;
            least = cost;
            first = lag;
          } else if (lag != first) {
            second = std::min(second, cost);
          }
        });
    if (second - least < 0.01) continue;  // the modules round
    // The pitch in 1/64 Hz, rounded to steps of 2 Hz: lag 50 gives 10240, and (10240 + 64) / 128 =
    // 80, which is 160 Hz.
    EXPECT_EQ(output[0][0], first == 0 ? 0 : (8000 * 64 / first + 64) / 128) << trial;
    nbrVoiced += first != 0;
  }
  // Both outcomes must occur often enough, or the trials would test only one side of the choice.
  EXPECT_GT(nbrVoiced, 20);
  EXPECT_LT(nbrVoiced, 55);
}

// The pitch of a frame in the middle of a block lies on the parabola through the best path.
TEST(FxPitchContourTest, FitsTheBestOfAllPaths) {
  std::mt19937 random(testing::Seed(14));
  int nbrPitches = 0;
  for (int trial = 0; trial < 200; ++trial) {
    const std::vector<Candidates> lattice = MakeLattice(13, 2, random);
    std::vector<std::vector<std::uint32_t>> frames;
    for (const Candidates& candidates : lattice) frames.push_back(MakeFrame(candidates));
    FxPitchContour contour(FxRate::Hz8000);
    const auto output = RunAll<std::uint32_t>(contour, frames);
    ASSERT_EQ(output.size(), 13u);
    const std::vector<std::uint32_t>& middle = output[6];  // of the block 3 to 9
    // The contour may decide that a block has no pitch. Such trials are skipped, and the count at
    // the end makes sure that enough remain.
    if (middle[2] == 0) continue;

    double least = std::numeric_limits<double>::max(), second = least, pitch = 0, slope = 0;
    ForEachPath(
        7, [](std::size_t) { return 3; },
        [&](const std::vector<std::size_t>& path) {
          double cost = 0, y = 0, ty = 0, tty = 0;
          for (std::size_t i = 0; i < path.size(); ++i) {
            const Candidates& candidates = lattice[3 + i];
            const std::uint32_t lag = candidates[path[i]].lag;
            cost += CostOf(candidates[path[i]]);
            for (const PitchCandidate& other : candidates) {
              // A candidate near twice the lag supports it and takes 0.2 off, once per frame. For
              // lag 50 that is 97.5 to 102.5; above 83 the 3 percent are the wider limit. No lag
              // here is short enough to count as its own double.
              const bool isDouble = std::abs(2.0 * lag - other.lag) <= std::max(2.5, 0.03 * lag);
              if (!isDouble) continue;
              cost -= 0.2;
              break;
            }
            if (i > 0) {
              // Jumps cost 2.5 times as much as in the tracker, and there is no way around them
              // through frames without pitch.
              cost += 2.5 * std::abs(std::log(double{1} * lag / lattice[2 + i][path[i - 1]].lag));
            }
            const double t = static_cast<double>(i) - 3;
            y += lag;
            ty += t * lag;
            tty += t * t * lag;
          }
          // Must come before `least` changes: if this path is the new best, the old best becomes
          // the second. Otherwise the path itself may be the second.
          second = std::min(second, std::max(cost, least));
          if (cost >= least) return;
          least = cost;
          // The least squares parabola at its middle. A constant lag of 50 gives y = 350 and tty =
          // 1400, so (2450 - 1400) / 21 = 50.
          const double fitted = (7 * y - tty) / 21;  // of seven points, at t = 0
          pitch = 8000 / fitted;
          // ty / 28 is the change of the lag per frame. A growing lag is a falling pitch, hence
          // the minus: 0.5 samples per frame at lag 50 give 128 - 15.94, about 112.
          slope = 128 - 1594 * ty / 28 / fitted;
        });
    if (second - least < 0.01) continue;  // the modules round
    EXPECT_NEAR(middle[0] / 64.0, pitch, 0.002 * pitch) << trial;
    EXPECT_NEAR(middle[1], std::clamp(slope, 0.0, 255.0), 1.5) << trial;
    ++nbrPitches;
  }
  EXPECT_GT(nbrPitches, 50);
}

TEST(FxPitchModulesTest, EndEarlyOrFillUpTheBegin) {
  const std::vector<std::vector<std::uint32_t>> frames(20, MakeFrame({{50, -100000}}));
  for (const bool hasPlaceholders : {false, true}) {
    FxPitchTracker tracker(FxRate::Hz8000);
    FxPitchContour contour(FxRate::Hz8000);
    // Placeholders fill the outputs at the begin, for which the module has not yet seen enough
    // frames. The number of outputs stays 20, so the real ones come later and fewer of them fit.
    tracker.SetPlaceholders(hasPlaceholders);
    contour.SetPlaceholders(hasPlaceholders);
    const auto tracked = RunAll<std::uint8_t>(tracker, frames);
    const auto fitted = RunAll<std::uint32_t>(contour, frames);
    ASSERT_EQ(tracked.size(), 20u);
    ASSERT_EQ(fitted.size(), 20u);
    // 160 Hz, but for rounding; the last ones that come without new frames have no pitch in the
    // contour.
    const std::vector<std::uint32_t> pitch = {64 * 160 - 5, 128, 1}, none = {0, 128, 0};
    const std::vector<std::uint32_t> placeholder = {0xffffffff, 0xffffffff, 0};
    using Bytes = std::vector<std::uint8_t>;
    EXPECT_EQ(tracked[0], hasPlaceholders ? (Bytes{255, 255}) : (Bytes{80, 128}));
    EXPECT_EQ(tracked[19], (Bytes{80, 128}));
    EXPECT_EQ(fitted[5], hasPlaceholders ? placeholder : pitch);
    EXPECT_EQ(fitted[13], pitch);
    EXPECT_EQ(fitted[14], hasPlaceholders ? pitch : none);

    tracker.Restart();
    contour.Restart();
    // The limit counts outputs, and placeholders are among them: six come in both cases, although
    // 20 frames are pushed.
    tracker.EndBefore(6);
    contour.EndBefore(6);
    EXPECT_EQ(RunAll<std::uint8_t>(tracker, frames).size(), 6u);
    EXPECT_EQ(RunAll<std::uint32_t>(contour, frames).size(), 6u);
  }
}

class RelativePitch {
 public:
  // Returns the two bytes of a frame whose slope byte is 7.
  std::vector<std::uint8_t> Run(std::uint32_t pitch, std::uint32_t slope = 7) {
    // The three words have the layout of the contour's output.
    harness_.Push<std::uint32_t>(0, {pitch, slope, 0});
    harness_.Run();
    return harness_.Read<std::uint8_t>(0);
  }
  FxRelativePitch module;

 private:
  // Must stay below `module`: members are constructed in the order of their declaration, and the
  // harness takes the module.
  ModuleHarness harness_{module};
};

TEST(FxRelativePitchTest, ComparesWithTheAverage) {
  using Bytes = std::vector<std::uint8_t>;
  RelativePitch relative;
  // No pitch gives 0 and a placeholder stays one. Neither enters the average, so the first real
  // pitch is compared with itself and gives 100.
  EXPECT_EQ(relative.Run(0), (Bytes{0, 7}));
  EXPECT_EQ(relative.Run(0xffffffff, 0xffffffff), (Bytes{255, 255}));
  EXPECT_EQ(relative.Run(12800), (Bytes{100, 7}));
  // The mean of the first frames, then a slow average; the oracle has no integers.
  std::mt19937 random(testing::Seed(15));
  double average = 12800;
  for (int i = 2; i < 500; ++i) {
    const std::uint32_t pitch = 5000 + random() % 20000;
    // The average takes in the new pitch before the comparison. At i = 2, 12800 and then 19200
    // give 44800 / 3 = 14933, so the byte is about 129.
    average = i <= 10 ? (average * i + pitch) / (i + 1) : 0.97 * average + 0.03 * pitch;
    EXPECT_NEAR(relative.Run(pitch)[0], std::min(100 * pitch / average, 250.0), 1.5) << i;
  }
}

TEST(FxRelativePitchTest, AnotherSpeakerBeginsAnew) {
  RelativePitch relative;
  relative.module.SetSpeakerClass(1);
  relative.module.Restart();
  for (int i = 0; i < 300; ++i) relative.Run(6400);
  EXPECT_EQ(relative.Run(6400)[0], 100);
  // In the middle of speech, the average serves until the next begins.
  relative.module.SetSpeakerClass(2);
  EXPECT_EQ(relative.Run(6400)[0], 100);
  relative.module.Restart();
  // A new average has begun. With the old one of 6400 the result would be about 194, since 12800
  // would move it only to 6592.
  EXPECT_EQ(relative.Run(12800)[0], 100);
  relative.module.Restart();
  relative.module.SetSpeakerClass(1);
  EXPECT_EQ(relative.Run(12800)[0], 100);
}

TEST(FxRelativePitchTest, KeepsTheAverageBetweenSessions) {
  RelativePitch first, second;
  // The pitches vary, so the average is none of them and must really be carried over.
  for (int i = 0; i < 300; ++i) first.Run(6400 + 10 * static_cast<std::uint32_t>(i % 7));
  ByteWriter out;
  first.module.SaveState(out);
  EXPECT_EQ(out.size(), 20u);
  ByteReader in(out.bytes(), "Invalid state");
  second.module.LoadState(in);
  EXPECT_EQ(first.Run(7000), second.Run(7000));

  out.Patch<std::uint32_t>(12, 0);  // an average of 0
  ByteReader damaged(out.bytes(), "Invalid state");
  EXPECT_THROW(second.module.LoadState(damaged), DataError);
  // Both modules have had the same frames since loading, so they agree only if the failed load
  // left the state of the second as it was.
  EXPECT_EQ(first.Run(7100), second.Run(7100));
  // A session saved without this module.
  ByteReader nothing({}, "Invalid state");
  second.module.LoadState(nothing);
  // Loading nothing drops the old average near 6430, with which this would be far above 100.
  EXPECT_EQ(second.Run(12800)[0], 100);
}

}  // namespace
}  // namespace tessal
