/*
 * Builds a chain of feature modules joined by queues and runs only those that the model and the
 * input leave work for. Configure hands the model to the modules; SetInput then sets the sizes,
 * lists the needed modules in active_ and settles who fills each queue and what comes out. Run
 * walks active_ once, moving frames from the input queue towards the output. Start,
 * StartSecondPass and Withdraw share Restart and differ in what they do to the selector,
 * normaliser and network. A model or input that is refused is undone by applying model_ and input_
 * again.
 */
#include "tessal/fxnet/graph/back_end_graph.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

// Parts of the input, by their slots.
constexpr std::uint32_t kSpeechFlagSlot = 1, kSpeechSlot = 2, kSignedSpeechSlot = 3, kModeSlot = 4,
                        kChoiceSlot = 5, kClassSlot = 6, kFirstCepstrumSlot = 7, kSamplesSlot = 21;

constexpr std::size_t kFirstExtraOutput = 17, kSecondExtraOutput = 18;  // of the demultiplexer

bool HasPart(const BackEndGraph::Input& input, std::uint32_t slot) {
  return std::ranges::find(input.components, slot, &FxComponent::slot) != input.components.end();
}
// Whether the input says in any way which frames are speech.
bool TellsSpeech(const BackEndGraph::Input& input) {
  return HasPart(input, kSpeechSlot) || HasPart(input, kSpeechFlagSlot) ||
         HasPart(input, kSignedSpeechSlot);
}

}  // namespace

// modules_ is indexed by the Module numbers, so its entries must stay in their order; entry 0 is
// unused. queues_ takes the finished array and is therefore declared after it.
BackEndGraph::BackEndGraph(FxRate rate, const FxConfigData& data)
    : selector_(rate),
      deltas_(rate),
      normaliser_(rate, data.priors),
      transform_(FactsOf(rate).nbrCepstra - 1),
      signFlag_(FxFlag::Kind::Sign),
      nonZeroFlag_(FxFlag::Kind::NonZero),
      network_(rate),
      networkTransform_(0),
      concat_(back_end::kWiring.GetNbrInputs(kConcat)),
      modules_{nullptr,
               &demux_,
               &selector_,
               &deltas_,
               &normaliser_,
               &transform_,
               &posteriors_,
               &signFlag_,
               &hysteresis_,
               &nonZeroFlag_,
               &delayAlign_,
               &network_,
               &networkTransform_,
               &networkPosteriors_,
               &concat_},
      queues_(back_end::kWiring, modules_) {
  queues_.AgreeOnSizes();
}

// The model.

void BackEndGraph::Apply(const FxNNDescriptor* model) {
  // LDA and FMMI exist twice, on the direct way and behind the network. The model's data goes to
  // one of the two, the other gets null. FMMI counts only together with an LDA.
  const bool hasNetwork = model != nullptr && model->network;
  const Ref<const LdaMatrix> lda = model != nullptr ? model->lda : nullptr;
  const Ref<const FmmiData> fmmi = lda ? model->fmmi : nullptr;
  if (model != nullptr) {
    const std::uint32_t hz = model->samplingFrequency;
    // Rounds to whole milliseconds: a shift of 216 samples at 16000 Hz gives (8000 + 216000) /
    // 16000 = 14. A shift below half a millisecond gives 0 and is refused.
    const std::uint32_t ms = (hz / 2 + model->frameShift * 1000) / hz;
    if (ms == 0) throw DataError("Frame shift is too small");
    normaliser_.SetModel(ms, model->featureKinds);
  } else {
    normaliser_.ReleaseModel();
  }
  // Each looks at what the one before it puts out.
  network_.SetModel(hasNetwork ? model->network : nullptr,
                    hasNetwork ? model->networkInput : nullptr);
  transform_.SetMatrix(hasNetwork ? nullptr : lda);
  networkTransform_.SetMatrix(hasNetwork ? lda : nullptr);
  const std::size_t size = lda ? lda->rows : 0;
  posteriors_.SetModel(hasNetwork ? nullptr : fmmi, size);
  networkPosteriors_.SetModel(hasNetwork ? fmmi : nullptr, size);
}

void BackEndGraph::Configure(Ref<const FxNNDescriptor> model) {
  // The parts of the last input must not stand in the way of the model's sizes.
  demux_.SetLayout({});
  queues_.AgreeOnSizes();
  try {
    Apply(model.get());
  } catch (...) {
    // The modules may have taken a part of the new model by now. model_ and input_ still hold the
    // old ones, so applying them again brings the old state back; a null model_ clears the
    // modules.
    Apply(model_.get());
    if (!input_.components.empty()) ApplyInput(input_);
    throw;
  }
  // Stored only after Apply has succeeded. The input was chosen for the old model, so it is
  // dropped and SetInput has to be called again.
  model_ = std::move(model);
  input_ = {};
  active_.clear();
  outputs_.clear();
}

void BackEndGraph::ReleaseModel() {
  Apply(nullptr);
  model_ = nullptr;
  input_ = {};
  active_.clear();
  outputs_.clear();
}

// The input.

std::uint8_t BackEndGraph::FeatureQueue() const noexcept {
  // The last step that the model has decides which queue the features leave by: FMMI before LDA,
  // and LDA before the plain values of the network.
  if (!model_->network) return model_->fmmi ? kFmmiValues : kLdaValues;
  return model_->fmmi ? kNetworkFmmiValues : model_->lda ? kNetworkLdaValues : kNetworkValues;
}

std::vector<BackEndGraph::Output> BackEndGraph::SetInput(const Input& input) {
  try {
    ApplyInput(input);
  } catch (const Error&) {
    // input_ is still the last one that fitted. Without one, the graph goes back to an empty
    // layout.
    const bool hadInput = !input_.components.empty();
    if (hadInput) {
      ApplyInput(input_);
    } else {
      demux_.SetLayout({});
      queues_.AgreeOnSizes();
    }
    throw ArgError("Features of the wrong sizes");
  }
  input_ = input;
  return outputs_;
}

void BackEndGraph::ApplyInput(const Input& input) {
  // The order matters: ChooseOutputs divides the queue sizes agreed on here, and AttachModules and
  // ChooseProducers ask Uses, which reads the list made by ChooseModules.
  demux_.SetLayout(input.components);
  queues_.AgreeOnSizes();
  ChooseModules(input);
  AttachModules(input);
  ChooseProducers(input.extra);
  ChooseOutputs(input);
}

// Those that have something left to do. They run from left to right in the picture, as sound goes.
void BackEndGraph::ChooseModules(const Input& input) {
  // These comparisons rest on the order of the stages. Features that enter as Deltas skip the
  // selector and the derivatives but still pass the normaliser; those that enter as Posteriors
  // need none of the steps.
  const bool hasNetwork = bool(model_->network);
  const bool needsLda = model_->lda && input.stage < Stage::Transformed;
  const bool needsFmmi = model_->lda && model_->fmmi && input.stage < Stage::Posteriors;
  // Which frames are speech is told in one of three ways. The normaliser wants a probability, the
  // output a flag: what isn't there is made of the other.
  const bool hasProbability = HasPart(input, kSpeechSlot);
  // Slot 2 wins over the other two and needs kHysteresis alone. Slot 3 by itself calls for
  // kSignFlag and kNonZeroFlag, slot 1 just for kNonZeroFlag.
  const bool hasFlag = !hasProbability && TellsSpeech(input);
  const struct {
    std::uint8_t module;
    bool isNeeded;
  } modules[] = {{kDemux, true},
                 {kSelector, input.stage <= Stage::Cepstra},
                 {kDeltas, input.stage <= Stage::Cepstrum},
                 {kSignFlag, hasFlag && !HasPart(input, kSpeechFlagSlot)},
                 {kHysteresis, hasProbability},
                 {kNonZeroFlag, hasFlag},
                 {kNormaliser, input.stage <= Stage::Deltas},
                 {kDelayAlign, input.extra != Extra::None},
                 {kTransform, needsLda && !hasNetwork},
                 {kPosteriors, needsFmmi && !hasNetwork},
                 {kNetwork, hasNetwork && input.stage <= Stage::Normalised},
                 {kNetworkTransform, needsLda && hasNetwork},
                 {kNetworkPosteriors, needsFmmi && hasNetwork},
                 {kConcat, true}};
  active_.clear();
  for (const auto& [module, isNeeded] : modules) {
    if (isNeeded) active_.push_back(module);
  }
}

bool BackEndGraph::Uses(std::uint8_t module) const noexcept {
  return std::ranges::find(active_, module) != active_.end();
}

// A module waits for all inputs that are attached: only those may be that get frames.
void BackEndGraph::AttachModules(const Input& input) {
  normaliser_.SetActive(false);  // forgets the frames of other features
  // Attachments of the last input must go first, or a module would wait for a queue that nobody
  // fills now. Entry 0 is null, hence the start at kDemux.
  for (std::size_t i = kDemux; i < kNbrModules; ++i) modules_[i]->DetachInputs();
  selector_.SetEnabled(Uses(kSelector));
  deltas_.SetActive(Uses(kDeltas));
  normaliser_.SetActive(Uses(kNormaliser));
  network_.SetActive(Uses(kNetwork));
  for (const std::uint8_t module : active_) {
    // These know themselves which inputs they need, or are told.
    const bool isTold = module == kNetwork || module == kNormaliser || module == kConcat;
    // The network and the normaliser learn their inputs from the calls around this loop, kConcat
    // from Select in ChooseOutputs.
    if (!isTold) modules_[module]->AttachInputs();
  }
  if (Uses(kNormaliser)) {
    normaliser_.SetInputUsed(1, TellsSpeech(input));
    normaliser_.SetInputUsed(2, HasPart(input, kModeSlot));
    normaliser_.SetInputUsed(3, Uses(kSelector) || HasPart(input, kClassSlot));
  }
  if (Uses(kSelector)) {
    // Slot 7 sets bit 0, slot 9 bit 2, and the choice in slot 5 sets the bit above those of the
    // streams.
    std::uint32_t cepstra = HasPart(input, kChoiceSlot) ? 1u << FxSelector::kNbrStreams : 0;
    for (std::uint32_t i = 0; i < FxSelector::kNbrStreams; ++i) {
      if (HasPart(input, kFirstCepstrumSlot + i)) cepstra |= 1u << i;
    }
    selector_.SetAvailable(cepstra, model_->featureKinds == kFixedFeatures ? 1 : 0);
  }
}

// A queue gets its frames from the input or from a module, never from both.
void BackEndGraph::ChooseProducers(Extra extra) noexcept {
  // Outputs that an earlier input switched off come back first. Then each queue that a running
  // module fills is taken from the demultiplexer; if that module is idle, the frames come straight
  // from the input.
  demux_.EnableAll();
  for (const FxWire& mine : back_end::kProducers) {
    if (mine.module == kDemux || !Uses(mine.module)) continue;
    for (const FxWire& other : back_end::kProducers) {
      if (other.module == kDemux && other.queue == mine.queue) demux_.Disable(other.port);
    }
  }
  if (extra != Extra::First) demux_.Disable(kFirstExtraOutput);
  if (extra != Extra::Second) demux_.Disable(kSecondExtraOutput);
}

void BackEndGraph::ChooseOutputs(const Input& input) {
  outputs_.clear();
  std::vector<std::size_t> inputs;
  // Each queue named here must have a wire to kConcat in the wiring table, as the port of that
  // wire is what Select gets. The order of the calls is the order of outputs_.
  const auto putOut = [&](Part part, std::uint8_t queue, std::uint32_t elementBytes) {
    const auto wire = std::ranges::find_if(back_end::kConsumers, [queue](const FxWire& consumer) {
      return consumer.queue == queue && consumer.module == kConcat;
    });
    inputs.push_back(wire->port);
    outputs_.push_back({part, static_cast<std::uint16_t>(queues_[queue].frameSize() / elementBytes),
                        static_cast<std::uint16_t>(elementBytes)});
  };
  if (input.extra != Extra::None && input.isExtraPutOut) putOut(Part::Extra, kAlignedExtra, 1);
  const std::uint8_t features = FeatureQueue();
  // Plain network values may be wider than a byte, so the count is the frame size divided by their
  // width.
  putOut(Part::Features, features, features == kNetworkValues ? network_.bytesPerOutput() : 1);
  if (TellsSpeech(input)) putOut(Part::SpeechFlag, kSpeechFlag, 1);
  if (HasPart(input, kSamplesSlot)) putOut(Part::Samples, kSamples, 2);
  concat_.Select(inputs);
}

// Utterances.

void BackEndGraph::Restart() noexcept {
  hysteresis_.Restart();
  deltas_.Restart();
  posteriors_.Restart();
  networkPosteriors_.Restart();
  delayAlign_.Restart();
  // This happens at each start, second pass and withdrawal, so SetFrameOffset has to come after
  // them.
  firstFrame_ = 0;
  isRunning_ = true;
}

void BackEndGraph::Start() {
  // Checked before anything is reset, so a refusal leaves the queues alone.
  if (!normaliser_.PrepareStart()) throw DataError("Unknown kind of features");
  queues_.ResetAll();
  Restart();
  selector_.Restart();
  normaliser_.Start();
  network_.Restart();
}

void BackEndGraph::StartSecondPass() {
  queues_.ResetAll();
  Restart();
  // Here the selector turns to its other choice, and the normaliser is frozen instead of started.
  selector_.RestartWithOther();
  normaliser_.Freeze();
  network_.RestartSame();
}

void BackEndGraph::Withdraw() {
  // The level is put back before the normaliser starts again. PrepareStart isn't repeated, since
  // Start has already accepted this kind of features.
  normaliser_.RestoreLevel();
  queues_.ResetAll();
  Restart();
  selector_.Restart();
  normaliser_.Start();
  network_.Restart();
}

void BackEndGraph::EndBefore(std::uint32_t frame) noexcept {
  // Stops at 0 instead of wrapping: with an offset of 100, frame 125 becomes 25 and frame 80
  // becomes 0.
  const std::uint32_t end = frame - std::min(frame, firstFrame_);
  deltas_.EndBefore(end);
  posteriors_.EndBefore(end);
  network_.EndBefore(end);
  networkPosteriors_.EndBefore(end);
  delayAlign_.EndBefore(end);
}

void BackEndGraph::Stop() {
  // Start doesn't clear hasFailed_, so after a failure Stop has to come before it.
  isRunning_ = hasFailed_ = false;
  queues_.ResetAll();
}

bool BackEndGraph::WantsSecondPass() const noexcept {
  return selector_.IsOtherBetter() || normaliser_.IsReady();
}

bool BackEndGraph::Run() {
  queues_.nbrAppended = 0;
  if (!isRunning_) return false;
  if (hasFailed_) throw ResourceError("Memory ran out in this utterance");
  hasFailed_ = true;  // stays when a module throws: some queues have the frame then, others don't
  // active_ is in the order of the flow, so what one module puts out can be taken up by a later
  // one in the same pass.
  for (const std::uint8_t module : active_) modules_[module]->Run();
  hasFailed_ = false;
  return queues_.nbrAppended != 0;
}

const std::byte* BackEndGraph::Pull() { return queues_[kOutput].Read(FxQueues::kOwnersPlace).data; }

// Sessions.

void BackEndGraph::SaveState(ByteWriter& out) const {
  // LoadState reads in this same order, so the two must change together.
  selector_.SaveState(out);
  normaliser_.SaveState(out, kNormaliser);
}

void BackEndGraph::LoadState(std::span<const std::byte> data, StreamVersion version) {
  if (data.empty()) {
    normaliser_.ResetState();
    return;
  }
  if (version != 0 && version != 0x40000 && version != 0x40100 && version != kStateVersion) {
    throw VersionError(kStateVersion, version);
  }
  // Kept so that a damaged state can be undone in the normaliser after it has been partly read.
  ByteWriter before;
  normaliser_.SaveState(before, kNormaliser);
  try {
    ByteReader in(data, "Invalid session data");
    selector_.LoadState(in);
    // The last argument is the layout of the normaliser's data; version 0 is read like
    // kStateVersion, as layout 6.
    normaliser_.LoadState(in, version == 0x40000 ? 4 : version == 0x40100 ? 5 : 6);
  } catch (...) {
    ByteReader in(before.bytes(), "Invalid session data");
    // The copy comes from the SaveState above, so it has layout 6 whatever version was passed in.
    normaliser_.LoadState(in, 6);
    throw;
  }
}

}  // namespace tessal
