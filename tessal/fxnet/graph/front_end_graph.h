// From samples to features, with the beginning and the end of speech.
//
//   samples -> filter -> window -> spectrum -> bands -> noise out --+--> detector of speech
//                                                                   |          |
//                                                                   v          v
//                                                      look-back buffer: begins where speech does
//                                                                   |
//   features <- choice <- transforms <- normaliser <- derivatives <- cepstrum
//
// In silence only the upper part runs. When speech begins, the buffer replays what led to it, and
// everything runs. The owner appends a frame of samples, then calls Run until nothing more comes.
//
//   Configure  SelectOutputs  Start  (Append  Run)*  MarkEnded  Run*  Stop
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "tessal/fxnet/graph/front_end_wiring.h"
#include "tessal/fxnet/graph/fx_config_data.h"
#include "tessal/fxnet/graph/signal_condition.h"
#include "tessal/fxnet/modules/fx_analysis_window.h"
#include "tessal/fxnet/modules/fx_audio_frame.h"
#include "tessal/fxnet/modules/fx_byte_streams.h"
#include "tessal/fxnet/modules/fx_cepstrum.h"
#include "tessal/fxnet/modules/fx_codebook_match.h"
#include "tessal/fxnet/modules/fx_concat.h"
#include "tessal/fxnet/modules/fx_decimator.h"
#include "tessal/fxnet/modules/fx_deltas.h"
#include "tessal/fxnet/modules/fx_endpointer.h"
#include "tessal/fxnet/modules/fx_feature_quantiser.h"
#include "tessal/fxnet/modules/fx_filterbank.h"
#include "tessal/fxnet/modules/fx_level_tracker.h"
#include "tessal/fxnet/modules/fx_linear_transform.h"
#include "tessal/fxnet/modules/fx_mean_var_normaliser.h"
#include "tessal/fxnet/modules/fx_network_detector.h"
#include "tessal/fxnet/modules/fx_neural_net.h"
#include "tessal/fxnet/modules/fx_noise_estimator.h"
#include "tessal/fxnet/modules/fx_pitch_candidates.h"
#include "tessal/fxnet/modules/fx_pitch_contour.h"
#include "tessal/fxnet/modules/fx_pitch_tracker.h"
#include "tessal/fxnet/modules/fx_posterior_offset_transform.h"
#include "tessal/fxnet/modules/fx_relative_pitch.h"
#include "tessal/fxnet/modules/fx_running_median.h"
#include "tessal/fxnet/modules/fx_spectrum.h"
#include "tessal/fxnet/modules/fx_stream_sync.h"
#include "tessal/fxnet/modules/fx_warp_selector.h"

namespace tessal {

// What the owner gives for each frame.
enum class HostInput : std::uint8_t {
  Samples = front_end::kSamplesIn,
  SpeechProb = front_end::kSpeechProbIn,
  FrameInfo = front_end::kFrameInfoIn,
};
enum class HostOutput : std::uint8_t {
  Features = front_end::kFeatures,
  Samples = front_end::kSyncedSamples,
};

struct FrontEndReport {
  enum class Kind {
    GainWanted,       // `value`: the gain
    SignalCondition,  // `value`: a SignalCondition
    EndDecided,
    Silence,  // `value`: frames since the last sound, `value2`: since speech
    SpeechConfirmed,
    SpeechStarted,
    OnsetWithdrawn,
    SpeechEnded,
    EndedInSilence,  // the audio did, before any speech
    SpeechResumed,
    LongestSpeech,
  };
  Kind kind;
  std::uint32_t frame = 0;
  std::uint32_t value = 0;
  std::uint32_t value2 = 0;
  bool operator==(const FrontEndReport&) const = default;
};

class FrontEndGraph {
 public:
  // What a frame of features can have, as bits of a mask. They stand in it in this order.
  struct FeatureBit {
    using Bits = std::uint32_t;
    static constexpr Bits Pitch = 1 << 0;
    static constexpr Bits Transformed = 1 << 1;  // by the LDA matrix of the model
    static constexpr Bits Posteriors = 1 << 2;   // the same, then by its FMMI data
    static constexpr Bits Normalised = 1 << 3;
    static constexpr Bits SpeechFlag = 1 << 4;
    static constexpr Bits Deltas = 1 << 5;
    static constexpr Bits Cepstrum = 1 << 6;
    static constexpr Bits Cepstra = 15 << 7;  // a bit for each layout of the bands
    static constexpr Bits SpeechProb = 1 << 11;
    static constexpr Bits BandChoice = 1 << 13;  // which layout suits the speaker
    static constexpr Bits CleanBands = 1 << 14;
    static constexpr Bits Bands = 1 << 15;
    static constexpr Bits State = 1 << 16;  // of the speech detector
    static constexpr Bits Samples = 1 << 17;
    static constexpr Bits BandLayout = 1 << 18;
    static constexpr Bits RelativePitch = 1 << 19;
    // The same, but values stand some frames late, and the first frames have none, so that no other
    // feature waits for them. A back end puts them right: see FxDelayAlign.
    static constexpr Bits LatePitch = 1 << 20;
    static constexpr Bits LateRelativePitch = 1 << 21;
    static constexpr Bits Network = 1 << 22;  // what the model's network puts out
    static constexpr Bits NetworkTransformed = 1 << 23;
    static constexpr Bits NetworkPosteriors = 1 << 24;
    static constexpr Bits DetectorInput = 1 << 25;  // of the network that finds speech
    static constexpr Bits DetectorOutput = 1 << 26;
  };
  static constexpr int kFirstLayoutBit = 7;
  static constexpr std::size_t kNbrFeatures = 27;
  struct Feature {
    std::uint32_t bit;
    std::uint16_t count;  // of elements
    std::uint16_t elementBytes;
  };
  struct FeatureOptions {
    bool usesNetworkDetector = false;
    bool choosesBands = false;  // the layout of the bands follows the speaker
    bool hasSpeechProb = false;
    bool hasFrameInfo = false;
  };

  // DataError for tables that don't fit.
  FrontEndGraph(FxRate rate, const FxConfigData& data);
  FxRate rate() const noexcept { return rate_; }

  // What the model asks of features. ArgError or DataError, and nothing changes, when it can't be
  // done. REQUIRES: the model has the rate of the graph; no utterance.
  void Configure(Ref<const FxNNDescriptor> model);
  void ReleaseModel();

  // Which features a frame has. Bits from kNbrFeatures on count for nothing. InternalError for one
  // that doesn't exist, and what FxNetworkDetector::Activate throws; nothing changes then.
  // REQUIRES: a model; no utterance.
  std::vector<Feature> SelectOutputs(std::uint32_t mask, const FeatureOptions& options);
  // Bytes of a frame.
  std::uint32_t GetFeatureBytes() const noexcept { return concat_.GetOutputSize(0); }

  // --- settings ---
  void SetEndpointing(const EndpointSettings& settings);
  void SetGainTracking(std::uint16_t gain, bool isLoose) {
    levelTracker_.SetGainTracking(gain, isLoose);
  }
  void SetGain(std::uint16_t gain) { levelTracker_.AcknowledgeGain(gain); }
  void SetNoiseOptions(const NoiseOptions& options) noexcept;
  void SetBandwidth(std::uint32_t low, std::uint32_t high);
  void SetBandChoice(std::uint32_t mode, bool hasLongHistory);
  void SetUsesLongMemory(bool isLong) { normaliser_.SetUsesLongMemory(isLong); }
  // Of the model's network.
  void SetNetworkOptions(const NetworkOptions& options) { network_.SetOptions(options); }
  bool HasNetworkDetector() const noexcept { return networkDetector_.IsAvailable(); }
  // Bits 0 to 3: bands of which layouts are in use; see FxWarpSelector.
  std::uint32_t GetBandClasses() const noexcept { return warpSelector_.GetClassesInUse(); }

  // --- an utterance ---
  void Start();
  // What was heard since Start was nothing.
  void StartAnew();
  // The next utterance in the same audio.
  void Continue();
  void EndAt(std::uint32_t frame);
  // All features of the utterance are out. What has come of the audio behind it stays, and frames
  // are counted on.
  void Rest() noexcept { state_ = State::Idle; }
  void Stop();
  // Another speaker.
  void ForgetSpeaker();
  void RestartSpeechRun();

  // Room for the next frame, to be written before Run. Null for an input that nobody reads.
  std::byte* Append(HostInput input) { return queues_[static_cast<std::uint8_t>(input)].Append(); }
  void MarkEnded();
  // One pass. Returns whether it did anything. When memory runs out it throws, and then refuses to
  // run until Stop.
  bool Run();
  // Of the last pass.
  std::span<const FrontEndReport> reports() const noexcept { return reports_; }

  // The next frame there; null: none. Good until the next call of anything.
  const std::byte* Pull(HostOutput output);
  bool HasEnded(HostOutput output) const;
  // Whether the owner reads the samples of utterances.
  void SetReadsSamples(bool reads) noexcept;

  bool isInSpeech() const noexcept { return state_ == State::InSpeech; }
  bool isWaiting() const noexcept { return state_ == State::Waiting; }
  // The level of the loudest frame and the signal to noise, in hundredths of a decibel.
  std::int32_t TakeLevel() noexcept { return spectrum_.TakeLevel(); }
  std::int32_t GetSignalToNoise() const noexcept { return noiseEstimator_.GetSignalToNoise(); }

  // --- sessions ---
  void SaveState(ByteWriter& out) const;
  // `version`: of the section that holds it. Without data all modules begin anew.
  void LoadState(std::span<const std::byte> data, StreamVersion version);
  void ResetState();

 private:
  enum class State { Unconfigured, Idle, Waiting, InSpeech };
  static constexpr std::size_t kNbrModules = front_end::kConcat + 1;
  static constexpr std::size_t kLastEarlyModule = front_end::kStreamSync;  // see above

  // `modules`: a bit for each.
  void UseModules(std::uint64_t modules);
  void SetBandLayouts(std::uint32_t mask);
  void DetachReaders(HostInput input);
  std::vector<Feature> ConcatenateFeatures(std::uint32_t mask);
  void RunModule(std::size_t number);
  void React(const SpeechReport& report);
  void Listen();
  void BeginSpeech(std::uint32_t frame);
  void TakeBackSpeech();
  void ReportLevels();
  void TakeWarpChanges();
  void SetFrameShift(std::uint32_t samples);
  void Apply(const FxNNDescriptor& model);
  void EndFeaturesBefore(std::uint32_t frame) noexcept;
  void ReadState(std::span<const std::byte> data, StreamVersion version);
  void Report(FrontEndReport report) { reports_.push_back(report); }
  void ReportCondition(SignalCondition condition, std::uint32_t frame) {
    Report({FrontEndReport::Kind::SignalCondition, frame, static_cast<std::uint32_t>(condition)});
  }

  const FxRate rate_;
  FxAudioFrame audioFrame_;
  FxAnalysisWindow window_;
  FxSpectrum spectrum_;
  FxFilterbank filterbank_;
  FxNoiseEstimator noiseEstimator_;
  FxLevelTracker levelTracker_;
  FxRunningMedian median_;
  FxEndpointer endpointer_;
  FxFeatureQuantiser quantiser_;
  FxNetworkDetector networkDetector_;
  FxStreamSync streamSync_;
  FxHysteresis hysteresis_;
  FxFilterbank filterbanks_[3];
  FxNoiseEstimator noiseEstimators_[3];
  FxCodebookMatch codebookMatches_[4];
  FxCepstrum cepstra_[4];
  FxWarpSelector warpSelector_;
  FxDeltas deltas_;
  FxMeanVarNormaliser normaliser_;
  FxLinearTransform transform_;
  FxPosteriorOffsetTransform posteriors_;
  FxNeuralNet network_;
  FxLinearTransform networkTransform_;
  FxPosteriorOffsetTransform networkPosteriors_;
  FxDecimator decimator_;
  FxPitchCandidates pitchCandidates_;
  FxPitchTracker pitchTracker_;
  FxPitchContour pitchContour_;
  FxRelativePitch relativePitch_;
  FxConcat concat_;
  FxModule* modules_[kNbrModules] = {};
  FxQueues queues_;

  Ref<const FxNNDescriptor> model_;
  State state_ = State::Unconfigured;
  std::vector<std::uint8_t> active_;  // modules, in the order in which they run
  bool hasRelativePitch_ = false;
  bool hasFailed_ = false;
  std::uint32_t firstFrame_ = 0;  // of the utterance
  std::vector<FrontEndReport> reports_;
};

}  // namespace tessal
