// The memory of a host, as the engine takes it.
#pragma once

#include <cstddef>

#include "tessal/platform/memory.h"
#include "tessal/tessal.h"

namespace tessal {

// Adapts the host's functions, which know no alignment and promise 8 bytes only. A block that needs
// more is taken larger, and begins where its alignment allows; the word before it remembers what
// the host returned.
class HostMemory final : public MemoryResource {
 public:
  // `allocator` must outlive this object and all that is allocated from it.
  explicit HostMemory(const OOCAllocator* allocator) noexcept : allocator_(allocator) {}

 private:
  void* do_allocate(std::size_t size, std::size_t alignment) override;
  void do_deallocate(void* block, std::size_t size, std::size_t alignment) override;
  bool do_is_equal(const MemoryResource& other) const noexcept override { return this == &other; }

  const OOCAllocator* allocator_;
};

}  // namespace tessal
