/*
 * Drives PrivateHeap through its public functions and compares it with a second account of the
 * same memory. FakeSystem stands in for the operating system and notes which regions are out;
 * GuardedBlock is an owner's block whose surroundings can be checked; RandomUser allocates,
 * resizes and frees at random beside a map of what the blocks should hold. FakeSystem's state is
 * static and shared by the tests, so Reset() has to come before a heap takes its first region, and
 * Free() after the heap is destroyed.
 */
#include "tessal/distance/heap/private_heap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::size_t kRegion = PrivateHeap::kGranularity;

// A system whose memory is one large arena, so that a test decides where regions lie. It knows
// which of them are still out and refuses to take back anything else.
class FakeSystem {
 public:
  // For a heap made by Create() the order decides which way Grow() goes. Upwards, a region starts
  // where the last one ended and lengthens the newest segment; Downwards, it ends where the last
  // one began and is put in front; Apart, a gap makes it a segment of its own.
  enum Order { Upwards, Downwards, Apart };

  static void Reset(Order order, std::size_t regions = 256) {
    order_ = order;
    // One region more than asked for, since rounding up to a multiple of kRegion loses up to
    // kRegion - 1 bytes. The filling isn't zero, so that a Calloc that counts on fresh memory
    // being clear shows.
    arena_.assign((regions + 1) * kRegion, std::byte{0xEE});
    auto* const aligned = reinterpret_cast<std::byte*>(
        (reinterpret_cast<std::uintptr_t>(arena_.data()) + kRegion - 1) & ~(kRegion - 1));
    low_ = aligned;
    high_ = aligned + regions * kRegion;
    out_.clear();
    calls_ = 0;
  }
  static void Free() { arena_ = {}; }

  static void* Alloc(std::size_t size) {
    ++calls_;
    EXPECT_EQ(size % kRegion, 0u);
    const std::size_t gap = order_ == Apart ? kRegion : 0;
    if (static_cast<std::size_t>(high_ - low_) < size + gap) return nullptr;
    std::byte* region;
    if (order_ == Downwards) {
      region = high_ -= size;
    } else {
      region = low_;
      low_ += size + gap;
    }
    out_[region] = size;
    return region;
  }

  // The range may span several neighbours that the heap has joined; they are struck off one by
  // one. A range that ends inside a region steps past `end` and goes on until no region is found,
  // which gives -1.
  static int Release(void* base, std::size_t size) {
    auto* at = static_cast<std::byte*>(base);
    for (std::byte* const end = at + size; at != end;) {
      const auto region = out_.find(at);
      if (region == out_.end()) return -1;
      at += region->second;
      std::memset(region->first, 0xDD, region->second);  // nobody may read it any more
      out_.erase(region);
    }
    return 0;
  }

  static std::size_t BytesOut() {
    std::size_t bytes = 0;
    for (const auto& [region, size] : out_) bytes += size;
    return bytes;
  }
  static int Calls() { return calls_; }

 private:
  // Static, because the callbacks of the heap are plain function pointers and can't carry an
  // object.
  static inline Order order_ = Upwards;
  static inline std::vector<std::byte> arena_;
  static inline std::byte* low_ = nullptr;
  static inline std::byte* high_ = nullptr;
  static inline std::map<std::byte*, std::size_t> out_;
  static inline int calls_ = 0;
};

void* NoMemory(std::size_t) { return nullptr; }
int NothingToRelease(void*, std::size_t) { return -1; }

// Bytes of a host between guards; the block may start and end anywhere.
class GuardedBlock {
 public:
  // Rounds the address behind the front guard up to a multiple of 8, then adds `misalignment`. If
  // that address has remainder 3, 5 bytes are skipped; the 8 spare bytes cover the most that can
  // be skipped, 7. bytes_ must stay declared before start_, which reads its address.
  GuardedBlock(std::size_t misalignment, std::size_t size)
      : bytes_(kGuard + 8 + misalignment + size + kGuard, kGuardByte),
        start_(kGuard + misalignment +
               (-(reinterpret_cast<std::uintptr_t>(bytes_.data()) + kGuard) & 7)),
        size_(size) {}

  std::uint8_t* data() { return bytes_.data() + start_; }
  std::size_t size() const { return size_; }
  bool Contains(const void* p) { return p >= data() && p < data() + size_; }
  void ExpectGuardsIntact() {
    for (std::size_t i = 0; i < bytes_.size(); ++i) {
      if (i >= start_ && i < start_ + size_) continue;
      // In front of the block i - start_ wraps round; the cast makes it a negative offset again.
      ASSERT_EQ(bytes_[i], kGuardByte) << "at " << static_cast<std::ptrdiff_t>(i - start_)
                                       << " of a block of " << size_ << " bytes";
    }
  }

 private:
  static constexpr std::size_t kGuard = 64;
  static constexpr std::uint8_t kGuardByte = 0xA5;
  std::vector<std::uint8_t> bytes_;
  std::size_t start_;
  std::size_t size_;
};

// Uses a heap at random beside a map of what should be in it: each block is filled with a byte of
// its own, so that blocks that overlap, and content that is lost, show.
class RandomUser {
 public:
  RandomUser(PrivateHeap* heap, std::uint32_t seed) : heap_(heap), random_(testing::Seed(seed)) {}

  // Times in which the heap fills alternate with times in which it empties.
  void Run(int steps) {
    // A failed ASSERT leaves only the helper it stands in, so the loop has to look for it. Steps 0
    // to 999 fill the heap, 1000 to 1999 empty it, and so on.
    for (int i = 0; i < steps && !::testing::Test::HasFatalFailure(); ++i) Step(i / 1000 % 2 == 0);
  }
  void FreeAll() {
    while (!blocks_.empty()) Free();
  }

 private:
  struct Block {
    std::size_t size;
    std::uint8_t fill;
  };

  std::size_t Below(std::size_t limit) { return random_() % limit; }
  // Five sizes in eight are below 300 and so fall on both sides of the border between small and
  // large chunks: 240 bytes need a chunk of 248, 241 one of 256. Zero can come up too.
  std::size_t RandomSize() {
    switch (Below(8)) {
      case 0:
        return Below(100000);
      case 1:
      case 2:
        return Below(4000);
      default:
        return Below(300);
    }
  }

  // Out of ten steps about 5 allocate, 2 resize and 3 free while filling; 3, 2 and 5 while
  // emptying. Without blocks it must allocate, since Any() needs one.
  void Step(bool filling) {
    const std::size_t action = Below(10);
    if (blocks_.empty() || action < (filling ? 5 : 3)) {
      Allocate();
    } else if (action < (filling ? 7 : 5)) {
      Resize();
    } else {
      Free();
    }
  }

  void Allocate() {
    const std::size_t size = RandomSize();
    const bool zeroed = Below(4) == 0;
    auto* const p =
        static_cast<std::uint8_t*>(zeroed ? heap_->Calloc(1, size) : heap_->Malloc(size));
    if (p == nullptr) return;  // the system's memory has an end
    if (zeroed) ExpectFilled(p, size, 0);
    Add(p, size);
  }

  void Resize() {
    const auto block = Any();
    const auto [oldSize, fill] = block->second;
    std::uint8_t* const old = block->first;
    // Half of the new sizes add less than 200 bytes, which free memory behind the block can often
    // supply, so that resizing in place is tried as well as moving.
    const std::size_t size = Below(2) == 0 ? RandomSize() : oldSize + Below(200);
    auto* const p = static_cast<std::uint8_t*>(heap_->Realloc(old, size));
    if (p == nullptr) {
      ExpectFilled(old, oldSize, fill);
      return;
    }
    ExpectFilled(p, std::min(oldSize, size), fill);
    // Must come before Add(), which would take the old entry for an overlap if the block stayed in
    // its place.
    blocks_.erase(block);
    Add(p, size);
  }

  void Free() {
    const auto block = Any();
    ExpectFilled(block->first, block->second.size, block->second.fill);
    heap_->Free(block->first);
    blocks_.erase(block);
  }

  void Add(std::uint8_t* p, std::size_t size) {
    ASSERT_EQ(reinterpret_cast<std::uintptr_t>(p) % 8, 0u);
    // The blocks in the map don't overlap each other, so comparing with the nearest on either side
    // is enough.
    const auto next = blocks_.lower_bound(p);
    if (next != blocks_.end()) {
      ASSERT_LE(p + size, next->first);
    }
    if (next != blocks_.begin()) {
      const auto before = std::prev(next);
      ASSERT_LE(before->first + before->second.size, p);
    }
    const auto fill = static_cast<std::uint8_t>(random_());
    std::memset(p, fill, size);
    blocks_[p] = {size, fill};
  }

  void ExpectFilled(const std::uint8_t* p, std::size_t size, std::uint8_t fill) {
    // Without this an empty block would be read, and size - 1 would wrap round.
    if (size == 0) return;
    ASSERT_EQ(p[0], fill);
    ASSERT_EQ(std::memcmp(p, p + 1, size - 1), 0);  // each byte equals the next
  }

  // Takes the block at or next after a random address between the starts of the first and the
  // last. The + 1 lets the offset reach the last start but not pass it, so lower_bound finds a
  // block. REQUIRES: blocks_ is not empty.
  std::map<std::uint8_t*, Block>::iterator Any() {
    auto block = blocks_.lower_bound(
        blocks_.begin()->first +
        Below(static_cast<std::size_t>(blocks_.rbegin()->first - blocks_.begin()->first) + 1));
    return block;
  }

  PrivateHeap* heap_;
  std::mt19937 random_;
  std::map<std::uint8_t*, Block> blocks_;
};

// Chunks that were freed are merged again: after everything is freed, one block takes nearly the
// whole heap.
void ExpectWhole(PrivateHeap* heap, std::size_t bytes) {
  // An unchanged count shows that the block came from memory the heap already had; Malloc could
  // also succeed by growing.
  const int calls = FakeSystem::Calls();
  void* const all = heap->Malloc(bytes);
  EXPECT_NE(all, nullptr);
  EXPECT_EQ(FakeSystem::Calls(), calls);
  heap->Free(all);
}

TEST(PrivateHeapTest, ServesARandomUserOnMemoryOfItsOwn) {
  for (const auto order : {FakeSystem::Upwards, FakeSystem::Downwards, FakeSystem::Apart}) {
    for (const std::uint32_t seed : {1u, 2u, 3u}) {
      SCOPED_TRACE("order " + std::to_string(order) + ", seed " + std::to_string(seed));
      FakeSystem::Reset(order);
      PrivateHeap* const heap = PrivateHeap::Create(0, FakeSystem::Alloc, FakeSystem::Release);
      ASSERT_NE(heap, nullptr);
      RandomUser user(heap, seed);
      user.Run(20000);
      ASSERT_FALSE(HasFatalFailure());
      user.FreeAll();
      // Nothing goes back before Destroy(), so this is all that the heap took. Upwards it is one
      // segment, less 1216 bytes for the record's chunk and 96 for the foot; the 2000 below cover
      // both.
      const std::size_t bytes = FakeSystem::BytesOut();
      EXPECT_GE(bytes, 3 * kRegion);  // the heap has grown, or the test shows little
      // Neighbours were joined. Downwards, the heap's own record parts the first region.
      if (order == FakeSystem::Upwards) ExpectWhole(heap, bytes - 2000);
      // The later regions lie in front of the first, which starts with the record. So the free run
      // is all but one region; 100 bytes allow for the head and rounding.
      if (order == FakeSystem::Downwards) ExpectWhole(heap, bytes - kRegion - 100);
      EXPECT_EQ(heap->Destroy(), bytes);
      EXPECT_EQ(FakeSystem::BytesOut(), 0u);
    }
  }
  FakeSystem::Free();
}

TEST(PrivateHeapTest, StaysInsideTheBlockOfItsOwner) {
  for (std::size_t misalignment = 0; misalignment < 8; ++misalignment) {
    // 1320 is the least size that fits at every misalignment: 1312 of overhead, up to 7 lost at
    // the start, and one more.
    for (const std::size_t size : {1320u, 1321u, 1400u, 1407u, 5003u, 100001u, 100006u, 400000u}) {
      SCOPED_TRACE(std::to_string(size) + " bytes at 8 * n + " + std::to_string(misalignment));
      FakeSystem::Reset(FakeSystem::Apart, 64);
      GuardedBlock block(misalignment, size);
      PrivateHeap* const heap = PrivateHeap::CreateWithBase(block.data(), block.size(),
                                                            FakeSystem::Alloc, FakeSystem::Release);
      ASSERT_NE(heap, nullptr);
      EXPECT_TRUE(block.Contains(heap));
      EXPECT_EQ(FakeSystem::Calls(), 0);
      RandomUser user(heap, 7);
      user.Run(3000);
      ASSERT_FALSE(HasFatalFailure());
      user.FreeAll();
      const std::size_t bytes = FakeSystem::BytesOut();
      EXPECT_GT(bytes, 0u);  // the block was full at some time
      EXPECT_EQ(heap->Destroy(), bytes);
      EXPECT_EQ(FakeSystem::BytesOut(), 0u);
      // When the heap grows, a segment record and fenceposts are written into the last bytes of
      // the block, right up to the guard.
      block.ExpectGuardsIntact();
    }
  }
  FakeSystem::Free();
}

// Regions that lie beside the owner's block are not joined to it: they have to go back.
TEST(PrivateHeapTest, TellsRegionsFromTheBlockOfItsOwner) {
  for (const auto order : {FakeSystem::Upwards, FakeSystem::Downwards}) {
    FakeSystem::Reset(order, 64);
    // The block comes from FakeSystem too, so that the next region touches it, behind or in front.
    void* const block = FakeSystem::Alloc(kRegion);
    PrivateHeap* const heap =
        PrivateHeap::CreateWithBase(block, kRegion, FakeSystem::Alloc, FakeSystem::Release);
    RandomUser user(heap, 8);
    user.Run(1500);
    ASSERT_FALSE(HasFatalFailure());
    const std::size_t regions = FakeSystem::BytesOut() - kRegion;
    EXPECT_GT(regions, 0u);
    // The user's blocks are still in use; Destroy() doesn't need them freed. A region joined to
    // the owner's segment would be missing from this sum.
    EXPECT_EQ(heap->Destroy(), regions);
    EXPECT_EQ(FakeSystem::BytesOut(), kRegion);
  }
  FakeSystem::Free();
}

TEST(PrivateHeapTest, NeedsMoreThanItsOwnRecord) {
  FakeSystem::Reset(FakeSystem::Apart, 8);
  // The size must exceed 1312 plus what is lost before the first multiple of 8. At misalignment 1
  // that is 7 bytes, so 1319 is refused and 1320 fits; at 7 it is one byte, so 1314 fits.
  const struct {
    std::size_t misalignment;
    std::size_t size;
    bool fits;
  } cases[] = {{0, 0, false},    {0, 1312, false}, {0, 1313, true},  {0, 1319, true},
               {1, 1319, false}, {1, 1320, true},  {7, 1313, false}, {7, 1314, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.size) + " bytes at 8 * n + " + std::to_string(c.misalignment));
    GuardedBlock block(c.misalignment, c.size);
    PrivateHeap* const heap = PrivateHeap::CreateWithBase(block.data(), block.size(),
                                                          FakeSystem::Alloc, FakeSystem::Release);
    ASSERT_EQ(heap != nullptr, c.fits);
    if (heap != nullptr) {
      // Nothing is left in the block: the first request takes a region.
      void* const p = heap->Malloc(1);
      EXPECT_NE(p, nullptr);
      EXPECT_FALSE(block.Contains(p));
      EXPECT_EQ(heap->Destroy(), kRegion);
    }
    block.ExpectGuardsIntact();
  }
  FakeSystem::Free();
}

TEST(PrivateHeapTest, TakesRegionsForTheCapacityAskedFor) {
  // The overhead of 1312 is added before rounding up: kRegion - 1312 fills one region exactly, a
  // byte more takes two.
  const struct {
    std::size_t capacity;
    std::size_t regionSize;
  } cases[] = {
      {0, kRegion}, {1, kRegion}, {kRegion - 1312, kRegion}, {kRegion - 1311, 2 * kRegion}};
  for (const auto& c : cases) {
    FakeSystem::Reset(FakeSystem::Upwards, 8);
    PrivateHeap* const heap =
        PrivateHeap::Create(c.capacity, FakeSystem::Alloc, FakeSystem::Release);
    ASSERT_NE(heap, nullptr);
    EXPECT_EQ(FakeSystem::Calls(), 1);
    EXPECT_EQ(heap->Destroy(), c.regionSize);
  }
  // More than there is, and sizes that would wrap round to a small region.
  for (const std::size_t capacity : {100 * kRegion, std::size_t{0} - 6000, ~std::size_t{0}}) {
    // FakeSystem refuses the first. 2^64 - 6000 is below kMaxCapacity, but rounding up to whole
    // regions wraps to 0, less than what was wanted. The last is stopped by kMaxCapacity.
    EXPECT_EQ(PrivateHeap::Create(capacity, FakeSystem::Alloc, FakeSystem::Release), nullptr);
  }
  EXPECT_EQ(PrivateHeap::Create(0, nullptr, nullptr), nullptr);
  EXPECT_EQ(PrivateHeap::Create(0, NoMemory, NothingToRelease), nullptr);
  FakeSystem::Free();
}

// What a request costs shows in the distance of the blocks that are cut one after the other.
TEST(PrivateHeapTest, CutsChunksOfTheSizeThatARequestNeeds) {
  std::vector<std::uint64_t> block(1000);
  PrivateHeap* const heap =
      PrivateHeap::CreateWithBase(block.data(), 8 * block.size(), nullptr, nullptr);
  // Nothing is freed, so all chunks are cut from top in a row. Their size is request + 15 rounded
  // down to a multiple of 8, but at least 32: 24 gives 32, 25 gives 40, 241 gives 256.
  const struct {
    std::size_t request;
    std::ptrdiff_t chunk;
  } cases[] = {{0, 32},  {1, 32},    {22, 32},   {23, 32},   {24, 32},
               {25, 40}, {240, 248}, {241, 256}, {248, 256}, {249, 264}};
  for (const auto& c : cases) {
    auto* const first = static_cast<std::byte*>(heap->Malloc(c.request));
    auto* const second = static_cast<std::byte*>(heap->Malloc(c.request));
    EXPECT_EQ(second - first, c.chunk) << c.request;
  }
}

TEST(PrivateHeapTest, TakesRegionsThatHoldTheRequest) {
  FakeSystem::Reset(FakeSystem::Apart);
  PrivateHeap* const heap = PrivateHeap::Create(0, FakeSystem::Alloc, FakeSystem::Release);
  // The sizes cross the point where one region no longer does, because of the foot: kRegion - 112
  // needs a chunk of kRegion - 104 and one region, 8 bytes more need two.
  for (std::size_t size = kRegion - 200; size <= kRegion; size += 8) {
    EXPECT_NE(heap->Malloc(size), nullptr) << size;
  }
  heap->Destroy();
  FakeSystem::Free();
}

TEST(PrivateHeapTest, RefusesWhatItCannotServe) {
  FakeSystem::Reset(FakeSystem::Upwards, 8);
  PrivateHeap* const heap = PrivateHeap::Create(0, FakeSystem::Alloc, FakeSystem::Release);
  void* const p = heap->Malloc(1000);
  std::memset(p, 0x5A, 1000);
  const int calls = FakeSystem::Calls();

  // Too large for an address, and too large for one region: the system isn't even asked.
  for (const std::size_t size :
       {~std::size_t{0}, std::size_t{0} - 128, std::size_t{0} - 129, std::size_t{1} << 32,
        (std::size_t{1} << 32) - kRegion, (std::size_t{1} << 32) + 1000}) {
    // The first two are stopped by kTooLarge. For the third the sum in Grow() wraps round, and for
    // the others the region size is cut to 32 bits; each comes out smaller than the chunk and is
    // refused.
    EXPECT_EQ(heap->Malloc(size), nullptr) << size;
    EXPECT_EQ(heap->Realloc(p, size), nullptr) << size;
  }
  // The product is 2^64 and wraps to 0, which would pass for a request of no bytes.
  EXPECT_EQ(heap->Calloc(std::size_t{1} << 33, std::size_t{1} << 31), nullptr);
  EXPECT_EQ(FakeSystem::Calls(), calls);
  // More than the system has.
  EXPECT_EQ(heap->Malloc(9 * kRegion), nullptr);
  EXPECT_GT(FakeSystem::Calls(), calls);

  EXPECT_EQ(std::count(static_cast<char*>(p), static_cast<char*>(p) + 1000, 0x5A), 1000);
  EXPECT_EQ(heap->Destroy(), kRegion);
  FakeSystem::Free();
}

TEST(PrivateHeapTest, IgnoresPointersThatItDidNotGiveOut) {
  FakeSystem::Reset(FakeSystem::Upwards, 8);
  PrivateHeap* const heap = PrivateHeap::Create(0, FakeSystem::Alloc, FakeSystem::Release);
  void* const first = heap->Malloc(100);
  void* const second = heap->Malloc(100);
  heap->Malloc(100);
  heap->Free(first);

  // Words 1 and 5 serve as heads of 32-byte chunks, four words apart. Free() turns the pointer
  // away because no segment holds it.
  std::uint64_t elsewhere[8] = {0, 35, 0, 0, 0, 35, 0, 0};  // looks like a chunk
  heap->Free(nullptr);
  heap->Free(&elsewhere[2]);
  heap->Free(first);  // a second time
  EXPECT_EQ(elsewhere[1], 35u);

  EXPECT_EQ(heap->Malloc(100), first);  // the heap still hands out each place once
  EXPECT_NE(heap->Malloc(100), second);
  heap->Destroy();
  FakeSystem::Free();
}

// A link that leads out of the heap ends the operation; it is not followed.
TEST(PrivateHeapTest, SurvivesAnOverwrittenFreeChunk) {
  FakeSystem::Reset(FakeSystem::Upwards, 8);
  for (const std::size_t size : {100u, 1000u}) {
    PrivateHeap* const heap = PrivateHeap::Create(0, FakeSystem::Alloc, FakeSystem::Release);
    void* const freed = heap->Malloc(size);
    // Keeps the freed chunk away from top, which would absorb it. It goes to a bin instead: 112
    // bytes to a small one, 1008 to a trie.
    heap->Malloc(size);
    heap->Free(freed);
    // Clears both ring pointers and the first child. Null is below the lowest address of the heap,
    // so removing the chunk throws HeapDamaged, and Malloc returns null.
    std::memset(freed, 0, 24);  // the user writes on
    EXPECT_EQ(heap->Malloc(size), nullptr);
    // Needs more than the damaged chunk has, so the search passes it by and top serves the
    // request.
    EXPECT_NE(heap->Malloc(5000), nullptr);
    heap->Destroy();
  }
  FakeSystem::Free();
}

TEST(PrivateHeapTest, WorksOnMemoryOfTheSystem) {
  PrivateHeap* const heap = PrivateHeap::Create(0, PrivateHeap_SysAlloc, PrivateHeap_SysRelease);
  ASSERT_NE(heap, nullptr);
  RandomUser user(heap, 11);
  user.Run(20000);
  // How many regions were taken isn't counted here, so no more than the first is expected back.
  EXPECT_GE(heap->Destroy(), kRegion);
}

}  // namespace
}  // namespace tessal
