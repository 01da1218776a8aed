// The private heap of a handle, and how it serves as the handle's allocator.
#pragma once

#include <cstdint>
#include <memory>

#include "tessal/distance/heap/private_heap.h"
#include "tessal/tessal.h"

namespace tessal {

// Both of memBase and memSize are given or none, and so are both of the callbacks.
struct PrivateHeapConfig {
  void* memBase = nullptr;  // a block of the host; null: the heap gets memory of its own
  std::uint64_t memSize = 0;
  PrivateHeap::SysAlloc sysAlloc = nullptr;  // null: memory of the operating system
  PrivateHeap::SysRelease sysRelease = nullptr;
};

struct HeapDestroyer {
  void operator()(PrivateHeap* heap) const noexcept { heap->Destroy(); }
};
using OwnedHeap = std::unique_ptr<PrivateHeap, HeapDestroyer>;

// Throws an error with the code DISTANCE_COMPUTATION_BAD_MEMORY when the configuration has half of
// a pair, DISTANCE_COMPUTATION_NO_HEAP when the heap can't be built.
OwnedHeap DistComp_CreateHeap(const PrivateHeapConfig& config);

// An allocator over the heap, which must outlive it. Requests for 0 bytes get null; realloc then
// leaves the block as it is.
OOCAllocator AllocatorOn(PrivateHeap* heap) noexcept;

}  // namespace tessal
