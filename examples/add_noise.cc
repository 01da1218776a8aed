// Puts a recording into a room: noise everywhere, also before and behind the speech.
//
//     add_noise IN.wav OUT.wav DECIBELS SEED
//
// DECIBELS: how much weaker than the speech the noise is.
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <random>

#include "examples/recordings.h"

namespace {

void AddNoise(const std::string& from, const std::string& to, double decibels, unsigned seed) {
  Recording recording = ReadRecording(from);
  std::mt19937 random(seed);
  double power = 0;
  std::size_t nbrLoud = 0;
  for (const double sample : recording.samples) {
    if (std::abs(sample) < 100) continue;
    power += sample * sample;
    ++nbrLoud;
  }
  const double level = nbrLoud == 0 ? 100 : std::sqrt(power / static_cast<double>(nbrLoud));
  const auto pause = [&] { return recording.samplingFrequency * (300 + random() % 400) / 1000; };
  recording.samples.insert(recording.samples.begin(), pause(), 0);
  recording.samples.resize(recording.samples.size() + pause());
  // Rooms sound dull: most of their noise is low. The factor makes its root mean square 1.
  const double amplitude = level * std::pow(10, -decibels / 20) * 2.2;
  double low = 0;
  for (std::int16_t& sample : recording.samples) {
    const double white = static_cast<double>(random()) / 4294967296.0 - 0.5;
    low += 0.2 * (white - low);
    const double noisy = sample + amplitude * (2 * low + 0.5 * white);
    sample = static_cast<std::int16_t>(std::lround(std::fmin(std::fmax(noisy, -32768), 32767)));
  }
  WriteRecording(to, recording);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 5) {
    std::fprintf(stderr, "usage: add_noise IN.wav OUT.wav DECIBELS SEED\n");
    return 1;
  }
  try {
    AddNoise(argv[1], argv[2], std::atof(argv[3]), static_cast<unsigned>(std::atoi(argv[4])));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "add_noise: %s\n", error.what());
    return 1;
  }
  return 0;
}
