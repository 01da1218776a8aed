// The signal processing of a front end: samples go in frame by frame; features, the begin and the
// end of speech, levels and pitch come out.
//
//   samples -> window, spectrum, bands, noise -> speech detector
//                                |                    | begin, end
//                                v                    v
//                   the last 70 frames of all this, played again from the begin of speech
//                                |
//                                v
//                   cepstra, derivatives, normalisation, transforms -> features
//
// What stands above the buffer runs while speech is awaited; all runs in speech. Which modules
// there are, and which queue joins which, is in front_end_tables.h; a queue is known by its number
// there.
//
// A model says how features are to be made. The order of calls:
//
//   Configure, DetachAll, Attach*, SetIdle*, SelectOutputs     whenever something changes
//   Start, (Append*, Run, Pull*)*, [Continue ...], Stop        an utterance
//
// Methods check all that can be refused, then change: one that throws leaves the graph as it was.
// Those that don't fit the state throw a StateError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "distance/frontend/fxnn_sections.h"
#include "fxnet/graph/fx_config_data.h"
#include "fxnet/graph/fx_params.h"
#include "fxnet/modules/speech_detection.h"

namespace tessal {

struct NoiseOptions;
struct NetworkOptions;

enum class FrontEndState : std::uint8_t {
  Unconfigured,  // no model
  Idle,
  Waiting,  // for speech
  InSpeech,
};

// What the host gives. Each frame of samples may come with a side value of either kind.
enum class HostInput : std::uint8_t { Samples = 41, SpeechProb = 42, FrameInfo = 43 };
enum class HostOutput : std::uint8_t { Samples = 70, Features = 108 };

// Modules that work together, and can be switched off.
enum class FrontEndGroup : std::uint8_t {
  Endpointer,        // never with NetworkDetector
  DetectorFeatures,  // what NetworkDetector reads
  NetworkDetector,
  WarpSelector,
  Cepstrum,
  Deltas,
  Normaliser,
  Transform,          // LDA
  Posteriors,         // FMMI
  Network,            // of the model
  NetworkTransform,   // LDA behind it
  NetworkPosteriors,  // FMMI behind that
  SpeechFlag,
  // Cepstra of the second to fourth band layout.
  Layout1,
  Layout2,
  Layout3,
  PitchTracker,
  PitchContour,
};

// A queue whose frames can be part of the features.
using FrontEndQueue = std::uint8_t;

struct FrameShape {
  std::uint16_t count = 0;  // of elements
  std::uint16_t bytesPerElement = 0;
  bool operator==(const FrameShape&) const = default;
};

// The numbers are those that hosts know.
enum class SignalCondition : std::uint8_t {
  None = 0,
  TooNoisy = 1,
  Saturated = 2,
  TooQuiet = 3,
  NoSignal = 4,
  GainAtLimit = 5,
  LevelDrop = 6,
};

enum class FrontEndEvent : std::uint8_t {
  GainRequested,
  SignalConditionFound,
  SpeechStart,      // frame: the first one of the speech, with which the features begin
  OnsetWithdrawn,   // it was no speech after all
  SpeechConfirmed,  //
  Silence,          // how long there has been silence, from time to time
  SpeechResumed,    //
  EndDecided,       // the next one tells where the speech ends
  SpeechEnd,
  LongestSpeech,
  AudioEnded,  // while speech was awaited
};

struct FrontEndReport {
  FrontEndEvent event;
  std::uint32_t frame = 0;                            // since Start
  std::uint16_t gain = 0;                             // GainRequested
  SignalCondition condition = SignalCondition::None;  // SignalConditionFound
  // Silence, in frames; `frame` is where it begins.
  std::uint32_t silence = 0;       // since the last sound
  std::uint32_t totalSilence = 0;  // since the last speech

  bool operator==(const FrontEndReport&) const = default;
};

struct GainSettings {
  std::uint16_t gain = 0;  // that the host uses now; 0: it doesn't want to be asked for another
  bool isLoose = false;    // one that has settled may later change by more
};

struct WarpSettings {
  bool usesLongHistory = true;
  // 1, 2, 4, 8: this layout of bands for everybody. 6 and 14: the speaker decides, the latter with
  // all four.
  std::uint8_t mode = 6;
};

class FrontEndGraph {
 public:
  // Throws a DataError when `data` lacks the rate or what a front end can't do without, and what
  // its sections throw.
  FrontEndGraph(FxRate rate, const FxConfigData& data);
  ~FrontEndGraph();
  FrontEndGraph(const FrontEndGraph&) = delete;
  FrontEndGraph& operator=(const FrontEndGraph&) = delete;

  FxRate rate() const noexcept;
  FrontEndState state() const noexcept;

  // Makes features for this model, in the place of the last one. ArgError or DataError when it asks
  // for what can't be done. REQUIRES: it has the rate of the graph. No utterance runs, as for all
  // up to SelectOutputs.
  void Configure(Ref<const FxNNDescriptor> model);
  void Release();

  void Set(const EndpointSettings& settings);
  void Set(const GainSettings& settings);
  void Set(const WarpSettings& settings);
  void Set(const NoiseOptions& options);
  void Set(const NetworkOptions& options);
  void SetUsesLongMemory(bool isLong);  // of the normaliser
  // What the audio holds, in Hz; bands beyond are made up. `upper` of 0: half the rate.
  void SetBandLimits(std::uint32_t lower, std::uint32_t upper);  // any state

  // Switches modules off and on. They start new.
  void DetachAll();
  void Attach(FrontEndGroup group);
  // Frames of this input won't come. After the groups that read it were attached.
  void SetIdle(HostInput input);
  // Bit k: the cepstrum of layout k is wanted for itself. 0: one cepstrum follows the speaker.
  void SetLayouts(std::uint32_t layouts);
  // In place of missing frames at the begin, pitch puts out frames that say so.
  void SetPitchPlaceholders(FrontEndGroup group, bool hasPlaceholders);
  // What a frame of the queue holds; nothing while its module isn't there.
  FrameShape ShapeOf(FrontEndQueue queue) const;
  // The features, in this order. Returns the bytes of a frame.
  std::size_t SelectOutputs(std::span<const FrontEndQueue> queues);

  bool HasNetworkDetector() const;            // whether it can run with the present settings
  std::uint32_t GetAvailableLayouts() const;  // that the warp selector can choose, as bits
  bool ReadsOneCepstrum() const;              // of the warp selector
  // Loudest frame since the last call, in hundredths of a decibel below full scale.
  std::int16_t TakeLevel();
  std::int32_t GetSignalToNoise() const;  // hundredths of a decibel; in an utterance

  void Start();
  // Awaits the next speech of the same audio, after EndAt.
  void Continue();
  // The utterance ends before `frame`; Continue will look for speech from there on.
  void EndAt(std::uint32_t frame);
  void Stop();
  // The audio so far was none: begins again with the next frame, after Stop and Start.
  void RestartInput();
  // The longest speech is counted from now on. In an utterance.
  void RestartSpeechRun();
  // The host has set this gain. Any state.
  void AcknowledgeGain(std::int16_t gain);

  // Bytes of a frame; and frames appended since the queues were reset.
  std::uint32_t FrameSizeOf(HostInput input) const;
  std::uint32_t NextFrameOf(HostInput input) const;
  // REQUIRES: a whole frame. One that nobody reads is dropped.
  void Append(HostInput input, std::span<const std::byte> frame);
  // No samples or side values will follow.
  void MarkEnded() noexcept;

  struct RunResult {
    bool hasPublished;                        // modules put out frames: another pass may bring more
    std::span<const FrontEndReport> reports;  // good until the next call
  };
  // One pass through the modules that have to run now. When memory runs out, it throws, and then
  // refuses until Stop.
  RunResult Run();

  // Whether the host reads the audio. It always reads features.
  void SetRead(HostOutput output, bool isRead);
  // The next frame, good until the next call; empty: there is none.
  std::span<const std::byte> Pull(HostOutput output);
  bool HasEnded(HostOutput output) const;
  void ResetQueues() noexcept;

  // What was learnt of speaker and channel. Not in an utterance, as all of these.
  std::vector<std::byte> SaveState() const;
  // DataError when it is damaged, VersionError for an unknown version.
  void LoadState(StreamVersion version, std::span<const std::byte> state);
  void ResetState();
  // It is to count little from now on.
  void ForgetChannel();

 private:
  struct Parts;
  std::unique_ptr<Parts> parts_;
};

}  // namespace tessal
