/*
 * Checks the builder and the index against each other: texts are added, the finished table is
 * opened from its bytes, and ids are looked up both ways. Two small cases fix the order of a text
 * and its beginning and the empty table. The large one compares about 100000 texts with a sorted
 * map that ranks them independently of the code under test.
 */
#include "tessal/tablectx/store/table_string_builder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <string>

#include "tessal/fst/stored_reader.h"
#include "tessal/tablectx/store/table_fst_index.h"
#include "tessal/testing/random_fst.h"

namespace tessal {
namespace {

// The index gets a copy of the bytes, so it doesn't depend on the builder's buffer. The builder
// must be finished.
TableFstIndex Open(const TableStringBuilder& builder) {
  const std::span stored = builder.GetBuffer();
  return TableFstIndex(fst::MakeBufferReader(std::vector(stored.begin(), stored.end())));
}

TEST(TableStringBuilderTest, TheEndOfATextRanksLast) {
  TableStringBuilder builder;
  EXPECT_EQ(builder.AddString("b").id, 0u);
  EXPECT_EQ(builder.AddString("a").id, 1u);
  EXPECT_EQ(builder.AddString("ab").id, 2u);
  const TableStringBuilder::Added again = builder.AddString("a");
  EXPECT_EQ(again.id, 1u);
  EXPECT_FALSE(again.isNew);
  builder.Finish();
  const std::span finalIds = builder.GetRenumbering();
  // Sorted, the texts are ab, a, b, so the provisional ids 0, 1 and 2 of b, a and ab become 3, 2
  // and 1.
  EXPECT_EQ(std::vector(finalIds.begin(), finalIds.end()), (std::vector<std::uint32_t>{3, 2, 1}));
}

TEST(TableStringBuilderTest, ATableMayBeEmpty) {
  TableStringBuilder builder;
  // Even without texts there is an initial state to store, so the result can be opened.
  builder.Finish();
  TableFstIndex index = Open(builder);
  EXPECT_EQ(index.GetNbrStrings(), 0u);
  EXPECT_FALSE(index.FindString("a"));
  std::string text;
  EXPECT_FALSE(index.FetchString(1, text));
}

// Numbers, words with common beginnings and ends, and any bytes.
std::string RandomText(fst::TestRandom& random) {
  std::string text;
  switch (random() % 4) {
    case 0:
      return std::to_string(random());
    case 1:
      // The byte 0xFF looks like the end of a text in the builder's sort keys, so these texts make
      // it fall back on the full comparison.
      for (int i = random.Between(1, 6); i != 0; --i) text.push_back("ab\xFF"[random() % 3]);
      return text;
    case 2:
      // Shared beginnings and ends give the FST states to merge.
      for (int i = random.Between(1, 4); i != 0; --i)
        text += random.Percent(50) ? "street" : "ingen";
      return text + std::to_string(random() % 50);
    default:
      for (int i = random.Between(1, 12); i != 0; --i) {
        // Starts at 1 because AddString doesn't take NUL.
        text.push_back(static_cast<char>(random.Between(1, 255)));
      }
      return text;
  }
}

TEST(TableStringBuilderTest, IdsAreRanks) {
  fst::TestRandom random(1);
  // In the judge's order the end is a byte of its own, larger than all others.
  std::map<std::vector<int>, std::string> sorted;
  TableStringBuilder builder;
  // Two long texts that differ only in their last byte, which makes a deep path with a late fork.
  std::vector<std::string> texts = {std::string(1023, 'x'), std::string(1022, 'x') + "y"};
  while (texts.size() < 100000) texts.push_back(RandomText(random));
  std::map<std::string, std::uint32_t> provisional;
  for (const std::string& text : texts) {
    std::vector<int> key;
    for (const char c : text) key.push_back(static_cast<unsigned char>(c));
    // One more than the largest byte, so a text comes after its continuations.
    key.push_back(256);
    sorted.emplace(key, text);
    // The size is taken before the insertion, so a new text expects the next free id, while a
    // repeated one keeps its first.
    const auto known = provisional.emplace(text, static_cast<std::uint32_t>(provisional.size()));
    const TableStringBuilder::Added added = builder.AddString(text);
    ASSERT_EQ(added.id, known.first->second);
    ASSERT_EQ(added.isNew, known.second);
  }
  builder.Finish();
  TableFstIndex index = Open(builder);
  ASSERT_EQ(index.GetNbrStrings(), sorted.size());
  std::uint32_t rank = 0;
  std::string fetched;
  for (const auto& [key, text] : sorted) {
    ASSERT_EQ(index.FindString(text), ++rank);
    ASSERT_EQ(builder.GetRenumbering()[provisional[text]], rank);
    ASSERT_TRUE(index.FetchString(rank, fetched));
    ASSERT_EQ(fetched, text);
    // Neither beginnings nor continuations are texts.
    for (const std::string& other : {text.substr(0, text.size() - 1), text + "!"}) {
      // A beginning or continuation may have been drawn as a text itself, so the map decides. For
      // a text of one byte the beginning is empty, which is never found.
      ASSERT_EQ(index.FindString(other).has_value(), provisional.contains(other));
    }
  }
  EXPECT_FALSE(index.FetchString(0, fetched));
  EXPECT_FALSE(index.FetchString(rank + 1, fetched));
}

}  // namespace
}  // namespace tessal
