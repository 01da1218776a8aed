// Hands one stream to several consumers, and puts their answers together.
#pragma once

#include <deque>
#include <vector>

#include "tessal/audio/chain.h"
#include "tessal/audio/consumer_slot.h"
#include "tessal/platform/processing_node.h"
#include "tessal/platform/scoped_value.h"

namespace tessal {

inline constexpr std::uint32_t kSplitterClosed = 0x339340b1;
inline constexpr std::uint32_t kSplitterOpen = 0x339340d9;
inline constexpr std::uint32_t kSplitterClosedWithConsumers = 0x339340c5;
inline constexpr std::uint32_t kSplitterReady = 0x339340fb;
inline constexpr std::uint32_t kSplitterRunning = 0x33934126;

class Splitter final : public AudioConsumer, public AudioEventSource {
 public:
  // What becomes of the others when one consumer has ended.
  enum class EndMode : std::uint32_t {
    StopWhenIdle = 0,  // they are stopped as soon as none has anything left to hand on
    EndAll = 1,        // they are told that the audio has ended
    GoOn = 2,
  };

  // ArgError for no consumers.
  Splitter(std::uint32_t maxNrConsumers, EndMode endMode);
  void SetEndMode(EndMode endMode);

  void AddConsumer(AudioConsumer& consumer);
  void RemoveConsumer(AudioConsumer& consumer);
  void RemoveAllConsumers();
  std::uint32_t GetMaxNrConsumers() const noexcept { return maxNrConsumers_; }
  std::uint32_t GetNrFreeConsumerSlots() const noexcept {
    return maxNrConsumers_ - static_cast<std::uint32_t>(consumers_.size());
  }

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

  std::uint32_t GetState() const noexcept;

 private:
  struct Consumer {
    ConsumerSlot block;
    bool restarts = false;    // said so in this call
    bool hasEnded = false;    // gets no calls any more
    bool hasStopped = false;  // gets no data
    bool isDone = false;      // all its searches are
  };

  template <class Call>
  void ForEachLive(Call call) {
    const ScopedValue work(isAtWork_, true);
    for (Consumer& consumer : consumers_) {
      if (!consumer.hasEnded) call(consumer);
    }
  }
  void Require(bool holds, const char* message) const;
  void CheckRunning() const { Require(isRunning_, "No utterance is running"); }
  void CheckNotRunning() const { Require(!isRunning_ && !isAtWork_, "An utterance is running"); }
  void ServeConsumers(std::span<const std::byte> frame);
  void CheckEnds();
  AudioEvent MakeEvent(std::uint32_t bits);

  const std::uint32_t maxNrConsumers_;
  EndMode endMode_;
  ProcessingNode node_;
  AudioType type_;
  std::vector<Consumer> consumers_;
  bool isOpen_ = false;
  bool isRunning_ = false;
  bool isAtWork_ = false;  // and needs its list of consumers

  struct Utterance {
    std::deque<AudioEvent> events{};
    std::optional<EndCode> firstEnded;
    std::uint32_t nbrPushed = 0;  // frames
    bool hasData = false;
    bool isAnyEnded = false, isMoreWanted = false;
    bool isEndRaised = false, isEndNotified = false, areAllDone = false;
    bool isBehindSplitter = false;
  };
  Utterance utterance_;
};

}  // namespace tessal
