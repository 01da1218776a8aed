/*
 * Compares WaitingWords with a plain model that keeps all paths of a frame and chooses among them
 * afterwards. Both get the same random paths, the same added cost and the same threshold, frame
 * after frame, and must then hold the same paths. The seed of a failing round is in the trace.
 */
#include "tessal/search/lextree/waiting_words.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <tuple>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using Paths = std::vector<std::tuple<WaitingWords::Cost, std::uint32_t, std::uint32_t>>;

// Of all paths with the same word before, the best one, and of equal ones the first. Of these the
// best few.
Paths ChoosePaths(const Paths& added, std::size_t maxPaths) {
  Paths chosen;
  for (const auto& path : added) {
    const auto known = std::ranges::find(chosen, std::get<1>(path),
                                         [](const auto& other) { return std::get<1>(other); });
    if (known == chosen.end()) {
      chosen.push_back(path);
    } else if (std::get<0>(path) < std::get<0>(*known)) {
      *known = path;
    }
  }
  // Sorts by cost first, so cutting the list to its length drops the dearest.
  std::ranges::sort(chosen);
  chosen.resize(std::min(chosen.size(), maxPaths));
  return chosen;
}

TEST(WaitingWordsTest, KeepTheBestPathsToEachWord) {
  constexpr std::uint32_t kNbrWords = 5, kNbrBefore = 8;
  WaitingWords waiting;
  for (std::uint32_t seed = 0; seed != 100; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    const std::uint32_t maxPaths = 1 + random() % 6;
    // The same object serves all seeds, so words left from the last round must not show up in this
    // one.
    waiting.Clear();
    waiting.Start(kNbrWords, maxPaths);
    std::map<std::uint32_t, Paths> expected;
    for (std::uint32_t frame = 0; frame != 5; ++frame) {
      for (std::uint32_t n = 0; n != 30; ++n) {
        const std::uint32_t word = random() % kNbrWords, before = random() % kNbrBefore;
        // Only paths with the same word before may cost the same.
        const auto cost =
            static_cast<WaitingWords::Cost>(random() % 5 * kNbrBefore + before + 50 * frame);
        // Differs for each path of a round, which shows which of two equally dear paths was kept.
        const std::uint32_t from = 100 * frame + n;
        waiting.Add(word, {cost, before, from});
        expected[word].push_back({cost, before, from});
      }
      waiting.AddCost(50);
      // In frame 0 new paths cost 0 to 39, so 50 to 89 by now, and the threshold lies between 60
      // and 89: cheap ones stay, the dearest go.
      const auto threshold = static_cast<WaitingWords::Cost>(50 * frame + 60 + random() % 30);
      waiting.Cut(threshold);
      std::size_t count = 0;
      for (auto& [word, paths] : expected) {
        paths = ChoosePaths(paths, maxPaths);
        for (auto& path : paths) std::get<0>(path) += 50;
        std::erase_if(paths, [&](const auto& path) { return std::get<0>(path) >= threshold; });
        count += paths.size();
      }
      std::erase_if(expected, [](const auto& word) { return word.second.empty(); });
      std::map<std::uint32_t, Paths> found;
      // The order of words doesn't matter, but that of a word's paths is compared as well.
      for (const WaitingWords::Word& word : waiting.words()) {
        for (const WaitingWords::Path& path : word.paths) {
          found[word.word].push_back({path.cost, path.before, path.from});
        }
      }
      EXPECT_EQ(found, expected);
      EXPECT_EQ(waiting.CountPaths(), count);
    }
  }
}

}  // namespace
}  // namespace tessal
