// The tree in which pronunciations that begin alike share their beginning.
//
// A node stands for an entry of an HMM dictionary; what ends at a node is a value of its owner's.
// Word trees and lexical trees are made of these nodes, and their searches walk them.
//
// Nodes are numbered, the root is 0, and the children of a node have numbers side by side: a search
// keeps what it knows of a node in arrays of its own, by the number, and steps through children
// without looking anything up. The price is that numbers change while a tree is edited: a node that
// gets one more child may need another place for all of them. So nobody keeps numbers over a
// change, but for the owner, who corrects his own with the help of `firstChild`.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace tessal {

class PrefixTree {
 public:
  using NodeId = std::uint32_t;
  using EntryId = std::uint16_t;  // of an HMMDict

  static constexpr NodeId kRoot = 0;
  static constexpr NodeId kNoNode = 0xFFFFFFFF;
  static constexpr std::uint32_t kNoValue = 0xFFFFFFFF;
  static constexpr std::uint32_t kMaxChildren = 0xFFFF;
  static constexpr std::uint32_t kMaxNodes = 0xFFFFFF00;

  struct Node {
    NodeId firstChild = kNoNode;  // kNoNode: no child has ever been added
    NodeId parent = kNoNode;
    std::uint32_t value = kNoValue;
    EntryId entry = 0;
    std::uint16_t nbrChildren = 0;
  };

  explicit PrefixTree(EntryId rootEntry);

  // Numbers of nodes are below this. Some may belong to none.
  std::uint32_t GetNodeLimit() const noexcept { return static_cast<std::uint32_t>(nodes_.size()); }
  // The nodes that there are, the root included.
  std::uint32_t GetNbrNodes() const noexcept { return nbrNodes_; }

  const Node& operator[](NodeId node) const noexcept { return nodes_[node]; }
  // In the order in which they were added. Good until the tree changes.
  std::span<const Node> Children(NodeId node) const noexcept {
    const Node& parent = nodes_[node];
    if (parent.nbrChildren == 0) return {};
    return {&nodes_[parent.firstChild], parent.nbrChildren};
  }

  // The latest child with this entry; kNoNode: there is none. Costs a look-up at the root, which
  // may have thousands of children, and a short walk elsewhere.
  NodeId FindChild(NodeId parent, EntryId entry) const noexcept;

  // Behind the last child. LimitError for more than kMaxChildren, or when the numbers are used up;
  // the tree is then as it was.
  NodeId AddChild(NodeId parent, EntryId entry, std::uint32_t value = kNoValue);
  // Makes room for so many children in all, so that adding them moves none.
  void ReserveChildren(NodeId parent, std::uint32_t count);
  // Gives memory back that only more nodes would need.
  void ShrinkToFit();
  void SetValue(NodeId node, std::uint32_t value) noexcept { nodes_[node].value = value; }
  // For another dictionary: every entry becomes newEntries[entry]. REQUIRES: none becomes higher,
  // and different ones remain different.
  void RenumberEntries(std::span<const EntryId> newEntries) noexcept;

  // Takes a child away that has no children itself, and its value with it. Those behind it move
  // down by one.
  void RemoveChild(NodeId child) noexcept;

  std::size_t GetMemorySize() const noexcept;

 private:
  void MoveNode(NodeId from, NodeId to) noexcept;
  void IndexRootChildren() noexcept;
  NodeId TakeBlock(std::uint32_t sizeClass);
  void GiveBack(NodeId block, std::uint32_t sizeClass) noexcept;

  std::vector<Node> nodes_;
  // For each node, the binary logarithm of the room that its children have.
  std::vector<std::uint8_t> sizeClasses_;
  std::uint32_t nbrNodes_ = 1;
  // Children stand in blocks of 1, 2, 4, ... nodes. The first free block of each size; `firstChild`
  // of its first node names the next one.
  std::array<NodeId, 17> freeBlocks_;
  // The position of the root's latest child with an entry, plus one, by the entry; 0: none.
  std::vector<std::uint32_t> rootChildren_;
};

}  // namespace tessal
