// Counts allocations, for tests that promise there are none, or none but from a given resource.
//
// A program that uses any of these functions gets a global operator new that counts.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>

namespace tessal::testing {

// Calls of the global operator new so far, by all threads: whatever uses ordinary containers or the
// default memory resource. Always 0 under the address sanitizer, which has an operator new of its
// own.
std::size_t GlobalAllocations() noexcept;
// The bytes for which they asked, whether or not they were given back.
std::size_t GlobalBytes() noexcept;

// Lets only `count` more of them succeed; SIZE_MAX lets all. Not under the address sanitizer.
void FailGlobalAfter(std::size_t count) noexcept;

// Counts what goes through it, and can run out of memory at any allocation. Its blocks don't count
// as global allocations.
class CountingResource final : public std::pmr::memory_resource {
 public:
  std::size_t allocations() const noexcept { return allocations_; }
  std::size_t bytesInUse() const noexcept { return bytesInUse_; }
  // The most that was in use at one time.
  std::size_t peakBytes() const noexcept { return peakBytes_; }

  // Lets only `count` more allocations succeed.
  void FailAfter(std::size_t count) noexcept { allocationsLeft_ = count; }

 private:
  void* do_allocate(std::size_t size, std::size_t alignment) override;
  void do_deallocate(void* block, std::size_t size, std::size_t alignment) override;
  bool do_is_equal(const memory_resource& other) const noexcept override { return this == &other; }

  std::size_t allocations_ = 0;
  std::size_t bytesInUse_ = 0;
  std::size_t peakBytes_ = 0;
  std::size_t allocationsLeft_ = SIZE_MAX;
};

}  // namespace tessal::testing
