// The words of a list as a tree of their pronunciations.
//
// A path from the root to a leaf is one way to say a word, or several words in a row. A leaf isn't
// the last phone but the pause behind it: it has the units of the root and is heard like any other
// node. Between the words of a phrase stands such a pause, too.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/treectx/prefix_tree.h"

namespace tessal {

class HMMDict;  // distance/lexicon/hmm_dict.h

class WordTree {
 public:
  using NodeId = PrefixTree::NodeId;
  using EntryId = PrefixTree::EntryId;

  // The entry of all leaves. No dictionary has it.
  static constexpr EntryId kLeafEntry = 0xFFFF;
  static constexpr std::size_t kMaxEntries = 0x8000;  // of the dictionary; more can't be stored
  static constexpr std::uint32_t kNoPair = 0xFFFFFFFF;

  // Which neighbours a phone has within a word: the more, the exacter, and the larger the tree.
  enum class ContextMode : std::uint32_t {
    Full = 0,        // those that stand there
    None = 1,        // unknown ones
    FirstRight = 2,  // unknown ones, but for the phone behind the first
  };

  // The last word of a phrase, or of the beginning of one, and the pair of the word before it.
  struct Pair {
    std::uint32_t word;
    std::uint32_t previous;  // kNoPair: there is none. Always below the pair's own index
  };

  // `maxWords` is the length of the longest phrase that the tree is meant for.
  explicit WordTree(EntryId rootEntry, ContextMode mode = ContextMode::Full,
                    std::uint32_t maxWords = 1)
      : nodes_(rootEntry), mode_(mode), maxWords_(maxWords) {}

  const PrefixTree& nodes() const noexcept { return nodes_; }
  const std::vector<Pair>& pairs() const noexcept { return pairs_; }
  ContextMode GetContextMode() const noexcept { return mode_; }

  bool IsLeaf(NodeId node) const noexcept { return nodes_[node].entry == kLeafEntry; }
  // The dictionary's entry whose units are heard at a node.
  EntryId GetEntry(NodeId node) const noexcept {
    return nodes_[IsLeaf(node) ? PrefixTree::kRoot : node].entry;
  }

  // What a leaf stands for is its value: a word, or a phrase. Equal values are the same.
  static bool IsPhrase(std::uint32_t value) noexcept { return (value & kPhraseBit) != 0; }
  // Appends the words of a leaf's value, the first one first.
  void FetchWords(std::uint32_t value, std::vector<std::uint32_t>& words) const;

  // --- adding; when it fails, Truncate takes back what was done ---
  // What leaves of a word, or of several in a row, will have as their value.
  std::uint32_t AddValue(std::span<const std::uint32_t> words);
  // One way to say it, as entries of the dictionary. The same way twice is one. REQUIRES: `value`
  // is the latest one.
  void AddWay(std::span<const EntryId> entries, std::uint32_t value);

  // Takes in the words of another tree, which begin at `wordOffset` here; entryMap[e] is the entry
  // here of its entry e. Where wordMap[w] isn't 0, its word w is the word wordMap[w] - 1 here, and
  // ways to say it that are there already stay alone. REQUIRES: equal context modes.
  void Merge(const WordTree& other, std::span<const EntryId> entryMap, std::uint32_t wordOffset,
             std::span<const std::uint32_t> wordMap);

  // Forgets all words from `nbrWords` on and all pairs from `nbrPairs` on, with the ways to say
  // them. Costs a look at every node.
  void Truncate(std::uint32_t nbrWords, std::size_t nbrPairs) noexcept;

  // --- the stored form; see word_tree_stored.cc ---
  // LimitError when the tree is too large for it.
  void Write(ByteWriter& out) const;
  // DataError for a damaged tree, or one with words from `nbrWords` on.
  static WordTree Read(std::span<const std::byte> section, const HMMDict& dictionary,
                       std::uint32_t nbrWords);

 protected:
  static constexpr std::uint32_t kPhraseBit = 0x80000000;  // the rest is the index of the last pair

  PrefixTree nodes_;
  std::vector<Pair> pairs_;

 private:
  void ReadPairs(ByteReader& in, std::uint32_t count, std::uint32_t nbrWords);
  void ReadNodes(ByteReader& in, std::uint32_t nbrRootChildren, const HMMDict& dictionary,
                 std::uint32_t nbrWords);

  ContextMode mode_;
  std::uint32_t maxWords_;
};

}  // namespace tessal
