// Repairs spectra of audio that lacks its lowest or highest frequencies, as telephone lines make
// it: what is missing is taken from trained spectra that have the same shape where there is sound.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/fxnet/graph/fx_module.h"

namespace tessal {

// Inputs: 0 u8 speech probability, 1 i16 bands, 2 u8 layout of the bands. Output: i16 bands.
class FxCodebookMatch final : public FxModule {
 public:
  // `codebook` is used when the model has none; null: there is none.
  FxCodebookMatch(FxRate rate, Ref<const CodebookSection> codebook);

  // DataError for a codebook of other bands; null: that of the constructor.
  void Enable(Ref<const CodebookSection> codebook);
  void Disable() noexcept { codebook_ = nullptr; }
  // The frequencies that the audio really has, in Hz. ArgError for a range without two bands.
  void SetRange(std::uint32_t low, std::uint32_t high);

 private:
  // The outermost bands that can be trusted.
  struct Bounds {
    std::size_t first = 0, last = 0;
  };
  struct Match {
    std::uint64_t distance;
    const std::int8_t* row;
  };
  static constexpr std::size_t kNbrMatches = 5;

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  Bounds FindBounds(std::size_t layout, std::uint32_t low, std::uint32_t high, Bounds before) const;
  void Repair(std::span<std::int16_t> bands, const Bounds& bounds, bool usesFull);

  const FxRate rate_;
  const std::size_t nbrBands_;
  const Ref<const CodebookSection> ownCodebook_;
  Ref<const CodebookSection> codebook_;  // null: bands stay as they are
  std::array<Bounds, 4> bounds_;
  std::vector<std::int32_t> differences_;
};

}  // namespace tessal
