#include "tessal/audio/backend/backend_feature_extractor.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "tessal/audio/frontend/front_end_params.h"
#include "tessal/fxnet/graph/back_end_graph.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/platform/timing_events.h"

namespace tessal {
namespace {

// Where the graph takes a component; see FxDemux.
constexpr std::uint8_t kNowhere = 0;
struct Slot {
  AudioComponentKind kind;
  std::uint8_t slot;
};
constexpr Slot kSlots[] = {
    {kSamples, 21},
    {kTransformedFeatures, 14},
    {kNormalisedFeatures, 13},
    {kDeltaFeatures, 12},
    {kCepstrum, 11},
    {kCepstrumOfLayout0, 7},
    {kCepstrumOfLayout1, 8},
    {kCepstrumOfLayout2, 9},
    {kCepstrumOfLayout3, 10},
    {kFoundSpeechProb, 2},
    {kPitch, 19},
    {kUnusedFeature, kNowhere},
    {kSignedSpeech, 3},
    {kSpeechFlag, 1},
    {kBandChoice, 5},
    {kPosteriorFeatures, 15},
    {kRangedTransformedFeatures, 14},
    {kRangedNormalisedFeatures, 13},
    {kDetectorState, 4},
    {kBandLayout, 6},
    {kRelativePitch, 20},
    {kLatePitch, 19},
    {kLateRelativePitch, 20},
    {kNetworkFeatures, 16},
    {kNetworkTransformedFeatures, 17},
    {kNetworkPosteriorFeatures, 18},
};
// InternalError for what no back end takes.
std::uint8_t SlotOf(std::uint16_t kind) {
  const auto slot = std::ranges::find(kSlots, kind, &Slot::kind);
  if (slot == std::end(kSlots)) throw InternalError(0x7de65074);
  return slot->slot;
}
// Those of features on their way from cepstra to the model.
constexpr bool IsFeatureSlot(std::uint8_t slot) noexcept { return slot >= 7 && slot <= 18; }

// How far the features have come that a component has; nothing when they aren't on the way to this
// model.
std::optional<BackEndGraph::Stage> StageOf(std::uint16_t kind, const FxNNConfig& model,
                                           const AudioTypeRecord& input) {
  using Stage = BackEndGraph::Stage;
  const bool isLdaEqual = model.ldaIdentity == input.ldaIdentity;
  // A model without a matrix has the same identity as one whose matrix got none.
  const bool isTransformed = model.lda && isLdaEqual;
  const bool isFmmiEqual = model.fmmi && model.fmmi->identity == input.fmmiIdentity;
  const bool isNetworkEqual =
      model.network && model.network->net.info().identity == input.networkIdentity;
  const auto when = [](bool condition, Stage stage) {
    return condition ? std::optional(stage) : std::nullopt;
  };
  switch (kind) {
    case kTransformedFeatures:
      return when(!model.network && model.featureKinds == kPlainFeatures && isTransformed,
                  Stage::Transformed);
    case kNormalisedFeatures:
      return when(model.featureKinds == kPlainFeatures, Stage::Normalised);
    case kDeltaFeatures:
      return Stage::Deltas;
    case kCepstrum:
      return Stage::Cepstrum;
    case kCepstrumOfLayout0:
    case kCepstrumOfLayout1:
    case kCepstrumOfLayout2:
    case kCepstrumOfLayout3:
      return Stage::Cepstra;
    case kPosteriorFeatures:
      return when(!model.network && isFmmiEqual && isLdaEqual, Stage::Posteriors);
    case kRangedTransformedFeatures:
      return when(!model.network && model.featureKinds == kRangedFeatures && isTransformed,
                  Stage::Transformed);
    case kRangedNormalisedFeatures:
      return when(model.featureKinds == kRangedFeatures || model.featureKinds == kFixedFeatures,
                  Stage::Normalised);
    case kNetworkFeatures:
      return when(isNetworkEqual, Stage::Network);
    case kNetworkTransformedFeatures:
      return when(model.featureKinds == kRangedFeatures && isTransformed && isNetworkEqual,
                  Stage::Transformed);
    case kNetworkPosteriorFeatures:
      return when(isFmmiEqual && isLdaEqual && isNetworkEqual, Stage::Posteriors);
    default:
      return std::nullopt;
  }
}

AudioType MakeOutputType(std::span<const BackEndGraph::Output> outputs, const FxNNConfig& model,
                         const AudioTypeRecord& input) {
  AudioTypeRecord record{};
  record.samplingFrequency = input.samplingFrequency;
  record.frameShift = input.frameShift;
  record.flags = input.flags;
  record.upperBandLimit = input.upperBandLimit;
  record.largerFrameShiftAccepted = input.largerFrameShiftAccepted;
  record.byteOrder = kNativeByteOrder;
  if (model.lda) record.ldaIdentity = model.ldaIdentity;
  if (model.fmmi) record.fmmiIdentity = model.fmmi->identity;
  if (model.network) record.networkIdentity = model.network->net.info().identity;
  const auto kindOf = [&model](BackEndGraph::Part part) -> std::uint16_t {
    switch (part) {
      case BackEndGraph::Part::Extra:
        return model.extraOutput == 1 ? kPitch : kRelativePitch;
      case BackEndGraph::Part::Features:
        return FeatureComponentOf(model);
      case BackEndGraph::Part::SpeechFlag:
        return kSpeechFlag;
      case BackEndGraph::Part::Samples:
        return kSamples;
    }
    return kNoComponent;
  };
  AudioComponent* component = record.components;
  for (const BackEndGraph::Output& output : outputs) {
    *component++ = {kindOf(output.part), output.elementBytes, output.count, 0};
  }
  AudioType type;
  type.SetRecord(record);
  return type;
}

}  // namespace

BackendFeatureExtractor::BackendFeatureExtractor(Ref<RandomReader> tables)
    : ChainBlock("BackendFeatureExtractor"),
      ConfigObject(std::pmr::new_delete_resource()),
      tables_(std::move(tables), std::pmr::new_delete_resource()) {
  params_.AddPrivateParam(kBackEndIsPrompt, 0, ParameterCheck_Boolean);
}

BackendFeatureExtractor::~BackendFeatureExtractor() = default;

std::uint32_t BackendFeatureExtractor::GetState() const noexcept {
  return (consumer_ != nullptr ? 1 : 0) | (isOpen_ ? 2 : 0) | (model_ ? 4 : 0) |
         (isRunning_ ? 8 : 0);
}

// The model.

void BackendFeatureExtractor::AttachAcMod(Ref<AcMod> model) {
  Require(model_ == nullptr, "A model is attached already", 0x7de6505a);
  Ref<const FxNNDescriptor> descriptor = model->BorrowFxNNSections().FetchDescriptor();
  const std::uint32_t kinds = descriptor->featureKinds;
  if (kinds == kPlainFeatures && descriptor->fmmi) throw InternalError(0x7de6505b);
  if (!std::has_single_bit(kinds) || kinds > kFixedFeatures) throw InternalError(0x7de6505c);
  const std::uint32_t hz = descriptor->samplingFrequency;
  const std::optional<FxRate> rate = RateOf(hz);
  if (!rate) throw ArgError("hAcMod: sampling frequency not supported by this Rec.");
  if (!graph_ || hz != activeHz_) {
    const std::optional<FxConfigData> data = FxConfigData::FromStream(
        tables_, *rate, std::pmr::new_delete_resource(), FxGraphKind::BackEnd);
    if (!data) {
      throw DataError(
          "The requested sampling frequency in the BFxConfig is not supported by the provided ASR "
          "configuration data buffer.");
    }
    auto graph = std::make_unique<BackEndGraph>(*rate, *data);
    graph->Configure(descriptor);
    graph_ = std::move(graph);
    activeHz_ = hz;
  } else {
    graph_->Configure(descriptor);
  }
  model_ = std::move(model);
  descriptor_ = std::move(descriptor);
  try {
    UpdateTypes();
  } catch (...) {
    FirstFailure ignored;
    ignored.Try([&] { DetachAcMod(); });
    throw;
  }
}

void BackendFeatureExtractor::DetachAcMod() {
  CheckNotRunning(0x7de65069);
  Require(model_ != nullptr, "No model is attached", 0x7de65069);
  graph_->ReleaseModel();
  model_ = nullptr;
  descriptor_ = nullptr;
  UpdateTypes();
}

// The chain.

void BackendFeatureExtractor::SetConsumer(AudioConsumer& consumer) {
  Require(consumer_ == nullptr, "A consumer is there already", 0x7de65061);
  ChainBlock::SetConsumer(consumer);
}

void BackendFeatureExtractor::ReleaseConsumer() {
  CheckNotRunning(0x7de6505f);
  Require(consumer_ != nullptr, "No consumer is there", 0x7de6505f);
  ChainBlock::ReleaseConsumer();
}

void BackendFeatureExtractor::Open() {
  Require(!isOpen_, "It is open already", 0x7de6505d);
  ChainBlock::Open();
}

void BackendFeatureExtractor::Close() {
  CheckNotRunning(0x7de6505e);
  Require(isOpen_, "It isn't open", 0x7de6505e);
  ChainBlock::Close();
}

// The input.

void BackendFeatureExtractor::SetAudioType(const AudioType& type) {
  CheckNotRunning(0x7de65060);
  type.CheckByteOrder();
  const AudioType before = std::exchange(inputType_, type);
  try {
    UpdateTypes();
  } catch (...) {
    inputType_ = before;
    FirstFailure ignored;
    ignored.Try([&] { UpdateTypes(); });
    throw;
  }
  inputFrameBytes_ = type.GetFrameSizeBytes();
}

void BackendFeatureExtractor::UpdateTypes() {
  outputType_.Reset();
  problem_ = nullptr;
  if (model_ && inputType_.HasFormat()) problem_ = ConfigureInput();
  if (consumer_ != nullptr) consumer_->SetAudioType(outputType_);
}

// Returns why the input can't be used; null: it can.
const char* BackendFeatureExtractor::ConfigureInput() {
  constexpr const char* kUnusable = "The input features cannot be used with this block.";
  if (!inputType_.IsSamplingFrequencyCompatible(descriptor_->samplingFrequency)) {
    return "The input sampling frequency does not match the acoustic model sampling frequency.";
  }
  if (!inputType_.IsFrameShiftCompatible(descriptor_->frameShift)) {
    return "The input frame shift does not match the acoustic model frame shift.";
  }
  BackEndGraph::Input input;
  std::optional<BackEndGraph::Stage> stage;  // the latest one: least is left to do
  const std::uint32_t extraOutput = descriptor_->extraOutput;
  const bool hasNetworkExtra = descriptor_->networkInput && descriptor_->networkInput->format == 2;
  for (const AudioComponent& component : inputType_.record().components) {
    const std::uint16_t kind = component.kind;
    if (kind == kNoComponent) break;
    const std::uint8_t slot = SlotOf(kind);
    const auto partStage = StageOf(kind, *descriptor_, inputType_.record());
    stage = std::max(stage, partStage);
    // What was made for another model must not pass for what is still to be made for this one.
    const bool isForeign = IsFeatureSlot(slot) && !partStage;
    input.components.push_back(
        {isForeign ? kNowhere : slot, static_cast<std::uint16_t>(component.Bytes())});
    if ((kind == kPitch || kind == kLatePitch) && extraOutput == 1) {
      input.extra = BackEndGraph::Extra::First;
      input.isExtraPutOut = true;
    }
    if ((kind == kRelativePitch || kind == kLateRelativePitch) &&
        (extraOutput == 2 || hasNetworkExtra)) {
      input.extra = BackEndGraph::Extra::Second;
      input.isExtraPutOut = extraOutput == 2;
    }
  }
  if (!stage) return kUnusable;
  input.stage = *stage;
  const bool isNetworkLeft = descriptor_->network && *stage < BackEndGraph::Stage::Network;
  if (isNetworkLeft && hasNetworkExtra && input.extra != BackEndGraph::Extra::Second) {
    return kUnusable;
  }
  try {
    const std::vector<BackEndGraph::Output> outputs = graph_->SetInput(input);
    // Without a matrix for the last step there would be no features.
    const auto isEmpty = [](const BackEndGraph::Output& output) { return output.count == 0; };
    if (std::ranges::any_of(outputs, isEmpty)) return kUnusable;
    outputType_ = MakeOutputType(outputs, *descriptor_, inputType_.record());
  } catch (const ArgError&) {
    return kUnusable;
  }
  if (outputType_.GetFrameSizeBytes() != graph_->GetOutputBytes()) throw InternalError(0x7de65071);
  return nullptr;
}

// Utterances.

void BackendFeatureExtractor::ApplySettings() {
  NetworkOptions options;
  options.step = settings_.frameStep & 0xffff;
  options.isBatched = settings_.isBatched != 0;
  options.isCoarse = settings_.isAdaptive != 0;
  options.threshold = static_cast<std::int32_t>(settings_.threshold);
  options.isAlwaysPrompt = params_.GetParam(kBackEndIsPrompt) != 0;
  graph_->SetNetworkOptions(options);
  graph_->SetUsesLongMemory(settings_.usesLongMemory != 0);
}

void BackendFeatureExtractor::Start() {
  CheckReady(0x7de65064);
  Require(model_ != nullptr, "No model is attached", 0x7de65064);
  if (!inputType_.HasFormat()) throw InternalError(0x7de65065, "No format of audio");
  if (problem_ != nullptr) throw InconsistentError(problem_);
  stateBefore_ = model_->FetchFrontEndState();
  heldNotice_.reset();
  hasData_ = wantsConsumerMore_ = isSecondPass_ = isEndPending_ = false;
  try {
    graph_->LoadState(stateBefore_.data, stateBefore_.version);
    settings_ = Settings();
    ApplySettings();
    graph_->Start();
    phase_ = Phase::Running;
    StartWith(*consumer_);
  } catch (...) {
    // The next user is the first one again.
    FirstFailure ignored;
    ignored.Try([&] { StopGraph(); });
    if (std::exchange(stateBefore_.first, false)) ignored.Try([&] { PutBackState(); });
    throw;
  }
}

void BackendFeatureExtractor::StopGraph() {
  if (std::exchange(phase_, Phase::Stopped) != Phase::Stopped) graph_->Stop();
}

void BackendFeatureExtractor::StoreState() {
  if (!std::exchange(stateBefore_.first, false)) return;
  FirstFailure failure;
  failure.Try([&] {
    ByteWriter state;
    graph_->SaveState(state);
    model_->StoreFrontEndState(state.bytes(), BackEndGraph::kStateVersion);
  });
  if (failure) failure.Try([&] { PutBackState(); });
  failure.Throw();
}

void BackendFeatureExtractor::Stop() {
  if (!isRunning_) return;
  EndRunning();
  FirstFailure failure;
  failure.Try([&] { StopGraph(); });
  failure.Try([&] { StoreState(); });
  failure.Try([&] { consumer_->Stop(); });
  failure.Throw();
}

void BackendFeatureExtractor::SetFrameOffset(std::uint32_t frames) {
  CheckRunning(0x7de65062);
  if (hasData_) throw InternalError(0x7de65063, "Too late for a frame offset");
  consumer_->SetFrameOffset(frames);
  graph_->SetFrameOffset(frames);
}

void BackendFeatureExtractor::PassParam(ParamId id, ParamValue value) {
  CheckRunning(0x8ddc2705);
  if (hasData_) throw InternalError(0x8de8bb9f, "Too late for a parameter");
  const std::pair<ParamId, ParamValue*> known[] = {
      {kFxFeatureStage, &settings_.stage},      {kFxLongMemory, &settings_.usesLongMemory},
      {kFxBatches, &settings_.isBatched},       {kFxFrameStep, &settings_.frameStep},
      {kFxAdaptiveStep, &settings_.isAdaptive}, {kFxStepThreshold, &settings_.threshold}};
  for (const auto& [knownId, setting] : known) {
    if (knownId != id) continue;
    *setting = value;
    ApplySettings();
  }
  consumer_->PassParam(id, value);
}

void BackendFeatureExtractor::ReportEvent(Observation observation, std::uint32_t a,
                                          std::uint32_t b) {
  CheckRunning(0x949a7ae0);
  consumer_->ReportEvent(observation, a, b);
}

void BackendFeatureExtractor::EndInput(Notice notice, std::uint32_t value) {
  if (notice == Notice::EndOfSpeech) graph_->EndBefore(value);
  graph_->MarkEnded();
  phase_ = Phase::Draining;
}

void BackendFeatureExtractor::Notify(Notice notice, std::uint32_t value) {
  CheckRunning(0x7de65067);
  switch (notice) {
    case Notice::EndOfSpeech:
    case Notice::Ended:
    case Notice::SourceTimeout:
    case Notice::NoSpeech:
    case Notice::LongestSpeech:
      if (std::exchange(isSecondPass_, false)) {
        // The consumer has heard this already.
        if (isEndPending_) {
          EndInput(notice, value);
        } else {
          graph_->EndSecondPass();
        }
      } else if (phase_ == Phase::Running) {
        EndInput(notice, value);
        heldNotice_ = {notice, value};
        isEndPending_ = true;
      }
      return;
    case Notice::Withdrawn:
      graph_->Withdraw();
      phase_ = Phase::Running;
      heldNotice_.reset();
      isSecondPass_ = isEndPending_ = false;
      consumer_->Notify(notice, value);
      hasData_ = false;
      return;
    case Notice::Reset:
      graph_->ForgetSpeaker();
      consumer_->Notify(notice, value);
      return;
    case Notice::Restarted:
    case Notice::AllSearchesDone:
      consumer_->Notify(notice, value);
      return;
    case Notice::CountAllFrames:
    case Notice::CountNoFrames:
    case Notice::CountByFrameInfo:
    case Notice::CountAnew:
      return;
  }
  throw InternalError(0x7de65068);
}

void BackendFeatureExtractor::CheckDrained() {
  if (phase_ != Phase::Draining || !graph_->HasEnded()) return;
  StopGraph();
  if (const auto notice = std::exchange(heldNotice_, std::nullopt)) {
    consumer_->Notify(notice->first, notice->second);
  }
}

PushResult BackendFeatureExtractor::PushData(std::span<const std::byte> frame) {
  CheckRunning(0x7de65057);
  Require(frame.empty() || frame.size() == inputFrameBytes_, "Not one frame of audio", 0x7de6506a);
  return ChainBlock::PushData(frame);
}

PushResult BackendFeatureExtractor::Push(std::span<const std::byte> frame) {
  if (!frame.empty()) hasData_ = true;
  std::span<const std::byte> features;
  const bool isServed = phase_ != Phase::Stopped && !wantsConsumerMore_;
  if (isServed) {
    LogTiming(isSecondPass_ ? RECEVENT_RUNNING2_ENTER : RECEVENT_RUNNING_ENTER);
    if (phase_ == Phase::Running && !frame.empty()) std::ranges::copy(frame, graph_->Append());
    graph_->Run();
    LogTiming(isSecondPass_ ? RECEVENT_RUNNING2_EXIT : RECEVENT_RUNNING_EXIT);
    if (const std::byte* const data = graph_->Pull()) features = {data, graph_->GetOutputBytes()};
  }
  PushResult result = consumer_->PushData(features);
  wantsConsumerMore_ = result.more;
  // The first searches may tell their end while the frames come again for a second one.
  if (result.ended || ((result.event.bits & kEventUtteranceEnd) != 0 && !isSecondPass_)) {
    StopGraph();
  } else if (isServed) {
    CheckDrained();
  }
  result.more = !result.ended && (wantsConsumerMore_ || phase_ != Phase::Running);
  if (result.ended) {
    EndRunning();
    StoreState();
  }
  return result;
}

bool BackendFeatureExtractor::PollRestart() {
  CheckRunning(0x7de65066);
  if (settings_.stage == 0 || (settings_.stage == 1 && descriptor_->network)) return false;
  if (!graph_->WantsSecondPass()) return false;
  StopGraph();
  graph_->StartSecondPass();
  phase_ = Phase::Running;
  isSecondPass_ = true;
  return true;
}

}  // namespace tessal
