#include "tessal/recognizer/shm/mthread_buf_reader.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "tessal/fxnet/modules/fx_endpointer.h"
#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"
#include "tessal/platform/timing_events.h"

namespace tessal {
namespace {

using Entry = SharedBlockReader::Entry;

constexpr std::string_view kName = "MThreadBufReader";
constexpr std::uint32_t kHistoryFrames = 40;
constexpr std::uint32_t kFramesBeforeEnd = 5;  // a consumer begins so much earlier when it restarts
constexpr std::size_t kMaxSavedCommands = 100;

}  // namespace

// Setup.

MThreadBufReader::MThreadBufReader() : ConfigObject(std::pmr::new_delete_resource()) {
  params_.AddPublicParam(kReaderKeepsHistory, 0, ParameterCheck_Boolean);
}

MThreadBufReader::~MThreadBufReader() {
  FirstFailure ignored;
  if (isRunning_) ignored.Try([&] { Stop(); });
  if (consumer_ != nullptr) ignored.Try([&] { ReleaseConsumer(); });
  ignored.Try([&] { RemoveSharedMemory(); });
  SetLogger(nullptr);
}

void MThreadBufReader::SetLogger(EventLogger* logger) noexcept {
  if (logger_ != nullptr) logger_->RemoveHead(node_);
  logger_ = logger;
}

void MThreadBufReader::Log(EventId event, std::optional<std::uint32_t> ms) const {
  if (logger_ == nullptr) return;
  const std::uint64_t value = ms.value_or(0);
  logger_->LogEvent(kName, RECEVENT_CHANNEL, event, {&value, ms ? std::size_t{1} : 0});
}

std::uint32_t MThreadBufReader::GetState() const noexcept {
  if (isRunning_) return kReaderRunning;
  if (block_) return consumer_ != nullptr ? kReaderReady : kReaderWithoutConsumer;
  return consumer_ != nullptr ? kReaderWithoutBlock : kReaderInitial;
}

void MThreadBufReader::Require(bool holds, const char* message) const {
  if (!holds) throw StateError(GetState(), message);
}

void MThreadBufReader::CheckReady() const {
  CheckNotRunning();
  Require(static_cast<bool>(block_), "No shared memory was set");
  Require(consumer_ != nullptr, "No consumer is there");
}

void MThreadBufReader::CheckWriter(const char* problem) {
  if (!block_.FindWriter()) throw InconsistentError(problem);
}

void MThreadBufReader::SetSharedMemory(std::byte* data, std::uint64_t size) {
  CheckNotRunning();
  Require(!block_, "Shared memory was set already");
  block_.SetMemory(data, size);
  try {
    if (block_.FindWriter()) ReadAudioType();
  } catch (...) {
    FirstFailure ignored;
    ignored.Try([&] { RemoveSharedMemory(); });
    throw;
  }
}

void MThreadBufReader::RemoveSharedMemory() {
  CheckNotRunning();
  if (!block_) return;
  block_.RemoveMemory();
  recordedType_.Reset();
  nativeType_.Reset();
  givenType_.reset();
  frameSize_ = 0;
  if (consumer_ != nullptr) consumer_->SetAudioType(nativeType_);
}

void MThreadBufReader::SetConsumer(AudioConsumer& consumer) {
  CheckNotRunning();
  Require(consumer_ == nullptr, "A consumer is there already");
  const auto work = consumer_.BeginWork();
  consumer.Open();
  consumer_ = &consumer;
  try {
    if (block_ && block_.FindWriter()) ReadAudioType();
  } catch (...) {
    consumer_ = nullptr;
    consumer.Close();
    throw;
  }
  node_.AddLink(consumer.BorrowProcessingNode(), ProcessingNode::Link::Consumers);
}

void MThreadBufReader::ReleaseConsumer() {
  CheckNotRunning();
  Require(consumer_ != nullptr, "No consumer is there");
  const auto work = consumer_.BeginWork();
  consumer_->Close();
  node_.RemoveLink(consumer_->BorrowProcessingNode(), ProcessingNode::Link::Consumers);
  givenType_.reset();
  consumer_ = nullptr;
}

void MThreadBufReader::SyncAudioType() {
  CheckReady();
  CheckWriter("The shared memory must also be set on a MThreadBufWriter object.");
  ReadAudioType();
}

// False: the writer begins anew.
bool MThreadBufReader::ReadAudioType() {
  const std::optional<AudioTypeRecord> record = block_.ReadAudioType();
  if (!record) return false;
  recordedType_.SetRecordChecked(std::as_bytes(std::span(&*record, 1)));
  nativeType_ = recordedType_;
  nativeType_.SetNativeByteOrder();
  frameSize_ = recordedType_.GetFrameSizeBytes();
  block_.SetFrameSize(frameSize_);
  const bool keepsHistory = params_.GetParam(kReaderKeepsHistory) != 0;
  history_.Setup(frameSize_, keepsHistory ? kHistoryFrames : 0);
  if (consumer_ != nullptr && givenType_ != recordedType_.record()) {
    givenType_.reset();  // a consumer that refuses this one has to hear the old one again
    consumer_->SetAudioType(nativeType_);
    givenType_ = recordedType_.record();
  }
  return true;
}

// Says that it waits, then looks once more: what the writer put there in between woke nobody.
bool MThreadBufReader::IsIdle() {
  if (phase_ == Phase::Waiting) {
    block_.BeginWaiting();
    return !block_.HasNewUtterance() && !block_.IsAbortPending();
  }
  if (phase_ != Phase::Reading || wantsMore_ || isReplaying_ || !block_.HasNothing()) return false;
  block_.BeginWaiting();
  return block_.HasNothing();
}

// Utterances.

bool MThreadBufReader::IsBehind() const noexcept {
  return isRunning_ && (IsWaiting() ? HasNewUtterance() : block_.HasLaterUtterance());
}

bool MThreadBufReader::BeginUtterance() {
  if (!ReadAudioType() || !block_.BeginUtterance()) return false;
  frame_.resize(std::max<std::size_t>(frame_.size(), frameSize_));
  savedCommands_.clear();
  savedSilences_.clear();
  replayPosition_ = nbrDelivered_ = nbrRead_ = consumerBegin_ = 0;
  isReplaying_ = wantsMore_ = hasTakenFrame_ = continuesAfterEnd_ = wasStopped_ = false;
  endFrame_ = kOpen;
  StartConsumer();
  if (isRunning_) phase_ = Phase::Reading;
  return true;
}

// It can stop the reader already.
void MThreadBufReader::StartConsumer() {
  isConsumerRunning_ = true;
  try {
    consumer_->Start();
  } catch (...) {
    isConsumerRunning_ = false;
    throw;
  }
}

void MThreadBufReader::FinishUtterance() {
  block_.FinishUtterance();
  phase_ = Phase::Finished;
}

void MThreadBufReader::Start() {
  CheckReady();
  CheckWriter(
      "Shared memory setup problem: is the shared memory already set on the MThreadBufWriter "
      "object?");
  phase_ = Phase::Waiting;
  nbrRead_ = 0;
  wasStopped_ = startsAgain_ = false;
  isRunning_ = true;
  try {
    if (HasNewUtterance() && !block_.IsAbortPending()) BeginUtterance();
    if (!isRunning_) return;
    if (logger_ != nullptr) logger_->StartHead(RECEVENT_CHANNEL, kEventReaderStarts, node_);
    Log(kEventReaderStarts);
  } catch (...) {
    FirstFailure ignored;
    if (std::exchange(isConsumerRunning_, false)) ignored.Try([&] { consumer_->Stop(); });
    isRunning_ = false;
    phase_ = Phase::None;
    throw;
  }
}

void MThreadBufReader::Stop() {
  CheckRunning();
  FirstFailure failure;
  failure.Try([&] { EndReading(); });
  failure.Try([&] { Log(kEventReaderEnds); });
  failure.Throw();
}

void MThreadBufReader::EndReading() {
  isRunning_ = false;
  FirstFailure failure;
  if (std::exchange(isConsumerRunning_, false)) failure.Try([&] { consumer_->Stop(); });
  failure.Try([&] {
    if (phase_ == Phase::Waiting && HasNewUtterance()) block_.SkipUtterance();
    if (phase_ == Phase::Reading) block_.FinishUtterance();
  });
  phase_ = Phase::None;
  failure.Throw();
}

void MThreadBufReader::SkipPendingUtterances() {
  CheckReady();
  CheckWriter(
      "Shared memory setup problem: is the shared memory already set on the MThreadBufWriter "
      "object?");
  while (HasNewUtterance()) block_.SkipUtterance();
}

MThreadBufReader::Answer MThreadBufReader::Abort() {
  EndReading();
  Answer answer;
  answer.ended = EndCode::Aborted;
  answer.isIdle = true;
  return answer;
}

// What the consumer hears.

void MThreadBufReader::PassCommand(std::uint32_t id, std::uint32_t value) {
  if (id == kContinuesAfterEnd) {
    continuesAfterEnd_ = value != 0;
  } else {
    consumer_->PassParam(id, value);
  }
}

void MThreadBufReader::ReplayCommands() {
  while (!hasTakenFrame_) {
    const std::optional<Entry> entry = block_.TakeEntry(SharedBlock::kCommands);
    if (!entry) return;
    PassCommand((*entry)[0], (*entry)[1]);
    if (savedCommands_.size() == kMaxSavedCommands) throw ResourceError("Too many parameters");
    savedCommands_.emplace_back((*entry)[0], (*entry)[1]);
  }
}

void MThreadBufReader::ReplayForwards() {
  while (const std::optional<Entry> entry = block_.TakeEntry(SharedBlock::kForwards)) {
    const auto& [kind, a, b] = *entry;
    consumer_->ReportEvent(static_cast<Observation>(kind), a, b);
    const bool isSilence = kind == static_cast<std::uint32_t>(Observation::TrailingSilence);
    if (!isSilence || history_.capacity() == 0) continue;
    // Those that ended before the history begins concern no restart, and streams may be endless.
    std::erase_if(savedSilences_, [this](const auto& silence) {
      return silence.first + (silence.second >> 16) <= history_.GetFirstKept();
    });
    savedSilences_.emplace_back(a, b);
  }
}

void MThreadBufReader::ForgetFrames() {
  history_.Clear();
  history_.SetBase(nbrRead_);
  isReplaying_ = false;
  replayPosition_ = 0;
}

void MThreadBufReader::HandleEvent(std::uint32_t kind, std::uint32_t value) {
  if (kind == SharedBlock::kFrameOffsetEvent) {
    if (nbrDelivered_ != 0) throw InternalError(0x7de65094, "Too late for a frame offset");
    consumer_->SetFrameOffset(value);
    nbrRead_ = consumerBegin_ = value;
    history_.SetBase(value);
    return;
  }
  if (kind > static_cast<std::uint32_t>(Notice::AllSearchesDone)) throw InternalError(0x928bf407);
  const auto notice = static_cast<Notice>(kind);
  consumer_->Notify(notice, value);
  if (!isRunning_) return;
  switch (notice) {
    case Notice::Withdrawn:
      ForgetFrames();
      consumerBegin_ = nbrRead_;
      nbrDelivered_ = 0;
      break;
    case Notice::Ended:
    case Notice::SourceTimeout:
    case Notice::NoSpeech:
      wasStopped_ = true;
      [[fallthrough]];
    case Notice::EndOfSpeech:
    case Notice::LongestSpeech:
      endFrame_ = kOpen;
      ForgetFrames();  // speech that goes on would come behind the end
      if (!continuesAfterEnd_) FinishUtterance();
      break;
    default:
      break;
  }
}

// Those that came between the last frame and the next one.
void MThreadBufReader::ReplayEvents() {
  while (phase_ == Phase::Reading) {
    const std::optional<Entry> entry = block_.TakeEvent();
    if (!entry) return;
    HandleEvent((*entry)[1], (*entry)[2]);
  }
}

// The frames before a restart that has been announced needn't be heard.
void MThreadBufReader::SkipToRestart() {
  const std::optional<Entry> restart = block_.FindEvent(Notice::Withdrawn, true);
  if (!restart) return;
  ForgetFrames();
  while (phase_ == Phase::Reading && block_.GetPosition() < (*restart)[0]) {
    ReplayEvents();
    if (phase_ != Phase::Reading || !block_.TakeFrame(nullptr)) return;
    hasTakenFrame_ = true;
    history_.SetBase(++nbrRead_);
  }
}

void MThreadBufReader::KeepFrame() {
  recordedType_.SwapFrameByteOrder({frame_.data(), frameSize_});
  if (history_.capacity() != 0) history_.Append({frame_.data(), frameSize_});
  hasTakenFrame_ = true;
  ++nbrRead_;
}

std::span<const std::byte> MThreadBufReader::NextFrame() {
  if (endFrame_ == kOpen) {
    if (const auto end = block_.FindEvent(Notice::EndOfSpeech, false)) endFrame_ = (*end)[2];
  }
  if (nbrRead_ <= endFrame_) {
    if (!block_.TakeFrame(frame_.data())) return {};
    KeepFrame();
    return {frame_.data(), frameSize_};
  }
  // Speech had ended by then. The notice of it opens the end again when reading goes on.
  while (phase_ == Phase::Reading && nbrRead_ > endFrame_ && block_.TakeFrame(frame_.data())) {
    KeepFrame();
    ReplayEvents();
  }
  return {};
}

void MThreadBufReader::HandleAnswer(PushResult& result) {
  AudioEvent& event = result.event;
  if ((event.bits & kEventAnotherFollows) != 0) {
    throw InconsistentError(
        "The GateRecognizer object cannot be a consumer of the MThreadBufReader object");
  }
  const bool keepsHistory = history_.capacity() != 0;
  if ((event.bits & kEventUtteranceEnd) != 0) {
    if (phase_ == Phase::Reading) {
      std::optional<std::uint32_t> next;
      if (keepsHistory) {
        const SharedBlockReader::Hold hold(block_);
        replayPosition_ = nativeType_.Timing().MsToNearestFrame(event.timeMs, nbrRead_);
        next = LookAhead();
        if (!next) FinishUtterance();
      } else {
        FinishUtterance();
      }
    }
    Log(kEventUtteranceEnded, event.timeMs);
  }
  if ((event.bits & kEventEndOfSpeech) != 0) Log(kEventEndOfSpeechAt, event.timeMs);
  if ((event.bits & kEventSpeechEndEstimate) != 0) Log(kEventSpeechEndedAt, event.timeMs);
  event.bits &= ~static_cast<std::uint32_t>(kEventUtteranceEnd | kEventRestarting);
  if (!event) event = {};

  if (!result.ended) return;
  isConsumerRunning_ = false;
  if (!keepsHistory || wasStopped_) {
    if (phase_ == Phase::Reading) FinishUtterance();
    return;
  }
  const SharedBlockReader::Hold hold(block_);
  if (replayPosition_ == 0) replayPosition_ = nbrRead_;
  // Who ends so soon would hear the same again, and end there for ever.
  const bool endsAtOnce = replayPosition_ <= consumerBegin_ + kFramesBeforeEnd;
  if (const auto next = endsAtOnce ? std::nullopt : LookAhead()) {
    RestartConsumer(*next);
    result.ended.reset();
    result.more = false;
  } else {
    startsAgain_ = true;
    if (phase_ == Phase::Reading) FinishUtterance();
  }
}

MThreadBufReader::Answer MThreadBufReader::Process() {
  CheckRunning();
  Require(!consumer_.IsAtWork(), "It is at work already");
  constexpr Answer kStopped{.event = {}, .ended = EndCode::Aborted, .isIdle = true};
  Answer answer;
  {
    const NodeTimer timer(node_);
    const auto work = consumer_.BeginWork();
    answer = Step();
    if (!isRunning_ && !answer.ended) return kStopped;
  }
  if (!answer.ended) return answer;
  // Whoever hears this may write a report of all that was timed.
  Log(kEventReaderEnds);
  if (std::exchange(startsAgain_, false)) {
    answer.ended.reset();
    Start();
    if (!isRunning_) return kStopped;
    answer.isIdle = IsIdle();
  }
  return answer;
}

MThreadBufReader::Answer MThreadBufReader::Step() {
  if (block_.IsAbortPending()) return Abort();
  if (phase_ == Phase::Waiting && HasNewUtterance() && !BeginUtterance()) return Abort();

  std::span<const std::byte> frame;
  if (phase_ == Phase::Reading) {
    ReplayCommands();
    ReplayForwards();
    SkipToRestart();
    if (phase_ == Phase::Reading && !wantsMore_ && !isReplaying_) {
      // When the frame is there, so is all that was said before it.
      const bool hasFrame = block_.HasFrame();
      ReplayCommands();
      ReplayForwards();
      ReplayEvents();
      if (phase_ == Phase::Reading && hasFrame) frame = NextFrame();
    } else if (phase_ == Phase::Reading && !wantsMore_) {
      frame = history_.GetFrame(replayPosition_);
      if (++replayPosition_ == nbrRead_) {
        replayPosition_ = 0;
        isReplaying_ = false;
      }
    }
  }
  if (block_.IsAbortPending()) return Abort();

  Answer answer;
  if (phase_ == Phase::Reading || phase_ == Phase::Finished) {
    PushResult result = consumer_->PushData(frame);
    if (!isRunning_) return {};
    if (!frame.empty()) ++nbrDelivered_;
    wantsMore_ = result.more && !result.ended;
    HandleAnswer(result);
    answer.event = result.event;
    answer.ended = result.ended;
    if (!answer.ended && block_.IsAbortPending()) return Abort();
  }
  if (answer.ended) {
    isRunning_ = false;
    phase_ = Phase::None;
    answer.isIdle = true;
    return answer;
  }
  answer.isIdle = IsIdle();
  return answer;
}

// History.

// Looks for a mark that speech goes on, from the place where the consumer ended. Returns the number
// of the frame behind it.
std::optional<std::uint32_t> MThreadBufReader::LookAhead() {
  if (phase_ != Phase::Reading) return std::nullopt;
  const std::optional<AudioType::Place> place = nativeType_.FindComponent(kDetectorState);
  if (!place) return std::nullopt;
  // A silence is noticed late: its first frames still say that somebody speaks.
  const auto isSilent = [this](std::uint32_t number) {
    return std::ranges::any_of(savedSilences_, [number](const auto& silence) {
      return number - silence.first < silence.second >> 16;
    });
  };
  const auto isMarked = [&](std::uint32_t number, std::span<const std::byte> frame) {
    using State = FxEndpointer::State;
    const auto state = static_cast<State>(frame[place->offset]);
    const bool isSpeech =
        state == State::Onset || state == State::Speech || state == State::OnsetInSilence;
    return isSpeech && !isSilent(number);
  };
  const std::uint32_t first = history_.size() != 0 ? history_.GetFirstKept() : nbrRead_;
  replayPosition_ = std::max(replayPosition_, first);
  std::uint32_t next = replayPosition_;
  for (; next < nbrRead_; ++next) {
    if (isMarked(next, history_.GetFrame(next))) return next + 1;
  }
  for (std::uint32_t i = 0; block_.CopyFrame(i, frame_.data()); ++i, ++next) {
    recordedType_.SwapFrameByteOrder({frame_.data(), frameSize_});
    if (isMarked(next, {frame_.data(), frameSize_})) return next + 1;
  }
  return std::nullopt;
}

void MThreadBufReader::RestartConsumer(std::uint32_t next) {
  StartConsumer();
  for (const auto& [id, value] : savedCommands_) PassCommand(id, value);
  const std::uint32_t first = history_.size() != 0 ? history_.GetFirstKept() : nbrRead_;
  replayPosition_ = std::max(replayPosition_ - std::min(replayPosition_, kFramesBeforeEnd), first);
  isReplaying_ = replayPosition_ < nbrRead_;
  consumerBegin_ = replayPosition_;
  consumer_->SetFrameOffset(replayPosition_);
  consumer_->ReportEvent(Observation::SpeechConfirmed, next, 0);
  const auto firstLater = std::ranges::find_if(savedSilences_, [next](const auto& silence) {
    return static_cast<std::int32_t>(silence.first) >= static_cast<std::int32_t>(next);
  });
  // The earlier ones stay saved: the consumer may end again before it comes to this speech.
  for (const auto& [a, b] : std::span(firstLater, savedSilences_.end())) {
    consumer_->ReportEvent(Observation::TrailingSilence, a, b);
  }
  wantsMore_ = false;
}

}  // namespace tessal
