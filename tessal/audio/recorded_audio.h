// Keeps the audio of utterances, and what was said of it, so that it can be played again.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "tessal/distance/utterance/audio_type.h"
#include "tessal/platform/param_db.h"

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
  // Several can read at once, each from a place of its own, whatever becomes of the recording.
  struct Place {
    std::size_t utterance = 0;
    std::uint32_t next = 0;  // number of the frame
    std::vector<std::byte> frame{};
  };
  void StartReading(Place& place) const noexcept { ReadFrom(FindInRange(0), place); }
  bool HasNextUtterance(const Place& place) const noexcept {
    return FindInRange(place.utterance + 1) < utterances_.size();
  }
  // REQUIRES: HasNextUtterance().
  void ReadNextUtterance(Place& place) const noexcept {
    ReadFrom(FindInRange(place.utterance + 1), place);
  }
  std::span<const Param> GetParams(const Place& place) const noexcept { return At(place).params; }
  std::span<const Event> GetEvents(const Place& place) const noexcept { return At(place).events; }
  // Good until the next call; empty at the end of the utterance.
  std::span<const std::byte> ReadNextFrame(Place& place) const;

  // The same from the place of the recording itself.
  void StartReading() noexcept { StartReading(place_); }
  bool HasNextUtterance() const noexcept { return HasNextUtterance(place_); }
  void ReadNextUtterance() noexcept { ReadNextUtterance(place_); }
  std::span<const Param> params() const noexcept { return GetParams(place_); }
  std::span<const Event> events() const noexcept { return GetEvents(place_); }
  std::uint32_t GetReadPosition() const noexcept { return place_.next; }
  std::span<const std::byte> ReadNextFrame() { return ReadNextFrame(place_); }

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
  const Utterance& At(const Place& place) const noexcept;
  void ReadFrom(std::size_t utterance, Place& place) const noexcept;
  // The first one from `i` on that has frames in the range; their number: none.
  std::size_t FindInRange(std::size_t i) const noexcept;

  const std::size_t chunkSize_;
  AudioType type_;
  std::size_t frameBytes_ = 0;
  std::deque<Utterance> utterances_{1};  // only the last one may be without audio
  std::uint32_t begin_ = 0, end_ = 0;    // frames of the range
  Place place_;
};

}  // namespace tessal
