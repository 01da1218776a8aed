// The recogniser: holds grammars, takes feature frames as the last consumer of an audio chain, and
// gives results.
//
// Each grammar is searched by nodes of its own (net/search_nodes.h); the recogniser steps them and
// acts on what they report. One call takes at most one frame and hands out at most one event:
//
//   READY --Start--> RUNNING --a result--> RESULTREADY --next call--> RUNNING ...
//   ^                                           |
//   +---------------- ADAPTING <--the last one--+
//
// After the last result it may go on learning from it: the caller calls as long as the answer says
// `more`.
//
// Functions of the host may call the recogniser that calls them. When a result consumer stops it, the
// utterance is over at once, and grammars can be taken off. When a plugin or a matcher does, the stop
// waits until the searches have done their step. Then PushData answers `Aborted`.
//
// recognizer.cc has grammars, settings and what the host asks for, recognizer_utterance.cc what
// happens between Start and the end, result_collection.cc what becomes of the reports of searches.
//
// Frames count in three ways. Searches count from the beginning of their utterance. When one
// utterance follows another without a new Start, the earlier ones lie before it; and the frame
// offset is where the stream stood at Start. Base() is the sum of both.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "tessal/audio/chain.h"
#include "tessal/distance/scoring/dist_calc_proxy.h"
#include "tessal/platform/config.h"
#include "tessal/recognizer/net/search_net.h"
#include "tessal/recognizer/recognizer_events.h"
#include "tessal/recognizer/recognizer_interface.h"
#include "tessal/result/n_best_result.h"
#include "tessal/result/result_consumer_slot.h"
#include "tessal/result/time_mapper.h"

namespace tessal {

inline constexpr ParamId REC_PARAM_DISTCALC_UNITOFFSET = 0x195aaf04;
inline constexpr ParamId REC_PARAM_DISTCALC_LIMIT = 0x195d6d2a;
// The next utterance begins by itself. In a quiet room its search goes on, and remembers all of that,
// 40 MB an hour, unless the grammar's kMaxSearchMs ends it. Hosts that listen on with kFxContinuous
// need neither.
inline constexpr ParamId REC_PARAM_AUTORESTART = 0x2705bf4d;
// Whether a search tells speech from other sounds: 0 no, 1 yes, 2 where the model can.
inline constexpr ParamId ZR_REC_PARAM_EXTRAEVENT_ENABLE = 0x1944ed08;
// What the first result means for the other searches.
inline constexpr ParamId REC_PARAM_FIRSTRESULT_ACTION = 0x23d0316d;
enum FirstResultAction : ParamValue {
  kOthersGoOn = 0,
  kOthersStopThere = 1,  // and tell what they have heard up to there
  // Where speech ends for all grammars at once and they have a second search, only the one that was
  // added first answers, whatever was said. With kOthersStopThere all do, and as early.
  kOthersAreDropped = 2,
};
// Whether the model learns the speaker's voice, and whether what it has learnt is used.
inline constexpr ParamId ZR_REC_PARAM_SPEAKER_ADAPTATION = 0x32d9b8fb;
enum SpeakerProfileMode : ParamValue {
  ZR_REC_SPEAKER_PROFILE_AUTOMATIC = 0,  // both, where the model can
  ZR_REC_SPEAKER_PROFILE_USE = 1,
  ZR_REC_SPEAKER_PROFILE_LEARN = 2,
  ZR_REC_SPEAKER_PROFILE_DISABLE = 3,
  ZR_REC_SPEAKER_PROFILE_LEARN_AND_USE = 4,
};
// The alignment from which the model learns is a result, too.
inline constexpr ParamId REC_PRIVPARAM_ADAPT_DELIVER = 0x1556b451;
inline constexpr ParamId REC_PRIVPARAM_DISTCALC_MEANADAPTATION = 0x2474fa5f;
inline constexpr ParamId REC_PRIVPARAM_PREFETCH = 0x7a968cdb;
inline constexpr ParamId REC_PRIVPARAM_BATCHSIZE_ONE = 0xa2f8d31f;
// Results say in their JSON form all that is known.
inline constexpr ParamId REC_PRIVPARAM_MARKRESULTS = 0x8173e123;

class Recognizer final : public AudioConsumer,
                         public IRecognizer,
                         public IResultProducer,
                         public AudioEventSource,
                         private ConfigObject {
 public:
  // `services` must outlive the recogniser.
  explicit Recognizer(ISearchServices& services);
  // Ends what still runs. To know whether anybody needs it still, ask the state: RECSTATE_IDLE.
  // REQUIRES: none of its calls is under way. A host can't destroy it from inside its own functions.
  ~Recognizer() override;

  IConfig& Config() noexcept { return *this; }
  void SetLogger(EventLogger* logger) noexcept;

  // --- AudioConsumer ---
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  PushResult PushData(std::span<const std::byte> frame) override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Open() override;
  void Close() override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;
  ProcessingNode* BorrowProcessingNode() override { return &node_; }

  // --- IRecognizer ---
  std::uint32_t GetState() const override { return state_; }
  void AddCtx(Ref<ICtx> context) override;
  bool CheckCtx(ICtx& context) override;
  void RemoveCtx(ICtx& context) override;
  std::uint32_t GetNbrCtx() const override { return static_cast<std::uint32_t>(contexts_.size()); }
  Ref<FxNNSections> CheckCtxCompatibility() override;
  Ref<IResult> FetchResult() override;
  void ReturnResult(NBestResult* result, std::size_t hypothesis) override;
  void SetUtteranceFlag() override;
  const FrameArray* BorrowFeatureBuffer() const override {
    return network_ ? &network_->frames : nullptr;
  }

  // --- IResultProducer ---
  void SetResultConsumer(IResultConsumer& consumer) override;
  void ReleaseResultConsumer() override;
  bool HasResultConsumer() const override { return static_cast<bool>(consumer_); }

  // --- for whoever makes the features (rec_plus_backend_fx.h) ---
  // StateErrors unless the recogniser may be changed, an utterance may start, is running, waits for
  // frames, or has had no result yet. With the first two, a stop doesn't wait any longer.
  void RequireIdle();
  void RequireReady();
  void RequireRunning() const;
  void RequireWaiting() const;
  void RequireNoResultYet() const;
  // While one of its calls is under way, it is stopped by itself: PushData tells those before it.
  bool IsAtWork() const noexcept { return work_ != Work::None; }
  bool IsStopWanted() const noexcept { return isStopWanted_; }
  // While second searches run, nothing else needs new frames.
  bool IsSecondPassPending() const noexcept;
  // The frames of this utterance come again, made anew.
  void StartReplay();
  // That of the grammars; null when none of them has one.
  AcMod* FindModel() const noexcept;

 private:
  // Which parts of an input frame the searches get, in this order: features, "don't adapt",
  // samples.
  struct FrameLayout {
    struct Part {
      std::size_t offset, size;
    };
    std::vector<Part> parts;
    std::size_t inputBytes = 0;  // of a whole input frame
    AudioType decoderType;
    std::uint32_t flagOffset = 0;
    std::uint32_t featureBytes = 0;
  };
  // All that searches share. What comes later uses what comes before.
  struct Network {
    Network(Recognizer& owner, const FrameLayout& layout, Ref<AcMod> model);

    FrameLayout layout;
    FrameArray frames;
    std::optional<DistCalcProxy> proxy;  // none without a model
    std::vector<std::byte> savedState;   // of the calculator, while second passes run
    NodeReports reports;
    std::optional<SearchNet> net;
    std::vector<Ref<ICtx>> contexts;             // that are searched
    std::vector<Ref<DecoderNode>> contextNodes;  // by context
    Ref<PhoneLoopNode> phoneLoop;
  };
  struct Marker {
    TrailingSilence silence;  // its start counts from the beginning of the stream
    bool wasResumed;
  };
  struct Choice {
    Ref<NBestResult> result;
    std::size_t hypothesis;
  };
  // What is known of the running utterance.
  struct Utterance {
    std::uint32_t nbrFrames = 0;
    std::uint32_t nbrReplayed = 0;  // still to come again
    std::optional<EndCode> endCode;
    NBestResult::TimeoutState timeout = NBestResult::TimeoutState::None;
    bool restarts = false;
    bool hasPhoneLoop = false;
    bool hasBegun = false;
    bool isEndNotified = false;
    bool hasTimeoutResult = false;
    bool endsAfterResult = false;
    bool hasFirstReport = false;
    bool areAllReported = false;  // every search has told its end of speech
    bool isOnlyPluginsLeftTold = false;
    bool isAllDoneTold = false;
    std::uint32_t nbrEndReports = 0;
    std::uint32_t largestEnd = 0;
    std::uint32_t lastEnd = 0;  // frame at which a search ended last
    std::uint32_t resultFrame = 0;
    std::uint32_t nbrFinished = 0;  // searches of contexts
    std::uint32_t nbrFinishedPlugins = 0;
    std::uint32_t nbrBackward = 0;  // that search alone
    bool isAdapting = false;
    bool hasHostChosen = false;
    bool isConsumerFinished = false;
    bool isLastDelivered = false;
    std::vector<std::pair<Ref<IResult>, std::uint32_t>> collected;  // with the index of the grammar
  };

  // Who may call functions of the host right now.
  enum class Work : std::uint8_t {
    None,
    Results,   // PushData for the result consumer, who may end and change anything
    Searches,  // who need all that is there
  };

  std::uint32_t Base() const noexcept { return frameOffset_ + earlierFrames_; }
  bool IsRunning() const noexcept;
  bool IsSearching() const noexcept { return work_ == Work::Searches; }
  void RequireIdleWithCtx() const;
  // InconsistentError when the grammar can't stand beside those that are here.
  void RequireFitting(ICtx& context);
  void RequireNoFrameYet() const;
  bool IsGeneration6() const noexcept;
  bool UsesPhoneLoop() const;
  // Of those that are searched.
  std::uint32_t NbrContexts() const noexcept {
    return static_cast<std::uint32_t>(network_->contexts.size());
  }
  std::uint32_t NbrContextsWithModel() const noexcept;
  std::uint32_t CountExtra(SearchNode::Type type) const noexcept;

  void CheckModelParams(AcMod* model) const;
  FrameLayout MakeFrameLayout(const AcMod* model) const;
  void ApplyDistCalcParams();
  void ApplySpeakerAdaptation();
  void OnParamSet(ParamId id) override;

  void ReleaseNetwork();
  void EndUse();
  void StartUtterance();
  void EndUtteranceNow(EndUtterance command);
  template <class Restart>
  void BeginAnew(const Restart& restart);
  // The searches end at the frame. REQUIRES: IsEnd(notice).
  void EndAt(std::uint32_t frame, Notice notice);
  void RestartByItself(PushResult& answer);
  void PushFrame(std::span<const std::byte> frame);
  void SendMarkers();
  bool StepSearches(std::span<const std::byte> frame);
  void TellConsumer();
  void EndResults();
  void PollConsumer();
  void TellEnds();
  PushResult EndCall();
  bool NeedsAnotherCall() const noexcept;
  void QueueEvent(std::uint32_t bits, std::uint32_t frame, AudioEventSource* source = nullptr);

  // What the nodes report, in result_collection.cc.
  void CollectReports();
  void Handle(const NodeReport& report, SecondPassWanted what);
  void Handle(const NodeReport& report, const SecondPassReady& what);
  void Handle(const NodeReport& report, const ResultReported& what);
  void Handle(const NodeReport& report, SearchEnded what);
  void Handle(const NodeReport& report, BackwardSearchWanted what);
  void Handle(const NodeReport& report, EndOfSpeechReported what);
  void OnFirstReport(std::uint32_t frame);
  void EndBackwardSearch();
  void SaveCalculator();
  void RestoreCalculator();
  void TakeResult(Ref<IResult> result, std::uint32_t index);
  void ChooseBest(const Ref<NBestResult>& result);
  void JudgeResult(IResult& result) const;
  void MarkResult(IResult& result) const;
  void DeliverResult();
  void AfterResult();
  void EndAllSearches();
  void BeginAdaptation();

  ISearchServices& services_;
  EventLogger* logger_ = nullptr;
  RecognizerEventNotifier notifier_;
  ProcessingNode node_{"Recognizer", this};
  ResultTimeMapper mapper_;
  ResultConsumerSlot consumer_;

  std::uint32_t state_ = RECSTATE_IDLE;
  std::vector<Ref<ICtx>> contexts_;
  AudioType inputType_;
  std::unique_ptr<Network> network_;
  bool isInUse_ = false;  // the calculator has begun its use of the model
  Work work_ = Work::None;
  bool isStopWanted_ = false;
  bool wasStopped_ = false;  // since PushData began

  // Since Start.
  std::uint32_t frameOffset_ = 0;
  std::uint32_t earlierFrames_ = 0;
  std::uint32_t startTimeMs_ = kOpenEnd;
  bool waitsForConfirmedSpeech_ = false;
  bool wantsAllDoneEvent_ = false;
  std::deque<Marker> markers_;
  std::deque<std::uint32_t> confirmedFrames_;

  Utterance utterance_;
  SearchNodeList nodes_;
  std::vector<Ref<SearchNode>> extraNodes_;  // those made during the utterance, until they report
  std::deque<Ref<IResult>> ready_;
  std::vector<Ref<NBestResult>> kept_;  // those that a host may name in ReturnResult
  std::optional<Choice> choice_;        // from which the model will learn
  std::deque<AudioEvent> events_;
  bool areOthersEnded_ = false;  // within one collection

  ParamValue autoRestart_ = 0;
  ParamValue phoneLoopMode_ = 0;
  ParamValue firstResultAction_ = kOthersGoOn;
  ParamValue adaptationMode_ = ZR_REC_SPEAKER_PROFILE_AUTOMATIC;
  ParamValue adaptationOfStart_ = ZR_REC_SPEAKER_PROFILE_DISABLE;  // never automatic
  ParamValue deliversAlignment_ = 0;
  ParamValue meanAdaptation_ = 0;
};

}  // namespace tessal
