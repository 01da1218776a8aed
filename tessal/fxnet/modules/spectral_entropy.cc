/*
 * Measures how flat the bands of a frame are above a tracked noise level. Update comes first in a
 * frame: it moves the noise estimate, which Evaluate uses as a floor, and begins the entry of the
 * history that Evaluate sets. Products and quotients are sums and differences of logs, which
 * saturate.
 */
#include "tessal/fxnet/modules/spectral_entropy.h"

#include <algorithm>

#include "tessal/platform/fx_math.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr std::uint32_t kEvenlySpread = 0x80000000;
// From this probability of speech on, a frame says nothing about the noise.
constexpr std::uint8_t kSpeech = 155;

// The logarithm of 0 stays what it is.
std::int32_t AddLogs(std::int32_t a, std::int64_t b) noexcept {
  return Saturate<std::int32_t>(a + b);
}
std::int32_t LogOfPercent(std::uint32_t percent) noexcept {
  // Rounds to 512ths: 99 percent gives 507 and the remaining 1 percent gives 5, together 512
  // again.
  return FxMath_Log((percent * 512 + 50) / 100, -9);
}

}  // namespace

FxSpectralEntropy::FxSpectralEntropy(const SpectralEntropySettings& settings) noexcept
    : settings_(settings),
      logNbrBands_(FxMath_Log(settings.nbrBands, 0)),
      logFloorFactor_(FxMath_Log(settings.floorFactor, 0)),
      logKept_(LogOfPercent(settings.smoothingPercent)),
      logTaken_(LogOfPercent(100 - settings.smoothingPercent)),
      entropies_(kEvenlySpread) {}

void FxSpectralEntropy::Reset() noexcept {
  entropies_.Clear();
  nbrFrames_ = 0;
}

void FxSpectralEntropy::Update(std::int32_t level, std::uint8_t speech) noexcept {
  const std::int32_t perBand = AddLogs(level, -std::int64_t{logNbrBands_});
  if (nbrFrames_ == 0) {
    noise_ = perBand;
  } else if (nbrFrames_ < settings_.warmUpFrames) {  // the mean of all
    // Warm-up counts frames equally, however likely speech is: (noise * n + new) / (n + 1). A log
    // of 0 stands for 1, so adding it to count gives n + 1.
    const std::int32_t count = FxMath_Log(nbrFrames_, 0);
    noise_ = FxMath_LogAddMax(AddLogs(noise_, count), perBand);
    noise_ = AddLogs(noise_, -std::int64_t{FxMath_LogAddMax(count, 0)});
  } else if (speech < kSpeech) {
    noise_ = FxMath_LogAddMax(AddLogs(noise_, logKept_), AddLogs(perBand, logTaken_));
  }
  entropies_.BeginFrame();
  // At the largest count the sum wraps to 0 and the old value wins; otherwise warm-up would begin
  // again.
  nbrFrames_ = std::max(nbrFrames_ + 1, nbrFrames_);
}

std::uint32_t FxSpectralEntropy::Evaluate(std::span<const std::int16_t> bands,
                                          std::int32_t level) noexcept {
  const std::int32_t floor = AddLogs(noise_, logFloorFactor_);
  // The level plus nbrBands times the floor, because the floor is added to each band below.
  const std::int64_t total =
      std::int64_t{FxMath_LogAddMax(AddLogs(level, -std::int64_t{logNbrBands_}), floor)} +
      logNbrBands_;
  const std::int32_t logOfScale = FxMath_Log(static_cast<std::uint32_t>(logNbrBands_), -25);
  // The sum of -p ln p, where p is the share of a band, divided by the largest that it can be.
  std::int64_t entropy = 0;
  for (const std::int16_t band : bands) {
    const std::int32_t share =
        Saturate<std::int32_t>(FxMath_LogAddMax(band * 65536, floor) - total);
    const FxNumber scaled = FxMath_Exp(AddLogs(share, -std::int64_t{logOfScale}));
    const std::int64_t product = std::int64_t{scaled.mantissa >> 16} * (share >> 16);
    // The 16 bits cut from the mantissa, less the 9 fraction bits left in the share, make 7.
    const int shift = scaled.exponent + 7;
    if (shift >= 1) {
      entropy -= product << std::min(shift, 24);
    } else {
      entropy += -product >> std::min(-shift, 63);
    }
  }
  entropies_.Set(Saturate<std::uint32_t>(entropy));
  return entropies_.Median();
}

}  // namespace tessal
