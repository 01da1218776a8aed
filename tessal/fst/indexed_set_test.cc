#include "tessal/fst/indexed_set.h"

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <stdexcept>
#include <string>
#include <unordered_map>
#include <vector>

#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

struct Hash {
  const bool* fails;
  std::uint32_t operator()(const std::string& text) const {
    if (*fails) throw std::runtime_error("hash");
    return static_cast<std::uint32_t>(text.size());  // many collisions
  }
};

TEST(IndexedSetTest, NumbersEntriesInTheOrderOfTheirFirstAppearance) {
  bool fails = false;
  IndexedSet<std::string, Hash> set(Hash{&fails});
  std::map<std::string, std::uint32_t> expected;
  TestRandom random(1);
  for (int step = 0; step < 3000; ++step) {
    const std::string text(random() % 40, static_cast<char>('a' + random() % 20));
    const auto [at, isNew] = expected.try_emplace(text, set.size());
    ASSERT_EQ(set.Find(text), isNew ? set.kNone : at->second) << step;
    ASSERT_EQ(set.FindOrAdd(text), (std::pair{at->second, isNew})) << step;
    if (step == 1500) {
      set.Clear();
      expected.clear();
    }
  }
  ASSERT_EQ(set.size(), expected.size());
  for (const auto& [text, index] : expected) ASSERT_EQ(set[index], text);

  fails = true;
  EXPECT_THROW(set.FindOrAdd("new"), std::runtime_error);
  fails = false;
  EXPECT_EQ(set.size(), expected.size());
  EXPECT_EQ(set.Find("new"), set.kNone);
}

using Key = std::array<std::uint32_t, 3>;

// Makes keys of three words whose hashes are all the same when hashing starts at `seed`: two words
// lead to the same upper half, and the third word settles the lower one.
std::vector<Key> MakeCollidingKeys(std::uint64_t seed) {
  constexpr std::uint64_t kFactor = 0xD6E8FEB86659FD93;
  std::uint64_t inverse = kFactor;
  for (int i = 0; i < 5; ++i) inverse *= 2 - kFactor * inverse;
  constexpr std::uint32_t kTries = 1 << 20;
  constexpr std::uint64_t kUpperHalf = 12345;
  std::unordered_map<std::uint64_t, std::uint32_t>
      firstWords;  // by the upper half to which they lead
  for (std::uint32_t word = 0; word < kTries; ++word) firstWords[MixWords(seed, word) >> 32] = word;
  std::vector<Key> keys;
  for (std::uint32_t lower = 0; lower < kTries; ++lower) {
    const std::uint64_t second = (kUpperHalf << 32 | (lower ^ kUpperHalf)) * inverse;
    const auto first = firstWords.find(second >> 32);
    if (first == firstWords.end()) continue;
    const auto word = static_cast<std::uint32_t>(second ^ MixWords(seed, first->second));
    keys.push_back({first->second, word, lower});
  }
  return keys;
}

// Otherwise a grammar could be made whose arcs take a minute to count.
TEST(IndexedSetTest, NobodyCanForeseeWhichKeysCollide) {
  struct HashKey {
    std::uint64_t seed;
    std::uint64_t operator()(const Key& key) const {
      return MixWords(seed, key[0], key[1], key[2]);
    }
  };
  struct CountingEqual {
    std::uint32_t* comparisons;
    bool operator()(const Key& a, const Key& b) const {
      ++*comparisons;
      return a == b;
    }
  };
  constexpr std::uint64_t kForeseen = 0x9E3779B97F4A7C15;
  const auto keys = MakeCollidingKeys(kForeseen);
  ASSERT_GT(keys.size(), 100u);
  const auto countComparisons = [&keys](std::uint64_t seed) {
    std::uint32_t comparisons = 0;
    IndexedSet<Key, HashKey, CountingEqual> set(HashKey{seed}, {&comparisons});
    for (const auto& key : keys) set.FindOrAdd(key);
    return comparisons;
  };
  EXPECT_EQ(countComparisons(kForeseen), keys.size() * (keys.size() - 1) / 2);
  EXPECT_LT(countComparisons(HashWords()), 10u);
}

}  // namespace
}  // namespace tessal::fst
