#include "tessal/tablectx/table.h"

#include <algorithm>

namespace tessal {

Table::Table(const BlockStreamReader& stream, bool loadsStrings, IndexLoading mode)
    : strings_(stream, loadsStrings) {
  const SectionId sets = BINBLOCKTABLECONTEXT_SECTIONID_COLUMNSET;
  for (std::uint32_t i = 0; i < stream.NbrSections(sets); ++i) {
    columnSets_.push_back(std::make_unique<ColumnSet>(*stream.OpenSubStream(sets, i),
                                                      strings_.GetOtherStart(), mode));
  }
  main_ = FindColumnSet("main");
  if (main_ == nullptr) throw InternalError(0x8e6ccad5, "Table without rows");
  const auto words = stream.OpenSubStream(BINBLOCKTABLECONTEXT_SECTIONID_FUZZYSEARCH, 0);
  if (!words) {
    throw DataError("Buffer is missing section BINBLOCKTABLECONTEXT_SECTIONID_FUZZYSEARCH");
  }
  words->CheckType(BINBLOCKFUZZYSEARCHCONTEXT_TYPE, 0x10000, "Wrong Buffer Type");
  LoadDomains();
  NameColumns();
  words_ = std::make_unique<WordIndex>(*words, mode, GetNbrDomains() + main_->GetNbrEntries());
}

ColumnSet* Table::FindColumnSet(std::string_view name) const noexcept {
  const auto set = std::ranges::find_if(
      columnSets_, [&](const auto& candidate) { return candidate->GetName() == name; });
  return set == columnSets_.end() ? nullptr : set->get();
}

void Table::LoadDomains() {
  ColumnSet* const domains = FindColumnSet("domains");
  if (domains == nullptr || domains->GetNbrEntries() == 0) return;
  const auto column = main_->FindColumn("domain");
  IRowFinder* const finder = column ? main_->GetRowFinder(*column) : nullptr;
  if (finder == nullptr) throw InternalError(0x7de65137);
  TableRow row;
  RowRanges rows;
  for (std::uint32_t domain = 0; domains->FetchEntry(domain, row); ++domain) {
    if (row.NbrColumns() == 0 || row[0].size() != 1) throw InternalError(0x8fb6cb7b);
    finder->Lookup(row[0][0], rows);
    const RowRangeView blocks = rows.View();
    // Empty, or more than one block.
    if (rows.empty() || ++blocks.begin() != blocks.end()) throw InternalError(0x7de65139);
    const std::uint32_t first = (*blocks.begin()).first;
    if (!domainRows_.empty() && first <= domainRows_.back()) throw InternalError(0x7de6513a);
    domainValues_.push_back(row[0][0]);
    domainRows_.push_back(first);
  }
  domainRows_.push_back(main_->GetNbrEntries());
}

void Table::NameColumns() {
  for (std::uint32_t column = 0; column < main_->GetNbrColumns(); ++column) {
    keyWords_.push_back(strings_.FindString(main_->GetColumnName(column), TextKind::Speakable));
    if (keyWords_.back() && !columnsByKeyWord_.emplace(*keyWords_.back(), column).second) {
      throw InternalError(0x8288e59f);
    }
  }
}

std::optional<std::uint32_t> Table::FindColumn(std::uint32_t keyWord) const noexcept {
  const auto column = columnsByKeyWord_.find(keyWord);
  if (column == columnsByKeyWord_.end()) return std::nullopt;
  return column->second;
}

}  // namespace tessal
