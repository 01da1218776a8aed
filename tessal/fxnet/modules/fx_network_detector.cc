/*
 * Scores feature frames with the network and turns the scores into reports of where speech begins,
 * pauses and ends. Process gathers frames in a sliding window; each full batch goes through
 * EvaluateBatch, which takes its frames one by one through StepState. frame_ numbers the frame
 * being judged, not the one that just came in, so reported positions trail the input. Activate
 * must succeed before frames are taken in, and the Ended state, which is also the initial one, is
 * left only through Reset or Start. Changes of settings or frame shift pass through
 * DeriveSettings, which converts times into frames.
 */
#include "tessal/fxnet/modules/fx_network_detector.h"

#include <algorithm>

#include "tessal/fxnet/modules/fx_feature_quantiser.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

// Which score is a peak, by the sensitivity. Only networks for 16000 Hz have such scores.
constexpr std::int32_t kPeakScores[] = {
    294, 288, 282, 277, 272, 267, 262, 257, 253, 248, 244, 240, 236, 233, 229, 225, 222,
    219, 215, 212, 209, 206, 203, 200, 197, 195, 192, 189, 187, 184, 182, 179, 177, 174,
    172, 170, 167, 165, 163, 161, 159, 156, 154, 152, 150, 148, 146, 144, 142, 141, 139,
    137, 135, 133, 131, 130, 128, 126, 124, 123, 121, 119, 117, 116, 114, 113, 111, 109,
    108, 106, 105, 103, 102, 100, 98,  97,  95,  94,  92,  91,  90,  88,  87,  85,  84,
    82,  81,  80,  78,  77,  75,  74,  73,  71,  70,  69,  67,  66,  65,  63,  62};
// The sensitivity is the index and runs from 0 to 100, hence 101 entries. A score must be above
// the entry: above 294 at sensitivity 0, above 139 at 50, above 62 at 100.
static_assert(std::size(kPeakScores) == 101);

constexpr std::uint8_t kHoldFlag = 8;

}  // namespace

// At any other rate than 16000 Hz the network is dropped, as the peak scores don't apply there,
// and Activate then throws. The frame shift is 0 until SetFrameShift gives the real one.
FxNetworkDetector::FxNetworkDetector(FxRate rate, Ref<const NeuralNetSection> network)
    : FxModule(4, 2),
      rate_(rate),
      frameBytes_(DetectorFrameBytes(rate)),
      network_(rate == FxRate::Hz16000 ? std::move(network) : nullptr),
      clock_(HzOf(rate), 0) {
  SetInputSize(0, frameBytes_);
  SetInputSize(1, 4);
  SetInputSize(2, 2);
  SetInputSize(3, 1);
  SetOutputSize(0, 2);
  SetOutputSize(1, 4);
  DeriveSettings();
}

// Gate mode 1 rules the detector out even with a network, so the answer can change with
// SetSettings.
bool FxNetworkDetector::IsAvailable() const noexcept { return network_ && settings_.gateMode != 1; }

void FxNetworkDetector::Activate() {
  if (run_) return;
  if (!network_) {
    throw NotSupportedError("NN speech detector is not available for the current configuration.");
  }
  const NeuralNet& net = network_->net;
  const bool isFitting = net.GetInputType() == NNType::I8 && net.GetOutputType() == NNType::I16 &&
                         net.GetInputDim() == (tuning_.left + 1 + tuning_.right) * frameBytes_ &&
                         net.GetOutputDim() == 2;
  if (!isFitting) throw DataError("Neural network does not fit the speech detector");
  // One frame less than a step more than the network takes: 9 + 9 + 2 = 20 frames against 19, so
  // that the second frame of a batch can be judged at offset 1.
  window_.Resize((tuning_.left + tuning_.right + tuning_.step) * std::size_t{frameBytes_});
  infos_.Resize(tuning_.step + tuning_.right);
  results_.reserve(tuning_.step);
  // HasEnoughPeaks is noexcept and appends to this list. Speech is confirmed as soon as there are
  // peaksNeeded entries, so the reserved room suffices and appending doesn't allocate.
  peaks_.reserve(tuning_.peaksNeeded + 1);
  nbrInWindow_ = 0;
  run_.emplace(net, std::pmr::get_default_resource());
}

void FxNetworkDetector::SetSettings(const EndpointSettings& settings) noexcept {
  settings_ = settings;
  // The sensitivity indexes kPeakScores, whose last entry is 100.
  settings_.sensitivity = std::min(settings.sensitivity, 100u);
  DeriveSettings();
}

void FxNetworkDetector::SetFrameShift(std::uint32_t samples) {
  if (samples == 0) throw ArgError("Frame shift is 0");
  clock_ = DetectorClock(clock_.samplingFrequency(), samples);
  DeriveSettings();
}

void FxNetworkDetector::DeriveSettings() noexcept {
  endSilence_ = clock_.ToFramesOrNever(settings_.endSilenceMs);
  longestSpeech_ = clock_.ToFramesOrNever(settings_.longestSpeechMs);
  backOff_ = clock_.ToFrames(tuning_.backOff);
  peakRun_ = clock_.ToFrames(tuning_.peakRun);
  lateBegin_ = clock_.ToFrames(tuning_.lateBegin);
  longSilence_ = clock_.ToFrames(tuning_.longSilence);
  // The cap keeps the reported end of speech from lying further into the silence than the length
  // that ends speech.
  tail_ = std::min(clock_.ToFrames(tuning_.tail), endSilence_);
  peakLife_ = clock_.ToFrames(tuning_.peakLife);
  levelFloor_ = LevelFloorOf(settings_, FactsOf(rate_).loudest);
}

void FxNetworkDetector::Reset() noexcept {
  ReturnToSilence();
  // Must follow ReturnToSilence, which copies the old frame_ into lastEnd_. Later code subtracts
  // lastEnd_ from frame_ unsigned, so it must not be the greater one.
  frame_ = boundaryFrame_ = lastEnd_ = 0;
  isStartPending_ = true;
  isOnsetOfNext_ = wasHeld_ = false;
  // Makes Process fill the left context with copies of the next frame. infos_ needs no clearing:
  // the first batch comes after 11 new frames, which replace all of its entries.
  nbrInWindow_ = 0;
  window_.Clear();
  results_.clear();
  nextResult_ = 0;
}

// No onset, or none that was confirmed.
void FxNetworkDetector::ReturnToSilence() noexcept {
  state_ = State::Silence;
  progress_.Restart();
  speechRun_.Restart();
  peaks_.clear();
  isInOnset_ = false;
  lastEnd_ = frame_;
}

// Speech or an onset under way is kept, and FlushStart reports it with the next judged frame. From
// a silence or the ended state it goes back to Silence, which also sets lastEnd_, so that the next
// beginning isn't put before this point.
void FxNetworkDetector::Start() noexcept {
  isStartPending_ = true;
  progress_.Restart();
  speechRun_.Restart();
  isInOnset_ = false;
  const bool isSilent =
      state_ == State::Ended || state_ == State::TrailingSilence || state_ == State::LongSilence;
  if (isSilent) ReturnToSilence();
}

void FxNetworkDetector::SetBoundaryFrame(std::uint32_t frame) noexcept {
  switch (state_) {
    case State::Ended:
      return;
    case State::TrailingSilence:
    case State::LongSilence:
      // Nothing sounds that could belong to the next utterance, so this one ends at the judged
      // frame, whatever `frame` says.
      state_ = State::Ended;
      boundaryFrame_ = frame_;
      return;
    default: {
      // Clamped at 0. With a back-off of 10 frames, `frame` 100 gives 90; if an onset in silence
      // is under way and that silence began at 95, the boundary is 95, which leaves out the speech
      // before it.
      const std::uint32_t earliest = frame - std::min(frame, backOff_);
      const bool isBetween =
          state_ == State::OnsetInSilence && earliest < silenceStart_ && silenceStart_ < frame;
      boundaryFrame_ = isBetween ? silenceStart_ : earliest;
    }
  }
}

void FxNetworkDetector::Process(const FxInputs& inputs, std::uint32_t, bool hasEnded) {
  reports_.clear();
  if (inputs.Has(0) && run_) {
    const std::span frame(inputs.As<std::byte>(0), frameBytes_);
    // Before the first frame stand copies of it.
    const std::uint32_t nbrCopies = nbrInWindow_ == 0 ? tuning_.left + 1 : 1;
    for (std::uint32_t i = 0; i < nbrCopies; ++i) {
      std::ranges::copy(frame, window_.Advance(frameBytes_).begin());
    }
    nbrInWindow_ += nbrCopies;

    FrameInfo& info = infos_.Advance(1)[0];
    info.level = *inputs.As<std::int32_t>(1);
    const bool isGateRead = settings_.gateMode == 2 || settings_.gateMode == 3;
    // Without a gate the value is 0, which neither forbids speech nor overrides a hold.
    info.gate = isGateRead && inputs.Has(2) ? *inputs.As<std::int8_t>(2) : std::int8_t{0};
    info.isHeld = settings_.holdOption >= 2 && inputs.Has(3) &&
                  (*inputs.As<std::uint8_t>(3) & kHoldFlag) != 0;

    // The first frame counts as 10, so the 11th makes 20 and frames 0 and 1 are judged. 18 frames
    // stay as context, and every second frame from then on completes a batch.
    if (nbrInWindow_ == tuning_.left + tuning_.right + tuning_.step) {
      EvaluateBatch();
      CheckLongestSpeech();
    }
    // A batch leaves two results, and each pass hands out one. The first 10 passes have none yet
    // and give Ended with kNoScore, which matches the delay of 2 - 1 + 9 = 10 frames in the other
    // output.
    const Result result =
        nextResult_ < results_.size() ? results_[nextResult_++] : Result{State::Ended, kNoScore};
    if (auto* const output = Append<std::uint8_t>(0)) {
      output[0] = static_cast<std::uint8_t>(result.state);
      output[1] = static_cast<std::uint8_t>(tuning_.step - 1 + tuning_.right);
    }
    if (auto* const output = Append<std::int32_t>(1)) *output = result.score;
  }
  if (hasEnded) MarkOutputsEnded();
}

// `offset` is the first frame of the left context, so offset 0 judges the first frame of the
// batch. The second output value minus the first is the score; higher is more like speech.
std::int32_t FxNetworkDetector::EvaluateNet(std::uint32_t offset) {
  const std::byte* const input = window_.values().data() + std::size_t{offset} * frameBytes_;
  const std::byte* output = nullptr;
  run_->Forward({&input, 1}, {&output, 1});
  return LoadLe<std::int16_t>(output + 2) - LoadLe<std::int16_t>(output);
}

// Judges the frames of a step.
void FxNetworkDetector::EvaluateBatch() {
  const std::span<const FrameInfo> infos = infos_.values();
  const bool isLoud = std::ranges::any_of(infos.first(tuning_.step), [this](const FrameInfo& info) {
    return info.level >= levelFloor_;
  });
  const std::int32_t first = isLoud ? EvaluateNet(0) : kNoScore;
  nbrInWindow_ -= tuning_.step;
  results_.clear();
  nextResult_ = 0;
  bool isEveryFrameJudged = false;
  for (std::uint32_t i = 0; i < tuning_.step; ++i) {
    // The second frame borrows the score of the first, unless the first has just begun or
    // continued an onset: peaks are counted per frame, so there it gets its own.
    const std::int32_t score = isEveryFrameJudged && i > 0 ? EvaluateNet(i) : first;
    const auto after = infos.subspan(i + 1);
    const auto nextLoud =
        std::ranges::find_if(after, [this](const FrameInfo& info) { return CanBeSpeech(info); });
    // Looks ahead into the right context, so a silence can be found long enough before frame_ gets
    // there. If nothing can be speech, the first frame of a batch sees 10 such frames, the second
    // 9.
    const auto quietAfter = static_cast<std::uint32_t>(nextLoud - after.begin());
    StepState(score, infos[i], quietAfter);
    isEveryFrameJudged = isEveryFrameJudged || (isLoud && isInOnset_);
    if (state_ == State::TrailingSilence || state_ == State::LongSilence) {
      const std::uint32_t length = SilenceLength(quietAfter);
      if (progress_.Reaches(clock_.ToMs(length))) {
        reports_.push_back({SpeechEvent::Silence, silenceStart_, length, length});
      }
    }
    results_.push_back({state_, score});
    ++frame_;
  }
}

void FxNetworkDetector::CheckLongestSpeech() {
  // Runs after the batch, so frame_ is already the first frame that isn't judged yet. It becomes
  // the boundary from which a following utterance may count.
  if (!speechRun_.Exceeds(longestSpeech_)) return;
  Report(SpeechEvent::LongestReached, frame_);
  boundaryFrame_ = frame_;
  Report(SpeechEvent::EndFrame, frame_);
  if (state_ == State::TrailingSilence || state_ == State::LongSilence) state_ = State::Ended;
}

void FxNetworkDetector::StepState(std::int32_t score, const FrameInfo& info,
                                  std::uint32_t quietAfter) {
  if (isStartPending_) FlushStart();
  // Peaks gathered up to the end of a hold don't count towards confirming speech after it.
  if (wasHeld_ && !info.isHeld) peaks_.clear();
  wasHeld_ = info.isHeld;
  // kNoScore is the lowest value there is, so such a frame fails every threshold below, even if
  // the network gave it a high score.
  if (!CanBeSpeech(info)) score = kNoScore;
  if (state_ != State::Ended && state_ != State::Silence) speechRun_.Count();
  switch (state_) {
    case State::Ended:
      break;
    case State::Silence:
      if (score <= tuning_.onsetScore) break;
      BeginOnset(State::Onset, score);
      speechRun_.Restart();
      speechRun_.Count();
      if (settings_.isOn && lateBegin_ == 0) {
        // Goes back by the back-off, but not past the last end: at frame 100 with a back-off of 10
        // and lastEnd_ 95, speech begins at 95.
        Report(SpeechEvent::Begin, frame_ - std::min(backOff_, frame_ - lastEnd_));
      }
      break;
    case State::Onset:
      StepOnset(score, info);
      break;
    case State::Speech:
      peaks_.clear();
      if (score > tuning_.endScore) break;
      state_ = State::TrailingSilence;
      progress_.Restart();
      silenceStart_ = frame_;
      break;
    case State::TrailingSilence:
      // Leaving speech takes a score of -41 or less, coming back one above 41. Scores between them
      // keep the present state, so it doesn't flicker.
      if (score > tuning_.silenceScore) {
        state_ = State::Speech;
        // The host hears of a resumption only if it was told of the silence.
        if (progress_.hasReported()) Report(SpeechEvent::Resumed, frame_);
      } else {
        if (SilenceLength(0) >= longSilence_) state_ = State::LongSilence;
        CheckSilenceEnd(quietAfter);
      }
      break;
    case State::LongSilence:
      if (score > tuning_.onsetScore) {
        BeginOnset(State::OnsetInSilence, score);
      } else {
        CheckSilenceEnd(quietAfter);
      }
      break;
    case State::OnsetInSilence:
      StepOnsetInSilence(score, info, quietAfter);
      break;
  }
}

// The utterance begins in the middle of what has been going on.
void FxNetworkDetector::FlushStart() {
  isStartPending_ = false;
  isOnsetOfNext_ = settings_.isOn && state_ == State::OnsetInSilence;
  // With detection off, everything counts as speech, so beginning and confirmation are reported at
  // once from the boundary.
  const bool isSpeech = !settings_.isOn || state_ == State::Speech;
  const bool isOnset = state_ == State::Onset || state_ == State::OnsetInSilence;
  if (isSpeech || (isOnset && lateBegin_ == 0)) Report(SpeechEvent::Begin, boundaryFrame_);
  if (isSpeech) Report(SpeechEvent::Confirmed, boundaryFrame_);
}

void FxNetworkDetector::BeginOnset(State state, std::int32_t score) noexcept {
  state_ = state;
  maxScore_ = score;
  onsetStart_ = frame_;
  isInOnset_ = true;
}

void FxNetworkDetector::StepOnset(std::int32_t score, const FrameInfo& info) {
  // Set anew each time because Start clears it while the onset state goes on.
  isInOnset_ = true;
  if (score <= tuning_.onsetScore) {
    ReturnToSilence();
    if (settings_.isOn && lateBegin_ == 0) Report(SpeechEvent::Withdrawn, frame_);
    return;
  }
  if (!HasEnoughPeaks(score, info)) return;
  state_ = State::Speech;
  isInOnset_ = false;
  if (settings_.isOn) ConfirmSpeech(lastEnd_);
}

void FxNetworkDetector::StepOnsetInSilence(std::int32_t score, const FrameInfo& info,
                                           std::uint32_t quietAfter) {
  isInOnset_ = true;
  if (score <= tuning_.onsetScore) {
    if (isOnsetOfNext_) {
      isOnsetOfNext_ = false;
      if (lateBegin_ == 0) Report(SpeechEvent::Withdrawn, frame_);
      ReturnToSilence();
    } else {
      // silenceStart_ is left as it was, so the frames of the failed onset count as part of the
      // silence.
      state_ = State::LongSilence;
      CheckSilenceEnd(quietAfter);
      isInOnset_ = false;
    }
    return;
  }
  if (!HasEnoughPeaks(score, info)) return;
  state_ = State::Speech;
  isInOnset_ = false;
  if (isOnsetOfNext_) {
    isOnsetOfNext_ = false;
    ConfirmSpeech(boundaryFrame_);
  } else if (progress_.hasReported()) {
    Report(SpeechEvent::Resumed, frame_);
  }
}

bool FxNetworkDetector::HasEnoughPeaks(std::int32_t score, const FrameInfo& info) noexcept {
  maxScore_ = std::max(maxScore_, score);
  const bool isHeldBack = info.gate < 1 && info.isHeld;
  if (maxScore_ > kPeakScores[settings_.sensitivity] && !isHeldBack &&
      frame_ - onsetStart_ + 1 >= peakRun_) {
    peaks_.push_back(frame_);
    // The next peak needs a new high score. At sensitivity 50, with a required run of one frame
    // and scores of 150 from an onset at frame 20, the peaks are at 21, 22 and 23, and frame 23
    // confirms speech.
    maxScore_ = kNoScore;
  } else if (!peaks_.empty() && frame_ - peaks_.front() + 1 >= peakLife_) {
    peaks_.erase(peaks_.begin());
  }
  return peaks_.size() >= tuning_.peaksNeeded;
}

// Speech begins some frames before its onset, but not before `earliest`, nor long ago. An onset that
// was there even earlier belongs to this speech as a whole.
void FxNetworkDetector::ConfirmSpeech(std::uint32_t earliest) {
  if (lateBegin_ > 0) {
    // With an onset at 100, `earliest` 95 and a back-off of 10, the room is 5 and speech begins at
    // 95. If it is confirmed only at frame 160 and lateBegin_ is 50, the beginning moves up to
    // 110.
    const std::uint32_t room =
        onsetStart_ < earliest ? backOff_ : std::min(onsetStart_ - earliest, backOff_);
    const std::uint32_t begin = onsetStart_ - std::min(onsetStart_, room);
    Report(SpeechEvent::Begin, std::max(begin, frame_ - std::min(frame_, lateBegin_)));
  }
  Report(SpeechEvent::Confirmed, frame_);
}

void FxNetworkDetector::CheckSilenceEnd(std::uint32_t quietAfter) {
  // Quiet frames ahead count too. For a limit of 50 and a silence from frame 100, frame 140 gives
  // 41 + 10 = 51 and ends speech; with a tail of 12 the end frame is 112.
  if (SilenceLength(quietAfter) <= endSilence_) return;
  state_ = State::Ended;
  Report(SpeechEvent::End, frame_);
  boundaryFrame_ = frame_;
  Report(SpeechEvent::EndFrame, std::min(frame_, silenceStart_ + tail_));
}

}  // namespace tessal
