/*
 * Builds test signals as vectors of doubles and appends them to one buffer of 16-bit samples. Each
 * generator shapes its own values and hands them to Append, which scales them, lays noise under
 * them and rounds them. Recorded phrases are linked into the program, cut up by a list on first
 * use and resampled to the rate of the sound. The random numbers come from one shared state, so
 * the result depends on the seed and on the order of the calls.
 */
#include "tessal/testing/test_sound.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numbers>

#include "tessal/platform/wrap.h"

// The recordings lie in the program as they are.
#ifdef _WIN32
#define TESSAL_CONSTANT_SECTION ".section .rdata,\"dr\"\n"
#else
#define TESSAL_CONSTANT_SECTION ".section .rodata\n"
#endif
// The zero byte behind the list ends it as a C string, which ReadSpokenPhrases relies on. The
// samples are aligned because they are read in place as 16-bit numbers. The closing `.text` puts
// the assembler back where functions belong.
asm(TESSAL_CONSTANT_SECTION
    ".balign 16\n"
    ".global tessal_spoken_samples\n"
    "tessal_spoken_samples:\n"
    ".incbin \"" TESSAL_SPOKEN_DIR
    "/samples\"\n"
    ".global tessal_spoken_list\n"
    "tessal_spoken_list:\n"
    ".incbin \"" TESSAL_SPOKEN_DIR
    "/list\"\n"
    ".byte 0\n"
    ".text\n");
extern "C" const char tessal_spoken_samples[];
extern "C" const char tessal_spoken_list[];

namespace tessal::testing {
namespace {

constexpr double kPi = std::numbers::pi;

double LevelOf(std::span<const double> values) {
  double sum = 0;
  for (const double value : values) sum += value * value;
  return values.empty() ? 0 : std::sqrt(sum / static_cast<double>(values.size()));
}

// One resonance of the vocal tract.
void Resonate(std::vector<double>& values, double hz, double bandwidth, double samplingFrequency) {
  // The filter feeds back its last two results. A positive bandwidth keeps the radius below 1, so
  // the ringing dies away: 80 Hz at 8000 samples a second gives about 0.969.
  const double radius = std::exp(-kPi * bandwidth / samplingFrequency);
  const double a = 2 * radius * std::cos(2 * kPi * hz / samplingFrequency);
  const double b = -radius * radius;
  double y1 = 0, y2 = 0;
  for (double& value : values) {
    const double y = value + a * y1 + b * y2;
    y2 = std::exchange(y1, y);
    value = y;
  }
}

// A windowed sinc, as steep as it has to be.
std::vector<double> Resample(std::span<const std::int16_t> samples, double from, double to) {
  // As a share of half the old rate. From 22050 to 8000 it is about 0.345, or 3800 Hz, which keeps
  // higher tones from folding back below 4000 Hz.
  const double cutoff = std::min(1.0, 0.95 * to / from);
  constexpr int kReach = 24;
  std::vector<double> result(
      static_cast<std::size_t>(static_cast<double>(samples.size()) * to / from));
  for (std::size_t i = 0; i < result.size(); ++i) {
    const double centre = static_cast<double>(i) * from / to;
    // The 48 inputs around the centre count, fewer at the ends of the recording. `x` stays below
    // 25, where the cosine window reaches 0.
    const auto first = static_cast<std::ptrdiff_t>(centre) - kReach;
    for (std::ptrdiff_t j = std::max<std::ptrdiff_t>(first, 0);
         j < std::min<std::ptrdiff_t>(first + 2 * kReach, std::ssize(samples)); ++j) {
      const double x = centre - static_cast<double>(j);
      // At x = 0 the quotient would be 0 / 0; its limit is the cutoff.
      const double sinc = std::abs(x) < 1e-9 ? cutoff : std::sin(kPi * cutoff * x) / (kPi * x);
      result[i] += samples[static_cast<std::size_t>(j)] * sinc *
                   (0.5 + 0.5 * std::cos(kPi * x / (kReach + 1)));
    }
  }
  return result;
}

std::vector<SpokenPhrase> ReadSpokenPhrases() {
  std::vector<SpokenPhrase> phrases;
  const char* samples = tessal_spoken_samples;
  std::string_view list = tessal_spoken_list;
  while (!list.empty()) {
    const std::string_view line = list.substr(0, list.find('\n'));
    // The last line may lack its newline, so no more is removed than is left.
    list.remove_prefix(std::min(line.size() + 1, list.size()));
    const std::size_t tab = line.find('\t'), secondTab = line.find('\t', tab + 1);
    // A line holds a byte count, a voice and a text, parted by tabs. The number ends at the tab,
    // and the samples lie in the order of the lines, so the counts add up to each place.
    const auto bytes = static_cast<std::size_t>(std::strtoul(line.data(), nullptr, 10));
    phrases.push_back({line.substr(secondTab + 1),
                       line.substr(tab + 1, secondTab - tab - 1),
                       {reinterpret_cast<const std::int16_t*>(samples), bytes / 2}});
    samples += bytes;
  }
  return phrases;
}

}  // namespace

std::span<const SpokenPhrase> GetSpokenPhrases() {
  static const std::vector<SpokenPhrase> phrases = ReadSpokenPhrases();
  return phrases;
}

void TestSound::Append(std::vector<double> values, double level) {
  // A pause moves this too, so ask for the place of a sound before adding the next.
  lastBegin_ = samples_.size();
  const double before = LevelOf(values);
  // Silence has no level to scale from and keeps the factor 1, which also avoids dividing by 0.
  const double factor = level != 0 && before != 0 ? level / before : 1;
  std::normal_distribution<double> noise(0, noise_);
  for (const double value : values) {
    samples_.push_back(
        Saturate<std::int16_t>(std::lround(value * factor + (noise_ != 0 ? noise(random_) : 0))));
  }
}

void TestSound::Noise(std::uint32_t ms, double level) {
  std::vector<double> values(SamplesOf(ms));
  std::normal_distribution<double> noise(0, level);
  for (double& value : values) value = noise(random_);
  Append(std::move(values));
}

void TestSound::Pulses(std::uint32_t ms, double pitch, double level) {
  std::vector<double> values(SamplesOf(ms));
  // The place stays a fraction, so rounding doesn't add up: a pitch of 120 at 8000 puts pulses at
  // 0, 66 and 133.
  for (double at = 0; at < static_cast<double>(values.size()); at += samplingFrequency_ / pitch) {
    values[static_cast<std::size_t>(at)] = level;
  }
  Append(std::move(values));
}

void TestSound::Vowel(std::uint32_t ms, double pitch, double lastPitch, double level) {
  if (lastPitch == 0) lastPitch = pitch;
  std::vector<double> values(SamplesOf(ms));
  double phase = 0;
  for (std::size_t i = 0; i < values.size(); ++i) {
    const double part = static_cast<double>(i) / static_cast<double>(values.size());
    // Summing the pitch sample by sample lets it glide without a jump in the phase.
    phase += (pitch + (lastPitch - pitch) * part) / samplingFrequency_;
    phase -= std::floor(phase);
    // The airstream swells, then is cut off.
    values[i] = phase < 0.6 ? phase * phase * (0.6 - phase) : 0;
  }
  double before = 0;
  for (double& value : values) value -= std::exchange(before, value);
  // Each resonance filters what the one before has made. Their gains don't matter, since Append
  // sets the level afterwards.
  for (const auto& [hz, bandwidth] : {std::pair{700., 80.}, {1220., 100.}, {2600., 140.}}) {
    Resonate(values, hz, bandwidth, samplingFrequency_);
  }
  Append(std::move(values), level);
}

void TestSound::Phrase(std::size_t phrase, double level) {
  Append(Resample(GetSpokenPhrases()[phrase].samples, kSpokenRate, samplingFrequency_), level);
}

}  // namespace tessal::testing
