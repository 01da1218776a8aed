// A loaded table: its texts, its rows, where its words stand, and which rows may be found.
//
// It knows no contexts, so that they can share it: the table context that loaded it, the
// fuzzy-search context that searches it, and those of tables with which it was merged.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/activation_groups.h"
#include "tessal/tablectx/store/column_set.h"
#include "tessal/tablectx/store/table_data.h"
#include "tessal/tablectx/word_index.h"

namespace tessal {

// Each is a stream of a column set, and bears its type.
inline constexpr SectionId BINBLOCKTABLECONTEXT_SECTIONID_COLUMNSET = BINBLOCKCOLUMNSET_TYPE;
inline constexpr SectionId BINBLOCKTABLECONTEXT_SECTIONID_FUZZYSEARCH = 0x64b36d16;

class Table {
 public:
  // `stream` is that of a table context. `loadsStrings`: all texts are read now, not on demand.
  Table(const BlockStreamReader& stream, bool loadsStrings, IndexLoading mode);

  TableData& strings() noexcept { return strings_; }
  // The column set with the rows that are searched.
  ColumnSet& main() const noexcept { return *main_; }
  // Null: there is none of this name.
  ColumnSet* FindColumnSet(std::string_view name) const noexcept;
  WordIndex& words() noexcept { return *words_; }
  ActivationGroups& activation() noexcept { return activation_; }

  // Whether words hint at domains.
  bool IsNlu() const noexcept { return FindColumnSet("nlu") != nullptr; }

  // Domains are blocks of rows with the same value in one column.
  std::uint32_t GetNbrDomains() const noexcept {
    return static_cast<std::uint32_t>(domainValues_.size());
  }
  // REQUIRES for both: domain < GetNbrDomains().
  std::uint32_t GetDomainValue(std::uint32_t domain) const noexcept {
    return domainValues_[domain];
  }
  RowRange GetDomainRows(std::uint32_t domain) const noexcept {
    return {domainRows_[domain], domainRows_[domain + 1] - 1};
  }

  // Columns are named in the word index by the ids of their names.
  std::optional<std::uint32_t> FindColumn(std::uint32_t keyWord) const noexcept;
  std::optional<std::uint32_t> GetKeyWord(std::uint32_t column) const noexcept {
    return keyWords_[column];
  }

 private:
  void LoadDomains();
  void NameColumns();

  TableData strings_;
  std::vector<std::unique_ptr<ColumnSet>> columnSets_;
  ColumnSet* main_ = nullptr;
  std::vector<std::uint32_t> domainValues_;
  std::vector<std::uint32_t> domainRows_;               // where each begins, and the end
  std::vector<std::optional<std::uint32_t>> keyWords_;  // by column
  std::unordered_map<std::uint32_t, std::uint32_t> columnsByKeyWord_;
  std::unique_ptr<WordIndex> words_;
  ActivationGroups activation_;
};

}  // namespace tessal
