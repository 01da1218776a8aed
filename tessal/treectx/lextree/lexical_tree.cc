// The stored form, little-endian:
//
//     section = type:u16 before:u16 after:u16 0xFFFF:u16 nbrWordEnds:u32 node child*
//     section = type:u16 before:u16 after:u16 node child*        an older form, which is only read
//     child   = (entry | 0x8000):u16 child                       one child and no word end
//     child   = node child*
//     node    = entry:u16 count:u16
//
// The first node is the root. A count has the number of children in bits 0 to 13, bit 14 at a word
// end and bit 15 at a child of the root. The silence, which is entry 0, and two words whose entries
// are 1 2 and 1 2 3, among neighbours that are phone 5:
//
//     00 00 05 00 05 00 ff ff  03 00 00 00  00 00 02 00
//     00 00 00 c0  01 80 02 00 01 40 03 00 00 40
//
// Trees of former editors have children of the root without children and word end, where words were
// removed. They stand for nothing.
#include "tessal/treectx/lextree/lexical_tree.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::uint16_t kFormatMarker = 0xFFFF;
constexpr std::uint16_t kOnlyChildBit = 0x8000;  // of an entry
constexpr std::uint16_t kWordEndBit = 0x4000;    // of a count
constexpr std::uint16_t kFirstLevelBit = 0x8000;

constexpr const char* kLimitExceeded = "LexTreeContext internal limit is exceeded!";

}  // namespace

LexicalTree::LexicalTree(const PhoneContexts& contexts, PhoneId rootPhone, HMMDict& dictionary)
    : contexts_(contexts),
      nodes_(dictionary.GetContextUnitEntry(contexts.before, rootPhone, contexts.after, 0)) {}

LexicalTree::NodeId LexicalTree::GetNext(NodeId node) const noexcept {
  if (nodes_[node].nbrChildren != 0) return nodes_[node].firstChild;
  while (node != PrefixTree::kRoot) {
    const NodeId parent = nodes_[node].parent;
    if (node + 1 != nodes_[parent].firstChild + nodes_[parent].nbrChildren) return node + 1;
    node = parent;
  }
  return kNoNode;
}

// Paths.

std::vector<LexicalTree::EntryId> LexicalTree::MakePath(const TranscriptionItem& item,
                                                        HMMDict& dictionary) const {
  const std::span<const PhoneId> symbols = item.phones;
  std::vector<EntryId> path;
  if (item.type == TranscriptionType::Units) {
    for (std::size_t i = 0; i < symbols.size(); i += 2) {
      const std::size_t count = std::min<std::size_t>(2, symbols.size() - i);
      path.push_back(dictionary.AddUnitSequence(symbols.subspan(i, count)));
    }
  } else {
    const std::uint16_t type = contexts_.type;
    const bool knowsPrevious = type == 5 || type == 6;
    const bool startsAlone = knowsPrevious || type == 1 || type == 4;
    bool isFull = type == 0 || type == 4 || type == 6;
    bool knowsNext = !startsAlone;
    PhoneId left = startsAlone && !knowsPrevious ? contexts_.after : contexts_.before;
    for (std::size_t i = 0; i != symbols.size(); ++i) {
      const bool isLast = i + 1 == symbols.size();
      const PhoneId right = knowsNext && !isLast ? symbols[i + 1] : contexts_.after;
      const int position = (i == 0 ? kStartsWord : 0) | (isLast ? kEndsWord : 0);
      path.push_back(dictionary.GetContextUnitEntry(left, symbols[i], right,
                                                    static_cast<PhonePosition>(position)));
      knowsNext = isFull;
      left = isFull || knowsPrevious ? symbols[i] : contexts_.after;
      // Types 4 and 6 let the second phone know both neighbours, and no other.
      isFull = type == 0;
    }
  }
  std::erase_if(path, [&](EntryId entry) { return dictionary[entry].units().empty(); });
  return path;
}

std::vector<LexicalTree::EntryId> LexicalTree::FetchPath(WordEndId wordEnd) const {
  std::vector<EntryId> path;
  for (NodeId node = GetNode(wordEnd); node != PrefixTree::kRoot; node = nodes_[node].parent) {
    path.push_back(nodes_[node].entry);
  }
  std::ranges::reverse(path);
  return path;
}

TranscriptionType LexicalTree::FetchPronunciation(WordEndId wordEnd, const HMMDict& dictionary,
                                                  std::vector<std::uint16_t>& symbols) const {
  const std::vector<EntryId> path = FetchPath(wordEnd);
  if (dictionary[path.back()].centre() != HMMDict::kNoPhone) {
    for (const EntryId entry : path) symbols.push_back(dictionary[entry].centre());
    return TranscriptionType::Phones;
  }
  for (const EntryId entry : path) {
    const std::span<const UnitId> units = dictionary[entry].units();
    symbols.insert(symbols.end(), units.begin(), units.end());
  }
  return TranscriptionType::Units;
}

// Editing.

std::pair<LexicalTree::NodeId, std::size_t> LexicalTree::Walk(
    std::span<const EntryId> path) const noexcept {
  NodeId node = PrefixTree::kRoot;
  for (std::size_t i = 0; i != path.size(); ++i) {
    const NodeId child = nodes_.FindChild(node, path[i]);
    if (child == kNoNode) return {node, i};
    node = child;
  }
  return {node, path.size()};
}

LexicalTree::WordEndId LexicalTree::FindPath(std::span<const EntryId> path) const noexcept {
  const auto [node, length] = Walk(path);
  return length == path.size() ? nodes_[node].value : kNoWordEnd;
}

LexicalTree::WordEndId LexicalTree::AddPath(std::span<const EntryId> path) {
  const auto isTooLarge = [](EntryId entry) { return entry >= kMaxEntries; };
  auto [node, nbrShared] = Walk(path);
  if (std::ranges::any_of(path, isTooLarge) ||
      (nbrShared != path.size() && nodes_[node].nbrChildren == kMaxChildren)) {
    throw LimitError(kLimitExceeded);
  }
  try {
    for (const EntryId entry : path.subspan(nbrShared)) node = AddChild(node, entry);
    const WordEndId present = nodes_[node].value;
    return present != kNoWordEnd ? present : MarkWordEnd(node);
  } catch (...) {
    Prune(node);
    throw;
  }
}

LexicalTree::NodeId LexicalTree::AddChild(NodeId parent, EntryId entry) {
  const NodeId before = nodes_[parent].firstChild;
  const NodeId child = nodes_.AddChild(parent, entry);
  if (nodes_[parent].firstChild != before) FollowMovedChildren(parent);
  return child;
}

LexicalTree::WordEndId LexicalTree::MarkWordEnd(NodeId node) {
  WordEndId wordEnd = firstFree_;
  if (wordEnd == kNoWordEnd) {
    wordEnd = GetWordEndLimit();
    wordEnds_.emplace_back();
  } else {
    firstFree_ = wordEnds_[wordEnd].nextFree;
  }
  wordEnds_[wordEnd] = {node, kNoWordEnd};
  nodes_.SetValue(node, wordEnd);
  ++nbrWordEnds_;
  return wordEnd;
}

void LexicalTree::RemoveWordEnd(WordEndId wordEnd) noexcept {
  const NodeId node = wordEnds_[wordEnd].node;
  nodes_.SetValue(node, kNoWordEnd);
  wordEnds_[wordEnd] = {kNoNode, std::exchange(firstFree_, wordEnd)};
  --nbrWordEnds_;
  Prune(node);
}

// Removes a node that leads to no word end, and those above it for which the same is true then.
void LexicalTree::Prune(NodeId node) noexcept {
  while (node != PrefixTree::kRoot && nodes_[node].nbrChildren == 0 &&
         nodes_[node].value == kNoWordEnd) {
    const NodeId parent = nodes_[node].parent;
    nodes_.RemoveChild(node);
    FollowMovedChildren(parent);
    node = parent;
  }
}

void LexicalTree::FollowMovedChildren(NodeId parent) noexcept {
  const NodeId first = nodes_[parent].firstChild;
  for (NodeId child = first; child != first + nodes_[parent].nbrChildren; ++child) {
    if (nodes_[child].value != kNoWordEnd) wordEnds_[nodes_[child].value].node = child;
  }
}

std::size_t LexicalTree::GetMemorySize() const noexcept {
  return nodes_.GetMemorySize() + wordEnds_.capacity() * sizeof(WordEnd);
}

// The stored form.

LexicalTree::LexicalTree(std::span<const std::byte> section, const HMMDict& dictionary)
    : nodes_(0) {
  ByteReader in(section, "Error in lextree section");
  contexts_ = {in.U16(), in.U16(), in.U16()};
  EntryId rootEntry = in.U16();
  if (rootEntry == kFormatMarker) {
    in.U32();
    rootEntry = in.U16();
  }
  // Everything in a tree is heard.
  const auto isSound = [&](EntryId entry) {
    return entry < dictionary.size() && !dictionary[entry].units().empty();
  };
  in.Check(isSound(rootEntry));
  nodes_ = PrefixTree(rootEntry);

  struct Parent {
    NodeId node;
    std::uint32_t nbrMissing;  // children that haven't been read yet
  };
  std::vector<Parent> parents;
  // Every child that was announced takes two bytes at least, so there is no more room for children
  // than there are bytes.
  std::uint64_t nbrMissing = 0;
  const auto announce = [&](NodeId node, std::uint32_t nbrChildren) {
    nbrMissing += nbrChildren;
    in.Require(nbrMissing, sizeof(EntryId));
    nodes_.ReserveChildren(node, nbrChildren);
    parents.push_back({node, nbrChildren});
  };
  const std::uint16_t rootCount = in.U16();
  in.Check((rootCount & kWordEndBit) == 0);
  announce(PrefixTree::kRoot, rootCount & kMaxChildren);
  while (!parents.empty()) {
    if (parents.back().nbrMissing == 0) {
      parents.pop_back();
      continue;
    }
    --parents.back().nbrMissing;
    --nbrMissing;
    const NodeId parent = parents.back().node;
    const std::uint16_t word = in.U16();
    const std::uint16_t count = (word & kOnlyChildBit) != 0 ? 1 : in.U16();
    const EntryId entry = word & ~kOnlyChildBit;
    in.Check(isSound(entry));
    const bool isWordEnd = (count & kWordEndBit) != 0;
    const std::uint32_t nbrChildren = count & kMaxChildren;
    if (!isWordEnd && nbrChildren == 0) {
      in.Check(parent == PrefixTree::kRoot);
      continue;
    }
    const NodeId node = nodes_.AddChild(parent, entry);
    if (isWordEnd) MarkWordEnd(node);
    announce(node, nbrChildren);
  }
  nodes_.ShrinkToFit();
}

std::vector<LexicalTree::WordEndId> LexicalTree::WriteBuffer(std::span<const EntryId> entries,
                                                             ByteWriter& out) const {
  std::vector<WordEndId> wordEnds;
  wordEnds.reserve(nbrWordEnds_);
  for (const std::uint16_t word : {contexts_.type, contexts_.before, contexts_.after}) {
    out.U16(word);
  }
  out.U16(kFormatMarker);
  out.U32(nbrWordEnds_);
  for (NodeId id = PrefixTree::kRoot; id != kNoNode; id = GetNext(id)) {
    const PrefixTree::Node& node = nodes_[id];
    const bool isWordEnd = node.value != kNoWordEnd;
    if (isWordEnd) wordEnds.push_back(node.value);
    if (id != PrefixTree::kRoot && node.nbrChildren == 1 && !isWordEnd) {
      out.U16(entries[node.entry] | kOnlyChildBit);
      continue;
    }
    const bool isFirstLevel = id != PrefixTree::kRoot && node.parent == PrefixTree::kRoot;
    out.U16(entries[node.entry]);
    out.U16(static_cast<std::uint16_t>(node.nbrChildren | (isWordEnd ? kWordEndBit : 0) |
                                       (isFirstLevel ? kFirstLevelBit : 0)));
  }
  return wordEnds;
}

}  // namespace tessal
