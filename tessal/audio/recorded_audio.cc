/*
 * Stores utterances as raw bytes in pieces of equal size and reads them back frame by frame.
 * Writing goes into the last entry of `utterances_`, which is never empty of entries, and each
 * change of the audio or its numbering selects the whole range again. Frame numbers run through
 * all utterances, so `begin_` and `end_` can cut across several of them. A reader's Place holds
 * just an index and a frame number; these are fitted to what is there when it is used, since
 * utterances may have gone meanwhile. An audio type must be set before data comes.
 */
#include "tessal/audio/recorded_audio.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "tessal/platform/error.h"

namespace tessal {

void RecordedAudio::CheckType() const {
  if (frameBytes_ == 0) throw StateError(0, "No audio type was set");
}

void RecordedAudio::SetAudioType(const AudioType& type) {
  // Checked before anything is dropped, so a failing call leaves the recording as it was.
  if (type.GetFrameSizeBytes() == 0) throw ArgError("pIAudioType : It has no format");
  // The last utterance stays with its params and events; Reset() takes only its audio.
  utterances_.erase(utterances_.begin(), utterances_.end() - 1);
  Reset();
  type_ = type;
  frameBytes_ = type.GetFrameSizeBytes();
}

// The first piece stays for the next audio.
void RecordedAudio::Reset() noexcept {
  Utterance& last = utterances_.back();
  if (last.chunks.size() > 1) last.chunks.resize(1);
  last.size = last.first = 0;
  place_.utterance = place_.next = 0;
  SelectAll();
}

void RecordedAudio::Clear() noexcept {
  utterances_.erase(utterances_.begin(), utterances_.end() - 1);
  Reset();
  type_.Reset();
  frameBytes_ = 0;
  utterances_.back().params.clear();
  utterances_.back().events.clear();
}

void RecordedAudio::BeginNextUtterance() {
  // An utterance without audio is replaced, not followed by another, so that only the last one can
  // be empty. Its params and events go too.
  if (utterances_.back().size != 0) {
    utterances_.emplace_back();
  } else {
    utterances_.back() = {};
  }
  std::size_t size = std::accumulate(
      utterances_.begin(), utterances_.end(), std::size_t{0},
      [](std::size_t sum, const Utterance& utterance) { return sum + utterance.size; });
  // With three utterances of 8 MiB the first one goes, and 16 MiB stay. The new one has no bytes,
  // so the loop ends before it would be removed.
  for (; size > kMaxEarlierBytes; utterances_.pop_front()) size -= utterances_.front().size;
  SelectAll();
}

void RecordedAudio::AppendData(std::span<const std::byte> data) {
  if (data.empty()) return;
  CheckType();
  auto& [chunks, size, first, params, events] = utterances_.back();
  // All memory is taken before `size` changes, so if it runs out, the recorded audio is still as
  // it was.
  while (chunks.size() * chunkSize_ < size + data.size()) {
    chunks.push_back(std::make_unique<std::byte[]>(chunkSize_));
  }
  while (!data.empty()) {
    const std::size_t offset = size % chunkSize_;
    const std::size_t count = std::min(chunkSize_ - offset, data.size());
    std::memcpy(chunks[size / chunkSize_].get() + offset, data.data(), count);
    size += count;
    data = data.subspan(count);
  }
  SelectAll();
}

void RecordedAudio::TruncateAt(std::uint32_t frame) {
  CheckType();
  Utterance& last = utterances_.back();
  // A number before the first frame leaves no audio; one behind the end keeps every whole frame.
  const std::uint32_t end = std::clamp(frame, last.first, EndOf(last));
  last.size = std::min(last.size, (end - last.first) * frameBytes_);
  SelectAll();
}

void RecordedAudio::SetFirstFrame(std::uint32_t frame) {
  CheckType();
  // Only the numbering moves. Utterances have to be numbered in rising order, as the range reaches
  // from the start of the first to the end of the last.
  utterances_.back().first = frame;
  SelectAll();
}

// The range.

void RecordedAudio::SelectAll() noexcept {
  begin_ = utterances_.front().first;
  end_ = EndOf(LastHeard());
}

RecordedAudio::Range RecordedAudio::GetRangeMs() const noexcept {
  return {type_.Timing().FramesToMs(begin_), type_.Timing().FramesToMs(end_)};
}

void RecordedAudio::SelectRangeMs(std::uint32_t beginMs, std::uint32_t endMs) {
  CheckType();
  const std::uint32_t first = utterances_.front().first, last = EndOf(LastHeard());
  const std::uint32_t begin = beginMs == kUnset ? first : type_.Timing().MsToFrames(beginMs);
  const std::uint32_t end = endMs == kUnset ? last : type_.Timing().MsToFrames(endMs);
  // Both ends are checked before either is set, so a refused range leaves the old one. Equal ends
  // are allowed and select nothing.
  if (begin < first) {
    throw ArgError("trying to set 'beginTimeMs' before the first recorded frame");
  }
  if (end > last) throw ArgError("trying to set 'endTimeMs' behind the last recorded frame");
  if (begin > end) throw InconsistentError("'beginTimeMs' must not be later than 'endTimeMs'");
  begin_ = begin;
  end_ = end;
}

// Reading.

std::size_t RecordedAudio::FindInRange(std::size_t i) const noexcept {
  const auto isInRange = [this](const Utterance& utterance) {
    // They share a frame if the later start lies before the earlier end: range 5 to 10 meets an
    // utterance from 8 on (8 < 10), but not one from 10 on.
    return std::max(begin_, utterance.first) < std::min(end_, EndOf(utterance));
  };
  while (i < utterances_.size() && !isInRange(utterances_[i])) ++i;
  return i;
}

// There may be fewer than when the reader came to the place.
const RecordedAudio::Utterance& RecordedAudio::At(const Place& place) const noexcept {
  return utterances_[std::min(place.utterance, utterances_.size() - 1)];
}

void RecordedAudio::ReadFrom(std::size_t utterance, Place& place) const noexcept {
  // FindInRange() gives the number of utterances if it finds none. The last one is taken then, and
  // reading yields no frame.
  place.utterance = std::min(utterance, utterances_.size() - 1);
  place.next = std::max(begin_, At(place).first);
}

std::span<const std::byte> RecordedAudio::ReadNextFrame(Place& place) const {
  const Utterance& utterance = At(place);
  // The utterance may have been replaced or renumbered since; a number before its start would make
  // the position below wrap around.
  place.next = std::max(place.next, utterance.first);
  if (place.next >= std::min(end_, EndOf(utterance))) return {};
  place.frame.resize(frameBytes_);
  std::size_t position = (place.next++ - utterance.first) * frameBytes_;
  // A frame may lie across pieces: with pieces of 500 bytes, the second frame of 320 takes 180
  // bytes from the first piece and 140 from the next.
  for (std::size_t done = 0; done < frameBytes_;) {
    const std::size_t offset = position % chunkSize_;
    const std::size_t count = std::min(chunkSize_ - offset, frameBytes_ - done);
    std::memcpy(place.frame.data() + done, utterance.chunks[position / chunkSize_].get() + offset,
                count);
    done += count;
    position += count;
  }
  return place.frame;
}

}  // namespace tessal
