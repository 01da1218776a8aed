// The pronunciations of a grammar's words, as a tree in which those that begin alike share their
// beginning.
//
// A node stands for an entry of the grammar's HMM dictionary, which is a phone in its context or a
// pair of units. Where a pronunciation ends, the node is a word end, and word ends have numbers of
// their own: these stay the same while the tree is edited, those of the nodes don't. Which words
// end there, the tree doesn't know; ask the WordNetwork.
//
// Pauses between words aren't in the tree. The silence at the beginning is: it is the start node, a
// child of the root with the root's own entry.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/phones/transcription.h"
#include "tessal/platform/bytes.h"
#include "tessal/treectx/prefix_tree.h"

namespace tessal {

// How much of their neighbours the phones of a word know.
struct PhoneContexts {
  // 0: both neighbours; 1: none; 2, 3 and others: the first phone its next one, the rest none;
  // 4: as 1, but the second phone knows both; 5: the one before; 6: as 5, but the second phone
  // knows both.
  std::uint16_t type = 0;
  PhoneId before = 0;  // stands before a word
  PhoneId after = 0;   // behind it, and for each neighbour that a phone doesn't know

  friend bool operator==(const PhoneContexts&, const PhoneContexts&) = default;
};

class LexicalTree {
 public:
  using NodeId = PrefixTree::NodeId;
  using EntryId = PrefixTree::EntryId;
  using WordEndId = std::uint32_t;

  static constexpr NodeId kNoNode = PrefixTree::kNoNode;
  static constexpr WordEndId kNoWordEnd = PrefixTree::kNoValue;
  static constexpr std::size_t kMaxEntries = 0x8000;  // of the dictionary; more can't be stored
  static constexpr std::uint32_t kMaxChildren = 0x3FFF;

  // Without pronunciations. `rootPhone` is the phone between words.
  LexicalTree(const PhoneContexts& contexts, PhoneId rootPhone, HMMDict& dictionary);
  // Reads the body of a stored section; word ends are numbered from 0, in its order. DataError when
  // it is damaged or names entries that the dictionary doesn't have.
  LexicalTree(std::span<const std::byte> section, const HMMDict& dictionary);
  // Appends the body of a section to `out`, with the numbers that entries have there. Returns the
  // word ends in its order: each node before its children.
  std::vector<WordEndId> WriteBuffer(std::span<const EntryId> entries, ByteWriter& out) const;

  // --- what searches read ---

  // The value of a node is the word end there, kNoWordEnd if there is none.
  const PrefixTree& nodes() const noexcept { return nodes_; }
  const PhoneContexts& contexts() const noexcept { return contexts_; }

  // Where every utterance begins; kNoNode as long as no pronunciation is just the root's entry.
  NodeId GetStartNode() const noexcept {
    return nodes_.FindChild(PrefixTree::kRoot, nodes_[PrefixTree::kRoot].entry);
  }
  // Word ends have numbers below this. Some may belong to none.
  std::uint32_t GetWordEndLimit() const noexcept {
    return static_cast<std::uint32_t>(wordEnds_.size());
  }
  std::uint32_t GetNbrWordEnds() const noexcept { return nbrWordEnds_; }
  // Where the pronunciation ends; kNoNode for a number that belongs to none.
  NodeId GetNode(WordEndId wordEnd) const noexcept { return wordEnds_[wordEnd].node; }

  // The node behind `node` in an order that has each node before its children; kNoNode: it is the
  // last one.
  NodeId GetNext(NodeId node) const noexcept;

  // The entries from the first to the last one, without the root's.
  std::vector<EntryId> FetchPath(WordEndId wordEnd) const;
  // Puts what was added as a pronunciation into `symbols`, phones or units, and tells which.
  TranscriptionType FetchPronunciation(WordEndId wordEnd, const HMMDict& dictionary,
                                       std::vector<std::uint16_t>& symbols) const;

  // --- what editors do. Whatever changes the tree may change the numbers of all nodes ---

  // The path of a pronunciation, phones or units; entries that the dictionary lacks are added. What
  // makes no sound has no entry, so the path may be empty. Failures of the dictionary.
  std::vector<EntryId> MakePath(const TranscriptionItem& item, HMMDict& dictionary) const;
  // The word end of a path; kNoWordEnd: there is none.
  WordEndId FindPath(std::span<const EntryId> path) const noexcept;
  // The same, but adds what is missing. LimitError when an entry can't stand in a tree, or a node
  // has too many children; the tree is then as it was. REQUIRES: the path isn't empty.
  WordEndId AddPath(std::span<const EntryId> path);
  // Also removes the nodes that led nowhere else.
  void RemoveWordEnd(WordEndId wordEnd) noexcept;
  // As PrefixTree::RenumberEntries.
  void RenumberEntries(std::span<const EntryId> newEntries) noexcept {
    nodes_.RenumberEntries(newEntries);
  }

  std::size_t GetMemorySize() const noexcept;

 private:
  struct WordEnd {
    NodeId node = kNoNode;
    WordEndId nextFree = kNoWordEnd;
  };

  // The node to which the tree leads along `path`, and how far.
  std::pair<NodeId, std::size_t> Walk(std::span<const EntryId> path) const noexcept;
  NodeId AddChild(NodeId parent, EntryId entry);
  void Prune(NodeId node) noexcept;
  void FollowMovedChildren(NodeId parent) noexcept;
  WordEndId MarkWordEnd(NodeId node);

  PhoneContexts contexts_;
  PrefixTree nodes_;
  std::vector<WordEnd> wordEnds_;
  WordEndId firstFree_ = kNoWordEnd;
  std::uint32_t nbrWordEnds_ = 0;
};

}  // namespace tessal
