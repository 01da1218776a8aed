// The end of an audio chain that hands all it gets to a reader in another thread.
//
// It never waits for the reader. When the block is nearly full it says so, and asks to be called
// again without new audio; the producer decides how to slow down. See shared_block.h.
#pragma once

#include <cstdint>

#include "tessal/audio/chain.h"
#include "tessal/platform/config.h"
#include "tessal/recognizer/shm/shared_block.h"

namespace tessal {

inline constexpr std::uint32_t kWriterClosed = 0x3392bc3e;  // without a block
inline constexpr std::uint32_t kWriterOpen = 0x3392bc52;
inline constexpr std::uint32_t kWriterClosedWithBlock = 0x3e3b1166;
inline constexpr std::uint32_t kWriterReady = 0x3e3b11c6;
inline constexpr std::uint32_t kWriterRunning = 0x3392bc63;

// Bits of its events.
inline constexpr std::uint32_t kEventFrameStored = 0x100;
inline constexpr std::uint32_t kEventReaderWanted = 0x200;  // wake the reader: there is something
inline constexpr std::uint32_t kEventNearlyFull = 0x400;

class MThreadBufWriter final : public AudioConsumer, public AudioEventSource, public ConfigObject {
 public:
  MThreadBufWriter();
  ~MThreadBufWriter() override;

  // Refused while running. DataError when another writer has the block.
  void SetSharedMemory(std::byte* data, std::uint64_t size);
  void RemoveSharedMemory();
  // The size of a block that holds so much audio; 0 while no format is known.
  std::uint64_t GetRequiredMemorySize(std::uint32_t ms);

  // --- AudioConsumer ---
  void SetAudioType(const AudioType& type) override;
  void Start() override;
  // Ended by a notice, or ByReader when the reader is done before that.
  PushResult PushData(std::span<const std::byte> frame) override;
  void Stop() override;
  void SetFrameOffset(std::uint32_t frames) override;
  void Open() override;
  void Close() override;
  void Notify(Notice notice, std::uint32_t value) override;
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override;
  void PassParam(ParamId id, ParamValue value) override;

  std::uint32_t GetState() const noexcept;

 private:
  enum class Phase { None, Started, Flowing, Ended };

  void CheckCanModifyParam(ParamId) const override { CheckNotRunning(); }
  void Require(bool holds, const char* message) const;
  void CheckRunning() const { Require(isRunning_, "No utterance is running"); }
  void CheckNotRunning() const { Require(!isRunning_, "An utterance is running"); }
  void CheckReader() const;
  bool HasUnreadUtterances() const noexcept;
  bool IsAudioTypeInBlock() const noexcept;
  void UpdateAudioType();
  void ResetRing(std::uint16_t utterance);
  bool Put(const SharedBlock::Table& table, std::uint32_t& index,
           std::initializer_list<std::uint32_t> values);
  void PutEvent(std::uint32_t kind, std::uint32_t value);
  void WakeFor(SharedBlock::Word marker);
  void StoreFrame(std::span<const std::byte> frame, AudioEvent& event);
  bool IsNearlyFull() const noexcept;

  SharedBlock block_;
  AudioType type_;
  std::uint32_t frameSize_ = 0;
  std::uint32_t version_ = 0;  // of the format in the block
  bool isOpen_ = false;
  bool isRunning_ = false;

  std::uint32_t nbrSlots_ = 0;
  std::uint32_t framePos_ = 0;  // since the ring began
  std::uint32_t eventIndex_ = 0, forwardIndex_ = 0, commandIndex_ = 0;

  // The utterance.
  Phase phase_ = Phase::None;
  std::uint16_t utteranceNumber_ = 0;
  std::uint32_t nbrFrames_ = 0;
  std::optional<EndCode> endCode_;
  bool isWakeUpPending_ = false;
  bool continuesAfterEnd_ = false;
};

}  // namespace tessal
