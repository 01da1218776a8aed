#include "tessal/search/fst/falling_set.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <set>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// Used again and again, with other limits. Numbers lead to smaller ones, as in a lattice.
TEST(FallingSetTest, VisitsWhatAnOrderedSetHas) {
  std::mt19937 random(testing::Seed(1));
  FallingSet numbers;
  for (int round = 0; round < 500; ++round) {
    const std::uint32_t last = random() % 400;
    const std::uint32_t first = random() % (last + 1);
    numbers.Clear(first, last);
    std::set<std::uint32_t, std::greater<>> expected;
    for (std::uint32_t i = random() % 20; i > 0; --i) {
      const std::uint32_t number = random() % (last + 1);
      numbers.Insert(number);
      if (number >= first) expected.insert(number);
    }
    auto next = expected.begin();
    numbers.ForEachFrom(first, [&](std::uint32_t number) {
      ASSERT_NE(next, expected.end()) << round;
      ASSERT_EQ(number, *next) << round;
      const std::uint32_t smaller = number - std::min<std::uint32_t>(number, random() % 70);
      numbers.Insert(smaller);
      if (smaller >= first) expected.insert(smaller);
      ++next;
    });
    ASSERT_EQ(next, expected.end()) << round;
  }
}

}  // namespace
}  // namespace tessal
