#include "tessal/distance/heap/chunk_bins.h"

#include <bit>

namespace tessal {

ChunkBins::ChunkBins(const void* leastAddress) noexcept : leastAddress_(leastAddress) {
  for (Ring& ring : small_) ring = {&ring, &ring};
}

void ChunkBins::Insert(Chunk* chunk) {
  const std::size_t size = chunk->Size();
  if (size >= kLeastLargeSize) {
    InsertLarge(static_cast<Node*>(chunk->Payload()), size);
    return;
  }
  const std::size_t bin = size / 8;
  InsertInRing(&small_[bin], static_cast<Ring*>(chunk->Payload()));
  smallMap_ |= 1u << bin;
}

void ChunkBins::Remove(Chunk* chunk) {
  const std::size_t size = chunk->Size();
  if (size >= kLeastLargeSize) {
    RemoveLarge(static_cast<Node*>(chunk->Payload()));
    return;
  }
  const std::size_t bin = size / 8;
  RemoveFromRing(static_cast<Ring*>(chunk->Payload()));
  if (small_[bin].next == &small_[bin]) smallMap_ &= ~(1u << bin);
}

Chunk* ChunkBins::FindSmall(std::size_t size) const noexcept {
  const std::uint32_t bins = smallMap_ & (~0u << (size / 8));
  return bins == 0 ? nullptr : ChunkOf(small_[std::countr_zero(bins)].next);
}

void ChunkBins::InsertInRing(Ring* ring, Ring* chunk) {
  CheckAddress(ring->next);
  *chunk = {ring->next, ring};
  ring->next->previous = chunk;
  ring->next = chunk;
}

void ChunkBins::RemoveFromRing(Ring* chunk) {
  CheckAddress(chunk->next);
  CheckAddress(chunk->previous);
  chunk->next->previous = chunk->previous;
  chunk->previous->next = chunk->next;
}

// 256 to 383 bytes: 0, to 511: 1, to 767: 2, to 1023: 3, ..., from 2^23 + 2^22 on: 31.
unsigned ChunkBins::BinOfLarge(std::size_t size) noexcept {
  if (size >> 24 != 0) return kBins - 1;
  const unsigned high = std::bit_width(size) - 1u;
  return 2 * (high - 8) + ((size >> (high - 1)) & 1);
}

// The highest bit in which the sizes of a bin differ. The last bin holds all large sizes.
unsigned ChunkBins::TopBit(unsigned bin) noexcept { return bin == kBins - 1 ? 63 : bin / 2 + 6; }

void ChunkBins::InsertLarge(Node* node, std::size_t size) {
  const unsigned bin = BinOfLarge(size);
  Node** link = &large_[bin];
  for (unsigned bit = TopBit(bin); *link != nullptr; --bit) {
    CheckAddress(*link);
    if (SizeOf(*link) == size) {
      InsertInRing(&(*link)->ring, &node->ring);
      node->link = nullptr;
      return;
    }
    link = &(*link)->child[(size >> bit) & 1];
  }
  *node = {{&node->ring, &node->ring}, {nullptr, nullptr}, link, bin};
  *link = node;
  largeMap_ |= 1u << bin;
}

void ChunkBins::RemoveLarge(Node* node) {
  if (node->link == nullptr) {
    RemoveFromRing(&node->ring);
    return;
  }
  CheckAddress(node->link);
  for (Node* const child : node->child) {
    if (child != nullptr) CheckAddress(child);
  }

  // What takes its place: one of the same size, else any leaf below.
  Node* heir;
  if (node->ring.next != &node->ring) {
    heir = reinterpret_cast<Node*>(node->ring.next);
    RemoveFromRing(&node->ring);
  } else {
    heir = TakeLeafBelow(node);
  }
  *node->link = heir;
  if (heir == nullptr) {
    if (large_[node->bin] == nullptr) largeMap_ &= ~(1u << node->bin);
    return;
  }
  heir->link = node->link;
  heir->bin = node->bin;
  for (int i = 0; i < 2; ++i) {
    heir->child[i] = node->child[i];
    if (heir->child[i] != nullptr) heir->child[i]->link = &heir->child[i];
  }
}

// Takes some leaf out of the trie below `node`; null when `node` is a leaf itself.
ChunkBins::Node* ChunkBins::TakeLeafBelow(Node* node) {
  Node** link = nullptr;
  for (Node* at = node; at->child[0] != nullptr || at->child[1] != nullptr; at = *link) {
    link = &at->child[at->child[1] != nullptr ? 1 : 0];
    CheckAddress(*link);
  }
  if (link == nullptr) return nullptr;
  Node* const leaf = *link;
  *link = nullptr;
  return leaf;
}

// The smallest chunk of a subtree, or `least` if none is smaller.
const ChunkBins::Node* ChunkBins::LeastOf(const Node* subtree, const Node* least) noexcept {
  for (const Node* node = subtree; node != nullptr;
       node = node->child[node->child[0] != nullptr ? 0 : 1]) {
    if (least == nullptr || SizeOf(node) < SizeOf(least)) least = node;
  }
  return least;
}

Chunk* ChunkBins::FindLeastLarge() const noexcept {
  if (largeMap_ == 0) return nullptr;
  return ChunkOf(LeastOf(large_[std::countr_zero(largeMap_)], nullptr));
}

Chunk* ChunkBins::FindLarge(std::size_t size) const noexcept {
  const unsigned bin = BinOfLarge(size);
  const Node* best = nullptr;

  // Go down as if to insert `size`. The nodes on the way may have any size of their subtree; those
  // under a child 1 that is passed by are all larger, and the deepest such child has the smallest.
  const Node* larger = nullptr;
  const Node* node = large_[bin];
  for (unsigned bit = TopBit(bin); node != nullptr; --bit) {
    if (SizeOf(node) == size) return ChunkOf(node);
    if (SizeOf(node) > size && (best == nullptr || SizeOf(node) < SizeOf(best))) best = node;
    const bool one = ((size >> bit) & 1) != 0;
    if (!one && node->child[1] != nullptr) larger = node->child[1];
    node = node->child[one];
  }
  if (larger == nullptr && best == nullptr) {
    const std::uint32_t binsAbove = largeMap_ & (~1u << bin);
    if (binsAbove == 0) return nullptr;
    larger = large_[std::countr_zero(binsAbove)];
  }
  return ChunkOf(LeastOf(larger, best));
}

}  // namespace tessal
