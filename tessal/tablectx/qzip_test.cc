/*
 * Tests the bit fields beneath the codes, the stored form bit by bit, the way there and back for
 * many lists in one stream, and the reading of random bytes. Each random test makes its own
 * generator from a fixed number, so none depends on the others.
 */
#include "tessal/tablectx/qzip.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "tessal/platform/error.h"
#include "tessal/testing/random_fst.h"

namespace tessal::qzip {
namespace {

using Values = std::vector<std::uint32_t>;
constexpr char kMessage[] = "Damaged list";

TEST(BitsTest, FieldsComeBackFromEveryPosition) {
  fst::TestRandom random(1);
  for (int round = 0; round < 200; ++round) {
    std::vector<std::pair<std::uint32_t, unsigned>> fields;
    BitWriter writer;
    for (std::uint32_t i = random() % 20; i != 0; --i) {
      // Widths go from 0 to 32, both included: an empty field and a whole word must work, too.
      const unsigned width = random() % 33;
      fields.emplace_back(random() & AllOnes(width), width);
      writer.Put(fields.back().first, width);
    }
    const std::uint64_t size = writer.position();
    writer.AlignTo(1);
    BitReader reader(writer.bytes(), kMessage);
    for (const auto& [value, width] : fields) ASSERT_EQ(reader.Get(width), value);
    ASSERT_EQ(reader.position(), size);
    // Only the padding up to a whole byte is left, so eight more bits can't be had and must throw.
    ASSERT_LT(reader.remaining(), 8u);
    ASSERT_THROW(reader.Get(8), DataError);
  }
}

TEST(QzipTest, TheFormatIsTheOneDescribed) {
  BitWriter writer;
  Compress(Values{3, 4, 9}, writer);
  // 3 bits for the count, 1 for the order, 5 for the low bits, and codes of 3, 2 and 4 bits.
  EXPECT_EQ(writer.position(), 18u);
  writer.AlignTo(1);
  // Lowest bit first: 0110 1000, 0011 1100, 11.
  const std::uint8_t expected[] = {0x16, 0x3C, 0x03};
  EXPECT_TRUE(std::ranges::equal(writer.bytes(), std::as_bytes(std::span(expected))));
}

// Sorted and unsorted, dense and sparse, with outliers of any size.
Values RandomValues(fst::TestRandom& random) {
  Values values(random() % 50);
  const unsigned width = random() % 33;
  // A few values use all 32 bits whatever the width of the list, which leads to escaped codes
  // among short ones.
  for (std::uint32_t& value : values) value = random() & AllOnes(random.Percent(3) ? 32 : width);
  if (random.Percent(50)) std::ranges::sort(values);
  return values;
}

TEST(QzipTest, AnyNumbersSurvive) {
  fst::TestRandom random(2);
  BitWriter writer;
  // The ends of the number range, steps that wrap round, and a long run of equal numbers, whose
  // differences are 0 behind the first.
  std::vector<Values> lists = {{0}, {0xFFFFFFFF}, {0, 0xFFFFFFFF, 0, 0x80000000}, Values(1000, 7)};
  for (int i = 0; i < 500; ++i) lists.push_back(RandomValues(random));
  for (const Values& values : lists) {
    const std::uint64_t before = writer.position();
    Compress(values, writer);
    if (values.empty()) {
      ASSERT_EQ(writer.position(), before);
    }
  }
  writer.AlignTo(4);
  BitReader reader(writer.bytes(), kMessage);
  // The lists follow each other without padding, so a list read a bit too far or too short spoils
  // those behind it. Empty ones left no bits and are passed over.
  for (const Values& values : lists) {
    if (values.empty()) continue;
    ASSERT_EQ(GetNrCompressedElements(reader), values.size());
    Values read(values.size());
    Decompress(reader, read);
    ASSERT_EQ(read, values);
  }
  EXPECT_LT(reader.remaining(), 32u);
}

TEST(QzipTest, DamagedListsEndInAnError) {
  fst::TestRandom random(3);
  int errors = 0;
  for (int round = 0; round < 2000; ++round) {
    std::vector<std::byte> bytes(random() % 30);
    // ANDing two random numbers leaves fewer ones, hence longer runs of zeros, which reach large
    // counts and escaped codes more often.
    for (std::byte& byte : bytes) byte = static_cast<std::byte>(random() & random());
    BitReader reader(bytes, kMessage);
    try {
      Values values(GetNrCompressedElements(reader));
      ASSERT_LE(values.size(), bytes.size() * 8);
      Decompress(reader, values);
    } catch (const DataError& error) {
      ASSERT_STREQ(error.what(), kMessage);
      ++errors;
    }
  }
  // Bytes may happen to form a list, but if few rounds failed, the test would say little about
  // errors.
  EXPECT_GT(errors, 500);
}

}  // namespace
}  // namespace tessal::qzip
