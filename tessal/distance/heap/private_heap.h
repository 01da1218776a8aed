// A heap of one owner, in a block of his or on memory of its own.
//
// Everything behind a handle can live here, and goes at once with the heap. The heap asks the
// system for memory only through two callbacks and gives nothing back before Destroy(). It has no
// lock: one thread at a time.
//
// Its memory consists of segments: the owner's block, and regions that SysAlloc returned. A region
// beside a segment that came from SysAlloc too is joined to it. Segments are cut into chunks
// (chunk.h). A free chunk is in one of three places:
//
//   top   the free end of the newest segment, from which chunks are cut when nothing else fits;
//   dv    the "designated victim": what was left when a chunk was last split for a small request.
//         The next small requests are cut from it, so that what is allocated together lies
//         together;
//   bins  all others, sorted by size (chunk_bins.h).
//
// A request takes the first that serves it:
//
//   small (chunks below 256 bytes)           large
//   1. a binned chunk that fits as a whole   1. the binned chunk that fits best, unless dv fits
//   2. dv                                       as well or better
//   3. the smallest binned chunk; its rest   2. dv
//      becomes dv                            3. top
//   4. top                                   4. a new region
//   5. a new region
//
// The heap's own record, this object, is the first chunk of its oldest segment:
//
//     segment:  | PrivateHeap | chunk | chunk | ... | top | foot |
//
// The foot, 96 bytes, is kept free for the day on which another segment becomes the newest. Then a
// chunk with this segment's record goes there, and behind it "fenceposts": heads that say "in use",
// so that no chunk is ever merged with what lies behind the segment.
//
// A pointer that doesn't belong to the heap is ignored by Free(). When an operation meets chunks
// that someone has written over, it ends without a result and changes nothing more.
#pragma once

#include <cstddef>
#include <cstdint>

#include "tessal/distance/heap/chunk_bins.h"

namespace tessal {

class PrivateHeap {
 public:
  // Returns a new readable and writable region of `size` bytes; null or all-ones: there is none.
  using SysAlloc = void* (*)(std::size_t size);
  // Gives back [base, base + size), one region or several that were neighbours; 0 on success.
  using SysRelease = int (*)(void* base, std::size_t size);

  // Regions are taken in multiples of this.
  static constexpr std::size_t kGranularity = 0x40000;
  // What a block must have beyond its first address that is a multiple of 8, and a byte more.
  static constexpr std::size_t kOverhead = 1312;

  // A heap on memory of its own, with room for a chunk of about `capacity` bytes before it grows.
  // Null when there is no memory.
  static PrivateHeap* Create(std::size_t capacity, SysAlloc sysAlloc,
                             SysRelease sysRelease) noexcept;
  // A heap inside the caller's block, which must outlive it; null when the block is too small.
  // SysAlloc serves what no longer fits in the block; if it is null the heap can't grow.
  static PrivateHeap* CreateWithBase(void* base, std::size_t size, SysAlloc sysAlloc,
                                     SysRelease sysRelease) noexcept;
  // Gives back all regions; the heap and all that was allocated from it are gone. Returns the
  // number of bytes that the system took back.
  std::size_t Destroy() noexcept;

  PrivateHeap(const PrivateHeap&) = delete;
  PrivateHeap& operator=(const PrivateHeap&) = delete;

  // Blocks are aligned to 8 bytes. No memory: null. A request for 0 bytes gives a block too. One
  // request can't make the heap grow by 4 GiB or more.
  void* Malloc(std::size_t size) noexcept;
  // The same, filled with zeros.
  void* Calloc(std::size_t count, std::size_t size) noexcept;
  // The block with another size; its content stays, up to the smaller size. Null: there is no
  // memory, and the block is as it was.
  void* Realloc(void* block, std::size_t size) noexcept;
  void Free(void* block) noexcept;

 private:
  struct Segment {
    std::byte* base;
    std::size_t size;
    Segment* next;  // the next older one
    std::uint32_t flags;

    std::byte* End() const noexcept { return base + size; }
    bool Holds(const void* address) const noexcept { return address >= base && address < End(); }
    bool IsFromSystem() const noexcept { return flags == kFromSystem; }
  };
  // Flags of a segment.
  static constexpr std::uint32_t kFromSystem = 1;
  static constexpr std::uint32_t kOfOwner = 8;

  PrivateHeap(const Segment& segment, SysAlloc sysAlloc, SysRelease sysRelease) noexcept;
  static PrivateHeap* BuildIn(const Segment& segment, SysAlloc sysAlloc,
                              SysRelease sysRelease) noexcept;

  Segment* FindSegment(const void* address) noexcept;

  Chunk* Allocate(std::size_t size);
  Chunk* TakeSmall(std::size_t size);
  Chunk* TakeLarge(std::size_t size);
  Chunk* TakeFromDv(std::size_t size) noexcept;
  Chunk* TakeFromTop(std::size_t size) noexcept;
  bool ResizeInPlace(Chunk* chunk, std::size_t size);
  void Dispose(Chunk* chunk);

  Chunk* Grow(std::size_t size);
  Chunk* TakeBefore(std::byte* oldBase, std::byte* region, std::size_t size);
  void AddSegment(std::byte* region, std::size_t regionSize);

  std::size_t DvSize() const noexcept { return dv_ == nullptr ? 0 : dv_->Size(); }
  void SetTop(Chunk* top, std::size_t size) noexcept;

  ChunkBins bins_;
  Chunk* dv_ = nullptr;
  Chunk* top_ = nullptr;
  std::size_t topSize_ = 0;
  Segment newest_;
  SysAlloc sysAlloc_;
  SysRelease sysRelease_;
};

// The callbacks of a heap whose owner names none: memory of the operating system.
void* PrivateHeap_SysAlloc(std::size_t size) noexcept;
int PrivateHeap_SysRelease(void* base, std::size_t size) noexcept;

}  // namespace tessal
