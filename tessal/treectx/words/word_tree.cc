/*
 * Grows, joins and cuts back a tree whose paths spell pronunciations and whose leaves hold either
 * a word number or, with the phrase bit set, the index of a phrase's last pair. A phrase is a
 * chain of pairs linked backwards, so AddValue must come first to give the value that AddWay then
 * hangs below a path. Merge shifts another tree's words and pairs behind those here, and Truncate
 * cuts both back to earlier counts.
 */
#include "tessal/treectx/words/word_tree.h"

#include <algorithm>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr const char* kTooManyPairs = "Too many words in phrases";

}  // namespace

void WordTree::FetchWords(std::uint32_t value, std::vector<std::uint32_t>& words) const {
  if (!IsPhrase(value)) {
    words.push_back(value);
    return;
  }
  // The vector may already hold words of the caller, so only the part from here on is turned
  // round.
  const auto begin = static_cast<std::ptrdiff_t>(words.size());
  for (std::uint32_t pair = value & ~kPhraseBit; pair != kNoPair; pair = pairs_[pair].previous) {
    words.push_back(pairs_[pair].word);
  }
  std::reverse(words.begin() + begin, words.end());
}

// With three pairs present, the words 5 9 become pair 3 = {5, kNoPair} and pair 4 = {9, 3}, and
// the value is 0x80000004. FetchWords follows 4, then 3, and reverses 9 5.
std::uint32_t WordTree::AddValue(std::span<const std::uint32_t> words) {
  if (words.size() == 1) return words.front();
  // Indexes must stay below the phrase bit, or they would run into it.
  if (pairs_.size() + words.size() > kPhraseBit) throw LimitError(kTooManyPairs);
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

void WordTree::Merge(const WordTree& other, std::span<const EntryId> entryMap,
                     std::uint32_t wordOffset, std::span<const std::uint32_t> wordMap) {
  if (pairs_.size() + other.pairs_.size() > kPhraseBit) throw LimitError(kTooManyPairs);
  const auto pairOffset = static_cast<std::uint32_t>(pairs_.size());
  for (const Pair& pair : other.pairs_) {
    const bool isFirst = pair.previous == kNoPair;
    pairs_.push_back({pair.word + wordOffset, isFirst ? kNoPair : pair.previous + pairOffset});
  }
  // Words that sound the same have leaves side by side, so all children are compared.
  const auto hasLeaf = [this](NodeId node, std::uint32_t value) {
    return std::ranges::any_of(nodes_.Children(node), [value](const PrefixTree::Node& child) {
      return child.entry == kLeafEntry && child.value == value;
    });
  };
  // Nodes that are the same in both trees, and whose children aren't yet. All children of a node
  // are added before the first of them gets its own, so that none moves later.
  struct Match {
    NodeId theirs, ours;
  };
  std::vector<Match> matches = {{PrefixTree::kRoot, PrefixTree::kRoot}};
  while (!matches.empty()) {
    const Match match = matches.back();
    matches.pop_back();
    for (const PrefixTree::Node& child : other.nodes_.Children(match.theirs)) {
      if (child.entry != kLeafEntry) {
        const EntryId entry = entryMap[child.entry];
        if (nodes_.FindChild(match.ours, entry) == PrefixTree::kNoNode) {
          nodes_.AddChild(match.ours, entry);
        }
      } else if (IsPhrase(child.value)) {
        // The sum keeps the phrase bit, as the limit above holds for both trees' pairs together.
        nodes_.AddChild(match.ours, kLeafEntry, child.value + pairOffset);
      } else {
        // Words past the end of the map count as new. If wordMap[4] is 8, a leaf of word 4 is
        // dropped where word 7 already has one, and else becomes 4 + wordOffset.
        const std::uint32_t same = child.value < wordMap.size() ? wordMap[child.value] : 0;
        if (same != 0 && hasLeaf(match.ours, same - 1)) continue;
        nodes_.AddChild(match.ours, kLeafEntry, child.value + wordOffset);
      }
    }
    const std::uint32_t nbrChildren = other.nodes_[match.theirs].nbrChildren;
    for (std::uint32_t i = 0; i < nbrChildren; ++i) {
      const NodeId child = other.nodes_[match.theirs].firstChild + i;
      if (other.IsLeaf(child)) continue;
      matches.push_back({child, nodes_.FindChild(match.ours, entryMap[other.nodes_[child].entry])});
    }
  }
  maxWords_ = std::max(maxWords_, other.maxWords_);
}

void WordTree::Truncate(std::uint32_t nbrWords, std::size_t nbrPairs) noexcept {
  const auto isGone = [&](const PrefixTree::Node& node) {
    if (node.entry != kLeafEntry) return node.nbrChildren == 0;
    // Looking at the last pair is enough, since the pairs before it have lower indexes.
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
  // The minimum keeps a larger `nbrPairs` from adding empty pairs.
  pairs_.resize(std::min(pairs_.size(), nbrPairs));
}

}  // namespace tessal
