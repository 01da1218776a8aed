/*
 * Tests the value tree from building to searching. Random trees are compared with a std::map, the
 * words of one known tree are read directly to pin down the layout, and trees with overwritten
 * bytes must either answer or throw a DataError.
 */
#include "tessal/tablectx/store/column_value_tree.h"

#include <gtest/gtest.h>

#include <map>

#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/store/column_value_tree_builder.h"
#include "tessal/testing/random_fst.h"

namespace tessal {
namespace {

// The map gives the keys sorted and without duplicates, as the builder needs them.
std::vector<ValueTreeEntry> EntriesOf(const std::map<std::uint32_t, std::uint32_t>& values) {
  std::vector<ValueTreeEntry> entries;
  for (const auto& [key, value] : values) entries.push_back({key, value});
  return entries;
}

TEST(ColumnValueTreeTest, FindsWhatAMapFinds) {
  fst::TestRandom random(1);
  for (int round = 0; round < 300; ++round) {
    SCOPED_TRACE(round);
    // Values in no order and of all sizes pack badly.
    std::map<std::uint32_t, std::uint32_t> values;
    const std::uint32_t size = random() % 400 + 1;
    // Keys of 10 bits lie close together, so that many of the random look-ups below hit; keys of
    // 32 bits mostly miss.
    const std::uint32_t keyMask = random.Percent(50) ? 0x3FF : 0xFFFFFFFF;
    for (std::uint32_t i = 0; i < size; ++i) values[random() & keyMask] = random();
    // At fanout 200, up to 400 entries make a single leaf or a root with two leaves. The small
    // fanouts allow deeper trees.
    const std::uint32_t fanout =
        round % 3 == 0 ? 200 : static_cast<std::uint32_t>(random.Between(2, 9));
    const bool isPacked = random.Percent(50);
    ColumnValueTree tree(
        fst::MakeBufferReader(BuildColumnValueTree(EntriesOf(values), fanout, isPacked)));
    for (const auto& [key, value] : values) ASSERT_EQ(tree.Search(key), value);
    for (int i = 0; i < 100; ++i) {
      const std::uint32_t key = random() & keyMask;
      ASSERT_EQ(tree.Search(key).has_value(), values.contains(key));
    }
  }
}

TEST(ColumnValueTreeTest, TheLastTwoNodesShareWhatIsLeft) {
  std::vector<ValueTreeEntry> entries;
  for (std::uint32_t i = 0; i < 201; ++i) entries.push_back({i, 1000 + i});
  const std::vector<std::byte> tree = BuildColumnValueTree(entries, 200, false);
  const auto word = [&](std::size_t at) { return LoadLe<std::uint32_t>(&tree[at]); };
  // An inner node takes 12 * 200 + 8 = 2408 bytes and a leaf 8 * 200 + 4 = 1604.
  constexpr std::size_t kRoot = 12, kFirstLeaf = kRoot + 2408, kSecondLeaf = kFirstLeaf + 1604;
  ASSERT_EQ(tree.size(), kSecondLeaf + 1604);
  EXPECT_EQ(word(0), 3u);
  EXPECT_EQ(word(kRoot), 1u);
  EXPECT_EQ(word(kRoot + 4), 100u);
  // The first leaf takes keys 0 to 99, so entry 100 goes up to the root and the second leaf starts
  // with 101.
  EXPECT_EQ(word(kRoot + 4 + 800), 1100u);
  EXPECT_EQ(word(kRoot + 4 + 1600), kFirstLeaf);
  EXPECT_EQ(word(kRoot + 4 + 1604), kSecondLeaf);
  EXPECT_EQ(word(kFirstLeaf), 100u);
  EXPECT_EQ(word(kSecondLeaf), 100u);
  EXPECT_EQ(word(kSecondLeaf + 4), 101u);
}

TEST(ColumnValueTreeTest, DamagedTreesNeverLeadInCircles) {
  fst::TestRandom random(2);
  for (const bool isPacked : {false, true}) {
    std::vector<ValueTreeEntry> entries;
    for (std::uint32_t i = 0; i < 300; ++i) entries.push_back({i * 5, i});
    // Fanout 4 makes four levels of 300 entries, with 61, 13, 3 and 1 nodes, so that there are
    // many child offsets to damage.
    const std::vector<std::byte> sound = BuildColumnValueTree(entries, 4, isPacked);
    int errors = 0;
    for (int round = 0; round < 3000; ++round) {
      std::vector<std::byte> damaged = sound;
      for (int i = 0; i < 3; ++i)
        damaged[random() % damaged.size()] = static_cast<std::byte>(random());
      if (random.Percent(20)) damaged.resize(random() % damaged.size());
      // The constructor is inside too, since a damaged header can already fail there. Any other
      // exception fails the test.
      try {
        ColumnValueTree tree(fst::MakeBufferReader(std::move(damaged)));
        for (std::uint32_t key = 0; key < 1500; key += 77) tree.Search(key);
      } catch (const DataError&) {
        ++errors;
      }
    }
    // Not every round fails: damage may hit a value, or a node that none of these searches visits.
    EXPECT_GT(errors, 100);
  }
}

}  // namespace
}  // namespace tessal
