// What every result of a recognition has, and how results reach those who want them.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/context/ctx.h"
#include "tessal/context/result_type.h"
#include "tessal/platform/logger.h"
#include "tessal/platform/processing_node.h"
#include "tessal/platform/ref.h"

namespace tessal {

class AudioEventSource;  // audio/chain.h

// Results hold a reference on their context, unless the context keeps the result itself.
class IResult : public SharedRefCounted {
 public:
  struct Times {
    std::uint32_t beginMs = 0, endMs = 0;
  };
  struct FxFrames {
    std::uint32_t beginOfSpeech = 0xFFFFFFFF, endOfSpeech = 0xFFFFFFFF;  // all ones: none
  };

  virtual ICtx* BorrowCtx() const = 0;  // null: none

  // Where the recognised speech lies. NotSupportedError for results that have no such times.
  virtual Times GetTimesMs() const = 0;
  // Where the front end detected speech. NotSupportedError like above.
  virtual FxFrames GetFxFrameIndices() const = 0;
  virtual std::uint32_t GetFxEOSTimeMs() const { return 0; }
  virtual std::uint32_t GetLatencyMs() const { return 0; }
  // 1 for what a recogniser made; what was read from a text has what its reader was given.
  virtual std::uint32_t GetFlag() const { return 1; }

  // What this result is besides, or has beside it: NBestResult, ITagResult, ILatticeResult,
  // IJSONResult ... Null when it offers no such thing. Good as long as this result.
  template <class T>
  T* As() noexcept {
    if (T* const self = dynamic_cast<T*>(this)) return self;
    for (const Ref<IResult>& other : companions_) {
      if (T* const found = other->template As<T>()) return found;
    }
    return nullptr;
  }
  // Some searches produce several results at once: the main one then carries the others.
  void AddCompanion(Ref<IResult> other) { companions_.push_back(std::move(other)); }

  void SetLogger(EventLogger* logger) noexcept { logger_ = logger; }
  EventLogger* GetLogger() const noexcept { return logger_; }

 private:
  EventLogger* logger_ = nullptr;
  std::vector<Ref<IResult>> companions_;
};

// Takes the results of an utterance from a producer, one after the other.
//
//   Attach  (BeginResults  PushResult*  EndResults  GetStatus*)*  Release
class IResultConsumer {
 public:
  enum class Status : std::uint32_t {
    Busy = 0,
    Finished = 1,    // has done all it wanted with this utterance
    WantsEvent = 2,  // an event is to go to the host, with GetEventSource() as its source
  };

  virtual ~IResultConsumer() = default;

  // The producer took this consumer, or let go of it.
  virtual void Attach() {}
  virtual void Release() {}

  virtual void BeginResults() = 0;
  // The consumer may keep the result.
  virtual void PushResult(Ref<IResult> result) = 0;
  // The last result of the utterance was delivered.
  virtual void EndResults() = 0;
  // The audio was stopped; no more results come.
  virtual void Stop() {}

  virtual Status PollStatus() = 0;
  // Whether it takes part in the running utterance.
  virtual bool TakesPart() const { return true; }
  // Whether it goes on working after all results were delivered.
  virtual bool IsPending() const { return false; }
  // Null: the recogniser is the source.
  virtual AudioEventSource* GetEventSource() const { return nullptr; }
  virtual ProcessingNode* BorrowProcessingNode() { return nullptr; }
  // A value that the chain above passes to result consumers.
  virtual void SetUtteranceValue(std::uint32_t) {}
};

class IResultProducer {
 public:
  virtual ~IResultProducer() = default;
  // InconsistentError when one is set already. The consumer must live until it is released.
  virtual void SetResultConsumer(IResultConsumer& consumer) = 0;
  virtual void ReleaseResultConsumer() = 0;  // StateError from inside the consumer's functions
  virtual bool HasResultConsumer() const = 0;
};

}  // namespace tessal
