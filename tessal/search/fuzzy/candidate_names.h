// What the words and markers of a search for rows are called.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "tessal/context/ctx.h"
#include "tessal/tablectx/search/fuzzy_records.h"
#include "tessal/tablectx/table_ctx.h"

namespace tessal {

class CandidateNames {
 public:
  struct Marker {
    std::optional<std::string> name;
    CtxUserId userId;
    bool isRule = false;
  };

  // REQUIRES: the context of a search for rows, which must outlive this.
  explicit CandidateNames(ICtx& fuzzySearchCtx);

  ICtx& BorrowTable() const noexcept { return table_; }
  ITableCtxData& BorrowTableData() const noexcept { return data_; }
  // The grammar that took the table into its slots, or else the table.
  ICtx& BorrowHost() const noexcept { return host_; }

  // How a word is written; nothing: its context doesn't know. InternalError when it has no context
  // with texts.
  std::optional<std::string> FindText(const FuzzySearchWord& word) const;
  std::optional<std::string> FindTableText(std::uint32_t id) const;

  // Only a grammar around the table has markers and rules.
  bool HasMarkers() const noexcept { return lookup_ != nullptr; }
  // REQUIRES: HasMarkers().
  Marker FindMarker(std::uint32_t label) const;
  // That of the grammar, or else that of the table.
  std::string FindFirstRule() const;
  const std::string& GetTableRule() const { return data_.GetStartRuleName(); }

  // `given`, or else that of the host grammar's model. 0: there is none.
  std::uint32_t FindConfidenceScale(std::uint32_t given) const;

 private:
  ICtx& table_;
  ITableCtxData& data_;
  ICtx& host_;
  const IExtInfoLookup* lookup_ = nullptr;
  const IExtInfo* grammar_ = nullptr;
};

}  // namespace tessal
