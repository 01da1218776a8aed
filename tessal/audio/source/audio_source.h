// The head of an audio chain: takes blocks of audio of any size from the host, and hands them on
// frame by frame.
//
//   Start  ( PushData  Process ... until it wants data )*  EndOfData  Process ... until it has
//   ended
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "tessal/audio/chain.h"
#include "tessal/audio/consumer_slot.h"
#include "tessal/audio/frame_layout.h"
#include "tessal/audio/source/in_band_decoder.h"
#include "tessal/platform/config.h"
#include "tessal/platform/logger.h"

namespace tessal {

inline constexpr std::uint32_t AUDIOSRCSTATE_INITIAL = 0x336b5902;
inline constexpr std::uint32_t AUDIOSRCSTATE_CONSUMERSET = 0x336b592f;  // no type
inline constexpr std::uint32_t AUDIOSRCSTATE_TYPESET = 0x3e204050;      // no consumer
inline constexpr std::uint32_t AUDIOSRCSTATE_READY = 0x3d6a5766;
inline constexpr std::uint32_t AUDIOSRCSTATE_WAITINGFORDATA = 0x336b5943;
inline constexpr std::uint32_t AUDIOSRCSTATE_HASDATA = 0x336b596d;  // Process() has work

inline constexpr ParamId kSourceTimeoutMs = 0x2ab8d7de;       // 0: none
inline constexpr ParamId kSourceResynchronises = 0xa990b825;  // see InBandDataDecoder

// How time without speech counts.
enum AudioSourceMode : std::uint32_t {
  kCountAllFrames = 0,
  kCountNoFrames = 1,
  kCountByFrameInfo = 2,  // by the flag that comes with a frame
  kCountAnew = 3,         // from now on, in the same way
};

// What an audio input tap announces, and a source can be fed with again: ids of events. Others are
// parameters.
inline constexpr std::uint32_t kTapNoticeEvents[] = {
    0x8ddaf04d, 0x8ddaf08e, 0x8ddab393, 0x8ddaf6b6, 0x8ddaf703, 0x978b0f3d,
    0x978b0f92, 0x8ddaf828, 0x8ddaf9b8, 0x8ddafa08, 0x8ddafa4f, 0x8ddafa98};  // by the notice
inline constexpr std::uint32_t kTapObservationEvents[] = {0x949a3ca2, 0x8dd9103b, 0x94f65330};
inline constexpr std::uint32_t kTapFrameOffset = 0x8dda94c4;
struct TapEvent {
  std::uint32_t id = 0;  // 0: none
  std::uint32_t value = 0;
  std::uint32_t value2 = 0;
  bool operator==(const TapEvent&) const = default;
};

class AudioSource final : public AudioProducer, public AudioEventSource, public ConfigObject {
 public:
  struct Answer {
    AudioEvent event{};
    std::optional<EndCode> ended{};
    bool wantsData = false;  // else call again at once
  };

  AudioSource();
  ~AudioSource() override;

  // --- AudioProducer ---
  void SetConsumer(AudioConsumer& consumer) override;
  void ReleaseConsumer() override;

  void SetAudioType(const AudioType& type);
  void Start();
  void Stop();
  // The block must stay as it is until data are wanted again.
  void PushData(std::span<const std::byte> block);
  void EndOfData();
  // Hands on at most one frame.
  Answer Process();
  void HandleEvent(const TapEvent& event);
  // An AudioSourceMode.
  void SetMode(std::uint32_t mode);

  std::uint32_t GetState() const noexcept { return state_; }
  // Null: nobody wants to know. Must outlive the source.
  void SetLogger(EventLogger* logger) noexcept;

 private:
  void CheckCanModifyParam(ParamId) const override { CheckNotRunning(); }
  void Require(bool holds, const char* message) const;
  void CheckRunning() const { Require(IsRunning(), "No utterance is running"); }
  void CheckNotRunning() const {
    Require(!IsRunning() && !consumer_.IsAtWork(), "An utterance is running");
  }
  bool IsRunning() const noexcept {
    return state_ == AUDIOSRCSTATE_WAITINGFORDATA || state_ == AUDIOSRCSTATE_HASDATA;
  }
  void NotifyMode(std::uint32_t mode);
  void Log(EventId event, std::optional<std::uint32_t> ms = std::nullopt) const;
  void NotifyEnd(Notice notice, std::uint32_t value);

  // What happens in one call of Process.
  struct Turn {
    std::span<const std::byte> frame{};  // for the consumer; empty: none
    AudioEvent event{};
    bool isBlockDone = false;  // the host's block is used up
    bool isEnd = false;        // there is no more audio
    bool isTimeUp = false;
    bool hasStopped = false;  // the audio can't be decoded any further
  };
  Turn BeginTurn();
  PushResult ServeConsumer(Turn& turn);
  bool EndTurn(const Turn& turn, const PushResult& result);
  AudioEvent Report(const Turn& turn, bool hasEnded);

  // Frames out of blocks.
  std::span<const std::byte> NextChunk(bool& isLast);
  bool HasPartialFrame() const noexcept { return !partial_.empty() && block_.empty(); }
  void DropBlock() noexcept;
  void Pull(Turn& turn);
  void CheckFlags(std::span<const std::byte> frame, AudioEvent& event);
  void Stamp(AudioEvent& event, std::uint32_t bits);

  std::uint32_t state_ = AUDIOSRCSTATE_INITIAL;
  ConsumerSlot consumer_;
  EventLogger* logger_ = nullptr;
  ProcessingNode node_;
  AudioType inputType_, outputType_;
  InBandDataDecoder decoder_;
  FrameLayout layout_;  // of the output
  std::uint32_t mode_ = kCountAllFrames;

  // The utterance.
  std::span<const std::byte> block_;
  std::vector<std::byte> partial_;
  std::vector<std::byte> work_;
  bool hasAudio_ = false;      // announced and not used up
  bool isCallWanted_ = false;  // by the consumer
  bool isStopping_ = false;    // no more audio is taken
  bool flushesPartial_ = false;
  bool hasHeardNothing_ = true;  // no block yet
  bool isEndNotified_ = false, isEndReported_ = false;
  bool isFlagClear_ = true;
  std::optional<std::pair<Notice, std::uint32_t>> heldNotice_;
  std::uint32_t nbrPulled_ = 0, nbrDelivered_ = 0;  // frames
  std::uint32_t timeoutCount_ = 0, timeoutLimit_ = 0xFFFFFFFF;
};

}  // namespace tessal
