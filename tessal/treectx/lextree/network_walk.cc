/*
 * Searches the rules that lie behind a node of a WordNetwork, and collects, counts or checks the
 * words after them. Reach() lists the rules breadth first, while FindRulePath() goes depth first,
 * since it needs the way and not just the set. Both start with Begin() and pass rules through
 * Visit(), so they share visited_, and one object can't answer two questions at once.
 */
#include "tessal/treectx/lextree/network_walk.h"

#include <algorithm>
#include <span>
#include <utility>

namespace tessal {
namespace {

using NodeId = WordNetwork::NodeId;

// Appends what both have; they are in ascending order. The words behind a rule may be many
// thousands, and so may the words that sound alike: the shorter list is walked through.
void AppendCommon(std::span<const NodeId> a, std::span<const NodeId> b,
                  std::vector<NodeId>& common) {
  if (a.size() > b.size()) std::swap(a, b);
  for (const NodeId word : a) {
    if (NumberLists::Contains(b, word)) common.push_back(word);
  }
}

}  // namespace

NetworkWalk::NetworkWalk(const WordNetwork& network)
    : network_(network), visited_(network.GetNodeLimit()) {}

// A new number makes the marks of former questions stale without clearing them. When it wraps
// round to 0, old marks could match again, so they are wiped and counting goes on at 1, as 0 means
// unseen.
void NetworkWalk::Begin(NodeId from) noexcept {
  if (++question_ == 0) {
    std::ranges::fill(visited_, 0);
    question_ = 1;
  }
  visited_[from] = question_;
}

bool NetworkWalk::Visit(NodeId rule) noexcept {
  if (!network_.IsActive(rule)) return false;
  return std::exchange(visited_[rule], question_) != question_;
}

const std::vector<NodeId>& NetworkWalk::Reach(NodeId from) {
  Begin(from);
  reached_.assign(1, from);
  // reached_ is also the queue: it grows during the loop, so it is read by index, which stays good
  // when the vector moves.
  for (std::size_t i = 0; i != reached_.size(); ++i) {
    for (const NodeId rule : network_.RulesAfter(reached_[i])) {
      if (Visit(rule)) reached_.push_back(rule);
    }
  }
  return reached_;
}

void NetworkWalk::FetchFollowers(NodeId from, WordNetwork::WordEndId wordEnd,
                                 std::vector<NodeId>& words) {
  const std::span<const NodeId> candidates = network_.GetWordsAt(wordEnd);
  // What the caller had in `words` before is neither filtered nor sorted.
  const auto before = static_cast<std::ptrdiff_t>(words.size());
  if (from == WordNetwork::kNoNode) {
    const NodeId start = network_.GetStartNode();
    if (NumberLists::Contains(candidates, start)) words.push_back(start);
  } else {
    for (const NodeId node : Reach(from)) {
      AppendCommon(candidates, network_.WordsAfter(node), words);
    }
  }
  const auto isInactive = [&](NodeId word) { return !network_.IsActive(word); };
  words.erase(std::remove_if(words.begin() + before, words.end(), isInactive), words.end());
  // Several rules may lead to the same word.
  std::sort(words.begin() + before, words.end());
  words.erase(std::unique(words.begin() + before, words.end()), words.end());
}

void NetworkWalk::FetchAllFollowers(NodeId from, std::vector<NodeId>& words) {
  for (const NodeId node : Reach(from)) {
    for (const NodeId word : network_.WordsAfter(node)) {
      if (network_.IsActive(word)) words.push_back(word);
    }
  }
}

std::size_t NetworkWalk::CountFollowers(NodeId from) {
  std::size_t count = 0;
  for (const NodeId node : Reach(from)) count += network_.WordsAfter(node).size();
  return count;
}

bool NetworkWalk::MayEnd(NodeId word) {
  return std::ranges::any_of(Reach(word), [&](NodeId node) { return network_.IsFinal(node); });
}

bool NetworkWalk::FindRulePath(NodeId from, NodeId word, std::vector<NodeId>* rules) {
  if (rules != nullptr) rules->clear();
  if (from == WordNetwork::kNoNode) return word == network_.GetStartNode();
  Begin(from);
  path_.assign(1, {from, 0});
  while (!path_.empty()) {
    // The reference is good until push_back, which may move path_.
    Step& step = path_.back();
    const std::span<const NodeId> rulesAfter = network_.RulesAfter(step.node);
    if (step.nextRule != rulesAfter.size()) {
      const NodeId rule = rulesAfter[step.nextRule++];
      if (Visit(rule)) path_.push_back({rule, 0});
      continue;
    }
    // Tested once the rules behind the node are used up. If the word is here, path_ holds the way.
    if (NumberLists::Contains(network_.WordsAfter(step.node), word)) break;
    path_.pop_back();
  }
  if (path_.empty()) return false;
  if (rules == nullptr) return true;
  // Element 0 is `from` itself and is left out: a path_ of `from`, 7, 9 gives {9, 7}.
  for (std::size_t i = path_.size() - 1; i != 0; --i) {
    const NodeId rule = path_[i].node;
    if ((network_.GetFlags(rule) & WordNetwork::kQuiet) == 0) rules->push_back(rule);
  }
  return true;
}

}  // namespace tessal
