#include "recognizer/record_playback_tap.h"

#include <utility>

#include "platform/error.h"
#include "platform/first_failure.h"

namespace tessal {

std::uint32_t RecordPlaybackTap::GetState() const noexcept {
  if (isPlaying_) return kPlaying;
  if (isRunning_) return recording_ != nullptr ? kRecording : kLive;
  if (recording_ != nullptr) {
    return recording_->audioType().HasFormat() ? kHasRecording : kHasEmptyRecording;
  }
  if (isOpen_) return consumer_ != nullptr ? kReady : kOpen;
  return consumer_ != nullptr ? kClosedWithConsumer : kClosed;
}

void RecordPlaybackTap::CheckIdle() const {
  CheckNotRunning();
  Require(!isPlaying_, "A recording is being played");
}

void RecordPlaybackTap::SetOutputType(const AudioType& type) {
  if (consumer_ != nullptr) consumer_->SetAudioType(type);
  outputType_ = type;
}

// Recordings.

void RecordPlaybackTap::SetRecording(RecordedAudio& recording, Keeps keeps) {
  CheckIdle();
  Require(recording_ == nullptr, "A recording is there already");
  if (recording.audioType().HasFormat()) SetOutputType(recording.audioType());
  recording_ = &recording;
  keeps_ = keeps;
  hasRecorded_ = false;
}

void RecordPlaybackTap::ReleaseRecording() {
  CheckIdle();
  if (std::exchange(recording_, nullptr) != nullptr) SetOutputType(type_);
}

void RecordPlaybackTap::LoadNextFrame() {
  loaded_ = recording_->ReadNextFrame();
  if (loaded_.empty()) consumer_->Notify(Notice::Ended, 0);
}

void RecordPlaybackTap::StartPlayback() {
  CheckIdle();
  Require(consumer_ != nullptr, "No consumer is there");
  Require(recording_ != nullptr, "No recording is there");
  Require(recording_->audioType().HasFormat(), "The recording has no audio");
  if (outputType_ != recording_->audioType()) SetOutputType(recording_->audioType());
  recording_->StartReading();
  PlayUtterance();
}

void RecordPlaybackTap::PlayUtterance() {
  StartConsumer();
  try {
    for (const RecordedAudio::Param& param : recording_->params()) {
      consumer_->PassParam(param.id, param.value);
    }
    consumer_->SetFrameOffset(recording_->GetReadPosition());
    for (const RecordedAudio::Event& event : recording_->events()) {
      consumer_->ReportEvent(static_cast<Observation>(event.kind), event.a, event.b);
    }
    LoadNextFrame();
  } catch (...) {
    FirstFailure ignored;
    ignored.Try([&] { consumer_->Stop(); });
    throw;
  }
  wantsMore_ = false;
  isPlaying_ = true;
}

PushResult RecordPlaybackTap::PlaybackStep() {
  Require(isPlaying_, "No recording is being played");
  const NodeTimer timer(node_);
  const bool hasFrame = !wantsMore_ && !loaded_.empty();
  PushResult result = consumer_->PushData(hasFrame ? loaded_ : std::span<const std::byte>());
  wantsMore_ = result.more;
  // As a chain that goes on listening says it.
  if (recording_->HasNextUtterance() && (result.event.bits & kEventUtteranceEnd) != 0) {
    result.event.bits ^= kEventUtteranceEnd | kEventUtteranceRestarts;
  }
  if (result.ended) {
    isPlaying_ = false;
    if (recording_->HasNextUtterance()) {
      recording_->ReadNextUtterance();
      PlayUtterance();
      result.ended.reset();
    }
  } else if (hasFrame) {
    LoadNextFrame();
  }
  return result;
}

void RecordPlaybackTap::StopPlayback() {
  if (std::exchange(isPlaying_, false)) consumer_->Stop();
}

// Live audio.

void RecordPlaybackTap::SetAudioType(const AudioType& type) {
  CheckIdle();
  type_ = type;
  inputFrameBytes_ = type.GetFrameSizeBytes();
  const bool hasRecordedType = recording_ != nullptr && recording_->audioType().HasFormat();
  if (!hasRecordedType) SetOutputType(type);
}

void RecordPlaybackTap::Start() {
  CheckIdle();
  CheckReady();
  if (!type_.HasFormat()) throw InternalError(0x7de650ac, "No format of audio");
  // Its owner may have cleared the recording meanwhile.
  if (outputType_ != type_) SetOutputType(type_);
  if (recording_ != nullptr) {
    if (keeps_ == Keeps::AllUtterances && hasRecorded_ && recording_->audioType() == type_) {
      recording_->BeginNextUtterance();
    } else {
      recording_->Clear();
      recording_->SetAudioType(type_);
      hasRecorded_ = true;
    }
  }
  StartConsumer();
  BeginRunning();
}

void RecordPlaybackTap::StartConsumer() {
  consumer_->Start();
  ++nbrUtterances_;
}

void RecordPlaybackTap::Stop() {
  CheckRunning();
  EndRunning();
  consumer_->Stop();
}

PushResult RecordPlaybackTap::Push(std::span<const std::byte> frame) {
  if (recording_ != nullptr) recording_->AppendData(frame);
  const PushResult result = consumer_->PushData(frame);
  if (result.ended) EndRunning();
  return result;
}

void RecordPlaybackTap::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  if (recording_ != nullptr) recording_->SetFirstFrame(frames);
  consumer_->SetFrameOffset(frames);
}

void RecordPlaybackTap::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  consumer_->Notify(notice, value);
  if (recording_ == nullptr) return;
  if (notice == Notice::Withdrawn) recording_->Reset();
  if (notice == Notice::EndOfSpeech) recording_->TruncateAt(value);
}

void RecordPlaybackTap::ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) {
  CheckRunning();
  consumer_->ReportEvent(observation, a, b);
  if (recording_ != nullptr) {
    recording_->AddEventRecord(static_cast<std::uint32_t>(observation), a, b);
  }
}

void RecordPlaybackTap::PassParam(ParamId id, ParamValue value) {
  CheckRunning();
  consumer_->PassParam(id, value);
  if (recording_ != nullptr) recording_->AddParamRecord(id, value);
}

}  // namespace tessal
