// The shape of a spectrum in a few numbers: a cosine transform of its logarithmic bands.
#pragma once

#include <cstdint>
#include <vector>

#include "fxnet/graph/fx_module.h"

namespace tessal {

// Input: i16 for each band. Output: i16 coefficients; the first one is the mean of the bands.
class FxCepstrum final : public FxModule {
 public:
  explicit FxCepstrum(const FxParams& params);

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  std::size_t firstBand_;
  std::size_t nbrBands_;
  std::size_t nbrCoefficients_;
  int shift_;
  std::vector<std::int16_t> weights_;  // row by row
};

}  // namespace tessal
