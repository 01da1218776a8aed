// Frames on their way from one module to others.
//
// Every consumer reads all frames in order, at its own pace; a frame goes when all have read it. A
// queue that nobody reads takes no frames, so that nobody computes them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace tessal {

struct FxFrame {
  const std::byte* data = nullptr;  // aligned for all numbers; null: no frame
  std::uint32_t number = 0;         // since the last reset

  explicit operator bool() const noexcept { return data != nullptr; }
};

class FrameQueue {
 public:
  // `nbrAppended` is raised by each frame; it must outlive the queue.
  FrameQueue(std::uint32_t nbrConsumers, std::uint32_t* nbrAppended)
      : consumers_(nbrConsumers), nbrAppended_(nbrAppended) {}
  FrameQueue(const FrameQueue&) = delete;
  FrameQueue& operator=(const FrameQueue&) = delete;

  // Bytes of a frame. REQUIRES: no frames are queued when it changes.
  void SetFrameSize(std::uint32_t bytes) noexcept;
  std::uint32_t frameSize() const noexcept { return frameSize_; }

  // Room for one more frame, all zeros at first. Null when nobody reads. Allocates only until the
  // queue has been as long as it gets.
  std::byte* Append();
  // No frames will follow until the next reset.
  void MarkEnded() noexcept { isEnded_ = true; }

  // The next frame of a consumer. When all have read it, it stays until the next Append().
  FxFrame Read(std::uint32_t consumer) noexcept {
    if (!HasNext(consumer)) return {};
    const std::uint32_t number = consumers_[consumer].next++;
    return {reinterpret_cast<const std::byte*>(SlotOf(number).get()), number};
  }
  bool HasNext(std::uint32_t consumer) const noexcept {
    return consumers_[consumer].isAttached && consumers_[consumer].next != end_;
  }
  // Whether the consumer has read everything that will ever come. Never for one that is detached.
  bool HasEnded(std::uint32_t consumer) const noexcept {
    return isEnded_ && consumers_[consumer].isAttached && !HasNext(consumer);
  }

  // A consumer that is attached reads what comes from now on; one that isn't counts for nothing.
  void Attach(std::uint32_t consumer) noexcept;
  void Detach(std::uint32_t consumer) noexcept;
  bool IsAttached(std::uint32_t consumer) const noexcept { return consumers_[consumer].isAttached; }
  bool IsRead() const noexcept;  // by anybody

  // Drops all frames and begins to count anew.
  void Reset() noexcept;

 private:
  struct Consumer {
    bool isAttached = true;
    std::uint32_t next = 0;  // the number of the frame that it reads next
  };
  using Memory = std::unique_ptr<std::uint64_t[]>;

  Memory& SlotOf(std::uint32_t number) noexcept { return slots_[number & (slots_.size() - 1)]; }
  void MakeRoom();

  std::vector<Consumer> consumers_;
  std::uint32_t* nbrAppended_;
  std::uint32_t frameSize_ = 0;
  // The frames that are queued: [first_, end_). Frame n stands in slot n modulo their number, which
  // is a power of two. Slots keep their memory.
  std::uint32_t first_ = 0, end_ = 0;
  std::vector<Memory> slots_;
  bool isEnded_ = false;
};

}  // namespace tessal
