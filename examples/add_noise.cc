// Puts a recording into a room: noise everywhere, also before and behind the speech.
//
//     add_noise IN.wav OUT.wav DECIBELS SEED
//
// DECIBELS: how much weaker than the speech the noise is.
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <random>

#include "examples/recordings.h"

namespace {

void PutIntoRoom(const std::string& from, const std::string& to, double decibels, unsigned seed) {
  Recording recording = ReadRecording(from);
  std::mt19937 random(seed);
  const auto pause = [&] { return recording.samplingFrequency * (300 + random() % 400) / 1000; };
  recording.samples.insert(recording.samples.begin(), pause(), 0);
  recording.samples.resize(recording.samples.size() + pause());
  constexpr double kDullness = 0.8;  // most of the noise of rooms is low
  AddNoise(recording.samples, decibels, kDullness, random);
  WriteRecording(to, recording);
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 5) {
    std::fprintf(stderr, "usage: add_noise IN.wav OUT.wav DECIBELS SEED\n");
    return 1;
  }
  try {
    PutIntoRoom(argv[1], argv[2], std::atof(argv[3]), static_cast<unsigned>(std::atoi(argv[4])));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "add_noise: %s\n", error.what());
    return 1;
  }
  return 0;
}
