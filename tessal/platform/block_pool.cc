/*
 * Serves small requests from one free list per size class, and cuts new blocks off the newest
 * chunk when a list is empty. do_deallocate finds the list again from size and alignment alone, so
 * both must be those given to do_allocate. Larger or more strictly aligned requests go to
 * upstream_ and are not among what Release returns.
 */
#include "tessal/platform/block_pool.h"

#include <algorithm>
#include <bit>
#include <new>

namespace tessal {
namespace {

constexpr std::size_t kUnit = 16;
constexpr std::size_t kLargest = 16384;  // others go straight to where the pool has its memory
constexpr std::size_t kFirstChunk = 4096;
constexpr std::size_t kLargestChunk = 262144;

// Sizes are multiples of 16 up to 512, then four for each power of two.
struct SizeClass {
  std::size_t index;
  std::size_t size;
};
// For 600: power 9, quarter 128, 5 quarters, so index 32 and size 640. Taking size - 1 keeps 1024
// in the group of power 9. The largest, 16384, gets index 51, within the 64 lists.
SizeClass ClassOf(std::size_t size) noexcept {
  if (size <= 512) {
    const std::size_t units = std::max<std::size_t>((size + kUnit - 1) / kUnit, 1);
    return {units - 1, units * kUnit};
  }
  const auto power = static_cast<std::size_t>(std::bit_width(size - 1)) - 1;  // from 9 on
  const std::size_t quarter = std::size_t{1} << (power - 2);
  const std::size_t quarters = (size + quarter - 1) / quarter;  // 5 to 8
  return {32 + 4 * (power - 9) + quarters - 5, quarters * quarter};
}

}  // namespace

BlockPool::~BlockPool() { Release(); }

void BlockPool::Release() noexcept {
  while (chunks_ != nullptr) {
    Chunk* const chunk = chunks_;
    chunks_ = chunk->next;
    upstream_->deallocate(chunk, chunk->size, alignment_);
  }
  free_.fill(nullptr);
  rest_ = nullptr;
  restSize_ = 0;
}

bool BlockPool::IsPooled(std::size_t size, std::size_t alignment) const noexcept {
  return size <= kLargest && alignment <= alignment_;
}

void* BlockPool::do_allocate(std::size_t size, std::size_t alignment) {
  if (!IsPooled(size, alignment)) return upstream_->allocate(size, alignment);
  const SizeClass wanted = ClassOf(RoundUp(size));
  if (Free* const block = free_[wanted.index]) {
    free_[wanted.index] = block->next;
    return block;
  }
  if (restSize_ < wanted.size) {
    static_assert(sizeof(Chunk) <= kUnit);
    const std::size_t last = chunks_ == nullptr ? kFirstChunk / 2 : chunks_->size;
    const std::size_t newSize =
        std::max(std::min(2 * last, kLargestChunk), std::bit_ceil(wanted.size + alignment_));
    // If this throws, nothing has changed yet, so the pool stays usable. Otherwise the rest of the
    // older chunk lies idle until Release.
    auto* const memory = static_cast<std::byte*>(upstream_->allocate(newSize, alignment_));
    chunks_ = new (memory) Chunk{chunks_, newSize};
    // The header takes a whole alignment unit, so that the blocks after it start aligned.
    rest_ = memory + alignment_;
    restSize_ = newSize - alignment_;
  }
  void* const block = rest_;
  rest_ += wanted.size;
  restSize_ -= wanted.size;
  return block;
}

void BlockPool::do_deallocate(void* block, std::size_t size, std::size_t alignment) {
  if (!IsPooled(size, alignment)) {
    upstream_->deallocate(block, size, alignment);
    return;
  }
  Free*& first = free_[ClassOf(RoundUp(size)).index];
  first = new (block) Free{first};
}

}  // namespace tessal
