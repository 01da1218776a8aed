#include "tessal/tablectx/search/path_graph.h"

#include <algorithm>
#include <tuple>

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
    if (edge.loss != 0) continue;
    node.minChanges = std::min(node.minChanges, edge.changes + nodes_[edge.to].minChanges);
  }
  nodes_.push_back(node);
  return static_cast<NodeId>(nodes_.size() - 1);
}

void PathGraph::Begin(NodeId start, std::int64_t maxLoss) {
  maxLoss_ = maxLoss;
  texts_.clear();
  seen_.clear();
  steps_.assign(1, {start, 0, nullptr, 0, 0, nodes_[start].minChanges, 0});
  open_.assign(1, 0);
}

// Always goes on with the path that has lost least, of equal ones with the simplest, and then with
// that which was begun last. As it is known how each path ends best, no step is taken in vain.
bool PathGraph::FindNext() {
  const auto isWorse = [this](std::uint32_t a, std::uint32_t b) {
    return std::tie(steps_[a].loss, steps_[a].changes, b) >
           std::tie(steps_[b].loss, steps_[b].changes, a);
  };
  while (!open_.empty()) {
    std::ranges::pop_heap(open_, isWorse);
    std::uint32_t at = open_.back();
    open_.pop_back();
    const Step step = steps_[at];
    std::uint32_t text = step.text;
    if (step.edge != nullptr &&
        (step.edge->meaning != 0 || (maxLoss_ == 0 && !step.edge->markers.empty()))) {
      const auto next = static_cast<std::uint32_t>(texts_.size() + 1);
      const std::uint64_t longer = std::uint64_t{text} << 32 | step.edge->meaning;
      text = texts_.emplace(std::pair(longer, step.edge->markers.data()), next).first->second;
    }
    // Whoever comes later with the same text isn't better.
    if (!seen_.insert(std::uint64_t{text} << 32 | step.node).second) continue;
    if (step.node == kEnd) {
      loss_ = step.loss;
      path_.clear();
      for (; steps_[at].edge != nullptr; at = steps_[at].previous) path_.push_back(steps_[at].edge);
      std::ranges::reverse(path_);
      return true;
    }
    // The first edge is taken first.
    for (std::uint32_t i = nodes_[step.node].endEdge; i-- > nodes_[step.node].firstEdge;) {
      const Edge& edge = edges_[i];
      if (step.loss + edge.loss > maxLoss_) continue;
      const std::uint32_t soFar = step.changesSoFar + edge.changes;
      steps_.push_back({edge.to, at, &edge, text, step.loss + edge.loss,
                        soFar + nodes_[edge.to].minChanges, soFar});
      open_.push_back(static_cast<std::uint32_t>(steps_.size() - 1));
      std::ranges::push_heap(open_, isWorse);
    }
  }
  return false;
}

}  // namespace tessal
