// Which branches of a lexical tree lead to the words that may follow another one.
//
// Behind most words few others can come. So a search that begins a word walks only the branches
// that lead to one of these. They are found when the first path asks, and remembered for the rest
// of the utterance.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/treectx/lextree/lexical_tree.h"
#include "tessal/treectx/lextree/network_walk.h"
#include "tessal/treectx/lextree/word_network.h"

namespace tessal {

class AllowedBranches {
 public:
  using BranchId = std::uint32_t;
  // Instead of a branch: all that is below the node.
  static constexpr BranchId kWholeTree = 0xFFFFFFFF;
  static constexpr BranchId kNothing = 0;

  struct Branch {
    PrefixTree::NodeId node;
    BranchId firstChild = kNothing;
    std::uint32_t nbrChildren = 0;
  };

  AllowedBranches(const LexicalTree& tree, const WordNetwork& network, NetworkWalk& walk);

  // Forgets all. `maxDepth`: so far from the root branches are chosen; 0: nowhere.
  void Start(std::uint32_t maxDepth);
  // Where the words begin that may follow `word`.
  BranchId FindRoot(WordNetwork::NodeId word);

  bool IsWhole(BranchId branch) const noexcept {
    return branch == kWholeTree || branches_[branch].firstChild == kWholeTree;
  }
  // Both REQUIRE: !IsWhole(branch). Children have numbers side by side.
  BranchId FirstChild(BranchId branch) const noexcept { return branches_[branch].firstChild; }
  std::span<const Branch> Children(BranchId branch) const noexcept {
    return std::span(branches_).subspan(branches_[branch].firstChild,
                                        branches_[branch].nbrChildren);
  }

 private:
  static constexpr BranchId kUnknown = 0xFFFFFFFE;

  BranchId MakeRoot(WordNetwork::NodeId word);
  void SelectPath(PrefixTree::NodeId end, BranchId root);

  const LexicalTree& tree_;
  const WordNetwork& network_;
  NetworkWalk& walk_;
  std::uint64_t followerLimit_;
  std::uint32_t maxDepth_ = 0;
  std::vector<Branch> branches_;
  std::vector<BranchId> roots_;   // by node of the network
  std::vector<BranchId> places_;  // by node of the tree, its latest branch
  std::vector<WordNetwork::NodeId> followers_;
  std::vector<PrefixTree::NodeId> selected_;
  std::vector<PrefixTree::NodeId> deepest_;  // of them, those below which all is allowed
};

}  // namespace tessal
