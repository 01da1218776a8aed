/*
 * Gathers what the rows of a table have in each column and which words were said for it, and makes
 * a list of slots from both. Slots of columns come first and share their index with the cells, so
 * an index below the number of cells means a column; slots made by key follow and are found again
 * through `keySlots_`. Finish moves the slots out, so it is the last call.
 */
#include "tessal/result/fm_interpretation.h"

#include <algorithm>

namespace tessal {

FMSlotBuilder::FMSlotBuilder(std::span<const FMColumn> columns, const FMLookups& lookups)
    : columns_(columns), lookups_(lookups) {
  for (const FMColumn& column : columns) {
    cells_.emplace_back(column.attributes);
    slots_.push_back({.name = column.name, .userId = {}, .value = {}, .items = {}});
  }
}

void FMSlotBuilder::AddRow(std::span<const std::span<const std::uint32_t>> cells) {
  for (std::size_t i = 0; i != cells_.size(); ++i) cells_[i].AddRow(cells[i]);
}

bool FMSlotBuilder::CompareRow(std::span<const std::span<const std::uint32_t>> cells) {
  bool hasValue = false;
  // The operator doesn't stop at the first true, so each cell gets to compare the row.
  for (std::size_t i = 0; i != cells_.size(); ++i) hasValue |= cells_[i].CompareRow(cells[i]);
  return hasValue;
}

std::size_t FMSlotBuilder::FindColumnSlot(std::uint32_t nameId) {
  const std::optional<std::string> name =
      lookups_.findText ? lookups_.findText(nameId) : std::nullopt;
  const auto found = name ? std::ranges::find(columns_, *name, &FMColumn::name) : columns_.end();
  if (found != columns_.end()) return static_cast<std::size_t>(found - columns_.begin());
  return FindOrAddSlot(nameId, name);
}

std::size_t FMSlotBuilder::FindOrAddSlot(std::uint32_t key, std::optional<std::string_view> name,
                                         CtxUserId userId) {
  const auto known =
      std::ranges::find(keySlots_, key, &std::pair<std::uint32_t, std::size_t>::first);
  // A known key keeps the name and the user id of its first call; those given now are ignored.
  if (known != keySlots_.end()) return known->second;

  FMSlot slot{.name = {}, .userId = userId, .value = {}, .items = {}};
  if (name) {
    slot.name = *name;
  } else if (lookups_.findText) {
    slot.name = lookups_.findText(key).value_or("");
  }
  slots_.push_back(std::move(slot));
  keySlots_.emplace_back(key, slots_.size() - 1);
  return slots_.size() - 1;
}

std::vector<FMSlot> FMSlotBuilder::Finish() && {
  std::vector<FMSlot> kept;
  for (std::size_t i = 0; i != slots_.size(); ++i) {
    FMSlot& slot = slots_[i];
    if (i < cells_.size()) {
      slot.value = cells_[i].MakeValue(lookups_);
      if (std::holds_alternative<std::monostate>(slot.value) && slot.items.empty()) continue;
    }
    kept.push_back(std::move(slot));
  }
  return kept;
}

}  // namespace tessal
