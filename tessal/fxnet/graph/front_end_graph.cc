/*
 * Turns the host's samples into frames of features by running modules that hand frames to each
 * other through queues. Configure() gives the modules a model, SelectOutputs() works out which of
 * them are needed, and Start() makes the graph listen. Then the host repeats Run(), which runs the
 * active modules in ascending order, and fetches results with Pull(). While state_ is Waiting only
 * the early modules run; when a detector reports a beginning, BeginSpeech() restarts the later
 * ones, which join in the next pass. What the band selector decides reaches other modules through
 * TakeWarpChanges(), so that follows the calls that may alter the choice.
 */
#include "tessal/fxnet/graph/front_end_graph.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

using enum front_end::Module;
using enum front_end::Queue;

// Queues behind the look-back buffer: they begin anew with each speech.
constexpr std::uint8_t kSpeechStartQueues[] = {kSyncedFlags, kFeatures};

// A bit for each.
using Modules = std::uint64_t;
// Module n is bit n, so {0, 3} gives 9. The one that is shifted must have 64 bits, as module
// numbers go beyond 31.
constexpr Modules SetOf(std::initializer_list<int> modules) {
  Modules set = 0;
  for (const int module : modules) set |= Modules{1} << module;
  return set;
}

// Bands have up to four layouts, each with a way of its own to its cepstrum. The first one shares
// what the search for speech computes anyway.
constexpr Modules CepstrumOf(int layout) {
  // Layout 2, for instance, takes the extra filterbank and noise estimator at offset 1, but the
  // codebook match and cepstrum at offset 2, because layout 0 uses the main filterbank and noise
  // estimator. This arithmetic needs the enumerators of a kind to be consecutive.
  return layout == 0 ? SetOf({kCodebookMatch0, kCepstrum0})
                     : SetOf({kFilterbank1 + layout - 1, kNoiseEstimator1 + layout - 1,
                              kCodebookMatch0 + layout, kCepstrum0 + layout});
}
// Nothing follows the wires to find out who is needed, so a set has to name the whole way from the
// cepstrum on. That is why these build on each other.
constexpr Modules kForDeltas = CepstrumOf(0) | SetOf({kDeltas});
constexpr Modules kForNormalised = kForDeltas | SetOf({kNormaliser});
constexpr Modules kForTransformed = kForNormalised | SetOf({kTransform});
constexpr Modules kForNetwork = kForNormalised | SetOf({kNetwork});
constexpr Modules kForNetworkTransformed = kForNetwork | SetOf({kNetworkTransform});
constexpr Modules kForPitch = SetOf({kDecimator, kPitchCandidates, kPitchTracker});
constexpr Modules kForRelativePitch =
    SetOf({kDecimator, kPitchCandidates, kPitchContour, kRelativePitch});

// From which queue a feature comes, and who must work for it, in the order of FeatureBit.
struct FeatureSource {
  std::uint8_t queue;  // 0: there is no such feature
  std::uint8_t elementBytes;
  Modules modules;
};
// The row number is the bit in the mask. Where no modules are named, those that SelectOutputs()
// runs anyway are enough. Bit 12 has queue 0 and is refused there.
constexpr FeatureSource kFeatureSources[FrontEndGraph::kNbrFeatures] = {
    {kPitch, 1, kForPitch},                                    // Pitch
    {kLdaValues, 1, kForTransformed},                          // Transformed
    {kFmmiValues, 1, kForTransformed | SetOf({kPosteriors})},  // Posteriors
    {kNormalisedValues, 1, kForNormalised},                    // Normalised
    {kSpeechFlag, 1, SetOf({kHysteresis})},                    // SpeechFlag
    {kDerivatives, 2, kForDeltas},                             // Deltas
    {kCepstrumValues0, 2, CepstrumOf(0)},                      // Cepstrum
    {kCepstrumValues0, 2, CepstrumOf(0)},                      // Cepstra: the first is the same
    {kCepstrumValues1, 2, CepstrumOf(1)},
    {kCepstrumValues2, 2, CepstrumOf(2)},
    {kCepstrumValues3, 2, CepstrumOf(3)},
    {kSyncedSpeechProb, 1, 0},  // SpeechProb
    {0, 0, 0},
    {kBandChoice, 1, SetOf({kWarpSelector})},        // BandChoice
    {kSyncedCleanBands, 2, 0},                       // CleanBands
    {kSyncedBands, 4, 0},                            // Bands
    {kSyncedState, 2, 0},                            // State
    {kSyncedSamples, 2, 0},                          // Samples
    {kSyncedBandLayout, 1, 0},                       // BandLayout
    {kRelativePitchValues, 1, kForRelativePitch},    // RelativePitch
    {kPitch, 1, kForPitch},                          // LatePitch
    {kRelativePitchValues, 1, kForRelativePitch},    // LateRelativePitch
    {kNetworkValues, 1, kForNetwork},                // Network
    {kNetworkLdaValues, 1, kForNetworkTransformed},  // NetworkTransformed
    {kNetworkFmmiValues, 1,
     kForNetworkTransformed | SetOf({kNetworkPosteriors})},  // NetworkPosteriors
    {kSyncedDetectorInput, 1, SetOf({kQuantiser})},          // DetectorInput
    {kSyncedDetectorScore, 4, SetOf({kNetworkDetector})},    // DetectorOutput
};

}  // namespace

// modules_ is indexed with the module numbers, so its order must be that of the enumerators. Place
// 0 belongs to the owner and is null, which is why loops over the array test for null.
FrontEndGraph::FrontEndGraph(FxRate rate, const FxConfigData& data)
    : rate_(rate),
      audioFrame_(rate),
      window_(rate, data.window),
      spectrum_(rate),
      filterbank_(rate, FxFilterbank::Outputs::Three),
      noiseEstimator_(rate, FxNoiseEstimator::Role::Main),
      levelTracker_(rate),
      endpointer_(rate),
      quantiser_(rate),
      networkDetector_(rate, data.detector),
      streamSync_(rate),
      filterbanks_{{rate, FxFilterbank::Outputs::Two},
                   {rate, FxFilterbank::Outputs::Two},
                   {rate, FxFilterbank::Outputs::Two}},
      noiseEstimators_{{rate, FxNoiseEstimator::Role::Extra},
                       {rate, FxNoiseEstimator::Role::Extra},
                       {rate, FxNoiseEstimator::Role::Extra}},
      codebookMatches_{{rate, data.codebook},
                       {rate, data.codebook},
                       {rate, data.codebook},
                       {rate, data.codebook}},
      cepstra_{FxCepstrum(rate), FxCepstrum(rate), FxCepstrum(rate), FxCepstrum(rate)},
      warpSelector_(rate, data.warpSelector),
      deltas_(rate),
      normaliser_(rate, data.priors),
      transform_(FactsOf(rate).nbrCepstra - 1),
      network_(rate),
      networkTransform_(0),
      decimator_(rate),
      pitchCandidates_(rate),
      pitchTracker_(rate),
      pitchContour_(rate),
      concat_(front_end::kWiring.GetNbrInputs(kConcat)),
      modules_{nullptr,
               &audioFrame_,
               &window_,
               &spectrum_,
               &filterbank_,
               &noiseEstimator_,
               &levelTracker_,
               &median_,
               &endpointer_,
               &quantiser_,
               &networkDetector_,
               &streamSync_,
               &hysteresis_,
               &filterbanks_[0],
               &filterbanks_[1],
               &filterbanks_[2],
               &noiseEstimators_[0],
               &noiseEstimators_[1],
               &noiseEstimators_[2],
               &codebookMatches_[0],
               &codebookMatches_[1],
               &codebookMatches_[2],
               &codebookMatches_[3],
               &cepstra_[0],
               &cepstra_[1],
               &cepstra_[2],
               &cepstra_[3],
               &warpSelector_,
               &deltas_,
               &normaliser_,
               &transform_,
               &posteriors_,
               &network_,
               &networkTransform_,
               &networkPosteriors_,
               &decimator_,
               &pitchCandidates_,
               &pitchTracker_,
               &pitchContour_,
               &relativePitch_,
               &concat_},
      queues_(front_end::kWiring, modules_) {
  // Sizes are settled first. Then all inputs are detached, since a queue without readers takes no
  // frames; UseModules() attaches again what a selection needs.
  queues_.AgreeOnSizes();
  for (FxModule* const module : modules_) {
    if (module != nullptr) module->DetachInputs();
  }
  SetReadsSamples(false);
}

// The model.

void FrontEndGraph::SetFrameShift(std::uint32_t samples) {
  // The strictest first: what can refuse does so before anything changes.
  window_.SetFrameShift(samples);
  endpointer_.SetFrameShift(samples);
  networkDetector_.SetFrameShift(samples);
  noiseEstimator_.SetFrameShift(samples);
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.SetFrameShift(samples);
  audioFrame_.SetFrameShift(samples);
  streamSync_.SetFrameShift(samples);
  decimator_.SetFrameShift(samples);
  pitchCandidates_.SetFrameShift(samples);
  // Samples have two bytes here, so a shift of 160 makes frames of 320 bytes. The queue must be
  // empty when this changes.
  queues_[static_cast<std::uint8_t>(HostInput::Samples)].SetFrameSize(2 * samples);
}

// Configure() calls this for a new model, and again for the former one when the new one fails. So
// it has to set everything, including what a model lacks.
void FrontEndGraph::Apply(const FxNNDescriptor& model) {
  SetFrameShift(model.frameShift);
  spectrum_.SetNoiseMode(model.noiseMode);
  warpSelector_.SetModel(model.featureKinds, model.warpSelector);
  TakeWarpChanges();
  const std::uint32_t hz = model.samplingFrequency;
  // The frame shift in milliseconds, rounded to the nearest: 100 samples at 8000 Hz are 12.5 ms,
  // and (4000 + 100000) / 8000 gives 13. The frequency must not be zero.
  normaliser_.SetModel((hz / 2 + model.frameShift * 1000) / hz, model.featureKinds);
  for (FxCodebookMatch& match : codebookMatches_) match.Enable(model.codebook);
  // Each looks at what the one before it puts out. LDA and FMMI stand behind the network, if there
  // is one.
  network_.SetModel(model.network, model.networkInput);
  // Only one of the two places gets the model's matrix and offsets. The other is given null, or it
  // would keep what an earlier model left there.
  FxLinearTransform& transform = model.network ? networkTransform_ : transform_;
  FxPosteriorOffsetTransform& posteriors = model.network ? networkPosteriors_ : posteriors_;
  for (FxLinearTransform* const other : {&transform_, &networkTransform_}) {
    other->SetMatrix(other == &transform ? model.lda : nullptr);
  }
  for (FxPosteriorOffsetTransform* const other : {&posteriors_, &networkPosteriors_}) {
    // The offsets need the number of rows of the LDA matrix, so without a matrix they are left out
    // even if the model has them.
    const bool isUsed = other == &posteriors && model.lda;
    other->SetModel(isUsed ? model.fmmi : nullptr, isUsed ? model.lda->rows : 0);
  }
}

// When a model fails, the former one is applied again, or all is released if there was none, and
// the exception goes on to the caller. state_ becomes Idle only on success.
void FrontEndGraph::Configure(Ref<const FxNNDescriptor> model) {
  try {
    Apply(*model);
  } catch (...) {
    if (model_) {
      Apply(*model_);
    } else {
      ReleaseModel();
    }
    throw;
  }
  // Not before Apply() has succeeded: until then model_ is what the handler goes back to.
  model_ = std::move(model);
  state_ = State::Idle;
}

// The modules are told first and model_ is dropped last, so the model is still held while they let
// go of its tables. Afterwards Run() does nothing until there is a new model and a new start.
void FrontEndGraph::ReleaseModel() {
  normaliser_.ReleaseModel();
  for (FxLinearTransform* const transform : {&transform_, &networkTransform_}) {
    transform->SetMatrix(nullptr);
  }
  for (FxPosteriorOffsetTransform* const posteriors : {&posteriors_, &networkPosteriors_}) {
    posteriors->SetModel(nullptr, 0);
  }
  network_.SetModel(nullptr, nullptr);
  warpSelector_.ReleaseModel();
  for (FxCodebookMatch& match : codebookMatches_) match.Disable();
  model_ = nullptr;
  state_ = State::Unconfigured;
}

// Outputs.

std::vector<FrontEndGraph::Feature> FrontEndGraph::SelectOutputs(std::uint32_t mask,
                                                                 const FeatureOptions& options) {
  // First all that can be refused.
  for (std::uint32_t bit = 0; bit < kNbrFeatures; ++bit) {
    // A bit without a queue is refused before anything is touched, so the former selection stays
    // in force. Bits from kNbrFeatures on are not looked at.
    const bool isThere = kFeatureSources[bit].queue != 0;
    if ((mask >> bit & 1) != 0 && !isThere) throw InternalError(0x7de65082, "No such feature");
  }
  const bool usesNetworkDetector =
      (mask & FeatureBit::DetectorOutput) != 0 || options.usesNetworkDetector;
  // Done here already, so that nothing else has changed if it throws. UseModules() switches the
  // detector off and on again.
  if (usesNetworkDetector) networkDetector_.Activate();

  Modules modules = SetOf({kAudioFrame, kWindow, kSpectrum, kFilterbank, kNoiseEstimator,
                           kLevelTracker, kStreamSync, kConcat});
  // One of the two detectors is always among the modules, because their reports are what leads to
  // BeginSpeech().
  modules |=
      usesNetworkDetector ? SetOf({kQuantiser, kNetworkDetector}) : SetOf({kMedian, kEndpointer});
  for (std::uint32_t bit = 0; bit < kNbrFeatures; ++bit) {
    if ((mask >> bit & 1) != 0) modules |= kFeatureSources[bit].modules;
  }
  const bool hasLayouts = (mask & FeatureBit::Cepstra) != 0;
  if (options.choosesBands) modules |= SetOf({kWarpSelector});
  // With layouts wanted and tables for one input, or with neither, the first cepstrum is added.
  // With layouts and tables for more inputs nothing is, as the wanted features bring their own
  // cepstra.
  if ((modules & SetOf({kWarpSelector})) != 0) {
    // It needs a cepstrum to judge by: with tables for one input always that of the first layout,
    // which the shared bands only have while nobody changes them.
    if (hasLayouts == warpSelector_.usesOneInput()) modules |= CepstrumOf(0);
    // In this case filterbank_ may change its layout, so the way of layout 1 is borrowed:
    // SetBandLayouts() puts its filterbank on layout 0 and tells the selector so.
    if (!hasLayouts && warpSelector_.usesOneInput()) modules |= CepstrumOf(1);
  }
  // The network may read pitch that no feature bit has asked for, so its modules are added by
  // looking at the model. A selection made without a model can't know this.
  const bool readsPitch = (modules & SetOf({kNetwork})) != 0 && model_ && model_->networkInput &&
                          model_->networkInput->format == 2;
  if (readsPitch) modules |= kForRelativePitch;

  // UseModules() overwrites hasRelativePitch_, so the old value is taken before. The module's
  // state is reset only when it drops out of the selection, not when it is selected again.
  const bool hadRelativePitch = hasRelativePitch_;
  UseModules(modules);
  // Pitch comes late. Either everything waits for it, or the first frames go without.
  pitchTracker_.SetPlaceholders((mask & FeatureBit::Pitch) == 0);
  // The plain and the late feature come from the same queue. If only the late one is wanted,
  // placeholders stand in for the first frames; the plain one makes everything wait, and so does a
  // network that reads pitch.
  pitchContour_.SetPlaceholders((mask & FeatureBit::RelativePitch) == 0 && !readsPitch);
  if (hadRelativePitch && !hasRelativePitch_) relativePitch_.ResetState();
  SetBandLayouts(mask);
  // Only after UseModules(), which would attach these readers again.
  if (!options.hasSpeechProb) DetachReaders(HostInput::SpeechProb);
  if (!options.hasFrameInfo) DetachReaders(HostInput::FrameInfo);
  return ConcatenateFeatures(mask);
}

// All others lie still.
void FrontEndGraph::UseModules(std::uint64_t modules) {
  const auto uses = [modules](int module) { return (modules >> module & 1) != 0; };
  // Begins with nothing attached, so that readers left from an earlier selection can't hold frames
  // back in their queues.
  for (FxModule* const module : modules_) {
    if (module != nullptr) module->DetachInputs();
  }
  // Modules that were active begin anew.
  median_.SetActive(false);
  endpointer_.Deactivate();
  networkDetector_.Deactivate();
  deltas_.SetActive(false);
  normaliser_.SetActive(false);
  warpSelector_.SetActive(false);
  network_.SetActive(false);
  pitchCandidates_.RemoveReaders();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.SetActive(false);

  if (uses(kMedian)) median_.SetActive(true);
  if (uses(kEndpointer)) endpointer_.Activate();
  if (uses(kNetworkDetector)) networkDetector_.Activate();
  if (uses(kDeltas)) deltas_.SetActive(true);
  if (uses(kNormaliser)) normaliser_.SetActive(true);
  for (int i = 0; i < 3; ++i) {
    if (uses(kNoiseEstimator1 + i)) noiseEstimators_[i].SetActive(true);
  }
  active_.clear();
  // Run() goes through active_ in this order, so a producer needs a lower number than its consumer
  // for a frame to get through both in one pass. The loop begins at 1 because 0 is the owner.
  for (std::uint8_t module = 1; module < kNbrModules; ++module) {
    if (!uses(module)) continue;
    active_.push_back(module);
    // These are told which inputs they need.
    const bool isTold = module == kWarpSelector || module == kNetwork || module == kConcat;
    if (!isTold) modules_[module]->AttachInputs();
  }
  if (uses(kNetwork)) network_.SetActive(true);
  if (uses(kWarpSelector)) {
    warpSelector_.SetActive(true);
    // The selector's inputs 2 to 5 belong to the cepstra 0 to 3. If only kCepstrum1 runs, input 3
    // is the only one of them in use.
    for (int i = 0; i < 4; ++i) warpSelector_.SetInputUsed(2 + i, uses(kCepstrum0 + i));
  }
  // RemoveReaders() above has taken both away, so a tracker or contour that is no longer selected
  // doesn't count as a reader.
  if (uses(kPitchTracker)) pitchCandidates_.AddReader(FxPitchCandidates::Reader::Tracker);
  if (uses(kPitchContour)) pitchCandidates_.AddReader(FxPitchCandidates::Reader::Contour);
  hasRelativePitch_ = uses(kRelativePitch);
}

// With features of several layouts each has its own bands. Else there is one, which may change.
void FrontEndGraph::SetBandLayouts(std::uint32_t mask) {
  // ServeClass() is given an input of the selector and the layout that arrives there. With all
  // layouts side by side, input 2 + n gets layout n, and filterbank_ stays on layout 0.
  if ((mask & FeatureBit::Cepstra) != 0) {
    filterbank_.SetLayout(0);
    warpSelector_.ServeClass(2, 0);
    for (std::size_t i = 0; i < 3; ++i) {
      filterbanks_[i].SetLayout(i + 1);
      warpSelector_.ServeClass(3 + i, i + 1);
    }
    // Four bits, one for each layout: if layouts 0 and 2 are wanted, the selector gets 5.
    warpSelector_.SetSwitching(false, mask >> kFirstLayoutBit & 15);
  } else {
    // The first extra filterbank holds layout 0 for the selector to judge by while filterbank_
    // moves; see SelectOutputs().
    filterbanks_[0].SetLayout(0);
    warpSelector_.ServeClass(3, 0);
    warpSelector_.SetSwitching(true, 0);
  }
  // Must follow SetSwitching(), as TakeWarpChanges() asks isSwitching() whether filterbank_ is to
  // take the new layout.
  TakeWarpChanges();
}

// Nobody must wait for values that the host doesn't give.
void FrontEndGraph::DetachReaders(HostInput input) {
  // The values of HostInput are queue numbers, so the table of consumers gives the ports to
  // detach.
  for (const FxWire& wire : front_end::kConsumers) {
    if (wire.queue == static_cast<std::uint8_t>(input)) {
      modules_[wire.module]->SetInputAttached(wire.port, false);
    }
  }
}

std::vector<FrontEndGraph::Feature> FrontEndGraph::ConcatenateFeatures(std::uint32_t mask) {
  std::vector<Feature> features;
  std::vector<std::size_t> inputs;
  for (std::uint32_t bit = 0; bit < kNbrFeatures; ++bit) {
    if ((mask >> bit & 1) == 0) continue;
    const FeatureSource& source = kFeatureSources[bit];
    // A queue named in kFeatureSources must have a wire to kConcat, or there is no port to find.
    // Two features may share a queue, such as Pitch and LatePitch; if both are wanted, the same
    // port stands in the list twice.
    const auto wire = std::ranges::find_if(front_end::kConsumers, [&](const FxWire& consumer) {
      return consumer.queue == source.queue && consumer.module == kConcat;
    });
    inputs.push_back(wire->port);
    const std::uint32_t size = queues_[source.queue].frameSize();
    std::uint32_t elementBytes = source.elementBytes;
    if (1u << bit == FeatureBit::Network) elementBytes = network_.bytesPerOutput();
    // What the network detector reads has bytes only where there is a network for it.
    if (1u << bit == FeatureBit::DetectorInput && rate_ != FxRate::Hz16000) elementBytes = 2;
    // The size is in elements: a frame of 40 bytes with two bytes per element counts 20. Both
    // lists are filled in the order of the bits, so the features are described in the order in
    // which concat_ is given its inputs.
    features.push_back({bit, static_cast<std::uint16_t>(size / elementBytes),
                        static_cast<std::uint16_t>(elementBytes)});
  }
  concat_.Select(inputs);
  return features;
}

// Settings.

void FrontEndGraph::SetEndpointing(const EndpointSettings& settings) {
  // Both detectors are told, whichever is active, so that a later SelectOutputs() can change from
  // one to the other.
  endpointer_.SetSettings(settings);
  networkDetector_.SetSettings(settings);
}

void FrontEndGraph::SetNoiseOptions(const NoiseOptions& options) noexcept {
  noiseEstimator_.SetOptions(options);
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.SetOptions(options);
}

void FrontEndGraph::SetBandwidth(std::uint32_t low, std::uint32_t high) {
  for (FxCodebookMatch& match : codebookMatches_) match.SetRange(low, high);
}

void FrontEndGraph::SetBandChoice(std::uint32_t mode, bool hasLongHistory) {
  warpSelector_.SetMode(mode, hasLongHistory);
  TakeWarpChanges();
}

// Utterances.

// What lies behind the look-back buffer begins with the speech; see BeginSpeech. The level tracker
// and the median listen on: noise and microphone stay what they are.
void FrontEndGraph::Start() {
  // Neither this nor Listen() clears hasFailed_, so after a pass that threw Stop() has to come
  // first.
  Listen();
  spectrum_.Restart();
}

void FrontEndGraph::Listen() {
  // Asked first because it can refuse: then nothing else has been restarted, and state_ is what it
  // was.
  if (!normaliser_.PrepareStart()) throw DataError("Unknown kind of features");
  audioFrame_.Restart();
  streamSync_.BeginRecording();
  warpSelector_.PrepareStart();
  window_.Restart();
  noiseEstimator_.Restart();
  quantiser_.Restart();
  endpointer_.Reset();
  networkDetector_.Reset();
  streamSync_.Idle();
  TakeWarpChanges();
  state_ = State::Waiting;
}

// Unlike Start(), this drops what is under way: speech that has begun is taken back, then Stop()
// empties the queues and clears hasFailed_. Stop() also leaves the Waiting state, so Listen() has
// to come after it.
void FrontEndGraph::StartAnew() {
  if (state_ == State::InSpeech) TakeBackSpeech();
  Stop();
  Listen();
  spectrum_.ForgetLoudest();
}

// Serves both a withdrawn onset and a new start in the middle of speech. The modules that only run
// during speech needn't be restarted here, because the way back to InSpeech leads through
// BeginSpeech(), which does that.
void FrontEndGraph::TakeBackSpeech() {
  streamSync_.Idle();
  normaliser_.RestoreLevel();
  warpSelector_.Restore();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.RestoreLevel();
  TakeWarpChanges();
  state_ = State::Waiting;
}

// Goes on without restarting the audio frames and the window, as Listen() would. The detectors get
// Start() instead of Reset(), and the noise estimator is told to keep its level.
void FrontEndGraph::Continue() {
  noiseEstimator_.KeepLevel();
  endpointer_.Start();
  networkDetector_.Start();
  streamSync_.Idle();
  // Or it would seem to have ended. The queues before it are reset when speech begins.
  queues_[static_cast<std::uint8_t>(HostOutput::Features)].Reset();
  state_ = State::Waiting;
}

// Being Idle makes further calls of Run() do nothing. But the queues aren't emptied as in Stop(),
// so Pull() can still fetch what they hold.
void FrontEndGraph::EndAt(std::uint32_t frame) {
  endpointer_.SetBoundaryFrame(frame);
  networkDetector_.SetBoundaryFrame(frame);
  streamSync_.Stop();
  state_ = State::Idle;
}

void FrontEndGraph::Stop() {
  // Without a model the state has to stay Unconfigured, as Idle stands for a graph that has one.
  if (state_ != State::Unconfigured) state_ = State::Idle;
  hasFailed_ = false;
  queues_.ResetAll();
}

void FrontEndGraph::ForgetSpeaker() {
  normaliser_.Forget();
  warpSelector_.Forget();
  noiseEstimator_.Forget();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.Forget();
  levelTracker_.Reset();
  audioFrame_.ClearFilter();
  TakeWarpChanges();
}

void FrontEndGraph::RestartSpeechRun() {
  endpointer_.RestartSpeechRun();
  networkDetector_.RestartSpeechRun();
}

void FrontEndGraph::MarkEnded() {
  // Frames that are still queued get read first: for a consumer a queue has ended only when
  // nothing is left in it.
  for (const HostInput input : {HostInput::Samples, HostInput::SpeechProb, HostInput::FrameInfo}) {
    queues_[static_cast<std::uint8_t>(input)].MarkEnded();
  }
}

// If there are several changes, the last one wins. Relative pitch is told the layout even when
// filterbank_ isn't switching.
void FrontEndGraph::TakeWarpChanges() {
  for (const std::uint32_t layout : warpSelector_.TakeChanges()) {
    if (warpSelector_.isSwitching()) filterbank_.SetLayout(layout);
    if (hasRelativePitch_) relativePitch_.SetSpeakerClass(static_cast<std::uint16_t>(layout));
  }
}

// The buffer has prepared the replay; everything behind it begins anew.
void FrontEndGraph::BeginSpeech(std::uint32_t frame) {
  // A second beginning within the same speech is ignored, or it would restart modules in the
  // middle of their frames.
  if (state_ != State::Waiting) return;
  // The frame that StartAt() gives back, not the one it was asked for, is what the host is told
  // and what the end is counted from.
  firstFrame_ = streamSync_.StartAt(frame);
  queues_.Reset(kSpeechStartQueues[0], kSpeechStartQueues[1]);
  hysteresis_.Restart();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.Restart();
  warpSelector_.Start();
  // Passed on at once, so that the modules behind have the layout before their first frame of this
  // speech.
  TakeWarpChanges();
  deltas_.Restart();
  normaliser_.Start();
  for (FxPosteriorOffsetTransform* const posteriors : {&posteriors_, &networkPosteriors_}) {
    posteriors->Restart();
  }
  network_.Restart();
  decimator_.Restart();
  pitchCandidates_.Restart();
  pitchTracker_.Restart();
  pitchContour_.Restart();
  relativePitch_.Restart();
  state_ = State::InSpeech;
  Report({FrontEndReport::Kind::SpeechStarted, firstFrame_});
}

void FrontEndGraph::React(const SpeechReport& report) {
  using Kind = FrontEndReport::Kind;
  // Comes before the test of the state, since a beginning counts while that is still Waiting.
  if (report.event == SpeechEvent::Begin) {
    BeginSpeech(report.frame);
    return;
  }
  if (state_ != State::InSpeech) return;  // nobody is interested
  switch (report.event) {
    // Dealt with above; it stands here so that the switch names this event, too.
    case SpeechEvent::Begin:
      break;
    case SpeechEvent::Withdrawn:
      TakeBackSpeech();
      Report({Kind::OnsetWithdrawn, report.frame});
      break;
    case SpeechEvent::Confirmed:
      Report({Kind::SpeechConfirmed, report.frame});
      break;
    case SpeechEvent::End:
      // The estimator closes the speech before its reports are read, and the levels go out ahead
      // of EndDecided.
      noiseEstimator_.EndSpeech();
      ReportLevels();
      Report({Kind::EndDecided, report.frame});
      break;
    case SpeechEvent::EndFrame:
      // The buffer is given the frame as counted in the stream, the modules behind it as counted
      // in the speech. With firstFrame_ at 200, an end at 250 becomes 50. An end at 150 becomes 0,
      // where a plain difference would wrap around to a huge number.
      streamSync_.StopBehind(report.frame);
      EndFeaturesBefore(report.frame - std::min(report.frame, firstFrame_));
      Report({Kind::SpeechEnded, report.frame});
      break;
    case SpeechEvent::Silence:
      Report({Kind::Silence, report.frame, report.silence, report.totalSilence});
      break;
    case SpeechEvent::Resumed:
      Report({Kind::SpeechResumed, report.frame});
      break;
    case SpeechEvent::LongestReached:
      Report({Kind::LongestSpeech, report.frame});
      break;
  }
}

void FrontEndGraph::ReportLevels() {
  // Indexed with the estimator's warning, so the order must be that of its enumerators.
  constexpr SignalCondition kConditions[] = {SignalCondition::TooQuiet, SignalCondition::TooNoisy,
                                             SignalCondition::LevelDrop};
  for (const LevelReport& report : noiseEstimator_.reports()) {
    ReportCondition(kConditions[static_cast<std::size_t>(report.warning)], report.frame);
  }
}

// Behind the buffer frames are counted from the beginning of speech.
void FrontEndGraph::EndFeaturesBefore(std::uint32_t frame) noexcept {
  pitchTracker_.EndBefore(frame);
  pitchContour_.EndBefore(frame);
  deltas_.EndBefore(frame);
  posteriors_.EndBefore(frame);
  network_.EndBefore(frame);
  networkPosteriors_.EndBefore(frame);
}

// What a module tells is acted upon before the next one runs.
void FrontEndGraph::RunModule(std::size_t number) {
  // Modules later in the pass already see the result: when a detector reports a beginning,
  // streamSync_ has been given its start frame before it runs.
  modules_[number]->Run();
  if (number == kAudioFrame) {
    for (const AudioReport& report : audioFrame_.reports()) {
      ReportCondition(report.warning == AudioWarning::Saturated ? SignalCondition::Saturated
                                                                : SignalCondition::NoSignal,
                      report.frame);
    }
  } else if (number == kNoiseEstimator) {
    // That one has taken the silence for the noise, too.
    if (noiseEstimator_.hasFoundRoom()) levelTracker_.Reset();
    ReportLevels();
  } else if (number == kLevelTracker) {
    if (const std::optional<GainReport>& report = levelTracker_.report()) {
      if (report->isAtLimit) {
        ReportCondition(SignalCondition::GainAtLimit, report->frame);
      } else {
        Report({FrontEndReport::Kind::GainWanted, report->frame, report->gain});
      }
    }
  } else if (number == kEndpointer) {
    // React() may change state_ with a report, so their order matters: after a Begin the next
    // report of the same pass is no longer ignored.
    for (const SpeechReport& report : endpointer_.reports()) React(report);
  } else if (number == kNetworkDetector) {
    for (const SpeechReport& report : networkDetector_.reports()) React(report);
  } else if (number == kStreamSync) {
    if (streamSync_.TakeEndOfWaiting()) Report({FrontEndReport::Kind::EndedInSilence});
  } else if (number == kWarpSelector) {
    // relativePitch_ comes later in this pass and already works with the new layout, while
    // filterbank_ has run before and uses it from the next pass on.
    TakeWarpChanges();
  }
}

// Tells whether a frame went into a queue, so the host can repeat the call until it gives false.
// Reports are cleared at the beginning, so those of one pass must be fetched before the next.
bool FrontEndGraph::Run() {
  reports_.clear();
  queues_.nbrAppended = 0;
  if (state_ != State::Waiting && state_ != State::InSpeech) return false;
  // A pass that threw leaves queues out of step with each other, so no more are run in this
  // utterance. Stop() clears the flag, also when StartAnew() calls it.
  if (hasFailed_) throw ResourceError("Memory ran out in this utterance");
  // What begins in this pass joins in the next one.
  const bool runsAll = state_ == State::InSpeech;
  // Stays when a module throws: some queues have the frame then, others don't.
  hasFailed_ = true;
  for (const std::uint8_t module : active_) {
    // Modules with numbers above kLastEarlyModule work only during speech; the others run in both
    // states.
    if (runsAll || module <= kLastEarlyModule) RunModule(module);
  }
  hasFailed_ = false;
  return queues_.nbrAppended != 0;
}

// Null when no frame is there or the output is detached. The memory is used again once the queue
// takes more frames, so the data must be read or copied before the next Run().
const std::byte* FrontEndGraph::Pull(HostOutput output) {
  const auto queue = static_cast<std::uint8_t>(output);
  return queues_[queue].Read(FxQueues::kOwnersPlace).data;
}

bool FrontEndGraph::HasEnded(HostOutput output) const {
  // Stays false for samples while SetReadsSamples(false) is in force, because a detached consumer
  // never reaches the end.
  const auto queue = static_cast<std::uint8_t>(output);
  return queues_[queue].HasEnded(FxQueues::kOwnersPlace);
}

void FrontEndGraph::SetReadsSamples(bool reads) noexcept {
  const auto queue = static_cast<std::uint8_t>(HostOutput::Samples);
  // While detached, the owner holds no frames back. Once attached it gets the frames that come
  // from then on, not earlier ones.
  reads ? queues_[queue].Attach(FxQueues::kOwnersPlace)
        : queues_[queue].Detach(FxQueues::kOwnersPlace);
}

// Sessions.

void FrontEndGraph::SaveState(ByteWriter& out) const {
  // ReadState() must read in the same order, since the records don't tell their lengths.
  levelTracker_.SaveState(out);
  noiseEstimator_.SaveState(out, kNoiseEstimator);
  for (std::uint8_t i = 0; i < 3; ++i) {
    noiseEstimators_[i].SaveState(out, static_cast<std::uint8_t>(kNoiseEstimator1 + i));
  }
  warpSelector_.SaveState(out);
  spectrum_.SaveState(out);
  audioFrame_.SaveState(out);
  normaliser_.SaveState(out, kNormaliser);
  // The only one that may be missing, and so the last: records don't say how long they are.
  if (hasRelativePitch_ || relativePitch_.HasLearnt()) relativePitch_.SaveState(out);
}

void FrontEndGraph::LoadState(std::span<const std::byte> data, StreamVersion version) {
  // The data is read straight into the working modules, so their present state is written out
  // first, to be put back if reading fails half-way.
  ByteWriter before;
  SaveState(before);
  try {
    ReadState(data, version);
  } catch (...) {
    // Must not lie below the versions that ReadState() tests for, or the bytes just written would
    // be read in an older form.
    constexpr StreamVersion kNewest = 0x90000;
    ReadState(before.bytes(), kNewest);
    throw;
  }
}

void FrontEndGraph::ReadState(std::span<const std::byte> data, StreamVersion version) {
  ByteReader in(data, "Invalid session data");
  levelTracker_.LoadState(in);
  noiseEstimator_.LoadState(in);
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.LoadState(in);
  // Old sessions have the last one twice.
  if (version < 0x70000) noiseEstimators_[2].LoadState(in);
  // The version decides which form is read. With 0x65000 this gets 3 and the normaliser 4, the
  // last noise estimator has been read twice, and neither an endpointer nor relative pitch is
  // looked for.
  warpSelector_.LoadState(in, version < 0x60100 ? 2 : 3);
  TakeWarpChanges();
  spectrum_.LoadState(in);
  audioFrame_.LoadState(in);
  normaliser_.LoadState(in, version < 0x70000 ? 4 : version < 0x90000 ? 5 : 6);
  // Nothing of this record is kept. Sessions this old have no relative pitch behind it.
  if (version < 0x60000) FxEndpointer::SkipState(in);
  if (version >= 0x80000) relativePitch_.LoadState(in);
}

// Goes further than ForgetSpeaker(): it also resets the spectrum and relative pitch, and calls
// ResetState() on the selector and the normaliser instead of Forget(). The model and state_ stay
// as they are.
void FrontEndGraph::ResetState() {
  levelTracker_.Reset();
  noiseEstimator_.Forget();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.Forget();
  warpSelector_.ResetState();
  TakeWarpChanges();
  spectrum_.ResetState();
  audioFrame_.ClearFilter();
  normaliser_.ResetState();
  relativePitch_.ResetState();
}

}  // namespace tessal
