#include "tessal/distance/heap/chunk_bins.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <random>
#include <set>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// Free chunks far apart from each other. `size` is what their head says; only the first 80 bytes of
// each exist, and the word behind the chunk is not touched by the bins.
struct FakeChunk {
  std::uint64_t words[10];
  Chunk* WithSize(std::size_t size) {
    words[1] = size | Chunk::kPrevInUse;
    return reinterpret_cast<Chunk*>(words);
  }
};

std::size_t SizeOf(const Chunk* chunk) { return chunk == nullptr ? 0 : chunk->Size(); }

// The first of `sizes` from `from` up to `end`, 0 when there is none.
std::size_t First(const std::multiset<std::size_t>& sizes, std::size_t from, std::size_t end) {
  const auto found = sizes.lower_bound(from);
  return found == sizes.end() || *found >= end ? 0 : *found;
}

TEST(ChunkBinsTest, FindTheBestFittingChunk) {
  std::mt19937 random(testing::Seed(5));
  const auto randomSize = [&] {
    const std::size_t bits = 5 + random() % 32;  // all bins, also the last one
    const std::size_t size = ((std::size_t{1} << bits) | (random() & ((1ull << bits) - 1))) & ~7ull;
    return random() % 4 == 0 ? std::size_t{1} << bits : size;
  };
  std::vector<FakeChunk> memory(500);
  ChunkBins bins(nullptr);
  std::vector<Chunk*> in(memory.size());
  std::multiset<std::size_t> sizes;

  for (int step = 0; step < 100000; ++step) {
    const std::size_t i = random() % memory.size();
    if (in[i] == nullptr) {
      in[i] = memory[i].WithSize(randomSize());
      sizes.insert(in[i]->Size());
      bins.Insert(in[i]);
    } else {
      bins.Remove(in[i]);
      sizes.erase(sizes.find(in[i]->Size()));
      in[i] = nullptr;
    }

    constexpr std::size_t kLarge = ChunkBins::kLeastLargeSize;
    const std::size_t size = randomSize();
    if (size < kLarge) {
      ASSERT_EQ(SizeOf(bins.FindSmall(size)), First(sizes, size, kLarge)) << size;
    } else {
      ASSERT_EQ(SizeOf(bins.FindLarge(size)), First(sizes, size, ~std::size_t{0})) << size;
    }
    ASSERT_EQ(SizeOf(bins.FindLeastLarge()), First(sizes, kLarge, ~std::size_t{0}));
  }
}

}  // namespace
}  // namespace tessal
