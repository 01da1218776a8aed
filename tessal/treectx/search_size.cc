#include "tessal/treectx/search_size.h"

#include <algorithm>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"

namespace tessal {
namespace {

using NodeId = PrefixTree::NodeId;

constexpr std::uint32_t kNbrUnits = 12;  // as far as paths are followed
// What a node counts that is reached with so many units to go, scaled by 2^16.
constexpr std::uint32_t kWeights[kNbrUnits + 1] = {8899,  10865, 13266, 16198, 19778, 24149, 29486,
                                                   36002, 43959, 53674, 65536, 65536, 65536};
constexpr std::uint64_t kMostPaths = std::uint64_t{1} << 31;

// Every node has a unit at least, so this doesn't go deeper than kNbrUnits.
std::uint64_t EstimatePaths(const PrefixTree& tree, const HMMDict& dictionary, NodeId id,
                            std::uint32_t nbrUnits) {
  std::uint64_t sum = kWeights[nbrUnits];
  const PrefixTree::Node& node = tree[id];
  if (node.nbrChildren == 0) return sum;
  const std::size_t length = dictionary[node.entry].units().size();
  if (length >= nbrUnits) return sum;
  for (std::uint32_t i = 0; i < node.nbrChildren && sum < kMostPaths; ++i) {
    sum += EstimatePaths(tree, dictionary, node.firstChild + i,
                         nbrUnits - static_cast<std::uint32_t>(length));
  }
  return std::min(sum, kMostPaths);
}

}  // namespace

std::uint32_t EstimateSearchSize(const PrefixTree& tree, const HMMDict& dictionary,
                                 bool knowsNeighbours) {
  std::uint32_t widest = 0;
  std::uint64_t most = 0;
  std::vector<NodeId> toVisit = {PrefixTree::kRoot};
  while (!toVisit.empty()) {
    const NodeId id = toVisit.back();
    toVisit.pop_back();
    const PrefixTree::Node& node = tree[id];
    if (5U * node.nbrChildren > widest / 2) {
      widest = std::max<std::uint32_t>(widest, node.nbrChildren);
      most = std::max(most, EstimatePaths(tree, dictionary, id, kNbrUnits));
    }
    for (std::uint32_t i = node.nbrChildren; i-- > 0;) toVisit.push_back(node.firstChild + i);
  }
  const std::uint32_t size = static_cast<std::uint32_t>(most >> 16) + 135;
  return knowsNeighbours ? size : size + size / 2;
}

}  // namespace tessal
