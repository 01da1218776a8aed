/*
 * Turns blocks of 256 values into 128 powers with a common exponent and measures their level on
 * the way. Process scales a block to 14 bits, transforms it, adds noise if a mode is set and
 * writes the powers; an exponent travels beside the integers, so that integer times 2^exponent
 * stays the value meant. WritePowers also keeps the largest total power in largestLogPower_, from
 * which Restart works out the amplitude of the noise in later frames. The noise mode has to be set
 * before Restart, which computes an amplitude only when there is one.
 */
#include "fxnet/modules/fx_spectrum.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <optional>

#include "platform/fx_math.h"
#include "platform/wrap.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kState{0x4646544d, 1};
constexpr std::uint8_t kModule = 3;

constexpr std::uint32_t kFirstSeed = 723480025;
constexpr std::int16_t kLowestLevel = -7200;
constexpr std::int16_t kHighestLevel = 1800;
constexpr std::uint32_t kNoiseShape = 65535;  // the same for all bins

// sin(2 pi i / 256) * 32768, cut to 32767. A few entries differ from the rounded ones by one; sound
// analysed with them must stay comparable.
class SineTable {
 public:
  SineTable() {
    for (std::size_t i = 0; i < values_.size(); ++i) {
      const double sine = std::sin(2 * std::numbers::pi * static_cast<double>(i) / 256);
      values_[i] = Saturate<std::int16_t>(std::lround(32768 * sine));
    }
    const auto set = [&](std::initializer_list<std::size_t> places, std::int16_t value) {
      for (const std::size_t place : places) values_[place] = value;
    };
    set({9, 119}, 7179);
    set({56, 72}, 32139);
    set({58, 70}, 32414);
    set({60, 68}, 32611);
    set({61, 67}, 32680);
    set({137}, -7179);
    set({184}, -32139);
    set({186}, -32414);
    set({188}, -32611);
    set({189}, -32680);
  }
  std::int32_t Sin(std::size_t i) const noexcept { return values_[i]; }
  std::int32_t Cos(std::size_t i) const noexcept { return values_[i + 64]; }

 private:
  std::array<std::int16_t, 192> values_;
};

// Drops the upper bits instead of saturating, so a value has to fit already. In the stages of
// Transform the 14-bit input sees to that: 16383 in both parts is a magnitude of about 23169,
// which turning can't lift past 16 bits.
std::int16_t Cut(std::int32_t value) noexcept { return static_cast<std::int16_t>(value); }

// 256 real values, taken as 128 complex ones, become the lower half of their spectrum, divided by
// 128.
template <class Bins>
void Transform(std::span<const std::int16_t> values, Bins& bins) noexcept {
  static const SineTable table;
  constexpr std::size_t kSize = 128;
  struct Point {
    std::int16_t re, im;
  };
  std::array<Point, kSize> z;
  for (std::size_t i = 0; i < kSize; ++i) z[i] = {values[2 * i], values[2 * i + 1]};
  // Each of the seven stages halves sums and differences, which gives the division by 128 and
  // keeps values from growing. Differences are halved before they are multiplied, so that the sum
  // of both products fits 32 bits.
  for (std::size_t stage = 0; stage < 7; ++stage) {
    const std::size_t half = 64 >> stage;
    for (std::size_t j = 0; j < half; ++j) {
      const std::int32_t c = table.Cos(j << (stage + 1));
      const std::int32_t w = table.Sin(j << (stage + 1));
      for (std::size_t group = 0; group < kSize; group += 2 * half) {
        Point& a = z[group + j];
        Point& b = z[group + j + half];
        const std::int32_t re = (a.re - b.re) >> 1;
        const std::int32_t im = (a.im - b.im) >> 1;
        a = {Cut((a.re + b.re) >> 1), Cut((a.im + b.im) >> 1)};
        b = {Cut((c * re + w * im) >> 15), Cut((c * im - w * re) >> 15)};
      }
    }
  }
  const auto at = [&](std::size_t k) {
    std::size_t reversed = 0;
    for (std::size_t bit = 0; bit < 7; ++bit) reversed |= ((k >> bit) & 1) << (6 - bit);
    return z[reversed];
  };
  bins[0] = {Cut(at(0).re + at(0).im), 0};
  // Even values went into the real parts, odd ones into the imaginary parts. Half the sum and half
  // the difference of a bin and its mirror separate the two spectra; the odd one is turned by the
  // angle of bin k and added to the even one.
  for (std::size_t k = 1; k < kSize; ++k) {
    const Point here = at(k);
    const Point mirror = at(kSize - k);
    const std::int32_t c = table.Cos(k);
    const std::int32_t w = table.Sin(k);
    const std::int32_t a = (here.im + mirror.im) >> 1;
    const std::int32_t b = (here.re - mirror.re) >> 1;
    bins[k] = {Cut(((c * a - w * b) >> 15) + ((mirror.re + here.re) >> 1)),
               Cut(((here.im - mirror.im) >> 1) - ((w * a + c * b) >> 15))};
  }
}

}  // namespace

FxSpectrum::FxSpectrum(const FxParams& params)
    : FxModule(1, 1),
      firstBandBin_(params.GetUnsigned(1)),
      lastBandBin_(params.GetUnsigned(2, 126)),
      energyFloor_(params.GetUnsigned(4)),
      powerBits_(params.Get(5, 30)),
      levelReference_(params.Get(7)),
      noiseMargin_(params.Get(8)),
      summedOffset_(params.Get(10)),
      uniformOffset_(params.Get(11)),
      initialLogPower_(params.Get(12)),
      restartLogPower_(params.Get(13)),
      seed_(kFirstSeed),
      largestLogPower_(initialLogPower_),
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
    const std::int32_t offset = noise_ == Noise::Uniform ? uniformOffset_ : summedOffset_;
    // Half the logarithm of a power is that of an amplitude. This must come before
    // largestLogPower_ is reset below, or the noise would no longer follow the loudest frame.
    const std::int64_t log = (std::int64_t{largestLogPower_} - offset - noiseMargin_) / 2;
    const FxNumber amplitude = FxMath_Exp(Saturate<std::int32_t>(log));
    amplitude_ = (kNoiseShape * (amplitude.mantissa >> 15) + 32768) >> 16;
    amplitudeExponent_ = amplitude.exponent;
  }
  largestLogPower_ = restartLogPower_;
  maxLevel_ = reportedLevel_ = kLowestLevel;
}

std::int16_t FxSpectrum::TakeLevel() noexcept {
  maxLevel_ = kLowestLevel;
  // reportedLevel_ stays until the next frame replaces it, so a second call with no frame in
  // between gives the same level again.
  return reportedLevel_;
}

void FxSpectrum::SaveState(ByteWriter& out) const {
  WriteStateHeader(out, kState, kModule);
  if (noise_ == Noise::None) return;
  out.U32(seed_);
  out.I32(largestLogPower_);
}

// A record says nowhere how long it is: behind a short one stands the next module's, whose tag is
// no seed that could ever occur by chance.
void FxSpectrum::LoadState(ByteReader& in) {
  ReadStateHeader(in, kState);
  constexpr std::uint32_t kNextTag = 0x46494c54;
  const std::size_t position = in.position();
  // Both words are needed, 8 bytes. Without them seed_ and largestLogPower_ stay as they are, and
  // the reader goes back to where the next record begins.
  if (in.remaining() < 8 || in.U32() == kNextTag) {
    in.Seek(position);
    return;
  }
  in.Seek(position);
  seed_ = in.U32();
  largestLogPower_ = in.I32();
}

void FxSpectrum::ResetState() noexcept {
  largestLogPower_ = initialLogPower_;
  if (noise_ == Noise::Uniform) seed_ = kFirstSeed;
}

std::int32_t FxSpectrum::Draw() noexcept {
  // Unsigned arithmetic wraps at 2^32, which the sequence relies on. The top 14 bits are used,
  // from -8192 to 8191, since the lower bits of such a generator repeat sooner.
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
    bins[k].re += re;
    bins[k].im += noise_ == Noise::Uniform ? re : scale(second[k]);
    largest = std::max({largest, std::abs(bins[k].re), std::abs(bins[k].im)});
  }
  // Brings the bins back to 14 bits before they are squared: a largest part of 40000 becomes
  // 20000, then 10000, so the exponent grows by 2.
  int halvings = 0;
  while (largest >> halvings > 16383) ++halvings;
  for (Bin& bin : bins) bin = {bin.re >> halvings, bin.im >> halvings};
  exponent += halvings;
}

void FxSpectrum::WritePowers(const Bins& bins, std::int32_t exponent, std::int32_t* out) noexcept {
  std::int32_t e = 2 * exponent;
  // The floor is a power, the sums are scaled like the bins: as far as they have room for it.
  std::uint32_t band = 0;
  int bandHalvings = 0;
  if (energyFloor_ != 0) {
    if (e < 0) {
      const int wanted = std::min(-e, 31);
      // Shifting by room puts the highest bit of the floor at bit 30; what is wanted beyond that
      // goes into bandHalvings. A floor of 1000 has room for 21, so with e = -26 band becomes 1000
      // << 21 and bandHalvings 5.
      const int room = 30 - FxMath_BitLength(energyFloor_);
      bandHalvings = std::max(wanted - room, 0);
      band = energyFloor_ << (wanted - bandHalvings);
    } else {
      band = e < 32 ? energyFloor_ >> e : 0;
    }
  }
  std::uint32_t total = 0;
  int totalHalvings = 0;
  std::uint32_t largest = 0;
  auto* const powers = reinterpret_cast<std::uint32_t*>(out + 1);
  for (std::size_t k = 0; k < kNbrBins; ++k) {
    const auto power = static_cast<std::uint32_t>(bins[k].re * bins[k].re) +
                       static_cast<std::uint32_t>(bins[k].im * bins[k].im);
    powers[k] = power;
    largest = std::max(largest, power);
    // The total is halved before an addition that would pass 31 bits, and later powers are shifted
    // to match. The band can be checked after adding, since a sum below 2^31 has room for one more
    // power.
    if (total > 0x7fffffff - (power >> totalHalvings)) {
      total >>= 1;
      ++totalHalvings;
    }
    total += power >> totalHalvings;
    if (k < firstBandBin_ || k > lastBandBin_) continue;
    band += power >> bandHalvings;
    if ((band & 0x80000000) != 0) {
      band >>= 1;
      ++bandHalvings;
    }
  }
  largestLogPower_ = std::max(largestLogPower_, FxMath_Log(total, e + totalHalvings));
  NoteLevel(FxMath_Log(band, e + bandHalvings));

  // Shifts all powers so that the largest takes powerBits_ bits. With 30, a largest power of 1000
  // has 10 bits, so all move up by 20 and the exponent falls by 20. Zeros give -30 and stay zeros.
  const int excess = FxMath_BitLength(largest) + 1 - powerBits_;
  for (std::size_t k = 0; k < kNbrBins; ++k) {
    if (excess <= 0) {
      powers[k] <<= -excess & 31;
    } else {
      powers[k] = (powers[k] + (excess <= 16 ? 1u << (excess - 1) : 0)) >> excess;
    }
  }
  out[0] = static_cast<std::uint16_t>(e + excess);
}

void FxSpectrum::NoteLevel(std::int32_t logEnergy) noexcept {
  const std::int32_t difference = WrapSub(logEnergy, levelReference_);
  // A difference of 1.0, which is 2^25, becomes 512 and then 434, so levels are hundredths of a
  // decibel: twice the energy gives 300. Shifting first keeps the product within 32 bits.
  const std::int32_t level = ((difference >> 16) * 27795) >> 15;
  maxLevel_ = std::max(maxLevel_, static_cast<std::int16_t>(std::clamp<std::int32_t>(
                                      level, kLowestLevel, kHighestLevel)));
  reportedLevel_ = maxLevel_;
}

void FxSpectrum::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    std::array<std::int16_t, 2 * kNbrBins> values;
    std::int32_t exponent =
        FxMath_NormaliseBlock({inputs.As<std::int32_t>(0), values.size()}, values, -15);
    Bins bins;
    Transform(values, bins);
    exponent += 7;
    // Noise is drawn even if Append then gives no room, so the seed moves on with each block; the
    // level and the largest power change only when powers are written.
    if (noise_ != Noise::None) AddNoise(bins, exponent);
    if (auto* const out = Append<std::int32_t>(0)) WritePowers(bins, exponent, out);
  }
  if (hasEnded) MarkOutputsEnded();
}

}  // namespace tessal
