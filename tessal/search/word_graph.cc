/*
 * Adds optional pauses to a graph of words and counts the arcs that lead to each node. Count after
 * inserting, as new pauses bring arcs of their own.
 */
#include "tessal/search/word_graph.h"

#include <utility>

namespace tessal {

void WordGraph::InsertPauses() {
  if (nodes_.size() < 2) return;
  const Node pause = nodes_[1];
  const auto nbrNodes = static_cast<NodeId>(nodes_.size());
  // Stops at the old size, so added pauses get none themselves. AddNode may move the nodes, hence
  // the copy of `pause` and the fresh indexing.
  for (NodeId id = 1; id < nbrNodes; ++id) {
    if (nodes_[id].pronunciation == pause.pronunciation) continue;
    std::vector<NodeId> behind;
    for (const NodeId follower : nodes_[id].followers) {
      if (!nodes_[follower].followers.empty()) behind.push_back(follower);
    }
    if (behind.empty()) continue;
    const NodeId added = AddNode(pause.word, pause.pronunciation);
    nodes_[added].followers = std::move(behind);
    nodes_[id].followers.insert(nodes_[id].followers.begin(), added);
  }
}

void WordGraph::CountEntrances() noexcept {
  for (Node& node : nodes_) node.nbrEntrances = 0;
  for (const Node& node : nodes_) {
    for (const NodeId follower : node.followers) ++nodes_[follower].nbrEntrances;
  }
}

}  // namespace tessal
