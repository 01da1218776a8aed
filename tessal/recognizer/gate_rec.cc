#include "tessal/recognizer/gate_rec.h"

#include <algorithm>
#include <string_view>

#include "tessal/audio/frontend/front_end_params.h"
#include "tessal/context/fst_ctx_params.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/result/n_best_result.h"

namespace tessal {
namespace {

constexpr std::pair<ParamId, ParamId> kParams[] = {
    {GATE_PARAM_EXTRAEVENT, ZR_REC_PARAM_EXTRAEVENT_ENABLE},
    {GATE_PARAM_UNITOFFSET, REC_PARAM_DISTCALC_UNITOFFSET},
    {GATE_PARAM_LIMIT, REC_PARAM_DISTCALC_LIMIT},
    {GATE_PARAM_BATCHSIZE_ONE, REC_PRIVPARAM_BATCHSIZE_ONE}};

constexpr EventId kGateContextRefused = 0xa1bde349;
constexpr std::string_view kTags[] = {"#WUW", "#GC", "#GCSTOP"};
constexpr std::string_view kAnythingBehind = "<...>";
// Every command lasts longer. The front end calls others who talk in the background silence, but
// only after 180 ms.
constexpr std::uint32_t kShortestCommandMs = 200;

bool IsTag(const NBestItem& item, std::string_view tag) {
  return item.kind != ItemKind::Word && item.text && item.text->ends_with(tag);
}

// The best hypothesis. Silence behind the phrase scores the same whether the grammar names it or
// not: of equal ones the gate wants the one that doesn't. The consumer would take that silence for
// an utterance of its own, and miss a command that comes later. Noise may sound a little more like
// speech than like a pause, but not by as much as a word costs.
const NBestHypothesis& FindBest(const NBestResult& result) {
  const NBestHypothesis* best = &result.BorrowHypothesis(0);
  for (std::size_t n = 1; n < result.GetNbrHypotheses(); ++n) {
    const NBestHypothesis& other = result.BorrowHypothesis(n);
    if (other.score + other.lmScore != best->score + best->lmScore) break;
    if (other.items.size() < best->items.size()) best = &other;
  }
  return *best;
}

}  // namespace

GateRec::GateRec(ISearchServices& services, Ref<RandomReader> tables, bool reportsMarkers)
    : ChainBlock("GateRec"),
      ConfigObject(std::pmr::new_delete_resource()),
      inner_(services, std::move(tables)),
      reportsMarkers_(reportsMarkers) {
  for (const auto& [mine, inner] : kParams) {
    params_.AddPublicParam(mine, inner_.Config().GetParam(inner), ParameterCheck_NoCheck);
  }
  inner_.KeepInputFrames();
  node_.AddLink(inner_.BorrowProcessingNode(), ProcessingNode::Link::Contains);
}

GateRec::~GateRec() {
  FirstFailure ignored;
  if (isRunning_) ignored.Try([&] { Stop(); });
  if (context_) ignored.Try([&] { RemoveCtx(); });
}

void GateRec::SetGateLogger(EventLogger* logger) noexcept {
  SetLogger(logger);
  inner_.SetLogger(logger);
}

// The inner recogniser checks the value; when it refuses, the gate's goes back, too.
void GateRec::OnParamSet(ParamId id) {
  const auto* const found = std::ranges::find(kParams, id, &std::pair<ParamId, ParamId>::first);
  inner_.Config().SetParam(found->second, params_.GetParam(id));
}

std::uint32_t GateRec::GetState() const noexcept {
  return (isOpen_ ? GATESTATE_OPEN : 0) | (consumer_ != nullptr ? GATESTATE_CONSUMER : 0) |
         (context_ ? GATESTATE_CTX : 0) | (isArmed_ ? GATESTATE_ARMED : 0) |
         (isRunning_ ? GATESTATE_RUNNING : 0) | (hasResult_ ? GATESTATE_RESULT : 0);
}

// The gate's grammar.

bool GateRec::CheckCtx(ICtx& context) {
  const char* refusal = nullptr;
  if (context.GetDecodingStrategy() != 0) {
    refusal = "The GateRec does not accept a context with backward decoding.";
  } else if (!context.HasStrings()) {
    refusal = "The context loaded on a GateRec must contain strings.";
  } else if (context.GetKind() != CTXKIND_FST) {
    refusal = "The context loaded on a GateRec must be of FST type.";
  }
  if (refusal != nullptr) {
    LogText(kGateContextRefused, refusal);
    throw InconsistentError(refusal);
  }
  return inner_.CheckCtx(context);
}

void GateRec::SetCtx(Ref<ICtx> context) {
  CheckNotRunning();
  Require(!context_, "The gate has a grammar");
  inner_.AddCtx(context);
  context_ = std::move(context);
}

void GateRec::RemoveCtx() {
  CheckNotRunning();
  Require(context_ != nullptr, "The gate has no grammar");
  inner_.RemoveCtx(*context_);
  context_ = nullptr;
  isArmed_ = false;
}

Ref<IResult> GateRec::FetchResult() {
  Require(hasResult_, "No result is ready");
  return inner_.FetchResult();
}

void GateRec::Arm() {
  CheckNotRunning();
  Require(context_ != nullptr, "The gate has no grammar");
  isArmed_ = true;
}

void GateRec::Rearm() {
  Require(hasResult_, "No result is ready");
  utterance_.hasGateWord = hasResult_ = false;
  isArmed_ = true;
}

// The chain.

void GateRec::Open() {
  ChainBlock::Open();
  try {
    inner_.Open();
  } catch (...) {
    ChainBlock::Close();
    throw;
  }
}

void GateRec::Close() {
  ChainBlock::Close();
  inner_.Close();
}

void GateRec::SetAudioType(const AudioType& type) {
  CheckNotRunning();
  Require(isOpen_, "It isn't open");
  inner_.SetAudioType(type);
  type_ = type;
  inputFrameBytes_ = type.GetFrameSizeBytes();
  if (consumer_ != nullptr) consumer_->SetAudioType(type);
}

void GateRec::Start() {
  CheckNotRunning();
  Require(!listener_.IsAtWork(), "An utterance is running");
  Require(isOpen_, "It isn't open");
  Require(isArmed_ || consumer_ != nullptr, "The gate isn't armed, and no consumer is there");
  // It would never open.
  Require(!isArmed_ || context_->IsUsable(), "The gate's grammar has no phrases");
  utterance_ = Utterance();
  hasResult_ = false;
  if (isArmed_) {
    tagScore_ = ParamOr(context_->Config(), GATE_CTXPARAM_TAGSCORE, 0);
    wordScore_ = ParamOr(context_->Config(), GATE_CTXPARAM_WORDSCORE, 0);
    mode_ = Mode::Gate;
    StartWith(*listener_);
  } else {
    mode_ = Mode::PassThrough;
    StartWith(*consumer_);
  }
}

void GateRec::Stop() {
  Require(isOpen_, "It isn't open");
  const bool wasRunning = isRunning_;
  EndRunning();
  isArmed_ = hasResult_ = false;
  FirstFailure failure;
  if (wasRunning && mode_ == Mode::Gate) failure.Try([&] { listener_->Stop(); });
  // Also when it never started: it may wait for an utterance. Not when the next one has begun.
  if (consumer_ != nullptr && !isRunning_) failure.Try([&] { consumer_->Stop(); });
  failure.Throw();
}

void GateRec::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  (mode_ == Mode::Gate ? listener_ : consumer_)->SetFrameOffset(frames);
  utterance_.frameOffset = frames;
}

void GateRec::PassParam(ParamId id, ParamValue value) {
  CheckRunning();
  if (mode_ == Mode::Gate) {
    listener_->PassParam(id, value);
    utterance_.params.emplace_back(id, value);
  } else {
    consumer_->PassParam(id, value);
  }
  if (id == kFxContinuous) utterance_.isContinuous = value;
}

void GateRec::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  const bool isConfirmation = observation == Observation::SpeechConfirmed;
  if (mode_ == Mode::Gate) {
    listener_->ReportEvent(observation, a, b);
    if (isConfirmation) utterance_.marker = {a, b};
    if (observation == Observation::TrailingSilence) utterance_.silenceStart = a;
    if (observation == Observation::SpeechResumed) utterance_.silenceStart.reset();
    return;
  }
  if (isConfirmation && reportsMarkers_) {
    utterance_.isMarkerPending = true;
    utterance_.marker = {a, b};
  }
  consumer_->ReportEvent(observation, a, b);
}

void GateRec::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  if (mode_ == Mode::PassThrough) return consumer_->Notify(notice, value);
  if (mode_ == Mode::Gate) {
    listener_->Notify(notice, value);
    if (notice == Notice::Reset) utterance_.isResetWanted = true;
  }
  if (IsEnd(notice)) {
    utterance_.end = {notice, value};
  }
}

// With a front end that goes on listening, some ends are followed by another utterance.
bool GateRec::EndsForGood() const noexcept {
  if (!utterance_.end) return false;
  const Notice notice = utterance_.end->first;
  return utterance_.isContinuous == 0 ||
         (notice != Notice::EndOfSpeech && notice != Notice::LongestSpeech);
}

AudioEvent GateRec::TakeMarkerEvent() {
  utterance_.isMarkerPending = false;
  return {kEventMarker, type_.Timing().FramesToMs(utterance_.marker.second), this};
}

PushResult GateRec::Push(std::span<const std::byte> frame) {
  PushResult result;
  if (utterance_.isMarkerPending && frame.empty()) {
    result.event = TakeMarkerEvent();
    result.more = true;
    return result;
  }
  switch (mode_) {
    case Mode::Gate:
      result = PushGate(frame);
      break;
    case Mode::Replay:
      result = PushReplay();
      break;
    case Mode::PassThrough:
      result = consumer_->PushData(frame);
      break;
  }
  if (utterance_.isMarkerPending && !result.ended) {
    if (!result.event) result.event = TakeMarkerEvent();
    result.more = true;
  }
  if (result.ended) {
    if (EndsForGood()) isArmed_ = false;
    EndRunning();
  }
  return result;
}

PushResult GateRec::PushGate(std::span<const std::byte> frame) {
  if (utterance_.isResultPending) return AfterResult();
  Utterance& u = utterance_;
  PushResult result = listener_->PushData(frame);
  if (!isRunning_) return result;
  AudioEvent& event = result.event;
  if ((event.bits & kEventUtteranceEnd) != 0) {
    u.speechEndMs = event.timeMs;
    event.bits &= ~static_cast<std::uint32_t>(kEventUtteranceEnd);
  }
  if (result.ended && consumer_ != nullptr) {
    if (!std::exchange(u.hasGateWord, false)) {
      if (EndsForGood()) consumer_->Stop();
    } else if (u.isJumpbackDue) {
      OpenGate();
      result.ended.reset();
      result.more = true;
    } else if (EndsForGood() || (u.isStopWord && !u.end && u.isContinuous == 0)) {
      consumer_->Stop();
    }
  }
  if ((event.bits & kEventResultReady) != 0) {
    ScanGateWords();
    if (u.speechEndMs == 0xFFFFFFFF) u.speechEndMs = event.timeMs;
    event.bits &= ~static_cast<std::uint32_t>(kEventResultReady);
    u.isResultPending = true;
    if (u.hasGateWord) {
      event.bits |= kEventGateOpened;
      isArmed_ = false;
      hasResult_ = true;
    }
    result.more = true;
  }
  if (event) {
    event.source = this;
  } else {
    event = {};
  }
  return result;
}

// The host has seen the result; now the chain above hears that speech has ended.
PushResult GateRec::AfterResult() {
  Utterance& u = utterance_;
  u.isResultPending = hasResult_ = false;
  PushResult result;
  result.more = true;
  std::uint32_t bits = kEventUtteranceEnd;
  if (!u.hasGateWord) {
    if (!u.end) bits |= kEventAnotherFollows;
  } else {
    if (u.isJumpbackDue && reportsMarkers_) u.isMarkerPending = true;
    if (!u.end && !u.isStopWord && consumer_ != nullptr) {
      if (u.isJumpbackDue) return result;  // the utterance goes on, for the consumer
      bits |= kEventAnotherFollows;
    }
  }
  // The next utterance may begin as soon as the phrase had ended, or other speech: a command may
  // sound already. Not earlier: the last silence may be one between the words of the phrase.
  const std::optional<std::uint32_t> next =
      u.jumpbackFrame != 0 ? u.frameOffset + u.jumpbackFrame : u.silenceStart;
  const bool isNextWanted = (bits & kEventAnotherFollows) != 0 && next;
  result.event = {bits, isNextWanted ? type_.Timing().FramesToMs(*next) : u.speechEndMs, this};
  return result;
}

void GateRec::ScanGateWords() {
  Utterance& u = utterance_;
  u.hasGateWord = u.isJumpbackDue = u.isStopWord = false;
  u.jumpbackFrame = 0;
  const Ref<IResult> fetched = inner_.FetchResult();
  const NBestResult* const result = fetched->As<NBestResult>();
  const bool takesAll = tagScore_ == 0 && wordScore_ == 0;
  if (result == nullptr || result->GetNbrHypotheses() == 0 ||
      (result->GetStatus() != NBestResult::Status::Normal && !takesAll)) {
    return;
  }
  const std::vector<NBestItem>& items = FindBest(*result).items;
  std::string_view tag;
  const auto opening = std::ranges::find_if(items, [&tag](const NBestItem& item) {
    for (const std::string_view known : kTags) {
      if (IsTag(item, known)) tag = known;
    }
    return !tag.empty();
  });
  bool jumpsBack = false;
  if (opening == items.end()) {
    u.hasGateWord = takesAll;
  } else {
    const auto closing = std::find_if(opening + 1, items.end(),
                                      [tag](const NBestItem& item) { return IsTag(item, tag); });
    u.hasGateWord = opening->conf >= tagScore_ &&
                    std::all_of(opening + 1, closing,
                                [this](const NBestItem& item) { return item.conf >= wordScore_; });
    u.isStopWord = tag == "#GCSTOP";
    jumpsBack = tag == "#WUW";
  }
  if (!u.hasGateWord) return;
  if (!jumpsBack) {
    u.isJumpbackDue = !u.isStopWord;
    return;
  }
  // Where nothing was said behind the phrase, the command comes in the next utterance. The grammar
  // also hears speech there when others talk in the background; the front end knows better.
  const bool isAnyHeard = items.size() >= 2 && items.back().text == kAnythingBehind;
  u.jumpbackFrame = items[items.size() - (isAnyHeard ? 2 : 1)].endFrame;
  const std::uint32_t leastEnd =
      u.frameOffset + u.jumpbackFrame + type_.Timing().MsToFrames(kShortestCommandMs);
  u.isJumpbackDue = isAnyHeard && !(u.silenceStart && *u.silenceStart <= leastEnd);
}

void GateRec::OpenGate() {
  Utterance& u = utterance_;
  consumer_->Start();
  mode_ = Mode::Replay;  // from here on, Stop concerns the consumer
  for (const auto& [id, value] : u.params) consumer_->PassParam(id, value);
  consumer_->SetFrameOffset(u.frameOffset + u.jumpbackFrame);
  if (u.isResetWanted) consumer_->Notify(Notice::Reset, 0);
  consumer_->ReportEvent(Observation::SpeechConfirmed, u.marker.first, u.marker.second);
  u.nextReplayed = u.jumpbackFrame;
  u.wantsMore = false;
}

// New audio waits until the consumer has all that it missed.
PushResult GateRec::PushReplay() {
  Utterance& u = utterance_;
  const FrameArray& frames = *inner_.BorrowFeatureBuffer();
  std::span<const std::byte> frame;
  if (!u.wantsMore && u.nextReplayed < frames.size()) {
    frame = {frames.ItemN(u.nextReplayed++), frames.itemSize()};
  }
  PushResult result = consumer_->PushData(frame);
  u.wantsMore = result.more;
  if (result.ended) return result;
  if (u.nextReplayed < frames.size()) {
    result.more = true;
    return result;
  }
  mode_ = Mode::PassThrough;
  if (u.end) {
    consumer_->Notify(u.end->first, u.end->second);
    result.more = true;
  }
  return result;
}

}  // namespace tessal
