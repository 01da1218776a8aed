/*
 * Turns the level of each frame into a threshold above the noise, follows how loud speech is, and
 * proposes gains that bring speech to a target. Track counts the level into bins, moves noise and
 * spread, and lets FollowSpeech update the speech level. Each such update raises nbrUpdates_, on
 * which StepGain then acts through AdjustGain or CheckGainSettled. A proposal stays in report_
 * until the next Process, and AcknowledgeGain has to answer it before another can follow.
 * SaveState and LoadState carry state_, but not the fields of the gain.
 */
#include "tessal/fxnet/modules/fx_level_tracker.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kLevelTrackerState{0x56414420, 1};
constexpr std::uint8_t kLevelTrackerModule = 6;
constexpr std::uint32_t kToldAbsolute = 1, kToldRelative = 2;  // the level of speech in a record

// Of levels, which are natural logarithms in Q25.
constexpr std::int32_t kOne = 1 << 25;
// In energy 10 dB are ln 10, so 5 dB are 1.1513, which times 2^25 is 38631216.
constexpr std::int32_t kFiveDecibels = 38631216, kSixDecibels = 46357161,
                       kTwelveDecibels = 92714322;
// Fills the ring of levels at first. It counts as far above the noise, so the spread rests until
// the ring has real levels.
constexpr std::int32_t kUnknownLevel = std::numeric_limits<std::int32_t>::max();
constexpr std::int32_t kLowestBinLevel = 0x15000000;  // 10.5
constexpr std::int32_t kNoPeak = -60 * kOne;
constexpr std::int64_t kLeastLoud = -1000000000;  // no sound is as quiet
constexpr std::int64_t kMostWidening = 0x333333;  // 0.1 a frame
// Spreads, in Q30.
constexpr std::int32_t kFirstSpread = 1 << 30;
constexpr std::int32_t kLeastSpread = 0x1d70a3d7;  // 0.46

// How much of the way to a new value is gone at once, of 65536.
constexpr std::int32_t k1Percent = 656, k2Percent = 1310, k5Percent = 3276, k20Percent = 13108,
                       k30Percent = 19660;

// Of gains; 65535 is the highest one.
constexpr std::uint16_t kLooseTolerance = 13107;
constexpr std::uint16_t kTightTolerance = 7864;
constexpr std::uint16_t kAnswerFrames = 50;
constexpr std::uint16_t kSettledUpdates = 10;
constexpr std::int64_t kAcceptedDeviation = 6710887;  // 0.2
constexpr std::uint16_t kLowestGain = 6555;

// The levels of the bins: 10.5 to 31, in single precision.
constexpr auto kBinLevels = [] {
  // Both ends are included, so the step is 20.5 / 149 = 0.138. BinOf is the way back and must keep
  // the same start and step.
  std::array<std::int32_t, 150> levels{};
  for (std::size_t i = 0; i < levels.size(); ++i) {
    const auto level = static_cast<float>(10.5 + 20.5 * static_cast<double>(i) / 149);
    levels[i] = static_cast<std::int32_t>(static_cast<double>(level) * 33554432);
  }
  return levels;
}();

// The upper half, of which products fit 32 bits.
std::int32_t High(std::int64_t value) noexcept { return Saturate<std::int16_t>(value >> 16); }
std::int32_t Add(std::int64_t a, std::int64_t b) noexcept { return Saturate<std::int32_t>(a + b); }

std::uint16_t BinOf(std::int32_t level) noexcept {
  // 59542 / 2^22 turns Q9 into bins, 7.27 for each 1.0. A level of 20.5 is 10 above the lowest:
  // 5120 * 59542 makes 72.7 bins, rounded to 73. Levels outside the range go to bin 0 or 149.
  const std::int64_t scaled = std::int64_t{High(std::int64_t{level} - kLowestBinLevel)} * 59542;
  return static_cast<std::uint16_t>((std::clamp<std::int64_t>(scaled, 0, 0x25400000) + 0x200000) >>
                                    22);
}

// By more than half a percent.
bool HasChanged(std::uint32_t gain, std::uint32_t before) noexcept {
  const std::uint32_t difference = gain > before ? gain - before : before - gain;
  return difference > (before * 20972) >> 22;
}

}  // namespace

FxLevelTracker::FxLevelTracker(FxRate rate)
    : FxModule(1, 1), settings_{rate}, tolerance_(kLooseTolerance) {
  SetInputSize(0, 4);
  SetOutputSize(0, 4);
  Reset();
}

// Forgets the sound heard and the locked gain, but gain tracking stays as it was set.
void FxLevelTracker::Reset() noexcept {
  state_ = {};
  state_.skip = settings_.skipped;
  state_.levels.fill(kUnknownLevel);
  lockedGain_ = 0;
}

void FxLevelTracker::Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) {
  report_.reset();
  if (inputs.Has(0)) {
    const std::int32_t threshold = Track(*inputs.As<std::int32_t>(0));
    if (auto* const output = Append<std::int32_t>(0)) *output = threshold;
    if (isGainTracked()) StepGain(frameNumber);
  }
  if (hasEnded) MarkOutputsEnded();
}

void FxLevelTracker::Initialise(std::int32_t level) noexcept {
  state_.spread = kFirstSpread;
  state_.noise = level;
  // kOne is the first spread in Q25, so both forms mean the same loudness, and TellSpeech turns
  // one into the other.
  state_.speech = isGainTracked() ? settings_.firstSpeech
                                  : Add(level, std::int64_t{kOne} + settings_.firstSpeech);
  state_.peak = kNoPeak;
  // binOf and nextBin may keep old values: with nbrBinned at 0, CountLevel takes nothing out until
  // the whole ring is written again.
  state_.bins.fill(0);
  state_.nbrBinned = 0;
  state_.isInitialised = true;
  nbrUpdates_ = 0;
}

// Returns how many levels are a seventh of those counted.
std::uint32_t FxLevelTracker::CountLevel(std::int32_t level) noexcept {
  if (state_.nbrBinned == kNbrLevels) {
    --state_.bins[state_.binOf[state_.nextBin]];
  } else {
    ++state_.nbrBinned;
  }
  const std::uint16_t bin = BinOf(level);
  ++state_.bins[bin];
  state_.binOf[state_.nextBin] = bin;
  state_.nextBin = static_cast<std::uint16_t>((state_.nextBin + 1) % kNbrLevels);
  // 15 percent, rounded up: 1 of a single level, 6 of 40. It is at least 1 and at most nbrBinned,
  // so the searches in Track end inside the bins.
  return (state_.nbrBinned * 1228u + 8191) / 8192;
}

std::int32_t FxLevelTracker::Track(std::int32_t level) noexcept {
  if (!state_.isInitialised) Initialise(level);
  if (state_.skip > 0) {
    --state_.skip;
    // Each skipped frame starts anew, so the first one after them sets the noise. Until then the
    // threshold is 1.5 above the level itself.
    state_.isInitialised = false;
    return Add(level, kOne + kOne / 2);
  }

  const std::uint32_t share = CountLevel(level);
  // With 40 levels these become the bins of the sixth lowest and the sixth highest, so a few
  // outliers do not matter.
  std::size_t low = 0, high = kNbrBins - 1;
  for (std::uint32_t count = state_.bins[low]; count < share; count += state_.bins[low]) ++low;
  for (std::uint32_t count = state_.bins[high]; count < share; count += state_.bins[high]) --high;
  const std::int64_t highLevel = kBinLevels[high];

  // The noise falls faster than it rises, or speech would lift it.
  const std::int32_t toNoise = High(std::int64_t{kBinLevels[low]} - state_.noise);
  // Q9 times a share of 65536 is Q25 again. A rise counts as 256, or 0.5, at most, so the noise
  // gains no more than 0.005 a frame, while a fall goes 5 percent of the way.
  state_.noise =
      Add(state_.noise, toNoise <= 0 ? toNoise * k5Percent : std::min(toNoise, 256) * k1Percent);

  const std::int32_t delayed = state_.levels[state_.nextLevel];
  state_.levels[state_.nextLevel] = level;
  state_.nextLevel = (state_.nextLevel + 1) % kDelay;
  // So does the spread, which rests while there is speech.
  if (std::int64_t{delayed} - state_.noise < (state_.spread >> 5) + kOne / 2) {
    const std::int64_t difference = highLevel - (state_.spread >> 5) - state_.noise;
    // Q25 >> 11 is Q14, and times a share of 65536 it is Q30. Widening takes 2 percent of 0.1 at
    // most, or 0.002 a frame; narrowing takes 20 percent of the gap.
    const std::int64_t step =
        difference > 0 ? (std::min(difference, kMostWidening) >> 11) * k2Percent
                       : std::int64_t{Saturate<std::int16_t>(difference >> 11)} * k20Percent;
    state_.spread = std::max(Add(state_.spread, step), kLeastSpread);
  }

  // One and a half times the spread above the noise.
  const std::int32_t threshold = Add(std::int64_t{High(state_.spread)} * 3072, state_.noise);
  // While the gain is tracked, speech and peak are held relative to spread plus noise, otherwise
  // as plain levels. This offset converts between the two.
  const std::int64_t offset = isGainTracked() ? std::int64_t{state_.spread >> 5} + state_.noise : 0;
  // The peak sinks by 1 percent of the distance from threshold to speech, then is lifted to the
  // high level if that is above it.
  state_.peak =
      Add(state_.peak,
          std::int64_t{High(state_.speech - std::int64_t{threshold} + offset)} * -k1Percent);
  state_.peak = Saturate<std::int32_t>(std::max(std::int64_t{state_.peak}, highLevel - offset));
  FollowSpeech(level, threshold, offset);
  return threshold;
}

// Speech is as loud as the peaks of what stays loud for a while.
void FxLevelTracker::FollowSpeech(std::int32_t level, std::int32_t threshold,
                                  std::int64_t offset) noexcept {
  const std::int64_t loud = std::max(std::int64_t{threshold} + kFiveDecibels, kLeastLoud);
  state_.loudRun = level > loud ? Saturate<std::uint16_t>(std::min(state_.loudRun + 1, 0x7fff)) : 0;
  if (state_.loudRun > settings_.loudRun) {
    // A new stretch of speech starts its peak at the threshold, so older peaks do not count. Loud
    // frames during a hold only renew it.
    if (state_.hold == 0) state_.peak = Saturate<std::int32_t>(threshold - offset);
    state_.hold = settings_.hold;
  }
  if (state_.hold == 0) {
    state_.interval = 0;
    return;
  }
  --state_.hold;
  ++state_.interval;
  // Besides the regular interval, the end of a hold brings an update, and so does a peak more than
  // 1.0, or 4.3 dB, above speech.
  const bool isDue = state_.interval == settings_.updateEvery || state_.hold == 0 ||
                     state_.peak > std::int64_t{state_.speech} + kOne;
  if (!isDue) return;
  state_.interval = 0;
  const std::int32_t toPeak = High(std::int64_t{state_.peak} - state_.speech);
  state_.speech = Add(state_.speech, std::int64_t{toPeak} * (toPeak > 0 ? k30Percent : k5Percent));
  ++nbrUpdates_;
}

// While the gain is tracked, speech is told relative to noise and spread: a gain moves all alike.
void FxLevelTracker::TellSpeech(bool wasRelative, bool isRelative) noexcept {
  if (wasRelative == isRelative) return;
  // With noise at 12, spread at 1 and speech at 16, the relative value is 3.
  const std::int64_t offset = std::int64_t{state_.spread >> 5} + state_.noise;
  state_.speech = Saturate<std::int32_t>(state_.speech + (isRelative ? -offset : offset));
}

// A gain of 0 ends the tracking. Another new gain drops the wait and the lock, while the same gain
// again leaves both alone unless the tolerance changes.
void FxLevelTracker::SetGainTracking(std::uint16_t gain, bool isLoose) noexcept {
  if (gain != trackedGain_) {
    // This has to come before trackedGain_ changes, while isGainTracked() still tells how speech
    // is held.
    TellSpeech(isGainTracked(), gain != 0);
    trackedGain_ = gain;
    if (gain != 0) {
      gain_ = gain;
      waiting_ = 0;
      lockedGain_ = 0;
    }
  }
  const std::uint16_t tolerance = isLoose ? kLooseTolerance : kTightTolerance;
  if (tolerance != tolerance_) lockedGain_ = 0;
  tolerance_ = tolerance;
}

// Takes the gain that is now in force, which need not be the one proposed.
void FxLevelTracker::AcknowledgeGain(std::uint16_t gain) noexcept {
  waiting_ = 0;
  gain_ = gain;
}

void FxLevelTracker::StepGain(std::uint32_t frame) noexcept {
  // Without an answer in time the proposal is dropped. gain_ stays 0, so nothing is proposed until
  // a gain is told.
  if (waiting_ > 0 && --waiting_ == 0) {
    isChangePending_ = false;
    nbrUpdates_ = 0;
  }
  if (nbrUpdates_ >= (lockedGain_ != 0 ? 2 : 1) && nbrUpdates_ != nbrUpdatesBefore_) {
    if (isChangePending_) {
      CheckGainSettled();
    } else {
      AdjustGain(frame);
    }
  }
  // Taken last, because the steps may clear the count. Otherwise a count going from 1 to 0 and
  // back to 1 would look unchanged, and that update would be missed.
  nbrUpdatesBefore_ = nbrUpdates_;
}

void FxLevelTracker::CheckGainSettled() noexcept {
  if (gain_ == 0) return;
  isChangePending_ = false;
  // After a real change, or with a lock, counting starts again, so that old updates do not count
  // for the new gain. If the gain stayed, more than kSettledUpdates updates lock it.
  if (lockedGain_ != 0 || HasChanged(gain_, lastGain_)) {
    nbrUpdates_ = 0;
  } else if (nbrUpdates_ > kSettledUpdates) {
    nbrUpdates_ = 0;
    lockedGain_ = gain_;
  }
}

void FxLevelTracker::AdjustGain(std::uint32_t frame) noexcept {
  if (gain_ == 0 || waiting_ > 0) return;
  lastGain_ = gain_;
  const std::int64_t level = std::int64_t{state_.spread >> 5} + state_.noise + state_.speech;
  const std::int64_t deviation = level - settings_.targetLevel;
  if (std::abs(deviation) > kAcceptedDeviation) {
    // A factor of 32768 keeps the gain, as gain_ is halved and the shift is 14. With a gainStep of
    // 32 and speech 1.0 too loud it is 32768 - 32 * 256 = 24576, and a gain of 40000 becomes
    // 30000.
    const std::int64_t factor = 32768 - settings_.gainStep * (deviation >> 17);
    std::int64_t gain = std::clamp<std::int64_t>((factor * (gain_ >> 1)) >> 14, 1, 65535);
    if (lockedGain_ != 0) {
      gain = std::clamp<std::int64_t>(gain, std::max(lockedGain_ - tolerance_, 1),
                                      std::min(lockedGain_ + tolerance_, 65535));
    }
    if (gain != gain_) {
      report_ = GainReport{false, static_cast<std::uint16_t>(gain), frame};
      // 0 means that the gain is not known until the answer comes, and AdjustGain and
      // CheckGainSettled do nothing meanwhile.
      gain_ = 0;
      waiting_ = kAnswerFrames;
      isChangePending_ = true;
      return;
    }
  }
  if (lockedGain_ != 0) {
    nbrUpdates_ = 0;
  } else if (nbrUpdates_ > kSettledUpdates) {
    nbrUpdates_ = 0;
    lockedGain_ = gain_;
    // At 65535 the clamp leaves the gain as it is, so speech that is still too quiet gets here.
    // The report comes once for a lock, since later calls take the branch above.
    const bool isTooQuiet = gain_ == 65535 && deviation < -kTwelveDecibels;
    const bool isTooLoud = gain_ < kLowestGain && deviation > kSixDecibels;
    if (isTooQuiet || isTooLoud) report_ = GainReport{true, 0, frame};
  }
}

// After the header:
//
//   i32 speech   u32 how it is told   u32 0   i32 spread   i32 noise   i32 peak
//   i32 levels[20]   u32 nextLevel
//   u16 isInitialised   u16 loudRun   u16 hold   u16 skip   u16 interval
//   u16 bins[150]   u16 nbrBinned   u16 binOf[40]   u16 nextBin
void FxLevelTracker::SaveState(ByteWriter& out) const {
  WriteStateHeader(out, kLevelTrackerState, kLevelTrackerModule);
  out.Write<std::int32_t>(state_.speech);
  out.U32(isGainTracked() ? kToldRelative : kToldAbsolute);
  out.U32(0);
  for (const std::int32_t level : {state_.spread, state_.noise, state_.peak}) {
    out.Write<std::int32_t>(level);
  }
  out.Array<std::int32_t>(state_.levels);
  out.U32(state_.nextLevel);
  out.U16(state_.isInitialised ? 1 : 0);
  for (const std::uint16_t count : {state_.loudRun, state_.hold, state_.skip, state_.interval}) {
    out.U16(count);
  }
  out.Array<std::uint16_t>(state_.bins);
  out.U16(state_.nbrBinned);
  out.Array<std::uint16_t>(state_.binOf);
  out.U16(state_.nextBin);
}

void FxLevelTracker::LoadState(ByteReader& in) {
  ReadStateHeader(in, kLevelTrackerState);
  State state;
  state.speech = in.I32();
  const std::uint32_t told = in.U32();
  in.Skip(4);
  for (std::int32_t* const level : {&state.spread, &state.noise, &state.peak}) *level = in.I32();
  for (std::int32_t& level : state.levels) level = in.I32();
  state.nextLevel = in.U32();
  in.Check(state.nextLevel < kDelay);
  state.isInitialised = in.U16() != 0;
  for (std::uint16_t* const count : {&state.loudRun, &state.hold, &state.skip, &state.interval}) {
    *count = in.U16();
  }
  for (std::uint16_t& bin : state.bins) bin = in.U16();
  state.nbrBinned = in.U16();
  for (std::uint16_t& bin : state.binOf) bin = in.U16();
  state.nextBin = in.U16();
  in.Check(state.nextBin < kNbrLevels && state.nbrBinned <= kNbrLevels);
  if (state.isInitialised) {  // else they are cleared before they are used
    // The bins must count what the ring holds, or they would run out of levels.
    std::array<std::uint16_t, kNbrBins> bins{};
    // Goes back from the newest entry: with nextBin at 2 and three levels in a ring of 40, the
    // entries are 1, 0 and 39. Adding kNbrLevels keeps the index from wrapping below 0.
    for (std::size_t i = 1; i <= state.nbrBinned; ++i) {
      const std::uint16_t bin = state.binOf[(state.nextBin + kNbrLevels - i) % kNbrLevels];
      in.Check(bin < kNbrBins);
      ++bins[bin];
    }
    in.Check(bins == state.bins);
  }
  state_ = state;
  // Old sessions have 0 there: they are taken for those of a host like this one.
  const bool isKnown = told == kToldRelative || told == kToldAbsolute;
  // Follows the assignment because it needs the loaded noise and spread. Speech is converted only
  // if it was saved in the other form than is used now.
  if (isKnown) TellSpeech(told == kToldRelative, isGainTracked());
}

}  // namespace tessal
