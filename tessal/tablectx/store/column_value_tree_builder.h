// Stores numbers by values, so that one can be found without reading them all.
//
// The section is a B-tree of nodes with at most f entries, all words little-endian:
//
//   header    u32 number of nodes, u32 f, u32 format (1 plain, 3 with packed leaves)
//   nodes     the root first, and each node before its children
//
//   leaf      u32 c, f * u32 key, f * u32 value        c entries; zeros behind them
//   inner     the same, then (f + 1) * u32 child       c + 1 children
//   packed    the keys, then the values (qzip.h), zeros up to the next whole word
//
// A child is named by its offset in the section, with bit 31 set when it is an inner node. Between
// child i and the next one, in order, stands entry i of the node itself. For 201 entries and f =
// 200 the root has one entry, and two leaves with 100 each.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tessal {

inline constexpr std::uint32_t kPlainValueTree = 1;
inline constexpr std::uint32_t kPackedValueTree = 3;
inline constexpr std::uint32_t kValueTreeHeaderSize = 12;
inline constexpr std::uint32_t kInnerNodeFlag = 0x80000000;

constexpr std::uint64_t LeafSize(std::uint32_t fanout) noexcept {
  return 8 * std::uint64_t{fanout} + 4;
}
constexpr std::uint64_t InnerNodeSize(std::uint32_t fanout) noexcept {
  return 12 * std::uint64_t{fanout} + 8;
}

struct ValueTreeEntry {
  std::uint32_t key;
  std::uint32_t value;
};

// The section for `entries`, which are sorted by key. REQUIRES: fanout > 1 or there is at most one
// entry. Throws a LimitError when the tree is too large for its offsets.
std::vector<std::byte> BuildColumnValueTree(std::span<const ValueTreeEntry> entries,
                                            std::uint32_t fanout, bool isPacked);

}  // namespace tessal
