/*
 * Turns frames of audio into features for a consumer and settles where utterances begin and end. A
 * new model or audio type is taken only between runs and leads to a check that yields either an
 * output type or a problem text, which Start throws. In a run, a frame passes the reframer, the
 * lead-in detector and the graph; the graph's reports and the consumer's answers both change
 * utterance_. Events are queued and leave one per push, so the caller goes on with empty frames
 * while more is asked for. Once graph and consumer have ended, the run ends or another utterance
 * follows.
 */
#include "audio/frontend/fx.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "audio/frontend/output_features.h"
#include "distance/utterance/frame_array.h"
#include "platform/error.h"

namespace tessal {
namespace {

struct ParamDefault {
  ParamId id;
  ParamValue value;
};
constexpr ParamDefault kPublicParams[] = {
    {kFxEndpointing, 0},
    {kFxEndSilenceMs, 0},
    {kFxPauseMs, 0},
    {kFxLongestSpeechMs, 0},
    {kFxSensitivity, 50},
    {kFxOnsetMs, 60},
    {kFxLevelFloor, static_cast<ParamValue>(-6000)},
    {kFxUsesNetworkDetector, 0},
    {kFxGain, 0},
    {kFxGainIsLoose, 1},
    {kFxRisingBands, 0},
    {kFxSuppressesNoise, 1},
    {kFxLowestHz, 0},
    {kFxHighestHz, 0},
    {kFxKeepsLeadIn, 0},
    {kFxBandClass, 1},
    {kFxLongMemory, 1},
    {kFxOutputMask, 0},
    {kFxFeatureStage, 1},
    {kFxKeepsSamples, 0},
    {kFxFrameStep, 2},
    {kFxBatches, 1},
    {kFxAdaptiveStep, 1},
    {kFxStepThreshold, static_cast<ParamValue>(-1)},
    {kFxContinuous, 0},
    {kFxConsumerDecides, 0},
    {ZR_FX_PARAM_ENABLEFETCHPCMAUDIO, 0},
};

// Only exact rates match: 11025, for example, gives no value, which MakeGraph turns into an
// ArgError.
std::optional<FxRate> RateOf(std::uint32_t hz) noexcept {
  if (hz == 8000) return FxRate::Hz8000;
  if (hz == 11000) return FxRate::Hz11000;
  if (hz == 16000) return FxRate::Hz16000;
  return std::nullopt;
}

}  // namespace

Fx::Fx(Ref<RandomReader> tables, Options options)
    : ChainBlock("Fx"),
      ConfigObject(std::pmr::new_delete_resource()),
      tables_(std::move(tables), std::pmr::new_delete_resource()),
      options_(options) {
  for (const ParamDefault& param : kPublicParams) {
    params_.AddPublicParam(param.id, param.value, ParameterCheck_NoCheck);
  }
  params_.AddPrivateParam(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM, 0, ParameterCheck_NoCheck);
}

Fx::~Fx() = default;

// A run hides everything else, and a closed stage doesn't show whether it has a model. kFxReady
// says nothing about problem_, so Start has to look at that separately.
std::uint32_t Fx::GetState() const noexcept {
  if (isRunning_) return kFxRunning;
  if (!isOpen_) return consumer_ != nullptr ? kFxClosedWithConsumer : kFxClosed;
  if (consumer_ == nullptr) return kFxOpen;
  return model_ ? kFxReady : kFxUnconfigured;
}

// Configuration.

std::unique_ptr<FrontEndGraph> Fx::MakeGraph(std::uint32_t hz) const {
  const std::optional<FxRate> rate = RateOf(hz);
  if (!rate) throw ArgError("hFxConfig: requested sampling frequency not supported by this Fx.");
  const std::optional<FxConfigData> data =
      FxConfigData::FromStream(tables_, *rate, std::pmr::new_delete_resource());
  if (!data) {
    throw DataError(
        "The requested sampling frequency in the FxConfig is not supported by the provided ASR "
        "configuration data buffer.");
  }
  auto graph = std::make_unique<FrontEndGraph>(*rate, *data);
  ApplyParams(*graph);
  return graph;
}

void Fx::ApplyBandwidth(FrontEndGraph& graph) const {
  const std::uint32_t low = Param(kFxLowestHz);
  std::uint32_t high = Param(kFxHighestHz);
  // An upper setting of 0 means the limit of the type itself; before a type is known, ~0u lets any
  // lower limit pass the check.
  if (high == 0) high = networkType_.HasFormat() ? networkType_.GetUpperBandLimit() : ~0u;
  if (low > high) {
    throw InconsistentError("Bandwidth upper limit should be higher than lower limit");
  }
  graph.SetBandwidth(low, high);
}

void Fx::ApplyParams(FrontEndGraph& graph) const {
  ApplyBandwidth(graph);
  EndpointSettings endpointing;
  endpointing.isOn = Param(kFxEndpointing) != 0;
  endpointing.endSilenceMs = Param(kFxEndSilenceMs);
  endpointing.longestSpeechMs = Param(kFxLongestSpeechMs);
  endpointing.sensitivity = Param(kFxSensitivity) & 0xffff;
  endpointing.onsetMs = Param(kFxOnsetMs) & 0xffff;
  // Read as a signed 16-bit number: the default, stored through a cast from -6000, is -6000 again
  // here.
  endpointing.levelFloor = static_cast<std::int16_t>(Param(kFxLevelFloor));
  endpointing.gateMode = layout_.speechProbKind;
  endpointing.holdOption = layout_.frameInfoKind;
  graph.SetEndpointing(endpointing);
  graph.SetGainTracking(static_cast<std::uint16_t>(Param(kFxGain)), Param(kFxGainIsLoose) != 0);
  graph.SetBandChoice(Param(kFxBandClass), Param(kFxLongMemory) != 0);
  graph.SetNoiseOptions({Param(kFxRisingBands) & 0xffff, false, Param(kFxSuppressesNoise) != 0});
  graph.SetUsesLongMemory(Param(kFxLongMemory) != 0);
  NetworkOptions network;
  network.step = Param(kFxFrameStep) & 0xffff;
  network.isBatched = Param(kFxBatches) != 0;
  network.isCoarse = Param(kFxAdaptiveStep) != 0;
  network.threshold = static_cast<std::int32_t>(Param(kFxStepThreshold));
  graph.SetNetworkOptions(network);
}

void Fx::ApplyAudioMode() {
  // Fetching wins if both parameters are set. A newly made graph must be told again whether
  // samples are wanted, hence the call in SetFxConfig.
  const PCMBufferPool::Mode mode =
      Param(ZR_FX_PARAM_ENABLEFETCHPCMAUDIO) != 0           ? PCMBufferPool::Mode::Fetch
      : Param(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM) != 0 ? PCMBufferPool::Mode::Borrow
                                                            : PCMBufferPool::Mode::Off;
  pcm_.SetMode(mode);
  if (graph_) graph_->SetReadsSamples(mode != PCMBufferPool::Mode::Off);
}

// Settings go to the network all together: that is cheap, and none can be forgotten.
void Fx::ApplyAllParams() {
  if (graph_) ApplyParams(*graph_);
  ApplyAudioMode();
  CheckConfiguration();
}

void Fx::ResetAllParamsToFactorySetting() {
  CheckNotRunning();
  params_.ResetAllParamsToFactorySetting();
  ApplyAllParams();
}

// A model of the same rate goes into the present graph, and if that fails the old model is
// configured back. For another rate, a new graph is made and configured in full before it replaces
// the old one. The model's fields are set after that, as Reconfigure reads them.
void Fx::SetFxConfig(const FxNNSections& config) {
  CheckNotRunning();
  const Ref<const FxNNDescriptor> model = config.FetchDescriptor();
  const std::uint32_t hz = model->samplingFrequency;
  if (graph_ && hz == activeHz_) {
    try {
      graph_->Configure(model);
    } catch (...) {
      if (model_) graph_->Configure(model_);
      throw;
    }
  } else {
    std::unique_ptr<FrontEndGraph> graph = MakeGraph(hz);
    graph->Configure(model);
    graph_ = std::move(graph);
    activeHz_ = hz;
  }
  model_ = model;
  modelHz_ = hz;
  modelFrameShift_ = model->frameShift;
  ApplyAudioMode();
  Reconfigure();
}

void Fx::ReleaseFxConfig() {
  CheckNotRunning();
  if (!model_) return;
  graph_->ReleaseModel();
  model_ = nullptr;
  modelFrameShift_ = 0;
  Reconfigure();
}

void Fx::SetAudioType(const AudioType& type) {
  CheckNotRunning();
  type.CheckByteOrder();
  receivedType_ = type;
  inputFrameBytes_ = type.GetFrameSizeBytes();
  Reconfigure();
}

// From the type that comes in follows the one that the network sees.
void Fx::Reconfigure() {
  problem_.clear();
  // Model and audio type may arrive in either order, so rates that don't match are noted as a text
  // here and not thrown until Start.
  const bool isKnown = receivedType_.HasFormat() && model_;
  if (isKnown) {
    if (auto problem = receivedType_.CheckSamplingFrequency(modelHz_))
      problem_ = std::move(*problem);
  }
  reframer_.SetTypes(receivedType_, isKnown && problem_.empty() ? modelFrameShift_ : 0);
  networkType_ = reframer_.outputType();
  layout_ = FrameLayout(networkType_);
  if (networkType_.HasFormat()) {
    const std::uint32_t hz = networkType_.GetNominalSamplingFrequency();
    const std::uint32_t limit = networkType_.GetUpperBandLimit();
    // A signal at 16000 Hz with nothing above 4000 Hz fits into 8000 samples a second, so the pool
    // runs at half the rate and KeepAudio drops every second sample. With a limit of 5000 Hz it
    // stays at 16000.
    pcm_.SetSamplingFrequency(hz == 16000 && limit <= 4000 ? 8000 : hz);
    pcm_.SetBandLimit(limit);
  }
  if (graph_) ApplyParams(*graph_);
  CheckConfiguration();
}

// The old output type is dropped first, so that after a problem the consumer is given an empty
// type and not one that no longer holds.
void Fx::CheckConfiguration() {
  outputType_.Reset();
  isOutputTypeValid_ = false;
  FindConfigurationProblem();
  if (consumer_ != nullptr) consumer_->SetAudioType(outputType_);
}

// Gets to the end, and so to a valid output type, only without a problem. Settings may pass
// through bad combinations on their way to a good one, so findings are stored, not thrown.
void Fx::FindConfigurationProblem() {
  const bool hasRateProblem =
      receivedType_.HasFormat() && model_ && receivedType_.CheckSamplingFrequency(modelHz_);
  // A text about rates comes from Reconfigure and is kept while it applies. The others are worked
  // out afresh, since this also runs after mere changes of parameters.
  if (!hasRateProblem) problem_.clear();
  if (Param(kFxAdaptiveStep) == 1 && Param(kFxBatches) == 0) {
    problem_ =
        "DNN parameters: adaptive frame skip is available only if batch processing is enabled.";
  }
  // Beyond this point graph_ is there too, because model_ is set only after it and the graph is
  // never given up.
  if (!networkType_.HasFormat() || !model_ || hasRateProblem) return;
  if (!networkType_.IsFrameShiftCompatible(modelFrameShift_)) {
    problem_ = "The input frame shift does not match the acoustic model frame shift.";
    return;
  }
  const bool usesNetworkDetector = Param(kFxUsesNetworkDetector) == 1;
  const std::uint32_t bandClass = Param(kFxBandClass);
  const OutputMask mask = ComputeOutputMask(
      *model_, {Param(kFxOutputMask), Param(kFxFeatureStage), bandClass, graph_->GetBandClasses(),
                Param(kFxContinuous) != 0, Param(kFxKeepsSamples) != 0});
  if (mask.problem != nullptr) problem_ = mask.problem;
  if (usesNetworkDetector && !graph_->HasNetworkDetector()) {
    problem_ = "NN speech detector is not available for the current configuration.";
  }
  if (!problem_.empty()) return;
  try {
    const std::vector<FrontEndGraph::Feature> features = graph_->SelectOutputs(
        mask.bits, {usesNetworkDetector,
                    FxWarpSelector::FollowsSpeaker(bandClass) && (model_->featureKinds & 3) != 0,
                    layout_.speechProbKind != 0, layout_.frameInfoKind != 0});
    outputType_ = MakeFeatureType(networkType_, *model_, mask.bits, features);
  } catch (const LimitError& error) {
    problem_ = error.what();
    return;
  }
  if (outputType_.GetFrameSizeBytes() != graph_->GetFeatureBytes()) {
    throw InternalError(0x7de65081, "Features of another size");
  }
  isOutputTypeValid_ = true;
}

void Fx::RequestReset() {
  CheckNotRunning();
  if (graph_) graph_->ForgetSpeaker();
  isResetRequested_ = true;
}

Fx::NetInfo Fx::GetNetInfo() {
  if (!graph_) throw StateError(GetState());
  return {graph_->TakeLevel(), graph_->GetSignalToNoise(),
          networkType_.Timing().FramesToMs(utterance_.nbrPushed)};
}

void Fx::SetGain(std::uint16_t gain) {
  const std::uint32_t state = GetState();
  if ((state != kFxReady && state != kFxRunning) || Param(kFxGain) == 0) throw StateError(state);
  if (gain == 0) throw ArgError("Gain");
  graph_->SetGain(gain);
}

PCMBufferPool::Audio Fx::FetchPCMAudio() {
  if (Param(ZR_FX_PARAM_ENABLEFETCHPCMAUDIO) == 0) {
    throw InconsistentError(
        "ZR_FX_PARAM_ENABLEFETCHPCMAUDIO must be set to ZR_TRUE to use FetchPCMAudio.");
  }
  PCMBufferPool::Audio audio = pcm_.FetchPCMAudio();
  audio.startMs += TimeOf(0);
  return audio;
}

PCMBufferPool::Audio Fx::BorrowBufferedPCM(bool& wasRestarted) {
  const std::uint32_t state = GetState();
  if (state != kFxReady && state != kFxRunning) throw StateError(state);
  if (Param(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM) == 0) {
    throw InconsistentError(
        "The function zr_FxBorrowBufferedPCM can only be called when the parameter "
        "ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM is ZR_TRUE");
  }
  PCMBufferPool::Audio audio = pcm_.BorrowBufferedPCM(wasRestarted);
  audio.startMs += TimeOf(0);
  return audio;
}

// Utterances.

void Fx::StartConsumer() {
  utterance_.hasConsumerEnded = utterance_.wantsConsumerMore = utterance_.hasConsumerDecided =
      false;
  consumer_->Start();
  try {
    consumer_->PassParam(kFxStage, 1);
    consumer_->PassParam(kFxFeatureStage, Param(kFxFeatureStage) & 0xffff);
    consumer_->PassParam(kFxLongMemory, Param(kFxLongMemory));
    consumer_->PassParam(kFxContinuous, Param(kFxContinuous));
    consumer_->PassParam(kFxFrameStep, Param(kFxFrameStep) & 0xffff);
    for (const ParamId id : {kFxBatches, kFxAdaptiveStep, kFxStepThreshold}) {
      consumer_->PassParam(id, Param(id));
    }
    if (isResetRequested_) {
      consumer_->Notify(Notice::Reset, 0);
      isResetRequested_ = false;
    }
  } catch (...) {
    consumer_->Stop();
    throw;
  }
}

// The graph starts before the consumer and is stopped again if the consumer fails. BeginRunning
// comes last, so a start that throws leaves no run behind that would need a Stop.
void Fx::Start() {
  if (GetState() != kFxReady) throw StateError(GetState());
  if (!problem_.empty()) throw InconsistentError(problem_);
  if (!isOutputTypeValid_) throw InternalError(0x7de6507e, "No format of features");
  utterance_ = Utterance();
  utterance_.nextTimerMs = options_.timerPeriodMs;
  utterance_.isContinuous = Param(kFxContinuous) != 0;
  frameOffset_ = nbrSkipped_ = 0;
  events_.clear();
  passedParams_.clear();
  heldNotice_.reset();
  wantsMore_ = false;
  reframer_.Clear();
  pcm_.Reset();
  const bool keepsLeadIn = Param(kFxKeepsLeadIn) != 0;
  leadIn_.Start(keepsLeadIn);
  utterance_.hasBegun = keepsLeadIn;
  graph_->Start();
  try {
    StartConsumer();
  } catch (...) {
    graph_->Stop();
    throw;
  }
  BeginRunning();
  LogTiming(kEventFxStarts);
}

// Breaks a run off. One that ended within a push has already done this work, and a consumer that
// ended by itself isn't stopped again.
void Fx::Stop() {
  CheckRunning();
  EndRunning();
  graph_->Stop();
  if (!utterance_.hasConsumerEnded) consumer_->Stop();
}

void Fx::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  // The caller counts frames as they come in, the consumer those of the network: with 320 samples
  // in an incoming frame and 160 in a network frame, 5 frames are 1600 samples and so 10. The
  // skipped lead-in, which the caller doesn't count, is added.
  const std::uint32_t offset =
      reframer_.isActive()
          ? networkType_.Timing().SamplesToFrames(receivedType_.Timing().FramesToSamples(frames))
          : frames;
  frameOffset_ = offset + nbrSkipped_;
}

// Remembered once the consumer has taken it, because Restart starts the consumer anew and must
// pass it again.
void Fx::PassParam(ParamId id, ParamValue value) {
  CheckRunning();
  consumer_->PassParam(id, value);
  passedParams_.emplace_back(id, value);
}

void Fx::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  if (!utterance_.hasConsumerEnded) consumer_->ReportEvent(observation, a, b);
}

void Fx::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  switch (notice) {
    case Notice::Restarted:
    case Notice::AllSearchesDone:
      if (!utterance_.hasConsumerEnded) consumer_->Notify(notice, value);
      break;
    case Notice::Ended:
    case Notice::SourceTimeout:
    case Notice::NoSpeech:
    case Notice::LongestSpeech:
      // Frames still in the reframer came before this notice, so it is held until PushReframed has
      // taken them. Once an utterance is finishing, a further end changes nothing.
      if (reframer_.HasFrame()) {
        heldNotice_ = {notice, value};
      } else if (!utterance_.isFinishing) {
        EndInput(notice);
      }
      break;
    case Notice::CountAllFrames:
    case Notice::CountByFrameInfo:
      workingMode_ = notice;
      break;
    case Notice::CountNoFrames:
      utterance_.timeoutCount = 0;
      workingMode_ = notice;
      break;
    case Notice::EndOfAudio:
      utterance_.timeoutCount = 0;
      if (graph_->isWaiting() || graph_->isInSpeech()) graph_->RestartSpeechRun();
      break;
    default:
      throw InternalError(0x7de6507f, "Not for a front end");
  }
}

// isContinuous is cleared first, because Finish picks its event by it and PushNetworkFrame chooses
// by it between another utterance and the end of the run.
void Fx::EndInput(Notice notice) {
  utterance_.isContinuous = false;
  graph_->MarkEnded();
  Finish(notice);
}

// The first cause of an end wins: a later call finds isFinishing set and leaves endNotice alone.
// The event has a flag of its own, since Restart can carry isFinishing over into an utterance that
// still has to announce its end.
void Fx::Finish(std::optional<Notice> notice) {
  Utterance& u = utterance_;
  if (!u.isFinishEventSent) {
    RaiseEvent(u.isContinuous || u.hasConsumerFlag ? kEventUtteranceRestarts : kEventUtteranceEnd,
               u.nbrPushed);
    u.isFinishEventSent = true;
  }
  if (u.isFinishing) return;
  u.isFinishing = true;
  u.endNotice = notice;
  u.hasBegun = true;
}

// What the searches behind are told about the end. One that has decided by itself isn't told; its
// next utterance is, if there is no more audio for it.
void Fx::DeliverEnd() {
  Utterance& u = utterance_;
  if (u.hasConsumerDecided) return;
  const std::optional<Notice> notice = std::exchange(u.endNotice, std::nullopt);
  if (!notice) return;
  // An onset that was never confirmed counts as nothing when the source runs out, so it is
  // withdrawn before the end is told.
  const bool isUnconfirmed = u.phase == Phase::Started;
  if (isUnconfirmed && (notice == Notice::SourceTimeout || notice == Notice::Ended)) {
    consumer_->Notify(Notice::Withdrawn, 0);
  }
  // Only an end of speech has a place: with an offset of 100 and an endFrame of 40 the consumer is
  // told 140.
  consumer_->Notify(*notice, notice == Notice::EndOfSpeech ? frameOffset_ + u.endFrame : 0);
}

// Input.

void Fx::CountTowardTimeout(std::span<const std::byte> frame) {
  Utterance& u = utterance_;
  if (workingMode_ == Notice::CountAllFrames) {
    ++u.timeoutCount;
    return;
  }
  bool isSpeech = true;
  if (workingMode_ == Notice::CountByFrameInfo) {
    // Kind 2 has its speech mark in bit 2, the others in bit 0: for kind 2 a byte of 4 gives 4 >>
    // 2 & 1 = 1, which is speech. Kind 0 marks nothing, so each frame counts toward the timeout.
    const int bit = layout_.frameInfoKind == 2 ? 2 : 0;
    isSpeech = layout_.frameInfoKind != 0 &&
               (std::to_integer<int>(frame[layout_.frameInfo.offset]) >> bit & 1) != 0;
  }
  u.timeoutCount = isSpeech ? 0 : u.timeoutCount + 1;
}

void Fx::AppendFrame(std::span<const std::byte> frame) {
  Utterance& u = utterance_;
  ++u.nbrPushed;
  if (options_.timerPeriodMs != 0) {
    // One event is raised however many periods the frame spans, then nextTimerMs moves past now.
    // With a period of 5 ms and frames of 20 ms, the first frame gives one event and the next is
    // due at 25.
    const std::uint32_t now = networkType_.Timing().FramesToMs(u.nbrPushed);
    if (now >= u.nextTimerMs) {
      RaiseEvent(kEventFrameTimer, u.nbrPushed);
      while (u.nextTimerMs <= now) u.nextTimerMs += options_.timerPeriodMs;
    }
  }
  const auto append = [&](HostInput input, const AudioType::Place& place) {
    if (std::byte* const to = graph_->Append(input)) {
      std::memcpy(to, frame.data() + place.offset, place.Bytes());
    }
  };
  append(HostInput::Samples, layout_.samples);
  if (layout_.speechProbKind != 0) append(HostInput::SpeechProb, layout_.speechProb);
  if (layout_.frameInfoKind != 0) append(HostInput::FrameInfo, layout_.frameInfo);

  if (u.phase == Phase::Confirmed) {
    u.timeoutCount = 0;
    return;
  }
  const std::uint32_t timeout =
      options_.timeoutMs != 0 ? networkType_.Timing().MsToFrames(options_.timeoutMs) : kNoFrame;
  // Tested before this frame is counted: with a limit of 3 and every frame counting, the fifth
  // frame raises the timeout. An unconfirmed onset holds it off, though the counting goes on.
  const bool isTooLate = u.phase == Phase::NoSpeech && u.timeoutCount > timeout;
  CountTowardTimeout(frame);
  if (!isTooLate) return;
  RaiseEvent(kEventTimeout, u.nbrPushed);
  // Cleared before EndInput, or Finish would announce a restart and the run would go on.
  u.hasConsumerFlag = false;
  EndInput(Notice::NoSpeech);
}

// The sound has only begun now: all before it was nothing.
void Fx::RestartBehindLeadIn() {
  Utterance& u = utterance_;
  if (u.nbrPushed == 0 || u.hasBegun) return;
  // Frame numbers begin at 0 again, so the dropped frames move into the offset: after 30 of them,
  // the next is number 0 here and still 30 in the stream.
  frameOffset_ += u.nbrPushed;
  const std::uint32_t passedMs = networkType_.Timing().FramesToMs(u.nbrPushed);
  // Unsigned numbers would wrap, so the timer goes back to 0 at the lowest: 1000 less 300 leaves
  // 700, 1000 less 1200 leaves 0.
  u.nextTimerMs -= std::min(u.nextTimerMs, passedMs);
  u.speechStart = u.nbrPushed = u.timeoutCount = 0;
  graph_->StartAnew();
  pcm_.Restart();
  if (u.phase == Phase::NoSpeech) return;
  consumer_->Notify(Notice::Withdrawn, 0);
  u.isWithdrawPending = u.isConfirmPending = u.isOffsetPending = u.isStartPending = false;
  u.phase = Phase::NoSpeech;
  RaiseEvent(kEventSpeechWithdrawn, 0);
}

PushResult Fx::Push(std::span<const std::byte> frame) {
  LogTiming(kEventFxBlockBegins);
  const PushResult result = PushReframed(frame);
  LogTiming(kEventFxBlockEnds);
  if (result.ended) LogTiming(kEventFxEnds);
  return result;
}

PushResult Fx::PushReframed(std::span<const std::byte> frame) {
  std::span<const std::byte> network = frame;
  if (reframer_.isActive() && !wantsMore_) {
    if (!frame.empty()) reframer_.Push(frame);
    network = reframer_.HasFrame() ? reframer_.Take() : std::span<const std::byte>();
  }
  PushResult result = PushNetworkFrame(network);
  // Keeps the network part's own answer, before more is raised below for queued frames. If one
  // incoming frame makes two network frames, the second push is empty, finds wantsMore_ false and
  // so takes the second frame from the reframer.
  wantsMore_ = result.more;
  if (result.ended || !reframer_.isActive()) return result;
  if (reframer_.HasFrame()) {
    result.more = true;
  } else if (heldNotice_) {
    // All queued frames are through, so the held notice can take effect. Another push is asked
    // for, in which the end is carried out.
    const auto [notice, value] = *std::exchange(heldNotice_, std::nullopt);
    Notify(notice, value);
    result.more = true;
  }
  return result;
}

PushResult Fx::PushNetworkFrame(std::span<const std::byte> frame) {
  Utterance& u = utterance_;
  if (!frame.empty() && leadIn_.isDetecting()) {
    std::vector<std::int16_t> samples(layout_.samples.count);
    std::memcpy(samples.data(), frame.data() + layout_.samples.offset, layout_.samples.Bytes());
    if (const std::optional<std::uint32_t> skipped = leadIn_.Push(samples)) {
      if (*skipped != 0) {
        nbrSkipped_ = *skipped;
        // Must come before hasBegun is set, or it would do nothing, and before AppendFrame, so
        // that the present frame is the first one kept.
        RestartBehindLeadIn();
      }
      u.hasBegun = true;
    }
  }
  // A push gives out one event at most. While older ones wait, the consumer isn't served, so its
  // events can't pile up behind them.
  const bool hadEvents = !events_.empty();
  if (!frame.empty() && !u.isFinishing) AppendFrame(frame);

  const auto isListening = [this] { return graph_->isWaiting() || graph_->isInSpeech(); };
  if (isListening() && (!u.wantsConsumerMore || u.hasConsumerDecided)) RunGraph();
  if (!hadEvents && !u.hasConsumerEnded) {
    std::span<const std::byte> features;
    // A consumer that asked for more gets an empty frame, by the same rule as in PushData;
    // features stay in the graph until it is ready.
    if (graph_->isInSpeech() && !u.wantsConsumerMore) {
      if (const std::byte* const data = graph_->Pull(HostOutput::Features)) {
        features = {data, graph_->GetFeatureBytes()};
        // The offset goes ahead of the first features after an onset, so that the consumer can
        // place them in the stream.
        if (std::exchange(u.isOffsetPending, false)) {
          consumer_->SetFrameOffset(frameOffset_ + u.speechStart);
        }
      }
    }
    ServeConsumer(features);
  }
  if (u.hasConsumerDecided) {
    while (graph_->Pull(HostOutput::Features) != nullptr) {
    }
  }
  if (isListening() && (graph_->HasEnded(HostOutput::Features) || u.hasEndedInSilence)) {
    graph_->Stop();
  }
  if (!isListening()) DeliverEnd();

  PushResult result;
  if (!events_.empty()) {
    result.event = events_.front();
    events_.pop_front();
  }
  const bool isWaitingForConsumer = u.wantsConsumerMore || u.hasConsumerDecided;
  // More is asked for while something can happen without new audio: events are queued, an onset is
  // being worked off, or the consumer has yet to reach its end.
  result.more = !events_.empty() || u.isStartPending || u.isFinishing ||
                ((!isListening() || isWaitingForConsumer) && !u.hasConsumerEnded);
  // An utterance is over when its events are out and both graph and consumer have ended.
  // hasConsumerFlag is cleared after Restart, which still reads it.
  if (events_.empty() && !isListening() && u.hasConsumerEnded) {
    if (u.isContinuous || u.hasConsumerFlag) {
      Restart();
      u.hasConsumerFlag = false;
    } else {
      result.ended = EndCode::EndOfSpeech;
      result.more = false;
      EndRunning();
      graph_->Stop();
    }
  }
  return result;
}

void Fx::RunGraph() {
  const bool hasWorked = graph_->Run();
  for (const FrontEndReport& report : graph_->reports()) Handle(report);
  // Stays set while the graph finds work after an onset, which keeps the empty pushes coming; an
  // idle run clears it.
  if (utterance_.isStartPending) utterance_.isStartPending = hasWorked;
  SendPendingNotices();
  // Samples come after the reports, because a start or a withdrawal has to reach the pool before
  // them.
  KeepAudio();
}

void Fx::Handle(const FrontEndReport& report) {
  Utterance& u = utterance_;
  switch (report.kind) {
    case FrontEndReport::Kind::GainWanted:
      RaiseEvent(kEventGainRequested, report.frame);
      requestedGain_ = static_cast<std::uint16_t>(report.value);
      break;
    case FrontEndReport::Kind::SignalCondition:
      RaiseEvent(kEventSignalCondition, report.frame);
      u.signalCondition = report.value;
      break;
    case FrontEndReport::Kind::SpeechStarted:
      u.speechStart = report.frame;
      RaiseEvent(kEventSpeechStart, report.frame);
      // Converts from the network's rate to the pool's: frame 50 of 160 samples begins at sample
      // 8000 at 16000 Hz, which is 4000 at 8000 Hz.
      pcm_.SetStartSample(MulDivRound(networkType_.Timing().FramesToSamples(report.frame),
                                      pcm_.GetSamplingFrequency(),
                                      networkType_.GetNominalSamplingFrequency()));
      u.isOffsetPending = u.isStartPending = true;
      u.phase = Phase::Started;
      break;
    case FrontEndReport::Kind::OnsetWithdrawn:
      RaiseEvent(kEventSpeechWithdrawn, report.frame);
      u.isWithdrawPending = true;
      u.isConfirmPending = false;
      pcm_.Restart();
      u.phase = Phase::NoSpeech;
      break;
    case FrontEndReport::Kind::SpeechConfirmed:
      RaiseEvent(kEventSpeechConfirmed, u.speechStart);
      u.isConfirmPending = true;
      u.confirmedAt = report.frame;
      u.phase = Phase::Confirmed;
      break;
    case FrontEndReport::Kind::EndDecided:
      RaiseEvent(kEventEndOfSpeech, report.frame);
      break;
    case FrontEndReport::Kind::Silence:
      if (!u.hasConsumerEnded) {
        // Two numbers share one word: a value2 of 3 and a value of 20 give 3 * 65536 + 20 =
        // 196628. The mask keeps a large value from spilling into value2.
        consumer_->ReportEvent(Observation::TrailingSilence, frameOffset_ + report.frame,
                               report.value2 << 16 | (report.value & 0xffff));
      }
      break;
    case FrontEndReport::Kind::SpeechResumed:
      if (!u.hasConsumerEnded) {
        consumer_->ReportEvent(Observation::SpeechResumed, frameOffset_ + report.frame, 0);
      }
      break;
    case FrontEndReport::Kind::SpeechEnded:
      u.endFrame = report.frame;
      Finish(Notice::EndOfSpeech);
      break;
    case FrontEndReport::Kind::LongestSpeech:
      RaiseEvent(kEventTimeout, report.frame);
      Finish(Notice::LongestSpeech);
      break;
    case FrontEndReport::Kind::EndedInSilence:
      u.hasEndedInSilence = true;
      break;
  }
}

void Fx::SendPendingNotices() {
  Utterance& u = utterance_;
  if (u.hasConsumerDecided) return;
  // The withdrawal goes first, since a new onset may have been confirmed in the same run. The
  // confirmation waits for hasBegun, because skipping the lead-in would still change the frame
  // numbers.
  if (std::exchange(u.isWithdrawPending, false)) consumer_->Notify(Notice::Withdrawn, 0);
  if (u.isConfirmPending && u.hasBegun) {
    u.isConfirmPending = false;
    consumer_->ReportEvent(Observation::SpeechConfirmed, frameOffset_ + u.confirmedAt,
                           frameOffset_ + u.speechStart);
  }
}

void Fx::KeepAudio() {
  const std::size_t count = modelFrameShift_;
  const bool isHalved =
      pcm_.GetSamplingFrequency() == 8000 && networkType_.GetNominalSamplingFrequency() == 16000;
  std::vector<std::int16_t> half;
  while (const std::byte* const data = graph_->Pull(HostOutput::Samples)) {
    const std::span samples(reinterpret_cast<const std::int16_t*>(data), count);
    if (!isHalved) {
      pcm_.Append(samples);
      continue;
    }
    half.clear();
    // Skipping samples is enough here, as the band ends at 4000 Hz or below. The bound leaves out
    // an unpaired last sample: 160 give 80, 5 give 2.
    for (std::size_t i = 0; i + 1 < count; i += 2) half.push_back(samples[i]);
    pcm_.Append(half);
  }
}

void Fx::ServeConsumer(std::span<const std::byte> features) {
  Utterance& u = utterance_;
  const PushResult answer = consumer_->PushData(features);
  u.hasConsumerEnded = answer.ended.has_value();
  u.wantsConsumerMore = answer.more;
  AudioEvent event = answer.event;
  if ((event.bits & kEventDecided) != 0) u.hasConsumerFlag = true;
  const bool isEnd = (event.bits & kEventUtteranceEnd) != 0;
  if ((isEnd || u.hasConsumerEnded) && !u.hasConsumerDecided) {
    u.hasConsumerDecided = true;
    // With kFxConsumerDecides set and no kEventDecided, the input isn't ended here: the graph
    // listens on, and its features are dropped.
    if (Param(kFxConsumerDecides) == 0 || u.hasConsumerFlag) {
      if (u.isContinuous || u.hasConsumerFlag) {
        Finish(std::nullopt);
        if (isEnd) {
          const std::uint32_t frame = outputType_.Timing().MsToFrames(event.timeMs);
          // The consumer's time includes the offset, the graph's frame numbers don't: frame 140
          // with an offset of 100 becomes 40, and one that lies before the offset becomes 0.
          graph_->EndAt(frame - std::min(frame, frameOffset_));
        }
      } else {
        graph_->Stop();
        Finish(std::nullopt);
      }
    }
  }
  // Finish raises the event for the end itself, so the consumer's mark is taken out and the caller
  // doesn't see both.
  event.bits &= ~static_cast<std::uint32_t>(kEventUtteranceEnd);
  if (event) events_.push_back(event);
}

// The next utterance in the same stream.
void Fx::Restart() {
  Utterance& u = utterance_;
  // True if the audio is over although the consumer asked for another utterance. isFinishing and
  // endNotice are then kept, so that DeliverEnd ends the new utterance without further audio.
  const bool isOver = u.hasConsumerFlag && u.isFinishing &&
                      (u.endNotice == Notice::SourceTimeout || u.endNotice == Notice::NoSpeech ||
                       u.endNotice == Notice::Ended);
  Utterance next = u;
  next.phase = Phase::NoSpeech;
  next.speechStart = next.timeoutCount = next.endFrame = 0;
  next.isWithdrawPending = next.isConfirmPending = next.isOffsetPending = false;
  next.isFinishEventSent = false;
  utterance_ = next;
  StartConsumer();
  for (const auto& [id, value] : passedParams_) consumer_->PassParam(id, value);
  // nbrPushed runs on across utterances: with an offset of 100 and 250 frames pushed, the new one
  // begins at 350.
  consumer_->SetFrameOffset(frameOffset_ + u.nbrPushed);
  pcm_.Reset();
  if (isOver) return;
  u.isFinishing = false;
  u.endNotice.reset();
  graph_->Continue();
}

// Sessions.

namespace {
constexpr StreamType kSessionStream = 0x1566e93b;
constexpr StreamVersion kSessionVersion = 0x20000, kRateVersion = 0x10000;
constexpr SectionId kRateSection = 0x3ad718e1, kStateSection = 0x1566e9bd;
constexpr StreamVersion kStateVersion = 0x90000;
// SaveSession writes only kStateVersion, which must be in this list too, or LoadSession would
// refuse what was just saved.
constexpr StreamVersion kStateVersions[] = {0x50000, 0x60000, 0x60100, 0x70000, 0x80000, 0x90000};
}  // namespace

// The rate is stored with the state because a state fits only a graph of that rate. Without a
// graph no section is written, which LoadSession takes as a request to reset.
void Fx::SaveSession(OutputStream& out) const {
  CheckNotRunning();
  BlockStreamWriter writer(out, std::pmr::new_delete_resource(), kSessionStream, kSessionVersion);
  if (graph_) {
    ByteWriter rate;
    rate.U32(activeHz_);
    writer.WriteSection(kRateSection, kRateVersion, rate.bytes());
    ByteWriter state;
    graph_->SaveState(state);
    writer.WriteSection(kStateSection, kStateVersion, state.bytes());
  }
  writer.Close();
}

// No stream, or one that lacks either section, resets the state of the graph. Otherwise rate and
// version are checked before a graph is made or changed.
void Fx::LoadSession(Ref<RandomReader> stream) {
  CheckNotRunning();
  MemoryResource* const resource = std::pmr::new_delete_resource();
  std::optional<Buffer> state;
  StreamVersion version = 0;
  std::uint32_t hz = activeHz_;
  if (stream) {
    const BlockStreamReader reader(std::move(stream), resource);
    reader.CheckType(kSessionStream, kSessionVersion, "invalid type of session data");
    if (reader.HasSection(kRateSection) && reader.HasSection(kStateSection)) {
      const std::optional<Buffer> rate = reader.FetchSection(kRateSection, 0, kRateVersion);
      if (rate->size() != 4) throw InternalError(0x7de6507d, "No sampling frequency");
      hz = LoadLe<std::uint32_t>(rate->data());
      if (graph_ && hz != activeHz_) {
        throw DataError("Session data not compatible with loaded FxConfig data.");
      }
      version = *reader.GetSectionVersion(kStateSection, 0);
      if (std::ranges::find(kStateVersions, version) == std::end(kStateVersions)) {
        throw VersionError(kStateVersion, version);
      }
      state = reader.FetchSection(kStateSection, 0, version);
    }
  }
  if (state) {
    std::unique_ptr<FrontEndGraph> fresh;
    // A session may come before any model: a graph of its rate is made, and SetFxConfig keeps it
    // for a model of the same rate.
    if (!graph_) fresh = MakeGraph(hz);
    FrontEndGraph& graph = fresh ? *fresh : *graph_;
    // LoadState may fail halfway, so the present state is saved first and put back under
    // kStateVersion, the version that SaveState writes.
    ByteWriter before;
    graph.SaveState(before);
    try {
      graph.LoadState({state->data(), state->size()}, version);
    } catch (...) {
      graph.LoadState(before.bytes(), kStateVersion);
      throw;
    }
    if (fresh) {
      graph_ = std::move(fresh);
      activeHz_ = hz;
    }
  } else if (graph_) {
    graph_->ResetState();
  }
  isResetRequested_ = false;
}

}  // namespace tessal
