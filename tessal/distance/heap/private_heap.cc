#include "tessal/distance/heap/private_heap.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "tessal/platform/system.h"

namespace tessal {
namespace {

constexpr std::size_t kRecordChunk = 1216;  // the chunk with the heap's own record
constexpr std::size_t kFoot = 96;           // behind top
constexpr std::size_t kSegmentChunk = 64;   // a chunk with the record of an older segment
constexpr std::size_t kFencepost = 8 | Chunk::kInUse | Chunk::kPrevInUse;
constexpr std::size_t kTooLarge = std::size_t{0} - 128;  // requests from here on are never served
constexpr std::size_t kMaxCapacity = std::size_t{0} - 5408;

std::byte* RoundUp(std::byte* address) noexcept {
  return address + (-reinterpret_cast<std::uintptr_t>(address) & 7);
}
std::byte* RoundDown(std::byte* address) noexcept {
  return address - (reinterpret_cast<std::uintptr_t>(address) & 7);
}

// A new region; null when there is none.
std::byte* CallSysAlloc(PrivateHeap::SysAlloc sysAlloc, std::size_t size) noexcept {
  void* const region = sysAlloc == nullptr ? nullptr : sysAlloc(size);
  if (region == reinterpret_cast<void*>(~std::uintptr_t{0})) return nullptr;
  return static_cast<std::byte*>(region);
}

// The chunk that serves a request. REQUIRES: request < kTooLarge.
constexpr std::size_t ChunkSize(std::size_t request) noexcept {
  return std::max(Chunk::kMinSize, (request + 15) & ~std::size_t{7});
}

// Uses a free chunk, which is in no bin, for a request of chunk size `size`. What is left over
// comes back as a free chunk; if it is too little for one, the request gets it and null comes back.
Chunk* Carve(Chunk* chunk, std::size_t size) noexcept {
  const std::size_t rest = chunk->Size() - size;
  if (rest < Chunk::kMinSize) {
    chunk->MarkInUse(chunk->Size());
    return nullptr;
  }
  chunk->MarkInUse(size);
  chunk->Next()->head = Chunk::kPrevInUse;
  chunk->Next()->MarkFree(rest);
  return chunk->Next();
}

}  // namespace

// --- the heap and its segments ---

PrivateHeap::PrivateHeap(const Segment& segment, SysAlloc sysAlloc, SysRelease sysRelease) noexcept
    : bins_(segment.base), newest_(segment), sysAlloc_(sysAlloc), sysRelease_(sysRelease) {}

PrivateHeap* PrivateHeap::Create(std::size_t capacity, SysAlloc sysAlloc,
                                 SysRelease sysRelease) noexcept {
  if (capacity >= kMaxCapacity) return nullptr;
  const std::size_t wanted = capacity == 0 ? kGranularity : capacity + kOverhead;
  const std::size_t size = (wanted + kGranularity - 1) & ~(kGranularity - 1);
  if (size < wanted) return nullptr;
  std::byte* const region = CallSysAlloc(sysAlloc, size);
  if (region == nullptr) return nullptr;
  return BuildIn({region, size, nullptr, kFromSystem}, sysAlloc, sysRelease);
}

PrivateHeap* PrivateHeap::CreateWithBase(void* base, std::size_t size, SysAlloc sysAlloc,
                                         SysRelease sysRelease) noexcept {
  auto* const block = static_cast<std::byte*>(base);
  const std::size_t lost = static_cast<std::size_t>(RoundUp(block) - block);
  if (size >= kMaxCapacity || size <= kOverhead + lost) return nullptr;
  return BuildIn({block, size, nullptr, kOfOwner}, sysAlloc, sysRelease);
}

PrivateHeap* PrivateHeap::BuildIn(const Segment& segment, SysAlloc sysAlloc,
                                  SysRelease sysRelease) noexcept {
  static_assert(sizeof(PrivateHeap) <= kRecordChunk - sizeof(Chunk::prevSize));
  auto* const record = reinterpret_cast<Chunk*>(RoundUp(segment.base));
  record->head = kRecordChunk | Chunk::kInUse | Chunk::kPrevInUse;
  auto* const heap = new (record->Payload()) PrivateHeap(segment, sysAlloc, sysRelease);
  Chunk* const top = record->Next();
  // The end, too, may lie between two multiples of 8.
  const auto free = RoundDown(segment.base + segment.size) - reinterpret_cast<std::byte*>(top);
  heap->SetTop(top, static_cast<std::size_t>(free) - kFoot);
  return heap;
}

std::size_t PrivateHeap::Destroy() noexcept {
  const SysRelease sysRelease = sysRelease_;
  std::size_t released = 0;
  // A segment holds its own record, and the oldest one the whole heap: read first, then release.
  for (const Segment* next = &newest_; next != nullptr;) {
    const Segment segment = *next;
    next = segment.next;
    if (segment.IsFromSystem() && sysRelease != nullptr &&
        sysRelease(segment.base, segment.size) == 0) {
      released += segment.size;
    }
  }
  return released;
}

PrivateHeap::Segment* PrivateHeap::FindSegment(const void* address) noexcept {
  Segment* segment = &newest_;
  while (segment != nullptr && !segment->Holds(address)) segment = segment->next;
  return segment;
}

// The head behind top is the foot's. It is written first: a block may be so small that top is empty
// and both heads are one.
void PrivateHeap::SetTop(Chunk* top, std::size_t size) noexcept {
  top_ = top;
  topSize_ = size;
  top->At(size)->head = kFoot;
  top->head = size | Chunk::kPrevInUse;
}

// --- growing ---

// Takes a region that holds a chunk of `size` bytes, and returns this chunk.
Chunk* PrivateHeap::Grow(std::size_t size) {
  // Regions are counted in 32 bits; what does not fit comes out too small and is refused.
  const auto regionSize =
      static_cast<std::uint32_t>((size + kFoot + kGranularity) & ~(kGranularity - 1));
  if (regionSize <= size) return nullptr;
  std::byte* const region = CallSysAlloc(sysAlloc_, regionSize);
  if (region == nullptr) return nullptr;

  if (newest_.End() == region && newest_.IsFromSystem()) {
    newest_.size += regionSize;
    SetTop(top_, topSize_ + regionSize);
  } else {
    bins_.IncludeAddress(region);
    for (Segment* segment = &newest_; segment != nullptr; segment = segment->next) {
      if (segment->base == region + regionSize && segment->IsFromSystem()) {
        segment->base = region;
        segment->size += regionSize;
        return TakeBefore(region + regionSize, region, size);
      }
    }
    AddSegment(region, regionSize);
  }
  return size < topSize_ ? TakeFromTop(size) : nullptr;
}

// Cuts a chunk of `size` bytes off the start of a region whose end is the old start of a segment;
// the rest is free and merges with what follows.
Chunk* PrivateHeap::TakeBefore(std::byte* oldBase, std::byte* region, std::size_t size) {
  auto* const chunk = reinterpret_cast<Chunk*>(RoundUp(region));
  const auto whole = static_cast<std::size_t>(RoundUp(oldBase) - RoundUp(region));
  chunk->head = size | Chunk::kInUse | Chunk::kPrevInUse;
  Chunk* const rest = chunk->Next();
  rest->head = (whole - size) | Chunk::kPrevInUse;
  Dispose(rest);
  return chunk;
}

// Makes a region the newest segment. The record of the one before goes to its own end, behind what
// is left of its top, and fenceposts fill the rest.
void PrivateHeap::AddSegment(std::byte* region, std::size_t regionSize) {
  Chunk* const oldTop = top_;
  const std::size_t left = topSize_ < Chunk::kMinSize ? 0 : topSize_;

  Chunk* const record = oldTop->At(left);
  record->head = kSegmentChunk | Chunk::kInUse | Chunk::kPrevInUse;
  auto* const older = new (record->Payload()) Segment(newest_);
  auto* const end = reinterpret_cast<std::size_t*>(RoundDown(newest_.End()));
  std::fill(&record->Next()->head, end, kFencepost);
  if (left != 0) {
    oldTop->MarkFree(left);
    bins_.Insert(oldTop);
  }

  newest_ = {region, regionSize, older, kFromSystem};
  std::byte* const top = RoundUp(region);
  const auto free = static_cast<std::size_t>(RoundDown(newest_.End()) - top);
  SetTop(reinterpret_cast<Chunk*>(top), free - kFoot);
}

// --- allocating ---

void* PrivateHeap::Malloc(std::size_t size) noexcept {
  if (size >= kTooLarge) return nullptr;
  try {
    Chunk* const chunk = Allocate(ChunkSize(size));
    return chunk == nullptr ? nullptr : chunk->Payload();
  } catch (const HeapDamaged&) {
    return nullptr;
  }
}

void* PrivateHeap::Calloc(std::size_t count, std::size_t size) noexcept {
  std::size_t bytes;
  if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
  void* const block = Malloc(bytes);
  if (block != nullptr) std::memset(block, 0, bytes);
  return block;
}

Chunk* PrivateHeap::Allocate(std::size_t size) {
  Chunk* const chunk = size < ChunkBins::kLeastLargeSize ? TakeSmall(size) : TakeLarge(size);
  if (chunk != nullptr) return chunk;
  if (size <= DvSize()) return TakeFromDv(size);
  if (size < topSize_) return TakeFromTop(size);
  return Grow(size);
}

Chunk* PrivateHeap::TakeSmall(std::size_t size) {
  Chunk* chunk = bins_.FindSmall(size);
  const bool fitsAsWhole = chunk != nullptr && chunk->Size() <= size + 8;
  if (!fitsAsWhole && size <= DvSize()) return nullptr;
  if (chunk == nullptr) chunk = bins_.FindLeastLarge();
  if (chunk == nullptr) return nullptr;

  bins_.Remove(chunk);
  if (Chunk* const rest = Carve(chunk, size)) {
    if (dv_ != nullptr) bins_.Insert(dv_);
    dv_ = rest;
  }
  return chunk;
}

Chunk* PrivateHeap::TakeLarge(std::size_t size) {
  Chunk* const chunk = bins_.FindLarge(size);
  if (chunk == nullptr) return nullptr;
  if (size <= DvSize() && DvSize() <= chunk->Size()) return nullptr;

  bins_.Remove(chunk);
  if (Chunk* const rest = Carve(chunk, size)) bins_.Insert(rest);
  return chunk;
}

Chunk* PrivateHeap::TakeFromDv(std::size_t size) noexcept {
  Chunk* const chunk = dv_;
  dv_ = Carve(chunk, size);
  return chunk;
}

// REQUIRES: size < topSize_.
Chunk* PrivateHeap::TakeFromTop(std::size_t size) noexcept {
  Chunk* const chunk = top_;
  SetTop(chunk->At(size), topSize_ - size);
  chunk->head = size | Chunk::kInUse | Chunk::kPrevInUse;
  return chunk;
}

// --- resizing ---

void* PrivateHeap::Realloc(void* block, std::size_t size) noexcept {
  if (block == nullptr) return Malloc(size);
  if (size >= kTooLarge) return nullptr;
  Chunk* const chunk = Chunk::OfPayload(block);
  try {
    bins_.CheckAddress(chunk);
    if (!chunk->InUse() || chunk->Next() <= chunk || !chunk->Next()->PrevInUse()) return nullptr;
    if (ResizeInPlace(chunk, ChunkSize(size))) return block;
  } catch (const HeapDamaged&) {
    return nullptr;
  }
  void* const moved = Malloc(size);
  if (moved == nullptr) return nullptr;
  std::memcpy(moved, block, std::min(size, chunk->UsableSize()));
  Free(block);
  return moved;
}

// Makes the chunk smaller, or larger where it is followed by enough free memory.
bool PrivateHeap::ResizeInPlace(Chunk* chunk, std::size_t size) {
  Chunk* const next = chunk->Next();
  bool tookDv = false;
  if (size > chunk->Size()) {
    const std::size_t more = size - chunk->Size();
    if (next == top_) {
      if (more >= topSize_) return false;
      SetTop(next->At(more), topSize_ - more);
      chunk->MarkInUse(size);
      return true;
    }
    if (next->InUse() || next->Size() < more) return false;
    tookDv = next == dv_;
    if (tookDv) {
      dv_ = nullptr;
    } else {
      bins_.Remove(next);
    }
    chunk->MarkInUse(chunk->Size() + next->Size());
  }

  const std::size_t restSize = chunk->Size() - size;
  if (restSize < Chunk::kMinSize) return true;
  chunk->MarkInUse(size);
  Chunk* const rest = chunk->Next();
  rest->head = restSize | Chunk::kPrevInUse;
  if (tookDv) {
    rest->MarkFree(restSize);
    dv_ = rest;
  } else {
    Dispose(rest);
  }
  return true;
}

// --- freeing ---

void PrivateHeap::Free(void* block) noexcept {
  if (FindSegment(block) == nullptr) return;
  Chunk* const chunk = Chunk::OfPayload(block);
  try {
    bins_.CheckAddress(chunk);
    if (chunk->InUse()) Dispose(chunk);
  } catch (const HeapDamaged&) {
    // Nobody is told: the chunk is lost, the heap goes on.
  }
}

// Merges a chunk that nobody uses any more with its free neighbours, and puts the result where it
// belongs: what touches top becomes part of it, what touches dv becomes dv.
void PrivateHeap::Dispose(Chunk* chunk) {
  std::size_t size = chunk->Size();
  Chunk* const next = chunk->Next();
  if (next <= chunk || !next->PrevInUse()) return;

  bool isDv = false;
  const auto absorb = [&](Chunk* neighbour) {
    bins_.CheckAddress(neighbour);
    size += neighbour->Size();
    if (neighbour == dv_) {
      isDv = true;
    } else {
      bins_.Remove(neighbour);
    }
  };
  if (!chunk->PrevInUse()) {
    chunk = chunk->Previous();
    absorb(chunk);
  }
  if (next == top_) {
    if (isDv) dv_ = nullptr;
    SetTop(chunk, size + topSize_);
    return;
  }
  if (!next->InUse()) absorb(next);

  chunk->MarkFree(size);
  if (isDv) {
    dv_ = chunk;
  } else {
    bins_.Insert(chunk);
  }
}

// --- memory of the system ---

void* PrivateHeap_SysAlloc(std::size_t size) noexcept { return SystemAllocate(size); }

int PrivateHeap_SysRelease(void* base, std::size_t size) noexcept {
  return SystemRelease(base, size) ? 0 : -1;
}

}  // namespace tessal
