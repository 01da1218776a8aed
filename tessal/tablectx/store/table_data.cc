/*
 * Joins one or more string tables into a single range of ids. Opening reads the starts, then each
 * table in turn, and refuses ranges that overlap or leave 32 bits. Lookups translate between the
 * shared ids and those of a table by its start, and WriteTableData writes the sections that the
 * constructor reads.
 */
#include "tessal/tablectx/store/table_data.h"

#include <array>
#include <limits>
#include <span>
#include <utility>

#include "tessal/fst/stored_reader.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr StreamVersion kTableVersion = 0x20000;
constexpr char kDamaged[] = "Damaged string tables";

std::vector<std::uint32_t> ReadStarts(const BlockStreamReader& stream) {
  const auto info = stream.FetchSection(BINBLOCKTABLECONTEXT_SECTIONID_TABLEINFO, 0, kTableVersion);
  // Without the section there is a single table, whose ids are not shifted.
  if (!info) return {0};
  ByteReader reader(info->bytes(), kDamaged);
  std::vector<std::uint32_t> starts;
  reader.ReadArray<std::uint32_t>(reader.U32(), starts);
  reader.Check(!starts.empty() && starts[0] == 0);
  return starts;
}

Ref<RandomReader> OpenTablePart(const BlockStreamReader& stream, std::uint32_t part,
                                bool isLoaded) {
  if (isLoaded) {
    auto section = stream.FetchSection(BINBLOCKTABLECONTEXT_SECTIONID_TABLE, part, kTableVersion);
    if (section) return fst::MakeBufferReader(std::move(*section));
  } else if (auto section = stream.OpenRandomReader(BINBLOCKTABLECONTEXT_SECTIONID_TABLE, part,
                                                    kTableVersion)) {
    return section;
  }
  throw DataError(kDamaged);
}

}  // namespace

TableData::TableData(const BlockStreamReader& stream, bool isLoaded) {
  // There is at least one start, so parts_ never ends up empty and back() is valid in
  // GetNbrStrings().
  for (const std::uint32_t start : ReadStarts(stream)) {
    // Otherwise two texts would have one id.
    const bool isFree = parts_.empty() || start > GetNbrStrings();
    // GetNbrParts() is still the number of parts before this one, and so its index.
    Part part{TableFstIndex(OpenTablePart(stream, GetNbrParts(), isLoaded)), start};
    if (!isFree ||
        part.strings.GetNbrStrings() > std::numeric_limits<std::uint32_t>::max() - start) {
      throw DataError(kDamaged);
    }
    parts_.push_back(std::move(part));
  }
}

// The highest id rather than a count: with 5 and 3 texts and starts 0 and 6 it is 6 + 3 = 9,
// though id 6 has no text.
std::uint32_t TableData::GetNbrStrings() {
  return parts_.back().start + parts_.back().strings.GetNbrStrings();
}

std::optional<std::uint32_t> TableData::FindString(std::string_view text, TextKind kind) {
  std::span<Part> parts = parts_;
  // With several tables the kind decides where to look, so a text that lies only in the other
  // group is not found.
  if (parts.size() > 1) parts = kind == TextKind::Speakable ? parts.first(1) : parts.subspan(1);
  for (Part& part : parts) {
    if (const auto id = part.strings.FindString(text)) return part.start + *id;
  }
  return std::nullopt;
}

bool TableData::FetchString(std::uint32_t id, std::string& to) {
  // Ends at the last part that starts at or before the id. With starts 0 and 6, id 7 is text 1 of
  // the second part, and id 6 becomes 0, which no table has.
  std::uint32_t part = 0;
  while (part + 1 < GetNbrParts() && id >= GetPartStart(part + 1)) ++part;
  return parts_[part].strings.FetchString(id - GetPartStart(part), to);
}

void WriteTableData(const TableStringBuilder& first, const TableStringBuilder* others,
                    BlockStreamWriter& to) {
  if (others != nullptr) {
    // The number of tables, then their starts: 5 texts in the first one give 2, 0, 6.
    const std::array<std::uint32_t, 3> info{2, 0, first.GetNbrStrings() + 1};
    to.WriteSection(BINBLOCKTABLECONTEXT_SECTIONID_TABLEINFO, kTableVersion,
                    std::as_bytes(std::span(info)));
  }
  to.WriteSection(BINBLOCKTABLECONTEXT_SECTIONID_TABLE, kTableVersion, first.GetBuffer());
  if (others != nullptr) {
    to.WriteSection(BINBLOCKTABLECONTEXT_SECTIONID_TABLE, kTableVersion, others->GetBuffer());
  }
}

}  // namespace tessal
