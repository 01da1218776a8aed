#include "tessal/audio/source/audio_source.h"

#include <algorithm>
#include <iterator>

#include "tessal/audio/passed_params.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/platform/timing_events.h"

namespace tessal {
namespace {

constexpr const char* kName = "AudioSource";
constexpr std::uint32_t kEventSamplesSkipped = 0x20000;
constexpr std::uint32_t kEventFlagSet = 0x40000, kEventFlagCleared = 0x80000;

}  // namespace

AudioSource::AudioSource() : ConfigObject(std::pmr::new_delete_resource()), node_(kName, this) {
  params_.AddPublicParam(kSourceTimeoutMs, 0, ParameterCheck_NonNegative);
  params_.AddPublicParam(kSourceResynchronises, 0, ParameterCheck_Boolean);
}

AudioSource::~AudioSource() {
  if (logger_ != nullptr) logger_->RemoveHead(node_);
}

void AudioSource::SetLogger(EventLogger* logger) noexcept {
  if (logger_ != nullptr) logger_->RemoveHead(node_);
  logger_ = logger;
}

void AudioSource::Require(bool holds, const char* message) const {
  if (!holds) throw StateError(state_, message);
}

void AudioSource::Log(EventId event, std::optional<std::uint32_t> ms) const {
  if (logger_ == nullptr) return;
  const std::uint64_t value = ms.value_or(0);
  logger_->LogEvent(kName, RECEVENT_CHANNEL, event, {&value, ms ? std::size_t{1} : 0});
}

void AudioSource::SetConsumer(AudioConsumer& consumer) {
  CheckNotRunning();
  Require(consumer_ == nullptr, "A consumer is there already");
  const auto work = consumer_.BeginWork();
  consumer.Open();
  if (state_ == AUDIOSRCSTATE_TYPESET) {
    try {
      consumer.SetAudioType(outputType_);
    } catch (...) {
      consumer.Close();
      throw;
    }
  }
  consumer_ = &consumer;
  state_ = state_ == AUDIOSRCSTATE_TYPESET ? AUDIOSRCSTATE_READY : AUDIOSRCSTATE_CONSUMERSET;
  node_.AddLink(consumer.BorrowProcessingNode(), ProcessingNode::Link::Consumers);
}

void AudioSource::ReleaseConsumer() {
  CheckNotRunning();
  Require(consumer_ != nullptr, "No consumer is there");
  const auto work = consumer_.BeginWork();
  consumer_->Close();
  node_.RemoveLink(consumer_->BorrowProcessingNode(), ProcessingNode::Link::Consumers);
  consumer_ = nullptr;
  state_ = state_ == AUDIOSRCSTATE_READY ? AUDIOSRCSTATE_TYPESET : AUDIOSRCSTATE_INITIAL;
}

void AudioSource::SetAudioType(const AudioType& type) {
  CheckNotRunning();
  if (!type.HasFormat()) throw ArgError("AudioType : It has no format");
  if (type.GetSamplingFrequency() == 0) {
    throw ArgError("AudioType : It has no sampling frequency");
  }
  AudioType native = type;
  native.SetNativeByteOrder();
  InBandDataDecoder decoder;
  decoder.Configure(native);
  if (consumer_ != nullptr) consumer_->SetAudioType(decoder.outputType());  // may refuse it
  decoder_ = std::move(decoder);
  inputType_ = type;
  outputType_ = decoder_.outputType();
  layout_ = FrameLayout(outputType_);
  state_ = consumer_ != nullptr ? AUDIOSRCSTATE_READY : AUDIOSRCSTATE_TYPESET;
}

void AudioSource::NotifyMode(std::uint32_t mode) {
  constexpr Notice kNotices[] = {Notice::CountAllFrames, Notice::CountNoFrames,
                                 Notice::CountByFrameInfo, Notice::CountAnew};
  consumer_->Notify(kNotices[mode], 0);
}

void AudioSource::Start() {
  CheckNotRunning();
  Require(consumer_ != nullptr, "No consumer is there");
  Require(state_ == AUDIOSRCSTATE_READY, "No audio type was set");
  if (mode_ > kCountByFrameInfo) throw InternalError(0x7de6504d, "Unknown mode");
  consumer_->Start();
  try {
    NotifyMode(mode_);
  } catch (...) {
    FirstFailure ignored;
    ignored.Try([&] { consumer_->Stop(); });
    throw;
  }
  if (consumer_.IsStopped()) return;
  const ParamValue timeout = params_.GetParam(kSourceTimeoutMs);
  timeoutLimit_ = timeout == 0 ? 0xFFFFFFFF : outputType_.Timing().MsToFrames(timeout);
  timeoutCount_ = nbrPulled_ = nbrDelivered_ = 0;
  hasAudio_ = isCallWanted_ = isStopping_ = flushesPartial_ = false;
  isEndNotified_ = isEndReported_ = false;
  isFlagClear_ = hasHeardNothing_ = true;
  heldNotice_.reset();
  DropBlock();
  decoder_.Start(params_.GetParam(kSourceResynchronises) != 0);
  state_ = AUDIOSRCSTATE_WAITINGFORDATA;
  if (logger_ != nullptr) logger_->StartHead(RECEVENT_CHANNEL, kEventSourceStarts, node_);
}

void AudioSource::Stop() {
  if (!consumer_.IsBeingTold()) CheckRunning();  // a consumer may stop it from its start on
  // The source is ready again whatever the others say.
  state_ = AUDIOSRCSTATE_READY;
  DropBlock();
  FirstFailure failure;
  failure.Try([&] { consumer_->Stop(); });
  failure.Try([&] { Log(kEventSourceEnds); });
  failure.Throw();
}

void AudioSource::PushData(std::span<const std::byte> block) {
  CheckRunning();
  Require(state_ == AUDIOSRCSTATE_WAITINGFORDATA, "The last block isn't used up");
  const auto work = consumer_.BeginWork();
  const std::uint64_t frameBytes = inputType_.GetFrameSizeBytes();
  const std::uint64_t nbrSamples =
      block.size() / frameBytes * inputType_.GetFrameShift() +
      block.size() % frameBytes * inputType_.GetFrameShift() / frameBytes;
  const std::uint64_t ms = nbrSamples * 1000 / inputType_.GetSamplingFrequency();
  if (logger_ != nullptr && logger_->IsEnabled(kEventAudioAnnounced)) {
    Log(kEventAudioAnnounced, static_cast<std::uint32_t>(ms));
  }
  if (hasHeardNothing_ && !block.empty()) {
    hasHeardNothing_ = false;
    const std::optional<std::uint32_t> now =
        logger_ != nullptr ? logger_->GetTimeMs() : std::nullopt;
    // A clock that is younger than the audio can't say when that began.
    if (now && *now >= ms) {
      consumer_->PassParam(kAudioBeganMs, *now - static_cast<std::uint32_t>(ms));
    }
  }
  if (!IsRunning()) return;  // whoever heard of it has stopped the source
  block_ = block;
  hasAudio_ = true;
  state_ = AUDIOSRCSTATE_HASDATA;
}

void AudioSource::EndOfData() {
  CheckRunning();
  isStopping_ = true;
  hasHeardNothing_ = false;
  state_ = AUDIOSRCSTATE_HASDATA;
}

void AudioSource::DropBlock() noexcept {
  block_ = {};
  partial_.clear();
}

// A whole frame of the input, or nothing. `isLast`: the block is used up with it.
std::span<const std::byte> AudioSource::NextChunk(bool& isLast) {
  const std::size_t size = inputType_.GetFrameSizeBytes();
  std::span<const std::byte> chunk;
  if (!partial_.empty() || block_.size() < size) {
    const std::size_t missing = std::min(size - partial_.size(), block_.size());
    partial_.insert(partial_.end(), block_.begin(),
                    block_.begin() + static_cast<std::ptrdiff_t>(missing));
    block_ = block_.subspan(missing);
    if (partial_.size() < size && flushesPartial_ && !partial_.empty()) partial_.resize(size);
    if (partial_.size() == size) {
      work_.swap(partial_);
      partial_.clear();
      chunk = work_;
    }
  } else {
    work_.assign(block_.begin(), block_.begin() + static_cast<std::ptrdiff_t>(size));
    block_ = block_.subspan(size);
    chunk = work_;
  }
  if (block_.size() < size) {
    partial_.insert(partial_.end(), block_.begin(), block_.end());
    block_ = {};
  }
  isLast = block_.empty();
  return chunk;
}

void AudioSource::Stamp(AudioEvent& event, std::uint32_t bits) {
  event.bits |= bits;
  if (event.source != nullptr) return;
  event.source = this;
  event.timeMs = outputType_.Timing().FramesToMs(nbrPulled_);
}

void AudioSource::Pull(Turn& turn) {
  const std::span<const std::byte> chunk = NextChunk(turn.isBlockDone);
  if (chunk.empty()) return;
  inputType_.SwapFrameByteOrder(work_);
  const InBandDataDecoder::Result decoded = decoder_.Feed(work_);
  if (!decoded.frame.empty()) {
    // What came before the first packet of hidden values was dropped, but took its time.
    if (nbrDelivered_ == 0 && nbrPulled_ != 0) consumer_->SetFrameOffset(nbrPulled_);
    ++nbrDelivered_;
  }
  ++nbrPulled_;
  if (decoded.isSkipping) Stamp(turn.event, kEventSamplesSkipped);
  turn.hasStopped = decoded.hasStopped;
  bool counts = mode_ == kCountAllFrames;
  if (mode_ == kCountByFrameInfo) {
    counts =
        decoded.frame.empty() || layout_.frameInfoKind == 0 || !layout_.SaysSpeech(decoded.frame);
  }
  timeoutCount_ = counts ? timeoutCount_ + 1 : 0;
  turn.frame = decoded.frame;
}

// Bit 1 of the flags that come with frames is the host's own.
void AudioSource::CheckFlags(std::span<const std::byte> frame, AudioEvent& event) {
  if (frame.empty() || layout_.frameInfoKind == 0) return;
  const bool isClear = (std::to_integer<int>(frame[layout_.frameInfo.offset]) & 2) == 0;
  if (isClear == isFlagClear_) return;
  isFlagClear_ = isClear;
  Stamp(event, isClear ? kEventFlagCleared : kEventFlagSet);
}

void AudioSource::NotifyEnd(Notice notice, std::uint32_t value) {
  isEndNotified_ = true;
  consumer_->Notify(notice, value);
}

// Where the next frame comes from, if there is one.
AudioSource::Turn AudioSource::BeginTurn() {
  Turn turn;
  const auto isDrained = [this] { return isStopping_ && !hasAudio_ && !isCallWanted_; };
  // Packets needn't begin where frames do: the last one may end in a frame that isn't full.
  if (isDrained() && decoder_.HasBufferedSamples() && HasPartialFrame()) {
    hasAudio_ = flushesPartial_ = true;
  }
  if (isCallWanted_) {
    isCallWanted_ = false;
    turn.isBlockDone = !hasAudio_;
  } else if (isDrained()) {
    if (!isEndNotified_) {
      const auto [notice, value] = heldNotice_.value_or(std::pair(Notice::Ended, 0u));
      NotifyEnd(notice, value);
    }
    turn.isBlockDone = turn.isEnd = true;
  } else if (timeoutCount_ > timeoutLimit_) {
    NotifyEnd(Notice::SourceTimeout, 0);
    DropBlock();
    isStopping_ = turn.isBlockDone = turn.isEnd = turn.isTimeUp = true;
  } else {
    Pull(turn);
  }
  return turn;
}

// What the consumer has to say joins what the source has found.
PushResult AudioSource::ServeConsumer(Turn& turn) {
  if (turn.hasStopped) {
    consumer_->Stop();
    Stamp(turn.event, kEventSamplesSkipped);
    return {.ended = EndCode::Aborted};
  }
  if (turn.isTimeUp || hasHeardNothing_) return {};
  const PushResult result = consumer_->PushData(turn.frame);
  if (result.event) {
    turn.event.bits |= result.event.bits;
    turn.event.timeMs = result.event.timeMs;
    turn.event.source = result.event.source;
  }
  if ((turn.event.bits & kEventUtteranceEnd) != 0) {
    DropBlock();
    isStopping_ = turn.isBlockDone = isEndNotified_ = true;
  }
  return result;
}

// Returns whether the host is to bring more.
bool AudioSource::EndTurn(const Turn& turn, const PushResult& result) {
  if (result.ended) {
    state_ = AUDIOSRCSTATE_READY;
    DropBlock();
    return false;
  }
  isCallWanted_ = result.more;
  if (turn.isBlockDone) hasAudio_ = false;
  const bool wantsData = turn.isBlockDone && !isStopping_ && !result.more;
  state_ = wantsData ? AUDIOSRCSTATE_WAITINGFORDATA : AUDIOSRCSTATE_HASDATA;
  return wantsData;
}

AudioEvent AudioSource::Report(const Turn& turn, bool hasEnded) {
  AudioEvent event = turn.event;
  if (hasEnded || turn.isEnd) Stamp(event, kEventUtteranceEnd);
  if ((event.bits & kEventUtteranceEnd) != 0) {
    // Once in an utterance.
    if (isEndReported_) event.bits &= ~static_cast<std::uint32_t>(kEventUtteranceEnd);
    isEndReported_ = true;
  }
  if (turn.isTimeUp) Stamp(event, kEventTimeout);
  CheckFlags(turn.frame, event);
  event.bits &= ~static_cast<std::uint32_t>(kEventRestarting);
  if ((event.bits & kEventUtteranceEnd) != 0) {
    Log(kEventUtteranceEnded, event.timeMs);
    if (!isFlagClear_) Stamp(event, kEventFlagCleared);
  }
  if ((event.bits & kEventEndOfSpeech) != 0) Log(kEventEndOfSpeechAt, event.timeMs);
  if ((event.bits & kEventSpeechEndEstimate) != 0) Log(kEventSpeechEndedAt, event.timeMs);
  return event ? event : AudioEvent();
}

AudioSource::Answer AudioSource::Process() {
  CheckRunning();
  Require(!consumer_.IsAtWork(), "It is at work already");
  Answer answer;
  {
    const NodeTimer timer(node_);
    const auto work = consumer_.BeginWork();
    Turn turn = BeginTurn();
    const PushResult result = ServeConsumer(turn);
    if (!IsRunning()) return {.ended = EndCode::Aborted};
    answer.ended = result.ended;
    answer.wantsData = EndTurn(turn, result);
    answer.event = Report(turn, result.ended.has_value());
  }
  if (answer.ended) {
    node_.SetValue("utteranceTimeMs", outputType_.Timing().FramesToMs(nbrDelivered_));
    // Whoever hears this may write a report of all that was timed, which the timer must have left.
    Log(kEventSourceEnds);
  }
  return answer;
}

void AudioSource::HandleEvent(const TapEvent& event) {
  CheckRunning();
  if (event.id == 0) return;
  const auto indexIn = [&event](const auto& ids) {
    return static_cast<std::uint32_t>(std::ranges::find(ids, event.id) - std::begin(ids));
  };
  if (const std::uint32_t i = indexIn(kTapNoticeEvents); i < std::size(kTapNoticeEvents)) {
    const auto notice = static_cast<Notice>(i);
    if (!IsEnd(notice)) {
      consumer_->Notify(notice, event.value);
      return;
    }
    // It overtakes no audio.
    isStopping_ = true;
    hasHeardNothing_ = false;
    state_ = AUDIOSRCSTATE_HASDATA;
    if (hasAudio_ || isCallWanted_ || consumer_.IsAtWork()) {
      heldNotice_ = {notice, event.value};
    } else {
      NotifyEnd(notice, event.value);
    }
  } else if (const std::uint32_t k = indexIn(kTapObservationEvents);
             k < std::size(kTapObservationEvents)) {
    consumer_->ReportEvent(static_cast<Observation>(k), event.value, event.value2);
  } else if (event.id == kTapFrameOffset) {
    consumer_->SetFrameOffset(event.value);
  } else {
    consumer_->PassParam(event.id, event.value);
  }
}

void AudioSource::SetMode(std::uint32_t mode) {
  if (mode == mode_) return;
  if (IsRunning()) {
    if (mode > kCountAnew) throw InternalError(0x7de6504c, "Unknown mode");
    if (mode == kCountNoFrames || mode == kCountAnew) timeoutCount_ = 0;
    NotifyMode(mode);
  }
  if (mode != kCountAnew) mode_ = mode;
}

}  // namespace tessal
