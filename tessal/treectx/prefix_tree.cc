/*
 * Keeps a tree in one array, in which siblings lie side by side in blocks whose sizes are powers
 * of two. AddChild goes through ReserveChildren, which moves the children to a larger block when
 * theirs is full and leaves the old one to TakeBlock for later use. Moving a node corrects the
 * parent links of its children. The root also has a table from entries to child positions, which
 * has to be rebuilt whenever those positions or the entries change.
 */
#include "tessal/treectx/prefix_tree.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

// 1, 2, 3 and 5 children give the classes 0, 1, 2 and 3, and 65535 give 16, the last of the 17
// lists. Zero would wrap around, so callers keep it out.
std::uint32_t SizeClassOf(std::uint32_t nbrChildren) noexcept {
  return static_cast<std::uint32_t>(std::bit_width(nbrChildren - 1));
}

}  // namespace

PrefixTree::PrefixTree(EntryId rootEntry) : nodes_(1), sizeClasses_(1) {
  nodes_[kRoot].entry = rootEntry;
  freeBlocks_.fill(kNoNode);
}

PrefixTree::NodeId PrefixTree::FindChild(NodeId parent, EntryId entry) const noexcept {
  const Node& node = nodes_[parent];
  if (parent == kRoot) {
    const std::uint32_t position = entry < rootChildren_.size() ? rootChildren_[entry] : 0;
    return position != 0 ? node.firstChild + position - 1 : kNoNode;
  }
  // Backwards, so that the latest of several children with the same entry is found.
  for (std::uint32_t i = node.nbrChildren; i-- > 0;) {
    if (nodes_[node.firstChild + i].entry == entry) return node.firstChild + i;
  }
  return kNoNode;
}

PrefixTree::NodeId PrefixTree::TakeBlock(std::uint32_t sizeClass) {
  if (const NodeId block = freeBlocks_[sizeClass]; block != kNoNode) {
    freeBlocks_[sizeClass] = std::exchange(nodes_[block].firstChild, kNoNode);
    return block;
  }
  const std::size_t end = nodes_.size() + (std::size_t{1} << sizeClass);
  if (end > kMaxNodes) throw LimitError("Too many nodes in a pronunciation tree");
  const auto block = static_cast<NodeId>(nodes_.size());
  // Grown before `nodes_`: if the second step fails, there are only spare classes, never a node
  // without one.
  sizeClasses_.resize(end);
  nodes_.resize(end);
  return block;
}

void PrefixTree::GiveBack(NodeId block, std::uint32_t sizeClass) noexcept {
  nodes_[block].firstChild = std::exchange(freeBlocks_[sizeClass], block);
}

void PrefixTree::ReserveChildren(NodeId parent, std::uint32_t count) {
  if (count == 0) return;
  if (count > kMaxChildren) throw LimitError("Too many children in a pronunciation tree");
  const std::uint32_t sizeClass = SizeClassOf(count);
  const NodeId from = nodes_[parent].firstChild;
  const std::uint32_t oldClass = sizeClasses_[parent];
  if (from != kNoNode && sizeClass <= oldClass) return;
  // All that can fail happens here, before any child moves. It may also move `nodes_` in memory,
  // so the code around it works with numbers, not references.
  const NodeId to = TakeBlock(sizeClass);
  if (from != kNoNode) {
    for (std::uint32_t i = 0; i != nodes_[parent].nbrChildren; ++i) MoveNode(from + i, to + i);
    GiveBack(from, oldClass);
  }
  nodes_[parent].firstChild = to;
  sizeClasses_[parent] = static_cast<std::uint8_t>(sizeClass);
}

void PrefixTree::ShrinkToFit() {
  nodes_.shrink_to_fit();
  sizeClasses_.shrink_to_fit();
}

void PrefixTree::MoveNode(NodeId from, NodeId to) noexcept {
  nodes_[to] = nodes_[from];
  nodes_[from] = Node{};
  sizeClasses_[to] = sizeClasses_[from];
  const Node& moved = nodes_[to];
  for (std::uint32_t i = 0; i != moved.nbrChildren; ++i) nodes_[moved.firstChild + i].parent = to;
}

PrefixTree::NodeId PrefixTree::AddChild(NodeId parent, EntryId entry, std::uint32_t value) {
  const std::uint32_t position = nodes_[parent].nbrChildren;
  // Done first, because after ReserveChildren nothing may fail any more. New places hold 0 and
  // mean no child.
  if (parent == kRoot && entry >= rootChildren_.size()) rootChildren_.resize(entry + 1U);
  ReserveChildren(parent, position + 1);
  const NodeId child = nodes_[parent].firstChild + position;
  nodes_[child].parent = parent;
  nodes_[child].entry = entry;
  nodes_[child].value = value;
  ++nodes_[parent].nbrChildren;
  ++nbrNodes_;
  if (parent == kRoot) rootChildren_[entry] = position + 1;
  return child;
}

void PrefixTree::RemoveChild(NodeId child) noexcept {
  const NodeId parent = nodes_[child].parent;
  // A node without children may still own a block, from children it once had or from room reserved
  // for it.
  if (nodes_[child].firstChild != kNoNode) GiveBack(nodes_[child].firstChild, sizeClasses_[child]);
  const NodeId last = nodes_[parent].firstChild + nodes_[parent].nbrChildren - 1;
  for (NodeId node = child; node != last; ++node) MoveNode(node + 1, node);
  // The loop doesn't run when the last child is removed, so that place is blanked here.
  nodes_[last] = Node{};
  --nodes_[parent].nbrChildren;
  --nbrNodes_;
  // Positions have shifted, and an earlier child with the same entry may now be the latest.
  if (parent == kRoot) IndexRootChildren();
}

void PrefixTree::RenumberEntries(std::span<const EntryId> newEntries) noexcept {
  // Unused places are mapped too; their entry 0 stays 0, since no entry becomes higher. For the
  // same reason the root's table is long enough.
  for (Node& node : nodes_) node.entry = newEntries[node.entry];
  IndexRootChildren();
}

void PrefixTree::IndexRootChildren() noexcept {
  std::ranges::fill(rootChildren_, 0);
  const std::span<const Node> children = Children(kRoot);
  for (std::uint32_t i = 0; i != children.size(); ++i) {
    rootChildren_[children[i].entry] = i + 1;
  }
}

std::size_t PrefixTree::GetMemorySize() const noexcept {
  return nodes_.capacity() * (sizeof(Node) + 1) + rootChildren_.capacity() * sizeof(std::uint32_t);
}

}  // namespace tessal
