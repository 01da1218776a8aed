/*
 * Joins several column sets into one run of rows, each part starting where the one before it
 * ended. A row number leads to its part, the part fetches the row by its own number, and the text
 * ids in it are then replaced by those of the merged table data. Without parts there are no rows,
 * no columns and an empty name.
 */
#include "tessal/tablectx/store/activation_indexer.h"

#include "tessal/platform/error.h"

namespace tessal {

bool ActivationIndexer::IsCompatible(const IColumnSet& set, std::uint32_t ignoredAttributes) const {
  if (parts_.empty()) return true;
  const IColumnSet& first = GetPart(0);
  if (set.GetName() != first.GetName() || set.GetNbrColumns() != first.GetNbrColumns()) {
    return false;
  }
  for (std::uint32_t column = 0; column < set.GetNbrColumns(); ++column) {
    const std::uint32_t difference =
        set.GetColumnAttributes(column) ^ first.GetColumnAttributes(column);
    if (set.GetColumnName(column) != first.GetColumnName(column) ||
        (difference & ~ignoredAttributes) != 0) {
      return false;
    }
  }
  return true;
}

void ActivationIndexer::AddPart(IColumnSet& set, std::uint32_t ignoredAttributes) {
  if (!IsCompatible(set, ignoredAttributes)) throw InternalError(0x94a9e512);
  const std::uint32_t start = GetNbrEntries();
  // Added in 64 bits, since a 32-bit sum could wrap around and pass the check.
  if (std::uint64_t{start} + set.GetNbrEntries() > kMaxRow) {
    throw LimitError("Too many rows in merged tables");
  }
  parts_.push_back({&set, start});
}

std::uint32_t ActivationIndexer::GetPartOfEntry(std::uint32_t row) const noexcept {
  // Looks for the last part that starts at or before the row, which passes over empty parts: with
  // starts 0, 3 and 3, row 3 is in part 2.
  std::uint32_t part = 0;
  while (part + 1 < parts_.size() && row >= parts_[part + 1].start) ++part;
  return part;
}

const std::string& ActivationIndexer::GetName() const {
  static const std::string kNone;
  return parts_.empty() ? kNone : GetPart(0).GetName();
}

std::uint32_t ActivationIndexer::GetNbrColumns() const {
  return parts_.empty() ? 0 : GetPart(0).GetNbrColumns();
}

// Needs at least one part, unlike GetNbrColumns(), which answers 0 without any.
const std::string& ActivationIndexer::GetColumnName(std::uint32_t column) const {
  return GetPart(0).GetColumnName(column);
}

std::uint32_t ActivationIndexer::GetColumnAttributes(std::uint32_t column) const {
  return GetPart(0).GetColumnAttributes(column);
}

std::uint32_t ActivationIndexer::GetNbrEntries() const {
  return parts_.empty() ? 0 : parts_.back().start + parts_.back().set->GetNbrEntries();
}

bool ActivationIndexer::FetchEntry(std::uint32_t row, TableRow& to) {
  if (row >= GetNbrEntries()) return false;
  const std::uint32_t part = GetPartOfEntry(row);
  IColumnSet& set = GetPart(part);
  if (!set.FetchEntry(row - GetPartStart(part), to)) return false;
  for (std::uint32_t column = 0; column < set.GetNbrColumns(); ++column) {
    // The part itself is asked, since its attributes may differ from those of the first part.
    const std::uint32_t attributes = set.GetColumnAttributes(column);
    if (!HoldsTexts(attributes)) continue;
    for (std::uint32_t& value : to.Edit(column)) {
      const auto id = strings_.MapToGlobal(part, value, TextKindOf(attributes));
      // When this throws, `to` already holds the row, perhaps with some of its ids replaced and
      // others not.
      if (!id) throw InternalError(0xb9e5be63);
      value = *id;
    }
  }
  return true;
}

IRowFinder* ActivationIndexer::GetRowFinder(std::uint32_t, std::uint32_t) {
  throw NotSupportedError("");
}

}  // namespace tessal
