// Answers what may follow a word, through whatever rules stand between.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "tessal/treectx/lextree/word_network.h"

namespace tessal {

// A rule that isn't active is no way, and neither is a word. Rules may lead back to themselves, so
// a walk remembers where it was; that memory belongs to the one who asks.
class NetworkWalk {
 public:
  using NodeId = WordNetwork::NodeId;

  // Good until the network changes. Costs four bytes for each node.
  explicit NetworkWalk(const WordNetwork& network);

  // Appends the words that end at `wordEnd` and may follow `from`, in ascending order. Before the
  // first word, `from` is kNoNode, and only the start word may come.
  void FetchFollowers(NodeId from, WordNetwork::WordEndId wordEnd, std::vector<NodeId>& words);
  // Appends all words that may follow `from`, each once for every rule that leads there.
  void FetchAllFollowers(NodeId from, std::vector<NodeId>& words);
  // How many those are, or would be if all words were active.
  std::size_t CountFollowers(NodeId from);

  // Whether what is said may end behind the word: it is final, or leads to a rule that is.
  bool MayEnd(NodeId word);

  // Whether `word` may follow `from`. `rules`, unless it is null, becomes the way there: the rule
  // nodes that are crossed, the last one first, without quiet ones. `word` itself needn't be
  // active.
  bool FindRulePath(NodeId from, NodeId word, std::vector<NodeId>* rules = nullptr);

 private:
  struct Step {
    NodeId node;
    std::uint32_t nextRule;
  };

  void Begin(NodeId from) noexcept;
  bool Visit(NodeId rule) noexcept;
  // `from` and the active rules that it leads to, each once.
  const std::vector<NodeId>& Reach(NodeId from);

  const WordNetwork& network_;
  std::vector<std::uint32_t> visited_;  // by node, the number of the last question that saw it
  std::uint32_t question_ = 0;
  std::vector<NodeId> reached_;
  std::vector<Step> path_;
};

}  // namespace tessal
