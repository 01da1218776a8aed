/*
 * Follows the cheapest path through the pitch candidates of successive frames and puts out a
 * smoothed pitch and slope once a frame is seven frames old. For each input FindStates lists the
 * states with their own costs, Step adds the cheapest way to reach them, and TracePath walks back
 * from the cheapest state over the frames still pending. Emit then takes the oldest of these. The
 * ring holds eight frames, the delay and the newest, so the links that TracePath follows are still
 * there.
 */
#include "tessal/fxnet/modules/fx_pitch_tracker.h"

#include <algorithm>
#include <limits>

namespace tessal {
namespace {

// What "no pitch" costs beside the best candidate: less in clear sound, by steps of 5 dB.
constexpr std::uint32_t kUnvoicedCosts[] = {42598, 39322, 36045, 32768, 29491, 29491, 26214};

// Weights of the new and the old pitch, of 16384, by the number of frames smoothed before.
struct Weights {
  std::uint32_t taken, kept;
};
constexpr Weights kWeights[] = {
    {13107, 3277}, {13107, 3277}, {9830, 6554}, {6554, 9830}, {4915, 11469}};

constexpr std::int32_t kMaxSlope = 0xc80;

// Within an octave, nearly: 0.6 to 1.9 times.
bool IsNear(std::uint32_t pitch, std::uint32_t reference) noexcept {
  // The products have to fit 32 bits, so the reference may be at most 137968, about 2155 Hz.
  return pitch <= reference * 31130 / 16384 && pitch >= reference * 9830 / 16384;
}

std::uint32_t Mix(std::uint32_t pitch, std::uint32_t old, std::uint32_t count) noexcept {
  // Each pair of weights adds up to 16384, so a steady pitch stays as it is. With 6400 after 6600
  // and a count of 1 the result is 6440, from a count of 4 on it is 6540.
  const Weights weights = kWeights[std::min<std::size_t>(count, std::size(kWeights) - 1)];
  return (weights.taken * pitch + weights.kept * old + 8192) >> 14;
}

}  // namespace

FxPitchTracker::FxPitchTracker(FxRate rate)
    : FxModule(3, 1),
      facts_(PitchFactsOf(rate)),
      logPeriods_(MakeLogPeriods(32768, facts_.longestPeriod)),
      frames_(settings_.delay + 1),
      path_(settings_.delay + 1) {
  for (auto& states : frames_) states.reserve(settings_.mostStates);
  costs_.reserve(settings_.mostStates);
  costsBefore_.reserve(settings_.mostStates);
  SetInputSize(0, PitchFrameBytes(kMostPitchCandidates));
  SetInputSize(1, 2);
  SetInputSize(2, 1);
  SetOutputSize(0, 2);
}

void FxPitchTracker::Restart() noexcept {
  endFrame_ = kNever;
  nbrIn_ = nbrOut_ = nbrPending_ = firstFrame_ = 0;
  // pitch_ may stay, since Smooth doesn't look at it while nbrSmoothed_ is 0.
  nbrSmoothed_ = pitchBefore_ = pitchBeforeThat_ = 0;
}

void FxPitchTracker::Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) {
  if (firstFrame_ + nbrOut_ >= endFrame_) {
    MarkOutputsEnded();
    return;
  }
  if (inputs.Has(0)) {
    if (nbrIn_ == 0) firstFrame_ = frameNumber;
    const bool isSpeech = inputs.Has(2) && *inputs.As<std::uint8_t>(2) >= kPitchSpeech;
    const std::int32_t clearness = inputs.Has(1) ? *inputs.As<std::int16_t>(1) : 0;
    FindStates(
        isSpeech ? CandidatesOf(inputs.As<std::uint32_t>(0)) : std::span<const PitchCandidate>(),
        clearness);
    // FindStates and Step take nbrIn_ as the number of this frame, TracePath takes nbrIn_ - 1, so
    // the counters have to rise in between.
    Step();
    ++nbrIn_;
    ++nbrPending_;
    TracePath();
    if (nbrIn_ > settings_.delay) {
      Emit();
    } else if (hasPlaceholders_) {
      if (auto* const output = Append<std::uint8_t>(0)) output[0] = output[1] = 255;
      ++nbrOut_;
    }
  } else if (hasEnded && !hasPlaceholders_ && nbrPending_ > 0) {
    Emit();
  }
  const bool isDone = firstFrame_ + nbrOut_ >= endFrame_ || (hasEnded && nbrOut_ == nbrIn_);
  if (isDone) MarkOutputsEnded();
}

// Fills this frame of the ring, and costs_ with what the states cost by themselves.
void FxPitchTracker::FindStates(std::span<const PitchCandidate> candidates,
                                std::int32_t clearness) {
  std::vector<State>& states = frames_[nbrIn_ % frames_.size()];
  // State 0 is "no pitch" in each frame. Without usable candidates it is the only one and costs
  // nothing, which forces the path through it.
  states.assign(1, {0, 0});
  costs_.swap(costsBefore_);
  costs_.assign(1, 0);
  const auto isUsable = [this](const PitchCandidate& candidate) {
    return candidate.lag <= facts_.longestPeriod;
  };
  const auto best = std::ranges::find_if(candidates, isUsable);
  if (best == candidates.end()) return;
  const std::size_t step = clearness > 0 ? static_cast<std::size_t>(clearness) / 500 : 0;
  costs_[0] = std::min(
      PitchStrength(best->value) + kUnvoicedCosts[std::min(step, std::size(kUnvoicedCosts) - 1)],
      65535u);
  const std::int64_t lowest = std::int64_t{best->value} + kPitchMargin;
  for (auto candidate = best; candidate != candidates.end(); ++candidate) {
    // The unvoiced state counts too, so at most nine candidates get in.
    if (states.size() == settings_.mostStates || (lowest < 0 && candidate->value < lowest)) break;
    if (!isUsable(*candidate)) continue;
    states.push_back({candidate->lag, 0});
    costs_.push_back(static_cast<std::uint32_t>(facts_.cost(*candidate)));
  }
}

void FxPitchTracker::Step() noexcept {
  if (nbrIn_ == 0) return;
  std::vector<State>& states = frames_[nbrIn_ % frames_.size()];
  const std::vector<State>& before = frames_[(nbrIn_ - 1) % frames_.size()];
  for (std::size_t i = 0; i < states.size(); ++i) {
    // Ties go to the unvoiced state or else the first, but from voiced to unvoiced.
    std::uint32_t least = i == 0 ? kNever : costsBefore_[0] + settings_.voicingJump;
    std::uint32_t from = 0;
    for (std::uint32_t j = 1; j < before.size(); ++j) {
      // This is also worked out for the unvoiced state, whose lag is 0, so logPeriods_ needs an
      // entry for 0.
      const std::int32_t change = logPeriods_[states[i].lag] - logPeriods_[before[j].lag];
      const std::uint32_t jump =
          i == 0 ? settings_.voicingJump : static_cast<std::uint32_t>(std::abs(change));
      if (costsBefore_[j] + jump >= least) continue;
      least = costsBefore_[j] + jump;
      from = j;
    }
    if (i == 0 && costsBefore_[0] < least) {
      least = costsBefore_[0];
      from = 0;
    }
    states[i].before = from;
    costs_[i] += least;
  }
  // Only differences count. Now and then the costs are lowered, before they outgrow 32 bits.
  if (nbrIn_ % 512 != 511) return;
  // Staying unvoiced costs at most 65535 a frame, so the lowest cost grows by less than 34 million
  // in 512 frames. Taking the same amount from all costs leaves the choice of path unchanged.
  const std::uint32_t lowest = *std::ranges::min_element(costs_);
  for (std::uint32_t& cost : costs_) cost -= lowest;
}

void FxPitchTracker::TracePath() noexcept {
  auto state = static_cast<std::size_t>(std::ranges::min_element(costs_) - costs_.begin());
  // The path is written anew with each input, so the lag of a pending frame may still change until
  // Emit takes it.
  for (std::uint32_t i = 0; i < std::min<std::size_t>(nbrPending_, path_.size()); ++i) {
    const State& at = frames_[(nbrIn_ - 1 - i) % frames_.size()][state];
    path_[i] = at.lag;
    state = at.before;
  }
}

std::uint32_t FxPitchTracker::Smooth(std::uint32_t pitch) noexcept {
  if (pitch == 0) {
    nbrSmoothed_ = 0;
  } else if (nbrSmoothed_ == 0 || !IsNear(pitch, pitch_)) {
    nbrSmoothed_ = 1;
  } else {
    return Mix(pitch, pitch_, nbrSmoothed_++);
  }
  return pitch;
}

// Puts out the oldest frame that is pending.
void FxPitchTracker::Emit() {
  const std::uint32_t oldest = --nbrPending_;
  pitch_ = Smooth(PitchOf(path_[oldest]));
  std::uint32_t next = oldest > 0 ? PitchOf(path_[oldest - 1]) : 0;
  if (next != 0 && nbrSmoothed_ != 0 && IsNear(next, pitch_)) {
    next = Mix(next, pitch_, nbrSmoothed_ - 1);
  }
  std::int32_t slope = 0;
  if (pitch_ != 0 && next != 0 && pitchBefore_ != 0 && pitchBeforeThat_ != 0) {
    // For a steady rise this is four times the step: 6400, 6420, 6440 and 6460 give 80, which
    // becomes 131 below. The limits of 3200 become 28 and 228.
    slope = std::clamp(static_cast<std::int32_t>(next + pitch_ - pitchBefore_ - pitchBeforeThat_),
                       -kMaxSlope, kMaxSlope);
  }
  pitchBeforeThat_ = pitchBefore_;
  pitchBefore_ = pitch_;
  if (auto* const output = Append<std::uint8_t>(0)) {
    output[0] = static_cast<std::uint8_t>((pitch_ + 64) >> 7);
    output[1] = static_cast<std::uint8_t>((2 * slope + 8224) >> 6);
  }
  ++nbrOut_;
}

}  // namespace tessal
