// Hands on to a consumer what a MThreadBufWriter has written in another thread: the same calls, the
// notices between the same frames.
//
//   SetSharedMemory  SetConsumer   in any order
//   Start  Process ... until it has ended      for each utterance
//
// A call of Process brings at most one frame. When it says that the reader is idle, wait until the
// writer asks for the reader (kEventReaderWanted) or is stopped; else call again at once.
//
// With a history the reader gives a consumer that ended another chance: when a mark in the frames
// behind its end says that speech goes on, it starts anew, a few frames before its end.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/audio/chain.h"
#include "tessal/audio/consumer_slot.h"
#include "tessal/platform/config.h"
#include "tessal/platform/logger.h"
#include "tessal/recognizer/frame_ring.h"
#include "tessal/recognizer/shm/shared_block_reader.h"

namespace tessal {

inline constexpr std::uint32_t kReaderInitial = 0x3392a70a;
inline constexpr std::uint32_t kReaderWithoutBlock = 0x3392a731;
inline constexpr std::uint32_t kReaderWithoutConsumer = 0x3e564a95;
inline constexpr std::uint32_t kReaderReady = 0x3e564b13;
inline constexpr std::uint32_t kReaderRunning = 0x3392a748;

inline constexpr ParamId kReaderKeepsHistory = 0x77b692bf;

class MThreadBufReader final : public AudioProducer, public ConfigObject {
 public:
  struct Answer {
    AudioEvent event{};
    std::optional<EndCode> ended{};  // Aborted: the writer was stopped
    bool isIdle = false;
  };

  MThreadBufReader();
  ~MThreadBufReader() override;

  // Refused while running. ArgError when another reader has the block.
  void SetSharedMemory(std::byte* data, std::uint64_t size);
  void RemoveSharedMemory();
  void SetConsumer(AudioConsumer& consumer) override;
  void ReleaseConsumer() override;

  // Waits for the next utterance, or begins with it.
  void Start();
  Answer Process();
  void Stop();
  // Tells the consumer the writer's format before there is an utterance.
  void SyncAudioType();
  // Nobody wants the utterances that are in the block.
  void SkipPendingUtterances();

  // Whether it runs, but there is no utterance.
  bool IsWaiting() const noexcept { return phase_ == Phase::Waiting; }
  // Whether the writer has gone on to another utterance than the one that is being read, if any.
  bool IsBehind() const noexcept;
  // Whether there is another utterance than those that are done. REQUIRES: a block.
  bool HasNewUtterance() const noexcept { return block_.HasNewUtterance(); }

  // Null: nobody wants to know. Must outlive the reader.
  void SetLogger(EventLogger* logger) noexcept;
  ProcessingNode* BorrowProcessingNode() noexcept { return &node_; }
  std::uint32_t GetState() const noexcept;

 private:
  enum class Phase { None, Waiting, Reading, Finished };
  void CheckCanModifyParam(ParamId) const override { CheckNotRunning(); }
  void Require(bool holds, const char* message) const;
  void CheckRunning() const { Require(isRunning_, "No utterance is running"); }
  void CheckNotRunning() const {
    Require(!isRunning_ && !consumer_.IsAtWork(), "An utterance is running");
  }
  void CheckReady() const;
  void CheckWriter(const char* problem);
  void Log(EventId event, std::optional<std::uint32_t> ms = std::nullopt) const;

  // --- utterances; a false answer: the writer was stopped ---
  bool ReadAudioType();
  bool BeginUtterance();
  void StartConsumer();
  void FinishUtterance();
  Answer Abort();
  void EndReading();
  Answer Step();
  bool IsIdle();

  // --- what the consumer hears ---
  void ReplayCommands();
  void ReplayForwards();
  void ReplayEvents();
  void HandleEvent(std::uint32_t kind, std::uint32_t value);
  void SkipToRestart();
  std::span<const std::byte> NextFrame();
  void KeepFrame();
  void ForgetFrames();
  void HandleAnswer(PushResult& result);
  void PassCommand(std::uint32_t id, std::uint32_t value);

  // --- history ---
  std::optional<std::uint32_t> LookAhead();
  void RestartConsumer(std::uint32_t next);

  SharedBlockReader block_;
  ConsumerSlot consumer_;
  EventLogger* logger_ = nullptr;
  ProcessingNode node_{"MThreadBufReader", this};
  AudioType recordedType_, nativeType_;
  std::optional<AudioTypeRecord> givenType_;  // to the consumer
  std::uint32_t frameSize_ = 0;
  bool isRunning_ = false;

  // The utterance.
  Phase phase_ = Phase::None;
  std::uint32_t nbrRead_ = 0;  // the number that its next frame has
  std::uint32_t nbrDelivered_ = 0;
  std::uint32_t consumerBegin_ = 0;  // the frame with which the consumer began
  std::uint32_t endFrame_ = kOpen;   // the last one that is delivered
  bool hasTakenFrame_ = false;
  bool isConsumerRunning_ = false;
  bool wantsMore_ = false;  // the consumer
  bool wasStopped_ = false;
  bool continuesAfterEnd_ = false;
  bool startsAgain_ = false;  // with the next utterance
  std::vector<std::byte> frame_;

  FrameRing history_;
  std::uint32_t replayPosition_ = 0;
  bool isReplaying_ = false;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> savedCommands_;
  std::vector<std::pair<std::uint32_t, std::uint32_t>> savedSilences_;

  static constexpr std::uint32_t kOpen = 0xFFFFFFFF;
};

}  // namespace tessal
