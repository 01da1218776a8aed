/*
 * Keeps two separate counts of allocations, one for the global operator new and one for each
 * CountingResource. The global operators count in atomics that all threads share, while a resource
 * counts in its own plain members. Both get their memory from malloc and not from operator new, so
 * what goes through a resource doesn't show in the global numbers.
 */
#include "tessal/testing/allocation_counter.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <new>

namespace tessal::testing {
namespace {

std::atomic<std::size_t> globalAllocations = 0;
std::atomic<std::size_t> globalBytes = 0;
// SIZE_MAX is no special case: it counts down like other limits and is merely too large to be used
// up.
std::atomic<std::size_t> globalAllocationsLeft = SIZE_MAX;

// Under the address sanitizer the operators below are left out and nothing calls this.
[[maybe_unused]] void CountGlobalAllocation(std::size_t size) {
  if (globalAllocationsLeft == 0) throw std::bad_alloc();
  globalAllocationsLeft--;
  globalAllocations++;
  globalBytes += size;
}

// malloc for any alignment: for large ones, what malloc gave stands in front of the block.
void* AllocateAligned(std::size_t size, std::size_t alignment) {
  const bool aligned = alignment <= alignof(std::max_align_t);
  // malloc(0) may return null, which would look like a lack of memory, so at least one byte is
  // asked for.
  void* const whole =
      std::malloc(aligned ? std::max<std::size_t>(size, 1) : size + alignment + sizeof(void*));
  if (whole == nullptr) throw std::bad_alloc();
  if (aligned) return whole;
  const auto begin = reinterpret_cast<std::uintptr_t>(whole) + sizeof(void*);
  // Rounds up to a power of two, leaving room for the pointer in front. With alignment 64 and
  // malloc giving 0x1010, begin is 0x1018 and the block 0x1040, with the pointer at 0x1038.
  const auto block = reinterpret_cast<std::byte*>((begin + alignment - 1) & ~(alignment - 1));
  std::memcpy(block - sizeof(void*), &whole, sizeof(void*));
  return block;
}

// Needs the alignment given to AllocateAligned, which alone tells whether a pointer stands in
// front.
void FreeAligned(void* block, std::size_t alignment) noexcept {
  if (block != nullptr && alignment > alignof(std::max_align_t)) {
    std::memcpy(&block, static_cast<std::byte*>(block) - sizeof(void*), sizeof(void*));
  }
  std::free(block);
}

}  // namespace

void* CountingResource::do_allocate(std::size_t size, std::size_t alignment) {
  if (allocationsLeft_ == 0) throw std::bad_alloc();
  void* const block = AllocateAligned(size, alignment);
  // Counted after the block is there, so a failed allocation changes no number.
  allocationsLeft_--;
  allocations_++;
  bytesInUse_ += size;
  peakBytes_ = std::max(peakBytes_, bytesInUse_);
  return block;
}

void CountingResource::do_deallocate(void* block, std::size_t size, std::size_t alignment) {
  FreeAligned(block, alignment);
  bytesInUse_ -= size;
}

std::size_t GlobalAllocations() noexcept { return globalAllocations; }
std::size_t GlobalBytes() noexcept { return globalBytes; }

void FailGlobalAfter(std::size_t count) noexcept { globalAllocationsLeft = count; }

}  // namespace tessal::testing

#ifndef __SANITIZE_ADDRESS__
#ifndef _WIN32
#pragma GCC visibility push(default)  // the standard library's own code must find these too
#endif

// A program that asks for the number gets these in place of the library's. Its forms for arrays and
// those that don't throw end up here as well.
void* operator new(std::size_t size) {
  tessal::testing::CountGlobalAllocation(size);
  void* const block = std::malloc(size == 0 ? 1 : size);
  if (block == nullptr) throw std::bad_alloc();
  return block;
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }

void* operator new(std::size_t size, std::align_val_t alignment) {
  tessal::testing::CountGlobalAllocation(size);
  return tessal::testing::AllocateAligned(size, static_cast<std::size_t>(alignment));
}
void operator delete(void* block, std::align_val_t alignment) noexcept {
  tessal::testing::FreeAligned(block, static_cast<std::size_t>(alignment));
}
void operator delete(void* block, std::size_t, std::align_val_t alignment) noexcept {
  tessal::testing::FreeAligned(block, static_cast<std::size_t>(alignment));
}
#endif
