// Counts allocations, for tests that promise there are none, or none but from a given resource.
//
// A program that uses GlobalAllocations() gets a global operator new that counts.
#pragma once

#include <cstddef>
#include <memory_resource>

namespace tessal::testing {

// Calls of the global operator new so far, by all threads.
std::size_t GlobalAllocations() noexcept;

// Passes on to the global heap and counts.
class CountingResource final : public std::pmr::memory_resource {
 public:
  std::size_t allocations() const noexcept { return allocations_; }
  std::size_t bytesInUse() const noexcept { return bytesInUse_; }

 private:
  void* do_allocate(std::size_t size, std::size_t alignment) override;
  void do_deallocate(void* block, std::size_t size, std::size_t alignment) override;
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

  std::size_t allocations_ = 0;
  std::size_t bytesInUse_ = 0;
};

}  // namespace tessal::testing
