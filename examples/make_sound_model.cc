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

#include "testing/model_builder.h"

namespace {

constexpr int kBands = 24;
constexpr int kTrainingFrames = 500;
constexpr int kNewFrames = 100;
constexpr int kComponents = 4;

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

// A few typical frames of a sound, each with the spread of the frames around it.
struct Component {
  std::array<double, kBands> mean;
  std::array<double, kBands> variance;
  double weight;
};
using Mixture = std::array<Component, kComponents>;

double SquaredDistance(const Frame& frame, const Component& component) {
  double sum = 0;
  for (int i = 0; i < kBands; ++i) {
    sum += (frame[i] - component.mean[i]) * (frame[i] - component.mean[i]);
  }
  return sum;
}

Component Describe(const std::vector<Frame>& frames, std::size_t ofAll) {
  Component component = {{}, {}, static_cast<double>(frames.size()) / ofAll};
  for (int i = 0; i < kBands; ++i) {
    for (const Frame& frame : frames) component.mean[i] += frame[i];
    component.mean[i] /= frames.size();
    for (const Frame& frame : frames) {
      component.variance[i] += std::pow(frame[i] - component.mean[i], 2) / frames.size();
    }
  }
  return component;
}

// k-means: each frame goes to the nearest component, each component to the middle of its frames.
Mixture Estimate(const std::vector<Frame>& frames) {
  Mixture mixture;
  for (int c = 0; c < kComponents; ++c) mixture[c] = Describe({frames[c]}, frames.size());
  for (int round = 0; round < 20; ++round) {
    std::array<std::vector<Frame>, kComponents> clusters;
    for (const Frame& frame : frames) {
      const auto nearest = std::min_element(
          mixture.begin(), mixture.end(), [&](const Component& a, const Component& b) {
            return SquaredDistance(frame, a) < SquaredDistance(frame, b);
          });
      clusters[nearest - mixture.begin()].push_back(frame);
    }
    for (int c = 0; c < kComponents; ++c) {
      if (!clusters[c].empty()) mixture[c] = Describe(clusters[c], frames.size());
    }
  }
  return mixture;
}

std::vector<std::byte> BuildModel(const std::vector<Mixture>& mixtures) {
  std::vector<std::uint8_t> counts(mixtures.size(), kComponents), means, varianceCodes, weights;
  for (const Mixture& mixture : mixtures) {
    for (const Component& component : mixture) {
      for (const double mean : component.mean) means.push_back(std::lround(mean));
      for (const double variance : component.variance) {
        varianceCodes.push_back(tessal::testing::VarianceCode(variance));
      }
      weights.push_back(std::lround(-4 * std::log2(component.weight)));
    }
  }
  tessal::testing::ModelSpec spec;
  spec.type = 1;
  spec.scoreShift = 1;
  spec.featureDim = kBands;
  spec.identity = "sounds";
  spec.infoStrings = {"A few sounds"};
  spec.nbrDirectStates = static_cast<std::uint32_t>(mixtures.size());
  spec.componentCounts = counts;
  spec.means = means;
  spec.varianceCodes = varianceCodes;
  spec.weights = weights;
  return tessal::testing::BuildModel(spec);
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
  std::vector<Mixture> mixtures;
  for (const Sound& sound : kSounds) {
    std::vector<Frame> frames;
    for (int i = 0; i < kTrainingFrames; ++i) frames.push_back(Speak(sound, random));
    mixtures.push_back(Estimate(frames));
  }
  const std::vector<std::byte> stream = BuildModel(mixtures);
  std::fwrite(stream.data(), 1, stream.size(), model);
  WriteNewFrames(sounds, random);
  const bool written = std::fclose(model) == 0 && std::fclose(sounds) == 0;
  return written ? 0 : 1;
}
