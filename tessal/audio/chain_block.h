// What all blocks of an audio chain share that hand data on to one consumer.
#pragma once

#include <cstdint>
#include <string_view>

#include "tessal/audio/chain.h"
#include "tessal/audio/consumer_slot.h"
#include "tessal/platform/timing_events.h"

namespace tessal {

// A block is closed or open to its producer, has a consumer or none, and runs or doesn't. What it
// may do when is said with StateErrors that carry GetState().
class ChainBlock : public AudioConsumer, public AudioProducer, public AudioEventSource {
 public:
  ChainBlock(const ChainBlock&) = delete;
  ChainBlock& operator=(const ChainBlock&) = delete;

  // --- AudioProducer ---
  void SetConsumer(AudioConsumer& consumer) override;
  void ReleaseConsumer() override;

  // --- AudioConsumer ---
  void Open() override;
  // Forgets the format.
  void Close() override;
  // InternalError for anything but one frame of the input or nothing, and for a frame while the
  // block still has something to hand on. StateError from inside another call.
  PushResult PushData(std::span<const std::byte> frame) override;
  ProcessingNode* BorrowProcessingNode() override { return &node_; }

  // Null: nobody wants to know. Must outlive the block.
  void SetLogger(EventLogger* logger) noexcept { logger_ = logger; }

  // The state as a word, which differs from block to block.
  virtual std::uint32_t GetState() const noexcept = 0;

 protected:
  // `name` must live as long as the program.
  explicit ChainBlock(std::string_view name) : node_(name, this), name_(name) {}
  ~ChainBlock() override = default;

  virtual PushResult Push(std::span<const std::byte> frame) = 0;
  // What the consumer gets; null: nothing is known.
  virtual const AudioType* BorrowOutputType() const noexcept = 0;

  void BeginRunning() noexcept {
    isRunning_ = true;
    isMoreWanted_ = false;
  }
  // Begins with it: whoever hears of the start can stop the block, but change nothing any more.
  void StartWith(AudioConsumer& consumer);
  void EndRunning() noexcept { isRunning_ = false; }
  // StateErrors that carry the message; InternalErrors where the refusal has an id.
  void Require(bool holds, const char* message, std::uint32_t id = 0) const;
  void CheckRunning(std::uint32_t id = 0) const {
    Require(isRunning_, "No utterance is running", id);
  }
  // Nor still at work for one that was stopped.
  void CheckNotRunning(std::uint32_t id = 0) const {
    Require(!isRunning_ && !consumer_.IsAtWork(), "An utterance is running", id);
  }
  // Whether an utterance may begin.
  void CheckReady(std::uint32_t id = 0) const;

  void LogText(EventId event, std::string_view text) const {
    if (logger_ != nullptr) logger_->LogText(event, text);
  }
  // Tells the logger that something that takes time begins or ends.
  void LogTiming(EventId event) const {
    if (logger_ != nullptr) logger_->LogEvent(name_, RECEVENT_CHANNEL, event, {});
  }

  ConsumerSlot consumer_;
  std::uint32_t inputFrameBytes_ = 0;
  bool isOpen_ = false;
  bool isRunning_ = false;
  ProcessingNode node_;

 private:
  std::string_view name_;
  EventLogger* logger_ = nullptr;
  bool isMoreWanted_ = false;
};

}  // namespace tessal
