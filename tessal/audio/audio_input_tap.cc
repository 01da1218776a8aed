#include "tessal/audio/audio_input_tap.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "tessal/audio/passed_params.h"
#include "tessal/platform/error.h"

namespace tessal {

void AudioInputTap::Require(bool holds, const char* message) const {
  if (!holds) throw StateError(state_, message);
}

std::span<const std::byte> AudioInputTap::BorrowFrame() {
  CheckOpen();
  return std::exchange(isFrameAvailable_, false) ? std::span<const std::byte>(frame_)
                                                 : std::span<const std::byte>();
}

TapEvent AudioInputTap::FetchEvent() {
  CheckOpen();
  return std::exchange(event_, TapEvent());
}

const AudioType& AudioInputTap::GetAudioType() const {
  Require(type_.HasFormat(), "No audio type was set");
  return type_;
}

void AudioInputTap::Open() {
  Require(state_ == AUDIOTAPSTATE_CLOSED, "It is open already");
  state_ = AUDIOTAPSTATE_OPEN;
}

void AudioInputTap::Close() {
  CheckOpen();
  CheckNotRunning();
  type_.Reset();
  state_ = AUDIOTAPSTATE_CLOSED;
}

void AudioInputTap::SetAudioType(const AudioType& type) {
  CheckOpen();
  CheckNotRunning();
  type_ = type;
  frame_.resize(type.GetFrameSizeBytes());
  state_ = type.HasFormat() ? AUDIOTAPSTATE_READY : AUDIOTAPSTATE_OPEN;
}

void AudioInputTap::Start() {
  CheckNotRunning();
  Require(type_.HasFormat(), "No audio type was set");
  nbrFrames_ = 0;
  endCode_.reset();
  // What came with the end can still be taken: the chain may have gone on in the same call.
  isFramePending_ = hasAudio_ = isBehindSplitter_ = isMarkerReported_ = false;
  events_.clear();
  isNew_ = true;
  state_ = AUDIOTAPSTATE_RUNNING;
}

void AudioInputTap::Stop() {
  if (state_ != AUDIOTAPSTATE_RUNNING) return;
  isFrameAvailable_ = isFramePending_ = false;
  event_ = TapEvent();
  state_ = AUDIOTAPSTATE_READY;
}

void AudioInputTap::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  if (hasAudio_) throw InternalError(0x7de65048, "Too late for a frame offset");
  nbrFrames_ = frames;
  events_.push_back({kTapFrameOffset, frames, 0});
}

void AudioInputTap::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  if (IsEnd(notice)) {
    endCode_ = EndCodeOf(notice);
    return;
  }
  if (notice == Notice::AllSearchesDone) return;
  if (notice == Notice::Withdrawn) hasAudio_ = false;
  const auto index = static_cast<std::size_t>(notice);
  if (index >= std::size(kTapNoticeEvents)) throw InternalError(0x7de6504a, "Unknown notice");
  events_.push_back({kTapNoticeEvents[index], value, 0});
}

void AudioInputTap::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  const auto index = static_cast<std::size_t>(observation);
  if (index >= std::size(kTapObservationEvents)) {
    throw InternalError(0x949a3984, "Unknown observation");
  }
  events_.push_back({kTapObservationEvents[index], a, b});
}

void AudioInputTap::PassParam(ParamId id, ParamValue value) {
  if (state_ != AUDIOTAPSTATE_RUNNING) throw InternalError(0x8dd8f3ba, "No utterance");
  if (hasAudio_) throw InternalError(0x8de8a938, "Too late for a parameter");
  if (id == kBehindSplitter) {
    isBehindSplitter_ = true;
  } else {
    events_.push_back({id, value, 0});
  }
}

PushResult AudioInputTap::PushData(std::span<const std::byte> frame) {
  const NodeTimer timer(node_);
  CheckRunning();
  if (std::exchange(isNew_, false)) {  // what nobody took of the last utterance
    isFrameAvailable_ = false;
    event_ = TapEvent();
  }
  if (!frame.empty()) {
    if (endCode_) throw InternalError(0x7de65045, "Audio behind its end");
    if (frame.size() != frame_.size()) throw InternalError(0x7de65046, "Not one frame of audio");
    if (isFramePending_) throw InternalError(0x7de65047, "The last frame wasn't announced yet");
    std::ranges::copy(frame, frame_.begin());
    isFrameAvailable_ = false;  // the last one is gone; this one may have to wait for events
    isFramePending_ = hasAudio_ = true;
  }
  PushResult result;
  const auto announce = [&](std::uint32_t bits) {
    const bool hasTime = result.event.bits != 0;
    result.event.bits |= bits;
    if (hasTime) return;
    result.event.timeMs = type_.Timing().FramesToMs(nbrFrames_);
    result.event.source = this;
  };
  if (isBehindSplitter_ && !isMarkerReported_) {
    isMarkerReported_ = true;
    announce(kEventAllSearchesDone);
  }
  if (!events_.empty()) {
    announce(kTapHasEvent);
    event_ = events_.front();
    events_.pop_front();
    result.more = isFramePending_;
  } else if (isFramePending_) {
    announce(kTapHasFrame);
    ++nbrFrames_;
    isFrameAvailable_ = true;
    isFramePending_ = false;
  }
  result.more = result.more || !events_.empty() || endCode_;
  if (endCode_ && events_.empty() && !isFramePending_) {
    result.ended = endCode_;
    announce(kEventUtteranceEnd);
    state_ = AUDIOTAPSTATE_READY;
  }
  return result;
}

}  // namespace tessal
