/*
 * Compares the paths HistoryNBest finds with all paths there are, counted out by brute force. The
 * first test does so on small random graphs, with a collection of nodes in the middle; the others
 * fix the order of equal paths and ask for the full number of paths. Throughout, a way's score is
 * that of the whole path up to its end, not of its last step.
 */
#include "tessal/search/history_n_best.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using Way = WordHistory::Way;

// Follows every way back to the beginning, and adds up what each step costs by itself.
void Enumerate(const WordHistory& history, const Way& way, std::int64_t soFar,
               std::vector<std::int64_t>& costs) {
  if (way.from == WordHistory::kNone) {
    costs.push_back(soFar + way.score);
    return;
  }
  const WordHistory::Node& node = history.node(way.from);
  // Taking off the node's best leaves the step alone. A way of 10 from a node with best 3 costs 7;
  // with another way of 5 from the beginning, the path costs 7 + 5 = 12.
  const std::int64_t cost = soFar + way.score - node.best.score;
  Enumerate(history, node.best, cost, costs);
  for (std::uint32_t id = node.others; id != WordHistory::kNone; id = history.other(id).next) {
    Enumerate(history, history.other(id).way, cost, costs);
  }
}

// These nodes, and all from which somebody came there.
std::set<WordHistory::NodeId> ListNodesBefore(const WordHistory& history,
                                              std::vector<WordHistory::NodeId> nodes) {
  std::set<WordHistory::NodeId> found;
  while (!nodes.empty()) {
    const WordHistory::NodeId id = nodes.back();
    nodes.pop_back();
    // The start is inserted before it is skipped, so the caller gets it back as a place where new
    // ways can begin; it has no node to look up. Nodes seen already are not walked again.
    if (!found.insert(id).second || id == WordHistory::kNone) continue;
    nodes.push_back(history.node(id).best.from);
    for (auto way = history.node(id).others; way != WordHistory::kNone;
         way = history.other(way).next) {
      nodes.push_back(history.other(way).way.from);
    }
  }
  return found;
}

TEST(HistoryNBestTest, FindsTheBestPathsOfAGraph) {
  WordHistory history;
  for (std::uint32_t seed = 0; seed < 200; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    history.Reset();
    std::uint32_t frame = 0;
    std::vector<WordHistory::NodeId> nodes = {WordHistory::kNone};
    const auto makeWay = [&](std::uint16_t mark) {
      const WordHistory::NodeId from = nodes[random() % nodes.size()];
      const std::int64_t before = from == WordHistory::kNone ? 0 : history.node(from).best.score;
      // The mark sets ways into the same node apart even when they come from the same one, so a
      // path can be told by its places. A step may cost 0, so equal scores occur.
      return Way{before + static_cast<std::int64_t>(random() % 20), from, {from, mark, 0}};
    };
    const auto addNodes = [&](int count) {
      for (int i = 0; i < count; ++i) {
        const auto id = history.Add(++frame, makeWay(0));
        const std::size_t nbrOthers = random() % 3;
        for (std::uint16_t k = 1; k <= nbrOthers; ++k) history.AddWay(id, makeWay(k));
        // Only now can others come from it: their scores build on its best, which must not change
        // after that.
        nodes.push_back(id);
      }
    };
    addNodes(8);
    // What two nodes don't come from is forgotten, and new ones take the places.
    const std::vector<WordHistory::NodeId> live = {nodes[1 + random() % 8],
                                                   nodes[1 + random() % 8]};
    const std::set<WordHistory::NodeId> kept = ListNodesBefore(history, live);
    history.Collect(live);
    nodes.assign(kept.begin(), kept.end());
    addNodes(6);

    const std::vector<Way> ends = {makeWay(0), makeWay(1), makeWay(2)};
    std::vector<std::int64_t> expected;
    for (const Way& end : ends) Enumerate(history, end, 0, expected);
    std::ranges::sort(expected);
    const std::size_t count = std::min<std::size_t>(10, expected.size());
    expected.resize(count);

    HistoryNBest nBest(history, ends, 100);
    const auto describe = [](const HistoryPath& path) {
      std::vector<std::int64_t> text;
      for (const HistoryElement& element : path.elements) {
        text.insert(text.end(), {element.frame, element.place.word, element.place.pronunciation});
      }
      return text;
    };
    std::vector<std::vector<std::int64_t>> first;
    // Described at once, as the paths are only good until more are asked for. Three ends give at
    // least three paths, so `first` has three.
    for (const HistoryPath& path : nBest.Fetch(3)) first.push_back(describe(path));
    std::vector<std::int64_t> found;
    std::vector<std::vector<std::int64_t>> all;
    for (const HistoryPath& path : nBest.Fetch(10)) {
      found.push_back(path.score);
      all.push_back(describe(path));
      EXPECT_EQ(path.elements.back().score, path.score);
      EXPECT_EQ(path.elements.back().frame, 100u);
    }
    EXPECT_EQ(found, expected);
    EXPECT_TRUE(std::equal(first.begin(), first.end(), all.begin()));
    EXPECT_EQ(std::set(all.begin(), all.end()).size(), all.size()) << "no path twice";
  }
}

// All 14 paths cost 5, so only the order of the pushes counts: the seven ends are in the heap
// first, and each of their paths adds its twin with word 1 behind them.
TEST(HistoryNBestTest, TellsPathsThatCostTheSameInTheirOrder) {
  WordHistory history;
  const WordHistory::NodeId node = history.Add(1, {3, WordHistory::kNone, {0, 0, 0}});
  history.AddWay(node, {3, WordHistory::kNone, {1, 0, 0}});
  std::vector<Way> ends;
  for (std::uint32_t word = 2; word != 9; ++word) ends.push_back({5, node, {word, 0, 0}});
  std::vector<std::uint32_t> first, last;
  HistoryNBest nBest(history, ends, 2);
  for (const HistoryPath& path : nBest.Fetch(2 * ends.size())) {
    first.push_back(path.elements.front().place.word);
    last.push_back(path.elements.back().place.word);
  }
  EXPECT_EQ(first, (std::vector<std::uint32_t>{0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1}));
  EXPECT_EQ(last, (std::vector<std::uint32_t>{2, 3, 4, 5, 6, 7, 8, 2, 3, 4, 5, 6, 7, 8}));
}

// Far more steps could be taken than there are paths to find.
TEST(HistoryNBestTest, FindsAsManyPathsAsAreAskedFor) {
  std::mt19937 random(testing::Seed(1));
  WordHistory history;
  std::vector<std::int64_t> costs{0};  // of all paths up to the last node
  WordHistory::NodeId last = WordHistory::kNone;
  std::int64_t best = 0;
  for (std::uint32_t frame = 1; frame != 4; ++frame) {
    std::vector<std::int64_t> longer;
    // Add replaces `last` in the first round, but all 50 ways must come from the node before.
    const WordHistory::NodeId before = last;
    const std::int64_t bestBefore = best;
    for (int i = 0; i != 50; ++i) {
      const std::int64_t step = random() % 1000;
      for (const std::int64_t cost : costs) longer.push_back(cost + step);
      const Way way{bestBefore + step, before, {}};
      if (i == 0) {
        last = history.Add(frame, way);
      } else {
        history.AddWay(last, way);
      }
    }
    costs = std::move(longer);
    best = history.node(last).best.score;
  }
  std::ranges::sort(costs);
  // 50 * 50 * 50 = 125000 costs were counted; only the 1000 lowest can be asked for.
  costs.resize(HistoryNBest::kMaxPaths);

  const std::vector<Way> ends{{best, last, {}}};
  std::vector<std::int64_t> found;
  HistoryNBest nBest(history, ends, 4);
  // A small request first: the large one must go on from there and still give these ten again.
  nBest.Fetch(10);
  for (const HistoryPath& path : nBest.Fetch(costs.size())) found.push_back(path.score);
  EXPECT_EQ(found, costs);
}

}  // namespace
}  // namespace tessal
