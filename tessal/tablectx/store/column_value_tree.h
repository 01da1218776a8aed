// Finds a number by a value, in a stored tree that is read node by node.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "tessal/tablectx/store/stored_part.h"

namespace tessal {

// A B-tree. column_value_tree_builder.h tells how it is stored.
class ColumnValueTree {
 public:
  // Keeps the root in memory.
  explicit ColumnValueTree(const Ref<RandomReader>& section);

  // The number that was stored with `key`.
  std::optional<std::uint32_t> Search(std::uint32_t key);

 private:
  std::optional<std::uint32_t> SearchPackedLeaf(std::uint64_t offset, std::uint32_t key);

  StoredPart section_;
  StoredPart root_;
  std::uint32_t fanout_;
  bool hasOneNode_;
  bool isPacked_;
  std::vector<std::uint32_t> keys_;  // of a packed leaf
  std::vector<std::uint32_t> values_;
};

}  // namespace tessal
