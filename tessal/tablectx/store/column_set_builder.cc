/*
 * Gathers the rows of a table, turns their text ids into final ones, reports what is odd about the
 * columns, and writes everything as sections of one stream. CheckColumns edits the gathered values
 * in place, so it must run before Write, and a second run would renumber ids that are final
 * already. Both ask WantsIndexer and HasData, so the columns named as having no data are just
 * those for which Write leaves out a wanted indexer.
 */
#include "tessal/tablectx/store/column_set_builder.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/bytes.h"
#include "tessal/tablectx/store/column_indexers.h"
#include "tessal/tablectx/store/column_row_reader.h"
#include "tessal/tablectx/store/column_set.h"
#include "tessal/tablectx/store/packed_row_writer.h"

namespace tessal {
namespace {

// Hosts get no longer texts.
constexpr std::size_t kMaxMessage = 255;

constexpr StreamType kIndexerType = BINBLOCKCOLUMNSET_SECTIONID_INDEXER;

}  // namespace

void ColumnSetBuilder::SetColumns(std::vector<ColumnDefinition> columns,
                                  std::vector<std::uint32_t> indexFlags) {
  columns_ = std::move(columns);
  indexFlags_ = std::move(indexFlags);
  // Starts with an empty store: rows that were added before are gone.
  rows_ = ColumnRowStore(static_cast<std::uint32_t>(columns_.size()));
}

bool ColumnSetBuilder::AddRow(const TableRow& row) {
  for (std::uint32_t column = 0; column < columns_.size(); ++column) {
    const bool isArray = (columns_[column].attributes & ZR_FUZZYMATCHCTXCPL_COLUMN_ARRAY) != 0;
    // All columns are checked before the row is stored, so a refused row leaves no trace. An empty
    // cell passes in either kind of column.
    if (row[column].size() > (isArray ? ColumnRowStore::kMaxValues : 1)) return false;
  }
  rows_.AddRow(row);
  return true;
}

bool ColumnSetBuilder::WantsIndexer(std::uint32_t column, std::uint32_t kind) const noexcept {
  // Without the mask, kCheckUnique would spoil the comparison below: 0x11 must still mean a unique
  // indexer. With 0x03 only the list indexer is wanted.
  const std::uint32_t flags = indexFlags_[column] & (kUniqueIndexer | kListIndexer);
  return kind == kListIndexer ? (flags & kListIndexer) != 0 : flags == kUniqueIndexer;
}

bool ColumnSetBuilder::HasData(std::uint32_t column, std::uint32_t kind) const noexcept {
  // A row with several values has no place in an index of unique ones.
  return std::ranges::any_of(rows_.GetCounts(column), [kind](std::uint8_t count) {
    return kind == kListIndexer ? count != 0 : count == 1;
  });
}

void ColumnSetBuilder::CheckColumns(std::span<const std::span<const std::uint32_t>> renumberings) {
  for (const std::uint32_t kind : {kUniqueIndexer, kListIndexer}) {
    for (std::uint32_t column = 0; column < columns_.size(); ++column) {
      if (!WantsIndexer(column, kind) || HasData(column, kind)) continue;
      Say((kind == kUniqueIndexer ? "WARNING:column '" : "Column '") + columns_[column].name +
          "' will not be activatable because it has no data");
    }
  }
  if (renumberings.empty()) return;
  for (std::uint32_t column = 0; column < columns_.size(); ++column) {
    const std::uint32_t attributes = columns_[column].attributes;
    if (!HoldsTexts(attributes)) continue;
    // With a single string table, front and back are the same one, and both kinds of text go
    // through it.
    const std::span renumbering =
        TextKindOf(attributes) == TextKind::Speakable ? renumberings.front() : renumberings.back();
    for (std::uint32_t& value : rows_.EditValues(column)) {
      // An id past the end of the table stays as it is.
      if (value < renumbering.size()) value = renumbering[value];
    }
  }
  // Comes after the renumbering, so that final ids are compared.
  if (checksUniqueness_) CheckUniqueness();
}

// Stops at the first thing that is wrong.
void ColumnSetBuilder::CheckUniqueness() const {
  for (std::uint32_t column = 0; column < columns_.size(); ++column) {
    if ((indexFlags_[column] & kCheckUnique) == 0) continue;
    if (std::ranges::any_of(rows_.GetCounts(column), [](auto count) { return count > 1; })) {
      Say("Column uniqueness cannot be checked if the column contains sequences.");
      return;
    }
    // Sorts a copy, since the order of the stored values ties them to their rows. Equal values
    // then stand side by side: 3, 4, 3 becomes 3, 3, 4. Rows without a value add nothing here.
    std::vector<std::uint32_t> values(rows_.GetValues(column).begin(),
                                      rows_.GetValues(column).end());
    std::ranges::sort(values);
    if (std::ranges::adjacent_find(values) != values.end()) {
      Say("Column is not unique.");
      return;
    }
  }
}

void ColumnSetBuilder::Say(std::string text) const {
  if (!onMessage_) return;
  // Only ever shortens the text, and counts bytes, not characters.
  text.resize(std::min(text.size(), kMaxMessage));
  onMessage_(text);
}

void ColumnSetBuilder::Write(BlockStreamWriter& to, bool isPacked) const {
  if (!to.IsTypeSet()) to.SetStreamType(BINBLOCKCOLUMNSET_TYPE, kColumnSetVersion);
  ByteWriter attributes;
  ByteWriter names;
  attributes.U32(static_cast<std::uint32_t>(columns_.size()));
  for (const ColumnDefinition& column : columns_) {
    attributes.U32(column.attributes);
    // The extra byte is the NUL that c_str() ends with. Names are stored without lengths, so
    // ReadText needs it to tell where the next one begins.
    names.Bytes(AsBytes(column.name.c_str(), column.name.size() + 1));
  }
  constexpr StreamVersion kVersion = kColumnSetSectionVersion;
  to.WriteSection(BINBLOCKCOLUMNSET_SECTIONID_NAME, kVersion,
                  AsBytes(name_.c_str(), name_.size() + 1));
  to.WriteSection(BINBLOCKCOLUMNSET_SECTIONID_ATTRIBUTES, kVersion, attributes.bytes());
  to.WriteSection(BINBLOCKCOLUMNSET_SECTIONID_COLUMNNAMES, kVersion, names.bytes());

  to.BeginSection(BINBLOCKCOLUMNSET_SECTIONID_COLUMNINDEX, kVersion);
  if (isPacked && CanPackRows(rows_)) {
    WritePackedRows(rows_, columns_, to);
  } else {
    WriteSimpleRows(rows_, to);
  }
  to.EndSection();

  // All unique indexers come before the list indexers, whatever the order of their columns.
  for (const std::uint32_t kind : {kUniqueIndexer, kListIndexer}) {
    for (std::uint32_t column = 0; column < columns_.size(); ++column) {
      if (!WantsIndexer(column, kind) || !HasData(column, kind)) continue;
      BlockStreamWriter indexer(to.BeginSubStream(BINBLOCKCOLUMNSET_SECTIONID_INDEXER, kVersion),
                                std::pmr::get_default_resource(), kIndexerType, kVersion);
      if (kind == kUniqueIndexer) {
        // Follows what the caller asked for, even where the rows themselves fell back to the
        // simple form.
        WriteUniqueIndexer(rows_, column, isPacked, indexer);
      } else {
        WriteListIndexer(rows_, column, indexer);
      }
      // The indexer is a stream inside the open section, so it has to be finished before the
      // section ends.
      indexer.Close();
      to.EndSection();
    }
  }
}

}  // namespace tessal
