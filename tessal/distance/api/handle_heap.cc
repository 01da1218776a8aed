/*
 * Builds a private heap from a configuration and presents it as an allocator of four plain
 * functions. The heap's own pointer travels as the allocator's user argument, and each function
 * casts it back before it forwards the call. Requests for nothing are answered here and don't
 * reach the heap.
 */
#include "tessal/distance/api/handle_heap.h"

#include "tessal/platform/error.h"

namespace tessal {
namespace {

PrivateHeap* Heap(void* user) noexcept { return static_cast<PrivateHeap*>(user); }

void* DistComp_HeapMalloc(void* heap, std::size_t size) noexcept {
  return size == 0 ? nullptr : Heap(heap)->Malloc(size);
}
void* DistComp_HeapCalloc(void* heap, std::size_t count, std::size_t size) noexcept {
  return count == 0 || size == 0 ? nullptr : Heap(heap)->Calloc(count, size);
}
// After a null for size 0 the caller still owns the block and has to free it.
void* DistComp_HeapRealloc(void* heap, void* block, std::size_t size) noexcept {
  return size == 0 ? nullptr : Heap(heap)->Realloc(block, size);
}
void DistComp_HeapFree(void* heap, void* block) noexcept { Heap(heap)->Free(block); }

}  // namespace

OwnedHeap DistComp_CreateHeap(const PrivateHeapConfig& config) {
  const bool inBlock = config.memBase != nullptr;
  if (inBlock != (config.memSize != 0) ||
      (config.sysAlloc == nullptr) != (config.sysRelease == nullptr)) {
    throw Error(ErrorKind::Arg, DISTANCE_COMPUTATION_BAD_MEMORY, "Half of a memory block");
  }
  // Past the check above both defaults apply or neither does, so a system function is never paired
  // with one of the host.
  const auto sysAlloc = config.sysAlloc != nullptr ? config.sysAlloc : PrivateHeap_SysAlloc;
  const auto sysRelease = config.sysRelease != nullptr ? config.sysRelease : PrivateHeap_SysRelease;
  OwnedHeap heap(
      inBlock ? PrivateHeap::CreateWithBase(config.memBase, config.memSize, sysAlloc, sysRelease)
              : PrivateHeap::Create(0, sysAlloc, sysRelease));
  if (heap == nullptr) {
    throw Error(ErrorKind::Resource, DISTANCE_COMPUTATION_NO_HEAP, "No room for a heap");
  }
  return heap;
}

OOCAllocator AllocatorOn(PrivateHeap* heap) noexcept {
  return {DistComp_HeapMalloc, DistComp_HeapCalloc, DistComp_HeapRealloc, DistComp_HeapFree, heap};
}

}  // namespace tessal
