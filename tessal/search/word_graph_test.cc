/*
 * Builds a small graph by hand and compares it, written out as text, with what pauses and counting
 * should make of it.
 */
#include "tessal/search/word_graph.h"

#include <gtest/gtest.h>

#include <string>

namespace tessal {
namespace {

TEST(WordGraphTest, PutsPausesBetweenWords) {
  // root -> pause -> a -> b -> end, and a -> end
  WordGraph graph;
  for (std::uint64_t word = 0; word < 5; ++word) graph.AddNode(word, 10 * word);
  graph.AddArc(0, 1);
  graph.AddArc(1, 2);
  graph.AddArc(2, 4);
  graph.AddArc(2, 3);
  graph.AddArc(3, 4);
  graph.InsertPauses();
  graph.CountEntrances();
  std::string text;
  for (const WordGraph::Node& node : graph.nodes()) {
    text += std::to_string(node.word) + "/" + std::to_string(node.nbrEntrances) + ":";
    for (const WordGraph::NodeId follower : node.followers) text += std::to_string(follower);
    text += " ";
  }
  // Node 5 is the new pause, first behind node 2 and leading only to 3, which now has two
  // entrances.
  EXPECT_EQ(text, "0/0:1 1/1:2 2/1:543 3/2:4 4/2: 1/1:3 ") << "none before the end";
}

}  // namespace
}  // namespace tessal
