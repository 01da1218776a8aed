// Keeps the audio of utterances, and what was said of it, so that it can be played again.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "distance/utterance/audio_type.h"
#include "platform/param_db.h"

namespace tessal {

// What is written goes into the last utterance. Their frames are numbered in one stream, in which
// nothing was recorded between them.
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
  // What earlier utterances may take; the oldest ones go first.
  static constexpr std::size_t kMaxEarlierBytes = 16 << 20;

  // In bytes; memory is taken in such pieces, which never move. 0: 1024.
  explicit RecordedAudio(std::size_t chunkSize = 0)
      : chunkSize_(chunkSize != 0 ? chunkSize : 1024) {}

  // Drops all audio. ArgError for a type without format.
  void SetAudioType(const AudioType& type);
  const AudioType& audioType() const noexcept { return type_; }
  void BeginNextUtterance();
  // Without a type, all that counts in frames is a StateError.
  void AppendData(std::span<const std::byte> data);
  // Keeps the frames before this one.
  void TruncateAt(std::uint32_t frame);
  // The number of the first recorded frame.
  void SetFirstFrame(std::uint32_t frame);
  void AddParamRecord(ParamId id, ParamValue value) {
    utterances_.back().params.push_back({id, value});
  }
  void AddEventRecord(std::uint32_t kind, std::uint32_t a, std::uint32_t b) {
    utterances_.back().events.push_back({kind, a, b});
  }
  // Drops the audio of the utterance.
  void Reset() noexcept;
  // Drops everything.
  void Clear() noexcept;

  // What is played: at first all of it. Appending selects all again.
  Range GetRangeMs() const noexcept;
  // kUnset: from the beginning, up to the end. ArgError for times that weren't recorded,
  // InconsistentError for a beginning behind the end.
  void SelectRangeMs(std::uint32_t beginMs, std::uint32_t endMs);

  // --- reading: utterance by utterance, what lies in the range ---
  void StartReading();
  bool HasNextUtterance() const noexcept { return FindInRange(reading_ + 1) < utterances_.size(); }
  // REQUIRES: HasNextUtterance().
  void ReadNextUtterance();
  std::span<const Param> params() const noexcept { return utterances_[reading_].params; }
  std::span<const Event> events() const noexcept { return utterances_[reading_].events; }
  // The number of the frame that comes next.
  std::uint32_t GetReadPosition() const noexcept { return next_; }
  // Good until the next call; empty at the end of the utterance.
  std::span<const std::byte> ReadNextFrame();

 private:
  struct Utterance {
    std::vector<std::unique_ptr<std::byte[]>> chunks{};
    std::size_t size = 0;     // bytes recorded
    std::uint32_t first = 0;  // frame
    std::vector<Param> params{};
    std::vector<Event> events{};
  };

  void CheckType() const;
  std::uint32_t EndOf(const Utterance& utterance) const noexcept {
    const std::size_t nbrFrames = frameBytes_ != 0 ? utterance.size / frameBytes_ : 0;
    return utterance.first + static_cast<std::uint32_t>(nbrFrames);
  }
  // The last one that has audio, if any has.
  const Utterance& LastHeard() const noexcept {
    const bool isQuiet = utterances_.back().size == 0 && utterances_.size() > 1;
    return utterances_[utterances_.size() - (isQuiet ? 2 : 1)];
  }
  void SelectAll() noexcept;
  void ReadFrom(std::size_t utterance) noexcept;
  // The first one from `i` on that has frames in the range; their number: none.
  std::size_t FindInRange(std::size_t i) const noexcept;

  const std::size_t chunkSize_;
  AudioType type_;
  std::size_t frameBytes_ = 0;
  std::deque<Utterance> utterances_{1};  // only the last one may be without audio
  std::uint32_t begin_ = 0, end_ = 0;    // frames of the range

  std::size_t reading_ = 0;  // utterance
  std::uint32_t next_ = 0;   // frame to read
  std::vector<std::byte> frame_;
};

}  // namespace tessal
