/*
 * Gathers the different cells of a column while rows arrive and turns them into one FMValue at the
 * end. A collecting column keeps each new non-empty cell; any other keeps the cell of its first
 * row until a later one differs, and then has no value for good. The lookups are needed only in
 * MakeValue, since cells stay plain ids until then.
 */
#include "tessal/result/fm_value_list_item.h"

#include <algorithm>
#include <utility>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

FMText FindText(const FMLookups& lookups, std::uint32_t id) {
  // Calling an empty std::function would throw, so a missing lookup counts as not found.
  return lookups.findText ? lookups.findText(id) : std::nullopt;
}

std::vector<FMText> FindTexts(const FMLookups& lookups, const std::vector<std::uint32_t>& ids) {
  std::vector<FMText> texts;
  for (const std::uint32_t id : ids) texts.push_back(FindText(lookups, id));
  return texts;
}

std::optional<std::uint64_t> FindId64(const FMLookups& lookups, std::uint32_t id) {
  return lookups.findId64 ? lookups.findId64(id) : std::nullopt;
}

}  // namespace

void FMValueListItem::AddRow(std::span<const std::uint32_t> cell) {
  if (Has(kFMCollects)) {
    if (cell.empty()) return;
    Cell copy(cell.begin(), cell.end());
    // The set tells whether the cell is new, the vector keeps the order of arrival.
    if (known_.insert(copy).second) cells_.push_back(std::move(copy));
    return;
  }
  // An empty cell is a value, too, from which others differ.
  const bool isFirst = !std::exchange(hasRows_, true);
  if (isFirst && !cell.empty()) {
    cells_.emplace_back(cell.begin(), cell.end());
  } else {
    CompareRow(cell);
  }
}

bool FMValueListItem::CompareRow(std::span<const std::uint32_t> cell) {
  // Once cleared, a value can't return: {5}, {6}, {5} ends with none.
  if (Has(kFMCollects) || cells_.empty()) return false;
  if (!std::ranges::equal(cells_.front(), cell)) cells_.clear();
  return !cells_.empty();
}

FMValue FMValueListItem::MakeValue(const FMLookups& lookups) const {
  if (cells_.empty()) return {};
  if (Has(kFMList))
    return cells_.size() == 1 ? MakeList(cells_.front(), lookups) : MakeLists(lookups);
  // front() is valid because empty cells are never stored.
  if (cells_.size() == 1) return MakeSingle(cells_.front().front(), lookups);
  Cell values;
  for (const Cell& cell : cells_) values.push_back(cell.front());
  return MakeList(values, lookups);
}

FMValue FMValueListItem::MakeSingle(std::uint32_t value, const FMLookups& lookups) const {
  if (Has(kFMNumber)) return value;
  if (Has(kFMId64)) return FindId64(lookups, value).value_or(kNoId64);
  return FindText(lookups, value);
}

FMValue FMValueListItem::MakeList(const Cell& values, const FMLookups& lookups) const {
  if (Has(kFMNumber)) return values;
  if (!Has(kFMId64)) return FindTexts(lookups, values);
  std::vector<std::uint64_t> ids;
  for (const std::uint32_t value : values) {
    if (const auto id = FindId64(lookups, value)) ids.push_back(*id);
  }
  return ids;
}

FMValue FMValueListItem::MakeLists(const FMLookups& lookups) const {
  if (Has(kFMNumber)) return cells_;
  if (Has(kFMId64)) throw NotSupportedError("result does not support list of 64-bit IDs");
  std::vector<std::vector<FMText>> lists;
  for (const Cell& cell : cells_) lists.push_back(FindTexts(lookups, cell));
  return lists;
}

}  // namespace tessal
