/*
 * Keeps sums of the values and squares of each feature dimension, derives from them a mean and a
 * fixed-point factor, and maps every frame to bytes with these. The sums begin with the prior,
 * which stands for a number of frames. Learn picks the frames that count and puts them into
 * windows or straight into the sums; Update turns the sums into scales once enough frames are
 * pending. PrepareStart and Start have to come before the first frame of new audio, since they
 * match the statistics to the model and reset the counters Learn and TrackEnergy go by. Energies
 * may instead be mapped between a moving floor and ceiling.
 */
#include "tessal/fxnet/modules/fx_mean_var_normaliser.h"

#include <algorithm>
#include <bit>

#include "tessal/platform/error.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr ModuleStateKind kNormaliserState{0x434d5320, 6};
// 32767 frames of -32768 add up to about -2^30, so the sums still fit the 32 bits, and the weight
// the 16 bits, that a session has for them.
constexpr std::uint32_t kMostFrames = 32767;
constexpr std::int64_t kLeastVariance = 10;

constexpr std::size_t kEnergyWindow = 94;  // frames
// That of noise with samples up to 20. Quieter frames are gaps in the audio: no room is so silent.
constexpr std::int32_t kLeastEnergy = 801;
// As a floor it says that no energy in the window reached kLeastEnergy, as a ceiling that there is
// nothing yet to guess from.
constexpr std::int32_t kNoEnergy = 32767;
constexpr std::int32_t kLeastRange = 400;
constexpr std::int32_t kLeastCeiling = 1900;
constexpr std::int32_t kLoudEnough = 900;    // the last utterance had speech
constexpr std::int32_t kMostMistaken = 150;  // about the range, before all is to be heard again

// Neither 0 nor a mix such as 3 passes, because one set of sums can't describe two kinds of
// features.
bool IsOneKind(std::uint32_t featureKinds) noexcept {
  return std::has_single_bit(featureKinds) && featureKinds <= kFixedFeatures;
}

}  // namespace

void FxMeanVarNormaliser::Sums::Clear(std::size_t size) {
  values.assign(size, 0);
  squares.assign(size, 0);
  nbrFrames = 0;
}

// Both must have the same size. The windows are empty while the module is inactive, so this may be
// reached only from an active one.
void FxMeanVarNormaliser::Sums::Add(const Sums& other) {
  for (std::size_t i = 0; i < values.size(); ++i) {
    values[i] += other.values[i];
    squares[i] += other.squares[i];
  }
  nbrFrames += other.nbrFrames;
}

FxMeanVarNormaliser::FxMeanVarNormaliser(FxRate rate, Ref<const PriorStatisticsSection> prior)
    : FxModule(4, 1),
      nbrValues_(3 * FactsOf(rate).nbrCepstra),
      prior_(std::move(prior)),
      updatePeriod_(settings_.updateEvery),
      memory_(settings_.longMemory) {
  if (prior_->means.size() != nbrValues_ || prior_->secondMoments.size() != nbrValues_) {
    throw DataError("Prior statistics of other features");
  }
  for (std::size_t i = 0; i < nbrValues_; ++i) {
    // Derivatives may be taken to have no mean: their second moment must do then, which is larger.
    const std::int64_t mean = prior_->means[i];
    // Update falls back to the prior when a variance is too small, and the fallback calls Update
    // again. This check makes sure that the second call succeeds, so the two can't go on calling
    // each other.
    if (prior_->secondMoments[i] <= mean * mean + kLeastVariance) {
      throw DataError("Prior statistics without variance");
    }
  }
  SetInputSize(0, static_cast<std::uint32_t>(2 * (nbrValues_ + 3)));
  SetInputSize(1, 1);
  SetInputSize(2, 2);
  SetInputSize(3, 1);
  SetOutputSize(0, static_cast<std::uint32_t>(nbrValues_));
  scales_.resize(nbrValues_);
  // Comes after the resize, as Update writes into scales_.
  ResetToPrior();
}

void FxMeanVarNormaliser::SetActive(bool isActive) {
  if (isActive == isActive_) return;
  for (Sums& window : windows_) window.Clear(isActive ? nbrValues_ : 0);
  // One row more than the longest delay, because delay 0 is the frame itself: delays of 0 to 16
  // need 17 rows.
  history_.assign(isActive ? settings_.historyLength + 1 : 0,
                  std::vector<std::int16_t>(nbrValues_ + 3));
  scores_.assign(isActive ? settings_.historyLength + 1 : 0, 0);
  energy_.latest.reserve(kEnergyWindow);
  isActive_ = isActive;
  isActive ? AttachInputs() : DetachInputs();
}

// An inactive module can let go of an input but not take one, so inputs are chosen after
// SetActive(true).
void FxMeanVarNormaliser::SetInputUsed(std::size_t input, bool isUsed) noexcept {
  if (isActive_ || !isUsed) SetInputAttached(input, isUsed);
}

// Starts from the settings each time, so repeated calls don't add up. Frames of 14 ms give an
// update every 10 * 12 / 14 = 8 frames, a long memory of 857 and windows of 7 frames; at 13 ms the
// first two stay at 10 and 1000.
void FxMeanVarNormaliser::DeriveTimes() noexcept {
  windowLength_ = frameMs_ != 0 ? settings_.windowMs / frameMs_ : 0;
  updatePeriod_ = settings_.updateEvery;
  memory_ = usesLongMemory_ ? settings_.longMemory : settings_.shortMemory;
  // Both are meant for frames of about 12 ms.
  if (frameMs_ > 13) {
    updatePeriod_ = updatePeriod_ * 12 / frameMs_;
    memory_ = memory_ * 12 / frameMs_;
  }
}

// Only takes note of the kinds. Statistics of another kind are dropped in PrepareStart, so going
// back to the old model before that loses nothing.
void FxMeanVarNormaliser::SetModel(std::uint32_t frameShiftMs,
                                   std::uint32_t featureKinds) noexcept {
  frameMs_ = frameShiftMs;
  featureKinds_ = featureKinds;
  DeriveTimes();
}

void FxMeanVarNormaliser::SetUsesLongMemory(bool isLong) noexcept {
  usesLongMemory_ = isLong;
  if (frameMs_ != 0) DeriveTimes();
}

// A mix of kinds leaves both flags as they were; PrepareStart refuses to start with one.
void FxMeanVarNormaliser::SetKind(std::uint32_t featureKinds) noexcept {
  learntKinds_ = featureKinds;
  if (IsOneKind(featureKinds)) staticOnly_ = mapsEnergies_ = featureKinds != kPlainFeatures;
}

// Statistics.

void FxMeanVarNormaliser::ResetToPrior() {
  SetKind(featureKinds_);
  sums_.Clear(nbrValues_);
  weight_ = 0;
  // The prior is entered as if its frames had just been heard: with weight_ at 0 and these
  // pending, Update sets the weight and the scales in one go. At least 1, since Update divides by
  // the weight.
  sums_.nbrFrames = std::max(settings_.priorWeight, 1u);
  for (std::size_t i = 0; i < nbrValues_; ++i) {
    sums_.values[i] = std::int64_t{prior_->means[i]} * sums_.nbrFrames;
    sums_.squares[i] = std::uint64_t{prior_->secondMoments[i]} * sums_.nbrFrames;
  }
  if (staticOnly_) {
    for (const auto dimensions : {prior_->firstDerivatives, prior_->secondDerivatives}) {
      for (const std::uint16_t i : dimensions) sums_.values[i] = 0;
    }
  }
  Update();
  // Only after Update, which has just counted the frames of the prior as if they had been heard.
  totalFrames_ = nbrLearnt_ = 0;
  class_ = -1;
  hasClassChanged_ = false;
  energy_.level = energy_.keptLevel = -32768;
}

void FxMeanVarNormaliser::Accumulate(Sums& sums,
                                     const std::vector<std::int16_t>& row) const noexcept {
  // The sums of derivatives stay at 0 here while their squares are still added, so their variance
  // is taken around 0.
  if (staticOnly_) {
    for (const std::uint16_t i : prior_->staticDimensions) sums.values[i] += row[i];
  } else {
    for (std::size_t i = 0; i < nbrValues_; ++i) sums.values[i] += row[i];
  }
  for (std::size_t i = 0; i < nbrValues_; ++i) {
    sums.squares[i] += static_cast<std::uint64_t>(row[i] * row[i]);
  }
  ++sums.nbrFrames;
}

void FxMeanVarNormaliser::Update() {
  if (sums_.nbrFrames == 0) return;
  // Nothing may outgrow its room in an utterance that never ends.
  if (weight_ + sums_.nbrFrames > kMostFrames) Rescale(std::max(memory_, 1u));
  weight_ += sums_.nbrFrames;
  // Stops growing soon after the limit. It only has to tell whether enough was heard, not how
  // much.
  if (totalFrames_ < kMostFrames) totalFrames_ += sums_.nbrFrames;
  sums_.nbrFrames = 0;
  const std::int64_t w = weight_;
  for (std::size_t i = 0; i < nbrValues_; ++i) {
    const std::int64_t mean = sums_.values[i] / w;
    const auto moment = static_cast<std::int64_t>(sums_.squares[i] / static_cast<std::uint64_t>(w));
    // The mean was cut to a whole number; its square must not be.
    const std::int64_t square = 2 * (sums_.values[i] - mean * w) * mean / w + mean * mean;
    // A sum of 1050 over 100 frames has mean 10 and remainder 50, so square is 2 * 50 * 10 / 100 +
    // 100 = 110 instead of 110.25. Squaring the cut mean alone would give 100 and make the
    // variance too large.
    std::int64_t variance = moment - square;
    // The scales written so far in this loop are replaced too: ResetToPrior runs a whole Update of
    // its own, so nothing is left to do here.
    if (variance <= kLeastVariance) {
      ResetToPrior();
      return;
    }
    // Brings the variance into 32768 to 65535, where the polynomial holds, and counts the
    // doublings in e. A variance of 250000 is halved twice to 62500, which leaves e = 16 and d =
    // 0.
    int e = 18;
    for (; variance >= 65536; --e) variance >>= 1;
    for (; variance < 32768; ++e) variance *= 2;
    // 1 / sqrt(variance / 65536) in Q15, as a polynomial.
    constexpr std::int64_t kCoefficients[] = {-15350, 25485, -24914, 13120, -2878};
    // The sum has 27 fractional bits. For a variance close to 65536 it ends near 431489024 - 4537
    // * 65536 = 134152192, and shifted by 12 that is 32752, about 1 in Q15.
    std::int64_t sum = 431489024;
    std::int64_t power = 65536;
    for (const std::int64_t coefficient : kCoefficients) {
      power = (power * variance) >> 16;
      sum += coefficient * power;
    }
    const std::int64_t root = sum >> 12;
    // With this a standard deviation becomes 51.2 steps.
    const int d = e - 16;
    // 26214 is 0.8 in Q15, and 0.8 * 2^6 = 51.2. Half of an odd d leaves half a power of two, and
    // division cuts towards 0: d = 3 still needs a factor of sqrt(2), which gives 37073, and d =
    // -3 one of 1 / sqrt(2), which gives 18536.
    const bool isOdd = d % 2 != 0;
    const int shift = 6 + d / 2;
    const std::int64_t factor = !isOdd ? 26214 : d < 0 ? 18536 : 37073;
    scales_[i] = {Saturate<std::int16_t>(mean), static_cast<std::uint16_t>((factor * root) >> 15),
                  static_cast<std::int16_t>(shift - 15)};
  }
}

// Shrinks sums and weight alike, so mean and variance stay while frames to come count more: from
// 2000 to 1000 all sums are halved. It never raises a weight, and a weight of 0 returns before the
// division.
void FxMeanVarNormaliser::Rescale(std::uint32_t weight) {
  if (weight_ <= weight) return;
  const auto scale = [&](std::uint64_t value) { return (value * weight + weight_ / 2) / weight_; };
  for (std::size_t i = 0; i < nbrValues_; ++i) {
    const std::int64_t value = sums_.values[i];
    // Scaled without its sign, so that negative sums are rounded like positive ones.
    const auto size = static_cast<std::int64_t>(scale(static_cast<std::uint64_t>(std::abs(value))));
    sums_.values[i] = value < 0 ? -size : size;
    sums_.squares[i] = scale(sums_.squares[i]);
  }
  weight_ = weight;
}

// Runs once in an utterance, at the first usable frame that counts for certain. Start sets the
// flag again and empties the windows, so what they gather after the merge is never added.
void FxMeanVarNormaliser::MergeWindows() {
  if (!mergesWindows_) return;
  mergesWindows_ = false;
  for (const Sums& window : windows_) {
    sums_.Add(window);
    nbrLearnt_ += window.nbrFrames;
  }
}

void FxMeanVarNormaliser::Learn(std::uint32_t mode, std::uint32_t delay) {
  // Frames left pending by the last utterance enter the weight before it is cut. Process notes the
  // class before it calls this, so a change with the first frame counts at once, and a later one
  // with the next utterance.
  if (nbrProcessed_ == 1) {
    Update();
    if (hasClassChanged_) {
      Rescale(settings_.weightAfterChange);
      totalFrames_ = 0;
      isReady_ = hasClassChanged_ = false;
    } else {
      Rescale(memory_);
    }
  }
  if (mode == 1) {
    for (Sums& window : windows_) window.Clear(nbrValues_);
    window_ = 0;
  }
  // The score tested is that of the delayed frame. Rows of the last utterance are still in the
  // history, so the delay must not reach past the first frame of this one: at frame 3 a delay of 2
  // is the furthest.
  if (nbrProcessed_ > delay && delay < history_.size() && scores_[delay] > settings_.usableAbove) {
    if (mode == 2 || mode == 3) {
      // When one window is full the other is emptied and filled next. With 8 frames each they then
      // hold the latest 9 to 16 usable frames, which keeps the beginning of a word without much of
      // the noise before it.
      if (windows_[window_].nbrFrames >= windowLength_) {
        window_ = 1 - window_;
        windows_[window_].Clear(nbrValues_);
      }
      Accumulate(windows_[window_], history_[delay]);
    } else if (mode >= 4 && mode <= 8) {
      MergeWindows();
      Accumulate(sums_, history_[delay]);
      ++nbrLearnt_;
    }
  }
  if (sums_.nbrFrames >= updatePeriod_) Update();
}

// Utterances.

bool FxMeanVarNormaliser::PrepareStart() {
  if (!isActive_) return true;
  if (!IsOneKind(featureKinds_)) return false;
  if (learntKinds_ != featureKinds_) ResetToPrior();
  // Set here and not in Start, so an utterance that goes on in the same audio isn't searched for a
  // fade.
  energy_.looksForFade = true;
  return true;
}

void FxMeanVarNormaliser::Start() noexcept {
  mergesWindows_ = true;
  isFrozen_ = false;
  nbrLearnt_ = nbrProcessed_ = 0;
  // Kept before the first frame overwrites the level, so that RestoreLevel can undo this
  // utterance.
  energy_.keptLevel = energy_.level;
  window_ = 0;
  if (!isActive_) return;
  for (Sums& window : windows_) {
    std::ranges::fill(window.values, 0);
    std::ranges::fill(window.squares, 0u);
    window.nbrFrames = 0;
  }
  // True means that the statistics are already good enough, so nbrLearnt_ alone no longer asks for
  // another hearing.
  isReady_ = settings_.updateEvery == 0 || totalFrames_ > 200;
}

void FxMeanVarNormaliser::Forget() {
  // Without updates there is only the prior, which belongs to no speaker.
  if (settings_.updateEvery == 0) return;
  Update();
  Rescale(settings_.weightAfterChange);
  totalFrames_ = 0;
}

// For hearing the same utterance again: takes in all that is pending, then counts frames from 0 so
// that TrackEnergy starts over, this time with the loudest energy known.
void FxMeanVarNormaliser::Freeze() {
  nbrLearnt_ = 0;
  if (settings_.updateEvery != 0) Update();
  isFrozen_ = true;
  nbrProcessed_ = 0;
}

bool FxMeanVarNormaliser::IsReady() const noexcept {
  if (!isActive_) return false;
  if (!isReady_ && nbrLearnt_ > 4) return true;
  // Energies were mapped by a ceiling that turned out to be wrong.
  return mapsEnergies_ && (energy_.ceiling - energy_.level > kMostMistaken ||
                           energy_.ceiling - energy_.secondCeiling > kMostMistaken);
}

// Energies.

void FxMeanVarNormaliser::Energy::FindFloor() noexcept {
  floor = kNoEnergy;
  for (const std::int16_t value : latest) {
    if (value >= kLeastEnergy) floor = std::min<std::int32_t>(floor, value);
  }
}

// Nothing is known of speech but that it is louder than the floor.
std::int32_t FxMeanVarNormaliser::Energy::GuessCeiling() const noexcept {
  // A floor of 1000 gives 1900, one of 1700 gives 2100, and an unknown floor gives no guess.
  if (floor + kLeastRange >= kNoEnergy) return kNoEnergy;
  return std::max(floor + kLeastRange, kLeastCeiling);
}

void FxMeanVarNormaliser::TrackEnergy(const std::int16_t* x) noexcept {
  const std::int16_t now = x[nbrValues_ - 3];
  const std::int16_t* const next = x + nbrValues_;
  Energy& e = energy_;
  if (nbrProcessed_ == 1) {
    // All four energies make the first floor. Then the newest is taken off, since the common path
    // below appends it again.
    e.latest.assign({now, next[0], next[1], next[2]});
    e.FindFloor();
    e.latest.pop_back();
    e.at = 0;
    if (isFrozen_) {
      e.ceiling = e.level;
      e.secondCeiling = e.level - 200;
    } else {
      // Until it is heard how loud this utterance gets, the last one tells.
      e.ceiling = e.level >= kLoudEnough ? e.level - 100 : e.GuessCeiling();
      e.ceiling = std::max<std::int32_t>(e.ceiling, next[1]);
      // The level begins with the third frame, which is next[1] here, and later grows only from
      // that frame on. The first two never raise it.
      e.level = next[1];
      e.secondCeiling = e.ceiling;
    }
    e.nbrFading = 0;
    // Looks once for each new audio. Energies 1000, 950, 940 give one fading frame: 50 is more
    // than 20, 10 is not. MapEnergies writes 0 for those frames.
    if (std::exchange(e.looksForFade, false)) {
      const std::int32_t values[] = {now, next[0], next[1], next[2]};
      while (e.nbrFading < 3 && values[e.nbrFading] > values[e.nbrFading + 1] + 20) ++e.nbrFading;
    }
  }
  const std::int16_t latest = next[2];
  if (e.latest.size() < kEnergyWindow) {
    e.latest.push_back(latest);
    if (latest >= kLeastEnergy) e.floor = std::min<std::int32_t>(e.floor, latest);
  } else {
    // `at` is the place of the oldest energy, as filling began at 0. The whole window is searched
    // only when its floor may have left it and the newcomer isn't lower.
    const std::int16_t oldest = std::exchange(e.latest[e.at], latest);
    e.at = (e.at + 1) % kEnergyWindow;
    if (latest >= kLeastEnergy && latest < e.floor) {
      e.floor = latest;
    } else if (oldest == e.floor) {
      e.FindFloor();
    }
  }
  // In the second hearing the floor still moves, but level and ceiling are final.
  if (isFrozen_) return;
  if (now > e.level && nbrProcessed_ >= 3) e.level = now;
  const std::int32_t guess = e.GuessCeiling();
  if (e.ceiling == kNoEnergy && guess != kNoEnergy) e.ceiling = e.secondCeiling = guess;
  e.ceiling = std::max<std::int32_t>(e.ceiling, latest);
}

void FxMeanVarNormaliser::MapEnergies(const std::int16_t* x, std::uint8_t* out) const noexcept {
  // Values outside the range end at 0 or 255. With floor 1000 and ceiling 1900 an energy of 1450
  // becomes 450 * 255 / 900 = 127. The range is at least 200, so a near silent stretch isn't blown
  // up and nothing is divided by 0.
  const auto map = [](std::int32_t value, std::int32_t range) {
    return static_cast<std::uint8_t>(std::clamp(value * 255 / range, 0, 255));
  };
  const std::int32_t energy = x[nbrValues_ - 3];
  const bool isHeard = nbrProcessed_ > energy_.nbrFading && energy >= energy_.floor;
  out[nbrValues_ - 3] =
      isHeard ? map(energy - energy_.floor, std::max(energy_.ceiling - energy_.floor, 200)) : 0;
  out[nbrValues_ - 2] = map(x[nbrValues_ - 2] + 900, 1800);
  out[nbrValues_ - 1] = map(x[nbrValues_ - 1] + 900, 1800);
}

void FxMeanVarNormaliser::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  if (inputs.Has(0) && isActive_) {
    const auto* const x = inputs.As<std::int16_t>(0);
    ++nbrProcessed_;
    if (auto* const out = Append<std::uint8_t>(0)) {
      // Moves the row of the oldest frame to the front to be overwritten, so no memory is
      // allocated for each frame.
      std::ranges::rotate(history_, history_.end() - 1);
      std::copy_n(x, nbrValues_ + 3, history_[0].begin());
      std::ranges::rotate(scores_, scores_.end() - 1);
      scores_[0] = inputs.Has(1) ? *inputs.As<std::uint8_t>(1) : 255;
      const std::int32_t newClass = inputs.Has(3) ? *inputs.As<std::uint8_t>(3) : -1;
      if (newClass != class_) {
        class_ = newClass;
        hasClassChanged_ = true;
      }
      if (settings_.updateEvery != 0 && !isFrozen_) {
        const auto* const mode = inputs.Has(2) ? inputs.As<std::uint8_t>(2) : nullptr;
        // Without a mode input each frame counts at once, as mode 4 with delay 0. Learning comes
        // before the mapping, so a frame that completes an update is already mapped with it.
        Learn(mode != nullptr ? mode[0] : 4, mode != nullptr ? mode[1] : 0);
      }
      for (std::size_t i = 0; i < nbrValues_; ++i) {
        const Scale& scale = scales_[i];
        // Takes off the 9 bits that Update left out. For a deviation of 500 the factor is about
        // 26840 and the shift -9, so 500 above the mean is divided by 2^18 and rounded to 51, and
        // the byte is 178.
        const int shift = scale.shift - 9;
        std::int64_t value = std::int64_t{x[i] - scale.mean} * scale.factor;
        value = shift >= 0 ? value << shift : ((value >> (-shift - 1)) + 1) >> 1;
        out[i] = static_cast<std::uint8_t>(value >= 128 ? 255 : value > -127 ? value + 127 : 0);
      }
      if (mapsEnergies_) {
        // Has to come first, as the mapping reads the floor and ceiling that include this frame.
        TrackEnergy(x);
        MapEnergies(x, out);
      }
    }
  }
  if (hasEnded) MarkOutputsEnded();
}

// Sessions.

void FxMeanVarNormaliser::SaveState(ByteWriter& out, std::uint8_t module) const {
  WriteStateHeader(out, kNormaliserState, module);
  out.U32(learntKinds_);
  for (const std::int64_t value : sums_.values) out.I32(static_cast<std::int32_t>(value));
  // The squares need more than 32 bits, so the upper part and the low 16 bits are stored apart.
  for (const std::uint64_t square : sums_.squares)
    out.U32(static_cast<std::uint32_t>(square >> 16));
  for (const std::uint64_t square : sums_.squares)
    out.U32(static_cast<std::uint32_t>(square & 0xffff));
  for (const Scale& scale : scales_) out.U16(scale.factor);
  for (const Scale& scale : scales_) out.I16(scale.shift);
  for (const Scale& scale : scales_) out.I16(scale.mean);
  // Frames not yet in the weight are already in the sums, so their number must be saved too.
  // Windows and history are left out: a session goes on with a new utterance.
  out.U16(static_cast<std::uint16_t>(sums_.nbrFrames));
  out.U16(static_cast<std::uint16_t>(weight_));
  out.U16(static_cast<std::uint16_t>(std::min(totalFrames_, 65535u)));
  out.I16(static_cast<std::int16_t>(energy_.level));
  out.I16(static_cast<std::int16_t>(class_));
  out.U16(hasClassChanged_);
}

void FxMeanVarNormaliser::LoadState(ByteReader& in, std::uint32_t version) {
  // Old versions have a part of the dimensions; the others start anew.
  std::vector<std::size_t> dimensions;
  if (version >= 6) {
    for (std::size_t i = 0; i < nbrValues_; ++i) dimensions.push_back(i);
  } else {
    // With 72 values a part is 23, so the stored dimensions are 0 to 11, 23 to 34, 46 to 57 and
    // the last three.
    const std::size_t part = (nbrValues_ - 3) / 3;
    for (std::size_t k = 0; k < 3; ++k) {
      for (std::size_t i = 0; i < 12; ++i) dimensions.push_back(k * part + i);
    }
    for (std::size_t i = 0; i < 3; ++i) dimensions.push_back(3 * part + i);
  }
  ReadStateHeader(in, {kNormaliserState.tag, version});
  const std::uint32_t featureKinds = in.U32();
  // From here on a record that breaks off leaves the prior in place, since all that is read goes
  // into copies until the last field is in.
  ResetToPrior();
  Sums sums = sums_;
  std::vector<Scale> scales = scales_;
  for (const std::size_t i : dimensions) sums.values[i] = in.I32();
  for (const std::size_t i : dimensions) sums.squares[i] = std::uint64_t{in.U32()} << 16;
  for (const std::size_t i : dimensions) sums.squares[i] += in.U32();
  for (const std::size_t i : dimensions) scales[i].factor = in.U16();
  for (const std::size_t i : dimensions) {
    scales[i].shift = in.I16();
    // Process shifts a 64-bit value by this less 9, so the amount has to stay within what such a
    // shift allows.
    in.Check(scales[i].shift >= -40 && scales[i].shift <= 16);
  }
  for (const std::size_t i : dimensions) scales[i].mean = in.I16();
  sums.nbrFrames = in.U16();
  const std::uint32_t weight = in.U16();
  const std::uint32_t totalFrames = in.U16();
  in.Check(sums.nbrFrames <= kMostFrames && weight != 0 && weight <= kMostFrames);
  // Those that aren't stored keep the prior, which has to stand for as many frames.
  for (std::size_t i = 0; i < nbrValues_; ++i) {
    if (std::ranges::find(dimensions, i) != dimensions.end()) continue;
    const std::uint32_t nbrFrames = weight + sums.nbrFrames;
    // The sums of the prior stand for weight_ frames, 100 by default, and divide by that without
    // remainder. For a stored weight of 1000 they become ten times as large.
    sums.values[i] = sums.values[i] / weight_ * nbrFrames;
    sums.squares[i] = sums.squares[i] / weight_ * nbrFrames;
  }
  const std::int16_t level = in.I16();
  std::int32_t newClass = -1;
  bool hasClassChanged = true;
  // Version 4 knows no class, so its statistics count as those of another speaker and are cut down
  // at the next start.
  if (version >= 5) {
    newClass = in.I16();
    hasClassChanged = in.U16() != 0;
  }
  sums_ = std::move(sums);
  scales_ = std::move(scales);
  weight_ = weight;
  totalFrames_ = totalFrames;
  energy_.level = level;
  class_ = newClass;
  hasClassChanged_ = hasClassChanged;
  // The kinds of the record, not those of the model: if they differ, PrepareStart drops what was
  // loaded.
  SetKind(featureKinds);
}

}  // namespace tessal
