/*
 * Rates how far the strongest periodicity of the sliding window stands out from the other lags.
 * PushFrame adds audio, halved at 16000 Hz, and moves both histories on. Analyse then works on a
 * copy of the window: it takes off the mean, tapers the ends, finds the prediction residual,
 * correlates it lag by lag and compares the peak with the background. SetFrameSize has to come
 * before the first frame. The arithmetic is in integers, and the helpers scale energies down as
 * they grow.
 */
#include "tessal/fxnet/modules/fx_voicing.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>

#include "tessal/platform/error.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr std::size_t kMaxWindow = 303;
constexpr std::size_t kOrder = 13;
// Lags next to a peak or to one of its harmonics, which the background leaves out.
constexpr std::uint32_t kNbrPeakLags = 10;

using Samples = std::span<std::int16_t>;
using Predictor = std::array<std::int32_t, kOrder + 1>;  // of 32768; the first is -32768

// Position of the highest set bit. REQUIRES: value > 0.
int TopBit(std::uint32_t value) noexcept { return std::bit_width(value) - 1; }

// The first half of a Hamming window of 64 points, of 65536.
constexpr std::int32_t kTaper[] = {5243,  5393,  5841,  6582,  7610,  8914,  10481, 12296,
                                   14340, 16593, 19034, 21636, 24376, 27225, 30155, 33137,
                                   36141, 39138, 42098, 44991, 47788, 50463, 52987, 55337,
                                   57488, 59420, 61113, 62551, 63718, 64604, 65199, 65499};

void RemoveMean(Samples samples) noexcept {
  std::int32_t sum = 0;
  for (const std::int16_t sample : samples) sum += sample;
  const std::int32_t mean = sum / static_cast<std::int32_t>(samples.size());
  for (std::int16_t& sample : samples) sample = Saturate<std::int16_t>(sample - mean);
}

// Needs at least 64 samples, or the two ends would overlap. The outermost weight is 5243, so 10000
// becomes 10000 * 5243 >> 16 = 800.
void TaperEnds(Samples samples) noexcept {
  for (std::size_t i = 0; i < std::size(kTaper); ++i) {
    for (std::int16_t* const sample : {&samples[i], &samples[samples.size() - 1 - i]}) {
      *sample = static_cast<std::int16_t>((*sample * kTaper[i]) >> 16);
    }
  }
}

// For lags up to the order, scaled so that the first takes 15 bits.
std::array<std::int32_t, kOrder + 1> Autocorrelate(Samples y) noexcept {
  std::uint32_t energy = 0;
  int halvings = 0;
  for (const std::int32_t sample : y) {
    energy += static_cast<std::uint32_t>(sample * sample) >> halvings;
    // A square is at most 2^30, so the sum stays below 2^31 before this test and below 2^30 after
    // it. Earlier and later terms are halved alike.
    if ((energy & 0x40000000u) != 0) {
      ++halvings;
      energy >>= 1;
    }
  }
  std::array<std::int32_t, kOrder + 1> correlation{};
  if (energy == 0) return correlation;
  // An energy of 1000000 has its top bit at 19, so the shift is 5 and lag 0 becomes 31250. The
  // other lags get the same shift, which keeps their ratio to it.
  const int shift = std::max(TopBit(energy) - 14, 0);
  correlation[0] = static_cast<std::int32_t>(energy >> shift);
  for (std::size_t lag = 1; lag <= kOrder; ++lag) {
    std::int64_t sum = 0;
    for (std::size_t i = 0; i + lag < y.size(); ++i) sum += (y[i + lag] * y[i]) >> halvings;
    correlation[lag] = Saturate<std::int16_t>(sum >> shift);
  }
  return correlation;
}

// Levinson's recursion: each step adds a coefficient, mirrors the others into one another, and
// lowers the error by what the new one explains. An error of 0 ends it.
Predictor FxVoicing_Levinson(const std::array<std::int32_t, kOrder + 1>& correlation) noexcept {
  Predictor a{};
  a[0] = -32768;
  // Silence: without coefficients the residual is the input itself.
  if (correlation[0] == 0) return a;
  a[1] = (correlation[1] << 15) / correlation[0];
  std::int64_t error = correlation[0] - correlation[1] * correlation[1] / correlation[0];
  if (error <= 0) return a;
  const int scale = 15 - TopBit(static_cast<std::uint32_t>(error));
  error <<= scale;
  for (std::size_t m = 2; m <= kOrder && error > 0; ++m) {
    std::int64_t sum = 0;
    // The product is |a| * r / 64 with the sign put back; the 6 in the shift below undoes the
    // division. As a[0] stands for -1, the sum begins with -correlation[m], which is why a[m]
    // becomes -k.
    for (std::size_t j = 0; j < m; ++j) {
      const std::int64_t size = std::abs(a[j]);
      const std::int64_t r = correlation[m - j];
      const std::int64_t product = ((size >> 15) << 9) * r + (((size & 0x7fff) * r) >> 6);
      sum += a[j] < 0 ? -product : product;
    }
    // The limit keeps the factor for the error above 0. With k = 16384 that factor is 24576, and
    // the error falls to three quarters.
    const std::int64_t k = std::clamp<std::int64_t>((sum << (scale + 6)) / error, -32767, 32767);
    const std::int64_t half = k >> 1;
    // Both of a pair are computed from their old values. With an even m the middle one is its own
    // partner, and both lines write the same.
    for (std::size_t j = 1; j <= m / 2; ++j) {
      const std::int64_t p = a[j];
      const std::int64_t q = a[m - j];
      a[j] = static_cast<std::int32_t>(p + (((q >> 2) * half) >> 12));
      a[m - j] = static_cast<std::int32_t>(q + (((p >> 2) * half) >> 12));
    }
    a[m] = static_cast<std::int32_t>(-k);
    if (k != 0) error = (((0x40000000 - k * k) >> 15) * error) >> 15;
  }
  return a;
}

// What the predictor can't foresee.
void FindResidual(Samples y, const Predictor& a, Samples residual) noexcept {
  residual[0] = y[0];
  for (std::size_t n = 1; n < y.size(); ++n) {
    std::int64_t sum = 0;
    for (std::size_t j = 1; j <= std::min(n, kOrder); ++j) sum += std::int64_t{a[j]} * y[n - j];
    residual[n] = Saturate<std::int16_t>(y[n] - (sum >> 15));
  }
}

// The energy of a sample, divided by 2^shift.
struct Normaliser {
  std::int64_t energy;
  int shift;
  bool isQuiet;  // the energy of all samples is below 2^30, and so is every sum of products
};

Normaliser FindNormaliser(Samples residual, std::uint32_t divisor) noexcept {
  std::uint32_t energy = 0;
  int halvings = 0;
  for (const std::int32_t sample : residual) {
    energy += static_cast<std::uint32_t>(sample * sample) >> halvings;
    if ((energy & 0x80000000u) != 0) {
      ++halvings;
      energy >>= 1;
    }
  }
  // At least 1, so that Correlate doesn't divide by 0. With a divisor of 170, an energy of
  // 170000000 gives a mean of 1000000; its top bit is 19, so the shift is 4 and the result 62500.
  const std::uint32_t mean = std::max((energy + divisor / 2) / divisor, 1u) << halvings;
  const int shift = std::max(TopBit(mean) - 15, 0);
  const bool isQuiet = halvings == 0 && energy < 0x40000000;
  if (shift == 0) return {mean, 0, isQuiet};
  return {(std::int64_t{mean} + (1 << (shift - 1))) >> shift, shift, isQuiet};
}

// The autocorrelation at a lag, of 32768.
std::int32_t Correlate(Samples residual, std::size_t lag, const Normaliser& normaliser) noexcept {
  const std::size_t nbr = residual.size() - lag;
  std::int64_t sum = 0;
  int halvings = 0;
  // As |a * b| is at most (a * a + b * b) / 2, no partial sum exceeds the energy, and 32 bits are
  // enough.
  if (normaliser.isQuiet) {
    std::int32_t quickSum = 0;
    for (std::size_t i = 0; i < nbr; ++i) quickSum += residual[i] * residual[i + lag];
    sum = quickSum;
  } else {
    for (std::size_t i = 0; i < nbr; ++i) {
      sum += (residual[i] * residual[i + lag]) >> halvings;
      if (std::abs(sum) >= 0x40000000) {
        ++halvings;
        sum >>= 1;
      }
    }
  }
  // Divided by the number of pairs, so that long lags, which have fewer, aren't put at a
  // disadvantage. With a normaliser of 62500 and shift 4, a mean of 500000 gives (500000 << 11) /
  // 62500 = 16384, one half.
  const std::int64_t mean = sum / static_cast<std::int64_t>(nbr);
  return Saturate<std::int16_t>((mean << (halvings - normaliser.shift + 15)) / normaliser.energy);
}

}  // namespace

FxVoicing::FxVoicing(FxRate rate)
    : settings_{rate}, isHalved_(rate == FxRate::Hz16000), window_(settings_.window) {}

void FxVoicing::SetFrameSize(std::uint32_t nbrSamples) {
  const std::uint32_t size = isHalved_ ? nbrSamples / 2 : nbrSamples;
  if (size > settings_.window) throw ArgError("Frame shift is too large");
  frameSize_ = size;
  Reset();
}

void FxVoicing::Reset() noexcept {
  ClearHistory();
  window_.Clear();
  decimator_.Reset();
}

void FxVoicing::ClearHistory() noexcept {
  peaks_.Clear();
  ratios_.Clear();
}

void FxVoicing::PushFrame(std::span<const std::int16_t> samples) noexcept {
  const std::span<std::int16_t> to = window_.Advance(frameSize_);
  if (isHalved_) {
    decimator_.Run(samples, to);
  } else {
    std::ranges::copy(samples, to.begin());
  }
  peaks_.BeginFrame();
  ratios_.BeginFrame();
}

std::uint32_t FxVoicing::Analyse() noexcept {
  std::array<std::int16_t, kMaxWindow> windowMemory;
  std::array<std::int16_t, kMaxWindow> residualMemory;
  const Samples y(windowMemory.data(), settings_.window);
  const Samples residual(residualMemory.data(), settings_.window);
  // A copy, since the steps below work in place and later frames still need the audio as it came.
  std::ranges::copy(window_.values(), y.begin());
  RemoveMean(y);
  TaperEnds(y);
  FindResidual(y, FxVoicing_Levinson(Autocorrelate(y)), residual);

  // 0 outside the range of lags.
  std::array<std::int32_t, kMaxWindow + 2> correlation{};
  const Normaliser normaliser = FindNormaliser(residual, settings_.energyDivisor);
  std::int64_t background = 0;
  std::uint32_t best = settings_.minLag;
  std::int64_t peak = 0;
  for (std::uint32_t lag = settings_.minLag; lag < settings_.maxLag; ++lag) {
    correlation[lag] = Correlate(residual, lag, normaliser);
    background += std::int64_t{correlation[lag]} * correlation[lag];
    if (correlation[lag] > peak) {
      best = lag;
      peak = correlation[lag];
    }
  }

  // A period between two lags shows in both.
  for (const std::uint32_t neighbour : {best - 1, best + 1}) {
    const std::int64_t value = correlation[neighbour];
    // Above 0.7 of the peak, a fifth of the neighbour is added: with a peak of 20000, one of 18000
    // makes it 23600. The second neighbour is measured against the raised peak.
    if (value > (peak * 45875) >> 16) peak += (value * 13107 + 32768) >> 16;
  }
  // With the best lag at 50, lags 49 to 51, 24 to 26 and 99 to 101 go; 149 to 151 lie outside a
  // range that ends at 114 and were never added.
  for (const std::uint32_t centre : {best, best / 2, 2 * best, 3 * best}) {
    for (std::uint32_t lag = centre - 1; lag <= centre + 1; ++lag) {
      if (lag <= settings_.minLag || lag >= settings_.maxLag) continue;
      background -= std::int64_t{correlation[lag]} * correlation[lag];
    }
  }
  const std::int64_t nbrOthers = settings_.maxLag - settings_.minLag - kNbrPeakLags;
  // The 1 keeps the divisor from being 0. A peak of 16384 over a mean square of 2000000 gives 134.
  const std::int64_t ratio = peak * peak / (background / nbrOthers + 1);
  peaks_.Set(static_cast<std::uint32_t>(peak));
  ratios_.Set(static_cast<std::uint32_t>(std::min<std::int64_t>(ratio, kMaxValue)));
  // The two medians are taken separately, so the peak and the ratio may come from different
  // frames.
  return peaks_.Median() < settings_.floor ? 0 : ratios_.Median();
}

}  // namespace tessal
