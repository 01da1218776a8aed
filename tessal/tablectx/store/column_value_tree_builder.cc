/*
 * Builds a B-tree from the bottom up and writes it from the top down. BuildLevel cuts a sorted
 * list into nodes and takes out the entries between them, which are the list for the next level,
 * until a level has a single node. Writer then stores that root and, depth first, everything below
 * it. Nodes hold only spans, so the caller's entries and all levels must live until the writing is
 * done.
 */
#include "tessal/tablectx/store/column_value_tree_builder.h"

#include <algorithm>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/qzip.h"

namespace tessal {
namespace {

// A node without children is a leaf; an inner node has one child more than entries.
struct Node {
  std::span<const ValueTreeEntry> entries;
  std::span<const Node> children;
};

// The nodes of one level, and the entries between them, which belong to the level above.
struct Level {
  std::vector<Node> nodes;
  std::vector<ValueTreeEntry> separators;
};

// Gives one separator less than nodes. An empty list still gives one empty node, so there is a
// root in any case.
Level BuildLevel(std::span<const ValueTreeEntry> entries, std::size_t fanout) {
  Level level;
  const auto take = [&](std::size_t count) {
    level.nodes.push_back({entries.first(count), {}});
    entries = entries.subspan(count);
  };
  const auto takeSeparator = [&] {
    level.separators.push_back(entries.front());
    entries = entries.subspan(1);
  };
  // With fanout 4 and 10 entries, this takes 4 and a separator and leaves 5. Those are split into
  // 2, a separator and 2; 7 would be split into 4, a separator and 2.
  while (entries.size() > 2 * fanout + 1) {
    take(fanout);
    takeSeparator();
  }
  if (entries.size() > fanout) {
    // The last two share what is left, so that neither is nearly empty.
    take(entries.size() >= fanout + fanout / 2 + 1 ? fanout : fanout / 2);
    takeSeparator();
  }
  take(entries.size());
  return level;
}

class Writer {
 public:
  Writer(std::uint32_t fanout, bool isPacked) : fanout_(fanout), isPacked_(isPacked) {
    bytes_.U32(0);
    bytes_.U32(fanout);
    bytes_.U32(isPacked ? kPackedValueTree : kPlainValueTree);
  }

  void Write(const Node& node) {
    ++nbrNodes_;
    if (isPacked_ && node.children.empty()) {
      WritePackedLeaf(node);
      return;
    }
    bytes_.U32(static_cast<std::uint32_t>(node.entries.size()));
    // The empty slots are filled, so that the values start at the same word in each plain node,
    // whatever its count.
    const std::size_t unused = fanout_ - node.entries.size();
    for (const ValueTreeEntry& entry : node.entries) bytes_.U32(entry.key);
    bytes_.Fill(4 * unused);
    for (const ValueTreeEntry& entry : node.entries) bytes_.U32(entry.value);
    bytes_.Fill(4 * unused);
    if (node.children.empty()) return;

    const std::size_t links = bytes_.size();
    // The places of the children aren't known yet, so their slots are reserved here and patched
    // one by one. Slots without a child stay zero.
    bytes_.Fill(4 * (std::size_t{fanout_} + 1));
    for (std::size_t i = 0; i < node.children.size(); ++i) {
      // Bit 31 marks inner nodes, so an offset must fit into the 31 bits below it.
      if (bytes_.size() >= kInnerNodeFlag) throw LimitError("Too many values in a column");
      const auto offset = static_cast<std::uint32_t>(bytes_.size());
      const std::uint32_t flag = node.children[i].children.empty() ? 0 : kInnerNodeFlag;
      bytes_.Patch<std::uint32_t>(links + 4 * i, offset | flag);
      // Writes the whole subtree, so the next child starts behind all descendants of this one.
      Write(node.children[i]);
    }
  }

  std::vector<std::byte> Finish() {
    bytes_.Patch<std::uint32_t>(0, nbrNodes_);
    return {bytes_.bytes().begin(), bytes_.bytes().end()};
  }

 private:
  void WritePackedLeaf(const Node& node) {
    std::vector<std::uint32_t> words(node.entries.size());
    BitWriter bits;
    std::ranges::transform(node.entries, words.begin(), &ValueTreeEntry::key);
    qzip::Compress(words, bits);
    std::ranges::transform(node.entries, words.begin(), &ValueTreeEntry::value);
    qzip::Compress(words, bits);
    bits.AlignTo(4);
    bytes_.Bytes(bits.bytes());
  }

  const std::uint32_t fanout_;
  const bool isPacked_;
  std::uint32_t nbrNodes_ = 0;
  ByteWriter bytes_;
};

}  // namespace

std::vector<std::byte> BuildColumnValueTree(std::span<const ValueTreeEntry> entries,
                                            std::uint32_t fanout, bool isPacked) {
  // Nodes point into the levels below, whose vectors stay where they are.
  std::vector<Level> levels;
  levels.push_back(BuildLevel(entries, fanout));
  while (levels.back().nodes.size() > 1) {
    const Level& below = levels.back();
    Level level = BuildLevel(below.separators, fanout);
    std::span<const Node> children = below.nodes;
    for (Node& node : level.nodes) {
      // This uses up the children exactly: n nodes below have n - 1 separators, of which m - 1 go
      // further up from m nodes here. That leaves n - m entries, and one more child for each node
      // makes n.
      node.children = children.first(node.entries.size() + 1);
      children = children.subspan(node.entries.size() + 1);
    }
    // May move the levels, which ends the life of the reference `below`. The spans stay valid,
    // because a moved vector keeps its buffer.
    levels.push_back(std::move(level));
  }
  Writer writer(fanout, isPacked);
  writer.Write(levels.back().nodes[0]);
  return writer.Finish();
}

}  // namespace tessal
