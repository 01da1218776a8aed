#include "treectx/words/word_tree.h"

#include <algorithm>

#include "platform/error.h"

namespace tessal {

void WordTree::FetchWords(std::uint32_t value, std::vector<std::uint32_t>& words) const {
  if (!IsPhrase(value)) {
    words.push_back(value);
    return;
  }
  const auto begin = static_cast<std::ptrdiff_t>(words.size());
  for (std::uint32_t pair = value & ~kPhraseBit; pair != kNoPair; pair = pairs_[pair].previous) {
    words.push_back(pairs_[pair].word);
  }
  std::reverse(words.begin() + begin, words.end());
}

std::uint32_t WordTree::AddValue(std::span<const std::uint32_t> words) {
  if (words.size() == 1) return words.front();
  if (pairs_.size() + words.size() > kPhraseBit) throw LimitError("Too many words in phrases");
  std::uint32_t last = kNoPair;
  for (const std::uint32_t word : words) {
    pairs_.push_back({word, last});
    last = static_cast<std::uint32_t>(pairs_.size() - 1);
  }
  return last | kPhraseBit;
}

void WordTree::AddWay(std::span<const EntryId> entries, std::uint32_t value) {
  NodeId node = PrefixTree::kRoot;
  for (const EntryId entry : entries) {
    const NodeId child = nodes_.FindChild(node, entry);
    node = child != PrefixTree::kNoNode ? child : nodes_.AddChild(node, entry);
  }
  // Older leaves stand for other words.
  const NodeId leaf = nodes_.FindChild(node, kLeafEntry);
  if (leaf == PrefixTree::kNoNode || nodes_[leaf].value != value) {
    nodes_.AddChild(node, kLeafEntry, value);
  }
}

void WordTree::Truncate(std::uint32_t nbrWords, std::size_t nbrPairs) noexcept {
  const auto isGone = [&](const PrefixTree::Node& node) {
    if (node.entry != kLeafEntry) return node.nbrChildren == 0;
    return IsPhrase(node.value) ? (node.value & ~kPhraseBit) >= nbrPairs : node.value >= nbrWords;
  };
  for (NodeId first = 0; first != nodes_.GetNodeLimit(); ++first) {
    // A node that is removed makes room here for the next one, and may leave its parent alone.
    for (NodeId node = first; nodes_[node].parent != PrefixTree::kNoNode && isGone(nodes_[node]);) {
      const NodeId parent = nodes_[node].parent;
      nodes_.RemoveChild(node);
      node = nodes_[parent].nbrChildren == 0 ? parent : first;
    }
  }
  pairs_.resize(std::min(pairs_.size(), nbrPairs));
}

}  // namespace tessal
