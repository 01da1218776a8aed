/*
 * Builds, for a word, a small copy of the top of the lexical tree with only the nodes on the way
 * to its followers. FindRoot answers from roots_ or calls MakeRoot, which marks the paths with
 * SelectPath, numbers the marked nodes and links them to their parents. Start must come first, as
 * it sizes the tables.
 */
#include "tessal/search/lextree/allowed_branches.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace tessal {
namespace {

using NodeId = PrefixTree::NodeId;

std::uint64_t CountGrandchildren(const PrefixTree& tree) {
  std::uint64_t count = 0;
  for (const PrefixTree::Node& child : tree.Children(PrefixTree::kRoot)) count += child.nbrChildren;
  return count;
}

// From there on, trying each follower costs more than trying every branch.
std::uint64_t FollowerLimit(const LexicalTree& tree, const WordNetwork& network) {
  if (network.GetNbrPronunciations() == 0) return std::numeric_limits<std::uint64_t>::max();
  // Reached when followers times pronunciations per node equals the grandchildren: with 600 of
  // these, 1000 nodes and 1500 pronunciations, at 400 followers.
  return CountGrandchildren(tree.nodes()) * network.GetNbrNodes() / network.GetNbrPronunciations();
}

}  // namespace

AllowedBranches::AllowedBranches(const LexicalTree& tree, const WordNetwork& network,
                                 NetworkWalk& walk)
    : tree_(tree), network_(network), walk_(walk), followerLimit_(FollowerLimit(tree, network)) {}

void AllowedBranches::Start(std::uint32_t maxDepth) {
  maxDepth_ = maxDepth;
  // Takes number 0, so that kNothing is never the number of a real branch and every root is above
  // it.
  branches_.assign(1, {PrefixTree::kRoot});
  roots_.assign(network_.GetNodeLimit(), kUnknown);
  places_.assign(tree_.nodes().GetNodeLimit(), kNothing);
}

AllowedBranches::BranchId AllowedBranches::FindRoot(WordNetwork::NodeId word) {
  // Behind the last words of a rule, all that can follow is what follows the rule.
  const auto rules = network_.RulesAfter(word);
  if (rules.size() == 1 && network_.WordsAfter(word).empty() && network_.IsActive(rules[0])) {
    word = rules[0];
  }
  if (roots_[word] == kUnknown) roots_[word] = MakeRoot(word);
  return roots_[word];
}

AllowedBranches::BranchId AllowedBranches::MakeRoot(WordNetwork::NodeId word) {
  if (maxDepth_ == 0 || walk_.CountFollowers(word) >= followerLimit_) return kWholeTree;
  const auto root = static_cast<BranchId>(branches_.size());
  followers_.clear();
  selected_.clear();
  deepest_.clear();
  walk_.FetchAllFollowers(word, followers_);
  for (const WordNetwork::NodeId follower : followers_) {
    for (const LexicalTree::WordEndId wordEnd : network_.GetWordEnds(follower)) {
      SelectPath(tree_.GetNode(wordEnd), root);
    }
  }
  // So children stand side by side.
  const PrefixTree& nodes = tree_.nodes();
  std::ranges::sort(selected_, {},
                    [&](NodeId node) { return std::pair(nodes[node].parent, node); });
  // Children of the tree's root now find this root, not that of an earlier word.
  places_[PrefixTree::kRoot] = root;
  branches_.push_back({PrefixTree::kRoot});
  for (const NodeId node : selected_) {
    places_[node] = static_cast<BranchId>(branches_.size());
    branches_.push_back({node});
  }
  // A second round, because the order of the sort doesn't promise that a parent gets its number
  // before its children.
  for (const NodeId node : selected_) {
    Branch& parent = branches_[places_[nodes[node].parent]];
    if (parent.nbrChildren++ == 0) parent.firstChild = places_[node];
  }
  // No selected node lies below these, as paths are cut at maxDepth_, so no link to a child is
  // lost.
  for (const NodeId node : deepest_) branches_[places_[node]].firstChild = kWholeTree;
  return root;
}

void AllowedBranches::SelectPath(NodeId end, BranchId root) {
  const PrefixTree& nodes = tree_.nodes();
  std::uint32_t depth = 0;
  for (NodeId node = end; node != PrefixTree::kRoot; node = nodes[node].parent) ++depth;
  const bool isTooDeep = depth > maxDepth_;
  // With a maxDepth_ of 2, an end at depth 5 moves up 3 nodes.
  for (; depth > maxDepth_; --depth) end = nodes[end].parent;
  if (isTooDeep) deepest_.push_back(end);
  // What was selected before has a place behind all older ones.
  for (NodeId node = end; node != PrefixTree::kRoot && places_[node] < root;
       node = nodes[node].parent) {
    places_[node] = root;
    selected_.push_back(node);
  }
}

}  // namespace tessal
