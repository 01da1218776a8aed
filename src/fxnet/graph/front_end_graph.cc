/*
 * Owns the modules that turn audio into features, joins them by queues and runs those that the
 * chosen outputs need. Configure gives the modules a model, SelectOutputs decides which are
 * active, and Start begins to wait for speech. The host then fills the input queues, calls Run for
 * each pass and fetches results with Pull. While waiting, only the early modules run; when a
 * detector reports a begin, BeginSpeech restarts the later ones and they join from the next pass
 * on.
 */
#include "fxnet/graph/front_end_graph.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "fxnet/graph/front_end_tables.h"
#include "platform/error.h"

namespace tessal {
namespace {

// From which queue a feature comes.
struct FeatureSource {
  std::uint8_t queue;  // 0: there is no such feature
  std::uint8_t elementBytes;
};
// The index is the feature's bit in the mask of SelectOutputs: bit 4 comes from queue 74, with one
// byte per value. Bit 12 has no feature.
constexpr FeatureSource kFeatureSources[FrontEndGraph::kNbrFeatures] = {
    {105, 1}, {98, 1},  {99, 1},  {97, 1},  {74, 1},  {96, 2},  {91, 2},  {91, 2}, {92, 2},
    {93, 2},  {94, 2},  {67, 1},  {0, 0},   {95, 1},  {66, 2},  {64, 4},  {69, 2}, {70, 2},
    {65, 1},  {107, 1}, {105, 1}, {107, 1}, {100, 1}, {101, 1}, {102, 1}, {72, 1}, {73, 4}};
// Position 0 of modules_ is null and stands for the host, under which Pull and HasEnded look up
// their place in a queue.
constexpr std::uint8_t kOwner = 0;
constexpr std::uint8_t kSpeechStartQueues[] = {62, 108};

// Bits({1, 3}) is 2 + 8 = 10.
constexpr std::uint32_t Bits(std::initializer_list<int> bits) {
  std::uint32_t mask = 0;
  for (const int bit : bits) mask |= 1u << bit;
  return mask;
}

FxParams ParamsOf(std::uint8_t module, FxRate rate) noexcept {
  return FxParams(kFrontEndParams, module, rate);
}

}  // namespace

// The number given to ParamsOf is the module's position in modules_, and the wiring, active_ and
// RunModule use the same numbers. A new module must agree in all of them.
FrontEndGraph::FrontEndGraph(FxRate rate, const FxConfigData& data)
    : rate_(rate),
      audioFrame_(ParamsOf(1, rate)),
      window_(ParamsOf(2, rate), data.window),
      spectrum_(ParamsOf(3, rate)),
      filterbank_(ParamsOf(4, rate), FxFilterbank::Outputs::Three),
      noiseEstimator_(ParamsOf(5, rate), FxNoiseEstimator::Role::Main),
      levelTracker_(ParamsOf(6, rate)),
      median_(ParamsOf(7, rate)),
      endpointer_(ParamsOf(8, rate)),
      quantiser_(ParamsOf(9, rate)),
      networkDetector_(ParamsOf(10, rate), data.detector),
      streamSync_(ParamsOf(11, rate)),
      hysteresis_(ParamsOf(12, rate)),
      filterbanks_{{ParamsOf(13, rate), FxFilterbank::Outputs::Two},
                   {ParamsOf(14, rate), FxFilterbank::Outputs::Two},
                   {ParamsOf(15, rate), FxFilterbank::Outputs::Two}},
      noiseEstimators_{{ParamsOf(16, rate), FxNoiseEstimator::Role::Extra},
                       {ParamsOf(17, rate), FxNoiseEstimator::Role::Extra},
                       {ParamsOf(18, rate), FxNoiseEstimator::Role::Extra}},
      codebookMatches_{{ParamsOf(19, rate), data.codebook},
                       {ParamsOf(20, rate), data.codebook},
                       {ParamsOf(21, rate), data.codebook},
                       {ParamsOf(22, rate), data.codebook}},
      cepstra_{FxCepstrum(ParamsOf(23, rate)), FxCepstrum(ParamsOf(24, rate)),
               FxCepstrum(ParamsOf(25, rate)), FxCepstrum(ParamsOf(26, rate))},
      warpSelector_(ParamsOf(27, rate), data.warpSelector),
      deltas_(ParamsOf(28, rate)),
      normaliser_(ParamsOf(29, rate), data.priors),
      transform_(ParamsOf(30, rate)),
      network_(ParamsOf(32, rate)),
      networkTransform_(ParamsOf(33, rate)),
      decimator_(ParamsOf(35, rate)),
      pitchCandidates_(ParamsOf(36, rate)),
      pitchTracker_(ParamsOf(37, rate)),
      pitchContour_(ParamsOf(38, rate)),
      relativePitch_(ParamsOf(39, rate)),
      concat_(23),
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
      queues_(kFrontEndWiring, modules_) {
  queues_.AgreeOnSizes();
  // Nothing reads until SelectOutputs attaches what it needs. A queue without an attached consumer
  // takes no frames.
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
  // Two bytes per sample: a shift of 160 makes frames of 320 bytes. If the size changes, samples
  // still waiting in the queue are dropped.
  queues_[static_cast<std::uint8_t>(HostInput::Samples)].SetFrameSize(2 * samples);
}

// May throw halfway and leave the modules with parts of two models. Configure is the one that
// repairs this.
void FrontEndGraph::Apply(const FxNNDescriptor& model) {
  SetFrameShift(model.frameShift);
  spectrum_.SetNoiseMode(model.noiseMode);
  warpSelector_.SetModel(model.featureKinds, model.warpSelector);
  TakeWarpChanges();
  const std::uint32_t hz = model.samplingFrequency;
  // The frame shift in milliseconds, rounded to nearest: 100 samples at 8000 Hz give (4000 +
  // 100000) / 8000 = 13 for 12.5.
  normaliser_.SetModel((hz / 2 + model.frameShift * 1000) / hz, model.featureKinds);
  for (FxCodebookMatch& match : codebookMatches_) match.Enable(model.codebook);
  // Each looks at what the one before it puts out. LDA and FMMI stand behind the network, if there
  // is one.
  network_.SetModel(model.network, model.networkInput);
  FxLinearTransform& transform = model.network ? networkTransform_ : transform_;
  FxPosteriorOffsetTransform& posteriors = model.network ? networkPosteriors_ : posteriors_;
  // The place that isn't used is cleared explicitly, since an earlier model may have filled it.
  for (FxLinearTransform* const other : {&transform_, &networkTransform_}) {
    other->SetMatrix(other == &transform ? model.lda : nullptr);
  }
  for (FxPosteriorOffsetTransform* const other : {&posteriors_, &networkPosteriors_}) {
    // The offsets are sized by the rows of the LDA matrix, so without LDA they are off even if the
    // model has them.
    const bool isUsed = other == &posteriors && model.lda;
    other->SetModel(isUsed ? model.fmmi : nullptr, isUsed ? model.lda->rows : 0);
  }
}

void FrontEndGraph::Configure(Ref<const FxNNDescriptor> model) {
  try {
    Apply(*model);
  } catch (...) {
    // model_ still holds the previous model, as it is replaced only after success. That model is
    // applied again, or all is released if there was none, and the caller still gets the
    // exception.
    if (model_) {
      Apply(*model_);
    } else {
      ReleaseModel();
    }
    throw;
  }
  model_ = std::move(model);
  state_ = State::Idle;
}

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
  // Dropped only after the modules have let go of the parts they were given.
  model_ = nullptr;
  state_ = State::Unconfigured;
}

// Returns the chosen features by rising bit, in the order in which concat_ is told to join them.
// The previous selection is taken down completely and built anew.
std::vector<FrontEndGraph::Feature> FrontEndGraph::SelectOutputs(std::uint32_t mask,
                                                                 const FeatureOptions& options) {
  // First all that can be refused.
  const auto hasAny = [mask](std::initializer_list<int> bits) { return (mask & Bits(bits)) != 0; };
  const bool usesNetwork = hasAny({26}) || options.usesNetworkDetector;
  for (std::uint32_t bit = 0; bit < kNbrFeatures; ++bit) {
    const bool isThere = kFeatureSources[bit].queue != 0;
    if ((mask >> bit & 1) != 0 && !isThere) throw InternalError(0x7de65082, "No such feature");
  }
  // Tried here so that a refusal comes while the old selection is still whole. It is undone below
  // with the rest and repeated where the modules are chosen.
  if (usesNetwork) networkDetector_.Activate();

  for (FxModule* const module : modules_) {
    if (module != nullptr) module->DetachInputs();
  }
  median_.SetActive(false);
  endpointer_.Deactivate();
  networkDetector_.Deactivate();
  deltas_.SetActive(false);
  normaliser_.SetActive(false);
  warpSelector_.SetActive(false);
  network_.SetActive(false);
  pitchCandidates_.RemoveReaders();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.SetActive(false);

  active_.clear();
  const auto use = [&](std::initializer_list<std::uint8_t> modules) {
    for (const std::uint8_t module : modules) {
      if (modules_[module] == nullptr) continue;
      modules_[module]->AttachInputs();
      active_.push_back(module);
    }
  };
  const bool choosesBands = hasAny({13}) || options.choosesBands;
  const bool hasBandClasses = hasAny({7, 8, 9, 10});
  const bool usesOneInput = warpSelector_.usesOneInput();

  // These run for every selection. One detector is added to them: either module 10, or module 8
  // with the median in front.
  use({1, 2, 3, 4, 5, 6, 11});
  if (usesNetwork) {
    networkDetector_.Activate();
    use({10});
  } else {
    median_.SetActive(true);
    endpointer_.Activate();
    use({7, 8});
  }
  if (hasAny({25}) || usesNetwork) use({9});
  if (choosesBands) {
    warpSelector_.SetActive(true);
    // Entered without use(), which would attach all its inputs. SetInputUsed attaches only those
    // whose chains are chosen below.
    active_.push_back(27);
  }
  // When bands are chosen without class features, exactly one chain feeds the selector: this one
  // through input 2, or, if it uses one input, the first extra chain through input 3. With class
  // features and one input it is this chain that is needed.
  if (hasAny({6, 7, 1, 2, 3, 5, 22, 23, 24}) || (choosesBands && hasBandClasses == usesOneInput)) {
    use({19, 23});
    warpSelector_.SetInputUsed(2, choosesBands);
  }
  // Each feature brings in all that stands before it, so its bit recurs from here on: bit 2 ends
  // up with modules 28 to 31 behind 19 and 23, bit 24 with 28, 29 and 32 to 34.
  if (hasAny({1, 2, 3, 5, 22, 23, 24})) {
    deltas_.SetActive(true);
    use({28});
  }
  if (hasAny({1, 2, 3, 22, 23, 24})) {
    normaliser_.SetActive(true);
    use({29});
  }
  if (hasAny({1, 2})) use({30});
  if (hasAny({2})) use({31});
  if (hasAny({22, 23, 24})) {
    use({32});
    network_.SetActive(true);  // knows which inputs it needs
  }
  if (hasAny({23, 24})) use({33});
  if (hasAny({24})) use({34});
  if (hasAny({4})) use({12});
  const bool usesLayout[] = {hasAny({8}) || (choosesBands && !hasBandClasses && usesOneInput),
                             hasAny({9}), hasAny({10})};
  for (std::uint8_t i = 0; i < 3; ++i) {
    if (!usesLayout[i]) continue;
    noiseEstimators_[i].SetActive(true);
    // One filterbank, noise estimator, codebook match and cepstrum form a chain: i = 1 uses
    // modules 14, 17, 21 and 25.
    use({static_cast<std::uint8_t>(13 + i), static_cast<std::uint8_t>(16 + i),
         static_cast<std::uint8_t>(20 + i), static_cast<std::uint8_t>(24 + i)});
    warpSelector_.SetInputUsed(3 + i, choosesBands);
  }
  // Pitch.
  const bool readsPitch =
      hasAny({22, 23, 24}) && model_ && model_->networkInput && model_->networkInput->format == 2;
  const bool hasTracker = hasAny({0, 20});
  // A network whose input has format 2 reads pitch itself, so the pitch modules are needed even if
  // no pitch feature was asked for.
  hasRelativePitch_ = hasAny({19, 21}) || readsPitch;
  if (hasTracker || hasRelativePitch_) use({35, 36});
  if (hasTracker) {
    pitchCandidates_.AddReader(FxPitchCandidates::Reader::Tracker);
    // Bit 20 without bit 0 is served with placeholders. The contour below does likewise for bit
    // 21, unless bit 19 or the network needs real values.
    pitchTracker_.SetPlaceholders(!hasAny({0}));
    use({37});
  }
  if (hasRelativePitch_) {
    pitchCandidates_.AddReader(FxPitchCandidates::Reader::Contour);
    pitchContour_.SetPlaceholders(!hasAny({19}) && !readsPitch);
    relativePitch_.ResetState();
    use({38, 39});
  }
  // The modules were collected out of order, 27 before 19 for example, while Run goes through the
  // list from front to back.
  std::ranges::sort(active_);

  // Which layouts the bands have.
  if (hasBandClasses) {
    // With class features the four filterbanks keep layouts 0 to 3, and the selector's inputs 2 to
    // 5 serve those classes.
    filterbank_.SetLayout(0);
    warpSelector_.ServeClass(2, 0);
    for (std::size_t i = 0; i < 3; ++i) {
      filterbanks_[i].SetLayout(i + 1);
      warpSelector_.ServeClass(3 + i, i + 1);
    }
    // Moves bits 7 to 10 down to 0 to 3: features 7 and 9 give 5.
    warpSelector_.SetSwitching(false, mask >> 7 & 15);
  } else {
    // Without class features the main filterbank changes its layout with the selector's choice,
    // which TakeWarpChanges passes on. The first extra one stays at layout 0.
    filterbanks_[0].SetLayout(0);
    warpSelector_.ServeClass(3, 0);
    warpSelector_.SetSwitching(true, 0);
  }
  TakeWarpChanges();

  // Nobody must wait for values that the host doesn't give.
  const auto detachAll = [&](std::uint8_t queue) {
    for (const FxWire& wire : kFrontEndConsumers) {
      if (wire.queue == queue && modules_[wire.module] != nullptr) {
        modules_[wire.module]->SetInputAttached(wire.port, false);
      }
    }
  };
  // Must follow the calls of use(), which attach every input of a module, including those from the
  // host.
  if (!options.hasSpeechProb) detachAll(static_cast<std::uint8_t>(HostInput::SpeechProb));
  if (!options.hasFrameInfo) detachAll(static_cast<std::uint8_t>(HostInput::FrameInfo));

  std::vector<Feature> features;
  std::vector<std::size_t> inputs;
  for (std::uint32_t bit = 0; bit < kNbrFeatures; ++bit) {
    if ((mask >> bit & 1) == 0) continue;
    const FeatureSource& source = kFeatureSources[bit];
    // Finds the port at which module 40 reads the queue. This relies on kFrontEndConsumers having
    // such a wire for every queue in kFeatureSources.
    const auto wire = std::ranges::find_if(kFrontEndConsumers, [&](const FxWire& consumer) {
      return consumer.queue == source.queue && consumer.module == 40;
    });
    inputs.push_back(wire->port);
    const std::uint32_t size = queues_[source.queue].frameSize();
    // The features of the network detector are bytes only where it has a network.
    const std::uint32_t elementBytes = bit == 22 ? network_.bytesPerOutput()
                                       : bit == 25 && rate_ != FxRate::Hz16000
                                           ? 2
                                           : source.elementBytes;
    // The frame size divided by the bytes per value gives the number of values: 80 bytes of 2-byte
    // values are 40.
    features.push_back({bit, static_cast<std::uint16_t>(size / elementBytes),
                        static_cast<std::uint16_t>(elementBytes)});
  }
  concat_.Select(inputs);
  // Added behind the sorted list, which stays in order because 40 is the highest number. It thus
  // runs after all modules that fill its inputs.
  active_.push_back(40);
  return features;
}

// Settings.

void FrontEndGraph::SetEndpointing(const EndpointSettings& settings) {
  // Both detectors are told, whichever is active, so the settings don't depend on the selection.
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

void FrontEndGraph::Start() {
  // Checked before anything else restarts, so a refusal leaves state_ and the other modules as
  // they were.
  if (!normaliser_.PrepareStart()) throw DataError("Unknown kind of features");
  audioFrame_.Restart();
  streamSync_.BeginRecording();
  warpSelector_.PrepareStart();
  window_.Restart();
  spectrum_.Restart();
  noiseEstimator_.Restart();
  quantiser_.Restart();
  endpointer_.Reset();
  networkDetector_.Reset();
  streamSync_.Idle();
  TakeWarpChanges();
  state_ = State::Waiting;
}

void FrontEndGraph::StartAnew() {
  // Start doesn't empty the queues or clear a failure; Stop does, and so has to come between.
  normaliser_.RestoreLevel();
  Stop();
  Start();
}

void FrontEndGraph::Continue() {
  noiseEstimator_.KeepLevel();
  endpointer_.Start();
  networkDetector_.Start();
  streamSync_.Idle();
  // Only the output is emptied. Samples already queued stay and are heard as the beginning of what
  // follows, in contrast to StartAnew.
  queues_[static_cast<std::uint8_t>(HostOutput::Features)].Reset();
  state_ = State::Waiting;
}

void FrontEndGraph::EndAt(std::uint32_t frame) {
  endpointer_.SetBoundaryFrame(frame);
  networkDetector_.SetBoundaryFrame(frame);
  streamSync_.Stop();
  // From here on Run does nothing until Start or Continue.
  state_ = State::Idle;
}

void FrontEndGraph::Stop() {
  if (state_ != State::Unconfigured) state_ = State::Idle;
  // After a failed pass this is the only way out: until Stop clears the flag, Run throws in each
  // utterance, even after a new Start.
  hasFailed_ = false;
  queues_.ResetAll();
}

void FrontEndGraph::ForgetSpeaker() {
  normaliser_.Forget();
  warpSelector_.Forget();
  noiseEstimator_.ForgetLevel();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.ForgetLevel();
  levelTracker_.Reset();
  audioFrame_.ClearFilter();
  TakeWarpChanges();
}

void FrontEndGraph::RestartSpeechRun() {
  endpointer_.RestartSpeechRun();
  networkDetector_.RestartSpeechRun();
}

void FrontEndGraph::MarkEnded() {
  // All three inputs end together, so that no module goes on waiting for one of them.
  for (const HostInput input : {HostInput::Samples, HostInput::SpeechProb, HostInput::FrameInfo}) {
    queues_[static_cast<std::uint8_t>(input)].MarkEnded();
  }
}

// Passes a new choice of the warp selector on to the modules that depend on it. Whatever may
// change that choice must call this afterwards, or the filterbank and the pitch would keep the old
// one. If several changes are waiting, the last one stays.
void FrontEndGraph::TakeWarpChanges() {
  for (const std::uint32_t layout : warpSelector_.TakeChanges()) {
    if (warpSelector_.isSwitching()) filterbank_.SetLayout(layout);
    relativePitch_.SetSpeakerClass(static_cast<std::uint16_t>(layout));
  }
}

// The buffer has prepared the replay; everything behind it begins anew.
void FrontEndGraph::BeginSpeech(std::uint32_t frame) {
  if (state_ != State::Waiting) return;
  // The frame that StartAt returns, not the one reported, becomes frame 0 for the modules behind
  // the buffer. The queues are reset next so that their own count starts at 0 too.
  firstFrame_ = streamSync_.StartAt(frame);
  queues_.Reset(kSpeechStartQueues[0], kSpeechStartQueues[1]);
  hysteresis_.Restart();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.Restart();
  warpSelector_.Start();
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
  TakeWarpChanges();
  state_ = State::InSpeech;
  Report({FrontEndReport::Kind::SpeechStarted, firstFrame_});
}

void FrontEndGraph::React(const SpeechReport& report) {
  using Kind = FrontEndReport::Kind;
  // Handled apart because it is the one event that counts while waiting. The others mean something
  // only during speech.
  if (report.event == SpeechEvent::Begin) {
    BeginSpeech(report.frame);
    return;
  }
  if (state_ != State::InSpeech) return;  // nobody is interested
  switch (report.event) {
    case SpeechEvent::Begin:
      break;
    case SpeechEvent::Withdrawn:
      // The onset was false: the levels and the warp choice go back to what they were, and waiting
      // resumes. What the later modules have left in their queues is cleared at the next begin.
      streamSync_.Idle();
      normaliser_.RestoreLevel();
      warpSelector_.Restore();
      for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.RestoreLevel();
      TakeWarpChanges();
      state_ = State::Waiting;
      Report({Kind::OnsetWithdrawn, report.frame});
      break;
    case SpeechEvent::Confirmed:
      Report({Kind::SpeechConfirmed, report.frame});
      break;
    case SpeechEvent::End:
      // The noise estimator has had its turn in this pass, so the levels are reported here as
      // well.
      noiseEstimator_.EndSpeech();
      ReportLevels();
      Report({Kind::EndDecided, report.frame});
      break;
    case SpeechEvent::EndFrame:
      streamSync_.StopBehind(report.frame);
      // Converts to the count behind the buffer: with speech from frame 100, an end at 120 becomes
      // 20. An end before the first frame gives 0 instead of wrapping around. The state stays
      // InSpeech, so that the later modules can still work off what is queued.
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
  constexpr SignalCondition kConditions[] = {SignalCondition::TooQuiet, SignalCondition::TooNoisy,
                                             SignalCondition::LevelDrop};
  for (const LevelReport& report : noiseEstimator_.reports()) {
    // The warning's value is the index, so kConditions must keep the order of that enumeration.
    ReportCondition(kConditions[static_cast<std::size_t>(report.warning)], report.frame);
  }
}

// Behind the buffer frames are counted from the begin of speech.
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
  // Since reports are handled at once, a detector may change state_ in the middle of a pass. Run
  // has fixed beforehand which modules take part.
  modules_[number]->Run();
  if (number == 1) {
    for (const AudioReport& report : audioFrame_.reports()) {
      ReportCondition(report.warning == AudioWarning::Saturated ? SignalCondition::Saturated
                                                                : SignalCondition::NoSignal,
                      report.frame);
    }
  } else if (number == 5) {
    ReportLevels();
  } else if (number == 6) {
    if (const std::optional<GainReport>& report = levelTracker_.report()) {
      if (report->isAtLimit) {
        ReportCondition(SignalCondition::GainAtLimit, report->frame);
      } else {
        Report({FrontEndReport::Kind::GainWanted, report->frame, report->gain});
      }
    }
  } else if (number == 8) {
    for (const SpeechReport& report : endpointer_.reports()) React(report);
  } else if (number == 10) {
    for (const SpeechReport& report : networkDetector_.reports()) React(report);
  } else if (number == 11) {
    if (streamSync_.TakeEndOfWaiting()) Report({FrontEndReport::Kind::EndedInSilence});
  } else if (number == 27) {
    TakeWarpChanges();
  }
}

bool FrontEndGraph::Run() {
  // Reports last for one pass, so the host must read them before it calls Run again.
  reports_.clear();
  queues_.nbrAppended = 0;
  if (state_ != State::Waiting && state_ != State::InSpeech) return false;
  if (hasFailed_) throw ResourceError("Memory ran out in this utterance");
  // What begins in this pass joins in the next one.
  const bool runsAll = state_ == State::InSpeech;
  // Stays set if a module throws, since the queues may then hold half a pass. Later passes are
  // refused until Stop.
  hasFailed_ = true;
  for (const std::uint8_t module : active_) {
    // If speech is withdrawn during a pass, the later modules still finish that pass and rest from
    // the next one on.
    if (runsAll || module <= kLastEarlyModule) RunModule(module);
  }
  hasFailed_ = false;
  // True if any queue took a frame, which tells the host that another pass may find work.
  return queues_.nbrAppended != 0;
}

const std::byte* FrontEndGraph::Pull(HostOutput output) {
  const auto queue = static_cast<std::uint8_t>(output);
  // Frees the frame returned last time, so a pointer from one Pull must not be used after the next
  // Pull of the same output.
  queues_[queue].Trim();
  return queues_[queue].Read(queues_.ConsumerOf(queue, kOwner)).data;
}

bool FrontEndGraph::HasEnded(HostOutput output) const {
  const auto queue = static_cast<std::uint8_t>(output);
  return queues_[queue].HasEnded(queues_.ConsumerOf(queue, kOwner));
}

void FrontEndGraph::SetReadsSamples(bool reads) noexcept {
  const auto queue = static_cast<std::uint8_t>(HostOutput::Samples);
  const std::uint32_t consumer = queues_.ConsumerOf(queue, kOwner);
  // Attaching starts behind the samples already queued. While detached, the host neither gets
  // samples nor holds back their release.
  reads ? queues_[queue].Attach(consumer) : queues_[queue].Detach(consumer);
}

// Sessions.

void FrontEndGraph::SaveState(ByteWriter& out) const {
  // The order is the format: ReadState must read in the same one.
  levelTracker_.SaveState(out);
  noiseEstimator_.SaveState(out);
  for (const FxNoiseEstimator& estimator : noiseEstimators_) estimator.SaveState(out);
  warpSelector_.SaveState(out);
  spectrum_.SaveState(out);
  audioFrame_.SaveState(out);
  normaliser_.SaveState(out);
  // Nothing in the data tells whether this part is there, so loading needs a selection that agrees
  // on relative pitch.
  if (hasRelativePitch_) relativePitch_.SaveState(out);
}

void FrontEndGraph::LoadState(std::span<const std::byte> data, StreamVersion version) {
  // Loading changes one module after another and may fail at any of them. The state from before is
  // kept as bytes and read back in that case.
  ByteWriter before;
  SaveState(before);
  try {
    ReadState(data, version);
  } catch (...) {
    // Must not lie below any version that ReadState compares with, or the bytes just written by
    // SaveState would be read in an older format.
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
  warpSelector_.LoadState(in, version < 0x60100 ? 2 : 3);
  spectrum_.LoadState(in);
  audioFrame_.LoadState(in);
  // Each version has its own layout: 0x80000 gives 5 here and has relative pitch, 0x65000 gives 4
  // and has none.
  normaliser_.LoadState(in, version < 0x70000 ? 4 : version < 0x90000 ? 5 : 6);
  // The oldest sessions hold a state of the endpointer at this point. It is passed over to keep
  // the reader in step.
  if (version < 0x60000) FxEndpointer::SkipState(in);
  if (version >= 0x80000 && hasRelativePitch_) relativePitch_.LoadState(in);
  TakeWarpChanges();
}

// Goes further than ForgetSpeaker: it also resets the spectrum and the relative pitch. Like that
// method, it leaves the queues and state_ alone.
void FrontEndGraph::ResetState() {
  levelTracker_.Reset();
  noiseEstimator_.ForgetLevel();
  for (FxNoiseEstimator& estimator : noiseEstimators_) estimator.ForgetLevel();
  warpSelector_.ResetState();
  spectrum_.ResetState();
  audioFrame_.ClearFilter();
  normaliser_.ResetState();
  relativePitch_.ResetState();
  TakeWarpChanges();
}

}  // namespace tessal
