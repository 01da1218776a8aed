/*
 * Checks how many paths stay when PathLimit chooses among costs. Each test makes a list of costs;
 * CountKept puts them into bins, lets PathLimit choose, and then asks it about the same list
 * again. The first test allows the count some slack, the second wants exactly ten.
 */
#include "tessal/search/fst/path_limit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "tessal/search/fst/cost_bins.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

std::ptrdiff_t CountKept(const std::vector<std::int32_t>& costs, std::uint32_t wanted) {
  CostBins<5> bins;
  for (const std::int32_t cost : costs) bins.Add(cost);
  PathLimit limit(bins, wanted, std::ranges::min(costs), [&](const auto& visit) {
    for (const std::int32_t cost : costs) visit(cost);
  });
  // The vector is gone through in the same order as in `visit`, which Keeps needs because it
  // counts the equals down. It is asked only when some of them must go.
  return std::ranges::count_if(costs, [&](std::int32_t cost) {
    return cost <= limit.most() && (!limit.DropsEquals() || limit.Keeps(cost));
  });
}

// Whether costs differ, or thousands are equal and others aren't.
TEST(PathLimitTest, KeepsAboutAsManyPathsAsWanted) {
  std::mt19937 random(testing::Seed(1));
  for (int round = 0; round != 2000; ++round) {
    SCOPED_TRACE(round);
    const auto below = [&](std::uint32_t limit) {
      return static_cast<std::int32_t>(random() % limit);
    };
    std::vector<std::int32_t> costs;
    for (int group = 1 + below(4); group != 0; --group) {
      const std::int32_t first = below(2000);
      const std::uint32_t width = below(2) == 0 ? 1 : 1 + random() % 1000;
      for (int i = 1 + below(5000); i != 0; --i) costs.push_back(first + below(width));
    }
    std::ranges::shuffle(costs, random);
    // Dividing by 2 to 6 keeps this below the number of costs, as PathLimit requires.
    const auto wanted = static_cast<std::uint32_t>(costs.size() / (2 + random() % 5));
    if (wanted == 0) continue;
    const std::ptrdiff_t nbrKept = CountKept(costs, wanted);
    EXPECT_GE(nbrKept, wanted / 2);
    EXPECT_LE(nbrKept, 2 * wanted);
  }
}

// The ten that are wanted fill two bins. In any place of the next one come thousands that are equal.
TEST(PathLimitTest, KeepsWholeBinsWhenThoseAreWanted) {
  // These are all 32 places of the third bin, 64 to 95.
  for (std::int32_t next = 64; next != 96; ++next) {
    std::vector<std::int32_t> costs(5000, next);
    for (std::int32_t i = 0; i != 10; ++i) costs.push_back(6 * i);
    EXPECT_EQ(CountKept(costs, 10), 10) << next;
  }
}

}  // namespace
}  // namespace tessal
