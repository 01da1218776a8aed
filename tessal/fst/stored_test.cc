/*
 * Checks stored FSTs from both sides: how FSTBufferBuilder writes numbers, seeks and reports
 * failures, and how StoredFST and RecordReader take such bytes apart. The reading test moves two
 * RecordReaders in step, one on memory and one on a source that offers none, and compares both
 * with the plain bytes. The last test gives headers and sections that must end in a DataError.
 */
#include "tessal/fst/stored.h"

#include <gtest/gtest.h>

#include "tessal/fst/stored_reader.h"
#include "tessal/platform/error.h"
#include "tessal/testing/fst_probes.h"

namespace tessal::fst {
namespace {

class TestBuilder : public FSTBufferBuilder {
 public:
  using FSTBufferBuilder::FSTBufferBuilder;
  void Build(FST&) override {}
};

std::vector<std::byte> Bytes(std::initializer_list<int> values) {
  std::vector<std::byte> bytes;
  for (const int value : values) bytes.push_back(static_cast<std::byte>(value));
  return bytes;
}

const char* MessageOf(const auto& action) {
  try {
    action();
  } catch (const CallbackError& error) {
    return error.what();
  }
  return "";
}

TEST(FSTBufferBuilderTest, WritesNumbersPadsAndGoesBack) {
  TestBuilder builder;
  builder.WriteHeader({FSTKIND_PACKED3, 2, {}, 1});
  builder.WriteU32(0);
  builder.WriteBigEndian(0x010203, 3);
  // Only the low bytes are written: 0xAABBCC in two bytes leaves BB CC.
  builder.WriteBigEndian(0xAABBCC, 2);
  // The offset is 24 + 4 + 3 + 2 = 33 here, so the first Pad adds three bytes of 0xAB to reach 36
  // and the second adds none.
  builder.Pad();
  builder.Pad();
  const std::uint32_t end = builder.offset();
  builder.Seek(kFSTHeaderSize);
  builder.WriteU32(7);
  builder.Seek(end);
  builder.WriteU8(9);
  // A header goes to the start wherever the builder stands, and the offset is then just behind it;
  // what was written further on stays in the buffer.
  builder.WriteHeader({FSTKIND_FIELDSYNTAX, 3, {0x101, 0x100}, 6});
  EXPECT_EQ(builder.offset(), kFSTHeaderSize);
  EXPECT_EQ(builder.ReleaseBuffer(),
            Bytes({'T', 'F', 'S', 'T', 32, 0, 0, 0, 3, 0, 0, 0, 1,    1,    0,    0,    0,    1, 0,
                   0,   6,   0,   0,   0,  7, 0, 0, 0, 1, 2, 3, 0xBB, 0xCC, 0xAB, 0xAB, 0xAB, 9}));
}

TEST(FSTBufferBuilderTest, ReportsTheFailuresOfItsOutputAndStaysBelowTwoGigabytes) {
  struct Output {
    std::uint64_t accepted = 1;
    std::uint32_t seekResult = 0;
  } output;
  const FSTStreamCallbacks callbacks{
      [](const void*, std::uint64_t, std::uint64_t count, void* user) {
        // Counts items, not bytes: with `accepted` at 1, WriteU32 asks for one item and gets it,
        // while WriteBigEndian asks for four and is told 1, which is a failure.
        return std::min(count, static_cast<Output*>(user)->accepted);
      },
      [](void* user, std::uint32_t, std::uint32_t) {
        return static_cast<Output*>(user)->seekResult;
      },
      &output};
  TestBuilder builder(callbacks);
  // Four bytes from 0x7FFFFFFB end at 0x7FFFFFFF, the last offset allowed. One further on they
  // would end at 0x80000000; that write is refused and leaves the offset alone.
  builder.Seek(0x7FFFFFFB);
  builder.WriteU32(1);
  EXPECT_EQ(builder.offset(), 0x7FFFFFFFu);
  builder.Seek(0x7FFFFFFC);
  EXPECT_STREQ(MessageOf([&] { builder.WriteU32(1); }), "pfwrite: buffer too big");
  EXPECT_EQ(builder.offset(), 0x7FFFFFFCu);

  builder.Seek(0);
  // One item of four bytes, but four items of one.
  EXPECT_STREQ(MessageOf([&] { builder.WriteU32(1); }), "");
  EXPECT_STREQ(MessageOf([&] { builder.WriteBigEndian(1, 4); }), "pfwrite");
  output.accepted = 0;
  EXPECT_STREQ(MessageOf([&] { builder.WriteU32(1); }), "pfwrite");
  output.seekResult = 1;
  EXPECT_STREQ(MessageOf([&] { builder.Seek(0); }), "pfseek");
}

TEST(RecordReaderTest, ReadsTheSameFromMemoryAndElsewhere) {
  constexpr std::size_t kSize = 5000;
  std::vector<std::byte> buffer(kFSTHeaderSize + kSize);
  FillFSTHeader({FSTKIND_FLAT, 2, {}, 4}, std::span(buffer).first<kFSTHeaderSize>());
  TestRandom random(3);
  for (std::size_t i = kFSTHeaderSize; i < buffer.size(); ++i) {
    buffer[i] = static_cast<std::byte>(random());
  }
  const StoredFST inMemory(MakeBufferReader(buffer));
  const auto counting = NewRef<CountingReader>(buffer);
  const StoredFST elsewhere(counting);
  ASSERT_EQ(elsewhere.memory(), nullptr);

  for (int round = 0; round < 500; ++round) {
    std::uint64_t position = kFSTHeaderSize + random() % kSize;
    // Anything from `position` to the size of the buffer, both included, so a section can be
    // empty.
    const std::uint64_t end = position + random() % (buffer.size() - position + 1);
    RecordReader a(inMemory, position, end);
    RecordReader b(elsewhere, position, end);
    while (true) {
      const std::uint32_t size = random() % 5;
      if (random.Percent(20)) {
        const std::uint32_t step = random() % 100;
        // Landing exactly on `end` is allowed. Steps go up to 99, well past the 32 bytes that a
        // reader holds when the FST isn't in memory.
        if (position + step > end) {
          EXPECT_THROW(a.Skip(step), DataError);
          EXPECT_THROW(b.Skip(step), DataError);
          break;
        }
        a.Skip(step);
        b.Skip(step);
        position += step;
      } else if (position + size > end) {
        EXPECT_THROW(a.BigEndian(size), DataError);
        EXPECT_THROW(b.BigEndian(size), DataError);
        break;
      } else {
        std::uint32_t expected = 0;
        for (std::uint32_t i = 0; i < size; ++i) {
          expected = expected * 256 + std::to_integer<std::uint32_t>(buffer[position + i]);
        }
        ASSERT_EQ(a.BigEndian(size), expected);
        ASSERT_EQ(b.BigEndian(size), expected);
        position += size;
      }
      ASSERT_EQ(a.position(), position);
      ASSERT_EQ(b.position(), position);
    }
  }

  // Forgets the header and the rounds above. A single byte may then fetch one window at most,
  // though 4024 bytes lie before the end of the section.
  counting->bytesRead = 0;
  RecordReader(elsewhere, 1000, buffer.size()).U8();
  EXPECT_LE(counting->bytesRead, 32u);
}

TEST(StoredFSTTest, RefusesWhatIsNoFST) {
  std::vector<std::byte> buffer(kFSTHeaderSize);
  EXPECT_THROW(StoredFST(MakeBufferReader(std::vector<std::byte>{})), DataError);
  EXPECT_THROW(StoredFST(MakeBufferReader(buffer)), DataError);
  FillFSTHeader({77, 2, {}, 4}, std::span(buffer).first<kFSTHeaderSize>());
  // The kind isn't judged here: 77 comes back in the header, and only FSTCreateFromBuffer below
  // refuses it.
  const StoredFST stored(MakeBufferReader(buffer));
  EXPECT_EQ(stored.header(), (FSTHeader{77, 2, {}, 4}));
  EXPECT_THROW(stored.Load(0, kFSTHeaderSize + 1), DataError);
  // Position and length add up to 1 when the sum wraps round, which would look as if it lay inside
  // the 24 bytes.
  EXPECT_THROW(stored.Load(0xFFFFFFFFFFFFFFFF, 2), DataError);
  EXPECT_THROW(FSTCreateFromBuffer(buffer, nullptr), DataError);
}

}  // namespace
}  // namespace tessal::fst
