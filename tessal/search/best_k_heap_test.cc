/*
 * Checks a heap that keeps the best few of many entries, a lower score being better. One test
 * compares random inserts with a plain sort of the same scores, the other follows a fixed case
 * through a sort with a penalty.
 */
#include "tessal/search/best_k_heap.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// Takes a copy, as PopBest() empties the heap.
std::vector<std::uint32_t> ScoresOf(BestKHeap heap) {
  std::vector<std::uint32_t> scores;
  for (; !heap.empty(); heap.PopBest()) scores.push_back(heap.Best().score);
  return scores;
}

TEST(BestKHeapTest, KeepsWhatSortingAllWouldPutFirst) {
  std::mt19937 random(testing::Seed(1));
  for (const bool byKey : {false, true}) {
    for (int round = 0; round < 200; ++round) {
      BestKHeap heap(5);
      std::vector<std::uint32_t> all;
      std::map<std::uint32_t, std::uint32_t> bestOfKey;
      // Few enough keys for all to fit: one that was pushed out may come back with a worse score.
      for (std::uint32_t i = 0; i < 20; ++i) {
        const BestKHeap::Entry entry{i, static_cast<std::uint32_t>(random() % 50),
                                     static_cast<std::uint32_t>(random() % 5)};
        heap.Insert(entry, byKey);
        all.push_back(entry.score);
        // A key seen before keeps its old score here; the next line lowers it if need be.
        const auto best = bestOfKey.try_emplace(entry.key, entry.score).first;
        best->second = std::min(best->second, entry.score);
      }
      if (byKey) {
        all.clear();
        for (const auto& [key, score] : bestOfKey) all.push_back(score);
      }
      std::ranges::sort(all);
      if (all.size() > 5) all.resize(5);
      heap.Sort();
      ASSERT_EQ(ScoresOf(heap), all);
    }
  }
}

TEST(BestKHeapTest, PunishesAllButTheBest) {
  BestKHeap heap(3);
  for (const std::uint32_t score : {30u, 40u, 50u}) heap.Insert({0, score});
  EXPECT_FALSE(heap.Insert({0, 50}));
  // The best stays at 30; the others get 10 more: 40 becomes 50, 50 becomes 60.
  heap.Sort(1, 10);
  EXPECT_EQ(ScoresOf(heap), (std::vector<std::uint32_t>{30, 50, 60}));
}

}  // namespace
}  // namespace tessal
