// The rows of merged tables, as if they were those of one.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tessal/tablectx/columns.h"
#include "tessal/tablectx/store/merged_table_data.h"

namespace tessal {

// Row numbers run on from one part to the next, and texts have the ids of the merged table data,
// whose parts are the same tables in the same order. Name and columns are those of the first part.
class ActivationIndexer final : public IColumnSet {
 public:
  // `strings` must outlive this object.
  explicit ActivationIndexer(MergedTableData& strings) noexcept : strings_(strings) {}

  // Whether `set` has the name and the columns of the other parts. Attributes may differ in
  // `ignoredAttributes`.
  bool IsCompatible(const IColumnSet& set, std::uint32_t ignoredAttributes) const;
  // `set` must outlive this object. Throws an InternalError unless it is compatible, and a
  // LimitError when there are too many rows.
  void AddPart(IColumnSet& set, std::uint32_t ignoredAttributes);
  // REQUIRES: there is one.
  void RemoveLastPart() noexcept { parts_.pop_back(); }

  std::uint32_t GetNbrParts() const noexcept { return static_cast<std::uint32_t>(parts_.size()); }
  // REQUIRES for both: part < GetNbrParts().
  IColumnSet& GetPart(std::uint32_t part) const noexcept { return *parts_[part].set; }
  // The number of its first row.
  std::uint32_t GetPartStart(std::uint32_t part) const noexcept { return parts_[part].start; }
  std::uint32_t GetPartOfEntry(std::uint32_t row) const noexcept;

  const std::string& GetName() const override;
  std::uint32_t GetNbrColumns() const override;
  const std::string& GetColumnName(std::uint32_t column) const override;
  std::uint32_t GetColumnAttributes(std::uint32_t column) const override;
  std::uint32_t GetNbrEntries() const override;
  bool FetchEntry(std::uint32_t row, TableRow& to) override;
  // Throws a NotSupportedError: ask the parts.
  IRowFinder* GetRowFinder(std::uint32_t column, std::uint32_t tag = kIndexerTag) override;

 private:
  struct Part {
    IColumnSet* set;
    std::uint32_t start;
  };
  MergedTableData& strings_;
  std::vector<Part> parts_;
};

}  // namespace tessal
