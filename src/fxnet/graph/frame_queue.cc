/*
 * Keeps frames of one size for several consumers that read at their own pace. Frames are numbered
 * from 0 since the last Reset: first_ is the number of the oldest one held, and each consumer
 * stores the number it reads next. Trim moves frames that no attached consumer still needs to a
 * free list, from which Append takes memory before it allocates.
 */
#include "fxnet/graph/frame_queue.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace tessal {

void FrameQueue::SetFrameSize(std::uint32_t bytes) noexcept {
  if (bytes == frameSize_) return;
  frameSize_ = bytes;
  // Memory of the old size is of no use: Free moves the waiting frames to the free list, which is
  // then emptied.
  Free();
  free_.clear();
}

bool FrameQueue::IsRead() const noexcept {
  return std::ranges::any_of(consumers_, &Consumer::isAttached);
}

std::byte* FrameQueue::Append() {
  if (!IsRead()) return nullptr;
  Memory memory;
  if (free_.empty()) {
    // Rounded up to whole words of 8 bytes: a frame of 10 bytes gets 2. New memory is zeroed, as
    // reused memory is below.
    memory = std::make_unique<std::uint64_t[]>((std::size_t{frameSize_} + 7) / 8);
    // With the free list empty, all memory is in frames_ and this new piece. Reserving for that
    // many lets Trim and Free, which must not throw, push without allocating.
    free_.reserve(frames_.size() + 1);
  } else {
    memory = std::move(free_.back());
    free_.pop_back();
    std::memset(memory.get(), 0, frameSize_);
  }
  frames_.push_back(std::move(memory));
  ++*nbrAppended_;
  return reinterpret_cast<std::byte*>(frames_.back().get());
}

bool FrameQueue::HasNext(std::uint32_t consumer) const noexcept {
  const Consumer& reader = consumers_[consumer];
  // With first_ at 5 and 3 frames held, a consumer at 7 has one left (2 < 3), and one at 8 has
  // none.
  return reader.isAttached && reader.next - first_ < frames_.size();
}

FxFrame FrameQueue::Read(std::uint32_t consumer) noexcept {
  if (!HasNext(consumer)) return {};
  const std::uint32_t number = consumers_[consumer].next++;
  // The pointer holds until the frame is freed; after that Append may reuse its memory.
  return {reinterpret_cast<const std::byte*>(frames_[number - first_].get()), number};
}

void FrameQueue::Free() noexcept {
  while (!frames_.empty()) {
    free_.push_back(std::move(frames_.front()));  // has the room: see Append
    frames_.pop_front();
    ++first_;
  }
}

void FrameQueue::Trim() noexcept {
  // Starts behind the last frame, so everything goes if nobody is attached. With frames 5 to 7
  // held and consumers at 6 and 7, only frame 5 goes.
  std::uint32_t needed = first_ + static_cast<std::uint32_t>(frames_.size());
  for (const Consumer& consumer : consumers_) {
    if (consumer.isAttached) needed = std::min(needed, consumer.next);
  }
  for (; first_ != needed; ++first_) {
    free_.push_back(std::move(frames_.front()));
    frames_.pop_front();
  }
}

void FrameQueue::Attach(std::uint32_t consumer) noexcept {
  if (consumers_[consumer].isAttached) return;
  // A new consumer starts behind the waiting frames and sees only later ones. One that is already
  // attached keeps its place.
  consumers_[consumer] = {true, first_ + static_cast<std::uint32_t>(frames_.size())};
}

void FrameQueue::Detach(std::uint32_t consumer) noexcept {
  consumers_[consumer].isAttached = false;
}

void FrameQueue::Reset() noexcept {
  Free();
  first_ = 0;
  isEnded_ = false;
  for (Consumer& consumer : consumers_) consumer.next = 0;
}

}  // namespace tessal
