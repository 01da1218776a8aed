// The front end: takes samples, finds speech in them, and hands the features of it on.
//
// A model says which features; its sampling frequency chooses one of three networks of signal
// processing. What can't be done with a model, an input and parameters together is told by Start,
// not by the call that brought it about.
//
//   SetFxConfig  SetAudioType  SetConsumer   in any order
//   Start  PushData*                         see chain.h
//
// Frames of another length than the model's are cut anew. Digital silence at the beginning is left
// out. fx.cc has the configuration, fx_utterance.cc what happens between Start and the end.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "tessal/audio/chain_block.h"
#include "tessal/audio/frontend/front_end_params.h"
#include "tessal/audio/frontend/lead_in.h"
#include "tessal/audio/frontend/pcm_buffer_pool.h"
#include "tessal/audio/frontend/reframer.h"
#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/fxnet/graph/signal_condition.h"
#include "tessal/platform/config.h"
#include "tessal/platform/timing_events.h"

namespace tessal {

class FrontEndGraph;
struct FrontEndReport;
struct OutputMask;

// States of a front end.
inline constexpr std::uint32_t kFxClosed = 0x336d91bd;  // it may go
inline constexpr std::uint32_t kFxClosedWithConsumer = 0x336d91dd;
inline constexpr std::uint32_t kFxOpen = 0x336d9203;
inline constexpr std::uint32_t kFxUnconfigured = 0x336d9218;
inline constexpr std::uint32_t kFxReady = 0x39ea63ad;
inline constexpr std::uint32_t kFxRunning = 0x336d9257;

class Fx final : public ChainBlock, public ConfigObject {
 public:
  struct Options {
    std::uint32_t timeoutMs = 0;      // without speech an utterance ends then; 0: never
    std::uint32_t timerPeriodMs = 0;  // of kEventFrameTimer; 0: no events
  };

  // `tables`: a stream as FxConfigData reads it.
  explicit Fx(Ref<RandomReader> tables) : Fx(std::move(tables), Options()) {}
  Fx(Ref<RandomReader> tables, Options options);
  ~Fx() override;

  // --- the model; refused while running. A failure leaves the old one. ---
  void SetFxConfig(const FxNNSections& config);
  void ReleaseFxConfig();
  // The next utterance comes from another speaker or microphone.
  void RequestReset();

  // --- the signal ---
  struct NetInfo {
    std::int32_t level = 0;  // of the loudest frame, in hundredths of a decibel
    std::int32_t signalToNoise = 0;
    std::uint32_t durationMs = 0;  // of the utterance until now
  };
  NetInfo GetNetInfo();
  // A SignalCondition; 0: none was noticed.
  std::uint32_t GetSignalCondition() const noexcept { return utterance_.signalCondition; }
  std::uint16_t GetRequestedGain() const noexcept { return requestedGain_; }
  void SetGain(std::uint16_t gain);

  // --- a copy of the audio ---
  PCMBufferPool::Audio FetchPCMAudio();
  void ReturnPCMAudio(const std::int16_t* samples) { pcm_.ReturnPCMAudio(samples); }
  PCMBufferPool::Audio BorrowBufferedPCM(bool& wasRestarted);
  std::uint32_t GetPCMSamplingFrequency() const noexcept { return pcm_.GetSamplingFrequency(); }
  std::uint32_t GetPCMBandLimit() const noexcept { return pcm_.GetBandLimit(); }

  // --- what was learnt; refused while running ---
  void SaveSession(OutputStream& out) const;
  // Null: begins anew. All or nothing.
  void LoadSession(Ref<RandomReader> stream);

  // --- AudioConsumer ---
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;

  // --- IConfig ---
  void SetParam(ParamId id, ParamValue value) override;
  void ResetParamToFactorySetting(ParamId id) override;
  // All of them are applied at once.
  void ResetAllParamsToFactorySetting() override;

  std::uint32_t GetState() const noexcept override;
  IConfig& Config() noexcept { return *this; }
  // False: memory ran out in the middle of a change. SetFxConfig makes up for it.
  bool IsConsistent() const noexcept { return config_.isConsistent; }

 private:
  // What the front end makes of its input. All follows from the first four and the parameters.
  struct Configuration {
    Ref<const FxNNDescriptor> model{};
    std::uint32_t modelHz = 0, modelFrameShift = 0;  // as they were when it was taken
    AudioType receivedType{};

    Reframer reframer{};     // makes frames as long as the model's
    FrameLayout layout{};    // of these
    AudioType outputType{};  // without a format: nothing can be made
    std::string problem{};   // why; Start throws it
    bool isConsistent = true;

    const AudioType& networkType() const noexcept { return reframer.outputType(); }
  };

  enum class Phase { NoSpeech, Started, Confirmed };
  struct Utterance {
    Phase phase = Phase::NoSpeech;
    std::uint32_t nbrPushed = 0;  // frames
    std::uint32_t speechStart = 0;
    std::uint32_t confirmedAt = 0;
    std::uint32_t nextTimerMs = 0;
    std::uint32_t timeoutCount = 0;
    std::uint32_t signalCondition = 0;
    bool hasBegun = false;  // no lead-in can come any more
    bool isContinuous = false;
    bool isStartPending = false;  // the frames that led to the speech are still being replayed

    // What the consumer is still to be told.
    struct {
      bool withdrawal = false, confirmation = false, frameOffset = false;
    } due;
    struct {
      bool hasEnded = false, wantsMore = false;
      bool hasDecided = false;    // on the end of the utterance
      bool wantsAnother = false;  // utterance behind it
    } consumer;
    struct {
      bool isAnnounced = false;  // to the producer
      bool isNear = false;       // no frame is taken any more
      bool isWithoutSpeech = false;
      std::optional<Notice> notice;  // still to be told to the consumer
      std::uint32_t frame = 0;       // of EndOfSpeech
    } end;
  };

  PushResult Push(std::span<const std::byte> frame) override;
  const AudioType* BorrowOutputType() const noexcept override {
    return config_.outputType.HasFormat() ? &config_.outputType : nullptr;
  }

  void CheckHasModel() const { Require(config_.model != nullptr, "No model was set"); }
  void CheckReadyOrRunning() const;

  // --- configuration ---
  void CheckCanModifyParam(ParamId) const override { CheckNotRunning(); }
  void OnParamSet(ParamId) override { Configure(); }
  void Configure();
  template <class Change>
  void ChangeOrStay(const Change& change);
  std::uint32_t Param(ParamId id) const { return params_.GetParam(id); }
  std::unique_ptr<FrontEndGraph> MakeGraph(std::uint32_t hz) const;
  void ApplyParams(FrontEndGraph& graph) const;
  void ApplyBandwidth(FrontEndGraph& graph) const;
  void ApplyAudioMode();
  OutputMask FindOutputMask(const FxNNDescriptor& model, const FrontEndGraph& graph) const;
  std::string SelectFeatures(std::string problem);

  // --- utterances ---
  std::uint32_t TimeOf(std::uint32_t frame) const noexcept {
    return config_.networkType().Timing().FramesToMs(frameOffset_ + frame);
  }
  void RaiseEvent(std::uint32_t bits, std::uint32_t frame) {
    events_.push_back({bits, TimeOf(frame), this});
  }
  void StartConsumer();
  bool IsListening() const noexcept;
  void SkipLeadIn(std::span<const std::byte> frame);
  void RestartBehindLeadIn();
  std::span<const std::byte> NextFeatures();
  PushResult EndCall();
  void Restart();
  void AppendFrame(std::span<const std::byte> frame);
  void CountTowardTimeout(std::span<const std::byte> frame);
  void RunGraph();
  void Handle(const FrontEndReport& report);
  void SendPendingNotices();
  void KeepAudio();
  void ServeConsumer(std::span<const std::byte> features);
  // The notice is for the consumer; none: the end was its own decision.
  void Finish(std::optional<Notice> notice);
  void EndInput(Notice notice);
  void DeliverEnd();
  PushResult PushReframed(std::span<const std::byte> frame);
  PushResult PushNetworkFrame(std::span<const std::byte> frame);

  const BlockStreamReader tables_;
  const Options options_;

  Configuration config_;
  std::uint32_t activeHz_ = 0;
  std::unique_ptr<FrontEndGraph> graph_;  // null: no rate is active
  bool isResetRequested_ = false;

  LeadInDetector leadIn_;
  PCMBufferPool pcm_;
  std::uint32_t frameOffset_ = 0;
  std::uint32_t nbrSkipped_ = 0;     // frames of the lead-in
  std::uint16_t requestedGain_ = 0;  // by the last request, maybe in an earlier utterance
  // How time without speech counts. An audio source says so at each start.
  Notice workingMode_ = Notice::CountAllFrames;
  Utterance utterance_;
  std::deque<AudioEvent> events_;
  std::vector<std::pair<ParamId, ParamValue>> passedParams_;
  std::optional<std::pair<Notice, std::uint32_t>> heldNotice_;  // until buffered samples are out
  bool wantsMore_ = false;
};

}  // namespace tessal
