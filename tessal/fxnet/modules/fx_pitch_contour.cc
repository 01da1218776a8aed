/*
 * Turns the candidate periods of seven frames at a time into fitted curves, and gives a frame a
 * pitch where several of these curves agree. Process puts the candidates of a frame into a ring.
 * From the seventh frame on, AnalyseBlock searches the cheapest path through the last seven and,
 * if it is good enough, leaves a fit in each of them, after which Decide settles the oldest.
 * Filling, counting, analysing and deciding have to keep this order, since nbrIn_ picks the place
 * in the ring, the start of the block and its slot among the fits.
 */
#include "tessal/fxnet/modules/fx_pitch_contour.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <numeric>

namespace tessal {
namespace {

constexpr std::int32_t kLagScale = 1000;
// Has to stay 15 as long as kFit is told in 32768ths, since FitPath uses its products as fitted
// periods without another shift.
constexpr std::uint32_t kFitShift = 15;    // fitted periods have so many bits behind the point
constexpr std::int32_t kLevelSlope = 128;  // the slope of a pitch that stays

// The parabola c[0] + c[1] t + c[2] t^2 that fits seven values best, t = -3 ... 3: row r says how
// the sums of y, t y and t^2 y make c[r], of 32768.
constexpr std::int32_t kFit[3][3] = {{10923, 0, -1560}, {0, 1170, 0}, {-1560, 0, 390}};

// Allows 2 percent around one to four periods. For a period of 80 and m = 2 the limits are 15680
// and 16320, so lags from 157 to 163 count as its double.
bool IsMultipleOf(std::uint32_t lag, std::uint32_t period) noexcept {
  for (std::uint32_t m = 1; m <= 4; ++m) {
    if (100 * lag >= 98 * m * period && 100 * lag <= 102 * m * period) return true;
  }
  return false;
}

}  // namespace

FxPitchContour::FxPitchContour(FxRate rate)
    : FxModule(1, 1),
      settings_{rate},
      facts_(PitchFactsOf(rate)),
      logPeriods_(MakeLogPeriods(81920, facts_.longestPeriod)) {
  for (Frame& frame : frames_) frame.states.reserve(settings_.mostStates);
  SetInputSize(0, PitchFrameBytes(kMostPitchCandidates));
  SetOutputSize(0, sizeof(PitchContourFrame));
}

void FxPitchContour::Restart() noexcept {
  // The limit of EndBefore is dropped too, so it has to be set after this. Old fits must go, or
  // Decide would count them for the new signal.
  endFrame_ = kNever;
  nbrIn_ = nbrOut_ = firstFrame_ = 0;
  for (Frame& frame : frames_) {
    frame.states.clear();
    frame.nbrFits = 0;
    frame.fits = {};
  }
}

void FxPitchContour::Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) {
  if (firstFrame_ + nbrOut_ >= endFrame_) {
    MarkOutputsEnded();
    return;
  }
  if (inputs.Has(0)) {
    if (nbrIn_ == 0) firstFrame_ = frameNumber;
    FillFrame(CandidatesOf(inputs.As<std::uint32_t>(0)));
    ++nbrIn_;
    // With nbrIn_ already raised, nbrIn_ % kBlock is the place of the oldest frame, which the next
    // input overwrites. It has to be decided now, six frames after it came.
    if (nbrIn_ >= kBlock) {
      AnalyseBlock();
      const PitchContourFrame decision = Decide();
      if (auto* const output = Append<PitchContourFrame>(0)) *output = decision;
      ++nbrOut_;
    } else if (hasPlaceholders_) {
      constexpr std::uint32_t kNone = PitchContourFrame::kPlaceholder;
      if (auto* const output = Append<PitchContourFrame>(0)) *output = {kNone, kNone, 0};
      ++nbrOut_;
    }
  } else if (hasEnded && !hasPlaceholders_ && nbrOut_ < nbrIn_) {
    // No block has these frames in its middle.
    if (auto* const output = Append<PitchContourFrame>(0)) *output = MakeOutput({}, false);
    ++nbrOut_;
  }
  const bool isDone = firstFrame_ + nbrOut_ >= endFrame_ || (hasEnded && nbrOut_ == nbrIn_);
  if (isDone) MarkOutputsEnded();
}

void FxPitchContour::FillFrame(std::span<const PitchCandidate> candidates) {
  std::vector<State>& states = frames_[nbrIn_ % kBlock].states;
  states.clear();
  if (candidates.empty()) return;
  const std::int64_t floor = std::max<std::int64_t>(
      settings_.leastValue, std::int64_t{candidates[0].value} + kPitchMargin);
  // The list is cut at the first value below the floor, so candidates have to come in falling
  // order of value.
  const auto end = std::ranges::find_if(
      candidates, [floor](const PitchCandidate& candidate) { return candidate.value < floor; });
  const std::span taken(candidates.begin(), end);
  for (const PitchCandidate& candidate : taken) {
    if (states.size() == settings_.mostStates) break;
    if (candidate.lag > facts_.longestPeriod) continue;
    const auto lag = static_cast<std::int32_t>(candidate.lag);
    State state{candidate.lag, candidate.value, facts_.cost(candidate), false, false, 0, 0};
    for (const PitchCandidate& partner : taken) {
      const auto other = static_cast<std::int32_t>(partner.lag);
      // For a lag of 100 byLag is 1500, less than halfTolerance. A partner at 49 is off by 2000
      // and counts as half, one at 48 is off by 4000 and doesn't. Partners may be longer than the
      // longest period, though such lags get no state.
      const std::int32_t byLag = settings_.tolerancePerSample * lag;
      const std::int32_t fromHalf = std::abs(kLagScale * (lag - 2 * other));
      const std::int32_t fromDouble = std::abs(kLagScale * (2 * lag - other));
      state.hasHalf = state.hasHalf || fromHalf <= std::max(settings_.halfTolerance, byLag);
      state.hasDouble =
          state.hasDouble || fromDouble <= 2 * std::max(settings_.doubleTolerance, byLag);
    }
    if (state.hasDouble) state.cost -= settings_.harmonicBonus;
    states.push_back(state);
  }
}

void FxPitchContour::AnalyseBlock() noexcept {
  Path path;
  if (!FindBestPath(path)) return;
  std::int64_t value = 0;
  for (const State* const state : path) value += state->value;
  // Values are logarithms, so the sum stands for a product: 0.001 for seven frames asks for a
  // geometric mean of about 0.37.
  if (value < settings_.leastPath) return;
  const bool isHarmonic =
      std::ranges::all_of(path, [](const State* state) { return state->hasDouble; }) ||
      std::ranges::all_of(path, [](const State* state) { return state->hasHalf; });
  std::array<Fit, kBlock> fits;
  const std::int32_t error = FitPath(path, fits);
  for (std::size_t i = 1; i < kBlock; ++i) {  // a pitch doesn't change faster
    // Neighbours may differ by a tenth of their mean: 100 and 110 give 200 against 210 and pass,
    // 100 and 111 give 220 against 211 and end it.
    const std::int64_t a = fits[i - 1].fitted, b = fits[i].fitted;
    if (20 * std::abs(a - b) > a + b) return;
  }
  if (error > settings_.mostError && (!isHarmonic || error > settings_.mostHarmonicError)) return;
  for (std::size_t i = 0; i < kBlock; ++i) {
    Frame& frame = FrameAt(i);
    ++frame.nbrFits;
    frame.fits[nbrIn_ % kBlock] = fits[i];
  }
}

// False when a frame has no states.
bool FxPitchContour::FindBestPath(Path& path) noexcept {
  for (const Frame& frame : frames_) {
    if (frame.states.empty()) return false;
  }
  for (std::size_t i = 0; i < kBlock; ++i) {
    for (State& state : FrameAt(i).states) {
      state.pathCost = state.cost;
      if (i == 0) continue;
      const std::vector<State>& before = FrameAt(i - 1).states;
      std::int32_t least = std::numeric_limits<std::int32_t>::max();
      for (std::uint32_t j = 0; j < before.size(); ++j) {
        const std::int32_t cost =
            before[j].pathCost + std::abs(logPeriods_[state.lag] - logPeriods_[before[j].lag]);
        if (cost >= least) continue;
        least = cost;
        state.before = j;
      }
      state.pathCost += least;
    }
  }
  const std::vector<State>& last = FrameAt(kBlock - 1).states;
  path[kBlock - 1] = &*std::ranges::min_element(last, {}, &State::pathCost);
  // The pointers lead into the ring, so the path holds only until FillFrame clears one of these
  // frames.
  for (std::size_t i = kBlock - 1; i > 0; --i) {
    path[i - 1] = &FrameAt(i - 1).states[path[i]->before];
  }
  return true;
}

// Returns the logarithm (Q25) of the sum of squared errors, relative to the periods.
std::int32_t FxPitchContour::FitPath(const Path& path,
                                     std::array<Fit, kBlock>& fits) const noexcept {
  constexpr std::int32_t kHalf = kBlock / 2;
  std::int32_t sums[3] = {};
  for (std::int32_t i = 0; i < std::int32_t{kBlock}; ++i) {
    const std::int32_t t = i - kHalf;
    const auto lag = static_cast<std::int32_t>(path[static_cast<std::size_t>(i)]->lag);
    sums[0] += lag;
    sums[1] += t * lag;
    sums[2] += t * t * lag;
  }
  std::int32_t c[3];
  for (std::size_t r = 0; r < 3; ++r) {
    c[r] = std::inner_product(std::begin(sums), std::end(sums), kFit[r], 0);
  }
  const std::int32_t exponent = -static_cast<std::int32_t>(kFitShift);
  std::int32_t error = kLogOfZero;
  for (std::size_t i = 0; i < kBlock; ++i) {
    const std::int32_t t = static_cast<std::int32_t>(i) - kHalf;
    Fit& fit = fits[i];
    fit.lag = path[i]->lag;
    fit.fitted = c[0] + c[1] * t + c[2] * t * t;
    // Held at one sample, because the logarithm below needs a positive number and MakeOutput takes
    // 0 for an empty fit.
    if (fit.fitted < 1) fit.fitted = 1 << kFitShift;
    fit.slope = c[1] + 2 * t * c[2];
    const std::int32_t difference =
        std::abs(fit.fitted - static_cast<std::int32_t>(fit.lag << kFitShift));
    const std::int32_t relative = FxMath_Log(static_cast<std::uint32_t>(difference), exponent) -
                                  FxMath_Log(static_cast<std::uint32_t>(fit.fitted), exponent);
    error = FxMath_LogAddMax(error, 2 * relative);
  }
  return error;
}

// The pitch of the frame that leaves the block: that on which most blocks agree, or which others
// have a multiple of.
PitchContourFrame FxPitchContour::Decide() noexcept {
  Frame& frame = frames_[nbrIn_ % kBlock];
  std::uint32_t best = 0;
  // A fit supports itself, so starting at 1 asks for a second one. With lags of 40, 80 and 80, the
  // 40 gets three votes and each 80 two, so the common period wins.
  std::ptrdiff_t bestSupport = 1;
  for (const Fit& fit : frame.fits) {
    if (fit.lag == 0 || frame.nbrFits < 2) continue;
    const std::ptrdiff_t support = std::ranges::count_if(
        frame.fits, [&fit](const Fit& other) { return IsMultipleOf(other.lag, fit.lag); });
    if (support <= bestSupport) continue;
    bestSupport = support;
    best = fit.lag;
  }
  PitchContourFrame output = MakeOutput({}, false);
  if (best != 0) {
    // From the block with the frame in its middle, or else the nearest.
    constexpr std::size_t kHalf = kBlock / 2;
    // The frame was in the middle when nbrIn_ was three less, which is the same slot as four more.
    // The distances then go one block later, one earlier, two later and so on.
    const std::size_t centre = nbrIn_ + 1 + kHalf;
    for (const std::size_t distance : {0, 1, 6, 2, 5, 3, 4}) {
      const Fit& fit = frame.fits[(centre + distance) % kBlock];
      if (fit.lag != best) continue;
      output = MakeOutput(fit, distance == 0);
      break;
    }
  }
  frame.nbrFits = 0;
  frame.fits = {};
  return output;
}

PitchContourFrame FxPitchContour::MakeOutput(const Fit& fit, bool isCentral) const noexcept {
  if (fit.fitted == 0) return {0, static_cast<std::uint8_t>(kLevelSlope), 0};
  // The dividend takes all 32 bits. Fits that count are near their lags, so the divisor is never 0.
  const std::uint32_t shift = kFitShift + 6;
  const auto room = static_cast<std::uint32_t>(31 - FxMath_BitLength(facts_.hz));
  const std::uint32_t up = std::min(shift, room);
  // The slope is that of the period, so it is subtracted: a period growing by 1 percent a frame
  // gives a change of 15 and an output of 113.
  const std::int64_t change = std::int64_t{settings_.slopeFactor} * fit.slope / fit.fitted;
  return {(facts_.hz << up) / (static_cast<std::uint32_t>(fit.fitted) >> (shift - up)),
          static_cast<std::uint32_t>(std::clamp<std::int64_t>(kLevelSlope - change, 0, 255)),
          isCentral ? 1u : 0u};
}

}  // namespace tessal
