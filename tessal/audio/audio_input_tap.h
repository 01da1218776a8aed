// The end of a chain whose owner wants the frames and events themselves.
//
// It is for hosts that keep features, or send them to another machine, where an AudioSource takes
// them and the events again.
#pragma once

#include <deque>
#include <optional>
#include <vector>

#include "tessal/audio/chain.h"
#include "tessal/audio/source/audio_source.h"
#include "tessal/platform/processing_node.h"

namespace tessal {

inline constexpr std::uint32_t AUDIOTAPSTATE_CLOSED = 0x33ba46e6;
inline constexpr std::uint32_t AUDIOTAPSTATE_OPEN = 0x33ba4710;
inline constexpr std::uint32_t AUDIOTAPSTATE_READY = 0x3e1613d0;
inline constexpr std::uint32_t AUDIOTAPSTATE_RUNNING = 0x33ba472c;

// Event bits of the answers of PushData: what can be taken now.
inline constexpr std::uint32_t kTapHasFrame = 0x40;
inline constexpr std::uint32_t kTapHasEvent = 0x80;

// Everything comes out in the order in which it came down the chain, one thing a call.
class AudioInputTap final : public AudioConsumer, public AudioEventSource {
 public:
  AudioInputTap() : node_("AudioInputTap", this) {}

  // What was announced last; empty: it has been taken. Good until the next PushData.
  std::span<const std::byte> BorrowFrame();
  TapEvent FetchEvent();
  // StateError without one.
  const AudioType& GetAudioType() const;

  // --- AudioConsumer ---
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  PushResult PushData(std::span<const std::byte> frame) override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Open() override;
  void Close() override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;
  ProcessingNode* BorrowProcessingNode() override { return &node_; }

  std::uint32_t GetState() const noexcept { return state_; }

 private:
  void Require(bool holds, const char* message) const;
  void CheckOpen() const { Require(state_ != AUDIOTAPSTATE_CLOSED, "It isn't open"); }
  void CheckRunning() const { Require(state_ == AUDIOTAPSTATE_RUNNING, "No utterance is running"); }
  void CheckNotRunning() const {
    Require(state_ != AUDIOTAPSTATE_RUNNING, "An utterance is running");
  }

  std::uint32_t state_ = AUDIOTAPSTATE_CLOSED;
  ProcessingNode node_;
  AudioType type_;
  std::vector<std::byte> frame_;
  std::deque<TapEvent> events_;
  TapEvent event_;
  std::uint32_t nbrFrames_ = 0;
  std::optional<EndCode> endCode_;
  bool isFrameAvailable_ = false, isFramePending_ = false;
  bool hasAudio_ = false, isNew_ = false;
  bool isBehindSplitter_ = false, isMarkerReported_ = false;
};

}  // namespace tessal
