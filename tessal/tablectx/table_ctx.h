// Tables, as hosts and searches see them.
//
// A table is a grammar of its own kind. What its rows say is heard by a context inside, which finds
// words, and a second search finds the rows in which these words stand.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "tessal/context/ctx.h"
#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/tablectx/activation_groups.h"
#include "tessal/tablectx/columns.h"
#include "tessal/tablectx/search/first_pass.h"
#include "tessal/tablectx/table_strings.h"

namespace tessal {

class FuzzySearchContext;  // tablectx/fuzzy_search_context.h

// What results have besides kMaxRowsOfInterpretation and kMaxSingleRowInterpretations.
// Whether some rows have an interpretation of their own also when more of them fit than that.
inline constexpr ParamId kKeepsSomeSingleRows = 0x77e6f92e;  // 0 or 1; 0
inline constexpr ParamId kHasExtendedItems = 0x83005dd2;     // 0 or 1; 0

// How a table was stored, and how it is read.
inline constexpr ParamId kLoadsStrings = 0x7766b4fa;  // 0: texts are read when they are needed
inline constexpr ParamId kIsTablePacked = 0x923c1f57;
inline constexpr ParamId kTableLoading = 0x9260e032;  // an IndexLoading
inline constexpr ParamId ZR_TABLECTX_PRIVPARAM_64BITID_STRINGENCODING = 0x87c4a181;  // always 16

// All of these but the last one, and what kind of results there are.
void AddTableParams(ParamDB& params);

class ITableCtx {
 public:
  static constexpr InterfaceId kInterfaceId = CTXKIND_FUZZYMATCHGUEST;
  virtual ~ITableCtx() = default;

  // Hears the words of the table; null: there is none.
  virtual ICtx* BorrowSubCtx() = 0;
  virtual FuzzySearchContext& BorrowFuzzySearchCtx() = 0;
  // Whether the table has this column, and it can be said.
  virtual bool TestColumnAttribute(std::string_view column) = 0;

  // The grammar that takes this table into its slots. It isn't held: it says when it goes, with
  // ResetFirstPassContext. See FuzzyFirstPass for the slots.
  virtual void SetFirstPassContext(ICtx& context,
                                   std::span<const FuzzyFirstPass::SlotAssignment> columns,
                                   std::span<const FuzzyFirstPass::SlotAssignment> superwords) = 0;
  virtual void ResetFirstPassContext() = 0;
  // As long as the handle lives, merged tables aren't taken apart: its words are being searched.
  virtual Ref<RefCounted> LeaseForSearch() = 0;
};

class ITableCtxData {
 public:
  static constexpr InterfaceId kInterfaceId = 0x749ce1a9;
  virtual ~ITableCtxData() = default;

  // "main" has the rows, "domains" their domains, "nlu" words that hint at them. Null: there is
  // none of this name. Column sets and texts live as long as the table; of merged tables, until
  // they are taken apart, and tables that are merged later come into them.
  virtual IColumnSet* BorrowColumnSet(std::string_view name) = 0;
  virtual ITableStrings& BorrowTableData() = 0;
  // The 64-bit integer that is kept as this text, if it is one.
  virtual std::optional<std::uint64_t> GetEntryId64(std::uint32_t id) = 0;
  virtual const std::string& GetStartRuleName() const = 0;

  // Gives `weight`, from 0 to 10000, to the rows that `expression` selects (row_selection.h). See
  // activation_groups.h for what weights do. Without an expression all former ones are forgotten,
  // and all rows get the weight.
  virtual ActivationStatus Activate(std::optional<std::string_view> expression,
                                    std::uint32_t weight) = 0;
};

// Several tables that answer as one. The first one takes the others in, and activation goes on to
// them. It reads them whenever it is used, so all of them belong to one thread until ClearMerge().
class ITableCtxMerge {
 public:
  // Grammars join others through another class (ICtxGuestMerge), so the ids must differ.
  static constexpr InterfaceId kInterfaceId = 0x4a22ecb9;
  virtual ~ITableCtxMerge() = default;

  // Throws a DataError when they don't fit. A merge that fails changes nothing.
  virtual void AddMergeCtx(Ref<ICtx> other) = 0;
  [[nodiscard]] virtual bool CheckMergeCompatible(ICtx& other) = 0;
  // Lets all of them go. Settings stay, and column sets and texts that were borrowed from merged
  // tables end. StateError while the table is being searched.
  virtual void ClearMerge() = 0;
  virtual std::uint32_t GetNbrMergedCtx() const = 0;
  virtual ICtx* BorrowMergedCtx(std::uint32_t index) const = 0;  // null: there aren't so many
};

}  // namespace tessal
