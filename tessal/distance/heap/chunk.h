// The pieces into which a private heap cuts its memory.
//
// Chunks lie one behind the other without a gap. Each begins with two words:
//
//     chunk -> | prevSize | head | payload ...          | prevSize | head | ...
//                                  ^ what a caller gets   ^ the next chunk
//
// `head` is the chunk's size, a multiple of 8, with flags in the bits that this leaves free. The
// size leads to the chunk behind; to the one before leads `prevSize`, which is needed only while
// that one is free, and is kept only then. So the payload of a chunk in use runs on over the first
// word of the next one, and a chunk costs its user 8 bytes.
//
// A free chunk keeps its links in its payload (chunk_bins.h). No two free chunks are neighbours:
// they are merged at once. So the chunk before a free one is always in use.
#pragma once

#include <cstddef>

namespace tessal {

struct Chunk {
  static constexpr std::size_t kHeaderSize = 16;
  static constexpr std::size_t kMinSize = 32;  // header and the links of a free chunk

  // Flags of `head`.
  static constexpr std::size_t kPrevInUse = 1;
  static constexpr std::size_t kInUse = 2;
  static constexpr std::size_t kFlags = 7;

  std::size_t prevSize;
  std::size_t head;

  std::size_t Size() const noexcept { return head & ~kFlags; }
  bool InUse() const noexcept { return (head & kInUse) != 0; }
  bool PrevInUse() const noexcept { return (head & kPrevInUse) != 0; }

  // Bytes that the user of a chunk may write.
  std::size_t UsableSize() const noexcept { return Size() - sizeof prevSize; }

  Chunk* At(std::ptrdiff_t offset) noexcept {
    return reinterpret_cast<Chunk*>(reinterpret_cast<std::byte*>(this) + offset);
  }
  Chunk* Next() noexcept { return At(static_cast<std::ptrdiff_t>(Size())); }
  // REQUIRES: !PrevInUse().
  Chunk* Previous() noexcept { return At(-static_cast<std::ptrdiff_t>(prevSize)); }

  void* Payload() noexcept { return At(kHeaderSize); }
  static Chunk* OfPayload(void* payload) noexcept {
    return static_cast<Chunk*>(payload)->At(-std::ptrdiff_t{kHeaderSize});
  }

  // Both leave this chunk's kPrevInUse as it is and tell the next chunk.
  void MarkInUse(std::size_t size) noexcept {
    head = size | kInUse | (head & kPrevInUse);
    Next()->head |= kPrevInUse;
  }
  void MarkFree(std::size_t size) noexcept {
    head = size | (head & kPrevInUse);
    Next()->prevSize = size;
    Next()->head &= ~kPrevInUse;
  }
};

}  // namespace tessal
