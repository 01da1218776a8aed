// How evenly the energy of a frame is spread over the bands: noise fills them, a voice has gaps.
#pragma once

#include <cstdint>
#include <span>

#include "tessal/fxnet/modules/last_three.h"

namespace tessal {

struct SpectralEntropySettings {
  std::uint32_t nbrBands;
  std::uint32_t floorFactor = 3;        // the noise floor that is added to each band
  std::uint32_t warmUpFrames = 8;       // from which the noise is estimated first
  std::uint32_t smoothingPercent = 99;  // how slowly the estimate follows then
};

class FxSpectralEntropy {
 public:
  explicit FxSpectralEntropy(const SpectralEntropySettings& settings) noexcept;

  void Reset() noexcept;
  // Forgets the entropies of earlier frames, but not the noise.
  void ClearHistory() noexcept { entropies_.Clear(); }

  // Begins a frame with its log level (Q25) and how likely it is speech, of 255.
  void Update(std::int32_t level, std::uint8_t speech) noexcept;
  // The median for the last frames, from 0 (one band has all) to 2^31 (all are equal). `bands` are
  // log energies in Q9.
  std::uint32_t Evaluate(std::span<const std::int16_t> bands, std::int32_t level) noexcept;

 private:
  SpectralEntropySettings settings_;
  std::int32_t logNbrBands_;
  std::int32_t logFloorFactor_;
  std::int32_t logKept_;  // the shares of the old and of the new noise
  std::int32_t logTaken_;
  std::uint32_t nbrFrames_ = 0;
  std::int32_t noise_ = 0;  // log energy of a band
  LastThree entropies_;
};

}  // namespace tessal
