// The power spectrum of a windowed frame, in fixed point.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"
#include "tessal/fxnet/modules/real_transform.h"

namespace tessal {

// Logarithms in Q25.
struct SpectrumSettings {
  FxRate rate;
  // The level of a frame is that of these bins, and of a little power that is always there.
  std::uint32_t firstLevelBin = ByRate(rate, 6u, 0u, 0u);
  std::uint32_t lastLevelBin = ByRate(rate, 119u, 126u, 126u);
  std::uint32_t levelFloor = 40000;
  int powerBits = 24;  // as much as the largest power takes
  // How far the noise lies below the loudest frame: 40, 43 or 46 dB, and what its kind adds.
  std::int32_t noiseMargin = ByRate(rate, 309047740, 332226320, 355404901);
  std::int32_t summedOffset = 1455843604;
  std::int32_t uniformOffset = ByRate(rate, 1409363745, 1401941390, 1410074128);
  // What stands for the loudest frame until there is one: at first, and in new audio.
  std::int32_t firstLogPower = 739193390, restartLogPower = 646160750;
};

// Input: 256 i32 values, as parts of 32768. Output: i32 exponent, then 129 u32 powers; a power is
// value * 2^exponent, and the last one is always 0.
//
// Some models were trained on speech in a little noise. For them noise is added, as loud as the
// utterance before makes it seem right.
class FxSpectrum final : public FxModule {
 public:
  enum class Noise : std::uint32_t { None = 1, Uniform = 2, Summed = 3 };

  explicit FxSpectrum(FxRate rate);

  // What the model asks for; modes that ask for no noise here are like None.
  void SetNoiseMode(std::uint32_t mode);
  // A new stretch of audio begins: the loudest frame until now decides how loud the noise is.
  void Restart() noexcept;
  // What was heard since then was nothing.
  void ForgetLoudest() noexcept;
  // The loudest frame since the last call or restart, in hundredths of a decibel.
  std::int16_t TakeLevel() noexcept;

  void SaveState(ByteWriter& out) const;
  // Also of a session that was saved with another noise mode.
  void LoadState(ByteReader& in);
  void ResetState() noexcept;

 private:
  static constexpr std::size_t kNbrBins = kNbrTransformBins;
  using Bins = std::array<TransformBin, kNbrBins>;

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void AddNoise(Bins& bins, std::int32_t& exponent) noexcept;
  std::int32_t Draw() noexcept;
  void WritePowers(const Bins& bins, std::int32_t exponent, std::int32_t* out) noexcept;
  void NoteLevel(std::int32_t logEnergy) noexcept;

  const RealTransform transform_;
  const SpectrumSettings settings_;

  Noise noise_ = Noise::None;
  std::uint32_t seed_;
  std::uint32_t amplitude_ = 0;  // of 65536
  std::int32_t amplitudeExponent_ = 0;
  std::int32_t largestLogPower_;
  std::int16_t maxLevel_, reportedLevel_;
};

}  // namespace tessal
