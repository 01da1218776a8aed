#include "tessal/fxnet/modules/fx_noise_estimator.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <tuple>

#include "tessal/fxnet/modules/fx_audio_frame.h"
#include "tessal/platform/error.h"
#include "tessal/platform/fx_math.h"
#include "tessal/platform/vector_clones.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kNoiseEstimatorState{0x53504543, 3};

// Logarithms in Q25, as all levels. A number in a name is what the logarithm stands for.
constexpr std::int32_t kLn2 = kLn2Q25;
constexpr std::int32_t kLn5 = 54003775, kLn10 = 77261935;
constexpr std::int32_t kLn0_9 = -3535312, kLn0_8 = -7487455, kLn0_75 = -9653009;
constexpr std::int32_t kLn1_1 = 3195698, kLn1_7 = 17804930;
constexpr std::int32_t k3dB = 23178580, k6dB = 2 * k3dB, k8dB = 61809548, k10dB = kLn10;
constexpr std::int32_t k20dB = 154523870, k30dB = 231785805, k40dB = 309047740;
constexpr std::int32_t kSilent = -k40dB;  // a band without speech

// How a level follows a new one: the shares of the old and of the new.
struct Pace {
  std::int32_t before, now;
};
constexpr Pace kRise{-677890, -131258542};  // 0.98 and 0.02
constexpr Pace kFall{-168193, -177782030};  // 0.995 and 0.005

constexpr std::uint32_t kLevelWindowMs = 1080;
constexpr std::size_t kMedianLength = 7;
constexpr std::size_t kNbrBlocks = 8;
constexpr std::uint32_t kStationaryFrames = 40;
constexpr std::uint32_t kLongestSpeechRun = 70;
constexpr std::uint32_t kStationarySpread = 50000000;  // for each band
constexpr std::uint32_t kLongSpeech = 150;             // frames: need not end for a warning

// The first sound behind silence is judged for so many frames. Until then it may be speech, but not
// surely. Bands of any noise are about 0.5 away from their mean, those of speech hardly ever less
// than 0.7.
constexpr std::uint32_t kJudgedFrames = 10;
constexpr std::uint32_t kNotSurelySpeech = 0x78000000;
constexpr std::int64_t kSteady = 23488102;

std::int32_t Log(double value) {
  return static_cast<std::int32_t>(std::lround(std::log(value) * (1 << 25)));
}

// Groups of bands. From the sum of what rises in a group, about the logarithm of its number of
// bands is taken, which leaves the mean.
struct Group {
  std::size_t end;
  std::int32_t offset;
};
std::span<const Group> GroupsOf(FxRate rate) noexcept {
  static constexpr Group k8000[] = {{15, 90884558}, {24, 73755737}};
  static constexpr Group k11000[] = {{15, 90884558}, {24, 73755737}, {30, 60143310}};
  static constexpr Group k16000[] = {{15, 90884558}, {24, 73755737}, {34, 77288139}};
  if (rate == FxRate::Hz8000) return k8000;
  if (rate == FxRate::Hz11000) return k11000;
  return k16000;
}

// How fast the noise follows a frame that may hold speech: 50 steps from 0.1 down to 0, while the
// frame goes from 10 dB below the noise to 3 dB above it. What is louder is speech.
struct TrackingWeights {
  static constexpr std::int32_t kStep = (k10dB + k3dB) / 50;

  std::array<std::int32_t, 50> before, now;
  TrackingWeights() {
    for (std::size_t i = 0; i < before.size(); ++i) {
      before[i] = Log(0.9 + 0.002 * static_cast<double>(i));
      now[i] = Log(0.1 - 0.002 * static_cast<double>(i));
    }
  }
};

// Half of the exponential integral E1, over its argument from 10^-5 to 20 in logarithmic steps.
class GainTable {
 public:
  static constexpr std::int32_t kFirst = -386309675, kLast = 100520075, kStep = 4425725;

  GainTable() {
    for (std::size_t i = 0; i < values_.size(); ++i) {
      const double v = (kFirst + static_cast<double>(i) * kStep) / (1 << 25);
      // A little more than the integral itself.
      values_[i] =
          static_cast<std::int32_t>(std::lround(-0.5 * std::expint(-std::exp(v)) * (1 << 25)) + 11);
    }
  }
  std::int32_t At(std::int32_t v) const noexcept {
    if (v <= kFirst) return values_.front();
    if (v >= kLast) return 0;
    const std::int32_t i = (v - kFirst) / kStep;
    const std::int32_t part = v - kFirst - i * kStep;
    const std::int32_t change = values_[i + 1] - values_[i];
    // In 32 bits, so larger parts are taken less exactly.
    if (part < 970) return values_[i] + change * part / kStep;
    return values_[i] + 8192 * ((((part + 64) >> 7) * ((change + 32) >> 6)) / kStep);
  }

 private:
  std::array<std::int32_t, 111> values_;
};

// Makes a mean of so many frames one of the next one, too.
Pace PaceOfMean(double nbrFrames) {
  return {Log(nbrFrames / (nbrFrames + 1)), Log(1 / (nbrFrames + 1))};
}

// Puts the smaller value of each column into the first row.
TESSAL_VECTOR_CLONES
void OrderRows(std::int32_t* __restrict__ first, std::int32_t* __restrict__ second,
               std::size_t size) noexcept {
  for (std::size_t c = 0; c < size; ++c) {
    const std::int32_t low = std::min(first[c], second[c]);
    second[c] = std::max(first[c], second[c]);
    first[c] = low;
  }
}

// Neighbours change places until all columns are sorted; all of them at the same time.
void SortColumns(std::vector<std::vector<std::int32_t>>& rows) noexcept {
  for (std::size_t round = 0; round < rows.size(); ++round) {
    for (std::size_t i = round % 2; i + 1 < rows.size(); i += 2) {
      OrderRows(rows[i].data(), rows[i + 1].data(), rows[i].size());
    }
  }
}

std::int32_t Follow(std::int32_t level, std::int32_t now, Pace pace) noexcept {
  return FxMath_LogAddMax(level + pace.before, now + pace.now);
}

// Of two times as many bands. Each sum waits for the one before, so two of them side by side take
// hardly longer than one.
std::pair<std::int32_t, std::int32_t> LevelsOf(std::span<const std::int32_t> a,
                                               std::span<const std::int32_t> b) noexcept {
  std::int32_t levelOfA = kLogOfZero, levelOfB = kLogOfZero;
  for (std::size_t c = 0; c < a.size(); ++c) {
    levelOfA = FxMath_LogAddNext(levelOfA, a[c]);
    levelOfB = FxMath_LogAddNext(levelOfB, b[c]);
  }
  return {levelOfA, levelOfB};
}

// The logarithm of a difference; what is left of nothing counts as silent.
std::int32_t Without(std::int32_t value, std::int32_t noise) noexcept {
  const std::int32_t rest = std::max(FxMath_LogSubtract(value, noise), kSilent);
  return value > noise ? rest : kSilent;
}

}  // namespace

FxNoiseEstimator::FxNoiseEstimator(FxRate rate, Role role)
    : FxModule(2, role == Role::Main ? 5 : 2),
      isMain_(role == Role::Main),
      settings_{rate},
      nbrBands_(FactsOf(rate).nbrBands),
      logOdds_(settings_.oddsLength),
      speechLevelFloor_(kLogOfZero),
      maxSpeechLevel_(kLogOfZero) {
  SetInputSize(0, static_cast<std::uint32_t>(4 * nbrBands_));
  SetInputSize(1, 1);
  SetOutputSize(0, static_cast<std::uint32_t>(2 * nbrBands_));
  SetOutputSize(1, 1);
  if (isMain_) {
    SetOutputSize(2, 4);
    SetOutputSize(3, 4);
    SetOutputSize(4, 2);
  }
  SetFrameShift(FactsOf(rate).frameShift);
  if (isMain_) SetActive(true);
}

void FxNoiseEstimator::SetActive(bool isActive) {
  if (isActive == isActive_) return;
  isActive_ = isActive;
  const Bands none(isActive ? nbrBands_ : 0);
  for (Bands* const bands :
       {&noise_, &posterior_, &feedback_, &clean_, &ratios_, &reference_, &filled_, &room_}) {
    *bands = none;
  }
  knowsNoise_ = false;
  history_.assign(isActive ? settings_.historyLength : 0, none);
  median_.assign(isActive ? kMedianLength : 0, none);
  blocks_.assign(isActive ? kNbrBlocks : 0, none);
  if (!isMain_) isActive ? AttachInputs() : DetachInputs();
  Reset();
}

void FxNoiseEstimator::SetFrameShift(std::uint32_t samples) {
  const std::uint32_t ms = samples / (HzOf(settings_.rate) / 1000);
  if (ms == 0) throw ArgError("Frame shift is too small");
  nbrInitialFrames_ = ms < 14 ? settings_.nbrInitialShort : settings_.nbrInitialLong;
  levelWindow_ = kLevelWindowMs / ms;
}

void FxNoiseEstimator::Reset() noexcept {
  for (Bands* const bands : {&posterior_, &feedback_}) std::ranges::fill(*bands, 0);
  std::ranges::fill(logOdds_, 0);
  probability_ = {};
  historyAt_ = nbrInHistory_ = logOddsAt_ = 0;
  initialFrame_ = speechRun_ = nbrJudged_ = 0;
  signalToNoise_ = 0;
  maxSpeechLevel_ = kLogOfZero;
  nbrSpeechFrames_ = nbrBelowLevel_ = 0;
  block_ = nbrBlocks_ = 0;
  stationary_ = 0;
}

void FxNoiseEstimator::Restart() noexcept {
  hasEnded_ = false;
  if (!isActive_) return;
  Reset();
  nbrFrames_ = 0;
  isDropExpected_ = hasDropped_ = false;
  KeepLevel();
}

void FxNoiseEstimator::KeepLevel() noexcept {
  if (!isActive_) return;
  keptSpeechLevel_ = speechLevel_;
  hadSpeechLevel_ = hasSpeechLevel_;
  // The speaker stays at least half as loud.
  speechLevelFloor_ = hasSpeechLevel_ ? WrapSub(speechLevel_, kLn2) : kLogOfZero;
}

void FxNoiseEstimator::RestoreLevel() noexcept {
  if (!isActive_) return;
  speechLevel_ = keptSpeechLevel_;
  hasSpeechLevel_ = hadSpeechLevel_;
}

void FxNoiseEstimator::SaveState(ByteWriter& out, std::uint8_t module) const {
  WriteStateHeader(out, kNoiseEstimatorState, module);
  out.I32(speechLevel_);
  out.U32(hasSpeechLevel_);
}

void FxNoiseEstimator::LoadState(ByteReader& in) {
  ReadStateHeader(in, kNoiseEstimatorState);
  const std::int32_t level = in.I32();
  hasSpeechLevel_ = in.U32() != 0;
  speechLevel_ = level;
}

void FxNoiseEstimator::Report(LevelWarning warning) {
  if (isMain_) reports_.push_back({warning, firstFrame_ + nbrFrames_});
}

void FxNoiseEstimator::ReportTooQuiet() {
  Report(LevelWarning::TooQuiet);
  maxSpeechLevel_ = std::numeric_limits<std::int32_t>::max();  // once is enough
}

void FxNoiseEstimator::CheckSpeechLevel() {
  if (!isMain_ || nbrSpeechFrames_ < 3) return;
  if (maxSpeechLevel_ < settings_.lowLevel) {
    ReportTooQuiet();
  } else if (std::int64_t{maxSpeechLevel_} - noiseLevel_ < settings_.lowSnr) {
    Report(LevelWarning::TooNoisy);
  }
}

void FxNoiseEstimator::EndSpeech() {
  reports_.clear();
  if (nbrSpeechFrames_ < 3) return;
  CheckSpeechLevel();
  maxSpeechLevel_ = kLogOfZero;
  nbrSpeechFrames_ = 0;
}

std::int32_t FxNoiseEstimator::GetSignalToNoise() const noexcept {
  // 100 * 20 / ln(10) / 2 of a logarithm in Q25, rounded.
  const std::int64_t q = ((std::int64_t{signalToNoise_} + 38631) * 1821561549) >> 47;
  return static_cast<std::int32_t>(q < 0 ? q + 1 : q);
}

// The background.

void FxNoiseEstimator::FillInNoise() noexcept {
  // What is hardly lower is the room: a quiet one, or where the muting begins and ends.
  for (std::size_t c = 0; c < nbrBands_; ++c) {
    filled_[c] = x_[c] < noise_[c] - k6dB ? noise_[c] : x_[c];
  }
  x_ = filled_.data();
}

// While only silence is known, any sound seems to be speech. But a room is steady.
void FxNoiseEstimator::JudgeFirstSound(bool isMuted) {
  if (isMuted) {
    nbrJudged_ = 0;
    return;
  }
  if (nbrJudged_ == 0) {
    room_.assign(x_, x_ + nbrBands_);
    unsteadiness_ = 0;
  } else {
    const Pace mean = PaceOfMean(nbrJudged_);
    for (std::size_t c = 0; c < nbrBands_; ++c) {
      unsteadiness_ += std::abs(std::int64_t{x_[c]} - room_[c]);
      room_[c] = Follow(room_[c], x_[c], mean);
    }
  }
  if (++nbrJudged_ < kJudgedFrames) return;
  knowsNoise_ = true;
  if (unsteadiness_ > kSteady * (kJudgedFrames - 1) * static_cast<std::int64_t>(nbrBands_)) return;
  Reset();
  RestoreLevel();
  noise_ = room_;
  initialFrame_ = nbrInitialFrames_;
  hasFoundRoom_ = true;
}

void FxNoiseEstimator::CheckStationarity() {
  stationary_ = 0;
  const std::size_t row = nbrFrames_ % kMedianLength;
  std::copy_n(x_, nbrBands_, median_[row].begin());
  if (row != kMedianLength - 1) return;
  SortColumns(median_);
  Bands& newest = blocks_[block_];
  newest = median_[kMedianLength / 2];
  if (nbrBlocks_ == 0) {
    reference_ = newest;
  } else if (nbrBlocks_ == 1) {
    for (std::size_t c = 0; c < nbrBands_; ++c) {
      if (reference_[c] < newest[c]) reference_[c] = blocks_[0][c] = newest[c];
    }
  }
  block_ = (block_ + 1) % kNbrBlocks;
  nbrBlocks_ = std::min(nbrBlocks_ + 1, kNbrBlocks);
  if (!hasDropped_) CheckLevelDrop();

  // Speech never stays the same for so long.
  if (nbrBlocks_ < kNbrBlocks || speechRun_ <= kLongestSpeechRun) return;
  std::uint64_t spread = 0;
  for (std::size_t c = 0; c < nbrBands_; ++c) {
    std::int64_t low = blocks_[0][c], high = low;
    for (const Bands& block : blocks_) {
      low = std::min<std::int64_t>(low, block[c]);
      high = std::max<std::int64_t>(high, block[c]);
    }
    spread += static_cast<std::uint64_t>(high - low);
  }
  if (spread >= nbrBands_ * kStationarySpread) return;
  stationary_ = kStationaryFrames;
  // All blocks are alike, so any will do. That its last bits go is part of the exact result.
  const auto nbr = static_cast<std::int32_t>(kNbrBlocks);
  for (std::size_t c = 0; c < nbrBands_; ++c) noise_[c] = blocks_[0][c] / nbr * nbr;
}

// Did the sound begin much louder than it went on? Then what it began with was no background.
void FxNoiseEstimator::CheckLevelDrop() {
  const std::int32_t s = signalToNoise_;
  // About 3 dB for each 10 dB of signal to noise above 10.
  std::int64_t allowed = 0;
  const auto above = [s](std::int32_t base) {
    return 90852 * (((std::int64_t{s} - base) * 1865283275) >> 49);
  };
  if (s > k40dB) {
    allowed = 3 * std::int64_t{kLn2};
  } else if (s > k30dB) {
    allowed = 2 * std::int64_t{kLn2} + above(k30dB);
  } else if (s > k20dB) {
    allowed = kLn2 + above(k20dB);
  } else if (s > kLn10) {
    allowed = above(kLn10);
  }
  std::uint64_t drop = 0;
  for (std::size_t c = 0; c < nbrBands_; ++c) {
    std::int32_t least = blocks_[0][c];
    for (std::size_t i = 1; i < nbrBlocks_; ++i) least = std::min(least, blocks_[i][c]);
    drop +=
        static_cast<std::uint64_t>(std::max<std::int64_t>(0, reference_[c] - (least + allowed)));
  }
  // Of all bands together: a suspicion at the start, and what confirms it.
  const FxRate rate = settings_.rate;
  const std::uint32_t suspected = ByRate(rate, 900000000u, 900000000u, 1000000000u);
  const std::uint32_t needed = s > k20dB ? ByRate(rate, 1700000000u, 1700000000u, 2000000000u)
                                         : ByRate(rate, 1200000000u, 1200000000u, 1500000000u);
  if (nbrFrames_ <= 100 && drop >= suspected) isDropExpected_ = true;
  if (isDropExpected_ && drop >= needed) {
    hasDropped_ = true;
    Report(LevelWarning::LevelDrop);
  }
}

void FxNoiseEstimator::UpdateNoise() {
  if (initialFrame_ < nbrInitialFrames_) {
    if (initialFrame_ == 0) {
      std::copy_n(x_, nbrBands_, noise_.begin());
    } else {
      const Pace mean = PaceOfMean(initialFrame_);
      for (std::size_t c = 0; c < nbrBands_; ++c) noise_[c] = Follow(noise_[c], x_[c], mean);
    }
    ++initialFrame_;
    probability_ = {};
    return;
  }
  UpdateSpeechProbability();
  logOdds_[logOddsAt_] = probability_.fast;
  logOddsAt_ = (logOddsAt_ + 1) % logOdds_.size();
  if (nbrInHistory_ < settings_.historyLength) {
    ++nbrInHistory_;
  } else if (const std::int32_t most = *std::ranges::max_element(logOdds_); most <= -kLn2) {
    speechRun_ = 0;
    // The surer the silence, the faster the noise follows.
    const std::int32_t t = FxMath_LogAddMax(0, settings_.oddsWeight + most);
    const std::int32_t now = std::min(-t, settings_.mostFollowed);
    const Pace pace{FxMath_LogSubtract(0, now), now};
    const Bands& delayed = history_[historyAt_];
    for (std::size_t c = 0; c < nbrBands_; ++c) noise_[c] = Follow(noise_[c], delayed[c], pace);
  } else {
    ++speechRun_;
    TrackNoiseUnderSpeech();
  }
  std::copy_n(x_, nbrBands_, history_[historyAt_].begin());
  historyAt_ = (historyAt_ + 1) % settings_.historyLength;
}

void FxNoiseEstimator::TrackNoiseUnderSpeech() {
  static const TrackingWeights weights;
  const Bands& delayed = history_[historyAt_];
  for (std::size_t c = 0; c < nbrBands_; ++c) {
    clean_[c] = Without(delayed[c], noise_[c]);
    ratios_[c] = WrapSub(clean_[c], noise_[c]);
  }
  FillValleys(clean_, ratios_, -kLn2, kLn10);
  for (std::size_t c = 0; c < nbrBands_; ++c) {
    const std::int64_t snr = std::int64_t{clean_[c]} - noise_[c];
    if (snr >= k3dB) continue;
    constexpr std::int32_t kStep = TrackingWeights::kStep;
    const std::int64_t above = snr + k10dB + kStep / 2;
    // Taken more exactly where 32 bits have room for that.
    const std::int64_t step = snr <= -k10dB      ? 0
                              : above < 42949672 ? 50 * above / (k10dB + k3dB)
                                                 : above / kStep;
    if (step >= static_cast<std::int64_t>(weights.now.size())) continue;
    noise_[c] = FxMath_LogAddMax(noise_[c] + weights.before[step], delayed[c] + weights.now[step]);
  }
}

// Between two peaks of a spectrum speech never falls as deep as the noise makes it seem.
void FxNoiseEstimator::FillValleys(Bands& values, const Bands& ratios, std::int32_t threshold,
                                   std::int32_t slope) const noexcept {
  const std::size_t n = nbrBands_;
  if (n < 2) return;
  bool isRising = values[1] > values[0];
  for (std::size_t begin = 0; begin < n - 1;) {
    std::int32_t least = ratios[begin];
    std::size_t end = begin + 1;
    while (end < n - 1) {
      const bool rises = values[end + 1] > values[end];
      if (!rises && isRising) {
        isRising = rises;
        break;
      }
      least = std::min(least, ratios[end]);
      ++end;
      isRising = rises;
    }
    if (least < threshold) {
      // Slopes are gentler for high bands.
      const auto factor =
          static_cast<std::int32_t>(65536 - ((begin + 1 + end) * 65536 + n) / (2 * n));
      const auto fill = [&](std::size_t from, std::size_t to, std::size_t step) {
        std::int32_t fall = slope;
        std::int32_t floor = WrapSub(values[from], slope);
        for (std::size_t j = from + step; j != to; j += step) {
          if (values[j] < floor) {
            values[j] = floor;
            fall = (fall >> 16) * factor;
          } else {
            fall = slope;
          }
          floor = WrapSub(values[j], fall);
        }
      };
      fill(begin, end, 1);
      fill(end, begin, static_cast<std::size_t>(-1));
    }
    begin = end;
  }
}

// Speech.

void FxNoiseEstimator::UpdateSpeechProbability() noexcept {
  const std::int32_t s = signalToNoise_;
  // Clear speech is held against higher thresholds.
  std::int32_t fast = 0, slow = 0, bias = 0;
  if (s > k40dB) {
    fast = 2 * kLn2;
    slow = 5 * kLn2;
    bias = -kLn10;
  } else if (s > k30dB) {
    fast = kLn2;
    slow = 4 * kLn2;
    bias = -kLn10;
  } else if (s > k20dB) {
    slow = 3 * kLn2;
  } else if (s > kLn10) {
    slow = kLn2;
  } else {
    bias = kLn10;
  }
  if (options_.hasFixedThresholds) {
    slow = fast;
    bias = kLn10;
  }
  const auto [fastRise, slowRise] = FindRises(fast, slow);
  probability_.fast = UpdateLogOdds(probability_.fast, fastRise);
  probability_.slow = UpdateLogOdds(probability_.slow, slowRise);
  const std::int32_t t = WrapAdd(bias, probability_.slow);
  const FxNumber p = FxMath_Exp(WrapSub(t, FxMath_LogAddMax(0, t)));
  probability_.speech = p.exponent >= 1    ? 0x7FFFFFFF
                        : p.exponent > -32 ? p.mantissa >> -p.exponent
                                           : 0;
  if (!knowsNoise_) probability_.speech = std::min(probability_.speech, kNotSurelySpeech);
}

// How far the group of bands that stands out most rises above the noise, for two thresholds. Each
// sum waits for the one before, so it takes no longer to compute two of them side by side.
std::pair<std::int32_t, std::int32_t> FxNoiseEstimator::FindRises(
    std::int32_t fast, std::int32_t slow) const noexcept {
  std::int32_t fastMost = kLogOfZero, slowMost = kLogOfZero;
  std::size_t c = 0;
  for (const Group& group : GroupsOf(settings_.rate)) {
    std::int32_t fastSum = WrapSub(x_[c], noise_[c]);
    std::int32_t slowSum = fastSum;
    for (++c; c < group.end; ++c) {
      const std::int32_t rise = WrapSub(x_[c], noise_[c]);
      fastSum = FxMath_LogAddNext(fastSum, WrapSub(rise, fast));
      slowSum = FxMath_LogAddNext(slowSum, WrapSub(rise, slow));
    }
    fastMost = std::max(fastMost, WrapSub(fastSum, group.offset));
    slowMost = std::max(slowMost, WrapSub(slowSum, group.offset));
  }
  return {fastMost, slowMost};
}

std::int32_t FxNoiseEstimator::UpdateLogOdds(std::int32_t before,
                                             std::int32_t rise) const noexcept {
  const FxNumber ratio = FxMath_Exp(WrapSub(rise, kLn1_1));
  constexpr std::int32_t kMost = 16 << 25;
  const std::int32_t evidence =
      ratio.exponent > 4     ? kMost
      : ratio.exponent > -26 ? static_cast<std::int32_t>(ratio.mantissa >> (6 - ratio.exponent))
                             : 0;
  // Speech goes on with 0.9 and begins with 0.2, silence with 0.8 and 0.1.
  const std::int32_t speech = FxMath_LogAddMax(WrapAdd(before, kLn0_9), -kLn5);
  const std::int32_t silence = FxMath_LogAddMax(WrapSub(before, kLn10), kLn0_8);
  // Noise alone gives so much evidence, too.
  constexpr std::int32_t kEvidenceOfNoise = 80483837;
  const std::int64_t sum = std::int64_t{speech} - silence - kEvidenceOfNoise + evidence;
  return static_cast<std::int32_t>(std::min<std::int64_t>(sum, kMost));
}

void FxNoiseEstimator::TrackSpeechLevel() noexcept {
  const bool isSpeech = probability_.fast > kLn5;
  std::int32_t level = 0;
  if (isSpeech) {
    std::tie(noiseLevel_, level) = LevelsOf(noise_, {x_, nbrBands_});
  } else {
    noiseLevel_ = FxMath_LogSum(noise_);
  }
  if (!hasSpeechLevel_) {
    if (initialFrame_ < nbrInitialFrames_) {
      speechLevel_ = noiseLevel_ + kLn10;
      signalToNoise_ = kLn10;
      return;
    }
    if (!isSpeech) speechLevel_ = noiseLevel_ + kLn10;
  }
  if (!isSpeech) {
    nbrBelowLevel_ = 0;
    signalToNoise_ = WrapSub(speechLevel_, noiseLevel_);
    return;
  }
  ++nbrSpeechFrames_;
  maxSpeechLevel_ = std::max(maxSpeechLevel_, level);
  // Speech comes back to its level all the time. What stays below for a second is something else.
  nbrBelowLevel_ = level <= speechLevel_ ? nbrBelowLevel_ + 1 : 0;
  if (nbrBelowLevel_ < levelWindow_) {
    // It rises faster than it falls.
    speechLevel_ = Follow(speechLevel_, level, level > speechLevel_ ? kRise : kFall);
    hasSpeechLevel_ = true;
    speechLevel_ = std::max(speechLevel_, speechLevelFloor_);
  }
  signalToNoise_ = WrapSub(speechLevel_, noiseLevel_);
}

// Gains.

void FxNoiseEstimator::EstimatePriorSnr() {
  for (std::size_t c = 0; c < nbrBands_; ++c) {
    const std::int32_t clean = Without(x_[c], WrapAdd(noise_[c], kLn0_75));
    posterior_[c] = WrapSub(FxMath_LogAddMax(noise_[c], clean), noise_[c]);
    ratios_[c] = WrapSub(clean, noise_[c]);
    clean_[c] =
        FxMath_LogAddMax(posterior_[c] + settings_.shareNow, feedback_[c] + settings_.shareBefore);
  }
}

void FxNoiseEstimator::ComputeGains() noexcept {
  static const GainTable table;
  if (initialFrame_ <= 1) {
    std::ranges::fill(feedback_, 0);
    return;
  }
  const std::int64_t above = std::int64_t{speechLevel_} - noiseLevel_ - settings_.clearSnr;
  const std::int32_t floor =
      std::max(settings_.gainFloor,
               static_cast<std::int32_t>(std::clamp<std::int64_t>(above, kLogOfZero, 0)));
  for (std::size_t c = 0; c < nbrBands_; ++c) {
    const std::int32_t prior = clean_[c];
    if (prior <= 0) {
      feedback_[c] = floor;
      continue;
    }
    const std::int32_t share = FxMath_LogSubtractCorrection(static_cast<std::uint32_t>(prior));
    // Of energies, so twice the logarithm of that of amplitudes.
    const std::int32_t gain = 2 * (table.At(WrapAdd(posterior_[c], share)) + share);
    feedback_[c] = gain < floor ? floor : std::min(gain, 0);
  }
}

void FxNoiseEstimator::Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) {
  reports_.clear();
  hasFoundRoom_ = false;
  if (inputs.Has(0) && isActive_) {
    if (nbrFrames_ == 0) firstFrame_ = frameNumber;
    x_ = inputs.As<std::int32_t>(0);
    // As long as no other room is known, a little noise may be the room itself.
    const std::uint8_t muting = knowsNoise_ ? kFrameIsNearlyConstant : kFrameIsConstant;
    const bool isMuted = inputs.Has(1) && (*inputs.As<std::uint8_t>(1) & muting) != 0;
    if (!isMuted && initialFrame_ == 0) knowsNoise_ = true;
    if (isMuted && knowsNoise_) FillInNoise();
    CheckStationarity();
    UpdateNoise();
    if (!knowsNoise_) JudgeFirstSound(isMuted);
    TrackSpeechLevel();
    if (nbrSpeechFrames_ > kLongSpeech && maxSpeechLevel_ < settings_.lowLevel) ReportTooQuiet();
    EstimatePriorSnr();
    ComputeGains();
    for (std::size_t c = 0; c < nbrBands_; ++c) {
      clean_[c] = WrapAdd(feedback_[c], x_[c]);
      feedback_[c] = WrapSub(FxMath_LogAddMax(noise_[c], clean_[c]), noise_[c]);
    }
    if (probability_.fast > kLn10) {
      FillValleys(clean_, posterior_, kLn1_7, k8dB);
      for (std::size_t c = 0; c < nbrBands_; ++c) clean_[c] = std::min(clean_[c], x_[c]);
    }
    if (const std::size_t from = options_.risingFrom; from != 0 && from < nbrBands_) {
      for (std::size_t c = from; c < nbrBands_; ++c) clean_[c] = std::max(clean_[c], clean_[c - 1]);
    }

    if (auto* const out = Append<std::int16_t>(0)) {
      for (std::size_t c = 0; c < nbrBands_; ++c) {
        out[c] = static_cast<std::int16_t>(
            (std::int64_t{options_.suppresses ? clean_[c] : x_[c]} + 0x8000) >> 16);
      }
    }
    if (auto* const out = Append<std::uint8_t>(1)) {
      const std::uint32_t p = probability_.speech;
      *out = static_cast<std::uint8_t>(p >= 0x7FC00000 ? 255 : (p + 0x400000) >> 23);
    }
    if (isMain_) {
      if (auto* const out = Append<std::int32_t>(2)) *out = FxMath_LogSum(clean_);
      if (auto* const out = Append<std::uint32_t>(3)) *out = stationary_;
      if (auto* const out = Append<std::int16_t>(4)) {
        *out = Saturate<std::int16_t>(GetSignalToNoise());
      }
    }
    ++nbrFrames_;
  }
  if (hasEnded) {
    if (!hasEnded_) CheckSpeechLevel();
    hasEnded_ = true;
    MarkOutputsEnded();
  }
}

}  // namespace tessal
