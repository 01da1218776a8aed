#include "tessal/context/fst_transcription_table.h"

#include <gtest/gtest.h>

#include <map>

#include "tessal/testing/fst_probes.h"

namespace tessal {
namespace {

using Symbols = std::vector<std::uint16_t>;

std::vector<std::byte> Write(const FstTranscriptionTable& table) {
  ByteWriter out;
  table.WriteBuffer(out);
  return {out.bytes().begin(), out.bytes().end()};
}

std::vector<Symbols> VariantsOf(const FstTranscriptionTable& table, std::uint32_t entry) {
  std::vector<Symbols> variants;
  for (const auto symbols : table.GetTranscriptions(entry)) {
    variants.emplace_back(symbols.begin(), symbols.end());
  }
  return variants;
}

TEST(FstTranscriptionTableTest, StoredFormIsTheDocumentedOne) {
  FstTranscriptionTable table;
  EXPECT_EQ(table.Add(9, Symbols{5, 6}), 0u);
  EXPECT_EQ(table.Add(9, Symbols{7}), 0u);
  EXPECT_EQ(table.Add(22, Symbols{1, 2, 3}), 1u);
  const unsigned char kExpected[] = {
      2,  0, 0, 0, 13, 0, 0, 0,                                                        //
      9,  0, 0, 0, 2,  0, 0, 0, 1, 0, 0, 0, 2, 0, 5, 0, 6, 0, 0xf6, 0xff, 1, 0, 7, 0,  //
      22, 0, 0, 0, 1,  0, 0, 0, 1, 0, 0, 0, 3, 0, 1, 0, 2, 0, 3,    0};
  const auto expected = AsBytes(kExpected, sizeof kExpected);
  const auto written = Write(table);
  EXPECT_TRUE(std::ranges::equal(written, expected));
  EXPECT_EQ(Write(FstTranscriptionTable(expected)), written);
}

TEST(FstTranscriptionTableTest, BucketsGrowWithTheEntries) {
  FstTranscriptionTable table;
  const std::map<std::uint32_t, std::uint32_t> kExpected = {
      {1, 13}, {27, 13}, {28, 27}, {55, 27}, {56, 55}, {111, 55}, {112, 111}};
  for (std::uint32_t word = 1; word <= 112; ++word) {
    table.Add(word, Symbols{1});
    const auto expected = kExpected.find(word);
    if (expected == kExpected.end()) continue;
    EXPECT_EQ(LoadLe<std::uint32_t>(Write(table).data() + 4), expected->second) << word;
  }
}

// What a table should hold, by word.
struct ExpectedEntry {
  std::uint32_t index;
  std::uint32_t uses;
  std::vector<Symbols> variants;
};

void Compare(const FstTranscriptionTable& table,
             const std::map<std::uint32_t, ExpectedEntry>& expected) {
  ASSERT_EQ(table.size(), expected.size());
  std::uint32_t inUse = 0;
  for (const auto& [word, entry] : expected) {
    ASSERT_EQ(table.Find(word), entry.index) << word;
    ASSERT_EQ(table.GetUseCount(entry.index), entry.uses) << word;
    ASSERT_EQ(VariantsOf(table, entry.index), entry.variants) << word;
    if (entry.uses != 0) ++inUse;
  }
  ASSERT_EQ(table.GetNbrInUse(), inUse);
}

TEST(FstTranscriptionTableTest, RandomEditsAgreeWithAMap) {
  constexpr std::uint32_t kSeed = 2;
  SCOPED_TRACE(kSeed);
  fst::TestRandom random(kSeed);
  FstTranscriptionTable table;
  std::map<std::uint32_t, ExpectedEntry> expected;
  for (int step = 0; step < 5000; ++step) {
    const std::uint32_t word = random() % 150 * 13;  // all in one bucket of the stored form
    const auto found = expected.find(word);
    if (found == expected.end()) {
      ASSERT_FALSE(table.Find(word).has_value());
    }
    if (found == expected.end() || random.Percent(40)) {
      Symbols symbols(random() % 5);
      for (auto& symbol : symbols) symbol = static_cast<std::uint16_t>(random());
      const std::uint32_t index = table.Add(word, symbols);
      auto& entry =
          expected
              .try_emplace(word, ExpectedEntry{static_cast<std::uint32_t>(expected.size()), 0, {}})
              .first->second;
      ASSERT_EQ(index, entry.index);
      if (entry.variants.empty()) entry.uses = 1;
      entry.variants.push_back(symbols);
    } else if (found->second.uses != 0 && random.Percent(30)) {
      table.AddUse(found->second.index);
      ++found->second.uses;
    } else {
      table.Release(found->second.index);
      if (found->second.uses != 0 && --found->second.uses == 0) found->second.variants.clear();
    }
    if (step % 100 == 0) {
      ASSERT_NO_FATAL_FAILURE(Compare(table, expected)) << step;
      ASSERT_NO_FATAL_FAILURE(Compare(FstTranscriptionTable(Write(table)), expected)) << step;
    }
  }
  table.Release(table.size());
  table.Release(0xfffffffe);
  ASSERT_NO_FATAL_FAILURE(Compare(table, expected));
}

TEST(FstTranscriptionTableTest, RefusesTablesThatNoWriterMakes) {
  const struct {
    const char* what;
    std::vector<std::uint32_t> words;
  } kCases[] = {
      {"no buckets", {0, 0}},
      {"more entries than bytes", {0x40000000, 13, 9, 0, 0}},
      {"more transcriptions than bytes", {1, 13, 9, 0x80000000, 1, 0x00050001}},
      {"a transcription beyond the end", {1, 13, 9, 1, 1, 0x00050002}},
      {"a word twice", {2, 13, 9, 0, 0, 9, 0, 0}},
      {"transcriptions without use", {1, 13, 9, 1, 0, 0x00050001}},
      {"a use without transcriptions", {1, 13, 9, 0, 1}},
  };
  for (const auto& c : kCases) {
    EXPECT_THROW(FstTranscriptionTable(std::as_bytes(std::span(c.words))), DataError) << c.what;
  }
}

TEST(FstTranscriptionTableTest, DamagedBuffersGiveAnErrorOrATable) {
  fst::TestRandom random(3);
  FstTranscriptionTable original;
  for (std::uint32_t i = 0; i < 60; ++i) original.Add(i / 2 * 1000, Symbols(i % 5, 0x0102));
  const auto buffer = Write(original);
  int readable = 0;
  for (int i = 0; i < 5000; ++i) {
    auto damaged = buffer;
    fst::Damage(damaged, random);
    try {
      FstTranscriptionTable read(damaged);
      for (std::uint32_t entry = 0; entry < read.size(); ++entry) read.Release(entry);
      read.Add(7, Symbols{1});
      ++readable;
    } catch (const Error&) {
    }
  }
  EXPECT_GT(readable, 500);
}

}  // namespace
}  // namespace tessal
