#include "tessal/fst/state_table.h"

#include <gtest/gtest.h>

#include <map>

#include "tessal/testing/random_fst.h"

namespace tessal::fst {
namespace {

// Ids that are far from all others at first are near once there are many.
TEST(FSTStateTableTest, HoldsWhatAMapDoes) {
  FSTStateTable<int> table(-1);
  std::map<StateId, int> expected;
  TestRandom random(1);
  for (int step = 0; step < 300000; ++step) {
    const StateId id = random() >> random() % 32;
    if (random.Percent(30)) {
      table.Set(id, step);
      expected[id] = step;
    }
    const auto found = expected.find(id);
    ASSERT_EQ(table[id], found != expected.end() ? found->second : -1) << step << ' ' << id;
  }
  for (const auto& [id, value] : expected) ASSERT_EQ(table[id], value) << id;
}

}  // namespace
}  // namespace tessal::fst
