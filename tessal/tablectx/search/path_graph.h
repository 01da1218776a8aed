// The best ways from one point to another.
//
// Whoever looks for the best way keeps the steps that are nearly as good as edges here, with what
// they lose. ListPaths then gives the best paths. Of those that say the same there is only the best
// one: words are heard at many places, so that nearly all paths differ in nothing else. Markers
// tell only the best paths apart: whoever wants others as well is looking for other words.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered/unordered_flat_set.hpp>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/fst/arc.h"

namespace tessal {

class PathGraph {
 public:
  using NodeId = std::uint32_t;
  static constexpr NodeId kEnd = 0;

  struct Edge {
    NodeId to = kEnd;
    std::int64_t loss = 0;      // against the best edge of its node, which must be there
    std::uint32_t changes = 0;  // what makes a path less simple
    std::uint32_t meaning = 0;  // equal for edges that say the same; 0: they say nothing
    std::uint32_t item = 0;     // for the caller
    std::span<const fst::Label> markers{};  // say something, too
  };

  using Path = std::span<const Edge* const>;

  PathGraph() { Clear(); }
  void Clear();

  // `edges` lead to the end, or to nodes that were added before.
  NodeId AddNode(std::span<const Edge> edges);

  // Calls `see(path, loss)` for the paths from `start`, the best one first, as long as it is true
  // and they lose no more than `maxLoss`. What comes first does so in every run. A path is good
  // until the next one.
  template <class See>
  void ListPaths(NodeId start, std::int64_t maxLoss, const See& see) {
    Begin(start, maxLoss);
    while (FindNext() && see(Path(path_), loss_)) {
    }
  }

 private:
  struct Node {
    std::uint32_t firstEdge, endEdge;
    std::uint32_t minChanges;  // from here to the end, without a loss
  };
  // The beginning of a path.
  struct Step {
    NodeId node;
    std::uint32_t previous;  // the step before
    const Edge* edge;        // that led here
    std::uint32_t text;      // up to the step before
    std::int64_t loss;
    std::uint32_t changes;  // of the whole path, if it goes on in the simplest way
    std::uint32_t changesSoFar;
  };

  void Begin(NodeId start, std::int64_t maxLoss);
  bool FindNext();

  std::vector<Node> nodes_;
  std::vector<Edge> edges_;
  std::vector<Step> steps_;
  std::vector<std::uint32_t> open_;  // steps to go on from: a heap
  std::vector<const Edge*> path_;
  // What was said up to an edge, by what was said before, and by its meaning and markers.
  boost::unordered_flat_map<std::pair<std::uint64_t, const fst::Label*>, std::uint32_t> texts_;
  boost::unordered_flat_set<std::uint64_t> seen_;  // texts, and the nodes that they reached
  std::int64_t loss_ = 0;                          // of the path
  std::int64_t maxLoss_ = 0;
};

}  // namespace tessal
