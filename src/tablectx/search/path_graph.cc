#include "tablectx/search/path_graph.h"

#include <algorithm>

namespace tessal {

void PathGraph::Clear() {
  nodes_.assign(1, {0, 0, 0});
  edges_.clear();
}

PathGraph::NodeId PathGraph::AddNode(std::span<const Edge> edges) {
  Node node{static_cast<std::uint32_t>(edges_.size()), 0, 0xFFFFFFFF};
  edges_.insert(edges_.end(), edges.begin(), edges.end());
  node.endEdge = static_cast<std::uint32_t>(edges_.size());
  for (const Edge& edge : edges) {
    node.minChanges = std::min(node.minChanges, edge.changes + nodes_[edge.to].minChanges);
  }
  nodes_.push_back(node);
  return static_cast<NodeId>(nodes_.size() - 1);
}

void PathGraph::Begin(NodeId start) {
  steps_.assign(1, {start, 0, nullptr, nodes_[start].minChanges, 0});
  open_.assign(1, 0);
}

// Always goes on with the simplest path, and of equal ones with that which was begun last. As it is
// known how each path ends best, no step is taken in vain.
bool PathGraph::FindNext() {
  const auto isWorse = [this](std::uint32_t a, std::uint32_t b) {
    return steps_[a].changes != steps_[b].changes ? steps_[a].changes > steps_[b].changes : a < b;
  };
  while (!open_.empty()) {
    std::ranges::pop_heap(open_, isWorse);
    std::uint32_t at = open_.back();
    open_.pop_back();
    const Step step = steps_[at];
    if (step.node == kEnd) {
      path_.clear();
      for (; steps_[at].edge != nullptr; at = steps_[at].previous) path_.push_back(steps_[at].edge);
      std::ranges::reverse(path_);
      return true;
    }
    // The first edge is taken first.
    for (std::uint32_t i = nodes_[step.node].endEdge; i-- > nodes_[step.node].firstEdge;) {
      const Edge& edge = edges_[i];
      const std::uint32_t soFar = step.changesSoFar + edge.changes;
      steps_.push_back({edge.to, at, &edge, soFar + nodes_[edge.to].minChanges, soFar});
      open_.push_back(static_cast<std::uint32_t>(steps_.size() - 1));
      std::ranges::push_heap(open_, isWorse);
    }
  }
  return false;
}

}  // namespace tessal
