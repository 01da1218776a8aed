// Where a producer keeps its result consumer.
#pragma once

#include <cstdint>
#include <utility>

#include "tessal/result/result.h"

namespace tessal {

// Calls go through `slot->...`, as with a pointer. The slot knows while one is under way: a
// consumer that was released from inside its own function would leave the caller with nobody.
class ResultConsumerSlot {
 public:
  // One call, or several for which the consumer must stay.
  class Call {
   public:
    explicit Call(ResultConsumerSlot& slot) noexcept : slot_(slot) { ++slot_.nbrCalls_; }
    ~Call() { --slot_.nbrCalls_; }
    Call(const Call&) = delete;
    IResultConsumer* operator->() const noexcept { return slot_.consumer_; }

   private:
    ResultConsumerSlot& slot_;
  };

  explicit operator bool() const noexcept { return consumer_ != nullptr; }
  Call operator->() noexcept { return Call(*this); }
  bool IsBeingCalled() const noexcept { return nbrCalls_ != 0; }
  void Set(IResultConsumer& consumer) noexcept { consumer_ = &consumer; }
  // Leaves none. REQUIRES: there is one.
  IResultConsumer& Take() noexcept { return *std::exchange(consumer_, nullptr); }

 private:
  IResultConsumer* consumer_ = nullptr;
  std::uint32_t nbrCalls_ = 0;
};

}  // namespace tessal
