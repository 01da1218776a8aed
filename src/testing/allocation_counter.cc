#include "testing/allocation_counter.h"

#include <atomic>
#include <cstdlib>
#include <new>

namespace {

std::atomic<std::size_t> globalAllocations = 0;

}  // namespace

// The array and nothrow forms call these two. Those with an alignment keep the library's, which do
// not count.
void* operator new(std::size_t size) {
  globalAllocations++;
  void* const block = std::malloc(size == 0 ? 1 : size);
  if (block == nullptr) throw std::bad_alloc();
  return block;
}
void operator delete(void* block) noexcept { std::free(block); }
void operator delete(void* block, std::size_t) noexcept { std::free(block); }

namespace tessal::testing {

std::size_t GlobalAllocations() noexcept { return globalAllocations; }

void* CountingResource::do_allocate(std::size_t size, std::size_t alignment) {
  void* const block = std::pmr::new_delete_resource()->allocate(size, alignment);
  allocations_++;
  bytesInUse_ += size;
  return block;
}

void CountingResource::do_deallocate(void* block, std::size_t size, std::size_t alignment) {
  std::pmr::new_delete_resource()->deallocate(block, size, alignment);
  bytesInUse_ -= size;
}

}  // namespace tessal::testing
