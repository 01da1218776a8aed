// The shape of a spectrum in a few numbers: a cosine transform of its logarithmic bands.
#pragma once

#include <cstdint>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/fx_matrix.h"

namespace tessal {

// Input: i16 for each band, of which the highest count: as many as there are coefficients. Output:
// i16 coefficients; the first one is the mean of the bands.
class FxCepstrum final : public FxModule {
 public:
  explicit FxCepstrum(FxRate rate);

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  FxMatrix weights_;
};

}  // namespace tessal
