// The first steps of a front end in floating point, as one would write them first: baselines for
// those in integers.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "tessal/fxnet/modules/band_layout.h"

namespace tessal::bench {

// Window, transform, bands, logarithm and cosine transform.
class FloatCepstrum {
 public:
  static constexpr std::size_t kTransform = 256;

  FloatCepstrum(std::span<const std::int16_t> window, std::span<const Band> bands,
                std::size_t nbrCoefficients);
  ~FloatCepstrum();

  // A segment as long as the window.
  std::span<const float> Run(const std::int16_t* samples);

 private:
  struct Plan;
  struct FloatBand {
    std::size_t start, size, firstWeight;
  };

  std::vector<float> window_;
  std::vector<FloatBand> bands_;
  std::vector<float> weights_, energies_, cosines_, result_;
  std::unique_ptr<Plan> plan_;
};

// Tracks the noise in each band, and computes a log-spectral-amplitude gain against it.
class FloatSuppressor {
 public:
  explicit FloatSuppressor(std::size_t nbrBands);

  // Band energies as natural logarithms become those of the speech. Returns how probable that is.
  float Run(const float* bands, float* clean);

 private:
  std::size_t nbrBands_;
  std::vector<float> energies_, noise_, before_, gains_;
  float odds_ = 0;
  std::size_t nbrFrames_ = 0;
};

}  // namespace tessal::bench
