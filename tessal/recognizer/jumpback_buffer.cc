/*
 * Runs through three modes: Holding collects frames in a ring and gives the consumer none of them,
 * Replaying hands out the oldest ones push by push, and Passing forwards what comes in.
 * ReportEvent and Notify leave a confirmation or an end behind while frames are held, and Hold
 * acts on it with the next push. The ring also counts the frames of the stream, so the consumer
 * can be told the number of its first frame before it gets it.
 */
#include "tessal/recognizer/jumpback_buffer.h"

#include "tessal/platform/error.h"

namespace tessal {

JumpbackBuffer::JumpbackBuffer(bool replaysWhenFull)
    : ChainBlock("JumpbackBuffer"),
      ConfigObject(std::pmr::new_delete_resource()),
      replaysWhenFull_(replaysWhenFull) {
  params_.AddPublicParam(JB_PARAM_DURATION, 0, ParameterCheck_NonNegative);
}

std::uint32_t JumpbackBuffer::GetState() const noexcept {
  if (isRunning_) return JBSTATE_RUNNING;
  if (isOpen_) return consumer_ != nullptr ? JBSTATE_READY : JBSTATE_OPEN;
  return consumer_ != nullptr ? JBSTATE_CONSUMER : JBSTATE_IDLE;
}

void JumpbackBuffer::Resize() {
  if (type_.GetSamplingFrequency() == 0) return;
  ring_.Setup(inputFrameBytes_, type_.Timing().MsToFrames(params_.GetParam(JB_PARAM_DURATION)));
}

void JumpbackBuffer::SetAudioType(const AudioType& type) {
  CheckNotRunning();
  type_ = type;
  inputFrameBytes_ = type.GetFrameSizeBytes();
  Resize();
  if (consumer_ != nullptr) consumer_->SetAudioType(type);
}

void JumpbackBuffer::BeginHolding() noexcept {
  // Without room, "full" holds from the outset. Holding would then lose the first frame before the
  // replay began.
  mode_ = ring_.capacity() == 0 && replaysWhenFull_ ? Mode::Passing : Mode::Holding;
}

void JumpbackBuffer::Start() {
  CheckReady();
  if (!type_.HasFormat()) throw InternalError(0x7de65092, "No format of audio");
  StartWith(*consumer_);
  ring_.Clear();
  nbrPushed_ = 0;
  isConfirmed_ = wantsMore_ = false;
  end_.reset();
  BeginHolding();
}

void JumpbackBuffer::Stop() {
  // READY is accepted too, because Push ends the running by itself once the consumer's result has
  // ended.
  if (GetState() != JBSTATE_READY) CheckRunning();
  EndRunning();
  consumer_->Stop();
}

void JumpbackBuffer::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  if (nbrPushed_ != 0) throw InternalError(0x7de65091, "Too late for a frame offset");
  ring_.SetBase(frames);
  if (mode_ == Mode::Passing) consumer_->SetFrameOffset(frames);
}

void JumpbackBuffer::PassParam(ParamId id, ParamValue value) {
  CheckRunning();
  if (nbrPushed_ != 0) throw InternalError(0x8de8e299, "Too late for a parameter");
  consumer_->PassParam(id, value);
}

void JumpbackBuffer::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  if (observation == Observation::SpeechConfirmed) {
    isConfirmed_ = true;
    // With nothing held there is nothing to replay, so the next frame goes straight through.
    // Otherwise Hold starts the replay with the next push.
    if (mode_ == Mode::Holding && ring_.size() == 0) {
      consumer_->SetFrameOffset(ring_.GetFirstKept());
      mode_ = Mode::Passing;
    }
  }
  consumer_->ReportEvent(observation, a, b);
}

void JumpbackBuffer::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  switch (notice) {
    case Notice::Restarted:
      throw InconsistentError("The jumpback buffer cannot handle synchronous results.");
    case Notice::Withdrawn: {
      const bool hadBegun = mode_ != Mode::Holding;
      // The numbering goes on after a withdrawal: with 10 frames held from 40 on, the next one is
      // 50.
      const std::uint32_t next = ring_.GetFirstKept() + ring_.size();
      ring_.Clear();
      ring_.SetBase(next);
      nbrPushed_ = 0;
      isConfirmed_ = false;
      BeginHolding();
      // While holding, the consumer has got no frame that could be withdrawn.
      if (hadBegun) consumer_->Notify(notice, value);
      return;
    }
    case Notice::EndOfSpeech:
    case Notice::Ended:
    case Notice::SourceTimeout:
    case Notice::NoSpeech:
    case Notice::LongestSpeech:
      // Kept back unless passing, since the consumer must not hear of the end before the frames
      // that precede it.
      end_ = {notice, value};
      if (mode_ == Mode::Passing) TellEnd();
      return;
    default:
      consumer_->Notify(notice, value);
  }
}

void JumpbackBuffer::TellEnd() {
  if (const auto end = std::exchange(end_, std::nullopt)) {
    consumer_->Notify(end->first, end->second);
  }
}

void JumpbackBuffer::Hold(std::span<const std::byte> frame) {
  if (!frame.empty()) {
    if (ring_.capacity() != 0) {
      ring_.Append(frame);
    } else {
      ring_.SetBase(ring_.GetFirstKept() + 1);  // gone at once, but counted
    }
  }
  // With a capacity of 3 and frames from 100 on, the push of 102 fills the ring and the consumer
  // is given offset 100. Nothing is handed out yet; that begins with the following push.
  const bool isFull = replaysWhenFull_ && ring_.size() == ring_.capacity();
  if (isConfirmed_ || isFull) {
    mode_ = Mode::Replaying;
    consumer_->SetFrameOffset(ring_.GetFirstKept());
  } else if (end_) {
    // The end came without a trigger: the held frames are dropped, and the consumer gets just the
    // notice.
    ring_.Clear();
    mode_ = Mode::Passing;
    TellEnd();
  }
}

PushResult JumpbackBuffer::Push(std::span<const std::byte> frame) {
  if (!frame.empty()) ++nbrPushed_;
  PushResult result;
  if (wantsMore_) {
    result = consumer_->PushData({});
  } else if (mode_ == Mode::Holding) {
    Hold(frame);
  } else if (mode_ == Mode::Replaying && ring_.size() != 0) {
    result = consumer_->PushData(ring_.GetFrame(ring_.GetFirstKept()));
    // One goes out before one comes in, so a push with a frame leaves the size as it was, and an
    // empty push shrinks it by one.
    ring_.DropOldest();
    if (!frame.empty()) ring_.Append(frame);  // what comes now would overtake the others
  } else {
    // Keeps the number of the next frame right for a later withdrawal, although nothing is stored.
    if (!frame.empty()) ring_.SetBase(ring_.GetFirstKept() + 1);  // it goes on counting
    result = consumer_->PushData(frame);
  }
  if (mode_ == Mode::Replaying && ring_.size() == 0) {
    mode_ = Mode::Passing;
    TellEnd();
  }
  // Taken before the replay sets `more` for itself below. Otherwise the next push would send the
  // consumer empty data instead of the next held frame.
  wantsMore_ = result.more && !result.ended;
  if (result.ended) {
    EndRunning();
  } else if (mode_ == Mode::Replaying) {
    // Asks for further pushes, as the ring drains only through empty ones.
    result.more = true;
  }
  return result;
}

}  // namespace tessal
