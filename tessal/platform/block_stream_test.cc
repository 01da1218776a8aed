#include "tessal/platform/block_stream.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

std::span<const std::byte> Text(std::string_view text) { return AsBytes(text.data(), text.size()); }
std::string TextOf(std::span<const std::byte> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

BlockStreamReader Open(const MemoryOutputStream& stream) {
  return BlockStreamReader(OpenMemoryReader(stream.bytes(), kMemory), kMemory);
}

TEST(BlockStreamTest, StoredFormIsTheDocumentedOne) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, 0x11223344, 0x10000);
  writer.WriteSection(7, 0x10000, Text("ab"));
  writer.Close();
  const unsigned char kExpected[] = {
      0x54, 0x53, 0x42, 0x31, 0x44, 0x33, 0x22, 0x11, 0,  0, 1, 0, 0,    0,    0,    0,  // header
      'a',  'b',  0,    0,    0,    0,    0,    0,    0,  0, 0, 0, 0,    0,    0,    0,  // section
      7,    0,    0,    0,    0,    0,    1,    0,    16, 0, 0, 0, 0,    0,    0,    0,
      2,    0,    0,    0,    0,    0,    0,    0,  // entry
      0x48, 0,    0,    0,    0,    0,    0,    0,    1,  0, 0, 0, 0x54, 0x53, 0x42, 0x31};
  EXPECT_EQ(TextOf(out.bytes()), TextOf(AsBytes(kExpected, sizeof kExpected)));
}

TEST(BlockStreamTest, VersionsAreAcceptedByTheirUpperHalf) {
  const struct {
    StreamVersion found, accepted;
    bool expected;
  } kCases[] = {{0x10000, 0x10100, true},
                {0x20100, 0x20000, false},
                {0x40000, 0x40200, true},
                {0x10000, 0x20000, false},
                {0x10600, 0x10600, true}};
  for (const auto& c : kCases) {
    EXPECT_EQ(IsVersionAccepted(c.found, c.accepted), c.expected) << std::hex << c.found;
  }
}

TEST(BlockStreamTest, SectionsDependenciesAndNestedStreamsComeBack) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  EXPECT_FALSE(writer.IsTypeSet());
  writer.SetStreamType(5, 0x10100);
  writer.WriteDependencies(std::vector<Dependency>{{1, "model A"}, {2, "pool"}});
  writer.WriteSection(9, 0x10000, Text("first"));
  writer.WriteSection(9, 0x20000, Text(""));
  writer.WriteSection(8, 0x10000, Text(""));
  {
    BlockStreamWriter nested(writer.BeginSubStream(4, 0x10000), kMemory, 6, 0x10000);
    nested.WriteSection(9, 0x10000, Text("inside"));
    nested.Close();
    writer.EndSection();
  }
  writer.Close();

  Ref<RandomReader> kept;
  {
    const BlockStreamReader reader = Open(out);
    EXPECT_EQ(reader.Type(), 5u);
    EXPECT_EQ(reader.Version(), 0x10100u);
    EXPECT_NO_THROW(reader.CheckType(5, 0x10200, ""));
    EXPECT_THROW(reader.CheckType(6, 0x10200, ""), DataError);
    EXPECT_THROW(reader.CheckType(5, 0x10000, ""), VersionError);
    EXPECT_EQ(reader.NbrSections(), 6u);
    EXPECT_EQ(reader.NbrSections(9), 2u);
    EXPECT_EQ(TextOf(reader.FetchSection(9, 0, 0x10000)->bytes()), "first");
    EXPECT_EQ(reader.OpenSection(9, 1)->size(), 0u);
    EXPECT_EQ(reader.OpenSection(9, 1)->version(), 0x20000u);
    EXPECT_THROW(reader.FetchSection(9, 1, 0x10000), VersionError);
    EXPECT_FALSE(reader.FetchSection(9, 2, 0x10000).has_value());
    EXPECT_FALSE(reader.FetchSection(77, 0, 0x10000).has_value());
    EXPECT_THROW(reader.FetchOnly(9, 0x10000, "two"), DataError);
    EXPECT_THROW(reader.FetchOnly(77, 0x10000, "none"), DataError);
    EXPECT_EQ(reader.FetchOnly(8, 0x10000, "empty").size(), 0u);
    EXPECT_THROW(reader.FetchFilled(8, 0x10000, "empty"), DataError);

    reader.CheckDependency(1, "model A");
    EXPECT_THROW(reader.CheckDependency(1, "model"), InconsistentError);
    EXPECT_THROW(reader.CheckDependency(3, "model A"), InconsistentError);
    EXPECT_EQ(reader.FetchDependency(2), "pool");
    EXPECT_FALSE(reader.FetchDependency(3).has_value());

    const auto nested = reader.OpenSubStream(4, 0);
    ASSERT_TRUE(nested.has_value());
    EXPECT_EQ(nested->Type(), 6u);
    kept = nested->OpenRandomReader(9, 0, 0x10000);
  }
  std::byte part[3];
  kept->ReadAt(2, part);
  EXPECT_EQ(TextOf(part), "sid");
  EXPECT_THROW(kept->ReadAt(4, part), DataError);
}

TEST(BlockStreamTest, WritersTakeOneThingAfterTheOther) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  const auto refusesSections = [&writer] {
    EXPECT_THROW(writer.BeginSection(1, 0x10000), InternalError);
    EXPECT_THROW(writer.Close(), InternalError);
  };
  refusesSections();
  writer.SetStreamType(5, 0x10000);
  EXPECT_THROW(writer.SetStreamType(5, 0x10000), InternalError);
  EXPECT_THROW(writer.Write(Text("a")), InternalError);
  EXPECT_THROW(writer.EndSection(), InternalError);
  writer.BeginSection(1, 0x10000);
  refusesSections();
  writer.Write(Text("a"));
  writer.EndSection();
  writer.Close();
  EXPECT_FALSE(writer.IsTypeSet());
  refusesSections();
  EXPECT_EQ(Open(out).NbrSections(), 1u);
}

// Each entry lies inside the stream, but two claim the same bytes, or stand in the wrong order.
TEST(BlockStreamTest, SectionsMayNotOverlap) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, 5, 0x10000);
  writer.WriteSection(1, 0x10000, Text("0123456789abcdef"));
  writer.WriteSection(2, 0x10000, {});
  writer.WriteSection(3, 0x10000, Text("0123456789abcdef"));
  writer.Close();
  constexpr std::size_t kFirst = 48 + 8, kLast = 48 + 2 * 24 + 8;  // where the offsets stand
  const std::vector<std::byte> good(out.bytes().begin(), out.bytes().end());
  ASSERT_EQ(LoadLe<std::uint64_t>(good.data() + kLast), 32u);
  EXPECT_NO_THROW(BlockStreamReader(OpenMemoryReader(good, kMemory), kMemory));
  for (const auto& [at, offset] : {std::pair{kLast, 31u}, {kLast, 16u}, {kFirst, 32u}}) {
    std::vector<std::byte> bad = good;
    StoreLe<std::uint64_t>(bad.data() + at, offset);
    EXPECT_THROW(BlockStreamReader(OpenMemoryReader(bad, kMemory), kMemory), DataError) << offset;
  }
}

// A file of the host that counts how often it is closed.
struct HostFile {
  std::vector<std::byte> bytes;
  std::size_t position = 0;
  int closed = 0;
  bool broken = false;

  static StreamCallbacks Callbacks() {
    return {[](void* to, std::size_t size, std::size_t count, void* user) -> std::size_t {
              auto& file = *static_cast<HostFile*>(user);
              if (file.broken) return 0;
              const std::size_t left = (file.bytes.size() - file.position) / size;
              count = std::min(count, left);
              if (count != 0) std::memcpy(to, file.bytes.data() + file.position, count * size);
              file.position += count * size;
              return count;
            },
            [](void* user, std::int64_t offset, int origin) {
              auto& file = *static_cast<HostFile*>(user);
              const std::int64_t from = origin == 0 ? 0
                                        : origin == 1
                                            ? static_cast<std::int64_t>(file.position)
                                            : static_cast<std::int64_t>(file.bytes.size());
              const std::int64_t to = from + offset;
              if (to < 0 || to > static_cast<std::int64_t>(file.bytes.size())) return -1;
              file.position = static_cast<std::size_t>(to);
              return 0;
            },
            [](void* user) { return static_cast<HostFile*>(user)->broken ? 1 : 0; },
            [](void* user) { return static_cast<HostFile*>(user)->closed++; }};
  }
};

TEST(BlockStreamTest, HostFileIsReadAndClosedOnce) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, 5, 0x10000);
  writer.WriteSection(9, 0x10000, Text("0123456789abcdef"));
  writer.WriteSection(10, 0x10000, Text("right behind it"));
  writer.Close();
  HostFile file{{out.bytes().begin(), out.bytes().end()}};
  {
    BlockStreamReader reader(OpenCallbackReader(HostFile::Callbacks(), &file, kMemory), kMemory);
    EXPECT_EQ(TextOf(reader.OpenSection(9, 0)->bytes()), "0123456789abcdef");
    EXPECT_EQ(file.closed, 0);
    file.broken = true;
    EXPECT_THROW(reader.OpenSection(9, 0), CallbackError);
    file.broken = false;
    EXPECT_EQ(TextOf(reader.OpenSection(10, 0)->bytes()), "right behind it");
  }
  EXPECT_EQ(file.closed, 1);

  HostFile empty;
  EXPECT_THROW(OpenCallbackReader(HostFile::Callbacks(), &empty, kMemory), DataError);
  EXPECT_EQ(empty.closed, 1);
  HostFile unreadable{file.bytes};
  unreadable.broken = true;
  EXPECT_THROW(OpenCallbackReader(HostFile::Callbacks(), &unreadable, kMemory), CallbackError);
  EXPECT_EQ(unreadable.closed, 1);
  HostFile unwanted{file.bytes};
  testing::CountingResource full;
  full.FailAfter(0);
  EXPECT_THROW(OpenCallbackReader(HostFile::Callbacks(), &unwanted, &full), std::bad_alloc);
  EXPECT_EQ(unwanted.closed, 1);
}

// A cut stream has lost its end, from where everything is found. Flipped bits may go unseen, but
// then sections still lie within the stream.
TEST(BlockStreamTest, DamagedStreamsAreRefusedOrReadWithinTheirBounds) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, 5, 0x10000);
  for (SectionId id = 0; id < 10; id++) writer.WriteSection(id, 0x10000, Text("0123456789"));
  writer.Close();
  const std::vector<std::byte> good(out.bytes().begin(), out.bytes().end());
  for (std::size_t size = 0; size < good.size(); size++) {
    const auto cut = std::span(good).first(size);
    EXPECT_THROW(BlockStreamReader(OpenMemoryReader(cut, kMemory), kMemory), DataError) << size;
  }
  std::mt19937 random(testing::Seed(7));
  int nbrRead = 0, nbrRefused = 0;
  for (int i = 0; i < 20000; i++) {
    std::vector<std::byte> bad = good;
    for (int flips = random() % 4; flips >= 0; flips--) {
      bad[random() % bad.size()] ^= std::byte(1u << random() % 8);
    }
    try {
      const BlockStreamReader reader(OpenMemoryReader(bad, kMemory), kMemory);
      for (std::uint32_t position = 0; position < reader.NbrSections(); position++) {
        const Section section = reader.OpenSectionAt(position);
        const auto offset = static_cast<std::size_t>(section.bytes().data() - bad.data());
        ASSERT_LE(offset, bad.size()) << i;
        ASSERT_LE(section.size(), bad.size() - offset) << i;
      }
      nbrRead++;
    } catch (const DataError&) {
      nbrRefused++;
    }
  }
  EXPECT_GT(nbrRead, 0);
  EXPECT_GT(nbrRefused, 0);
}

}  // namespace
}  // namespace tessal
