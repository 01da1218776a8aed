// The input frames of an utterance, by frame index.
//
// Whoever sets frames keeps one; network models read their input from it, and the speaker profile
// learns from it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "tessal/platform/memory.h"

namespace tessal {

// As the number of a frame: there is none.
inline constexpr std::uint32_t kNoFrame = 0xFFFFFFFF;

// Items of equal size that never move, so pointers into them stay good until Clear().
class FrameArray {
 public:
  FrameArray(std::uint32_t itemSize, MemoryResource* resource)
      : itemSize_(itemSize), resource_(resource), blocks_(resource) {}

  std::uint32_t itemSize() const noexcept { return itemSize_; }
  std::uint32_t size() const noexcept { return size_; }

  // A new item at the end. The caller must write all of it. Allocates for every hundredth item that
  // is new since the construction.
  std::byte* Append() {
    if (first_ + size_ == blocks_.size() * kItemsPerBlock) {
      blocks_.push_back(Buffer(resource_, std::size_t{kItemsPerBlock} * itemSize_));
    }
    return ItemN(size_++);
  }

  // REQUIRES: index < size().
  const std::byte* ItemN(std::uint32_t index) const noexcept {
    index += first_;
    return blocks_[index / kItemsPerBlock].data() + std::size_t{index % kItemsPerBlock} * itemSize_;
  }
  std::byte* ItemN(std::uint32_t index) noexcept {
    return const_cast<std::byte*>(std::as_const(*this).ItemN(index));
  }

  // Forgets the first `count` items; those behind get their numbers. REQUIRES: count <= size().
  void DropFirst(std::uint32_t count) noexcept {
    size_ -= count;
    first_ += count;
    const std::uint32_t nbrBlocks = first_ / kItemsPerBlock;
    std::ranges::rotate(blocks_, blocks_.begin() + nbrBlocks);
    first_ %= kItemsPerBlock;
  }
  // Keeps the memory.
  void Clear() noexcept { size_ = first_ = 0; }

 private:
  static constexpr std::uint32_t kItemsPerBlock = 100;

  std::uint32_t itemSize_;
  std::uint32_t size_ = 0;
  std::uint32_t first_ = 0;  // place of item 0 in the first block
  MemoryResource* resource_;
  std::pmr::vector<Buffer> blocks_;
};

}  // namespace tessal
