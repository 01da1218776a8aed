// The stored form of a word tree, little-endian where nothing else is said:
//
//     tree     = mode:u32 nbrNodes:u32 nbrNodeBytes:u32 nbrPairs:u32 maxWords:u32  [pairs]
//                entry:u16 nbrChildren:u16  node*         the root, and what is below it
//     pairs    = flags:u32 word* distance* [0:u8]         up to an even position
//     node     = (0x8000 | entry):u16 node                one child
//              | nbrChildren:u16 entry:u16 node*          several
//              | (0x4000 | value >> 16):u16 value:u16     a leaf of a word
//              | (0x6000 | value >> 16):u16 value:u16     a leaf of a phrase: its last pair, plus 1
//
// A pair's distance is its index minus that of the pair before it, plus 1; to a missing one, the
// index plus 2. Words are u16 with the flag 1, distances with the flag 4. With the flags 2 and 8
// they have 2 or 3 bytes, the highest first: 0x800000 is added to those that need 3.
//
// The word 0 said as the entries 7 8, after a pause with the entry 0:
//
//     00 00 00 00  04 00 00 00  08 00 00 00  00 00 00 00  01 00 00 00
//     00 00 01 00  07 80  08 80  00 40 00 00
#include <algorithm>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/platform/error.h"
#include "tessal/treectx/words/word_tree.h"

namespace tessal {
namespace {

constexpr std::uint16_t kOneChild = 0x8000;
constexpr std::uint16_t kIsLeaf = 0x4000;
constexpr std::uint16_t kIsPhrase = 0x2000;
constexpr std::uint32_t kMaxLeafValue = 0x1FFFFFFF;
constexpr std::uint32_t kMaxInnerChildren = 0x3FFF;
// Of the root. The highest bit of its field belongs to searches.
constexpr std::uint32_t kMaxRootChildren = 0x7FFF;

constexpr std::uint32_t kShortWords = 1;
constexpr std::uint32_t kLongWords = 2;
constexpr std::uint32_t kShortDistances = 4;
constexpr std::uint32_t kLongDistances = 8;
constexpr std::uint32_t kMaxLongValue = 0x7FFFFF;

void CheckLimit(std::uint64_t value, std::uint32_t limit) {
  if (value > limit) throw LimitError("The word tree is too large to be stored");
}

std::uint32_t DistanceOf(std::uint32_t index, const WordTree::Pair& pair) {
  return pair.previous == WordTree::kNoPair ? index + 2 : index - pair.previous + 1;
}

void WriteValues(ByteWriter& out, const std::vector<std::uint32_t>& values, bool isShort) {
  for (const std::uint32_t value : values) {
    if (isShort) {
      out.U16(static_cast<std::uint16_t>(value));
      continue;
    }
    CheckLimit(value, kMaxLongValue);
    if (value > 0x7FFF) out.U8(static_cast<std::uint8_t>(0x80 | value >> 16));
    out.U8(static_cast<std::uint8_t>(value >> 8));
    out.U8(static_cast<std::uint8_t>(value));
  }
}

std::uint32_t ReadValue(ByteReader& in, bool isShort) {
  if (isShort) return in.U16();
  const std::uint32_t high = in.U8();
  const std::uint32_t value = (high & 0x7F) << 8 | in.U8();
  return (high & 0x80) != 0 ? value << 8 | in.U8() : value;
}

void WritePairs(ByteWriter& out, const std::vector<WordTree::Pair>& pairs) {
  std::vector<std::uint32_t> words, distances;
  for (const WordTree::Pair& pair : pairs) {
    distances.push_back(DistanceOf(static_cast<std::uint32_t>(words.size()), pair));
    words.push_back(pair.word);
  }
  const bool areWordsShort = std::ranges::max(words) <= 0xFFFF;
  const bool areDistancesShort = std::ranges::max(distances) <= 0xFFFF;
  out.U32((areWordsShort ? kShortWords : kLongWords) |
          (areDistancesShort ? kShortDistances : kLongDistances));
  WriteValues(out, words, areWordsShort);
  WriteValues(out, distances, areDistancesShort);
  out.AlignTo(2);
}

}  // namespace

void WordTree::Write(ByteWriter& out) const {
  out.U32(static_cast<std::uint32_t>(mode_));
  out.U32(nodes_.GetNbrNodes());
  const std::size_t sizeAt = out.size();
  out.U32(0);
  out.U32(static_cast<std::uint32_t>(pairs_.size()));
  out.U32(maxWords_);
  if (!pairs_.empty()) WritePairs(out, pairs_);

  const PrefixTree::Node& root = nodes_[PrefixTree::kRoot];
  CheckLimit(root.nbrChildren, kMaxRootChildren);
  out.U16(root.entry);
  out.U16(root.nbrChildren);
  const std::size_t begin = out.size();
  std::vector<NodeId> toWrite;
  const auto pushChildren = [&](const PrefixTree::Node& node) {
    for (std::uint32_t i = node.nbrChildren; i-- > 0;) toWrite.push_back(node.firstChild + i);
  };
  for (pushChildren(root); !toWrite.empty();) {
    const PrefixTree::Node& node = nodes_[toWrite.back()];
    toWrite.pop_back();
    if (node.entry == kLeafEntry) {
      const bool isPhrase = IsPhrase(node.value);
      const std::uint32_t value = isPhrase ? (node.value & ~kPhraseBit) + 1 : node.value;
      CheckLimit(value, kMaxLeafValue);
      out.U16(static_cast<std::uint16_t>(kIsLeaf | (isPhrase ? kIsPhrase : 0) | value >> 16));
      out.U16(static_cast<std::uint16_t>(value));
      continue;
    }
    CheckLimit(node.entry, kMaxEntries - 1);
    CheckLimit(node.nbrChildren, kMaxInnerChildren);
    if (node.nbrChildren == 1) {
      out.U16(node.entry | kOneChild);
    } else {
      out.U16(node.nbrChildren);
      out.U16(node.entry);
    }
    pushChildren(node);
  }
  CheckLimit(out.size() - begin, 0xFFFFFFFF);
  out.Patch<std::uint32_t>(sizeAt, static_cast<std::uint32_t>(out.size() - begin));
}

void WordTree::ReadPairs(ByteReader& in, std::uint32_t count, std::uint32_t nbrWords) {
  const std::uint32_t flags = in.U32();
  const std::uint32_t wordFlags = flags & (kShortWords | kLongWords);
  const std::uint32_t distanceFlags = flags & (kShortDistances | kLongDistances);
  in.Check(flags == (wordFlags | distanceFlags) && std::has_single_bit(wordFlags) &&
           std::has_single_bit(distanceFlags));
  in.Require(count, 4);
  pairs_.resize(count);
  for (Pair& pair : pairs_) {
    pair.word = ReadValue(in, wordFlags == kShortWords);
    in.Check(pair.word < nbrWords);
  }
  for (std::uint32_t i = 0; i < count; ++i) {
    const std::uint32_t distance = ReadValue(in, distanceFlags == kShortDistances);
    in.Check(distance >= 2 && distance <= i + 2);
    pairs_[i].previous = distance == i + 2 ? kNoPair : i + 1 - distance;
  }
  in.AlignTo(2);
}

void WordTree::ReadNodes(ByteReader& in, std::uint32_t nbrRootChildren, const HMMDict& dictionary,
                         std::uint32_t nbrWords) {
  struct Parent {
    NodeId node;
    std::uint32_t nbrMissing;
  };
  std::vector<Parent> parents;
  // Room is made only for children that the section can still have.
  std::uint64_t nbrAnnounced = 0;
  const auto announce = [&](NodeId node, std::uint32_t nbrChildren) {
    nbrAnnounced += nbrChildren;
    in.Require(nbrAnnounced, 2);
    nodes_.ReserveChildren(node, nbrChildren);
    parents.push_back({node, nbrChildren});
  };
  announce(PrefixTree::kRoot, nbrRootChildren);
  while (!parents.empty()) {
    if (parents.back().nbrMissing == 0) {
      parents.pop_back();
      continue;
    }
    const NodeId parent = parents.back().node;
    --parents.back().nbrMissing;
    --nbrAnnounced;
    const std::uint16_t first = in.U16();
    if ((first & kOneChild) == 0 && (first & kIsLeaf) != 0) {
      const std::uint32_t value = (first & 0x1FFFU) << 16 | in.U16();
      const bool isPhrase = (first & kIsPhrase) != 0;
      in.Check(isPhrase ? value - 1 < pairs_.size() : value < nbrWords);
      nodes_.AddChild(parent, kLeafEntry, isPhrase ? (value - 1) | kPhraseBit : value);
      continue;
    }
    const bool hasOneChild = (first & kOneChild) != 0;
    const std::uint32_t entry = hasOneChild ? first & ~kOneChild : in.U16();
    in.Check(first != 0 && entry < dictionary.size() && !dictionary[entry].units().empty());
    announce(nodes_.AddChild(parent, static_cast<EntryId>(entry)), hasOneChild ? 1 : first);
  }
}

WordTree WordTree::Read(std::span<const std::byte> section, const HMMDict& dictionary,
                        std::uint32_t nbrWords) {
  ByteReader in(section, "Damaged word tree");
  const std::uint32_t mode = in.U32();
  in.Check(mode <= static_cast<std::uint32_t>(ContextMode::FirstRight));
  const std::uint32_t nbrNodes = in.U32();
  const std::uint32_t nbrNodeBytes = in.U32();
  const std::uint32_t nbrPairs = in.U32();
  WordTree tree(0, static_cast<ContextMode>(mode), in.U32());
  if (nbrPairs != 0) tree.ReadPairs(in, nbrPairs, nbrWords);
  const std::uint16_t rootEntry = in.U16();
  in.Check(rootEntry < dictionary.size() && !dictionary[rootEntry].units().empty());
  tree.nodes_ = PrefixTree(rootEntry);
  const std::uint32_t nbrRootChildren = in.U16() & kMaxRootChildren;
  ByteReader nodes(in.Bytes(nbrNodeBytes), "Damaged word tree");
  tree.ReadNodes(nodes, nbrRootChildren, dictionary, nbrWords);
  in.Check(nodes.AtEnd() && tree.nodes_.GetNbrNodes() == nbrNodes);
  tree.nodes_.ShrinkToFit();
  return tree;
}

}  // namespace tessal
