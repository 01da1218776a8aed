#include "tessal/recognizer/rec_plus_backend_fx.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"

namespace tessal {
namespace {

// Of a longer utterance the beginning matters little, and its second run would take too long.
constexpr std::uint32_t kMaxReplayedFrames = 800;

}  // namespace

RecPlusBackendFX::RecPlusBackendFX(ISearchServices& services, Ref<RandomReader> tables)
    : recognizer_(services), backEnd_(std::move(tables)) {}

RecPlusBackendFX::~RecPlusBackendFX() {
  FirstFailure ignored;
  ignored.Try([&] { Stop(); });
  ignored.Try([&] { Disconnect(); });
}

void RecPlusBackendFX::SetLogger(EventLogger* logger) noexcept {
  backEnd_.SetLogger(logger);
  recognizer_.SetLogger(logger);
}

void RecPlusBackendFX::RequireState(std::initializer_list<std::uint32_t> states,
                                    const char* message) const {
  const std::uint32_t state = recognizer_.GetState();
  if (std::ranges::find(states, state) == states.end()) throw StateError(state, message);
}

void RecPlusBackendFX::RequireIdle() {
  if (recognizer_.IsStopWanted() && !recognizer_.IsAtWork()) Stop();
  recognizer_.RequireIdle();
}

// The way of the frames.

void RecPlusBackendFX::Connect() {
  Target().Open();
  if (usesBackEnd_) {
    try {
      backEnd_.SetConsumer(recognizer_);
    } catch (...) {
      backEnd_.Close();
      throw;
    }
  }
  node_.AddLink(Target().BorrowProcessingNode(), ProcessingNode::Link::Contains);
  isOpen_ = true;
}

void RecPlusBackendFX::Disconnect() {
  if (!std::exchange(isOpen_, false)) return;
  node_.RemoveLink(Target().BorrowProcessingNode(), ProcessingNode::Link::Contains);
  if (usesBackEnd_) backEnd_.ReleaseConsumer();
  Target().Close();
}

void RecPlusBackendFX::Route() {
  if (type_.HasFormat()) {
    const bool usesBackEnd =
        model_ && type_.CheckAgainstAcMod(model_->BorrowFxNNSections().BorrowDescriptor());
    if (usesBackEnd != usesBackEnd_) {
      const bool wasOpen = isOpen_;
      Disconnect();
      usesBackEnd_ = usesBackEnd;
      if (wasOpen) Connect();
    }
    const std::uint32_t size = type_.GetFrameSizeBytes();
    if (!usesBackEnd_ && !keepsInput_) {
      input_.reset();
    } else if (!input_ || input_->itemSize() != size) {
      input_.emplace(size, std::pmr::new_delete_resource());
    }
  }
  Target().SetAudioType(type_);
}

void RecPlusBackendFX::SetAudioType(const AudioType& type) {
  RequireIdle();
  const AudioType old = std::exchange(type_, type);
  try {
    Route();
  } catch (...) {
    type_ = old;
    FirstFailure ignored;
    ignored.Try([&] { Route(); });
    throw;
  }
}

void RecPlusBackendFX::Open() {
  RequireState({RECSTATE_IDLE, RECSTATE_CTXLOADED}, "The recogniser is open already");
  Connect();
}

void RecPlusBackendFX::Close() {
  RequireIdle();
  RequireState({RECSTATE_OPEN, RECSTATE_READY}, "The recogniser isn't open");
  SetAudioType(AudioType());
  Disconnect();
}

// Grammars.

// The back end works for the model of the grammars. It can't change in the middle of a call, from
// which the host may take them off: Start sees to it then.
void RecPlusBackendFX::FollowModel() {
  const Ref<AcMod> model(recognizer_.FindModel());
  if (model == model_ || recognizer_.IsAtWork()) return;
  if (std::exchange(model_, nullptr)) backEnd_.DetachAcMod();
  if (model) backEnd_.AttachAcMod(model);
  model_ = model;
  Route();
}

void RecPlusBackendFX::AddCtx(Ref<ICtx> context) {
  RequireIdle();
  recognizer_.AddCtx(context);
  try {
    FollowModel();
  } catch (...) {
    FirstFailure ignored;
    ignored.Try([&] { RemoveCtx(*context); });
    throw;
  }
}

void RecPlusBackendFX::RemoveCtx(ICtx& context) {
  RequireIdle();
  recognizer_.RemoveCtx(context);
  FollowModel();
}

// Utterances.

void RecPlusBackendFX::Start() {
  RequireIdle();
  recognizer_.RequireReady();
  FollowModel();
  if (!type_.HasFormat()) throw InternalError(0x7de650ae, "No format of audio");
  // Back ends that work for one recogniser needn't wait for more frames than it does.
  backEnd_.SetParam(kBackEndIsPrompt, Config().GetParam(REC_PRIVPARAM_BATCHSIZE_ONE));
  endNotice_ = {Notice::Ended, 0};
  lateNotice_.reset();
  isReplaying_ = wantsMore_ = false;
  nextReplayed_ = firstFrame_ = 0;
  if (input_) input_->Clear();
  Target().Start();
}

void RecPlusBackendFX::Stop() {
  RequireState({RECSTATE_OPEN, RECSTATE_READY, RECSTATE_RUNNING, RECSTATE_RESULTREADY,
                RECSTATE_ADAPTING, RECSTATE_WAITCONSUMER},
               "The recogniser isn't open");
  (recognizer_.IsAtWork() ? static_cast<AudioConsumer&>(recognizer_) : Target()).Stop();
}

void RecPlusBackendFX::SetFrameOffset(std::uint32_t frames) {
  recognizer_.RequireNoResultYet();
  Target().SetFrameOffset(frames);
  firstFrame_ = frames;
}

void RecPlusBackendFX::Notify(Notice notice, std::uint32_t value) {
  recognizer_.RequireRunning();
  if ((isReplaying_ || recognizer_.IsAtWork()) && IsEnd(notice)) {
    lateNotice_ = {notice, value};  // overtakes no frame
    return;
  }
  if (notice == Notice::Withdrawn) {
    recognizer_.RequireWaiting();
    if (input_) DropBefore(firstFrame_ + input_->size());
    isReplaying_ = false;
    lateNotice_.reset();
  } else if (notice == Notice::EndOfSpeech || notice == Notice::Ended ||
             notice == Notice::SourceTimeout) {
    endNotice_ = {notice, value};
  }
  Target().Notify(notice, value);
}

void RecPlusBackendFX::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  recognizer_.RequireRunning();
  Target().ReportEvent(observation, a, b);
}

void RecPlusBackendFX::PassParam(ParamId id, ParamValue value) {
  recognizer_.RequireNoResultYet();
  Target().PassParam(id, value);
}

void RecPlusBackendFX::DropBefore(std::uint32_t frame) {
  if (!input_) return;
  const std::uint32_t count = std::min(frame - std::min(frame, firstFrame_), input_->size());
  input_->DropFirst(count);
  firstFrame_ += count;
  nextReplayed_ -= std::min(nextReplayed_, count);
}

// New audio must wait until all frames have come again.
PushResult RecPlusBackendFX::Replay(std::span<const std::byte> frame) {
  if (nextReplayed_ < input_->size() && !wantsMore_) {
    frame = {input_->ItemN(nextReplayed_++), input_->itemSize()};
  }
  PushResult result = Target().PushData(frame);
  wantsMore_ = result.more;
  if (result.ended) return result;
  if (nextReplayed_ == input_->size()) {
    ++nextReplayed_;
    Target().Notify(endNotice_.first, endNotice_.second);
  }
  if (nextReplayed_ > input_->size() && lateNotice_) {
    const auto [notice, value] = *std::exchange(lateNotice_, std::nullopt);
    Target().Notify(notice, value);
  }
  if (nextReplayed_ > input_->size() && !recognizer_.IsSecondPassPending()) isReplaying_ = false;
  result.more = true;
  return result;
}

PushResult RecPlusBackendFX::PushData(std::span<const std::byte> frame) {
  const NodeTimer timer(node_);
  recognizer_.RequireWaiting();
  try {
    return Push(frame);
  } catch (...) {
    // The back end learns from the answer that the recogniser was stopped, and here is none.
    FirstFailure ignored;
    const std::uint32_t state = recognizer_.GetState();
    if (state == RECSTATE_READY || state == RECSTATE_OPEN) ignored.Try([&] { Stop(); });
    throw;
  }
}

PushResult RecPlusBackendFX::Push(std::span<const std::byte> frame) {
  PushResult result;
  if (isReplaying_) {
    result = Replay(frame);
  } else {
    if (input_ && !frame.empty()) {
      if (frame.size() != input_->itemSize()) throw InternalError(0x7d100009, "Not one frame");
      std::ranges::copy(frame, input_->Append());
    }
    result = Target().PushData(frame);
    if (usesBackEnd_ && !result.ended && input_->size() < kMaxReplayedFrames &&
        (result.event.bits & kEventSearchFinished) != 0 && recognizer_.IsSecondPassPending() &&
        backEnd_.PollRestart()) {
      recognizer_.StartReplay();
      isReplaying_ = true;
      nextReplayed_ = 0;
      wantsMore_ = result.more;
      result.more = true;
    }
  }
  if (lateNotice_ && !isReplaying_ && !result.ended) {
    const auto [notice, value] = *std::exchange(lateNotice_, std::nullopt);
    Notify(notice, value);
    result.more = true;
  }
  if (recognizer_.IsStopWanted()) {  // when it was told that the audio has ended
    Stop();
    return {.ended = EndCode::Aborted};
  }
  AudioEvent& event = result.event;
  if ((event.bits & kEventAutoRestarted) != 0) {
    DropBefore(type_.Timing().MsToNearestFrame(event.timeMs, firstFrame_));
    event.bits &= ~static_cast<std::uint32_t>(kEventAutoRestarted);
  }
  if (!event) {
    event = {};
  } else if ((event.bits & kEventResultConsumer) == 0) {
    event.source = this;
  }
  return result;
}

}  // namespace tessal
