// Word sequences that share their words, on the way to the grammar of a second search.
#pragma once

#include <cstdint>
#include <vector>

namespace tessal {

// Node 0 is the root. Node 1 is the pause with which sentences begin.
class WordGraph {
 public:
  using NodeId = std::uint32_t;

  struct Node {
    std::uint64_t word = 0;
    std::uint64_t pronunciation = 0;
    std::vector<NodeId> followers;
    std::uint32_t nbrEntrances = 0;  // set by CountEntrances
  };

  NodeId AddNode(std::uint64_t word, std::uint64_t pronunciation) {
    nodes_.push_back({word, pronunciation, {}, 0});
    return static_cast<NodeId>(nodes_.size() - 1);
  }
  void AddArc(NodeId from, NodeId to) { nodes_[from].followers.push_back(to); }

  std::vector<Node>& nodes() noexcept { return nodes_; }
  const std::vector<Node>& nodes() const noexcept { return nodes_; }

  // Behind every word that others follow before the last one, a pause may stand. It comes first
  // among the followers.
  void InsertPauses();
  void CountEntrances() noexcept;

 private:
  std::vector<Node> nodes_;
};

}  // namespace tessal
