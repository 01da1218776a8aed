// Sounds for tests and benchmarks of which everything is known: voices, pulses and noise made from
// a seed, and phrases that espeak-ng speaks while this is built.
//
//   TestSound sound(16000, 1);
//   sound.Pause(500);
//   sound.Vowel(800, 120);     // its place: sound.lastBegin(), in samples
//   sound.Pause(1000);
//   Feed(sound.samples());
#pragma once

#include <cstdint>
#include <random>
#include <span>
#include <string_view>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal::testing {

class TestSound {
 public:
  // A little noise lies under everything: `noise` is its root mean square. True zeros would count
  // as a dead input.
  TestSound(std::uint32_t samplingFrequency, std::uint32_t seed, double noise = 20)
      : samplingFrequency_(samplingFrequency), noise_(noise), random_(Seed(seed)) {}

  void Pause(std::uint32_t ms) { Append(std::vector<double>(SamplesOf(ms))); }
  void Noise(std::uint32_t ms, double level);
  // A voice that says "a", its pitch gliding from one to the other.
  void Vowel(std::uint32_t ms, double pitch, double lastPitch = 0, double level = 3000);
  void Pulses(std::uint32_t ms, double pitch, double level = 8000);
  // One of the phrases below, by its number.
  void Phrase(std::size_t phrase, double level = 3000);

  std::span<const std::int16_t> samples() const noexcept { return samples_; }
  std::uint32_t samplingFrequency() const noexcept { return samplingFrequency_; }
  // Of what was added last.
  std::size_t lastBegin() const noexcept { return lastBegin_; }

 private:
  std::size_t SamplesOf(std::uint32_t ms) const noexcept {
    return std::size_t{ms} * samplingFrequency_ / 1000;
  }
  // `level` is the root mean square to which the values are scaled; 0: they stay as they are.
  void Append(std::vector<double> values, double level = 0);

  const std::uint32_t samplingFrequency_;
  const double noise_;
  std::mt19937 random_;
  std::size_t lastBegin_ = 0;
  std::vector<std::int16_t> samples_;
};

struct SpokenPhrase {
  std::string_view text;
  std::string_view voice;
  std::span<const std::int16_t> samples;  // kSpokenRate in a second
};
inline constexpr std::uint32_t kSpokenRate = 22050;
// Every text of spoken_phrases.txt in every voice; all of one voice stand together.
std::span<const SpokenPhrase> GetSpokenPhrases();

}  // namespace tessal::testing
