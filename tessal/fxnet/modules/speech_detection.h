// What both speech detectors take and tell: FxEndpointer and, with a network, FxNetworkDetector.
#pragma once

#include <cstdint>
#include <limits>

#include "tessal/platform/wrap.h"

namespace tessal {

inline constexpr std::uint32_t kNever = std::numeric_limits<std::uint32_t>::max();

// A hundredth of a decibel as a log level in Q25.
inline constexpr std::int64_t kCentibel = 77262;

struct EndpointSettings {
  bool isOn = false;                  // report onsets as they come; else all sound is speech
  std::uint32_t endSilenceMs = 0;     // silence that ends speech; 0: none does
  std::uint32_t longestSpeechMs = 0;  // 0: no limit
  std::uint32_t sensitivity = 50;     // 0 to 100, cut to that
  std::uint32_t onsetMs = 60;         // how long an onset must last; FxEndpointer only
  std::int32_t levelFloor = -6000;    // hundredths of a decibel: what is below is silence
  std::uint32_t gateMode = 0;         // how the side value with speech probabilities is read
  std::uint32_t holdOption = 0;       // how far the side value with flags is read: 0 to 2

  bool operator==(const EndpointSettings&) const = default;
};

enum class SpeechEvent : std::uint8_t {
  Begin,           // frame: where speech begins, before the current one
  Withdrawn,       // the onset was none
  Confirmed,       // it was one
  End,             // decided; the next one tells where
  EndFrame,        //
  Silence,         // how long there has been silence since speech, from time to time
  Resumed,         // speech goes on after silence
  LongestReached,  // as much speech as the settings allow
};

struct SpeechReport {
  SpeechEvent event;
  std::uint32_t frame;  // Silence: where it begins
  // Silence only, in frames: since the last sound, and since the last speech.
  std::uint32_t silence = 0;
  std::uint32_t totalSilence = 0;

  bool operator==(const SpeechReport&) const = default;
};

// Both detectors cut times to whole frames, twice: first to samples, then to frames.
class DetectorClock {
 public:
  DetectorClock(std::uint32_t samplingFrequency, std::uint32_t frameShift) noexcept
      : samplingFrequency_(samplingFrequency), frameShift_(frameShift) {}

  // 0 while the frame shift isn't known.
  std::uint32_t ToFrames(std::uint32_t ms) const noexcept {
    if (frameShift_ == 0) return 0;
    return Saturate<std::uint32_t>(std::uint64_t{ms} * samplingFrequency_ / 1000 / frameShift_);
  }
  std::uint32_t ToFramesOrNever(std::uint32_t ms) const noexcept {
    return ms == 0 ? kNever : ToFrames(ms);
  }
  std::uint64_t ToMs(std::uint32_t nbrFrames) const noexcept {
    return std::uint64_t{nbrFrames} * (frameShift_ * 1000ull / samplingFrequency_);
  }
  std::uint32_t samplingFrequency() const noexcept { return samplingFrequency_; }
  std::uint32_t frameShift() const noexcept { return frameShift_; }

 private:
  std::uint32_t samplingFrequency_;
  std::uint32_t frameShift_;
};

// From which log level on there may be speech; `offset` is the level of the loudest sound.
inline std::int32_t LevelFloorOf(const EndpointSettings& settings, std::int32_t offset) noexcept {
  return Saturate<std::int32_t>(offset + settings.levelFloor * kCentibel);
}

// When the next report of silence is due.
class SilenceProgress {
 public:
  void Restart() noexcept { next_ = kStepMs; }
  // True when `ms` is as long as a report needs, which then moves on.
  bool Reaches(std::uint64_t ms) noexcept {
    if (ms < next_) return false;
    next_ = (ms / kStepMs + 1) * kStepMs;
    return true;
  }
  bool hasReported() const noexcept { return next_ > kStepMs; }

 private:
  static constexpr std::uint64_t kStepMs = 50;

  std::uint64_t next_ = kStepMs;
};

// Counts the frames of a run of speech up to the longest allowed.
class SpeechRun {
 public:
  void Restart() noexcept { *this = {}; }
  void Count() noexcept { ++nbrFrames_; }
  // True once in a run.
  bool Exceeds(std::uint32_t longest) noexcept {
    if (isReported_ || nbrFrames_ == 0 || longest == kNever || nbrFrames_ < longest) return false;
    return isReported_ = true;
  }

 private:
  std::uint32_t nbrFrames_ = 0;
  bool isReported_ = false;
};

}  // namespace tessal
