// The free chunks of a private heap, sorted by size.
//
// Small chunks (below 256 bytes) have a bin for each size: a ring of chunks that is entered and
// left at the front. A bit map of the bins that hold something finds the next larger size in one
// step.
//
// Large chunks share 32 bins, two for each power of two, and each bin is a trie over the bits of
// the size. A bin for 512 to 767 bytes has the bits 1 0 in common; bit 7 decides at its root:
//
//                 560
//      bit 7 = 0 /   \ bit 7 = 1
//             520     640 - 640         <- chunks of equal size form a ring on one node
//                \ bit 6 = 1
//                 600
//
// Any chunk of a subtree may stand at its top, since all share the bits above; so a node is removed
// by putting any leaf below it in its place, and no trie is ever deeper than a size has bits. All
// sizes under child 1 are larger than those under child 0, but the node itself may have any of
// them: the smallest chunk lies somewhere on the way that takes child 0 where there is one.
//
// Users may have written where they should not. So every address that was read from a chunk is
// compared with the lowest address of the heap before it is written through; if one is too low,
// HeapDamaged is thrown and nothing more is changed.
#pragma once

#include <cstddef>
#include <cstdint>

#include "tessal/distance/heap/chunk.h"

namespace tessal {

// Ends an operation on a damaged heap; never leaves PrivateHeap.
struct HeapDamaged {};

class ChunkBins {
 public:
  static constexpr std::size_t kLeastLargeSize = 256;

  // REQUIRES: this object, too, lies at `leastAddress` or above: its rings begin here.
  explicit ChunkBins(const void* leastAddress) noexcept;

  // Memory was added to the heap.
  void IncludeAddress(const void* address) noexcept {
    if (address < leastAddress_) leastAddress_ = address;
  }
  void CheckAddress(const void* address) const {
    if (address < leastAddress_) throw HeapDamaged();
  }

  // REQUIRES: the chunk is free, has its final size, and is in no bin.
  void Insert(Chunk* chunk);
  // REQUIRES: the chunk was inserted and has the same size still.
  void Remove(Chunk* chunk);

  // All of these leave the chunk in its bin and return null when there is none.
  //
  // The smallest small chunk of at least `size` bytes.
  Chunk* FindSmall(std::size_t size) const noexcept;
  // The smallest large chunk.
  Chunk* FindLeastLarge() const noexcept;
  // The smallest large chunk of at least `size` bytes. REQUIRES: size >= kLeastLargeSize.
  Chunk* FindLarge(std::size_t size) const noexcept;

 private:
  static constexpr unsigned kBins = 32;

  // Both lie in the payload of a free chunk; the head of a small bin is a Ring of its own.
  struct Ring {
    Ring* next;
    Ring* previous;
  };
  struct Node {
    Ring ring;
    Node* child[2];
    Node** link;  // the pointer that leads here: a bin's root or a child of another node.
                  // Null: this chunk only hangs on the ring of a node of its size.
    std::uint32_t bin;
  };

  static Chunk* ChunkOf(const void* payload) noexcept {
    return Chunk::OfPayload(const_cast<void*>(payload));
  }
  static std::size_t SizeOf(const Node* node) noexcept { return ChunkOf(node)->Size(); }
  static unsigned BinOfLarge(std::size_t size) noexcept;
  static unsigned TopBit(unsigned bin) noexcept;
  static const Node* LeastOf(const Node* subtree, const Node* least) noexcept;

  void InsertInRing(Ring* ring, Ring* chunk);
  void RemoveFromRing(Ring* chunk);
  void InsertLarge(Node* node, std::size_t size);
  void RemoveLarge(Node* node);
  Node* TakeLeafBelow(Node* node);

  std::uint32_t smallMap_ = 0;  // bit i: small_[i] holds something
  std::uint32_t largeMap_ = 0;
  const void* leastAddress_;
  Ring small_[kBins];  // small_[i]: chunks of 8 * i bytes
  Node* large_[kBins] = {};
};

}  // namespace tessal
