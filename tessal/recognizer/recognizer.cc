#include "tessal/recognizer/recognizer.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tessal/distance/frontend/fxnn_sections.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/platform/scoped_value.h"

namespace tessal {
namespace {

constexpr EventId kContextRefused = 0x48fe7c75;

template <ParamValue Most>
constexpr bool IsAtMost(ParamValue value) {
  return value <= Most;
}

}  // namespace

Recognizer::Recognizer(ISearchServices& services)
    : ConfigObject(std::pmr::new_delete_resource()), services_(services) {
  params_.AddPublicParam(REC_PARAM_DISTCALC_UNITOFFSET, 50, IsAtMost<100>);
  params_.AddPublicParam(REC_PARAM_DISTCALC_LIMIT, 7000, IsAtMost<15000>);
  params_.AddPublicParamRef(REC_PARAM_AUTORESTART, &autoRestart_, 0, ParameterCheck_Boolean);
  params_.AddPublicParamRef(ZR_REC_PARAM_EXTRAEVENT_ENABLE, &phoneLoopMode_, 2, IsAtMost<2>);
  params_.AddPublicParamRef(REC_PARAM_FIRSTRESULT_ACTION, &firstResultAction_, kOthersGoOn,
                            IsAtMost<kOthersAreDropped>);
  params_.AddPublicParamRef(ZR_REC_PARAM_SPEAKER_ADAPTATION, &adaptationMode_,
                            ZR_REC_SPEAKER_PROFILE_AUTOMATIC,
                            IsAtMost<ZR_REC_SPEAKER_PROFILE_LEARN_AND_USE>);
  params_.AddPrivateParamRef(REC_PRIVPARAM_ADAPT_DELIVER, &deliversAlignment_, 0,
                             ParameterCheck_Boolean);
  params_.AddPrivateParamRef(REC_PRIVPARAM_DISTCALC_MEANADAPTATION, &meanAdaptation_, 1,
                             ParameterCheck_Boolean);
  params_.AddPrivateParam(DISTCALC_PARAM_BATCHSIZE, 0, ParameterCheck_NonNegative);
  params_.AddPrivateParam(REC_PRIVPARAM_PREFETCH, 0, ParameterCheck_Boolean);
  params_.AddPrivateParam(REC_PRIVPARAM_BATCHSIZE_ONE, 0, ParameterCheck_Boolean);
  params_.AddPrivateParam(REC_PRIVPARAM_MARKRESULTS, 0, ParameterCheck_Boolean);
}

Recognizer::~Recognizer() {
  FirstFailure ignored;
  if (IsRunning()) ignored.Try([&] { Stop(); });
  ignored.Try([&] { ReleaseNetwork(); });
  for (const Ref<ICtx>& context : contexts_) {
    ignored.Try([&] { context->UnloadFromRecognizer(); });
  }
  if (consumer_) ignored.Try([&] { ReleaseResultConsumer(); });
}

void Recognizer::SetLogger(EventLogger* logger) noexcept {
  logger_ = logger;
  notifier_.SetLogger(logger);
}

// States.

bool Recognizer::IsRunning() const noexcept {
  return state_ == RECSTATE_RUNNING || state_ == RECSTATE_RESULTREADY ||
         state_ == RECSTATE_ADAPTING || state_ == RECSTATE_WAITCONSUMER;
}

void Recognizer::RequireRunning() const {
  if (!IsRunning()) throw StateError(state_, "No utterance is running");
}

void Recognizer::RequireWaiting() const {
  RequireRunning();
  if (IsAtWork()) throw StateError(state_, "The recogniser is at work already");
}

void Recognizer::RequireIdle() {
  if (isStopWanted_ && !IsSearching()) Stop();
  if (IsRunning() || IsSearching()) throw StateError(state_, "An utterance is running");
}

void Recognizer::RequireIdleWithCtx() const {
  if (IsRunning()) throw StateError(state_, "An utterance is running");
  if (contexts_.empty()) throw StateError(state_, "The recogniser has no grammar");
}

void Recognizer::Open() {
  if (state_ != RECSTATE_IDLE && state_ != RECSTATE_CTXLOADED) {
    throw StateError(state_, "The recogniser is open already");
  }
  state_ = state_ == RECSTATE_IDLE ? RECSTATE_OPEN : RECSTATE_READY;
}

void Recognizer::Close() {
  RequireIdle();
  if (state_ != RECSTATE_OPEN && state_ != RECSTATE_READY) {
    throw StateError(state_, "The recogniser isn't open");
  }
  state_ = state_ == RECSTATE_OPEN ? RECSTATE_IDLE : RECSTATE_CTXLOADED;
  SetAudioType(AudioType());
}

void Recognizer::SetAudioType(const AudioType& type) {
  if (state_ != RECSTATE_WAITCONSUMER) RequireIdle();
  type.CheckByteOrder();
  inputType_ = type;
  mapper_.SetTiming(type.Timing());
}

// Grammars.

bool Recognizer::CheckCtx(ICtx& context) {
  if (!context.IsUsable()) return false;
  RequireFitting(context);
  return true;
}

void Recognizer::RequireFitting(ICtx& context) {
  const auto isSame = [&](const Ref<ICtx>& other) { return other.get() == &context; };
  const auto isUserWords = [](const Ref<ICtx>& other) { return other->GetKind() == CTXKIND_USW; };
  const auto hasOtherModel = [&](const Ref<ICtx>& other) {
    return other->BorrowAcMod() != nullptr && other->BorrowAcMod() != context.BorrowAcMod();
  };
  const char* refusal = nullptr;
  if (std::ranges::any_of(contexts_, isSame)) {
    refusal = "Context is already added to this recognizer.";
  } else if (context.GetKind() != CTXKIND_FST && context.IsLoadedOnRecognizer()) {
    refusal = "Only Fst contexts are allowed to be added on multiple recognizers.";
  } else if (context.GetKind() == CTXKIND_USW && std::ranges::any_of(contexts_, isUserWords)) {
    refusal = "Only Usw context is allowed on the one recognizer.";
  } else if (context.BorrowAcMod() != nullptr && std::ranges::any_of(contexts_, hasOtherModel)) {
    refusal = "All contexts added to the same recognizer should have same AcMod.";
  }
  if (refusal == nullptr) return;
  if (logger_ != nullptr) logger_->LogText(kContextRefused, refusal);
  throw InconsistentError(refusal);
}

void Recognizer::AddCtx(Ref<ICtx> context) {
  if (!context) throw ArgError("hCtx : There is no context");
  RequireIdle();
  const bool isOpen = state_ == RECSTATE_OPEN || state_ == RECSTATE_READY;
  RequireFitting(*context);  // one that can't be searched yet may come in
  contexts_.reserve(contexts_.size() + 1);
  context->LoadOnRecognizer();
  contexts_.push_back(std::move(context));
  state_ = isOpen ? RECSTATE_READY : RECSTATE_CTXLOADED;
}

void Recognizer::RemoveCtx(ICtx& context) {
  RequireIdle();
  RequireIdleWithCtx();
  const auto found = std::ranges::find(contexts_, &context, &Ref<ICtx>::get);
  if (found == contexts_.end()) throw ArgError("hCtx : The context isn't loaded here");
  context.UnloadFromRecognizer();
  ReleaseNetwork();
  contexts_.erase(found);
  if (contexts_.empty()) state_ = state_ == RECSTATE_READY ? RECSTATE_OPEN : RECSTATE_IDLE;
}

AcMod* Recognizer::FindModel() const noexcept {
  for (const Ref<ICtx>& context : contexts_) {
    if (context->BorrowAcMod() != nullptr) return context->BorrowAcMod();
  }
  return nullptr;
}

std::uint32_t Recognizer::NbrContextsWithModel() const noexcept {
  return static_cast<std::uint32_t>(std::ranges::count_if(
      network_->contexts,
      [](const Ref<ICtx>& context) { return context->BorrowAcMod() != nullptr; }));
}

Ref<FxNNSections> Recognizer::CheckCtxCompatibility() {
  RequireIdleWithCtx();
  AcMod* const model = FindModel();
  return model != nullptr ? model->CreateFxNNSectionsCopy() : nullptr;
}

bool Recognizer::IsGeneration6() const noexcept {
  const AcMod* const model = FindModel();
  return model != nullptr && model->GetHeader().IsSearchedAsNetwork();
}

bool Recognizer::UsesPhoneLoop() const {
  return phoneLoopMode_ == 1 || (phoneLoopMode_ == 2 && !IsGeneration6());
}

// Start of the stream.

void Recognizer::CheckModelParams(AcMod* model) const {
  if (model == nullptr) return;
  if (IsGeneration6() && phoneLoopMode_ == 1) {
    throw NotSupportedError(
        "ZR_REC_PARAM_EXTRAEVENT_ENABLE cannot be set to ZR_REC_EXTRAEVENT_ENABLE_TRUE for "
        "acoustic model generation 6");
  }
  if (IsGeneration6() && adaptationMode_ != ZR_REC_SPEAKER_PROFILE_AUTOMATIC &&
      adaptationMode_ != ZR_REC_SPEAKER_PROFILE_DISABLE) {
    throw NotSupportedError(
        "ZR_REC_PARAM_SPEAKER_ADAPTATION must be set to ZR_REC_SPEAKER_PROFILE_DISABLE or "
        "ZR_REC_SPEAKER_PROFILE_AUTOMATIC for acoustic model generation 6");
  }
  const char* const problem =
      inputType_.CheckAgainstAcMod(model->BorrowFxNNSections().BorrowDescriptor());
  if (problem != nullptr) throw InconsistentError(problem);
}

Recognizer::FrameLayout Recognizer::MakeFrameLayout(const AcMod* model) const {
  FrameLayout layout;
  layout.inputBytes = inputType_.GetFrameSizeBytes();
  AudioTypeRecord record = inputType_.record();
  std::ranges::fill(record.components, AudioComponent{});
  std::size_t nbrComponents = 0;
  std::size_t size = 0;
  // `missing`: the failure when the input lacks the component; 0: it may.
  const auto keep = [&](std::uint16_t kind, std::uint32_t missing) {
    const std::optional<AudioType::Place> place = inputType_.FindComponent(kind);
    if (!place && missing != 0) throw InternalError(missing);
    if (!place) return;
    layout.parts.push_back({place->offset, place->Bytes()});
    record.components[nbrComponents++] = {kind, static_cast<std::uint16_t>(place->elementBytes),
                                          static_cast<std::uint16_t>(place->count), 0};
    size += place->Bytes();
  };
  if (model != nullptr) {
    const FxNNDescriptor& frontEnd = model->BorrowFxNNSections().BorrowDescriptor();
    if (frontEnd.extraOutput != 0)
      keep(frontEnd.extraOutput == 1 ? kPitch : kRelativePitch, 0x7de650a6);
    keep(FeatureComponentOf(frontEnd), 0x7de650a7);
    const AcModHeader& header = model->GetHeader();
    layout.featureBytes = header.featureDim * header.nnElementSize;
    if (size != layout.featureBytes) throw InternalError(0x7de650a7, "Features of another size");
  }
  layout.flagOffset = static_cast<std::uint32_t>(size);
  keep(kSpeechFlag, model != nullptr ? 0x7de650a8 : 0);
  keep(kSamples, 0);
  layout.decoderType.SetRecordChecked(AsBytes(&record, sizeof record));
  return layout;
}

Recognizer::Network::Network(Recognizer& owner, const FrameLayout& frameLayout, Ref<AcMod> model)
    : layout(frameLayout),
      frames(layout.decoderType.GetFrameSizeBytes(), std::pmr::new_delete_resource()) {
  SearchNetSetup setup;
  if (model) {
    proxy.emplace(false, &frames, std::pmr::new_delete_resource());
    proxy->AttachAcMod(model);
    savedState.resize(proxy->GetStateSize());
    setup.scores = &proxy->GetScoreCallbacks();
  }
  setup.services = &owner.services_;
  setup.frames = &frames;
  setup.decoderType = layout.decoderType;
  setup.flagOffset = layout.flagOffset;
  setup.frameBytes = layout.featureBytes;
  setup.observer = &owner.notifier_;
  setup.reports = &reports;
  net.emplace(setup, owner.params_.GetParam(REC_PRIVPARAM_PREFETCH) != 0);
  if (model) phoneLoop = net->MakePhoneLoopNode(*model);
  // A grammar that lacks something waits until it has it. Alone, it tells what is missing.
  std::ranges::copy_if(owner.contexts_, std::back_inserter(contexts),
                       [](const Ref<ICtx>& context) { return context->IsUsable(); });
  if (contexts.empty()) contexts = owner.contexts_;
  for (const Ref<ICtx>& context : contexts) {
    contextNodes.push_back(net->MakeContextNode(context));
    contextNodes.back()->SetIndex(static_cast<std::uint32_t>(contextNodes.size() - 1));
  }
}

void Recognizer::ApplyDistCalcParams() {
  if (!network_ || !network_->proxy) return;
  DistCalcProxy& proxy = *network_->proxy;
  proxy.SetParam(DISTCALCPROXY_PARAM_UNITOFFSET, params_.GetParam(REC_PARAM_DISTCALC_UNITOFFSET));
  proxy.SetParam(DISTCALCPROXY_PARAM_LIMIT, params_.GetParam(REC_PARAM_DISTCALC_LIMIT));
  const bool isOne = params_.GetParam(REC_PRIVPARAM_BATCHSIZE_ONE) != 0;
  proxy.SetParam(DISTCALCPROXY_PARAM_WINDOW,
                 isOne ? 1 : params_.GetParam(DISTCALC_PARAM_BATCHSIZE));
}

void Recognizer::OnParamSet(ParamId) { ApplyDistCalcParams(); }

void Recognizer::ApplySpeakerAdaptation() {
  adaptationOfStart_ = adaptationMode_;
  if (adaptationMode_ == ZR_REC_SPEAKER_PROFILE_AUTOMATIC) {
    adaptationOfStart_ =
        IsGeneration6() ? ZR_REC_SPEAKER_PROFILE_DISABLE : ZR_REC_SPEAKER_PROFILE_LEARN_AND_USE;
  }
  if (!network_->proxy) return;
  const bool uses = adaptationOfStart_ == ZR_REC_SPEAKER_PROFILE_USE ||
                    adaptationOfStart_ == ZR_REC_SPEAKER_PROFILE_LEARN_AND_USE;
  network_->proxy->SetSpeakerTransform(uses ? 1 : 0);
}

void Recognizer::ReleaseNetwork() {
  EndUse();
  nodes_ = SearchNodeList();
  extraNodes_.clear();
  utterance_ = Utterance();
  network_ = nullptr;
}

// The calculator hands back what it has learnt.
void Recognizer::EndUse() {
  if (std::exchange(isInUse_, false)) network_->proxy->EndUse();
}

void Recognizer::RequireReady() {
  RequireIdle();
  RequireIdleWithCtx();
  if (state_ != RECSTATE_READY) throw StateError(state_, "The recogniser isn't open");
}

void Recognizer::Start() {
  RequireReady();
  if (!inputType_.HasFormat()) throw InternalError(0x7de650a4);
  if (inputType_.GetFrameShiftMs() == 0) throw InternalError(0x7d100007, "Frames too short");
  AcMod* const model = FindModel();
  CheckModelParams(model);
  const ScopedValue work(work_, Work::Searches);
  // A new network for each start: grammars may have changed. A failure leaves none.
  ReleaseNetwork();
  auto network = std::make_unique<Network>(*this, MakeFrameLayout(model), Ref<AcMod>(model));
  network_ = std::move(network);
  bool hasConsumerBegun = false;
  try {
    ApplyDistCalcParams();
    ApplySpeakerAdaptation();
    markers_.clear();
    confirmedFrames_.clear();
    events_.clear();
    waitsForConfirmedSpeech_ = wantsAllDoneEvent_ = false;
    frameOffset_ = earlierFrames_ = 0;
    startTimeMs_ = kOpenEnd;
    StartUtterance();
    if (network_->proxy) {
      network_->proxy->BeginUse();
      isInUse_ = true;
    }
    if (consumer_) {
      consumer_->BeginResults();
      hasConsumerBegun = true;
    }
    notifier_.Start(NbrContexts());
  } catch (...) {
    FirstFailure ignored;
    if (hasConsumerBegun) ignored.Try([&] { consumer_->Stop(); });
    ignored.Try([&] { ReleaseNetwork(); });
    throw;
  }
  state_ = RECSTATE_RUNNING;
}

// Results.

Ref<IResult> Recognizer::FetchResult() {
  if (state_ != RECSTATE_RESULTREADY) throw StateError(state_, "No result is ready");
  MarkResult(*ready_.front());  // hosts may ask for that when they hear of it
  return ready_.front();
}

void Recognizer::ReturnResult(NBestResult* result, std::size_t hypothesis) {
  if (state_ == RECSTATE_ADAPTING) {
    throw StateError(state_, "The model is learning from a result already");
  }
  const auto found = std::ranges::find(kept_, result, &Ref<NBestResult>::get);
  if (result != nullptr && found == kept_.end()) return;
  if (result == nullptr || (result->GetNbrHypotheses() == 0 && hypothesis == 0)) {
    choice_.reset();
    utterance_.hasHostChosen = true;
    return;
  }
  if (hypothesis >= result->GetNbrHypotheses()) throw ArgError("index");
  const std::vector<NBestItem>& items = result->BorrowHypothesis(hypothesis).items;
  const bool isAligned =
      std::ranges::any_of(items, [](const NBestItem& item) { return !item.states.empty(); });
  if (!isAligned) return;
  choice_ = Choice{*found, hypothesis};
  utterance_.hasHostChosen = true;
}

void Recognizer::SetUtteranceFlag() {
  RequireRunning();
  utterance_.endsAfterResult = true;
}

void Recognizer::SetResultConsumer(IResultConsumer& consumer) {
  RequireIdle();
  if (consumer_) {
    throw InconsistentError("The ResultProducer has already a set ResultConsumer");
  }
  node_.AddLink(consumer.BorrowProcessingNode(), ProcessingNode::Link::ResultConsumers);
  try {
    consumer.Attach();
  } catch (...) {
    node_.RemoveLink(consumer.BorrowProcessingNode(), ProcessingNode::Link::ResultConsumers);
    throw;
  }
  consumer_.Set(consumer);
}

void Recognizer::ReleaseResultConsumer() {
  if (!consumer_) {
    throw InconsistentError("The ResultProducer does not have a set ResultConsumer to release");
  }
  if (consumer_.IsBeingCalled()) throw StateError(state_, "The result consumer is being called");
  consumer_->Release();
  node_.RemoveLink(consumer_->BorrowProcessingNode(), ProcessingNode::Link::ResultConsumers);
  consumer_.Take();
}

}  // namespace tessal
