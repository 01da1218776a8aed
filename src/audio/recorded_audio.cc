#include "audio/recorded_audio.h"

#include <algorithm>
#include <cstring>

#include "platform/error.h"

namespace tessal {

void RecordedAudio::CheckType() const {
  if (frameBytes_ == 0) throw StateError(0, "No audio type was set");
}

void RecordedAudio::SetAudioType(const AudioType& type) {
  if (type.GetFrameSizeBytes() == 0) throw ArgError("pIAudioType");
  Reset();
  type_ = type;
  frameBytes_ = type.GetFrameSizeBytes();
  frame_.resize(frameBytes_);
}

// The first piece stays for the next utterance.
void RecordedAudio::Reset() noexcept {
  if (chunks_.size() > 1) chunks_.resize(1);
  size_ = 0;
  first_ = begin_ = end_ = next_ = 0;
}

void RecordedAudio::Clear() noexcept {
  Reset();
  type_.Reset();
  frameBytes_ = 0;
  params_.clear();
  events_.clear();
}

void RecordedAudio::AppendData(std::span<const std::byte> data) {
  if (data.empty()) return;
  CheckType();
  while (chunks_.size() * chunkSize_ < size_ + data.size()) {
    chunks_.push_back(std::make_unique<std::byte[]>(chunkSize_));
  }
  while (!data.empty()) {
    const std::size_t offset = size_ % chunkSize_;
    const std::size_t count = std::min(chunkSize_ - offset, data.size());
    std::memcpy(chunks_[size_ / chunkSize_].get() + offset, data.data(), count);
    size_ += count;
    data = data.subspan(count);
  }
  begin_ = first_;
  end_ = EndFrame();
}

void RecordedAudio::TruncateAt(std::uint32_t frame) {
  CheckType();
  begin_ = first_;
  end_ = std::clamp(frame, first_, EndFrame());
  size_ = std::min(size_, (end_ - first_) * frameBytes_);
}

void RecordedAudio::SetFirstFrame(std::uint32_t frame) {
  CheckType();
  first_ = begin_ = frame;
  end_ = EndFrame();
}

RecordedAudio::Range RecordedAudio::GetRangeMs() const noexcept {
  return {type_.Timing().FramesToMs(begin_), type_.Timing().FramesToMs(end_)};
}

void RecordedAudio::SelectRangeMs(std::uint32_t beginMs, std::uint32_t endMs) {
  CheckType();
  const std::uint32_t begin = beginMs == kUnset ? first_ : type_.Timing().MsToFrames(beginMs);
  const std::uint32_t end = endMs == kUnset ? EndFrame() : type_.Timing().MsToFrames(endMs);
  if (begin < first_) {
    throw ArgError("trying to set 'beginTimeMs' before the first recorded frame");
  }
  if (end > EndFrame()) {
    throw ArgError("trying to set 'endTimeMs' behind the last recorded frame");
  }
  if (begin > end) throw InconsistentError("'beginTimeMs' must not be later than 'endTimeMs'");
  begin_ = begin;
  end_ = end;
}

void RecordedAudio::StartReading() { next_ = begin_; }

std::span<const std::byte> RecordedAudio::ReadNextFrame() {
  if (next_ >= end_) return {};
  std::size_t position = (next_++ - first_) * frameBytes_;
  for (std::size_t done = 0; done < frameBytes_;) {
    const std::size_t offset = position % chunkSize_;
    const std::size_t count = std::min(chunkSize_ - offset, frameBytes_ - done);
    std::memcpy(frame_.data() + done, chunks_[position / chunkSize_].get() + offset, count);
    done += count;
    position += count;
  }
  return frame_;
}

}  // namespace tessal
