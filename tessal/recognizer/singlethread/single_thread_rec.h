// A whole speech recogniser: audio in, results out, all in the caller's thread.
//
//   audio source -> front end -> gate -> splitter -+-> writer   =====   reader -> tap -> splitter
//                                                  +-> plugins                              |
//                                             a recogniser for each acoustic model <--------+
//
// The two halves of the chain meet in a block of memory, so that audio can be taken while searches
// are behind. A run takes turns between them (single_thread_run.cc).
//
// The host gives a format and grammars, then calls a Process function for each utterance. That one
// asks for audio and tells what happens through the host's functions (host_callbacks.h); of a
// result it tells with kEventResultReady, and only then can it be fetched. In this order:
//
//   SingleThreadRec recognizer({.services = ..., .tables = ..., .events = ..., .user = ...});
//   recognizer.AddCtx(grammar);
//   recognizer.SetAudioType(samples at the rate of the grammar's model);
//   recognizer.SetParam(kFxEndpointing, 1);     // else speech begins with the first sample
//   recognizer.SetParam(kFxEndSilenceMs, 500);  // else it ends with the audio only
//   while (...) recognizer.ProcessAudio(callbacks, user);  // FetchResult() inside of pfevent
//
// examples/listen does just that. What else a device wants to know is told in HOSTS.md: which grammar
// is for what, when speech is over, wake-up phrases, microphones, voices.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "tessal/audio/frontend/fx.h"
#include "tessal/audio/recorded_audio.h"
#include "tessal/audio/source/audio_source.h"
#include "tessal/audio/splitter.h"
#include "tessal/recognizer/gate_rec.h"
#include "tessal/recognizer/rec_plus_backend_fx.h"
#include "tessal/recognizer/record_playback_tap.h"
#include "tessal/recognizer/shm/mthread_buf_reader.h"
#include "tessal/recognizer/shm/mthread_buf_writer.h"
#include "tessal/recognizer/singlethread/combined_config.h"
#include "tessal/recognizer/singlethread/host_callbacks.h"
#include "tessal/result/result_consumer_slot.h"

namespace tessal {

// The state is a word of flags.
enum SingleThreadRecState : std::uint32_t {
  kStrHasAudioType = 0x1,
  kStrHasHostSections = 0x2,  // the host has said which features to make
  kStrHasContexts = 0x4,
  kStrHasGateContext = 0x10,
  kStrIsArmed = 0x20,
  kStrIsProcessing = 0x40,
  kStrIsPolling = 0x80,          // for grammars
  kStrHasGateResult = 0x100,     // it can be fetched now
  kStrHasResult = 0x200,         // the same
  kStrHasModelContexts = 0x400,  // those with an acoustic model
  kStrHasPlugins = 0x800,        // added by AddCtx
  kStrHasPolledPlugins = 0x1000,
};

// Ends every utterance when the audio does.
class EndConsumer final : public AudioConsumer {
 public:
  void SetAudioType(const AudioType&) override {}
  void Start() override { hasEnded_ = false; }
  PushResult PushData(std::span<const std::byte>) override {
    PushResult result;
    if (hasEnded_) result.ended = EndCode::EndOfAudio;
    return result;
  }
  void Stop() override {}
  void SetFrameOffset(std::uint32_t) override {}
  void Open() override {}
  void Close() override {}
  void Notify(Notice notice, std::uint32_t) override {
    if (IsEnd(notice)) {
      hasEnded_ = true;
    }
  }
  void ReportEvent(Observation, std::uint32_t, std::uint32_t) override {}
  void PassParam(ParamId, ParamValue) override {}

 private:
  bool hasEnded_ = false;
};

class SingleThreadRec final : public IRecognizer,
                              public IResultProducer,
                              public AudioEventSource,
                              public CombinedConfig {
 public:
  struct Setup {
    ISearchServices* services = nullptr;  // a SearchFactory; must outlive the recogniser
    // Of front end and back end, as FxConfigData reads them: the file that train_model writes
    // beside a model. Threads can share it when it lies in memory.
    Ref<RandomReader> tables{};
    SingleThreadRecEventCallbacks events{};
    void* user = nullptr;
    std::uint32_t bufferMs = 2000;  // of frames that wait for the searches
    Fx::Options frontEnd{};
  };
  // ArgError without services or tables.
  explicit SingleThreadRec(const Setup& setup);
  ~SingleThreadRec() override;

  // Samples of any kind; an ArgError for features.
  void SetAudioType(const AudioType& type);
  // Features for grammars that are still to come. Null: for those that are there.
  void SetFrontEndSections(Ref<FxNNSections> sections);
  // How time without speech counts: an AudioSourceMode.
  void SetAudioSourceMode(std::uint32_t mode) { source_.SetMode(mode); }
  // For sessions, gain and copies of the audio. Don't change its chain.
  Fx& frontEnd() noexcept { return fx_; }
  // Null: nobody wants to know. Must outlive the recogniser.
  void SetLogger(EventLogger* logger);

  // --- runs ---
  // Each processes one utterance, or with kFxContinuous all of the audio. A failure ends the run;
  // the next one knows nothing of it. `recording`, if there is one, keeps what the searches get.
  void ProcessAudio(const SingleThreadRecAudioCallbacks& audio, void* user,
                    RecordedAudio* recording = nullptr);
  void ProcessRecording(RecordedAudio& recording);
  // Without grammars, for the events of the front end.
  void ProcessNoCtx(const SingleThreadRecAudioCallbacks& audio, void* user,
                    RecordedAudio* recording = nullptr);
  // Asks for grammars while the audio is coming in already.
  void ProcessPollCtx(const SingleThreadRecAudioCallbacks& audio, void* user,
                      const SingleThreadRecPollCallbacks& poll, void* pollUser,
                      RecordedAudio* recording = nullptr);
  // Tells the result consumer that utterances begin which end at once.
  void AnnounceUtterances();

  // --- IRecognizer ---
  std::uint32_t GetState() const override { return flags_; }
  void AddCtx(Ref<ICtx> context) override;
  bool CheckCtx(ICtx& context) override;
  void RemoveCtx(ICtx& context) override;
  std::uint32_t GetNbrCtx() const override;
  Ref<FxNNSections> CheckCtxCompatibility() override;
  Ref<IResult> FetchResult() override;
  void ReturnResult(NBestResult* result, std::size_t hypothesis) override;
  void SetUtteranceFlag() override;
  const FrameArray* BorrowFeatureBuffer() const override;

  // --- the gate, with the same names ---
  IGateControl& gate() noexcept { return gateControl_; }

  // --- IResultProducer ---
  // The consumer hears of every recogniser that begins and ends, and of the run itself, which ends
  // with Stop().
  void SetResultConsumer(IResultConsumer& consumer) override;
  void ReleaseResultConsumer() override;
  bool HasResultConsumer() const override { return static_cast<bool>(consumer_); }

 private:
  // A recogniser for all grammars of a model. Plugins have none: those of AddCtx get their own.
  struct Record {
    std::unique_ptr<RecPlusBackendFX> recognizer;
    AcMod* model;
    bool isLive;  // hears the front end itself, not the reader
  };
  class GateControl final : public IGateControl {
   public:
    explicit GateControl(SingleThreadRec& owner) : owner_(owner) {}
    bool CheckCtx(ICtx& context) override { return owner_.gate_.CheckCtx(context); }
    void SetCtx(Ref<ICtx> context) override;
    void RemoveCtx() override;
    Ref<IResult> FetchResult() override;
    void Arm() override;
    void Rearm() override;

   private:
    SingleThreadRec& owner_;
  };

  // What the inner recognisers say to the host's result consumer.
  class ResultRelay final : public IResultConsumer {
   public:
    explicit ResultRelay(SingleThreadRec& owner) : owner_(owner) {}
    void BeginResults() override;
    void PushResult(Ref<IResult> result) override { Host()->PushResult(std::move(result)); }
    void EndResults() override { Host()->EndResults(); }
    void Stop() override { Host()->Stop(); }
    Status PollStatus() override { return Host()->PollStatus(); }
    bool TakesPart() const override { return Host()->TakesPart(); }
    bool IsPending() const override { return Host()->IsPending(); }
    AudioEventSource* GetEventSource() const override { return Host()->GetEventSource(); }
    ProcessingNode* BorrowProcessingNode() override { return Host()->BorrowProcessingNode(); }
    void SetUtteranceValue(std::uint32_t value) override { Host()->SetUtteranceValue(value); }

   private:
    ResultConsumerSlot& Host() const noexcept { return owner_.consumer_; }
    SingleThreadRec& owner_;
  };
  struct Loaded {
    Ref<ICtx> context;
    Record* record;
    bool isPolled;
  };

  bool Has(std::uint32_t flags) const noexcept { return (flags_ & flags) != 0; }
  void Set(std::uint32_t flag, bool isSet) noexcept {
    flags_ = isSet ? flags_ | flag : flags_ & ~flag;
  }
  // Else a StateError with the message.
  void Require(bool holds, const char* message) const;
  void RequireIdle() const { Require(!Has(kStrIsProcessing), "A run is going on"); }
  void RequireGrammar() const { Require(Has(kStrHasContexts), "No grammar was added"); }
  void RequireAudioType() const { Require(Has(kStrHasAudioType), "No audio type was set"); }

  // --- CombinedConfig ---
  std::vector<IConfig*> GetParts() const override;
  void CheckCanSetParam() const override { RequireIdle(); }
  void OnParamSet(ParamId id, ParamValue value) override;

  // --- grammars ---
  Record* FindRecord(const AcMod* model, bool isLive) noexcept;
  Record& CreateRecord(AcMod* model, bool isLive);
  void DeleteRecord(Record& record);
  void Load(Ref<ICtx> context, bool isPolled);
  void Unload(const Loaded& loaded);
  // The grammar with this place, and those behind it.
  void UnloadFrom(std::size_t first) noexcept;
  void UpdateFlags();
  bool HasUserWords() const;
  Ref<FxNNSections> GetCommonSections();
  void ConfigureFrontEnd();
  void UpdateBuffer();

  // --- the chain ---
  Splitter& SplitterOf(bool isLive) noexcept { return isLive ? liveSplitter_ : readingSplitter_; }
  void Attach(Record& record);
  void Detach(Record& record);

  // --- runs, in single_thread_run.cc ---
  enum class Pull;
  struct Run;
  struct RunSetup {
    const SingleThreadRecAudioCallbacks* audio = nullptr;
    void* user = nullptr;
    const SingleThreadRecPollCallbacks* poll = nullptr;
    void* pollUser = nullptr;
    RecordedAudio* recording = nullptr;
  };
  void Process(const RunSetup& setup);
  void BeginRun(Run& run);
  void AttachRecording(const Run& run);
  void Loop(Run& run);
  void EndRun(Run& run);
  void PollContexts(Run& run);
  Splitter::EndMode GetEndMode() const;
  AudioEvent Step(Run& run);
  AudioEvent StepSource(Run& run, bool isAfterEnd);
  AudioEvent StepReader(Run& run);
  bool StartsAgain();
  void FetchAudio(Run& run, bool isAfterEnd);
  bool HasAudio(const Run& run);
  void ReturnAudio(Run& run);
  void StopAudio(Run& run);
  void StopChain();
  void HandleEvent(Run& run, AudioEvent event);
  void CallEvent(std::uint32_t bits, std::uint32_t timeMs);

  const Setup setup_;
  std::uint32_t flags_ = 0;
  EventLogger* logger_ = nullptr;
  ResultConsumerSlot consumer_;
  AudioType type_;
  Ref<FxNNSections> hostSections_;
  Ref<ICtx> gateContext_;

  AudioSource source_;
  Fx fx_;
  GateRec gate_;
  GateControl gateControl_{*this};
  std::vector<std::uint32_t> buffer_;  // outlives both of its users
  MThreadBufWriter writer_;
  MThreadBufReader reader_;
  RecordPlaybackTap tap_;
  EndConsumer endConsumer_;
  Splitter readingSplitter_{0xFFFFFFFF, Splitter::EndMode::GoOn};
  Splitter liveSplitter_{2, Splitter::EndMode::GoOn};
  // Its parameters are those that recognisers get when they are made.
  Recognizer defaults_;
  std::vector<std::unique_ptr<Record>> records_;
  std::vector<Loaded> contexts_;
  ResultRelay relay_{*this};

  // The run.
  AudioEventSource* resultSource_ = nullptr;
  bool isAnnounced_ = false;               // the run has told the result consumer that it begins
  std::uint32_t eventUtterance_ = 0;       // that ran when the last event came about
  std::optional<std::uint32_t> enoughOf_;  // the utterance of which the host has heard enough
  std::vector<std::byte> wordAudio_;       // for new words
};

}  // namespace tessal
