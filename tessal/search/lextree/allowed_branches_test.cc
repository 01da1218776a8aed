/*
 * Checks on thirty random grammars that the branches found behind a word lead to each
 * pronunciation of all its followers. MakeLexTree() turns random words and phrases into a tree and
 * a network. From the start word on, the words are visited in turn, and the way through the tree
 * to a word end is held against the branches of the word before. Followers must be reachable,
 * while refusals among the words met so far are only counted.
 */
#include "tessal/search/lextree/allowed_branches.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "tessal/authoring/lex_tree_builder.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using NodeId = PrefixTree::NodeId;

// From the root, without it.
std::vector<NodeId> PathTo(const PrefixTree& nodes, NodeId end) {
  std::vector<NodeId> path;
  for (NodeId node = end; node != PrefixTree::kRoot; node = nodes[node].parent) {
    path.insert(path.begin(), node);
  }
  return path;
}

bool IsAllowed(const AllowedBranches& branches, AllowedBranches::BranchId at,
               const std::vector<NodeId>& path) {
  for (const NodeId node : path) {
    // All that the tree has below a whole branch is allowed, so the rest of the path needs no
    // look.
    if (branches.IsWhole(at)) return true;
    const auto children = branches.Children(at);
    const auto found = std::ranges::find(children, node, &AllowedBranches::Branch::node);
    if (found == children.end()) return false;
    // Branches of children are numbered in a row, in the order of Children(): if the first child
    // is 10, the third one is 12.
    at = branches.FirstChild(at) + static_cast<std::uint32_t>(found - children.begin());
  }
  return true;
}

// And most others aren't, or there would be nothing to gain.
TEST(AllowedBranchesTest, LeadToAllWordsThatMayFollow) {
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdef");
  int nbrRefused = 0;
  for (std::uint32_t seed = 0; seed != 30; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(testing::Seed(seed));
    authoring::GrammarSpec spec{.words = {}, .phrases = {}, .isLoop = seed % 2 == 0};
    for (int i = 0; i != 60; ++i) {
      std::string sounds;
      for (int k = 0; k != 4; ++k) sounds += static_cast<char>('a' + random() % 6);
      spec.words.push_back({std::to_string(i), {sounds}});
    }
    for (int i = 0; i != 40; ++i) {
      std::string phrase = std::to_string(random() % 60);
      for (std::size_t k = random() % 3; k != 0; --k) phrase += " " + std::to_string(random() % 60);
      spec.phrases.push_back(phrase);
      // What ends a phrase may go on in another one.
      spec.phrases.push_back(phrase + " " + std::to_string(random() % 60));
    }
    const auto ctx = authoring::MakeLexTree(model, spec);
    const WordNetwork& network = ctx->GetNetwork();
    const PrefixTree& nodes = ctx->GetTree().nodes();
    NetworkWalk walk(network);
    AllowedBranches branches(ctx->GetTree(), network, walk);
    // Depths from 1 to 4. Even seeds make loops, so loops meet depths 1 and 3, and the other
    // grammars 2 and 4.
    branches.Start(1 + seed % 4);
    std::vector<WordNetwork::NodeId> words = {network.GetStartNode()};
    // By index, since the list grows on the way; a new follower gets its turn later, and no word
    // gets two.
    for (std::size_t i = 0; i != words.size(); ++i) {
      const AllowedBranches::BranchId root = branches.FindRoot(words[i]);
      std::vector<WordNetwork::NodeId> followers;
      walk.FetchAllFollowers(words[i], followers);
      for (const WordNetwork::NodeId follower : followers) {
        for (const auto wordEnd : network.GetWordEnds(follower)) {
          EXPECT_TRUE(IsAllowed(branches, root, PathTo(nodes, ctx->GetTree().GetNode(wordEnd))));
        }
        if (std::ranges::find(words, follower) == words.end()) words.push_back(follower);
      }
      for (const WordNetwork::NodeId other : words) {
        for (const auto wordEnd : network.GetWordEnds(other)) {
          nbrRefused += !IsAllowed(branches, root, PathTo(nodes, ctx->GetTree().GetNode(wordEnd)));
        }
      }
    }
  }
  EXPECT_GT(nbrRefused, 1000);
}

}  // namespace
}  // namespace tessal
