#include "tessal/fxnet/modules/fx_spectrum.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "tessal/platform/fx_math.h"
#include "tessal/platform/system.h"
#include "tessal/platform/vector_clones.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kSpectrumState{0x4646544d, 1};
constexpr std::uint8_t kSpectrumModule = 3;

constexpr std::uint32_t kFirstSeed = 723480025;
constexpr std::int16_t kLowestLevel = -7200;
constexpr std::int16_t kHighestLevel = 1800;
constexpr std::uint32_t kNoiseShape = 65535;  // the same for all bins

struct PowerSums {
  std::uint64_t total;
  std::uint32_t largest;
};
// The sum is kept in two halves: words of 64 bits would take twice as many vectors.
TESSAL_VECTOR_CLONES
PowerSums ComputePowers(const TransformBin* bins, std::uint32_t* __restrict__ powers) noexcept {
  std::uint32_t low = 0, high = 0, largest = 0;
  for (std::size_t k = 0; k < kNbrTransformBins; ++k) {
    const std::uint32_t power = static_cast<std::uint32_t>(bins[k].re * bins[k].re) +
                                static_cast<std::uint32_t>(bins[k].im * bins[k].im);
    powers[k] = power;
    largest = std::max(largest, power);
    low += power & 0xffff;
    high += power >> 16;
  }
  return {low + (std::uint64_t{high} << 16), largest};
}

// Rounds, unless that would take more than half a word.
TESSAL_VECTOR_CLONES
void ShiftRight(std::uint32_t* powers, int shift) noexcept {
  const std::uint32_t half = shift > 0 && shift <= 16 ? 1u << (shift - 1) : 0;
  for (std::size_t k = 0; k < kNbrTransformBins; ++k) {
    powers[k] = shift > 0 ? (powers[k] + half) >> shift : powers[k] << -shift;
  }
}

std::int32_t LogOf(std::uint64_t value, std::int32_t exponent) noexcept {
  const int halvings = std::max(static_cast<int>(std::bit_width(value)) - 31, 0);
  return FxMath_Log(static_cast<std::uint32_t>(value >> halvings), exponent + halvings);
}

}  // namespace

FxSpectrum::FxSpectrum(FxRate rate)
    : FxModule(1, 1),
      transform_(ChooseRealTransform(SimdSupport())),
      settings_{rate},
      seed_(kFirstSeed),
      largestLogPower_(settings_.firstLogPower),
      maxLevel_(kLowestLevel),
      reportedLevel_(kLowestLevel) {
  SetInputSize(0, 4 * 2 * kNbrBins);
  SetOutputSize(0, 4 * (kNbrBins + 2));
}

void FxSpectrum::SetNoiseMode(std::uint32_t mode) {
  noise_ = mode == 2 || mode == 3 ? static_cast<Noise>(mode) : Noise::None;
}

void FxSpectrum::Restart() noexcept {
  if (noise_ != Noise::None) {
    const std::int32_t offset =
        noise_ == Noise::Uniform ? settings_.uniformOffset : settings_.summedOffset;
    const std::int64_t log = (std::int64_t{largestLogPower_} - offset - settings_.noiseMargin) / 2;
    const FxNumber amplitude = FxMath_Exp(Saturate<std::int32_t>(log));
    amplitude_ = (kNoiseShape * (amplitude.mantissa >> 15) + 32768) >> 16;
    amplitudeExponent_ = amplitude.exponent;
  }
  ForgetLoudest();
}

void FxSpectrum::ForgetLoudest() noexcept {
  largestLogPower_ = settings_.restartLogPower;
  maxLevel_ = reportedLevel_ = kLowestLevel;
}

std::int16_t FxSpectrum::TakeLevel() noexcept {
  maxLevel_ = kLowestLevel;
  return reportedLevel_;
}

void FxSpectrum::SaveState(ByteWriter& out) const {
  WriteStateHeader(out, kSpectrumState, kSpectrumModule);
  // Without a model, or with one that asks for no noise, a session still has what others need.
  if (noise_ == Noise::None && seed_ == kFirstSeed) return;
  out.U32(seed_);
  out.I32(largestLogPower_);
}

// A record says nowhere how long it is: behind a short one stands the next module's, whose tag is
// no seed that could ever occur by chance.
void FxSpectrum::LoadState(ByteReader& in) {
  ReadStateHeader(in, kSpectrumState);
  constexpr std::uint32_t kNextTag = 0x46494c54;
  const std::size_t position = in.position();
  if (in.remaining() < 8 || in.U32() == kNextTag) {
    in.Seek(position);
    return;
  }
  in.Seek(position);
  seed_ = in.U32();
  largestLogPower_ = in.I32();
}

void FxSpectrum::ResetState() noexcept {
  largestLogPower_ = settings_.firstLogPower;
  if (noise_ != Noise::Summed) seed_ = kFirstSeed;
}

// A linear congruential generator. Its lower bits repeat soon, so only the upper ones are used.
std::int32_t FxSpectrum::Draw() noexcept {
  seed_ = seed_ * 1664525 + 1013904223;
  return static_cast<std::int32_t>(seed_) >> 18;
}

void FxSpectrum::AddNoise(Bins& bins, std::int32_t& exponent) noexcept {
  std::array<std::int32_t, kNbrBins> first{}, second{};
  const int nbrRounds = noise_ == Noise::Uniform ? 1 : 4;
  const auto fill = [&](std::array<std::int32_t, kNbrBins>& values) {
    for (int round = 0; round < nbrRounds; ++round) {
      for (std::int32_t& value : values) value += Draw();
    }
  };
  fill(first);
  if (noise_ == Noise::Summed) fill(second);
  // Beside a very loud frame the noise vanishes.
  const int shift = std::clamp(exponent - amplitudeExponent_, 0, 63);
  const auto scale = [&](std::int32_t value) {
    constexpr std::int64_t kMost = 1 << 29;
    return static_cast<std::int32_t>(
        std::clamp((std::int64_t{value} * amplitude_) >> shift, -kMost, kMost));
  };
  std::int32_t largest = 0;
  for (std::size_t k = 0; k < kNbrBins; ++k) {
    const std::int32_t re = scale(first[k]);
    const std::int32_t im = noise_ == Noise::Uniform ? re : scale(second[k]);
    first[k] = bins[k].re + re;
    second[k] = bins[k].im + im;
    largest = std::max({largest, std::abs(first[k]), std::abs(second[k])});
  }
  int halvings = 0;
  while (largest >> halvings > 16383) ++halvings;
  for (std::size_t k = 0; k < kNbrBins; ++k) {
    bins[k] = {static_cast<std::int16_t>(first[k] >> halvings),
               static_cast<std::int16_t>(second[k] >> halvings)};
  }
  exponent += halvings;
}

void FxSpectrum::WritePowers(const Bins& bins, std::int32_t exponent, std::int32_t* out) noexcept {
  std::int32_t e = 2 * exponent;
  auto* const powers = reinterpret_cast<std::uint32_t*>(out + 1);
  const PowerSums sums = ComputePowers(bins.data(), powers);
  largestLogPower_ = std::max(largestLogPower_, LogOf(sums.total, e));
  // The floor is a power, the sums are scaled like the bins.
  const std::uint64_t floor = e < 0    ? std::uint64_t{settings_.levelFloor} << std::min(-e, 31)
                              : e < 32 ? settings_.levelFloor >> e
                                       : 0;
  std::uint64_t level = sums.total + floor;
  for (std::size_t k = 0; k < settings_.firstLevelBin; ++k) level -= powers[k];
  for (std::size_t k = settings_.lastLevelBin + 1; k < kNbrBins; ++k) level -= powers[k];
  NoteLevel(LogOf(level, e));

  const int excess = FxMath_BitLength(sums.largest) + 1 - settings_.powerBits;
  ShiftRight(powers, excess);
  out[0] = static_cast<std::uint16_t>(e + excess);
}

void FxSpectrum::NoteLevel(std::int32_t logEnergy) noexcept {
  const std::int32_t difference = WrapSub(logEnergy, FactsOf(settings_.rate).loudest);
  const std::int32_t level = ((difference >> 16) * 27795) >> 15;
  maxLevel_ = std::max(maxLevel_, static_cast<std::int16_t>(std::clamp<std::int32_t>(
                                      level, kLowestLevel, kHighestLevel)));
  reportedLevel_ = maxLevel_;
}

void FxSpectrum::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    std::array<std::int16_t, kRealTransformSize> values;
    std::int32_t exponent =
        FxMath_NormaliseBlock({inputs.As<std::int32_t>(0), values.size()}, values, -15);
    Bins bins;
    transform_(values.data(), bins.data());
    exponent += 7;  // the transform divides by 128
    if (noise_ != Noise::None) AddNoise(bins, exponent);
    if (auto* const out = Append<std::int32_t>(0)) WritePowers(bins, exponent, out);
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal
