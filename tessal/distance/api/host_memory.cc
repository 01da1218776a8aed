#include "tessal/distance/api/host_memory.h"

#include <algorithm>
#include <cstdint>
#include <new>

namespace tessal {
namespace {

constexpr std::size_t kHostAlignment = 8;

void** WordBefore(void* block) noexcept { return static_cast<void**>(block) - 1; }

}  // namespace

void* HostMemory::do_allocate(std::size_t size, std::size_t alignment) {
  const bool aligned = alignment <= kHostAlignment;
  const std::size_t more = aligned ? 0 : alignment;
  if (size > SIZE_MAX - more) throw std::bad_alloc();
  // A host may answer a request for nothing with nothing.
  void* const block = allocator_->malloc(allocator_->user, std::max<std::size_t>(size + more, 1));
  if (block == nullptr) throw std::bad_alloc();
  if (aligned) return block;

  // The next multiple of the alignment leaves 8 bytes or more for the word.
  const std::uintptr_t address = reinterpret_cast<std::uintptr_t>(block);
  void* const start = static_cast<std::byte*>(block) + (alignment - address % alignment);
  *WordBefore(start) = block;
  return start;
}

void HostMemory::do_deallocate(void* block, std::size_t, std::size_t alignment) {
  void* const taken = alignment <= kHostAlignment ? block : *WordBefore(block);
  allocator_->free(allocator_->user, taken);
}

}  // namespace tessal
