// Finds the rows of a column by their value, in a stored table.
//
// An indexer is a stream of its own, with these sections:
//
//   HEADER      u32 kind, u32 column, u32 tag
//   TREE        kinds 1 and 2: finds a number by a value (column_value_tree_builder.h)
//   ROWLISTS    kind 2: for each value u32 w and w words that name its rows (row_ranges.h)
//   RANGES      kind 3: u32 n, then n times u32 first value, u32 row; the first values ascend
//
// Kind 1 is for columns in which no value comes twice: the number in the tree is the row. For kind
// 2 it is where the value's list begins; the lists stand in the order in which the values first
// appear. A range of kind 3 reaches up to the next one, and all its values mean one row. The
// compiler writes no such indexer, but they are read.
#pragma once

#include <cstdint>
#include <memory>

#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/columns.h"
#include "tessal/tablectx/store/column_row_store.h"

namespace tessal {

class StoredIndexer : public IRowFinder {
 public:
  std::uint32_t GetColumn() const noexcept { return column_; }
  std::uint32_t GetTag() const noexcept { return tag_; }
  // What is taken off a value before it is searched.
  void SetValueOffset(std::uint32_t offset) noexcept { valueOffset_ = offset; }

 protected:
  std::uint32_t valueOffset() const noexcept { return valueOffset_; }

 private:
  friend std::unique_ptr<StoredIndexer> ReadIndexer(const BlockStreamReader&, std::uint32_t);

  std::uint32_t column_ = 0;
  std::uint32_t tag_ = 0;
  std::uint32_t valueOffset_ = 0;
};

// Opens an indexer of a table with `nbrRows` rows. Throws a DataError when it is damaged; so may
// its look-ups, since most of it is only read then.
std::unique_ptr<StoredIndexer> ReadIndexer(const BlockStreamReader& stream, std::uint32_t nbrRows);

// Write the indexer of a column. REQUIRES: it has values.
// Of rows with several values the first one knows nothing.
void WriteUniqueIndexer(const ColumnRowStore& rows, std::uint32_t column, bool isPacked,
                        BlockStreamWriter& to);
void WriteListIndexer(const ColumnRowStore& rows, std::uint32_t column, BlockStreamWriter& to);

}  // namespace tessal
