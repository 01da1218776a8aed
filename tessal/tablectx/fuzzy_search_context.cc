#include "tessal/tablectx/fuzzy_search_context.h"

#include <algorithm>
#include <tuple>

#include "tessal/tablectx/fuzzy_search_params.h"

namespace tessal {

FuzzySearchContext::FuzzySearchContext(Ref<AcMod> model, const BlockStreamReader& stream,
                                       ICtx& parent, std::shared_ptr<Table> table,
                                       bool hasCompiledTree)
    : Context(std::move(model), WordStrings()),
      parent_(&parent),
      table_(std::move(table)),
      hasCompiledTree_(hasCompiledTree),
      domainColumn_(table_->main().FindColumn("domain")) {
  AddFuzzySearchParams(params_, true);
  LoadParams(stream);
}

void* FuzzySearchContext::QueryInterfaceById(InterfaceId id) {
  if (id == IFuzzySearchCtx::kInterfaceId) return static_cast<IFuzzySearchCtx*>(this);
  return Context::QueryInterfaceById(id);
}

void FuzzySearchContext::AddTable(std::shared_ptr<Table> table) {
  if (merged_) {
    // Whoever has borrowed their rows and texts finds those of the new table there, too.
    merged_->AddTable(std::move(table));
  } else {
    auto merged = std::make_unique<MergedTables>(table_);
    merged->AddTable(std::move(table));
    merged_ = std::move(merged);
  }
  ForgetRows();
}

void FuzzySearchContext::RemoveLastTable() noexcept {
  if (merged_->tables().size() == 2) return RemoveAddedTables();
  merged_->RemoveLastTable();
  ForgetRows();
}

void FuzzySearchContext::RemoveAddedTables() noexcept {
  merged_ = nullptr;
  ForgetRows();
}

void FuzzySearchContext::ForgetRows() noexcept {
  domainValueRows_.reset();
  fetchedRow_.reset();
}

ITableStrings& FuzzySearchContext::BorrowStrings() const noexcept {
  if (merged_) return merged_->strings();
  return table_->strings();
}

IColumnSet& FuzzySearchContext::BorrowMain() const noexcept {
  if (merged_) return merged_->main();
  return table_->main();
}

std::optional<std::string> FuzzySearchContext::FetchString(std::uint32_t word) {
  std::string text;
  if (!BorrowStrings().FetchString(word, text)) return std::nullopt;
  return text;
}

// --- words ---

std::span<const WordGroup> FuzzySearchContext::GetWordGroups(std::uint32_t word) {
  return merged_ ? merged_->GetWordGroups(word) : table_->words().GetGroups(word);
}

std::uint8_t FuzzySearchContext::GetWordLength(std::uint32_t word) const {
  return merged_ ? merged_->GetWordLength(word) : table_->words().GetWordLength(word);
}

void FuzzySearchContext::ResetWordCache() {
  if (merged_) {
    merged_->ResetCache();
  } else {
    table_->words().ResetCache();
  }
}

// --- activated rows ---

std::span<const std::uint32_t> FuzzySearchContext::RowsOf(std::uint32_t table,
                                                          std::span<const std::uint32_t> rows) {
  return merged_ ? merged_->ShiftRows(table, rows) : rows;
}

std::optional<std::span<const std::uint32_t>> FuzzySearchContext::GetRestriction(
    std::uint32_t table) {
  const auto rows = TableAt(table).activation().GetRestriction();
  if (!rows) return std::nullopt;
  return RowsOf(table, *rows);
}

bool FuzzySearchContext::HasMixedDefaults() const noexcept {
  return merged_ && std::ranges::any_of(merged_->tables(), [this](const auto& table) {
           return table->activation().GetDefaultScore() != table_->activation().GetDefaultScore();
         });
}

std::uint32_t FuzzySearchContext::GetNbrActivationGroups() const {
  std::uint32_t nbrGroups = HasMixedDefaults() ? GetNbrTables() : 0;
  for (std::uint32_t table = 0; table < GetNbrTables(); ++table) {
    nbrGroups += TableAt(table).activation().GetNbrGroups();
  }
  return nbrGroups;
}

ActivationGroup FuzzySearchContext::GetActivationGroup(std::uint32_t group) {
  std::uint32_t table = 0;
  if (HasMixedDefaults()) {
    if (group < GetNbrTables()) {
      return {TableAt(group).activation().GetDefaultScore(), merged_->GetAllRows(group)};
    }
    group -= GetNbrTables();
  }
  for (; group >= TableAt(table).activation().GetNbrGroups(); ++table) {
    group -= TableAt(table).activation().GetNbrGroups();
  }
  const ActivationGroup found = TableAt(table).activation().GetGroup(group);
  return {found.score, RowsOf(table, found.rows)};
}

// --- domains ---

std::optional<std::uint32_t> FuzzySearchContext::GetDomainValue(std::uint32_t row) {
  if (!domainColumn_) return std::nullopt;
  const std::span<const std::uint32_t> values = FetchCell(row, *domainColumn_);
  if (values.size() != 1) throw InternalError(0x8fb6cb7b);
  return values.front();
}

void FuzzySearchContext::FindDomainValueRows() {
  struct Domain {
    std::uint32_t value;
    RowRange rows;
  };
  std::vector<Domain> domains;
  for (std::uint32_t i = 0; i < GetNbrTables(); ++i) {
    const Table& table = TableAt(i);
    const std::uint32_t start = merged_ ? merged_->main().GetPartStart(i) : 0;
    for (std::uint32_t domain = 0; domain < table.GetNbrDomains(); ++domain) {
      std::uint32_t value = table.GetDomainValue(domain);
      if (merged_) {
        const auto id = merged_->strings().MapToGlobal(i, value, TextKind::Other);
        if (!id) throw InternalError(0x7d10000c);
        value = *id;
      }
      const RowRange rows = table.GetDomainRows(domain);
      domains.push_back({value, {rows.first + start, rows.last + start}});
    }
  }
  std::ranges::sort(domains, {}, [](const Domain& d) { return std::tuple(d.value, d.rows.first); });
  std::vector<RowRanges> lists;
  const Domain* previous = nullptr;
  for (const Domain& domain : domains) {
    if (previous == nullptr || previous->value != domain.value) lists.emplace_back();
    lists.back().Append(domain.rows);
    previous = &domain;
  }
  domainValueRows_ = std::move(lists);
}

std::uint32_t FuzzySearchContext::GetNbrDomainValues() {
  if (!domainValueRows_) FindDomainValueRows();
  return static_cast<std::uint32_t>(domainValueRows_->size());
}

std::span<const std::uint32_t> FuzzySearchContext::GetDomainValueRows(std::uint32_t domainValue) {
  if (!domainValueRows_) FindDomainValueRows();
  return (*domainValueRows_)[domainValue].words();
}

// --- cells ---

std::span<const std::uint32_t> FuzzySearchContext::FetchCell(std::uint32_t row,
                                                             std::uint32_t column) {
  // Mostly the cells of a row are asked for one after the other.
  if (fetchedRow_ != row) {
    fetchedRow_.reset();
    if (!BorrowMain().FetchEntry(row, row_)) return {};
    fetchedRow_ = row;
  }
  return row_[column];
}

}  // namespace tessal
