/*
 * Looks up a key in a stored B-tree by walking from the root towards the leaves. The constructor
 * reads the header and sets up the root as a part of its own; Search then follows child offsets
 * through the section, and hands over to SearchPackedLeaf when a packed tree brings it to a leaf.
 * Packed leaves are unpacked into vectors that the object keeps, so searches on one object must
 * not overlap.
 */
#include "tessal/tablectx/store/column_value_tree.h"

#include <algorithm>
#include <functional>
#include <ranges>

#include "tessal/tablectx/qzip.h"
#include "tessal/tablectx/store/column_value_tree_builder.h"

namespace tessal {

ColumnValueTree::ColumnValueTree(const Ref<RandomReader>& section) : section_(section) {
  // Holds for an empty tree too, which is stored as one leaf without entries.
  hasOneNode_ = section_.ReadWord(0) <= 1;
  fanout_ = section_.ReadWord(4);
  const std::uint32_t format = section_.ReadWord(8);
  CheckTable(format == kPlainValueTree || format == kPackedValueTree);
  isPacked_ = format == kPackedValueTree;

  const std::uint64_t behind = section_.size() - kValueTreeHeaderSize;
  std::uint64_t rootSize = hasOneNode_ ? LeafSize(fanout_) : InnerNodeSize(fanout_);
  if (hasOneNode_ && isPacked_) rootSize = std::min(behind, qzip::MaxSize(fanout_) * 2);
  root_ = StoredPart(section, kValueTreeHeaderSize, rootSize, false);
}

std::optional<std::uint32_t> ColumnValueTree::Search(std::uint32_t key) {
  std::uint64_t offset = kValueTreeHeaderSize;
  for (bool isInner = !hasOneNode_;;) {
    const bool isRoot = offset == kValueTreeHeaderSize;
    if (!isInner && isPacked_) return SearchPackedLeaf(offset, key);
    const std::uint64_t size = isInner ? InnerNodeSize(fanout_) : LeafSize(fanout_);
    // The root part begins behind the header, so its offset 0 is offset 12 of the section.
    const std::byte* node =
        isRoot ? root_.Read(0, size).data() : section_.Read(offset, size).data();
    const auto word = [node](std::uint64_t index) {
      return LoadLe<std::uint32_t>(node + 4 * index);
    };

    const std::uint32_t count = word(0);
    CheckTable(count <= fanout_);
    const auto places = std::views::iota(std::uint32_t{0}, count);
    // The place serves as entry and as child index. With keys 10 and 20, key 15 gives place 1, and
    // child 1 holds what lies between them; key 25 gives place 2, the last child.
    const std::uint32_t place = static_cast<std::uint32_t>(
        std::ranges::lower_bound(places, key, {}, [&](std::uint32_t i) { return word(1 + i); }) -
        places.begin());
    // Inner nodes have values as well, so a search can end above the leaves. Values start behind
    // all key slots, used or not.
    if (place != count && word(1 + place) == key) return word(1 + std::uint64_t{fanout_} + place);
    if (!isInner) return std::nullopt;

    const std::uint32_t child = word(1 + 2 * std::uint64_t{fanout_} + place);
    isInner = (child & kInnerNodeFlag) != 0;
    // Children stand behind their parents, so that no search goes in circles.
    CheckTable((child & ~kInnerNodeFlag) > offset);
    offset = child & ~kInnerNodeFlag;
  }
}

std::optional<std::uint32_t> ColumnValueTree::SearchPackedLeaf(std::uint64_t offset,
                                                               std::uint32_t key) {
  // Nobody says how long it is; no two lists of this fanout take more.
  CheckTable(offset <= section_.size());
  const std::uint64_t size = std::min(section_.size() - offset, qzip::MaxSize(fanout_) * 2);
  BitReader leaf(offset == kValueTreeHeaderSize ? root_.Read(0, size) : section_.Read(offset, size),
                 kDamagedTable);
  const auto read = [&](std::vector<std::uint32_t>& list) {
    const std::uint32_t count = qzip::GetNrCompressedElements(leaf);
    // Comes before the resize, so that a damaged count can't ask for a huge list.
    CheckTable(count <= fanout_);
    list.resize(count);
    qzip::Decompress(leaf, list);
  };
  read(keys_);
  // The values follow the keys in the same bits, so the two calls can't change places.
  read(values_);
  CheckTable(keys_.size() == values_.size());
  const auto found = std::ranges::lower_bound(keys_, key);
  if (found == keys_.end() || *found != key) return std::nullopt;
  return values_[static_cast<std::size_t>(found - keys_.begin())];
}

}  // namespace tessal
