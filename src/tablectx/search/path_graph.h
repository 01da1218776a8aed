// All best ways from one point to another, when several are equally good.
//
// Whoever looks for the best way keeps every step that ties with it as an edge here, so that each
// path through the graph is a best one. Their number may double with every word; ListPaths gives
// the simplest ones only.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fst/arc.h"

namespace tessal {

class PathGraph {
 public:
  using NodeId = std::uint32_t;
  static constexpr NodeId kEnd = 0;

  struct Edge {
    NodeId to = kEnd;
    std::uint32_t changes = 0;  // what makes a path less simple
    // For the caller.
    std::uint32_t item = 0;
    std::span<const fst::Label> markers{};
  };

  PathGraph() { Clear(); }
  void Clear();

  // `edges` lead to the end, or to nodes that were added before.
  NodeId AddNode(std::span<const Edge> edges);

  // The paths from `start` with the fewest changes, at most `limit` of them. What comes first does
  // so in every run. A path is good until the next one.
  template <class See>
  void ListPaths(NodeId start, std::size_t limit, const See& see) {
    Begin(start);
    for (; limit != 0 && FindNext(); --limit) see(std::span<const Edge* const>(path_));
  }

 private:
  struct Node {
    std::uint32_t firstEdge, endEdge;
    std::uint32_t minChanges;  // from here to the end
  };
  // The beginning of a path.
  struct Step {
    NodeId node;
    std::uint32_t previous;  // the step before
    const Edge* edge;        // that led here
    std::uint32_t changes;   // of the whole path, if it goes on in the simplest way
    std::uint32_t changesSoFar;
  };

  void Begin(NodeId start);
  bool FindNext();

  std::vector<Node> nodes_;
  std::vector<Edge> edges_;
  std::vector<Step> steps_;
  std::vector<std::uint32_t> open_;  // steps to go on from: a heap
  std::vector<const Edge*> path_;
};

}  // namespace tessal
