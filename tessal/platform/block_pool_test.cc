/*
 * Drives a BlockPool through 50000 random steps over an upstream that sometimes refuses memory.
 * Each block is filled with a mark taken from its step, so that overlapping blocks show when the
 * bytes are compared before going back. The end checks that upstream got everything back.
 */
#include "tessal/platform/block_pool.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <map>
#include <new>
#include <random>
#include <vector>

#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

class BlockPoolTest : public ::testing::TestWithParam<std::size_t> {};

TEST_P(BlockPoolTest, BlocksNeverOverlapWhateverComesAndGoes) {
  const std::size_t alignment = GetParam();
  testing::CountingResource upstream;
  {
    BlockPool pool(&upstream, alignment);
    struct Block {
      std::uint8_t* bytes;
      std::size_t size;
      std::uint8_t mark;
    };
    std::vector<Block> blocks;
    std::mt19937 random(testing::Seed(1));
    std::size_t held = 0;
    std::size_t most = 0;
    std::size_t nbrFailures = 0;
    for (int i = 0; i < 50000; ++i) {
      // Memory runs out now and then.
      upstream.FailAfter(random() % 4 == 0 ? 0 : SIZE_MAX);
      if (blocks.size() < 1000 && random() % 2 == 0) {
        // Picks the power first, so that small sizes are as frequent as large ones: 256 gives 256
        // to 511 bytes. Sizes reach 65535, so some requests are too large for pooling.
        const std::size_t size = std::size_t{1} << (random() % 16);
        const std::size_t wanted = size + random() % size;
        try {
          auto* const bytes = static_cast<std::uint8_t*>(pool.allocate(wanted, alignment));
          ASSERT_EQ(reinterpret_cast<std::uintptr_t>(bytes) % alignment, 0u);
          std::memset(bytes, i & 255, wanted);
          blocks.push_back({bytes, wanted, static_cast<std::uint8_t>(i)});
          held += wanted;
          most = std::max(most, held);
        } catch (const std::bad_alloc&) {
          ++nbrFailures;
        }
      } else if (!blocks.empty()) {
        // Moves a random block to the end, where removal is cheap; the order doesn't matter.
        std::swap(blocks[random() % blocks.size()], blocks.back());
        const Block block = blocks.back();
        blocks.pop_back();
        for (std::size_t at = 0; at < block.size; ++at) ASSERT_EQ(block.bytes[at], block.mark);
        pool.deallocate(block.bytes, block.size, alignment);
        held -= block.size;
      }
    }
    // With few failures, the run would say little about use after memory ran out.
    EXPECT_GT(nbrFailures, 100u);
    // Each size keeps what it once needed. If no block were used again, it would be forty times.
    EXPECT_LT(upstream.peakBytes(), 4 * most);
    for (const Block& block : blocks) pool.deallocate(block.bytes, block.size, alignment);
    pool.Release();
    EXPECT_EQ(upstream.bytesInUse(), 0u);
    // The pool must still work after Release. Its destructor then has a chunk to give back, which
    // the last check sees.
    upstream.FailAfter(SIZE_MAX);
    pool.deallocate(pool.allocate(100, 16), 100, 16);
  }
  EXPECT_EQ(upstream.bytesInUse(), 0u);
}
INSTANTIATE_TEST_SUITE_P(Alignments, BlockPoolTest, ::testing::Values(16, 64));

}  // namespace
}  // namespace tessal
