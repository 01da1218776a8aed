// Finds the beginning and the end of speech without a neural network.
//
// Every frame brings the speech probability of the noise estimator, levels, and the samples. Speech
// begins when the probability rises, and is confirmed when the sound lasts, is loud enough and has
// a voice in it. The states:
//
//   Silence --> Onset <--> OnsetPause          an onset that stays unconfirmed goes back to Silence
//                 |
//                 v
//              Speech <--> TrailingSilence --> LongSilence <--> OnsetInSilence <--> PauseInSilence
//                 ^                                                    |
//                 '----------------------------------------------------'
//   Ended: after the silence that ends speech, until Reset or Start
//
// Silences are counted twice: a run can be extended backwards (the hangover), when the noise
// estimator says that the sound had been stationary for longer than the run.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/fx_module.h"
#include "tessal/fxnet/graph/module_state.h"
#include "tessal/fxnet/modules/fx_voicing.h"
#include "tessal/fxnet/modules/spectral_entropy.h"
#include "tessal/fxnet/modules/speech_detection.h"

namespace tessal {

// What hosts don't set; see EndpointSettings for the rest. Times in milliseconds.
struct EndpointerTuning {
  std::uint32_t levelRun = 30;       // an onset is loud for so long
  std::uint32_t voicedRun = 12;      // and has a voice in it for so long
  std::uint32_t longestPause = 180;  // within an onset, or before it counts as silence
  std::uint32_t backOff = 100;       // speech may have begun so much earlier than it was noticed
  std::uint32_t tail = 120;          // of the silence that still belongs to speech
  std::int32_t margin = 400;         // of loud sound above the noise, in hundredths of a decibel
  // Voicing values: what is needed with a sensitivity of 0 and of 100, and what is a voice even
  // when the spectrum has no gaps.
  std::int32_t leastSensitive = 16, mostSensitive = 0;
  std::uint32_t strongVoicing = 17;
  std::uint32_t mostEntropy = 1825361101;  // of the other voices: 0.85 of 2^31
};

// Inputs: 0 samples, 1 i32 level from which the threshold is made, 2 u8 speech probability, 3 i32
// level, 4 i32 its running median, 5 i16 signal to noise (hundredths of a decibel), 6 u32 frames of
// stationary sound, 7 i16 band energies (Q9), 8 side value SpeechProb, 9 side value FrameInfo.
// Levels are natural logarithms in Q25. Output: u8 state, u8 0.
class FxEndpointer final : public FxModule {
 public:
  enum class State : std::uint8_t {
    Ended,
    Silence,
    Onset,
    OnsetPause,
    Speech,
    TrailingSilence,
    LongSilence,
    OnsetInSilence,
    PauseInSilence,
  };

  explicit FxEndpointer(FxRate rate);

  // Only an active one may have its inputs attached. Throws what SetFrameShift throws.
  void Activate();
  void Deactivate() noexcept { voicing_.reset(); }

  void SetSettings(const EndpointSettings& settings) noexcept;
  // In samples. Throws an ArgError for a shift that is 0 or longer than the window for voices.
  void SetFrameShift(std::uint32_t samples);

  // Waits for speech in new audio, whose first frame has the number 1.
  void Reset() noexcept;
  // Waits for speech in the audio that goes on. What sounds already counts as its beginning.
  void Start() noexcept;
  // The utterance ends before `frame`: from where the next one may begin.
  void SetBoundaryFrame(std::uint32_t frame) noexcept;
  // The longest speech is counted from now on.
  void RestartSpeechRun() noexcept { speechRun_.Restart(); }

  // Goes past the record that older versions left. Fails for another one.
  static void SkipState(ByteReader& in);

  State state() const noexcept { return state_; }
  // What the last pass found, in order.
  std::span<const SpeechReport> reports() const noexcept { return reports_; }

 private:
  struct Frame;

  void Process(const FxInputs& inputs, std::uint32_t frameNumber, bool hasEnded) override;
  Frame ReadFrame(const FxInputs& inputs) noexcept;
  void DeriveSettings() noexcept;

  void Step(const Frame& in);
  void StepSilence(const Frame& in);
  void StepOnset(const Frame& in);
  void StepOnsetPause(const Frame& in);
  void StepSpeech(const Frame& in);
  void StepTrailingSilence(const Frame& in);
  void StepLongSilence(const Frame& in);
  void StepOnsetInSilence(const Frame& in);
  void StepPauseInSilence(const Frame& in);

  void FlushStart();
  void BeginPause(const Frame& in, std::uint32_t longestHangover) noexcept;
  void ExtendSilence(const Frame& in) noexcept;
  void MergeShortOnset(const Frame& in) noexcept;
  void CheckSilenceEnd();
  void CheckLongestSpeech();
  void ReportSilence();
  void ResetToSilence() noexcept;

  void UpdateOnsetStats(const Frame& in) noexcept;
  void CountVoicedFrames(const Frame& in) noexcept;
  bool IsSpeechConfirmed() const noexcept;
  void Report(SpeechEvent event, std::uint32_t frame) { reports_.push_back({event, frame}); }

  const EndpointerTuning tuning_;
  const FxRate rate_;
  EndpointSettings settings_;
  DetectorClock clock_;
  // Derived from all of these. In frames:
  std::uint32_t endSilence_ = kNever, longestSpeech_ = kNever;
  std::uint32_t minOnset_ = 0, minLevelRun_ = 0;
  std::uint32_t longestPause_ = 0, longestBackOff_ = 0, voicedNeeded_ = 0, tail_ = 0;
  std::int32_t levelFloor_ = 0;
  bool hasOwnFloor_ = false;  // the host's, above which only those speak who are meant
  std::uint32_t voicingThreshold_ = 0;

  std::optional<FxVoicing> voicing_;  // while active
  FxSpectralEntropy entropy_;
  std::vector<SpeechReport> reports_;

  State state_ = State::Ended;
  std::uint32_t frame_ = 0;
  std::uint32_t boundaryFrame_ = 0;
  std::uint32_t onsetFrame_ = 0;
  bool isStartPending_ = false;
  bool isRestarted_ = false;  // an onset in silence belongs to a new utterance
  bool isConfirmed_ = false;
  bool wasHeld_ = false;
  SilenceProgress progress_;
  SpeechRun speechRun_;

  // In frames.
  std::uint32_t preOnset_ = 0;      // since the last onset that wasn't one
  std::uint32_t silenceRun_ = 0;    // since speech, short sounds included
  std::uint32_t totalSilence_ = 0;  // since speech, all that wasn't confirmed
  std::uint32_t pause_ = 0;         // within an onset
  std::uint32_t onsetLength_ = 0;   // of an onset in silence
  std::uint32_t hangover_ = 0;
  std::uint32_t nbrLongerHangovers_ = 0;  // one alone doesn't count
  std::uint32_t suppression_ = 0;         // until silence is reported again
  std::uint32_t nbrBelowFloor_ = 0;
  std::uint32_t certainRun_ = 0, longestCertainRun_ = 0;  // of an onset in silence

  // What the onset has shown.
  std::uint32_t framesInOnset_ = 0;
  std::uint32_t levelRun_ = 0;
  std::uint8_t maxSpeech_ = 0;
  std::int32_t maxLevel_ = 0;
  bool isLongAndSure_ = false;
  bool isLoud_ = false;
  std::uint32_t nbrVoiced_ = 0;
};

}  // namespace tessal
