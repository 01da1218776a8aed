// The latest frames of a stream, by their numbers.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "tessal/platform/error.h"

namespace tessal {

// Memory: capacity * frame size, allocated by Setup only.
class FrameRing {
 public:
  // Empties the ring; the next frame has the number 0.
  void Setup(std::size_t frameSize, std::uint32_t capacity) {
    if (frameSize != frameSize_ || capacity != capacity_) {
      bytes_ = std::vector<std::byte>(frameSize * capacity);
      frameSize_ = frameSize;
      capacity_ = capacity;
    }
    Clear();
  }
  void Clear() noexcept { count_ = total_ = 0; }
  // The next frame gets this number. InternalError while there are frames.
  void SetBase(std::uint32_t number) {
    if (count_ != 0) throw InternalError(0x7de65098, "Frames are held");
    total_ = number;
  }

  // The oldest frame goes when the ring is full. InternalError without capacity.
  void Append(std::span<const std::byte> frame) {
    if (capacity_ == 0) throw InternalError(0x7de65095, "No room for frames");
    std::memcpy(Slot(total_), frame.data(), frameSize_);
    ++total_;
    if (count_ < capacity_) ++count_;
  }
  // REQUIRES: the ring isn't empty.
  void DropOldest() noexcept { --count_; }

  // Good until the frame is dropped. InternalError for a frame that isn't held.
  std::span<const std::byte> GetFrame(std::uint32_t number) const {
    if (number >= total_) throw InternalError(0x7de65096, "The frame hasn't come yet");
    if (number < GetFirstKept()) throw InternalError(0x7de65097, "The frame is gone");
    return {const_cast<FrameRing*>(this)->Slot(number), frameSize_};
  }
  std::uint32_t GetFirstKept() const noexcept { return total_ - count_; }
  std::uint32_t size() const noexcept { return count_; }
  std::uint32_t capacity() const noexcept { return capacity_; }

 private:
  std::byte* Slot(std::uint32_t number) noexcept {
    return bytes_.data() + number % capacity_ * frameSize_;
  }

  std::vector<std::byte> bytes_;
  std::size_t frameSize_ = 0;
  std::uint32_t capacity_ = 0;
  std::uint32_t count_ = 0;
  std::uint32_t total_ = 0;  // number of the next frame
};

}  // namespace tessal
