// Several tables that answer as one.
//
// Rows and texts run on from one table to the next, and a text that several tables have counts as
// one (store/merged_table_data.h). Domains of the first table come before all rows in lists of
// words, as always; those of the others don't: only tables without hints at domains are merged.
// Whatever is asked, the answer is that of one table which was compiled from all rows.
#pragma once

#include <cstdint>
#include <memory>
#include <memory_resource>
#include <span>
#include <unordered_map>
#include <vector>

#include "tessal/tablectx/store/activation_indexer.h"
#include "tessal/tablectx/store/merged_table_data.h"
#include "tessal/tablectx/table.h"

namespace tessal {

class MergedTables {
 public:
  explicit MergedTables(std::shared_ptr<Table> first) { AddTable(std::move(first)); }
  // Columns keep a pointer to the texts.
  MergedTables(const MergedTables&) = delete;
  MergedTables& operator=(const MergedTables&) = delete;

  // All or nothing. REQUIRES: the main column sets of all tables have the same columns, and none is
  // NLU.
  void AddTable(std::shared_ptr<Table> table);
  // REQUIRES: there is one.
  void RemoveLastTable() noexcept;

  std::span<const std::shared_ptr<Table>> tables() const noexcept { return tables_; }
  MergedTableData& strings() noexcept { return strings_; }
  ActivationIndexer& main() noexcept { return main_; }

  // These are good until ResetCache().
  std::span<const WordGroup> GetWordGroups(std::uint32_t word);
  // Rows of one of the tables, as they count here.
  std::span<const std::uint32_t> ShiftRows(std::uint32_t table,
                                           std::span<const std::uint32_t> rows);
  std::span<const std::uint32_t> GetAllRows(std::uint32_t table);
  void ResetCache() noexcept;

  std::uint8_t GetWordLength(std::uint32_t word);

 private:
  // The lists of one table, from the first group that wasn't taken yet.
  struct Cursor {
    std::uint32_t table;
    std::span<const WordGroup> groups;
  };

  std::span<const WordGroup> MergeGroups(std::uint32_t word);
  // With the key that names the field in the first table.
  WordGroup GetNextGroup(const Cursor& cursor) const;
  std::span<const std::uint32_t> Store(std::span<const std::uint32_t> words);

  std::vector<std::shared_ptr<Table>> tables_;
  MergedTableData strings_;
  ActivationIndexer main_{strings_};
  std::vector<TableOccurrence> occurrences_;  // kept for its memory
  std::pmr::monotonic_buffer_resource storage_{std::pmr::new_delete_resource()};
  std::unordered_map<std::uint32_t, std::span<const WordGroup>> merged_;
};

}  // namespace tessal
