// Keeps the audio of an utterance, and what was said of it, so that it can be played again.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "distance/utterance/audio_type.h"
#include "platform/param_db.h"

namespace tessal {

class RecordedAudio {
 public:
  struct Param {
    ParamId id;
    ParamValue value;
  };
  struct Event {
    std::uint32_t kind, a, b;
  };
  struct Range {
    std::uint32_t beginMs = 0, endMs = 0;
  };
  static constexpr std::uint32_t kUnset = 0xFFFFFFFF;

  // In bytes; memory is taken in such pieces, which never move. 0: 1024.
  explicit RecordedAudio(std::size_t chunkSize = 0)
      : chunkSize_(chunkSize != 0 ? chunkSize : 1024) {}

  // Empties the recording. ArgError for a type without format.
  void SetAudioType(const AudioType& type);
  const AudioType& audioType() const noexcept { return type_; }
  // Without a type, all that counts in frames is a StateError.
  void AppendData(std::span<const std::byte> data);
  // Keeps the frames before this one.
  void TruncateAt(std::uint32_t frame);
  // The number of the first recorded frame.
  void SetFirstFrame(std::uint32_t frame);

  void AddParamRecord(ParamId id, ParamValue value) { params_.push_back({id, value}); }
  void AddEventRecord(std::uint32_t kind, std::uint32_t a, std::uint32_t b) {
    events_.push_back({kind, a, b});
  }
  std::span<const Param> params() const noexcept { return params_; }
  std::span<const Event> events() const noexcept { return events_; }

  // Drops the audio.
  void Reset() noexcept;
  // Drops everything.
  void Clear() noexcept;

  // What is played: at first all of it. Appending selects all again.
  Range GetRangeMs() const noexcept;
  // kUnset: from the begin, up to the end. ArgError for times that weren't recorded,
  // InconsistentError for a begin behind the end.
  void SelectRangeMs(std::uint32_t beginMs, std::uint32_t endMs);
  std::uint32_t GetRangeBeginFrame() const noexcept { return begin_; }

  void StartReading();
  // The next frame, good until the next call; empty at the end of the range.
  std::span<const std::byte> ReadNextFrame();

 private:
  void CheckType() const;
  std::uint32_t EndFrame() const noexcept {
    return first_ + static_cast<std::uint32_t>(frameBytes_ != 0 ? size_ / frameBytes_ : 0);
  }

  const std::size_t chunkSize_;
  std::vector<std::unique_ptr<std::byte[]>> chunks_;
  std::size_t size_ = 0;  // bytes recorded
  AudioType type_;
  std::size_t frameBytes_ = 0;
  std::uint32_t first_ = 0, begin_ = 0, end_ = 0;  // frames
  std::vector<Param> params_;
  std::vector<Event> events_;
  std::uint32_t next_ = 0;  // frame to read
  std::vector<std::byte> frame_;
};

}  // namespace tessal
