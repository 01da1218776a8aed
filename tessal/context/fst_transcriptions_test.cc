/*
 * Checks FstTranscriptions, a table that gives each word a list of 16-bit symbols, against literal
 * bytes, a plain vector and damaged input. Write and Contents turn an object into bytes and into
 * vectors, so the tests can compare stored forms and contents by value. Refused buffers are told
 * apart by error kind and message.
 */
#include "tessal/context/fst_transcriptions.h"

#include <gtest/gtest.h>

#include <string>

#include "tessal/testing/fst_probes.h"

namespace tessal {
namespace {

using Symbols = std::vector<std::uint16_t>;

std::vector<std::byte> Write(const FstTranscriptions& transcriptions) {
  ByteWriter out;
  transcriptions.WriteBuffer(out);
  return {out.bytes().begin(), out.bytes().end()};
}

std::vector<std::byte> Bytes(std::initializer_list<int> values) {
  std::vector<std::byte> bytes;
  for (const int value : values) bytes.push_back(static_cast<std::byte>(value));
  return bytes;
}

std::vector<Symbols> Contents(const FstTranscriptions& transcriptions) {
  std::vector<Symbols> contents;
  for (std::uint32_t word = 0; word < transcriptions.size(); ++word) {
    contents.emplace_back(transcriptions[word].begin(), transcriptions[word].end());
  }
  return contents;
}

TEST(FstTranscriptionsTest, StoredFormIsTheDocumentedOne) {
  // Sixteen bytes of header end with the word count 3. Each word is then a u16 length and its
  // symbols, low byte first: 2, 0, 5, 0, 6, 0 is {5, 6}, and 1, 0, 0xff, 0x80 is {0x80ff}.
  const auto bytes = Bytes({'T', 'R', 'N', 'S', 0, 0, 0, 0, 0, 0, 0,    0,   3, 0, 0, 0,  //
                            0,   0,   2,   0,   5, 0, 6, 0, 1, 0, 0xff, 0x80});
  const FstTranscriptions read(bytes);
  EXPECT_EQ(Contents(read), (std::vector<Symbols>{{}, {5, 6}, {0x80ff}}));
  EXPECT_EQ(Write(read), bytes);
  EXPECT_EQ(Write(FstTranscriptions()).size(), 16u);
}

TEST(FstTranscriptionsTest, RefusesWhatItCannotRead) {
  // The first buffer has 15 bytes, one short of the header; the last one announces two symbols but
  // holds one.
  const struct {
    std::vector<std::byte> buffer;
    ErrorKind kind;
    const char* message;
  } kCases[] = {
      {Bytes({'T', 'R', 'N', 'S', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}), ErrorKind::Data,
       "Wrong buffer type"},
      {Bytes({'T', 'R', 'N', 'T', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}), ErrorKind::Arg,
       "No fst transcriptions buffer"},
      {Bytes({'T', 'R', 'N', 'S', 0, 0, 0, 0x18, 0, 0, 0, 0, 0, 0, 0, 0}), ErrorKind::Data,
       "Wrong buffer version"},
      {Bytes({'T', 'R', 'N', 'S', 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0}), ErrorKind::Data,
       "Wrong buffer type"},
      // More words than there are bytes, and more symbols.
      {Bytes({'T', 'R', 'N', 'S', 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff, 0xff, 0xff, 0, 0}),
       ErrorKind::Data, "Corrupted Fst transcriptions section"},
      {Bytes({'T', 'R', 'N', 'S', 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 2, 0, 1, 0}), ErrorKind::Data,
       "Corrupted Fst transcriptions section"},
  };
  for (const auto& c : kCases) {
    try {
      FstTranscriptions read(c.buffer);
      ADD_FAILURE() << c.message;
    } catch (const Error& error) {
      EXPECT_EQ(error.kind(), c.kind) << c.message;
      EXPECT_STREQ(error.what(), c.message);
    }
  }
  // The upper bits of the version are free.
  const auto newer = Bytes({'T', 'R', 'N', 'S', 0, 0, 0, 0x10, 0, 0, 0, 0, 0, 0, 0, 0});
  // Byte 7 is 0x10 here but 0x18 in the refused case above, so bit 0x08 makes the difference.
  EXPECT_EQ(FstTranscriptions(newer).size(), 0u);
}

TEST(FstTranscriptionsTest, WordsWithoutTranscriptionConsumeNothing) {
  FstTranscriptions transcriptions(3);
  transcriptions.Set(1, Symbols{7, 8});
  // Words 0 and 2 were never set, 3 is just past the end and 0x7fffffff far beyond it. All of them
  // get one variant holding the single symbol kSymbolNoInput, not an empty list.
  for (const fst::Label word : {0u, 1u, 2u, 3u, 0x7fffffffu}) {
    const auto variants = transcriptions.GetTranscriptions(word);
    ASSERT_EQ(variants.size(), 1u) << word;
    EXPECT_EQ(Symbols(variants[0].begin(), variants[0].end()),
              word == 1 ? (Symbols{7, 8}) : Symbols{fst::kSymbolNoInput})
        << word;
  }
}

TEST(FstTranscriptionsTest, RandomEditsAgreeWithAVector) {
  constexpr std::uint32_t kSeed = 1;
  SCOPED_TRACE(kSeed);
  fst::TestRandom random(kSeed);
  FstTranscriptions transcriptions;
  std::vector<Symbols> expected;
  for (int step = 0; step < 5000; ++step) {
    if (random.Percent(5)) {
      // The size may shrink, even to 0; edits then pause until a later resize makes room again.
      const std::uint32_t size = random() % 100;
      transcriptions.Resize(size);
      expected.resize(size);
    } else if (!expected.empty()) {
      const std::uint32_t word = random() % expected.size();
      Symbols symbols(random.Percent(1) ? 3000 : random() % 6);
      for (auto& symbol : symbols) symbol = static_cast<std::uint16_t>(random());
      transcriptions.Set(word, symbols);
      expected[word] = symbols;
    }
    if (step % 50 == 0) {
      ASSERT_EQ(Contents(transcriptions), expected) << step;
      ASSERT_EQ(Contents(FstTranscriptions(Write(transcriptions))), expected) << step;
    }
  }
  // A length of 65536 does not fit the u16 before the symbols. The refused call must leave the old
  // contents in place.
  EXPECT_THROW(transcriptions.Set(0, Symbols(65536)), LimitError);
  EXPECT_EQ(Contents(transcriptions), expected);
}

TEST(FstTranscriptionsTest, DamagedBuffersGiveAnErrorOrTranscriptions) {
  fst::TestRandom random(1);
  FstTranscriptions original(40);
  for (std::uint32_t word = 0; word < 40; ++word) original.Set(word, Symbols(word % 7, 0x0102));
  const auto buffer = Write(original);
  int readable = 0;
  for (int i = 0; i < 5000; ++i) {
    auto damaged = buffer;
    fst::Damage(damaged, random);
    try {
      const FstTranscriptions read(damaged);
      // Contents are compared, not bytes, because a reader may accept header bits that it does not
      // keep.
      ASSERT_EQ(Contents(FstTranscriptions(Write(read))), Contents(read));
      ++readable;
    } catch (const Error&) {
    }
  }
  // Without enough readable buffers the comparison above would hardly run, and the test would pass
  // on errors alone.
  EXPECT_GT(readable, 500);
}

}  // namespace
}  // namespace tessal
