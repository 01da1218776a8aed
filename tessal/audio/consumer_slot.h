// Where a block keeps its consumer, and what becomes of a block that is stopped while it calls it.
//
// A host with one thread may stop a chain from inside any function that the chain calls: when the
// first result is enough for it, say. Then one rule holds for all blocks: whoever has been stopped
// asks its consumer nothing more, until it starts it anew, and has `Aborted` as the answer of
// PushData. Until the calls have returned it can neither be changed nor started.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "tessal/audio/chain.h"
#include "tessal/platform/first_failure.h"
#include "tessal/platform/scoped_value.h"

namespace tessal {

// Calls go through `slot->...`, as with a pointer.
class ConsumerSlot final : public AudioConsumer {
 public:
  ConsumerSlot(AudioConsumer* consumer = nullptr) noexcept : consumer_(consumer) {}
  AudioConsumer* get() const noexcept { return consumer_; }
  bool operator==(std::nullptr_t) const noexcept { return consumer_ == nullptr; }
  AudioConsumer* operator->() noexcept { return this; }
  AudioConsumer& operator*() noexcept { return *this; }

  // While the answer lives, the block is at work.
  ScopedValue<bool> BeginWork() noexcept { return {isAtWork_, true}; }
  bool IsAtWork() const noexcept { return isAtWork_ || isBeingTold_; }
  // Whether the consumer takes in something that has no answer, such as its start.
  bool IsBeingTold() const noexcept { return isBeingTold_; }
  bool IsStopped() const noexcept { return isStopped_; }

  void Start() override {
    isStopped_ = false;
    Tell([&] { consumer_->Start(); });
  }
  PushResult PushData(std::span<const std::byte> frame) override {
    PushResult answer;
    if (!isStopped_) answer = consumer_->PushData(frame);
    return isStopped_ ? PushResult{.ended = EndCode::Aborted} : answer;
  }
  // Waits until the consumer has taken in what it is being told.
  void Stop() override {
    isStopped_ = true;
    if (!isBeingTold_) consumer_->Stop();
  }
  void SetFrameOffset(std::uint32_t frames) override {
    Tell([&] { consumer_->SetFrameOffset(frames); });
  }
  void Notify(Notice notice, std::uint32_t value) override {
    Tell([&] { consumer_->Notify(notice, value); });
  }
  void ReportEvent(Observation observation, std::uint32_t a, std::uint32_t b) override {
    Tell([&] { consumer_->ReportEvent(observation, a, b); });
  }
  void PassParam(ParamId id, ParamValue value) override {
    Tell([&] { consumer_->PassParam(id, value); });
  }

  // --- between utterances ---
  void SetAudioType(const AudioType& type) override { consumer_->SetAudioType(type); }
  void Open() override { consumer_->Open(); }
  void Close() override { consumer_->Close(); }
  ProcessingNode* BorrowProcessingNode() override { return consumer_->BorrowProcessingNode(); }

 private:
  template <class Call>
  void Tell(const Call& call) {
    if (isStopped_) return;
    const bool isInside = isBeingTold_;
    const ScopedValue telling(isBeingTold_, true);
    FirstFailure failure;
    failure.Try(call);
    if (isStopped_ && !isInside) failure.Try([&] { consumer_->Stop(); });
    failure.Throw();
  }

  AudioConsumer* consumer_;
  bool isAtWork_ = false;
  bool isBeingTold_ = false;
  bool isStopped_ = false;
};

}  // namespace tessal
