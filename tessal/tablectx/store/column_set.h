// One stored table.
//
// A table is a stream of its own, with these sections:
//
//   NAME          the table's name and a NUL
//   ATTRIBUTES    u32 n, n * u32 attributes (columns.h)
//   COLUMNNAMES   n names, each with its NUL
//   COLUMNINDEX   the rows: column_row_reader.h or packed_rows.h
//   INDEXER       for each column by whose values rows can be found: column_indexers.h
//
// Where a table context has a second string table, ids of that are stored as they count there. The
// set adds the start of that table to what it hands out.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/columns.h"
#include "tessal/tablectx/store/column_indexers.h"
#include "tessal/tablectx/store/stored_rows.h"

namespace tessal {

inline constexpr StreamType BINBLOCKCOLUMNSET_TYPE = 0x6a38c684;
inline constexpr StreamVersion kColumnSetVersion = 0x10002;

inline constexpr SectionId BINBLOCKCOLUMNSET_SECTIONID_NAME = 0x73e48751;
inline constexpr SectionId BINBLOCKCOLUMNSET_SECTIONID_ATTRIBUTES = 0x74330e16;
inline constexpr SectionId BINBLOCKCOLUMNSET_SECTIONID_COLUMNNAMES = 0x74330ead;
inline constexpr SectionId BINBLOCKCOLUMNSET_SECTIONID_COLUMNINDEX = 0x74330f42;
inline constexpr SectionId BINBLOCKCOLUMNSET_SECTIONID_INDEXER = 0x74330fe8;
// Of each of these sections.
inline constexpr StreamVersion kColumnSetSectionVersion = 0x10000;

class ColumnSet final : public IColumnSet {
 public:
  // `valueOffset` is the start of the second string table, 0 without one.
  ColumnSet(const BlockStreamReader& stream, std::uint32_t valueOffset, IndexLoading mode);

  const std::string& GetName() const override { return name_; }
  std::uint32_t GetNbrColumns() const override {
    return static_cast<std::uint32_t>(columns_.size());
  }
  const std::string& GetColumnName(std::uint32_t column) const override {
    return columns_[column].name;
  }
  std::uint32_t GetColumnAttributes(std::uint32_t column) const override {
    return columns_[column].attributes;
  }
  std::uint32_t GetNbrEntries() const override { return rows_->GetNbrEntries(); }
  bool FetchEntry(std::uint32_t row, TableRow& to) override;
  IRowFinder* GetRowFinder(std::uint32_t column, std::uint32_t tag = kIndexerTag) override;

 private:
  void LoadColumns(const BlockStreamReader& stream);

  std::string name_;
  std::vector<ColumnDefinition> columns_;
  std::vector<std::uint32_t> offsetColumns_;  // to whose values valueOffset_ is added
  std::uint32_t valueOffset_;
  std::unique_ptr<IStoredRows> rows_;
  std::vector<std::unique_ptr<StoredIndexer>> indexers_;
};

}  // namespace tessal
