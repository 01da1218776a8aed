// Makes the features that the network of a speech detector reads: bands relative to the level of
// the frame, and how the level has changed.
#pragma once

#include <cstdint>

#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

// Only at 16000 Hz there are networks, which read bytes.
constexpr std::uint32_t DetectorFeaturesOf(FxRate rate) noexcept {
  return FactsOf(rate).nbrBands + 1;
}
constexpr std::uint32_t DetectorFrameBytes(FxRate rate) noexcept {
  return DetectorFeaturesOf(rate) * ByRate(rate, 2u, 2u, 1u);
}

// Inputs: 0 i16 bands (Q9), 1 i32 level (Q25). Output: one value more, i16, or at 16000 Hz i8.
class FxFeatureQuantiser final : public FxModule {
 public:
  explicit FxFeatureQuantiser(FxRate rate);

  void Restart() noexcept { isFirst_ = true; }

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  const std::size_t nbrBands_;
  const bool isQuantised_;
  bool isFirst_ = true;
  std::int16_t lastLevel_ = 0;
};

}  // namespace tessal
