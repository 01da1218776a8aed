// What a second search needs that finds the rows of a table by the words of a first one.
//
// It belongs to a table context, which makes it, and is never given to a recogniser by a host.
// Texts and row numbers are those of the table, or of all tables that were merged with it.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/context.h"
#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/merged_tables.h"
#include "tessal/tablectx/search/first_pass.h"
#include "tessal/tablectx/table.h"

namespace tessal {

class FuzzySearchContext final : public Context, public IFuzzySearchCtx {
 public:
  // `stream` has the parameters of the search; `table` was loaded from it, too. `parent` isn't
  // held: it says when it goes, with SetParentCtx(nullptr). `hasCompiledTree` as below.
  FuzzySearchContext(Ref<AcMod> model, const BlockStreamReader& stream, ICtx& parent,
                     std::shared_ptr<Table> table, bool hasCompiledTree);

  // --- the table, or those that answer as one ---
  // From now on another one answers with them. All or nothing. REQUIRES: as MergedTables::AddTable.
  void AddTable(std::shared_ptr<Table> table);
  // REQUIRES: one was added.
  void RemoveLastTable() noexcept;
  // Its own table answers alone again.
  void RemoveAddedTables() noexcept;
  Table& BorrowTable() const noexcept { return *table_; }
  std::shared_ptr<Table> GetTable() const noexcept { return table_; }
  MergedTables* BorrowMergedTables() const noexcept { return merged_.get(); }  // null: not merged
  ITableStrings& BorrowStrings() const noexcept;
  IColumnSet& BorrowMain() const noexcept;

  // --- ICtx ---
  std::uint32_t GetKind() const override { return CTXKIND_FUZZYSEARCH; }
  ICtx* BorrowParentCtx() const override { return parent_; }
  void SetParentCtx(Ref<ICtx> parent) override { parent_ = parent.get(); }
  bool HasStrings() const override { return true; }
  std::optional<std::string> FetchString(std::uint32_t word) override;

  // --- IFuzzySearchCtx ---
  std::uint32_t GetNbrWords() const override { return BorrowStrings().GetNbrStrings() + 1; }
  std::span<const WordGroup> GetWordGroups(std::uint32_t word) override;
  // Tables that have any aren't merged.
  std::span<const std::uint32_t> GetSuperWords(std::uint32_t word) const override {
    return table_->words().GetSuperWords(word);
  }
  std::uint8_t GetWordLength(std::uint32_t word) const override;
  bool HasPackedKeys() const override { return table_->words().HasPackedKeys(); }
  void ResetWordCache() override;
  std::optional<std::uint32_t> FindWord(std::string_view text) const override {
    return BorrowStrings().FindString(text, TextKind::Speakable);
  }

  std::uint32_t GetNbrEntries() const override { return BorrowMain().GetNbrEntries(); }
  std::uint32_t GetNbrDomains() const override { return table_->GetNbrDomains(); }
  std::optional<std::span<const std::uint32_t>> GetRestriction(std::uint32_t table) override;
  std::uint32_t GetNbrTables() const override {
    return merged_ ? static_cast<std::uint32_t>(merged_->tables().size()) : 1;
  }
  std::uint32_t GetNbrActivationGroups() const override;
  ActivationGroup GetActivationGroup(std::uint32_t group) override;
  std::int32_t GetDefaultScore() const override {
    return HasMixedDefaults() ? 0 : table_->activation().GetDefaultScore();
  }

  RowRange GetDomainRows(std::uint32_t domain) const override {
    return table_->GetDomainRows(domain);
  }
  std::optional<std::uint32_t> GetDomainValue(std::uint32_t row) override;
  std::uint32_t GetNbrDomainValues() override;
  std::span<const std::uint32_t> GetDomainValueRows(std::uint32_t domainValue) override;

  std::uint32_t GetNbrColumns() const override { return BorrowMain().GetNbrColumns(); }
  std::optional<std::uint32_t> FindColumn(std::uint32_t keyWord) const override {
    return table_->FindColumn(keyWord);
  }
  std::span<const std::uint32_t> FetchCell(std::uint32_t row, std::uint32_t column) override;

  FuzzyFirstPass& BorrowFirstPass() override { return firstPass_; }
  bool HasCompiledTree() const override { return hasCompiledTree_; }

 private:
  void* QueryInterfaceById(InterfaceId id) override;
  // Of the table itself when it isn't merged.
  Table& TableAt(std::uint32_t table) const noexcept {
    return merged_ ? *merged_->tables()[table] : *table_;
  }
  std::span<const std::uint32_t> RowsOf(std::uint32_t table, std::span<const std::uint32_t> rows);
  // Whether rows in no group have another score in another table. Then all of them begin with 0,
  // and one more group for each table gives it to its rows.
  bool HasMixedDefaults() const noexcept;
  void ForgetRows() noexcept;
  void FindDomainValueRows();

  ICtx* parent_;
  std::shared_ptr<Table> table_;
  std::unique_ptr<MergedTables> merged_;
  const bool hasCompiledTree_;
  std::optional<std::uint32_t> domainColumn_;
  std::optional<std::vector<RowRanges>> domainValueRows_;  // nothing: not asked yet
  FuzzyFirstPass firstPass_;
  TableRow row_;
  std::optional<std::uint32_t> fetchedRow_;  // what stands in row_
};

}  // namespace tessal
