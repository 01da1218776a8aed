#include "tessal/recognizer/record_playback_tap.h"

#include <utility>

#include "tessal/platform/error.h"
#include "tessal/platform/first_failure.h"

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
  CheckNotPlaying();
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

// Also by a consumer that has stopped the tap. It hears of the format at the next start.
void RecordPlaybackTap::ReleaseRecording() {
  Require(!isRunning_, "An utterance is running");
  CheckNotPlaying();
  if (std::exchange(recording_, nullptr) != nullptr && !consumer_.IsAtWork()) SetOutputType(type_);
}

void RecordPlaybackTap::LoadNextFrame() {
  if (!isPlaying_) return;
  loaded_ = recording_->ReadNextFrame(place_);
  if (loaded_.empty()) consumer_->Notify(Notice::Ended, 0);
}

void RecordPlaybackTap::StartPlayback() {
  CheckIdle();
  Require(consumer_ != nullptr, "No consumer is there");
  Require(recording_ != nullptr, "No recording is there");
  Require(recording_->audioType().HasFormat(), "The recording has no audio");
  if (outputType_ != recording_->audioType()) SetOutputType(recording_->audioType());
  recording_->StartReading(place_);
  PlayUtterance();
}

void RecordPlaybackTap::PlayUtterance() {
  // The consumer may stop the tap, and change the recording, with each call.
  const auto copy = [](const auto& records) { return std::vector(records.begin(), records.end()); };
  const std::vector params = copy(recording_->GetParams(place_));
  const std::vector events = copy(recording_->GetEvents(place_));
  wantsMore_ = false;
  isPlaying_ = true;
  bool hasStarted = false;
  try {
    consumer_->Start();
    hasStarted = true;
    ++nbrUtterances_;
    for (const RecordedAudio::Param& param : params) consumer_->PassParam(param.id, param.value);
    consumer_->SetFrameOffset(place_.next);
    for (const RecordedAudio::Event& event : events) {
      consumer_->ReportEvent(static_cast<Observation>(event.kind), event.a, event.b);
    }
    LoadNextFrame();
  } catch (...) {
    isPlaying_ = false;
    FirstFailure ignored;
    if (hasStarted) ignored.Try([&] { consumer_->Stop(); });
    throw;
  }
}

PushResult RecordPlaybackTap::PlaybackStep() {
  Require(isPlaying_, "No recording is being played");
  Require(!consumer_.IsAtWork(), "It is at work already");
  const NodeTimer timer(node_);
  const auto work = consumer_.BeginWork();
  const bool hasFrame = !wantsMore_ && !loaded_.empty();
  PushResult result = consumer_->PushData(hasFrame ? loaded_ : std::span<const std::byte>());
  if (!isPlaying_) return result;
  wantsMore_ = result.more;
  // As a chain that goes on listening says it.
  if (recording_->HasNextUtterance(place_) && (result.event.bits & kEventUtteranceEnd) != 0) {
    result.event.bits ^= kEventUtteranceEnd | kEventUtteranceRestarts;
  }
  if (!result.ended) {
    if (hasFrame) LoadNextFrame();
  } else if (recording_->HasNextUtterance(place_)) {
    recording_->ReadNextUtterance(place_);
    PlayUtterance();
    result.ended.reset();
  } else {
    isPlaying_ = false;
  }
  if (!isPlaying_ && !result.ended) result.ended = EndCode::Aborted;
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
  nextFrame_ = 0;
  StartWith(*consumer_);
  ++nbrUtterances_;
}

// Also between utterances: a gate that stayed closed tells whoever waits behind it.
void RecordPlaybackTap::Stop() {
  CheckNotPlaying();
  Require(isOpen_ && consumer_ != nullptr, "No utterance is running");
  EndRunning();
  consumer_->Stop();
}

// The recording, if there is one. Where its owner has cleared it, it begins anew.
RecordedAudio* RecordPlaybackTap::GetWritten() {
  if (recording_ != nullptr && recording_->audioType() != type_) {
    recording_->SetAudioType(type_);
    recording_->SetFirstFrame(nextFrame_);
  }
  return recording_;
}

PushResult RecordPlaybackTap::Push(std::span<const std::byte> frame) {
  if (RecordedAudio* const recording = GetWritten()) recording->AppendData(frame);
  if (!frame.empty()) ++nextFrame_;
  const PushResult result = consumer_->PushData(frame);
  if (result.ended) EndRunning();
  return result;
}

void RecordPlaybackTap::SetFrameOffset(std::uint32_t frames) {
  CheckRunning();
  consumer_->SetFrameOffset(frames);
  nextFrame_ = frames;
  if (RecordedAudio* const recording = GetWritten()) recording->SetFirstFrame(frames);
}

void RecordPlaybackTap::Notify(Notice notice, std::uint32_t value) {
  CheckRunning();
  consumer_->Notify(notice, value);
  RecordedAudio* const recording = GetWritten();
  if (recording == nullptr) return;
  if (notice == Notice::Withdrawn) recording->Reset();
  if (notice == Notice::EndOfSpeech) recording->TruncateAt(value);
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
