/*
 * Keeps frames in a ring of reusable buffers that several consumers read at their own pace.
 * Append() hands out the slot behind the newest frame; when the ring is full, MakeRoom() first
 * frees what all attached consumers have read and doubles the ring only if that gains nothing.
 */
#include "tessal/fxnet/graph/frame_queue.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace tessal {

void FrameQueue::SetFrameSize(std::uint32_t bytes) noexcept {
  if (bytes == frameSize_) return;
  frameSize_ = bytes;
  first_ = end_;
  for (Consumer& consumer : consumers_) consumer.next = end_;
  slots_.clear();
}

bool FrameQueue::IsRead() const noexcept {
  return std::ranges::any_of(consumers_, &Consumer::isAttached);
}

// Lets go of what everybody has read. Only when that isn't enough there will be more slots.
void FrameQueue::MakeRoom() {
  std::uint32_t nbrNeeded = 0;
  for (const Consumer& consumer : consumers_) {
    if (consumer.isAttached) nbrNeeded = std::max(nbrNeeded, end_ - consumer.next);
  }
  first_ = end_ - nbrNeeded;
  if (nbrNeeded < slots_.size()) return;
  // A power of two, as SlotOf() masks with the size. When 2 slots become 4, frame 6 moves from
  // slot 0 to slot 2.
  std::vector<Memory> slots(slots_.empty() ? 2 : 2 * slots_.size());
  for (std::uint32_t n = first_; n != end_; ++n) {
    slots[n & (slots.size() - 1)] = std::move(SlotOf(n));
  }
  slots_ = std::move(slots);
}

std::byte* FrameQueue::Append() {
  if (!IsRead()) return nullptr;
  if (end_ - first_ == slots_.size()) MakeRoom();
  Memory& memory = SlotOf(end_);
  if (memory) {
    // A reused slot still holds an old frame, whereas make_unique zeroes new memory itself.
    std::memset(memory.get(), 0, frameSize_);
  } else {
    memory = std::make_unique<std::uint64_t[]>((std::size_t{frameSize_} + 7) / 8);
  }
  ++end_;
  ++*nbrAppended_;
  return reinterpret_cast<std::byte*>(memory.get());
}

void FrameQueue::Attach(std::uint32_t consumer) noexcept {
  if (!consumers_[consumer].isAttached) consumers_[consumer] = {true, end_};
}

void FrameQueue::Detach(std::uint32_t consumer) noexcept {
  consumers_[consumer].isAttached = false;
}

void FrameQueue::Reset() noexcept {
  first_ = end_ = 0;
  isEnded_ = false;
  for (Consumer& consumer : consumers_) consumer.next = 0;
}

}  // namespace tessal
