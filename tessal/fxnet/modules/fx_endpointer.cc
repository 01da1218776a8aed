/*
 * Decides frame by frame where speech begins and ends. Process has ReadFrame turn the inputs into
 * a Frame, Step moves a state machine on by it, and checks for overlong speech and for silence
 * follow. The usual path is Silence, Onset, Speech, TrailingSilence, LongSilence, Ended; sounds in
 * a long silence pass through OnsetInSilence and PauseInSilence before they count as speech.
 * UpdateOnsetStats gathers what IsSpeechConfirmed judges. Activate must come first; Start, Reset
 * and SetBoundaryFrame prepare the next utterance.
 */
#include "tessal/fxnet/modules/fx_endpointer.h"

#include <algorithm>
#include <limits>

#include "tessal/platform/error.h"
#include "tessal/platform/wrap.h"

namespace tessal {
namespace {

constexpr std::uint32_t kStateTag = 0x54524947;
constexpr std::size_t kStateBytes = 88;  // after the header

constexpr std::int32_t kNoLevel = std::numeric_limits<std::int32_t>::min();
constexpr std::int64_t kFourDecibels = 30904800;

// Signal to noise in hundredths of a decibel: from the first on, less sure signs will do.
constexpr std::int32_t kClearSound = 1000;
constexpr std::int32_t kVeryClearSound = 1500;

// Speech probabilities, of 255. To go on, speech needs less than to begin: else it would flicker.
struct SpeechThresholds {
  std::uint8_t begin, goOn;
};
constexpr SpeechThresholds kUsual{230, 179};         // 0.9 and 0.7
constexpr SpeechThresholds kInClearSound{154, 102};  // 0.6 and 0.4
constexpr std::uint8_t kSureSpeech = 243;
constexpr std::uint8_t kCertainSpeech = 251;

// How many frames of certain speech an onset must have to count for something, and for speech.
constexpr std::uint32_t kFewCertainFrames = 4;
constexpr std::uint32_t kManyCertainFrames = 9;
constexpr std::uint32_t kShortOnset = 4;  // frames

}  // namespace

// What a frame brings.
struct FxEndpointer::Frame {
  std::span<const std::int16_t> samples;
  std::span<const std::int16_t> bands;
  std::uint8_t speech;
  std::int32_t level;
  std::int32_t medianLevel;
  std::int32_t threshold;  // of levels
  std::int32_t clearness;
  std::uint32_t stationary;  // frames of sound without a change, at most a second
  int gate;                  // what the host says: 0 no speech, 1 perhaps, 2 speech
  bool isHeld;
  bool isOnset;   // begins speech
  bool isSpeech;  // keeps it going
};

FxEndpointer::FxEndpointer(FxRate rate)
    : FxModule(10, 1),
      rate_(rate),
      clock_(HzOf(rate), FactsOf(rate).frameShift),
      entropy_({.nbrBands = FactsOf(rate).nbrBands}) {
  SetInputSize(0, 2 * clock_.frameShift());
  SetInputSize(1, 4);
  SetInputSize(2, 1);
  SetInputSize(3, 4);
  SetInputSize(4, 4);
  SetInputSize(5, 2);
  SetInputSize(6, 4);
  SetInputSize(7, 2 * FactsOf(rate).nbrBands);
  SetInputSize(8, 2);
  SetInputSize(9, 1);
  SetOutputSize(0, 2);
  DeriveSettings();
}

// Until this is called Process ignores frames. The object is built completely before it is stored,
// and a second call keeps the first one with its history.
void FxEndpointer::Activate() {
  if (voicing_) return;
  FxVoicing voicing(rate_);
  voicing.SetFrameSize(clock_.frameShift());
  voicing_ = std::move(voicing);
}

void FxEndpointer::SetSettings(const EndpointSettings& settings) noexcept {
  settings_ = settings;
  // DeriveSettings uses 100 - sensitivity as a weight, which must not become negative.
  settings_.sensitivity = std::min(settings.sensitivity, 100u);
  DeriveSettings();
}

void FxEndpointer::SetFrameShift(std::uint32_t samples) {
  if (samples == 0) throw ArgError("Frame shift is 0");
  if (voicing_) voicing_->SetFrameSize(samples);
  clock_ = DetectorClock(clock_.samplingFrequency(), samples);
  SetInputSize(0, 2 * samples);
  DeriveSettings();
}

void FxEndpointer::DeriveSettings() noexcept {
  endSilence_ = clock_.ToFramesOrNever(settings_.endSilenceMs);
  longestSpeech_ = clock_.ToFramesOrNever(settings_.longestSpeechMs);
  minOnset_ = clock_.ToFrames(settings_.onsetMs);
  minLevelRun_ = std::min(clock_.ToFrames(tuning_.levelRun), minOnset_);
  longestPause_ = clock_.ToFrames(tuning_.longestPause);
  longestBackOff_ = clock_.ToFrames(tuning_.backOff);
  voicedNeeded_ = clock_.ToFrames(tuning_.voicedRun);
  tail_ = clock_.ToFrames(tuning_.tail);
  levelFloor_ = LevelFloorOf(settings_, FactsOf(rate_).loudest);
  hasOwnFloor_ = settings_.levelFloor > EndpointSettings().levelFloor;
  const auto sensitivity = static_cast<std::int32_t>(settings_.sensitivity);
  // Goes straight from leastSensitive at 0 to mostSensitive at 100; 25 takes three quarters of the
  // first and one of the second.
  voicingThreshold_ = static_cast<std::uint32_t>(
      (tuning_.leastSensitive * (100 - sensitivity) + tuning_.mostSensitive * sensitivity) / 100);
}

void FxEndpointer::ResetToSilence() noexcept {
  progress_.Restart();
  speechRun_.Restart();
  preOnset_ = silenceRun_ = totalSilence_ = 0;
  isConfirmed_ = false;
  if (voicing_) voicing_->Reset();
  entropy_.Reset();
}

void FxEndpointer::Reset() noexcept {
  ResetToSilence();
  state_ = State::Silence;
  frame_ = boundaryFrame_ = 0;
  isStartPending_ = true;
  isRestarted_ = wasHeld_ = false;
}

// The frame count goes on, as the audio does. An onset or speech under way keeps its state, and
// the next Step reports it as begun at boundaryFrame_; isRestarted_ makes a sound within silence
// count for the new utterance.
void FxEndpointer::Start() noexcept {
  isStartPending_ = isRestarted_ = true;
  isConfirmed_ = false;
  progress_.Restart();
  speechRun_.Restart();
  if (state_ == State::Ended || state_ == State::TrailingSilence || state_ == State::LongSilence) {
    ResetToSilence();
    state_ = State::Silence;
    // Silence that belongs to nobody yet: the next sound may have begun in it.
    preOnset_ = frame_ - std::min(boundaryFrame_, frame_);
  }
}

void FxEndpointer::SetBoundaryFrame(std::uint32_t frame) noexcept {
  switch (state_) {
    case State::Ended:
      return;
    case State::TrailingSilence:
    case State::LongSilence:
      state_ = State::Ended;
      boundaryFrame_ = std::min(frame, frame_);
      return;
    default: {
      // At most longestBackOff_ before the frame, but not before 0. For frame 100 and a back-off
      // of 20 that is 80; silence since 92 moves the boundary to 92, silence since 63 leaves it at
      // 80.
      const std::uint32_t earliest = frame - std::min(frame, longestBackOff_);
      const std::uint32_t silenceStart = frame_ - totalSilence_ + 1;
      const bool isBetween = earliest < silenceStart && silenceStart < frame;
      boundaryFrame_ = isBetween ? silenceStart : earliest;
    }
  }
}

void FxEndpointer::SkipState(ByteReader& in) {
  // Nothing of the stored state is taken over: its header is read and the rest is passed over.
  ReadStateHeader(in, {kStateTag, 1});
  in.Skip(kStateBytes);
}

void FxEndpointer::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  reports_.clear();
  if (inputs.Has(0) && voicing_) {
    ++frame_;
    Step(ReadFrame(inputs));
    CheckLongestSpeech();
    ReportSilence();
    if (auto* const output = Append<std::uint8_t>(0)) output[0] = static_cast<std::uint8_t>(state_);
  }
  if (hasEnded) MarkOutputsEnded();
}

// Called once for each frame and before Step: it counts nbrBelowFloor_ and judges by the state
// that the last frame left. Only inputs 8 and 9 may be missing; the others are read unasked and
// must come with the samples.
FxEndpointer::Frame FxEndpointer::ReadFrame(const FxInputs& inputs) noexcept {
  Frame in{};
  in.samples = {inputs.As<std::int16_t>(0), clock_.frameShift()};
  in.bands = {inputs.As<std::int16_t>(7), GetInputSize(7) / 2};
  in.speech = *inputs.As<std::uint8_t>(2);
  in.level = *inputs.As<std::int32_t>(3);
  in.medianLevel = *inputs.As<std::int32_t>(4);
  in.clearness = *inputs.As<std::int16_t>(5);
  const std::uint32_t second = clock_.samplingFrequency() / clock_.frameShift();
  in.stationary = std::min(second, *inputs.As<std::uint32_t>(6));

  in.gate = 1;
  if (inputs.Has(8)) {
    const std::int8_t sign = *inputs.As<std::int8_t>(8);
    if (settings_.gateMode == 1) in.gate = *inputs.As<std::uint16_t>(8) != 0 ? 1 : 0;
    if (settings_.gateMode == 2 || settings_.gateMode == 3) {
      in.gate = sign > 0 ? 2 : sign == 0 ? 1 : 0;
    }
  }
  const std::uint8_t flags = inputs.Has(9) ? *inputs.As<std::uint8_t>(9) : 0;
  const bool isNoisy = settings_.holdOption >= 1 && (flags & 1) != 0;
  in.isHeld = settings_.holdOption >= 2 && (flags & 8) != 0;

  const bool isClear = in.clearness > kClearSound;
  // A probability of 160 begins speech in clear sound, but wouldn't even keep it going otherwise.
  const SpeechThresholds& thresholds = isClear ? kInClearSound : kUsual;
  in.isOnset = in.speech > thresholds.begin && in.gate != 0;
  in.isSpeech = in.speech > thresholds.goOn && in.gate != 0;
  // Words have soft parts, but others who talk in the background would keep an utterance going. Nor
  // may they begin one where the host has set a floor: what is said next would be its second word.
  nbrBelowFloor_ = in.level < levelFloor_ ? nbrBelowFloor_ + 1 : 0;
  // In silence, with a floor of the host's, a single frame below it rules out an onset; in other
  // states it takes more than longestPause_ in a row.
  const std::uint32_t longestSoftPart = state_ == State::Silence ? 0 : longestPause_;
  if ((hasOwnFloor_ || state_ >= State::Speech) && nbrBelowFloor_ > longestSoftPart) {
    in.isOnset = in.isSpeech = false;
  }

  std::int64_t extra = 0;
  if (isNoisy && isClear)
    extra = in.clearness > kVeryClearSound ? 2 * kFourDecibels : kFourDecibels;
  in.threshold = std::max(levelFloor_, Saturate<std::int32_t>(*inputs.As<std::int32_t>(1) +
                                                              tuning_.margin * kCentibel + extra));
  return in;
}

void FxEndpointer::Step(const Frame& in) {
  if (wasHeld_ && !in.isHeld) {
    // What was gathered while held must not help to confirm an onset afterwards.
    levelRun_ = nbrVoiced_ = 0;
    maxSpeech_ = 0;
  }
  wasHeld_ = in.isHeld;
  if (isStartPending_) FlushStart();
  if (state_ == State::Silence || state_ == State::Onset || state_ == State::OnsetPause) {
    // Voicing is asked only of an onset out of silence, so the other states save the work.
    voicing_->PushFrame(in.samples);
    entropy_.Update(in.level, in.speech);
  }
  switch (state_) {
    case State::Ended:
      UpdateOnsetStats(in);
      break;
    case State::Silence:
      StepSilence(in);
      break;
    case State::Onset:
      StepOnset(in);
      break;
    case State::OnsetPause:
      StepOnsetPause(in);
      break;
    case State::Speech:
      StepSpeech(in);
      break;
    case State::TrailingSilence:
      StepTrailingSilence(in);
      break;
    case State::LongSilence:
      StepLongSilence(in);
      break;
    case State::OnsetInSilence:
      StepOnsetInSilence(in);
      break;
    case State::PauseInSilence:
      StepPauseInSilence(in);
      break;
  }
}

// The utterance begins in the middle of what has been going on.
void FxEndpointer::FlushStart() {
  isStartPending_ = false;
  // With detection off all sound is speech, so Begin and Confirmed come together on the first
  // frame. With it on, silence reports nothing until StepSilence finds an onset; an onset under
  // way gets Begin now and Confirmed later.
  const bool isSpeech = !settings_.isOn || state_ == State::Speech;
  const bool isSilence = state_ == State::Silence || state_ == State::Ended;
  if (!isSpeech && isSilence) return;
  Report(SpeechEvent::Begin, boundaryFrame_);
  if (!isSpeech) return;
  Report(SpeechEvent::Confirmed, boundaryFrame_);
  isConfirmed_ = true;
}

void FxEndpointer::StepSilence(const Frame& in) {
  // Zeroes the statistics while the state is still Silence; the second call, in state Onset,
  // counts this frame as the first one.
  UpdateOnsetStats(in);
  if (!in.isOnset) {
    ++preOnset_;
    return;
  }
  onsetFrame_ = frame_;
  state_ = State::Onset;
  UpdateOnsetStats(in);
  // The soft first sounds of a word don't reach a host's floor.
  preOnset_ = std::min(preOnset_, hasOwnFloor_ ? 2 * longestBackOff_ : longestBackOff_);
  // After long silence and with a back-off of 20, an onset at frame 300 is reported as begun at
  // 280, or at 260 with a host's floor; with only 5 silent frames counted, at 295.
  if (settings_.isOn) Report(SpeechEvent::Begin, frame_ - preOnset_);
}

void FxEndpointer::StepOnset(const Frame& in) {
  if (in.isSpeech) {
    UpdateOnsetStats(in);
    if (!IsSpeechConfirmed()) return;
    state_ = State::Speech;
    UpdateOnsetStats(in);
    if (settings_.isOn) Report(SpeechEvent::Confirmed, frame_);
    return;
  }
  state_ = State::OnsetPause;
  UpdateOnsetStats(in);
  BeginPause(in, kNever);
}

void FxEndpointer::BeginPause(const Frame& in, std::uint32_t longestHangover) noexcept {
  preOnset_ = pause_ = 1;
  // hangover_ is how long the sound has been the same, so the pause may really have begun that
  // long ago. This has to show in two frames before pause_ is raised to it; nbrLongerHangovers_
  // counts them.
  hangover_ = std::max(1u, std::min(in.stationary, longestHangover));
  nbrLongerHangovers_ = hangover_ >= 2 ? 1 : 0;
}

void FxEndpointer::StepOnsetPause(const Frame& in) {
  if (in.isOnset) {
    state_ = State::Onset;
  } else {
    hangover_ = std::max(hangover_ + 1, in.stationary);
    ++preOnset_;
    ++pause_;
    if (hangover_ <= pause_) {
      nbrLongerHangovers_ = 0;
    } else if (++nbrLongerHangovers_ >= 2) {
      // A pause that starts with 10 stationary frames has pause_ 1 and hangover_ 10. The next
      // frame makes them 2 and 11, and as this is the second time, pause_ becomes 11.
      pause_ = hangover_;
    }
    if (pause_ > longestPause_) {
      state_ = State::Silence;
      if (settings_.isOn) Report(SpeechEvent::Withdrawn, frame_);
    }
  }
  UpdateOnsetStats(in);
}

void FxEndpointer::StepSpeech(const Frame& in) {
  isConfirmed_ = true;
  if (!in.isSpeech) {
    state_ = State::TrailingSilence;
    // silenceRun_ is what is held against endSilence_; totalSilence_ also goes on during onsets
    // that are not confirmed.
    silenceRun_ = totalSilence_ = 1;
    hangover_ = std::max(1u, in.stationary);
    suppression_ = 0;
    nbrLongerHangovers_ = hangover_ >= 2 ? 1 : 0;
  }
  UpdateOnsetStats(in);
}

void FxEndpointer::StepTrailingSilence(const Frame& in) {
  // So soon after speech one onset frame is enough to resume; in LongSilence the onset has to be
  // confirmed again.
  if (in.isOnset) {
    state_ = State::Speech;
    silenceRun_ = 0;
    progress_.Restart();
    Report(SpeechEvent::Resumed, frame_);
  } else {
    ++totalSilence_;
    ExtendSilence(in);
    if (silenceRun_ > longestPause_) state_ = State::LongSilence;
    CheckSilenceEnd();
  }
  UpdateOnsetStats(in);
}

// The run goes on, or, when the sound has been the same for longer than that, is as long as this.
void FxEndpointer::ExtendSilence(const Frame& in) noexcept {
  ++silenceRun_;
  ++hangover_;
  if (hangover_ < in.stationary) hangover_ = std::min(in.stationary, frame_ - onsetFrame_);
  if (hangover_ <= silenceRun_ || ++nbrLongerHangovers_ < 2) return;
  silenceRun_ = hangover_;
  totalSilence_ = std::max(totalSilence_, hangover_);
  nbrLongerHangovers_ = 0;
  suppression_ = 0;
}

void FxEndpointer::StepLongSilence(const Frame& in) {
  ++totalSilence_;
  if (in.isOnset) {
    state_ = State::OnsetInSilence;
    onsetLength_ = 1;
    onsetFrame_ = frame_;
    certainRun_ = longestCertainRun_ = in.speech > kCertainSpeech ? 1 : 0;
    isRestarted_ = false;
  } else {
    ExtendSilence(in);
    // Neither silence nor its end is told of until this reaches 0, which ExtendSilence can bring
    // about earlier.
    if (suppression_ > 0) --suppression_;
    CheckSilenceEnd();
  }
  UpdateOnsetStats(in);
}

void FxEndpointer::StepOnsetInSilence(const Frame& in) {
  ++totalSilence_;
  certainRun_ = in.speech > kCertainSpeech ? certainRun_ + 1 : 0;
  longestCertainRun_ = std::max(longestCertainRun_, certainRun_);
  if (!in.isSpeech) {
    state_ = State::PauseInSilence;
    UpdateOnsetStats(in);
    // The same sound may reach back to the start of this onset, but no further.
    BeginPause(in, onsetLength_ + 1);
    return;
  }
  UpdateOnsetStats(in);
  ++onsetLength_;
  if (!IsSpeechConfirmed()) return;
  state_ = State::Speech;
  silenceRun_ = 0;
  progress_.Restart();
  // Goes on with the old utterance, unless Start was called since the sound began: then it is the
  // new one's first speech.
  if (!isRestarted_) {
    Report(SpeechEvent::Resumed, frame_);
  } else if (settings_.isOn) {
    Report(SpeechEvent::Confirmed, frame_);
  }
}

void FxEndpointer::StepPauseInSilence(const Frame& in) {
  if (in.isOnset) {
    MergeShortOnset(in);
    ++totalSilence_;
    state_ = State::OnsetInSilence;
    onsetLength_ = 1;
    longestCertainRun_ = 0;
    if (!isRestarted_) CheckSilenceEnd();
    UpdateOnsetStats(in);
    return;
  }
  ++totalSilence_;
  ++pause_;
  ++preOnset_;
  ++hangover_;
  if (hangover_ < in.stationary) hangover_ = std::min(in.stationary, onsetLength_ + pause_);
  if (hangover_ > pause_ && ++nbrLongerHangovers_ >= 2) {
    // The end of the onset was really background: with 10 frames, a pause of 2 and a hangover of 9
    // the onset keeps 3 and the pause gets 9. It can't fall below 0, since hangover_ never exceeds
    // onsetLength_ + pause_ here.
    onsetLength_ -= hangover_ - pause_;
    pause_ = hangover_;
    longestCertainRun_ = std::min(longestCertainRun_, onsetLength_);
    nbrLongerHangovers_ = 0;
  }
  if (pause_ > longestPause_) {
    MergeShortOnset(in);
    if (silenceRun_ > hangover_) {
      hangover_ = silenceRun_;
      nbrLongerHangovers_ = 0;
    }
    state_ = State::LongSilence;
    if (isRestarted_) {
      if (settings_.isOn) Report(SpeechEvent::Withdrawn, frame_);
      state_ = State::Silence;
      ResetToSilence();
    } else {
      CheckSilenceEnd();
    }
  }
  UpdateOnsetStats(in);
}

// An onset that wasn't confirmed belongs to the silence when it was short or unsure. Else the
// silence begins anew after it, or is not told of for a while.
void FxEndpointer::MergeShortOnset(const Frame& in) noexcept {
  const bool isVeryClear = in.clearness >= kVeryClearSound;
  suppression_ = 0;
  // After a run of 40, an onset of 3 frames and a pause of 12 give 55, as if nothing had been
  // heard. With longer onsets, the further cases keep 40, add only the pause for 52, or begin anew
  // at 12.
  if (onsetLength_ <= kShortOnset || (isVeryClear && longestCertainRun_ < kFewCertainFrames)) {
    silenceRun_ += pause_ + onsetLength_;
  } else if (isVeryClear && longestCertainRun_ < kManyCertainFrames) {
    suppression_ = 8;
  } else if (!isVeryClear && longestCertainRun_ < kFewCertainFrames) {
    silenceRun_ += pause_;
    suppression_ = 6;
  } else {
    progress_.Restart();
    totalSilence_ = silenceRun_ = pause_;
  }
}

void FxEndpointer::CheckSilenceEnd() {
  if (silenceRun_ <= endSilence_ || suppression_ != 0) return;
  state_ = State::Ended;
  Report(SpeechEvent::End, frame_);
  boundaryFrame_ = frame_;
  // The audio is to end a little into the silence: at frame 500 with 80 silent frames and a tail
  // of 10, that is 430. A tail longer than the silence ends at the current frame.
  Report(SpeechEvent::EndFrame, std::min(frame_, frame_ - totalSilence_ + tail_));
}

void FxEndpointer::CheckLongestSpeech() {
  // With detection off, Silence counts towards the longest speech too.
  if (state_ == State::Ended || (state_ == State::Silence && settings_.isOn)) {
    speechRun_.Restart();
    return;
  }
  speechRun_.Count();
  if (!speechRun_.Exceeds(longestSpeech_)) return;
  Report(SpeechEvent::LongestReached, frame_);
  boundaryFrame_ = frame_;
  Report(SpeechEvent::EndFrame, frame_);
  // Speech keeps its state, so that after Start the next utterance begins at boundaryFrame_
  // without a new onset.
  if (state_ == State::TrailingSilence || state_ == State::LongSilence) state_ = State::Ended;
}

void FxEndpointer::ReportSilence() {
  if (!isConfirmed_ || suppression_ != 0 || !progress_.Reaches(clock_.ToMs(silenceRun_))) return;
  reports_.push_back({SpeechEvent::Silence, frame_ - totalSilence_, silenceRun_, totalSilence_});
}

bool FxEndpointer::IsSpeechConfirmed() const noexcept {
  if (!isLongAndSure_ || !isLoud_) return false;
  return state_ != State::Onset || nbrVoiced_ >= voicedNeeded_;
}

void FxEndpointer::UpdateOnsetStats(const Frame& in) noexcept {
  // Outside onsets this clears what an onset has to earn. A pause keeps the highest level and the
  // count of voiced frames, so that an onset that goes on after it needs less; length and
  // probability start again.
  if (state_ != State::Onset && state_ != State::OnsetInSilence) {
    const bool isPause = state_ == State::OnsetPause || state_ == State::PauseInSilence;
    maxLevel_ = isPause ? std::max(maxLevel_, in.medianLevel) : kNoLevel;
    framesInOnset_ = state_ == State::Speech ? framesInOnset_ + 1 : 0;
    levelRun_ = 0;
    maxSpeech_ = 0;
    isLongAndSure_ = isLoud_ = false;
    if (state_ == State::Ended || state_ == State::Silence) {
      nbrVoiced_ = 0;
      voicing_->ClearHistory();
      entropy_.ClearHistory();
    }
    return;
  }
  ++framesInOnset_;
  maxLevel_ = std::max(maxLevel_, in.medianLevel);
  const bool isLoudNow = in.level >= in.threshold;
  levelRun_ = isLoudNow ? levelRun_ + 1 : 0;
  // Up to mode 2 the highest probability of the onset counts. In higher ones a frame below the
  // threshold throws away what was gathered, and the first frame of an onset doesn't count.
  if (settings_.gateMode <= 2) {
    maxSpeech_ = std::max(maxSpeech_, in.speech);
  } else if (!isLoudNow) {
    maxSpeech_ = 0;
    nbrVoiced_ = 0;
  } else if ((in.gate == 2 || !in.isHeld) && framesInOnset_ >= 2) {
    maxSpeech_ = std::max(maxSpeech_, in.speech);
  }
  if (settings_.gateMode <= 3) {
    // Up to mode 2 a condition once met stays met; in mode 3 it is judged anew each frame.
    const bool isSticky = settings_.gateMode <= 2;
    isLoud_ = (isSticky && isLoud_) || levelRun_ >= minLevelRun_;
    isLongAndSure_ =
        (isSticky && isLongAndSure_) ||
        (framesInOnset_ >= minOnset_ && maxSpeech_ > kSureSpeech && maxLevel_ >= in.threshold);
  }
  if (state_ == State::Onset) CountVoicedFrames(in);
}

void FxEndpointer::CountVoicedFrames(const Frame& in) noexcept {
  // Soft frames neither count nor break the run. Once there are enough voiced ones, the count
  // stays and the analysis is saved.
  if (in.level < in.threshold || nbrVoiced_ >= voicedNeeded_) return;
  const std::uint32_t value = voicing_->Analyse();
  const bool isVoiced =
      value >= voicingThreshold_ && (value >= tuning_.strongVoicing ||
                                     entropy_.Evaluate(in.bands, in.level) <= tuning_.mostEntropy);
  nbrVoiced_ = isVoiced ? nbrVoiced_ + 1 : 0;
}

}  // namespace tessal
