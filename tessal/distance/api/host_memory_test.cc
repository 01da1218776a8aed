/*
 * Exercises the host memory adapter and the heap's allocator on a real private heap instead of a
 * mock. The tests cover alignment and intact contents over many blocks, requests for zero bytes,
 * and the error codes of incomplete or unusable configurations.
 */
#include "tessal/distance/api/host_memory.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <cstring>
#include <random>
#include <vector>

#include "tessal/distance/api/handle_heap.h"
#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

TEST(HostMemoryTest, HonoursAlignmentsThatTheHostDoesNot) {
  // The private heap aligns to 8 bytes only, and not always to more.
  const OwnedHeap heap = DistComp_CreateHeap({});
  const OOCAllocator allocator = AllocatorOn(heap.get());
  HostMemory memory(&allocator);
  struct Block {
    std::uint8_t* data;
    std::size_t size, alignment;
  };
  std::vector<Block> blocks;
  std::mt19937 random(testing::Seed(3));
  for (int i = 0; i < 2000; ++i) {
    // Sizes run from 0 to 199 and alignments from 1 to 128, so blocks with and without a stored
    // word are mixed.
    const std::size_t size = random() % 200, alignment = std::size_t{1} << random() % 8;
    auto* const data = static_cast<std::uint8_t*>(memory.allocate(size, alignment));
    ASSERT_EQ(reinterpret_cast<std::uintptr_t>(data) % alignment, 0u);
    // The fill is the low byte of the index, 44 for block 300, so a later write into this block
    // shows up when it is read back.
    std::memset(data, i, size);
    blocks.push_back({data, size, alignment});
  }
  for (int i = 0; i < 2000; ++i) {
    const Block& block = blocks[i];
    for (std::size_t k = 0; k < block.size; ++k) ASSERT_EQ(block.data[k], i & 0xFF);
    memory.deallocate(block.data, block.size, block.alignment);
  }
  // All of it came back: one block may take nearly the whole region.
  EXPECT_NE(heap->Malloc(PrivateHeap::kGranularity - 2000), nullptr);
  // Adding 16 to this size would wrap around to 7, so the adapter has to refuse before it adds.
  EXPECT_THROW(static_cast<void>(memory.allocate(~std::size_t{0} - 8, 16)), std::bad_alloc);
}

TEST(HandleHeapTest, GivesNothingForRequestsOfNothing) {
  const OwnedHeap heap = DistComp_CreateHeap({});
  const OOCAllocator allocator = AllocatorOn(heap.get());
  EXPECT_EQ(allocator.malloc(allocator.user, 0), nullptr);
  EXPECT_EQ(allocator.calloc(allocator.user, 0, 8), nullptr);
  EXPECT_EQ(allocator.calloc(allocator.user, 8, 0), nullptr);

  char* const block = static_cast<char*>(allocator.malloc(allocator.user, 10));
  std::strcpy(block, "kept");
  EXPECT_EQ(allocator.realloc(allocator.user, block, 0), nullptr);
  EXPECT_STREQ(block, "kept");
  // A different address shows that the block is still taken; after the free, the same request gets
  // it back.
  EXPECT_NE(allocator.malloc(allocator.user, 10), block);
  allocator.free(allocator.user, block);
  EXPECT_EQ(allocator.malloc(allocator.user, 10), block);
}

TEST(HandleHeapTest, NeedsWholePairs) {
  const auto sysAlloc = [](std::size_t) -> void* { return nullptr; };
  const auto sysRelease = [](void*, std::size_t) { return 0; };
  char block[100];
  const struct {
    PrivateHeapConfig config;
    std::uint32_t code;
  } cases[] = {
      {{block, 0, nullptr, nullptr}, 3},      {{nullptr, 100, nullptr, nullptr}, 3},
      {{nullptr, 0, sysAlloc, nullptr}, 3},   {{nullptr, 0, nullptr, sysRelease}, 3},
      {{block, 100, nullptr, nullptr}, 1},     // too small
      {{nullptr, 0, sysAlloc, sysRelease}, 1}  // no memory
  };
  for (const auto& c : cases) {
    try {
      // A heap that is built after all is destroyed at the end of this statement, and the next one
      // fails the case.
      DistComp_CreateHeap(c.config);
      ADD_FAILURE() << "expected code " << c.code;
    } catch (const Error& error) {
      EXPECT_EQ(error.code(), c.code);
    }
  }
}

}  // namespace
}  // namespace tessal
