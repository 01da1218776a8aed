/*
 * Answers for several tables by merging their word lists on demand. A word of the merged texts is
 * traced to its ids in the tables, the groups found there are merged like sorted lists, and their
 * rows are moved behind those of earlier tables. Results lie in one arena and are remembered by
 * word until ResetCache(). Adding or removing a table calls it, since the results hold for one set
 * of tables only. Texts, columns and `tables_` grow and shrink together, so that a part number is
 * also an index into `tables_`.
 */
#include "tessal/tablectx/merged_tables.h"

#include <algorithm>
#include <tuple>

#include "tessal/tablectx/row_ranges.h"

namespace tessal {
namespace {

// The order of groups in an index; those of long values come last.
auto OrderOf(const WordGroup& group) noexcept {
  return std::tuple(group.keyWord, GroupKey::IsLongValue(group.key), group.length, group.position);
}

}  // namespace

void MergedTables::AddTable(std::shared_ptr<Table> table) {
  // With the room reserved, push_back() below can't throw, so nothing can fail once both parts are
  // in.
  tables_.reserve(tables_.size() + 1);
  strings_.AddPart(table->strings());
  try {
    main_.AddPart(table->main(), ZR_FUZZYMATCHCTXCPL_COLUMN_ACTIVATABLE);
  } catch (...) {
    // The texts went in before the columns, so they are taken out again when the columns fail.
    strings_.RemoveLastPart();
    throw;
  }
  tables_.push_back(std::move(table));
  ResetCache();
}

void MergedTables::RemoveLastTable() noexcept {
  // Comes first, while `tables_` still holds the last table, so that its word cache is reset, too.
  ResetCache();
  tables_.pop_back();
  main_.RemoveLastPart();
  strings_.RemoveLastPart();
}

void MergedTables::ResetCache() noexcept {
  for (const std::shared_ptr<Table>& table : tables_) table->words().ResetCache();
  // The spans in `merged_` point into `storage_`, which is freed as a whole, so both must go
  // together.
  merged_.clear();
  storage_.release();
}

std::uint8_t MergedTables::GetWordLength(std::uint32_t word) {
  std::uint8_t length = 0;
  strings_.FindOccurrences(word, TextKind::Speakable, occurrences_);
  for (const TableOccurrence& place : occurrences_) {
    length = std::max(length, tables_[place.part]->words().GetWordLength(place.id));
  }
  return length;
}

std::span<const std::uint32_t> MergedTables::Store(std::span<const std::uint32_t> words) {
  if (words.empty()) return {};
  auto* const stored =
      static_cast<std::uint32_t*>(storage_.allocate(words.size_bytes(), alignof(std::uint32_t)));
  std::ranges::copy(words, stored);
  return {stored, words.size()};
}

std::span<const std::uint32_t> MergedTables::ShiftRows(std::uint32_t table,
                                                       std::span<const std::uint32_t> rows) {
  const std::uint32_t start = main_.GetPartStart(table);
  // Nothing to move: the caller's own span goes back, not a copy in `storage_`.
  if (start == 0) return rows;
  std::vector<std::uint32_t> shifted(rows.begin(), rows.end());
  // Range marks survive the addition: moved by 100, {3 | kRangeStart, 5} becomes {103 |
  // kRangeStart, 105}.
  tessal::ShiftRows(shifted, start);
  return Store(shifted);
}

std::span<const std::uint32_t> MergedTables::GetAllRows(std::uint32_t table) {
  const std::uint32_t nbrRows = tables_[table]->main().GetNbrEntries();
  // Without rows, the last one computed below would lie before the first.
  if (nbrRows == 0) return {};
  const std::uint32_t first = main_.GetPartStart(table);
  const std::uint32_t rows[] = {first | kRangeStart, first + nbrRows - 1};
  return Store(rows);
}

std::span<const WordGroup> MergedTables::GetWordGroups(std::uint32_t word) {
  const auto known = merged_.find(word);
  if (known != merged_.end()) return known->second;
  const std::span<const WordGroup> groups = MergeGroups(word);
  // Empty results are remembered, too, so a word without groups is merged only once.
  merged_.emplace(word, groups);
  return groups;
}

WordGroup MergedTables::GetNextGroup(const Cursor& cursor) const {
  WordGroup group = cursor.groups.front();
  // Each table names a field by its own word id, so the way leads over the column to the first
  // table's key word. Without one, the group stays as it is.
  const auto column = tables_[cursor.table]->FindColumn(group.keyWord);
  const auto keyWord = column ? tables_[0]->GetKeyWord(*column) : std::nullopt;
  if (keyWord) {
    group.key += *keyWord - group.keyWord;
    group.keyWord = *keyWord;
  }
  return group;
}

std::span<const WordGroup> MergedTables::MergeGroups(std::uint32_t word) {
  std::vector<Cursor> cursors;
  strings_.FindOccurrences(word, TextKind::Speakable, occurrences_);
  for (const TableOccurrence& place : occurrences_) {
    const auto groups = tables_[place.part]->words().GetGroups(place.id);
    if (!groups.empty()) cursors.push_back({place.part, groups});
  }
  std::vector<WordGroup> merged;
  RowRanges entries;
  // Each round takes the smallest group at the front of the cursors and joins all fronts that are
  // equal to it. A cursor moves by one group only, so an equal one behind it in the same table
  // waits for the next round.
  while (!cursors.empty()) {
    WordGroup next = GetNextGroup(cursors.front());
    for (const Cursor& cursor : cursors) {
      const WordGroup group = GetNextGroup(cursor);
      if (OrderOf(group) < OrderOf(next)) next = group;
    }
    entries.Clear();
    for (Cursor& cursor : cursors) {
      if (OrderOf(GetNextGroup(cursor)) != OrderOf(next)) continue;
      // Entries of a table begin with its domains, of which only those of the first table stay.
      const std::uint32_t nbrDomains =
          cursor.table == 0 ? 0 : tables_[cursor.table]->GetNbrDomains();
      const std::uint32_t start =
          cursor.table == 0 ? 0 : tables_[0]->GetNbrDomains() + main_.GetPartStart(cursor.table);
      // With 2 domains and 100 rows in the first table and 1 domain in the second, `start` is 102
      // there, and entry 4, its row 3, becomes 4 - 1 + 102 = 105. Append() needs ascending
      // entries, so cursors must stand in the order of their tables.
      for (const RowRange range : RowRangeView(cursor.groups.front().entries)) {
        if (range.first < nbrDomains) continue;
        entries.Append(RowRange{range.first - nbrDomains + start, range.last - nbrDomains + start});
      }
      cursor.groups = cursor.groups.subspan(1);
    }
    // Append() also joins rows across the seam of two tables; ranges of two become single rows
    // again, as in an index. The copy is needed because `entries` is used again in the next round.
    entries.SplitPairs();
    next.entries = Store(entries.words());
    merged.push_back(next);
    std::erase_if(cursors, [](const Cursor& cursor) { return cursor.groups.empty(); });
  }
  if (merged.empty()) return {};
  auto* const stored = static_cast<WordGroup*>(
      storage_.allocate(merged.size() * sizeof(WordGroup), alignof(WordGroup)));
  std::ranges::copy(merged, stored);
  return {stored, merged.size()};
}

}  // namespace tessal
