/*
 * Copies words until each copy has one neighbour on either side, then links the copies. The first
 * pass reserves a block of copies for each node, and the second hands each arc its part of the
 * blocks at both ends. Pauses and the root keep one copy that takes all arcs.
 */
#include "tessal/search/wordpair/expanded_graph.h"

#include <algorithm>

namespace tessal {

ExpandedGraph::ExpandedGraph(const WordGraph& graph) {
  // The copies of a node: one for each way in and each way out, those of a way in side by side.
  struct Copies {
    NodeId first = 0;
    std::uint32_t nbrIn = 1;
    std::uint32_t nbrOut = 1;
    std::uint32_t nbrEntered = 0;  // ways in that have their copies
  };
  const std::vector<WordGraph::Node>& nodes = graph.nodes();
  const auto isSingle = [&](NodeId id) { return id == 0 || nodes[id].word == nodes[1].word; };
  std::vector<Copies> copies(nodes.size());
  for (NodeId id = 0; id < nodes.size(); ++id) {
    Copies& made = copies[id];
    made.first = static_cast<NodeId>(nodes_.size());
    if (!isSingle(id)) {
      made.nbrIn = std::max(nodes[id].nbrEntrances, 1u);
      made.nbrOut = std::max(static_cast<std::uint32_t>(nodes[id].followers.size()), 1u);
    }
    const Node copy{nodes[id].word, nodes[id].pronunciation, {}};
    nodes_.insert(nodes_.end(), std::size_t{made.nbrIn} * made.nbrOut, copy);
  }
  for (NodeId id = 0; id < nodes.size(); ++id) {
    const Copies& from = copies[id];
    for (std::uint32_t out = 0; out < nodes[id].followers.size(); ++out) {
      Copies& to = copies[nodes[id].followers[out]];
      const std::uint32_t way = isSingle(nodes[id].followers[out]) ? 0 : to.nbrEntered++;
      // With 2 ways in and 2 out, the copies of a word are 0 to 3. The second way in leads to 2
      // and 3, and the second way out leaves from 1 and 3.
      const NodeId target = to.first + way * to.nbrOut;
      for (std::uint32_t in = 0; in < from.nbrIn; ++in) {
        const NodeId copy = from.first + in * from.nbrOut + (isSingle(id) ? 0 : out);
        for (std::uint32_t k = 0; k < to.nbrOut; ++k) nodes_[copy].followers.push_back(target + k);
      }
    }
  }
}

}  // namespace tessal
