/*
 * Compares IndexedSet with a std::map that holds the number each text should get, over random
 * insertions with a Clear halfway, then checks that a throwing hash leaves the set as it was.
 */
#include "fst/indexed_set.h"

#include <gtest/gtest.h>

#include <map>
#include <stdexcept>
#include <string>

#include "testing/random_fst.h"

namespace tessal::fst {
namespace {

struct Hash {
  // A pointer, so that the test can switch failure on after the set has taken its Hash.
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
    // At most 781 different texts (39 lengths of 20 letters, and the empty one), so that many
    // steps repeat an earlier text.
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

}  // namespace
}  // namespace tessal::fst
