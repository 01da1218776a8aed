#include "tablectx/store/merged_table_data.h"

#include <limits>

#include "platform/error.h"

namespace tessal {

void MergedTableData::AddPart(ITableStrings& part) {
  const std::uint64_t start = parts_.empty() ? 0 : std::uint64_t{GetNbrStrings()} + 1;
  if (start + part.GetNbrStrings() > std::numeric_limits<std::uint32_t>::max()) {
    throw LimitError("Too many texts in merged tables");
  }
  parts_.push_back({&part, static_cast<std::uint32_t>(start)});
}

std::uint32_t MergedTableData::GetPartOfId(std::uint32_t id) const noexcept {
  std::uint32_t part = 0;
  while (part + 1 < parts_.size() && id >= parts_[part + 1].start) ++part;
  return part;
}

std::uint32_t MergedTableData::GetNbrStrings() {
  return parts_.empty() ? 0 : parts_.back().start + parts_.back().strings->GetNbrStrings();
}

std::optional<std::uint32_t> MergedTableData::FindString(std::string_view text, TextKind kind) {
  for (const Part& part : parts_) {
    if (const auto id = part.strings->FindString(text, kind)) return part.start + *id;
  }
  return std::nullopt;
}

bool MergedTableData::FetchString(std::uint32_t id, std::string& to) {
  if (parts_.empty()) return false;
  const Part& part = parts_[GetPartOfId(id)];
  return part.strings->FetchString(id - part.start, to);
}

std::optional<std::uint32_t> MergedTableData::MapToGlobal(std::uint32_t part, std::uint32_t id,
                                                          TextKind kind) {
  if (part == 0) return id;
  if (!parts_[part].strings->FetchString(id, text_)) return std::nullopt;
  for (std::uint32_t earlier = 0; earlier < part; ++earlier) {
    const auto known = parts_[earlier].strings->FindString(text_, kind);
    if (known) return parts_[earlier].start + *known;
  }
  return parts_[part].start + id;
}

void MergedTableData::FindOccurrences(std::uint32_t id, TextKind kind,
                                      std::vector<TableOccurrence>& to) {
  to.clear();
  if (!FetchString(id, text_)) return;
  for (std::uint32_t part = 0; part < GetNbrParts(); ++part) {
    if (const auto known = parts_[part].strings->FindString(text_, kind)) {
      to.push_back({part, *known});
    }
  }
}

}  // namespace tessal
