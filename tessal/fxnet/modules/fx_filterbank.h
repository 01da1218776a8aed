// The energies of overlapping bands, as logarithms.
#pragma once

#include <cstdint>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/band_layout.h"

namespace tessal {

struct FilterbankSettings {
  FxRate rate;
  std::uint32_t energyFloor = 1000;  // added to each band, or logarithms would jump in silence
  std::int32_t exponent = ByRate(rate, 5, 5, 4);  // energies are told in units of 2^exponent
};

// Input: a frame of FxSpectrum. Outputs: 0 an i32 for each band (natural logarithm, Q25), 1 u8: the
// layout of the bands, 2, which not all have: i32, the energy of all bands together.
class FxFilterbank final : public FxModule {
 public:
  enum class Outputs { Two, Three };
  FxFilterbank(FxRate rate, Outputs outputs);

  // From the next frame on. An unknown layout is like the first one.
  void SetLayout(std::size_t layout) noexcept { layout_ = layout < kNbrBandLayouts ? layout : 0; }

 private:
  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;

  const FilterbankSettings settings_;
  std::size_t layout_ = 0;
};

}  // namespace tessal
