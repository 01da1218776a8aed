// The words of a list as a tree of their pronunciations.
//
// A path from the root to a leaf is one way to say a word, or several words in a row. A leaf isn't
// the last phone but the pause behind it: it has the units of the root and is heard like any other
// node. Between the words of a phrase stands such a pause, too.
#pragma once

#include <cstdint>
#include <vector>

#include "treectx/prefix_tree.h"

namespace tessal {

class WordTree {
 public:
  using NodeId = PrefixTree::NodeId;

  // The entry of all leaves. No dictionary has it.
  static constexpr PrefixTree::EntryId kLeafEntry = 0xFFFF;
  static constexpr std::uint32_t kNoPair = 0xFFFFFFFF;

  // The last word of a phrase, or of the beginning of one, and the pair of the word before it.
  struct Pair {
    std::uint32_t word;
    std::uint32_t previous;  // kNoPair: there is none. Always below the pair's own index
  };

  explicit WordTree(PrefixTree::EntryId rootEntry) : nodes_(rootEntry) {}

  const PrefixTree& nodes() const noexcept { return nodes_; }
  const std::vector<Pair>& pairs() const noexcept { return pairs_; }

  bool IsLeaf(NodeId node) const noexcept { return nodes_[node].entry == kLeafEntry; }
  // The dictionary's entry whose units are heard at a node.
  PrefixTree::EntryId GetEntry(NodeId node) const noexcept {
    return nodes_[IsLeaf(node) ? PrefixTree::kRoot : node].entry;
  }

  // What a leaf stands for is its value: a word, or a phrase. Equal values are the same.
  static bool IsPhrase(std::uint32_t value) noexcept { return (value & kPhraseBit) != 0; }
  // Appends the words of a leaf's value, the first one first.
  void FetchWords(std::uint32_t value, std::vector<std::uint32_t>& words) const;

 protected:
  static constexpr std::uint32_t kPhraseBit = 0x80000000;  // the rest is the index of the last pair

  PrefixTree nodes_;
  std::vector<Pair> pairs_;
};

}  // namespace tessal
