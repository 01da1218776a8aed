#include "tessal/fxnet/modules/fx_pitch_candidates.h"

#include <algorithm>

#include "tessal/platform/error.h"
#include "tessal/platform/vector_clones.h"

namespace tessal {
namespace {

constexpr std::int32_t kNoScore = kLogOfZero;

TESSAL_VECTOR_CLONES
std::int32_t SumProducts(const std::int16_t* a, const std::int16_t* b, std::size_t size) noexcept {
  std::int32_t sum = 0;
  for (std::size_t i = 0; i < size; ++i) sum += a[i] * b[i];
  return sum;
}

}  // namespace

FxPitchCandidates::FxPitchCandidates(FxRate rate)
    : FxModule(2, 1),
      settings_{rate},
      facts_(PitchFactsOf(rate)),
      divisor_(HzOf(rate) / facts_.hz),
      frameSize_(FactsOf(rate).frameShift / divisor_) {
  SetInputSize(0, 2 * frameSize_);
  SetInputSize(1, 1);
  SetOutputSize(0, PitchFrameBytes(kMostPitchCandidates));
  RemoveReaders();
}

void FxPitchCandidates::SetFrameShift(std::uint32_t samples) {
  if (samples < divisor_) throw ArgError("Frame shift is 0");
  frameSize_ = samples / divisor_;
  SetInputSize(0, 2 * frameSize_);
  UseLags(maxLag_, minSpeech_);
}

void FxPitchCandidates::AddReader(Reader reader) {
  // The contour judges by the candidates of all frames.
  const bool isTracker = reader == Reader::Tracker;
  UseLags(std::max(maxLag_, isTracker ? facts_.longestPeriod : settings_.longestForContour),
          isTracker ? minSpeech_ : std::uint8_t{0});
}

void FxPitchCandidates::RemoveReaders() { UseLags(0, kPitchSpeech); }

void FxPitchCandidates::UseLags(std::uint32_t maxLag, std::uint8_t minSpeech) {
  maxLag_ = maxLag;
  minSpeech_ = minSpeech;
  const std::size_t size = std::max(settings_.windowSize + maxLag, frameSize_);
  samples_.Resize(size);
  scaled_.assign(size, 0);
  energies_.assign(maxLag + 1, 0);
  scores_.assign(maxLag + 1, 0);
  Restart();
}

void FxPitchCandidates::Restart() noexcept { nbrFilled_ = 0; }

void FxPitchCandidates::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0)) {
    Push({inputs.As<std::int16_t>(0), frameSize_});
    const std::uint8_t speech = inputs.Has(1) ? *inputs.As<std::uint8_t>(1) : 0;
    const bool isReady =
        maxLag_ >= facts_.shortestPeriod && nbrFilled_ == samples_.size() && speech >= minSpeech_;
    if (auto* const output = Append<std::uint32_t>(0); output != nullptr && isReady) {
      Compute(output);
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

void FxPitchCandidates::Push(std::span<const std::int16_t> samples) noexcept {
  std::ranges::copy(samples, samples_.Advance(samples.size()).begin());
  nbrFilled_ = std::min(nbrFilled_ + samples.size(), samples_.size());
}

void FxPitchCandidates::Compute(std::uint32_t* output) noexcept {
  std::uint32_t largest = 0;
  for (const std::int32_t sample : samples_.values()) {
    largest = std::max(largest, static_cast<std::uint32_t>(sample * sample));
  }
  std::uint32_t nbrHalvings = 0;
  while (largest >= 0x7fffffff / settings_.windowSize) {
    largest >>= 1;
    ++nbrHalvings;
  }
  shift_ = (nbrHalvings + 1) / 2;
  for (std::size_t i = 0; i < samples_.size(); ++i) {
    *PlaceOf(i) = static_cast<std::int16_t>(samples_.values()[i] >> shift_);
  }
  FindEnergies();
  FindScores();

  auto* const candidates = reinterpret_cast<PitchCandidate*>(output + 1);
  std::uint32_t& count = *output;
  const auto isBetter = [](const PitchCandidate& a, const PitchCandidate& b) {
    return a.value != b.value ? a.value > b.value : a.lag < b.lag;
  };
  for (std::uint32_t lag = facts_.shortestPeriod + 1; lag < maxLag_; ++lag) {
    if (scores_[lag] <= scores_[lag - 1] || scores_[lag] < scores_[lag + 1]) continue;
    const PitchCandidate candidate{lag, std::min(scores_[lag], 0)};
    if (count < kMostPitchCandidates) {
      candidates[count++] = candidate;
    } else {
      PitchCandidate* const worst = std::max_element(candidates, candidates + count, isBetter);
      if (candidate.value > worst->value) *worst = candidate;
    }
    ++lag;  // the next one is no peak
  }
  std::sort(candidates, candidates + count, isBetter);
}

// Of the windows that begin `lag` samples before the latest. Each is the one two samples later, but
// for a product at either end.
void FxPitchCandidates::FindEnergies() noexcept {
  const std::int16_t* const samples = samples_.values().data();
  const auto energyOf = [&](std::size_t i) {
    return static_cast<std::uint32_t>(samples[i] * samples[i]) >> (2 * shift_);
  };
  const std::uint32_t reach = (settings_.windowSize + 1) / 2 * 2;
  const std::size_t latest = samples_.size() - settings_.windowSize;
  for (const std::uint32_t first : {maxLag_, maxLag_ - 1}) {
    std::size_t start = latest - first;
    std::uint32_t sum = settings_.energyFloor >> (2 * shift_);
    for (std::uint32_t i = 0; i < reach; i += 2) sum += energyOf(start + i);
    for (std::uint32_t lag = first;; lag -= 2) {
      energies_[lag] = sum;
      if (lag < 2) break;
      sum += energyOf(start + reach) - energyOf(start);
      start += 2;
    }
  }
}

void FxPitchCandidates::FindScores() noexcept {
  const std::size_t latest = samples_.size() - settings_.windowSize;
  const std::int32_t ownEnergy = FxMath_Log(energies_[0], 0);
  for (std::uint32_t lag = facts_.shortestPeriod; lag <= maxLag_; ++lag) {
    const std::int32_t sum =
        SumProducts(PlaceOf(latest), PlaceOf(latest - lag), (settings_.windowSize + 1) / 2);
    scores_[lag] = kNoScore;
    if (sum <= 0) continue;
    const std::int32_t energy = FxMath_Log(energies_[lag], 0);
    scores_[lag] = FxMath_Log(static_cast<std::uint32_t>(sum), 0) - ((energy + ownEnergy + 1) >> 1);
  }
}

}  // namespace tessal
