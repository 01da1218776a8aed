/*
 * Checks PrefixTree against a plain tree of pointers by making the same random additions and
 * removals in both. Numbers change as the tree is edited, so each step finds its node anew by its
 * place among its siblings. Look-ups are compared before each addition, and the whole trees once
 * at the end.
 */
#include "tessal/treectx/prefix_tree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "tessal/testing/seed.h"

namespace tessal {
namespace {

// The judge: nodes that own their children, without numbers.
struct PlainNode {
  PrefixTree::EntryId entry = 0;
  std::uint32_t value = PrefixTree::kNoValue;
  PlainNode* parent = nullptr;
  std::vector<std::unique_ptr<PlainNode>> children{};
};

// Compares two subtrees, child by child in order, and returns the number of nodes in them, so that
// the caller can check the tree's own count.
std::uint32_t ExpectEqual(const PrefixTree& tree, PrefixTree::NodeId node, const PlainNode& plain) {
  EXPECT_EQ(tree[node].entry, plain.entry);
  EXPECT_EQ(tree[node].value, plain.value);
  EXPECT_EQ(tree[node].nbrChildren, plain.children.size());
  std::uint32_t nbrNodes = 1;
  for (std::size_t i = 0; i != plain.children.size(); ++i) {
    const PrefixTree::NodeId child = tree[node].firstChild + static_cast<std::uint32_t>(i);
    EXPECT_EQ(tree[child].parent, node);
    nbrNodes += ExpectEqual(tree, child, *plain.children[i]);
  }
  return nbrNodes;
}

// The numbers of a node may have changed: it is found by its place.
PrefixTree::NodeId Locate(const PrefixTree& tree, const PlainNode& plain) {
  // Climbs to the root and adds up positions on the way back, relying on both trees keeping
  // siblings in the same order.
  if (plain.parent == nullptr) return PrefixTree::kRoot;
  const auto& siblings = plain.parent->children;
  const auto position = std::ranges::find(siblings, &plain, [](const auto& p) { return p.get(); });
  return tree[Locate(tree, *plain.parent)].firstChild +
         static_cast<std::uint32_t>(position - siblings.begin());
}

TEST(PrefixTreeTest, StaysATreeWhileNodesComeAndGo) {
  std::mt19937 random(testing::Seed(7));
  PrefixTree tree(5);
  PlainNode root{.entry = 5};
  std::vector<PlainNode*> nodes{&root};
  for (std::uint32_t step = 0; step != 20000; ++step) {
    // The root gets many children, as in a list of words in full context.
    PlainNode* const at = random() % 4 == 0 ? &root : nodes[random() % nodes.size()];
    const PrefixTree::NodeId node = Locate(tree, *at);
    ASSERT_LT(node, tree.GetNodeLimit());
    // Only leaves are removed, as RemoveChild demands, and the root stays.
    if (random() % 3 == 0 && at != &root && at->children.empty()) {
      tree.RemoveChild(node);
      std::erase(nodes, at);
      // This destroys the node, so `at` must not be used afterwards.
      std::erase_if(at->parent->children, [&](const auto& child) { return child.get() == at; });
      continue;
    }
    // Few entries for many children make repeated ones likely, which tests that the latest is
    // found.
    const auto entry = static_cast<PrefixTree::EntryId>(random() % (at == &root ? 3000 : 30));
    const auto found = std::find_if(at->children.rbegin(), at->children.rend(),
                                    [&](const auto& child) { return child->entry == entry; });
    const PrefixTree::NodeId child = tree.FindChild(node, entry);
    if (found == at->children.rend()) {
      ASSERT_EQ(child, PrefixTree::kNoNode);
    } else {
      ASSERT_EQ(child, Locate(tree, **found));
    }
    // The step serves as value and differs for each added node, so mixed-up siblings with equal
    // entries are noticed.
    tree.AddChild(node, entry, step);
    at->children.push_back(
        std::make_unique<PlainNode>(PlainNode{.entry = entry, .value = step, .parent = at}));
    nodes.push_back(at->children.back().get());
  }
  // A wrong count shows here even when all links are right.
  EXPECT_EQ(ExpectEqual(tree, PrefixTree::kRoot, root), tree.GetNbrNodes());
}

}  // namespace
}  // namespace tessal
