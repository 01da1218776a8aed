/*
 * Makes the texts of several parts look like one table by adding the start of a part to its ids.
 * Parts come and go at the end of the list only. FindInParts answers from a hash index when
 * IndexTexts has covered all parts, and otherwise asks them in order, while FetchString goes from
 * a merged id back to its part. Look-ups write to strings and maps that the object keeps, so they
 * must not overlap.
 */
#include "tessal/tablectx/store/merged_table_data.h"

#include <functional>
#include <limits>
#include <span>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::size_t kMaxWithoutIndex = 8;  // parts

}  // namespace

void MergedTableData::AddPart(ITableStrings& part) {
  // GetNbrStrings is the largest merged id, not a count of different texts. After a first part
  // with 10 texts the next starts at 11, and its id 1 becomes 12.
  const std::uint64_t start = parts_.empty() ? 0 : std::uint64_t{GetNbrStrings()} + 1;
  if (start + part.GetNbrStrings() > std::numeric_limits<std::uint32_t>::max()) {
    throw LimitError("Too many texts in merged tables");
  }
  parts_.push_back({.strings = &part, .start = static_cast<std::uint32_t>(start)});
}

void MergedTableData::RemoveLastPart() noexcept {
  parts_.pop_back();
  // The index knows nothing of a part that was added after it. Otherwise it may hold ids of the
  // removed part and is dropped whole, to be built again by the next IndexTexts.
  if (nbrIndexed_ <= parts_.size()) return;
  indexes_ = {};
  nbrIndexed_ = 0;
}

void MergedTableData::IndexTexts() {
  if (parts_.size() <= kMaxWithoutIndex) return;
  std::string text;
  // Goes on where the last call stopped. The parts are read in order, so the first id of a text
  // gets into the index first.
  for (; nbrIndexed_ != parts_.size(); ++nbrIndexed_) {
    const Part& part = parts_[nbrIndexed_];
    for (std::uint32_t id = 1; id <= part.strings->GetNbrStrings(); ++id) {
      if (!part.strings->FetchString(id, text)) continue;
      for (const TextKind kind : {TextKind::Speakable, TextKind::Other}) {
        // A text is entered only for a kind under which its part finds it with this very id.
        if (part.strings->FindString(text, kind) == id) AddToIndex(kind, text, part.start + id);
      }
    }
  }
}

void MergedTableData::AddToIndex(TextKind kind, std::string_view text, std::uint32_t id) {
  Index& index = indexes_[static_cast<std::size_t>(kind)];
  for (std::uint64_t key = std::hash<std::string_view>()(text);; ++key) {
    const auto [known, isNew] = index.emplace(key, id);
    // A second occurrence changes nothing, so the earlier id stays. If another text has the number
    // h, this one tries h + 1.
    if (isNew || IsText(known->second, text)) return;
  }
}

// With starts 0 and 11, id 10 is in part 0 and id 11 in part 1. Without parts it gives 0, so
// FetchString tests for that first.
std::uint32_t MergedTableData::GetPartOfId(std::uint32_t id) const noexcept {
  std::uint32_t part = 0;
  while (part + 1 < parts_.size() && id >= parts_[part + 1].start) ++part;
  return part;
}

std::uint32_t MergedTableData::GetNbrStrings() {
  return parts_.empty() ? 0 : parts_.back().start + parts_.back().strings->GetNbrStrings();
}

std::optional<std::uint32_t> MergedTableData::FindString(std::string_view text, TextKind kind) {
  return FindInParts(GetNbrParts(), text, kind);
}

std::optional<std::uint32_t> MergedTableData::FindInParts(std::uint32_t nbrParts,
                                                          std::string_view text, TextKind kind) {
  // The index covers all parts, even if fewer were asked for. That suits MapToGlobal, whose text
  // is in `part` itself, so that its first place isn't behind it.
  if (nbrIndexed_ == parts_.size()) {
    const Index& index = indexes_[static_cast<std::size_t>(kind)];
    for (std::uint64_t key = std::hash<std::string_view>()(text);; ++key) {
      const auto found = index.find(key);
      // Entries are never removed singly, so a free number ends the chain that AddToIndex made.
      if (found == index.end()) return std::nullopt;
      if (IsText(found->second, text)) return found->second;
    }
  }
  for (const Part& part : std::span(parts_).first(nbrParts)) {
    if (const auto id = part.strings->FindString(text, kind)) return part.start + *id;
  }
  return std::nullopt;
}

// Reads into known_ and not text_, because `text` may be a view of text_.
bool MergedTableData::IsText(std::uint32_t id, std::string_view text) {
  return FetchString(id, known_) && known_ == text;
}

bool MergedTableData::FetchString(std::uint32_t id, std::string& to) {
  if (parts_.empty()) return false;
  const Part& part = parts_[GetPartOfId(id)];
  return part.strings->FetchString(id - part.start, to);
}

std::optional<std::uint32_t> MergedTableData::MapToGlobal(std::uint32_t part, std::uint32_t id,
                                                          TextKind kind) {
  if (part == 0) return id;
  auto& known = parts_[part].globalIds[static_cast<std::size_t>(kind)];
  if (const auto found = known.find(id); found != known.end()) return found->second;
  if (!parts_[part].strings->FetchString(id, text_)) return std::nullopt;
  const std::uint32_t globalId = FindInParts(part, text_, kind).value_or(parts_[part].start + id);
  // Stays right while the part exists, as the parts before it can't change places or go away
  // sooner.
  known.emplace(id, globalId);
  return globalId;
}

void MergedTableData::FindOccurrences(std::uint32_t id, TextKind kind,
                                      std::vector<TableOccurrence>& to) {
  to.clear();
  if (!FetchString(id, text_)) return;
  for (std::uint32_t part = 0; part < GetNbrParts(); ++part) {
    // Asks each part, since the index has only the first place of a text.
    if (const auto known = parts_[part].strings->FindString(text_, kind)) {
      to.push_back({part, *known});
    }
  }
}

}  // namespace tessal
