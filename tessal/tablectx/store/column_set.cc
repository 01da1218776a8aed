/*
 * Opens a stored table and hands out its rows and row finders. The constructor loads the columns
 * first: their number is needed to open the rows, and offsetColumns_ decides which indexers get
 * the value offset. FetchEntry adds the same offset to the values of those columns, so that a
 * fetched id can be looked up as it is.
 */
#include "tessal/tablectx/store/column_set.h"

#include <algorithm>
#include <string_view>

#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/tablectx/store/stored_part.h"

namespace tessal {
namespace {

constexpr std::uint32_t kAllAttributes = 127;

Buffer FetchSection(const BlockStreamReader& stream, SectionId id) {
  auto section = stream.FetchSection(id, 0, kColumnSetSectionVersion);
  CheckTable(section.has_value());
  return std::move(*section);
}

// Reads a text up to its NUL.
std::string ReadText(ByteReader& reader) {
  std::string text;
  while (const char c = static_cast<char>(reader.U8())) text.push_back(c);
  return text;
}

}  // namespace

ColumnSet::ColumnSet(const BlockStreamReader& stream, std::uint32_t valueOffset, IndexLoading mode)
    : valueOffset_(valueOffset) {
  LoadColumns(stream);
  const auto index =
      stream.OpenRandomReader(BINBLOCKCOLUMNSET_SECTIONID_COLUMNINDEX, 0, kColumnSetSectionVersion);
  CheckTable(index != nullptr);
  rows_ = OpenStoredRows(index, GetNbrColumns(), mode);

  for (std::uint32_t i = 0; i < stream.NbrSections(BINBLOCKCOLUMNSET_SECTIONID_INDEXER); ++i) {
    const auto section = stream.OpenSubStream(BINBLOCKCOLUMNSET_SECTIONID_INDEXER, i);
    // Needs rows_ to be open already, since the number of rows comes from there.
    indexers_.push_back(ReadIndexer(*section, GetNbrEntries()));
    // Callers look up the shifted ids that FetchEntry hands out, so the indexer of such a column
    // is told the shift.
    if (std::ranges::find(offsetColumns_, indexers_[i]->GetColumn()) != offsetColumns_.end()) {
      indexers_[i]->SetValueOffset(valueOffset);
    }
  }
}

void ColumnSet::LoadColumns(const BlockStreamReader& stream) {
  const Buffer name = FetchSection(stream, BINBLOCKCOLUMNSET_SECTIONID_NAME);
  ByteReader nameReader(name.bytes(), kDamagedTable);
  name_ = ReadText(nameReader);

  const Buffer attributes = FetchSection(stream, BINBLOCKCOLUMNSET_SECTIONID_ATTRIBUTES);
  const Buffer names = FetchSection(stream, BINBLOCKCOLUMNSET_SECTIONID_COLUMNNAMES);
  ByteReader attributeReader(attributes.bytes(), kDamagedTable);
  ByteReader nameListReader(names.bytes(), kDamagedTable);
  const std::uint32_t nbrColumns = attributeReader.U32();
  for (std::uint32_t column = 0; column < nbrColumns; ++column) {
    const std::uint32_t bits = attributeReader.U32();
    // 127 has all seven low bits set, so a larger number has a bit above them: 127 passes, 128
    // throws.
    if (bits > kAllAttributes) throw DataError("Unexpected column attribute");
    columns_.push_back({ReadText(nameListReader), bits});
    // Integers and texts of another kind are handed out as stored.
    if (HoldsTexts(bits) && TextKindOf(bits) == TextKind::Other) offsetColumns_.push_back(column);
  }
}

bool ColumnSet::FetchEntry(std::uint32_t row, TableRow& to) {
  if (!rows_->FetchEntry(row, to)) return false;
  if (valueOffset_ == 0) return true;
  for (const std::uint32_t column : offsetColumns_) {
    // With an offset of 100 a stored 5 becomes 105.
    for (std::uint32_t& value : to.Edit(column)) value += valueOffset_;
  }
  return true;
}

IRowFinder* ColumnSet::GetRowFinder(std::uint32_t column, std::uint32_t tag) {
  // Column and tag must both match, and the first match wins. The finder still belongs to the set.
  const auto found = std::ranges::find_if(indexers_, [&](const auto& indexer) {
    return indexer->GetColumn() == column && indexer->GetTag() == tag;
  });
  return found == indexers_.end() ? nullptr : found->get();
}

}  // namespace tessal
