// Halves the sampling rate of frames of samples, or leaves them as they are.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

// Input: samples. Output: half as many, or, where the rate is low enough already, the same.
class FxDecimator final : public FxModule {
 public:
  explicit FxDecimator(FxRate rate);

  // In samples. Restarts.
  void SetFrameShift(std::uint32_t samples);
  void Restart() noexcept;

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  const bool isHalving_;
  std::uint32_t frameSize_ = 0;
  std::vector<std::int16_t> samples_;  // the last ones of the frame before, then the frame
};

}  // namespace tessal
