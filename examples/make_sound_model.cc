// Makes what score_sounds.c needs: an acoustic model of a few sounds, and new frames to try it on.
//
//     make_sound_model MODEL SOUNDS
//
// Nobody records anything here: a frame of a sound is a spectrum with the peaks that this sound has
// in speech, said by a random speaker, at a random loudness, in noise. The model is estimated from
// 500 such frames for each sound. The 100 frames for each sound in SOUNDS are others.
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <random>
#include <string>
#include <vector>

#include "tessal/authoring/phone_trainer.h"

namespace {

constexpr int kBands = 24;
constexpr int kTrainingFrames = 500;
constexpr int kNewFrames = 100;

using Frame = std::array<std::uint8_t, kBands>;

struct Sound {
  const char* name;
  std::array<double, 3> peaks;  // Hz
};
constexpr Sound kSounds[] = {
    {"ah", {750, 1200, 2600}},  {"eh", {550, 1850, 2500}},  {"ee", {290, 2300, 3000}},
    {"oh", {480, 850, 2500}},   {"oo", {310, 700, 2300}},   {"mm", {250, 1100, 2200}},
    {"sh", {2500, 3600, 5000}}, {"ss", {4500, 5800, 7300}},
};

// Pitch as the ear hears it: equal steps sound equally wide.
double Mel(double hz) { return 1127 * std::log(1 + hz / 700); }

Frame Speak(const Sound& sound, std::mt19937& random) {
  std::normal_distribution<double> normal;
  const double speaker = 1 + 0.06 * normal(random);  // short throats have higher peaks
  const double loudness = 10 * normal(random);
  Frame frame;
  for (int band = 0; band < kBands; ++band) {
    const double mel = Mel(8000) * (band + 0.5) / kBands;
    double energy = 60 + loudness + 8 * normal(random);
    for (const double peak : sound.peaks) {
      const double distance = (mel - Mel(speaker * peak)) / 150;
      energy += 90 * std::exp(-distance * distance / 2);
    }
    frame[band] = static_cast<std::uint8_t>(std::clamp(energy, 0.0, 255.0));
  }
  return frame;
}

// Twice the components, then a few rounds in which each frame goes to the nearest one.
void Estimate(const std::vector<std::vector<Frame>>& framesOfSounds,
              tessal::authoring::MixtureEstimator& mixtures) {
  for (int round = 0; round < 15; ++round) {
    for (std::size_t sound = 0; sound < framesOfSounds.size(); ++sound) {
      for (const Frame& frame : framesOfSounds[sound]) mixtures.Add(sound, frame);
    }
    mixtures.Update();
    if (round == 0 || round == 5) mixtures.Split(0, framesOfSounds.size());
  }
}

void WriteNewFrames(std::FILE* file, std::mt19937& random) {
  for (const Sound& sound : kSounds) std::fprintf(file, "%s ", sound.name);
  std::fprintf(file, "\n");
  for (int i = 0; i < kNewFrames; ++i) {
    for (const Sound& sound : kSounds) {
      std::fprintf(file, "%s", sound.name);
      for (const int value : Speak(sound, random)) std::fprintf(file, " %d", value);
      std::fprintf(file, "\n");
    }
  }
}

}  // namespace

int main(int argc, char** argv) {
  std::FILE* const model = argc == 3 ? std::fopen(argv[1], "wb") : nullptr;
  std::FILE* const sounds = argc == 3 ? std::fopen(argv[2], "w") : nullptr;
  if (model == nullptr || sounds == nullptr) {
    std::fprintf(stderr, "usage: make_sound_model MODEL SOUNDS (two files to write)\n");
    return 1;
  }
  std::mt19937 random(1);
  std::vector<std::vector<Frame>> frames;
  for (const Sound& sound : kSounds) {
    std::vector<Frame>& ofSound = frames.emplace_back();
    for (int i = 0; i < kTrainingFrames; ++i) ofSound.push_back(Speak(sound, random));
  }
  tessal::authoring::MixtureEstimator mixtures(frames.size(), kBands);
  Estimate(frames, mixtures);
  tessal::authoring::ModelSpec spec;
  spec.identity = "sounds";
  spec.infoStrings = {"A few sounds"};
  mixtures.FillIn(spec);
  const std::vector<std::byte> stream = tessal::authoring::BuildModel(spec);
  std::fwrite(stream.data(), 1, stream.size(), model);
  WriteNewFrames(sounds, random);
  const bool written = std::fclose(model) == 0 && std::fclose(sounds) == 0;
  return written ? 0 : 1;
}
