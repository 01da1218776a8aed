// What the modules that search for the pitch share: candidates for its period, and their costs.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/fx_rate.h"
#include "tessal/platform/fx_math.h"

namespace tessal {

// A period that a frame may have. The value is the logarithm (Q25) of how much of the sound repeats
// after it: 0 is all.
struct PitchCandidate {
  std::uint32_t lag;  // samples
  std::int32_t value;
};

// A frame of candidates: their number, then all places, the best candidate first.
constexpr std::uint32_t PitchFrameBytes(std::uint32_t maxCandidates) noexcept {
  return static_cast<std::uint32_t>(sizeof(std::uint32_t) + maxCandidates * sizeof(PitchCandidate));
}
inline std::span<const PitchCandidate> CandidatesOf(const std::uint32_t* frame) noexcept {
  return {reinterpret_cast<const PitchCandidate*>(frame + 1), *frame};
}

inline constexpr std::uint32_t kMostPitchCandidates = 30;  // in a frame

// The share that repeats, of 32768.
inline std::uint32_t PitchStrength(std::int32_t value) noexcept {
  const FxNumber number = FxMath_Exp(value);
  const int shift = 16 - number.exponent;
  if (shift <= 0) return 32768;
  return shift < 32 ? std::min(number.mantissa >> shift, 32768u) : 0;
}

// Long periods cost a little more: what repeats after one period also does after two.
struct PitchCost {
  std::uint32_t lagWeight;
  std::uint32_t weightShift;

  // From 32768 for the best candidates to 65536 for those that are worth nothing.
  std::int32_t operator()(const PitchCandidate& candidate) const noexcept {
    const std::int64_t weight = (std::int64_t{1} << weightShift) - candidate.lag * lagWeight;
    const std::int64_t product = weight * PitchStrength(candidate.value);
    const std::int64_t half = std::int64_t{1} << (weightShift - 1);
    return static_cast<std::int32_t>(0x10000 - ((product + half) >> weightShift));
  }
};

// At 16000 Hz the pitch is searched for in every second sample.
struct PitchFacts {
  std::uint32_t hz;
  std::uint32_t shortestPeriod, longestPeriod;  // samples
  PitchCost cost;
};
constexpr PitchFacts PitchFactsOf(FxRate rate) noexcept {
  return rate == FxRate::Hz11000 ? PitchFacts{11000, 22, 158, {124, 16}}
                                 : PitchFacts{8000, 16, 115, {171, 16}};
}
// A candidate whose share is below 0.3 of the best one's is none.
inline constexpr std::int32_t kPitchMargin = -40398624;
// From this probability of speech on, of 255, a frame has a pitch.
inline constexpr std::uint8_t kPitchSpeech = 138;

// scale * ln(lag) for each lag: a jump costs as much as the pitch changes, up or down.
inline std::vector<std::int32_t> MakeLogPeriods(double scale, std::uint32_t maxLag) {
  std::vector<std::int32_t> table(maxLag + 1);
  for (std::uint32_t lag = 2; lag <= maxLag; ++lag) {
    table[lag] = static_cast<std::int32_t>(std::lround(scale * std::log(lag)));
  }
  return table;
}

}  // namespace tessal
