// Shows from where code takes its memory, how much, and whether it gives everything back.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>

namespace tessal::testing {

// Counts what goes through it, and can run out of memory at any allocation.
class CountingResource final : public std::pmr::memory_resource {
 public:
  std::size_t bytesInUse = 0;
  std::size_t peakBytes = 0;
  std::size_t largestBlock = 0;
  std::uint64_t nbrAllocations = 0;
  // This many more allocations succeed.
  std::uint64_t allocationsLeft = ~std::uint64_t{0};

 private:
  void* do_allocate(std::size_t size, std::size_t alignment) override;
  void do_deallocate(void* block, std::size_t size, std::size_t alignment) override;
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }
};

// Calls of the global operator new on this thread, so far: whatever uses ordinary containers or the
// default memory resource. A CountingResource is not counted. Always 0 under the address sanitizer,
// which has an operator new of its own.
std::uint64_t NbrGlobalAllocations() noexcept;

}  // namespace tessal::testing
