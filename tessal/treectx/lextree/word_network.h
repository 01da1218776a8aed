// Which words may follow each other in a grammar, and through which rules.
//
// Every place of a word in the grammar is a node. So is every place where a rule is entered or
// left: a rule node stands for what follows it, is never said itself, and can be switched off. The
// network begins at a start word, the silence before the first word, and a word node may be final:
// what is said may end behind it.
//
//     START - <start> - <names> - "Ann" - "Lee" - exit of <names>
//                              \ "Bob" - exit of <names>
//
// A word names the ends of its pronunciations in the LexicalTree, and a word end the words that
// end there.
//
// Searches ask with a NetworkWalk what may follow. A node keeps its number until it is removed;
// then the next new one gets it.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "tessal/platform/bytes.h"
#include "tessal/treectx/lextree/number_lists.h"

namespace tessal {

class WordNetwork {
 public:
  using NodeId = std::uint32_t;
  using WordEndId = std::uint32_t;  // as in LexicalTree

  static constexpr NodeId kNoNode = 0xFFFFFF;
  static constexpr std::uint32_t kNoId = 0xFFFFFFFF;         // a word without text, or user id
  static constexpr std::size_t kMaxWordsOfWordEnd = 0xFFFF;  // more can't be stored
  static constexpr std::size_t kMaxPronunciations = 0xFF;    // of a word

  // What a node is. Stored, with other bits, as one byte.
  using Flags = std::uint8_t;
  static constexpr Flags kQuiet = 0x02;     // a rule node that is left out of rule paths
  static constexpr Flags kBoundary = 0x08;  // a rule node that a rule's name belongs to
  static constexpr Flags kActive = 0x10;    // takes part in recognition
  static constexpr Flags kFinal = 0x20;     // what is said may end behind this node
  static constexpr Flags kRule = 0x80;

  // Without nodes. Whether nodes have texts and user ids is decided here, once for all.
  WordNetwork(bool hasTexts, bool hasUserIds) : hasTexts_(hasTexts), hasUserIds_(hasUserIds) {}

  // Reads the body of a stored section. Words have no word ends yet. DataError when it is damaged.
  explicit WordNetwork(std::span<const std::byte> section);
  // The numbers that nodes have in a section: there are no gaps. kNoNode for those without node.
  std::vector<NodeId> NumberForSection() const;
  // The keys of all texts, by node; kNoId for those without.
  std::vector<std::uint32_t> FetchTexts() const;
  // Appends the body of a section to `out`, with other keys.
  void WriteBuffer(std::span<const NodeId> numbers, std::span<const std::uint32_t> texts,
                   ByteWriter& out) const;

  // --- what searches and results read ---

  // Nodes have numbers below this. Some may belong to none.
  std::uint32_t GetNodeLimit() const noexcept { return static_cast<std::uint32_t>(nodes_.size()); }
  std::uint32_t GetNbrNodes() const noexcept { return nbrNodes_; }
  // The pronunciations of all words.
  std::uint32_t GetNbrPronunciations() const noexcept { return nbrPronunciations_; }

  NodeId GetStartNode() const noexcept { return startNode_; }
  // A rule node that stands for the silence behind the last word. It follows nobody, and is said
  // as the start word is.
  NodeId GetStopNode() const noexcept { return stopNode_; }

  // All below REQUIRES: node < GetNodeLimit().
  bool Exists(NodeId node) const noexcept { return (nodes_[node].flags & kVacant) == 0; }
  Flags GetFlags(NodeId node) const noexcept { return nodes_[node].flags; }
  bool IsRule(NodeId node) const noexcept { return (GetFlags(node) & kRule) != 0; }
  bool IsActive(NodeId node) const noexcept { return (GetFlags(node) & kActive) != 0; }
  bool IsFinal(NodeId node) const noexcept { return (GetFlags(node) & kFinal) != 0; }

  // The followers of a node, rules apart from words. Rules stand in the order in which they are
  // tried, words in ascending order, and both whether they are active or not. Good until the
  // network changes.
  std::span<const NodeId> RulesAfter(NodeId node) const noexcept {
    return lists_[nodes_[node].rules];
  }
  std::span<const NodeId> WordsAfter(NodeId node) const noexcept {
    return lists_[nodes_[node].words];
  }
  bool HasFollowers(NodeId node) const noexcept {
    return nodes_[node].rules.size != 0 || nodes_[node].words.size != 0;
  }
  std::uint32_t GetNbrPredecessors(NodeId node) const noexcept {
    return nodes_[node].nbrPredecessors;
  }

  // Where the word's pronunciations end; no two of them at the same place.
  std::span<const WordEndId> GetWordEnds(NodeId word) const noexcept {
    return lists_[nodes_[word == stopNode_ ? startNode_ : word].wordEnds];
  }
  // The words that end there, in ascending order.
  std::span<const NodeId> GetWordsAt(WordEndId wordEnd) const noexcept {
    return wordEnd < wordsAt_.size() ? lists_[wordsAt_[wordEnd]] : std::span<const NodeId>();
  }

  bool HasTexts() const noexcept { return hasTexts_; }
  bool HasUserIds() const noexcept { return hasUserIds_; }
  // The key in the string pool; kNoId: no node has texts.
  std::uint32_t GetText(NodeId node) const noexcept { return nodes_[node].text; }
  std::uint32_t GetUserId(NodeId node) const noexcept { return nodes_[node].userId; }

  // --- what editors do. All that fails leaves the network as it was ---

  // Ids that the network doesn't keep are dropped. LimitError when there are too many nodes.
  NodeId AddNode(std::uint32_t text, std::uint32_t userId, Flags flags = kActive);
  // REQUIRES: no node is followed by it, and it has no word ends.
  void RemoveNode(NodeId node) noexcept;
  void SetStartNode(NodeId node) noexcept { startNode_ = node; }
  void SetStopNode(NodeId node) noexcept { stopNode_ = node; }
  void SetFlags(NodeId node, Flags flags, bool on) noexcept {
    Flags& all = nodes_[node].flags;
    all = static_cast<Flags>(on ? all | flags : all & ~flags);
  }

  // A rule becomes the first of the followers, so that it is tried before the others. Nothing
  // happens when `follower` is there already.
  void AddFollower(NodeId node, NodeId follower);
  // In the order given. REQUIRES: the node has no followers.
  void AddFollowers(NodeId node, std::span<const NodeId> followers);
  // False: it wasn't there.
  bool RemoveFollower(NodeId node, NodeId follower) noexcept;
  // Of the same kind, a rule or a word. REQUIRES: `node` leads to the one, and not to the other.
  void ReplaceFollower(NodeId node, NodeId follower, NodeId by) noexcept;
  void ClearFollowers(NodeId node) noexcept;

  // Appends the words behind a node that have these ids. Looks through all, until that has cost as
  // much as an index of the whole network: from then on there is one.
  void FetchNamed(NodeId node, std::uint32_t text, std::uint32_t userId,
                  std::vector<NodeId>& words);

  // Nothing happens when the word ends there already. LimitError when too many words end there, or
  // the word has too many pronunciations.
  void AddWordEnd(NodeId word, WordEndId wordEnd);
  void RemoveWordEnd(NodeId word, WordEndId wordEnd) noexcept;

  std::size_t GetMemorySize() const noexcept;

 private:
  static constexpr Flags kVacant = 0x01;                 // a number that belongs to no node
  using Name = std::pair<std::uint32_t, std::uint32_t>;  // text and user id

  struct Node {
    NumberLists::List rules;
    NumberLists::List words;
    NumberLists::List wordEnds;
    std::uint32_t text = kNoId;
    std::uint32_t userId = kNoId;
    std::uint32_t nbrPredecessors = 0;  // of a vacant number: the next one
    Flags flags = 0;

    Name name() const noexcept { return {text, userId}; }
  };
  // The nodes by name, each list in ascending order.
  struct NameIndex {
    NumberLists lists;
    boost::unordered_flat_map<Name, NumberLists::List> nodes;
  };

  void AddToIndex(NodeId node);

  bool hasTexts_;
  bool hasUserIds_;
  std::vector<Node> nodes_;
  std::vector<NumberLists::List> wordsAt_;  // by word end
  NumberLists lists_;
  NodeId firstVacant_ = kNoNode;
  NodeId startNode_ = kNoNode;
  NodeId stopNode_ = kNoNode;
  std::uint32_t nbrNodes_ = 0;
  std::uint32_t nbrPronunciations_ = 0;
  std::optional<NameIndex> index_;
  std::size_t nbrLookedThrough_ = 0;  // followers, without an index
};

}  // namespace tessal
