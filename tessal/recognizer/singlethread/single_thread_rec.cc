/*
 * Runs recognisers for many grammars behind one object. Audio goes from source_ through fx_ and
 * gate_ to writer_, which shares a buffer with reader_; from there it goes through tap_ to the
 * recognisers. Grammars with the same model share a recogniser, kept in a Record, and the front
 * end is set to sections that suit all models. flags_ says what is loaded and running, and the
 * public methods check it before they act. Whatever changes contexts_ must call UpdateFlags, and
 * ConfigureFrontEnd where the models may have changed.
 */
#include "tessal/recognizer/singlethread/single_thread_rec.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/result/user_word_result.h"

namespace tessal {

namespace {

// Returns its argument, so that the check can stand in the constructor's initialiser list.
const SingleThreadRec::Setup& Check(const SingleThreadRec::Setup& setup) {
  if (setup.services == nullptr) throw ArgError("services : There are no searches");
  if (setup.tables == nullptr) throw ArgError("tables : The front end has no tables");
  return setup;
}

}  // namespace

SingleThreadRec::SingleThreadRec(const Setup& setup)
    : setup_(Check(setup)),
      fx_(setup.tables, setup.frontEnd),
      gate_(*setup.services, setup.tables),
      defaults_(*setup.services) {
  fx_.SetConsumer(gate_);
  source_.SetConsumer(fx_);
  reader_.SetConsumer(tap_);
  tap_.SetConsumer(readingSplitter_);
  gate_.SetConsumer(liveSplitter_);
  // No recogniser exists yet, so endConsumer_ takes the place that Attach later gives to the first
  // one with a model.
  readingSplitter_.AddConsumer(endConsumer_);
  liveSplitter_.AddConsumer(writer_);
}

// Goes on when a step fails, since each has a Try of its own. The result consumer goes first,
// while the recognisers that report to it still exist; then the grammars, and last the links of
// the chain and the shared memory.
SingleThreadRec::~SingleThreadRec() {
  FirstFailure ignored;
  if (consumer_) ignored.Try([&] { ReleaseResultConsumer(); });
  UnloadFrom(0);
  if (gateContext_) ignored.Try([&] { gate_.RemoveCtx(); });
  ignored.Try([&] { tap_.ReleaseConsumer(); });
  ignored.Try([&] { gate_.ReleaseConsumer(); });
  ignored.Try([&] { readingSplitter_.RemoveAllConsumers(); });
  ignored.Try([&] { liveSplitter_.RemoveAllConsumers(); });
  ignored.Try([&] { reader_.RemoveSharedMemory(); });
  ignored.Try([&] { writer_.RemoveSharedMemory(); });
  ignored.Try([&] { reader_.ReleaseConsumer(); });
  ignored.Try([&] { source_.ReleaseConsumer(); });
  ignored.Try([&] { fx_.ReleaseConsumer(); });
}

void SingleThreadRec::Require(bool holds, const char* message) const {
  if (!holds) throw StateError(flags_, message);
}

void SingleThreadRec::SetLogger(EventLogger* logger) {
  RequireIdle();
  // Recognisers that are created later get it from here.
  logger_ = logger;
  source_.SetLogger(logger);
  fx_.SetLogger(logger);
  gate_.SetGateLogger(logger);
  reader_.SetLogger(logger);
  tap_.SetLogger(logger);
  for (const auto& record : records_) record->recognizer->SetLogger(logger);
}

// The chain.

// The reader always needs somebody who ends the utterance. Plugins don't: however early they
// answer, what is still said belongs to the same one.
void SingleThreadRec::Attach(Record& record) {
  // Asked before CreateRecord puts the record into the list, so it doesn't count itself. Detach
  // runs while the record is still listed and has to leave it out by its address.
  const bool isFirst = std::ranges::none_of(records_, [](const auto& r) { return r->model; });
  SplitterOf(record.isLive).AddConsumer(*record.recognizer);
  if (record.model != nullptr && isFirst) readingSplitter_.RemoveConsumer(endConsumer_);
}

void SingleThreadRec::Detach(Record& record) {
  SplitterOf(record.isLive).RemoveConsumer(*record.recognizer);
  const bool hasOthers = std::ranges::any_of(
      records_, [&](const auto& other) { return other.get() != &record && other->model; });
  if (record.model != nullptr && !hasOthers) readingSplitter_.AddConsumer(endConsumer_);
}

// Gives writer and reader a common buffer that only grows. For 4098 bytes it takes 4098 / 4 + 1 =
// 1025 words, which are 4100 bytes: the added word makes up for the division rounding down.
void SingleThreadRec::UpdateBuffer() {
  const std::uint64_t bytes = writer_.GetRequiredMemorySize(setup_.bufferMs);
  if (bytes <= buffer_.size() * sizeof buffer_[0]) return;
  // Allocated before the old memory is taken away, so running out of memory here leaves the chain
  // as it was.
  std::vector<std::uint32_t> larger(bytes / sizeof buffer_[0] + 1);
  reader_.RemoveSharedMemory();
  writer_.RemoveSharedMemory();
  buffer_ = std::move(larger);
  const std::span<std::byte> memory = std::as_writable_bytes(std::span(buffer_));
  try {
    writer_.SetSharedMemory(memory.data(), memory.size());
    reader_.SetSharedMemory(memory.data(), memory.size());
  } catch (...) {
    FirstFailure ignored;
    ignored.Try([&] { writer_.RemoveSharedMemory(); });
    buffer_.clear();  // the next run begins with a new one
    throw;
  }
}

void SingleThreadRec::SetAudioType(const AudioType& type) {
  RequireIdle();
  if (!type.IsSampleStream()) throw ArgError("hAudioType needs to be of type 'Samples'!");
  // The source may refuse the type; then type_ and the flag keep what they had.
  source_.SetAudioType(type);
  type_ = type;
  Set(kStrHasAudioType, true);
}

// Parameters.

std::vector<IConfig*> SingleThreadRec::GetParts() const {
  auto& self = const_cast<SingleThreadRec&>(*this);
  // The order decides who answers a read. defaults_ stands before the recognisers, so their
  // parameters can be read and set while no grammar is loaded, and CreateRecord copies the values
  // from there.
  std::vector<IConfig*> parts = {&self.source_, &self.fx_,     &self.gate_,
                                 &self.writer_, &self.reader_, &self.defaults_.Config()};
  for (const auto& record : records_) parts.push_back(&record->recognizer->Config());
  return parts;
}

void SingleThreadRec::OnParamSet(ParamId id, ParamValue value) {
  if (id == kFxContinuous) {
    // Then frames say whether speech goes on, and the reader listens to that.
    reader_.SetParam(kReaderKeepsHistory, value != 0 ? 1 : 0);
  }
}

// Features.

Ref<FxNNSections> SingleThreadRec::GetCommonSections() {
  Ref<FxNNSections> common;
  const auto add = [&common](const AcMod* model) {
    if (model == nullptr) return;
    if (!common) {
      // A copy, because Merge changes it and the model must keep its own sections. The result is
      // null when neither the gate nor a recogniser has a model.
      common = model->CreateFxNNSectionsCopy();
    } else if (!common->Merge(model->BorrowFxNNSections())) {
      throw InconsistentError("Contexts are not compatible.");
    }
  };
  if (gateContext_) add(gateContext_->BorrowAcMod());
  for (const auto& record : records_) add(record->model);
  return common;
}

void SingleThreadRec::ConfigureFrontEnd() {
  // Sections set by the host take precedence over what the grammars want. Without either, the
  // front end keeps its last configuration.
  if (hostSections_) return;
  if (const Ref<FxNNSections> sections = GetCommonSections()) fx_.SetFxConfig(*sections);
}

void SingleThreadRec::SetFrontEndSections(Ref<FxNNSections> sections) {
  RequireIdle();
  Require(sections || Has(kStrHasHostSections), "No sections were set");
  // Null takes the host's sections back: the front end returns to those of the grammars, or to
  // none. The members change only after the front end has accepted, so a throw leaves the old
  // state.
  if (const Ref<FxNNSections> wanted = sections ? sections : GetCommonSections()) {
    fx_.SetFxConfig(*wanted);
  } else {
    fx_.ReleaseFxConfig();
  }
  hostSections_ = std::move(sections);
  Set(kStrHasHostSections, hostSections_ != nullptr);
}

// Grammars.

SingleThreadRec::Record* SingleThreadRec::FindRecord(const AcMod* model, bool isLive) noexcept {
  for (const auto& record : records_) {
    // Plugins have no model and are all found under null; isLive then tells those that were added
    // from those that came by polling.
    if (record->model == model && record->isLive == isLive) return record.get();
  }
  return nullptr;
}

SingleThreadRec::Record& SingleThreadRec::CreateRecord(AcMod* model, bool isLive) {
  auto record = std::make_unique<Record>();
  record->recognizer = std::make_unique<RecPlusBackendFX>(*setup_.services, setup_.tables);
  record->model = model;
  record->isLive = isLive;
  RecPlusBackendFX& recognizer = *record->recognizer;
  recognizer.SetLogger(logger_);
  IConfig& defaults = defaults_.Config();
  for (const ParamId id : defaults.ListAllParams()) {
    // Brings a new recogniser up to what was set before it existed, as far as it knows the
    // parameters.
    if (recognizer.Config().HasParam(id)) recognizer.Config().SetParam(id, defaults.GetParam(id));
  }
  if (consumer_) recognizer.SetResultConsumer(relay_);
  // Makes sure that push_back can't fail after Attach, which would leave the splitter with a
  // recogniser that is about to be destroyed.
  records_.reserve(records_.size() + 1);
  Attach(*record);
  records_.push_back(std::move(record));
  return *records_.back();
}

void SingleThreadRec::DeleteRecord(Record& record) {
  // The splitter must let go of the recogniser before erasing the record destroys it.
  Detach(record);
  if (consumer_) record.recognizer->ReleaseResultConsumer();
  std::erase_if(records_, [&record](const auto& other) { return other.get() == &record; });
}

void SingleThreadRec::Load(Ref<ICtx> context, bool isPolled) {
  AcMod* const model = context->BorrowAcMod();
  // A plugin that was added is live; one that came by polling isn't, and neither is a grammar with
  // a model.
  const bool isLive = model == nullptr && !isPolled;
  // Room is made first, so that nothing can fail between AddCtx and the entry in the list.
  contexts_.reserve(contexts_.size() + 1);
  Record* const known = FindRecord(model, isLive);
  Record& record = known != nullptr ? *known : CreateRecord(model, isLive);
  try {
    record.recognizer->AddCtx(context);
  } catch (...) {
    // Only a record made for this grammar goes; a known one still serves others.
    if (known == nullptr) DeleteRecord(record);
    throw;
  }
  contexts_.push_back({std::move(context), &record, isPolled});
  UpdateFlags();
}

void SingleThreadRec::Unload(const Loaded& loaded) {
  loaded.record->recognizer->RemoveCtx(*loaded.context);
  if (loaded.record->recognizer->GetNbrCtx() == 0) DeleteRecord(*loaded.record);
}

void SingleThreadRec::UnloadFrom(std::size_t first) noexcept {
  FirstFailure ignored;
  while (contexts_.size() > first) {
    const Loaded loaded = contexts_.back();
    // Removed from the list before unloading, so the loop ends even if Unload throws. The copy
    // keeps the context alive until then.
    contexts_.pop_back();
    ignored.Try([&] { Unload(loaded); });
  }
  UpdateFlags();
}

// Works the flags out anew from the whole list. A polled plugin sets kStrHasContexts and
// kStrHasPolledPlugins, but not kStrHasPlugins.
void SingleThreadRec::UpdateFlags() {
  const auto hasAny = [this](auto condition) { return std::ranges::any_of(contexts_, condition); };
  const auto isPlugin = [](const Loaded& loaded) {
    return loaded.context->BorrowAcMod() == nullptr;
  };
  Set(kStrHasContexts, !contexts_.empty());
  Set(kStrHasModelContexts, hasAny([&](const Loaded& loaded) { return !isPlugin(loaded); }));
  Set(kStrHasPlugins,
      hasAny([&](const Loaded& loaded) { return isPlugin(loaded) && !loaded.isPolled; }));
  Set(kStrHasPolledPlugins,
      hasAny([&](const Loaded& loaded) { return isPlugin(loaded) && loaded.isPolled; }));
}

bool SingleThreadRec::HasUserWords() const {
  return std::ranges::any_of(
      contexts_, [](const Loaded& loaded) { return loaded.context->GetKind() == CTXKIND_USW; });
}

void SingleThreadRec::AddCtx(Ref<ICtx> context) {
  RequireIdle();
  if (!context) throw ArgError("hCtx : There is no context");
  const bool isPlugin = context->BorrowAcMod() == nullptr;
  Require(!isPlugin || !Has(kStrHasPolledPlugins), "Plugins came by polling");
  Load(std::move(context), false);
  try {
    ConfigureFrontEnd();
  } catch (...) {
    // The grammar is loaded but its sections don't fit, so it is taken out again. The copy keeps
    // the context alive while RemoveCtx erases its entry, and the caller gets the first exception.
    const Loaded loaded = contexts_.back();
    FirstFailure ignored;
    ignored.Try([&] { RemoveCtx(*loaded.context); });
    throw;
  }
}

bool SingleThreadRec::CheckCtx(ICtx& context) {
  AcMod* const model = context.BorrowAcMod();
  // A recogniser that would take the grammar can judge it best. Otherwise the sections must merge
  // and the context itself must be usable.
  if (Record* const record = FindRecord(model, model == nullptr)) {
    return record->recognizer->CheckCtx(context);
  }
  if (model != nullptr) {
    // Merging changes the sections; these are only for the question.
    const Ref<FxNNSections> common = GetCommonSections();
    if (common && !common->Merge(model->BorrowFxNNSections())) return false;
  }
  return context.IsUsable();
}

void SingleThreadRec::RemoveCtx(ICtx& context) {
  RequireIdle();
  RequireGrammar();
  const auto found = std::ranges::find_if(
      contexts_, [&](const Loaded& loaded) { return loaded.context.get() == &context; });
  if (found == contexts_.end()) throw ArgError("hCtx : The context isn't loaded here");
  const Loaded loaded = *found;
  Unload(loaded);
  contexts_.erase(found);
  UpdateFlags();
  // With one model fewer, the front end may need fewer sections.
  ConfigureFrontEnd();
}

std::uint32_t SingleThreadRec::GetNbrCtx() const {
  return static_cast<std::uint32_t>(contexts_.size());
}

Ref<FxNNSections> SingleThreadRec::CheckCtxCompatibility() {
  Require(Has(kStrHasModelContexts | kStrHasGateContext), "No grammar with a model was added");
  return GetCommonSections();
}

const FrameArray* SingleThreadRec::BorrowFeatureBuffer() const {
  throw NotSupportedError("SingleThreadRec does not support IRecognizer_BorrowFeatureBuffer");
}

// Results.

Ref<IResult> SingleThreadRec::FetchResult() {
  Require(Has(kStrHasResult), "No result is ready");
  // A null source also gives null here, so both cases end in the same error.
  auto* const recognizer = dynamic_cast<IRecognizer*>(resultSource_);
  if (recognizer == nullptr) throw InternalError(0x7d10000a, "Nobody has the result");
  Ref<IResult> result = recognizer->FetchResult();
  if (!wordAudio_.empty()) {
    if (UserWordResult* const word = result->As<UserWordResult>()) {
      word->SetAudio(wordAudio_, type_.GetSamplingFrequency());
    }
  }
  return result;
}

void SingleThreadRec::ReturnResult(NBestResult* result, std::size_t hypothesis) {
  Require(Has(kStrHasResult), "No result is ready");
  if (result == nullptr) {
    // Null goes to all recognisers except those that are adapting; a real result goes only to the
    // one that has its model.
    for (const auto& record : records_) {
      if (record->recognizer->GetState() != RECSTATE_ADAPTING) {
        record->recognizer->ReturnResult(nullptr, 0);
      }
    }
    return;
  }
  ICtx* const context = result->BorrowCtx();
  Record* const record = context != nullptr ? FindRecord(context->BorrowAcMod(), false) : nullptr;
  if (record == nullptr) throw ArgError("hNBestResult : Its context isn't loaded here");
  record->recognizer->ReturnResult(result, hypothesis);
}

void SingleThreadRec::SetUtteranceFlag() {
  RequireGrammar();
  Require(Has(kStrIsProcessing) && !Has(kStrIsArmed | kStrHasGateResult), "No search is running");
  // If the event belongs to utterance 3 and tap_ has already counted 4, only the 3 is noted and
  // the recognisers aren't told, so the fourth is still heard.
  enoughOf_ = eventUtterance_;
  // With the last event of an utterance the next one may have begun, which goes on.
  if (eventUtterance_ != tap_.GetNbrUtterances()) return;
  for (const auto& record : records_) {
    const std::uint32_t state = record->recognizer->GetState();
    if (state != RECSTATE_READY && state != RECSTATE_OPEN) record->recognizer->SetUtteranceFlag();
  }
}

void SingleThreadRec::SetResultConsumer(IResultConsumer& consumer) {
  RequireIdle();
  if (consumer_) {
    throw InconsistentError("The ResultProducer already has a set ResultConsumer");
  }
  consumer.Attach();
  consumer_.Set(consumer);
  // The gate and the recognisers report to relay_, not to the host's consumer. CreateRecord does
  // the same for those that come later.
  gate_.Results().SetResultConsumer(relay_);
  for (const auto& record : records_) record->recognizer->SetResultConsumer(relay_);
}

void SingleThreadRec::ReleaseResultConsumer() {
  RequireIdle();
  if (!consumer_) {
    throw InconsistentError("The ResultProducer does not have a set ResultConsumer to release");
  }
  // Checked before anything is released, so a call from within the consumer changes nothing.
  Require(!consumer_.IsBeingCalled(), "The result consumer is being called");
  gate_.Results().ReleaseResultConsumer();
  for (const auto& record : records_) record->recognizer->ReleaseResultConsumer();
  consumer_.Take().Release();
}

// A run may have announced itself before any recogniser began.
void SingleThreadRec::ResultRelay::BeginResults() {
  Host()->BeginResults();
  // Closes the announcement that was left open, and clears the mark so that this happens once.
  if (std::exchange(owner_.isAnnounced_, false)) Host()->EndResults();
}

void SingleThreadRec::AnnounceUtterances() {
  if (!consumer_) return;
  // One empty pair for each recogniser, so the consumer gets as many as there are records.
  for (std::size_t i = 0; i < records_.size(); ++i) {
    consumer_->BeginResults();
    consumer_->EndResults();
  }
}

// The gate.

void SingleThreadRec::GateControl::SetCtx(Ref<ICtx> context) {
  owner_.RequireIdle();
  owner_.Require(!owner_.gateContext_, "The gate has a grammar");
  owner_.gate_.SetCtx(context);
  owner_.gateContext_ = std::move(context);
  owner_.Set(kStrHasGateContext, true);
  try {
    owner_.ConfigureFrontEnd();
  } catch (...) {
    // RemoveCtx also clears the flag and configures the front end for the grammars that remain.
    FirstFailure ignored;
    ignored.Try([&] { RemoveCtx(); });
    throw;
  }
}

void SingleThreadRec::GateControl::RemoveCtx() {
  owner_.RequireIdle();
  owner_.Require(owner_.Has(kStrHasGateContext), "The gate has no grammar");
  owner_.gate_.RemoveCtx();
  owner_.gateContext_ = nullptr;
  // Without a grammar the gate can't stay armed, so both flags go together.
  owner_.Set(kStrHasGateContext | kStrIsArmed, false);
  owner_.ConfigureFrontEnd();
}

Ref<IResult> SingleThreadRec::GateControl::FetchResult() {
  owner_.Require(owner_.Has(kStrHasGateResult), "No result is ready");
  return owner_.gate_.FetchResult();
}

void SingleThreadRec::GateControl::Arm() {
  owner_.RequireIdle();
  owner_.Require(owner_.Has(kStrHasGateContext), "The gate has no grammar");
  owner_.gate_.Arm();
  owner_.Set(kStrIsArmed, true);
}

// Unlike Arm, this doesn't ask for an idle recogniser, only for a gate result and a gate that
// isn't armed already.
void SingleThreadRec::GateControl::Rearm() {
  owner_.Require(owner_.Has(kStrHasGateResult) && !owner_.Has(kStrIsArmed), "No result is ready");
  owner_.gate_.Rearm();
  owner_.Set(kStrIsArmed, true);
}

}  // namespace tessal
