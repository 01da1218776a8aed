/*
 * Turns parameters, a model and a type of audio into a configured FrontEndGraph, and saves and
 * loads that graph's state. Parameters, model and received type are the inputs; Configure derives
 * the layout, the graph's settings, the buffer mode and the output type from them and tells the
 * consumer the result. Changes to parameters and audio type run through ChangeOrStay, which
 * configures again after a refusal. The graph comes into being with the first model, or with a
 * loaded session when there is none yet. Changes to the configuration, and the saving and loading
 * of sessions, require that nothing is running.
 */
#include "tessal/audio/frontend/fx.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "tessal/audio/frontend/output_features.h"
#include "tessal/fxnet/graph/front_end_graph.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"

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
    {kFxIgnoresEndOfSearch, 0},
    {ZR_FX_PARAM_ENABLEFETCHPCMAUDIO, 0},
};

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

// Defined here, where FrontEndGraph is a complete type: the unique_ptr in graph_ needs that to
// delete it.
Fx::~Fx() = default;

// The order of the tests decides: running hides the rest, and without a consumer an open block is
// kFxOpen even if it has a model. A problem found by Configure doesn't show in the state.
std::uint32_t Fx::GetState() const noexcept {
  if (isRunning_) return kFxRunning;
  if (!isOpen_) return consumer_ != nullptr ? kFxClosedWithConsumer : kFxClosed;
  if (consumer_ == nullptr) return kFxOpen;
  return config_.model ? kFxReady : kFxUnconfigured;
}

// Configuration.

std::unique_ptr<FrontEndGraph> Fx::MakeGraph(std::uint32_t hz) const {
  // The graph is built apart from graph_, so a throw leaves the one in use as it was. A rate
  // without an FxRate is the caller's error; one that the tables have no data for is an error of
  // the data.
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
  // 0 asks for the limit of the input or, while no type is known, half the graph's rate: 8000 for
  // 16000 Hz. The check comes after this choice, so a lower limit of 5000 is refused at 8000 Hz,
  // where the upper one becomes 4000. Equal limits pass.
  if (high == 0) {
    const AudioType& type = config_.networkType();
    high = type.HasFormat() ? type.GetUpperBandLimit() : HzOf(graph.rate()) / 2;
  }
  if (low > high) {
    throw InconsistentError("Bandwidth upper limit should be higher than lower limit");
  }
  graph.SetBandwidth(low, high);
}

void Fx::ApplyParams(FrontEndGraph& graph) const {
  // The bandwidth goes first because it can be refused, and then none of the settings below has
  // reached the graph. The gate and hold modes come from config_.layout, so Configure has to renew
  // the layout before it calls this.
  ApplyBandwidth(graph);
  EndpointSettings endpointing;
  endpointing.isOn = Param(kFxEndpointing) != 0;
  endpointing.endSilenceMs = Param(kFxEndSilenceMs);
  endpointing.longestSpeechMs = Param(kFxLongestSpeechMs);
  endpointing.sensitivity = Param(kFxSensitivity) & 0xffff;
  endpointing.onsetMs = Param(kFxOnsetMs) & 0xffff;
  // The low 16 bits are read as a signed number: the factory setting is stored as a value ending
  // in 0xE890, which gives -6000 again.
  endpointing.levelFloor = static_cast<std::int16_t>(Param(kFxLevelFloor));
  endpointing.gateMode = config_.layout.speechProbKind;
  endpointing.holdOption = config_.layout.frameInfoKind;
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
  if (const AudioType& type = config_.networkType(); type.HasFormat()) {
    const std::uint32_t hz = type.GetNominalSamplingFrequency();
    // With 16000 Hz and a limit of 4000 the buffer works at 8000 Hz; with a limit of 7000 it stays
    // at 16000. Without a format the buffer keeps the rate it had.
    const std::uint32_t limit = type.GetUpperBandLimit();
    // Half of the samples say as much when the upper half of the band is empty.
    pcm_.SetSamplingFrequency(hz == 16000 && limit <= 4000 ? 8000 : hz);
    pcm_.SetBandLimit(limit);
  }
  // Fetching wins when both parameters are set.
  const PCMBufferPool::Mode mode =
      Param(ZR_FX_PARAM_ENABLEFETCHPCMAUDIO) != 0           ? PCMBufferPool::Mode::Fetch
      : Param(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM) != 0 ? PCMBufferPool::Mode::Borrow
                                                            : PCMBufferPool::Mode::Off;
  pcm_.SetMode(mode);
  if (graph_) graph_->SetReadsSamples(mode != PCMBufferPool::Mode::Off);
}

// Settings go to the network all together, and all that follows from them is found anew: that is
// cheap, and nothing can be forgotten. What the network has got from the model stays as it is.
void Fx::Configure() {
  Configuration& config = config_;
  // Emptied first, so that a throw further down can't leave an output type that belongs to earlier
  // settings.
  config.outputType.Reset();
  config.problem.clear();
  const bool isKnown = config.receivedType.HasFormat() && config.model;
  const std::optional<std::string> rateProblem =
      isKnown ? config.receivedType.CheckSamplingFrequency(config.modelHz) : std::nullopt;
  config.reframer.SetTypes(config.receivedType,
                           isKnown && !rateProblem ? config.modelFrameShift : 0);
  config.layout = FrameLayout(config.networkType());
  if (graph_) ApplyParams(*graph_);
  ApplyAudioMode();
  // Noted as a problem, not thrown: the parameter keeps its new value, and the text goes away with
  // the next Configure that finds the two in agreement.
  if (Param(kFxAdaptiveStep) == 1 && Param(kFxBatches) == 0) {
    config.problem =
        "DNN parameters: adaptive frame skip is available only if batch processing is enabled.";
  }
  if (rateProblem) {
    config.problem = *rateProblem;
  } else if (isKnown) {
    config.problem = SelectFeatures(std::move(config.problem));
  }
  // The consumer is told last, and also when there is a problem or no model: it then gets a type
  // without a format.
  if (consumer_ != nullptr) consumer_->SetAudioType(config.outputType);
}

// Takes model and graph as arguments, so that SetFxConfig can try a model before it is installed.
OutputMask Fx::FindOutputMask(const FxNNDescriptor& model, const FrontEndGraph& graph) const {
  return ComputeOutputMask(
      model, {Param(kFxOutputMask), Param(kFxFeatureStage), Param(kFxBandClass),
              graph.GetBandClasses(), Param(kFxContinuous) != 0, Param(kFxKeepsSamples) != 0});
}

// `problem`: what is known already; a later one hides it. Returns an empty text when there is none,
// and then the features have a format.
std::string Fx::SelectFeatures(std::string problem) {
  // Needs a model and a graph; SetFxConfig installs the graph before the model, and Configure asks
  // for the model. A LimitError becomes a problem text and leaves the output type empty, while
  // other exceptions go on to the caller.
  const FxNNDescriptor& model = *config_.model;
  if (!config_.networkType().IsFrameShiftCompatible(config_.modelFrameShift)) {
    return "The input frame shift does not match the acoustic model frame shift.";
  }
  const bool usesNetworkDetector = Param(kFxUsesNetworkDetector) == 1;
  const std::uint32_t bandClass = Param(kFxBandClass);
  const OutputMask mask = FindOutputMask(model, *graph_);
  if (mask.problem != nullptr) problem = mask.problem;
  if (usesNetworkDetector && !graph_->HasNetworkDetector()) {
    problem = "NN speech detector is not available for the current configuration.";
  }
  if (!problem.empty()) return problem;
  try {
    const std::vector<FrontEndGraph::Feature> features = graph_->SelectOutputs(
        mask.bits, {usesNetworkDetector,
                    FxWarpSelector::FollowsSpeaker(bandClass) &&
                        (model.featureKinds & (kPlainFeatures | kRangedFeatures)) != 0,
                    config_.layout.speechProbKind != 0, config_.layout.frameInfoKind != 0});
    config_.outputType = MakeFeatureType(config_.networkType(), model, mask.bits, features);
  } catch (const LimitError& error) {
    return error.what();
  }
  // The consumer is promised frames of this size, so it must be what the graph writes. The type is
  // emptied before the throw, lest a wrong one stay behind.
  if (config_.outputType.GetFrameSizeBytes() != graph_->GetFeatureBytes()) {
    config_.outputType.Reset();
    throw InternalError(0x7de65081, "Features of another size");
  }
  return {};
}

// Whoever refuses a change takes it back. But what follows from it may have been found half the
// way.
template <class Change>
void Fx::ChangeOrStay(const Change& change) {
  CheckNotRunning();
  try {
    change();
  } catch (...) {
    // By now the change has been taken back, so this derives the former state anew. FirstFailure
    // holds a second error back, and the caller gets the first one. If even this fails, the
    // configuration is marked as inconsistent until SetFxConfig or ReleaseFxConfig succeeds.
    FirstFailure failure;
    failure.Try([&] { Configure(); });
    if (failure) config_.isConsistent = false;
    throw;
  }
}

void Fx::SetParam(ParamId id, ParamValue value) {
  ChangeOrStay([&] { ConfigObject::SetParam(id, value); });
}

void Fx::ResetParamToFactorySetting(ParamId id) {
  ChangeOrStay([&] { ConfigObject::ResetParamToFactorySetting(id); });
}

void Fx::ResetAllParamsToFactorySetting() {
  ChangeOrStay([&] {
    // Many values change at once, so the whole set is kept. It must be back before the exception
    // reaches ChangeOrStay, which configures from it.
    const ParamDB before = params_;
    params_.ResetAllParamsToFactorySetting();
    try {
      Configure();
    } catch (...) {
      params_ = before;
      throw;
    }
  });
}

void Fx::SetFxConfig(const FxNNSections& config) {
  CheckNotRunning();
  const Ref<const FxNNDescriptor> model = config.FetchDescriptor();
  const std::uint32_t hz = model->samplingFrequency;
  // A graph of the same rate is used again, with what it has learnt; another rate needs a new one,
  // which replaces the old one only after it has accepted the model. Whatever can be refused up to
  // FindOutputMask leaves the configuration untouched.
  std::unique_ptr<FrontEndGraph> other = graph_ && hz == activeHz_ ? nullptr : MakeGraph(hz);
  FrontEndGraph& graph = other ? *other : *graph_;
  (void)FindOutputMask(*model, graph);  // refuses kinds of features that nobody knows
  config_.isConsistent = false;
  graph.Configure(model);
  if (other) graph_ = std::move(other);
  // activeHz_ is the rate of graph_, which can exist without a model; modelHz is what the audio
  // type is checked against.
  activeHz_ = config_.modelHz = hz;
  config_.model = model;
  config_.modelFrameShift = model->frameShift;
  Configure();
  config_.isConsistent = true;
}

void Fx::ReleaseFxConfig() {
  CheckNotRunning();
  if (!config_.model) return;
  config_.isConsistent = false;
  // The graph itself stays, with its rate, so a later model of the same rate continues with it.
  // The model has to be gone before Configure, which then finds no output type.
  graph_->ReleaseModel();
  config_.model = nullptr;
  Configure();
  config_.isConsistent = true;
}

void Fx::SetAudioType(const AudioType& type) {
  CheckNotRunning();
  type.CheckByteOrder();
  ChangeOrStay([&] {
    // On refusal the old type must be back before ChangeOrStay configures again. inputFrameBytes_
    // below follows only after success and so keeps matching the type in force.
    const AudioType before = std::exchange(config_.receivedType, type);
    try {
      Configure();
    } catch (...) {
      config_.receivedType = before;
      throw;
    }
  });
  inputFrameBytes_ = type.GetFrameSizeBytes();
}

void Fx::RequestReset() {
  CheckNotRunning();
  if (graph_) graph_->ForgetSpeaker();
  // The speaker is forgotten at once, while the rest is left as a request. LoadSession withdraws
  // it, having replaced or reset the state itself.
  isResetRequested_ = true;
}

void Fx::CheckReadyOrRunning() const {
  if (!isRunning_) CheckReady();
  CheckHasModel();
}

Fx::NetInfo Fx::GetNetInfo() {
  Require(graph_ != nullptr, "No model was set");
  return {graph_->TakeLevel(), graph_->GetSignalToNoise(),
          config_.networkType().Timing().FramesToMs(utterance_.nbrPushed)};
}

void Fx::SetGain(std::uint16_t gain) {
  CheckReadyOrRunning();
  Require(Param(kFxGain) != 0, "Requests for gain are switched off");
  if (gain == 0) throw ArgError("Gain");
  graph_->SetGain(gain);
}

PCMBufferPool::Audio Fx::FetchPCMAudio() {
  if (Param(ZR_FX_PARAM_ENABLEFETCHPCMAUDIO) == 0) {
    throw InconsistentError(
        "ZR_FX_PARAM_ENABLEFETCHPCMAUDIO must be set to ZR_TRUE to use FetchPCMAudio.");
  }
  PCMBufferPool::Audio audio = pcm_.FetchPCMAudio();
  // The buffer counts from the beginning of speech, the host from that of the utterance: 200 ms
  // into speech that began at 300 ms becomes 500.
  audio.startMs += TimeOf(utterance_.speechStart);
  return audio;
}

PCMBufferPool::Audio Fx::BorrowBufferedPCM(bool& wasRestarted) {
  CheckReadyOrRunning();
  if (Param(ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM) == 0) {
    throw InconsistentError(
        "The function zr_FxBorrowBufferedPCM can only be called when the parameter "
        "ZR_FX_PRIVPARAM_ENABLEBORROWBUFFEREDPCM is ZR_TRUE");
  }
  PCMBufferPool::Audio audio = pcm_.BorrowBufferedPCM(wasRestarted);
  audio.startMs += TimeOf(utterance_.speechStart);
  return audio;
}

// Sessions.

namespace {
constexpr StreamType kSessionStream = 0x1566e93b;
constexpr StreamVersion kSessionVersion = 0x20000, kRateVersion = 0x10000;
constexpr SectionId kRateSection = 0x3ad718e1, kStateSection = 0x1566e9bd;
constexpr StreamVersion kStateVersion = 0x90000;
// SaveSession writes kStateVersion, and LoadSession accepts what is listed here. A new version has
// to be entered in both, or sessions just saved would be refused.
constexpr StreamVersion kStateVersions[] = {0x50000, 0x60000, 0x60100, 0x70000, 0x80000, 0x90000};
}  // namespace

void Fx::SaveSession(OutputStream& out) const {
  CheckNotRunning();
  BlockStreamWriter writer(out, std::pmr::new_delete_resource(), kSessionStream, kSessionVersion);
  // Without a graph the stream gets no sections, and LoadSession treats such a stream like none at
  // all: it resets the state.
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
      // A session must fit the rate of the graph in use: one saved at 16000 Hz is refused by a
      // graph for 8000.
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
    // A session may come before the model. The new graph is kept only if its state could be
    // loaded, and SetFxConfig goes on with it, state included, if the model has the same rate.
    std::unique_ptr<FrontEndGraph> fresh;
    if (!graph_) fresh = MakeGraph(hz);
    (fresh ? *fresh : *graph_).LoadState({state->data(), state->size()}, version);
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
