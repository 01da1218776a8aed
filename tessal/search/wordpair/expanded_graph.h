// A word graph in which every word knows its neighbours.
//
// How a word sounds at its ends depends on the words beside it. So a word of a WordGraph that can
// be reached on i ways and left on j ways comes i * j times here, with one word before it and one
// behind it:
//
//   a > c < d    gives    a - c - d    a - c - e    b - c - d    b - c - e
//   b       e
//
// in which only c is there four times. Pauses sound the same everywhere, so each is there once.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/search/word_graph.h"

namespace tessal {

class ExpandedGraph {
 public:
  using NodeId = WordGraph::NodeId;

  struct Node {
    std::uint64_t word = 0;
    std::uint64_t pronunciation = 0;
    std::vector<NodeId> followers;
  };

  // The word of the graph's node 1 is the pause. REQUIRES: its entrances are counted.
  explicit ExpandedGraph(const WordGraph& graph);

  // Node 0 is the root.
  const std::vector<Node>& nodes() const noexcept { return nodes_; }

 private:
  std::vector<Node> nodes_;
};

}  // namespace tessal
