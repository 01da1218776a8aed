// Finds the beginning and the end of speech with a small neural network.
//
// The network sees a window of frames around the one that it judges, and says how much that is like
// speech and like silence; the difference is the score. Speech begins when the score rises, and is
// confirmed by peaks of it that follow each other closely. The states:
//
//   Silence <--> Onset --> Speech <--> TrailingSilence --> LongSilence <--> OnsetInSilence
//                            ^                                                    |
//                            '----------------------------------------------------'
//   Ended: after the silence that ends speech, until Reset or Start
//
// To save work, the network judges every second frame, and the frames between only in onsets.
// Frames that are too quiet to be speech don't need it. So decisions come some frames late.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/distance/frontend/config_sections.h"
#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/modules/sliding_window.h"
#include "tessal/fxnet/modules/speech_detection.h"
#include "tessal/platform/neural_net.h"

namespace tessal {

// What hosts don't set; see EndpointSettings for the rest. Times in milliseconds.
struct NetworkDetectorTuning {
  std::uint32_t left = 9, right = 9;  // frames that the network sees around the one it judges
  std::uint32_t step = 2;             // frames from one that is judged to the next
  std::int32_t onsetScore = -41;      // speech may begin above this score,
  std::int32_t endScore = -41;        // pauses below this one,
  std::int32_t silenceScore = 41;     // and goes on after a pause above this one
  // So many peaks of the score confirm speech. An onset is so long before the first one, and a peak
  // counts for so long.
  std::uint32_t peaksNeeded = 3, peakRun = 10, peakLife = 50;
  std::uint32_t backOff = 100;  // speech may have begun so much earlier than it was noticed
  std::uint32_t lateBegin =
      500;  // onsets are told once they are confirmed, if not older; 0: at once
  std::uint32_t longSilence = 150;  // what is shorter is a pause
  std::uint32_t tail = 120;         // of the silence that still belongs to speech
};

// Inputs: 0 features, 1 i32 log level (Q25), 2 side value SpeechProb, 3 side value FrameInfo.
// Outputs: 0 u8 state and u8 delay in frames, 1 i32 score.
class FxNetworkDetector final : public FxModule {
 public:
  enum class State : std::uint8_t {
    Ended = 0,
    Silence = 1,
    Onset = 2,
    Speech = 4,
    TrailingSilence = 5,
    LongSilence = 6,
    OnsetInSilence = 7,
  };
  // Of frames that weren't judged.
  static constexpr std::int32_t kNoScore = std::numeric_limits<std::int32_t>::min();

  // `network` may be null: then it isn't available.
  FxNetworkDetector(FxRate rate, Ref<const NeuralNetSection> network);

  // Whether it can work with the present settings.
  bool IsAvailable() const noexcept;
  // Only an active one may have its inputs attached. Throws a NotSupportedError without a network,
  // and a DataError for one that takes or gives anything else.
  void Activate();
  void Deactivate() noexcept { run_.reset(); }

  void SetSettings(const EndpointSettings& settings) noexcept;
  // In samples. Throws an ArgError for 0.
  void SetFrameShift(std::uint32_t samples);

  // Waits for speech in new audio, whose first frame has the number 0.
  void Reset() noexcept;
  // Waits for speech in the audio that goes on. What sounds already counts as its beginning.
  void Start() noexcept;
  // The utterance ends before `frame`: from where the next one may begin.
  void SetBoundaryFrame(std::uint32_t frame) noexcept;
  // The longest speech is counted from now on.
  void RestartSpeechRun() noexcept { speechRun_.Restart(); }

  // What the last pass found, in order.
  std::span<const SpeechReport> reports() const noexcept { return reports_; }

 private:
  struct FrameInfo {
    std::int32_t level;
    std::int8_t gate;  // what the host says: below 0 no speech, above 0 speech
    bool isHeld;
  };
  struct Result {
    State state;
    std::int32_t score;
  };

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  void DeriveSettings() noexcept;
  bool CanBeSpeech(const FrameInfo& info) const noexcept {
    return info.level >= levelFloor_ && info.gate >= 0;
  }

  void EvaluateBatch();
  std::int32_t EvaluateNet(std::uint32_t offset);
  void CheckLongestSpeech();

  // `quietAfter`: frames right after this one that can't be speech either.
  void StepState(std::int32_t score, const FrameInfo& info, std::uint32_t quietAfter);
  void StepOnset(std::int32_t score, const FrameInfo& info);
  void StepOnsetInSilence(std::int32_t score, const FrameInfo& info, std::uint32_t quietAfter);
  void FlushStart();
  void BeginOnset(State state, std::int32_t score) noexcept;
  bool HasEnoughPeaks(std::int32_t score, const FrameInfo& info) noexcept;
  void ConfirmSpeech(std::uint32_t earliest);
  void ReturnToSilence() noexcept;
  void CheckSilenceEnd(std::uint32_t quietAfter);
  std::uint32_t SilenceLength(std::uint32_t quietAfter) const noexcept {
    return frame_ - silenceStart_ + 1 + quietAfter;
  }
  void Report(SpeechEvent event, std::uint32_t frame) { reports_.push_back({event, frame}); }

  const NetworkDetectorTuning tuning_;
  const FxRate rate_;
  const std::uint32_t frameBytes_;
  const Ref<const NeuralNetSection> network_;  // null: none for this rate

  EndpointSettings settings_;
  DetectorClock clock_;
  // Derived from all of these. In frames:
  std::uint32_t endSilence_ = kNever, longestSpeech_ = kNever;
  std::uint32_t backOff_ = 0, peakRun_ = 0, longSilence_ = 0, tail_ = 0, peakLife_ = 0;
  std::uint32_t lateBegin_ = 0;  // 0: onsets are reported at once; else once they are confirmed
  std::int32_t levelFloor_ = 0;

  std::optional<NeuralNetRun> run_;  // while active
  SlidingWindow<std::byte> window_;
  std::uint32_t nbrInWindow_ = 0;   // frames that a batch hasn't used up
  SlidingWindow<FrameInfo> infos_;  // of the frames that are judged next, and their right context
  std::vector<Result> results_;     // of the last batch
  std::size_t nextResult_ = 0;
  std::vector<SpeechReport> reports_;

  State state_ = State::Ended;
  std::uint32_t frame_ = 0;  // that is judged
  std::uint32_t boundaryFrame_ = 0;
  std::uint32_t lastEnd_ = 0;
  std::uint32_t onsetStart_ = 0;
  std::uint32_t silenceStart_ = 0;
  bool isStartPending_ = false;
  bool isOnsetOfNext_ = false;  // an onset in silence belongs to a new utterance
  bool isInOnset_ = false;
  bool wasHeld_ = false;
  SilenceProgress progress_;
  SpeechRun speechRun_;
  std::int32_t maxScore_ = 0;
  std::vector<std::uint32_t> peaks_;  // frames, oldest first
};

}  // namespace tessal
