// What the search for rows is told of the first pass: its results, and the grammar that took the
// table into its slots, if one did.
//
// A table keeps one FuzzyFirstPass. The host grammar is set once; for every utterance, results are
// registered with MatchResult, searched, and released with the data of the search.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/layers/fst_cache.h"
#include "tessal/result/n_best_result.h"
#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/host_words.h"

namespace tessal {

// What a unit cost over all frames up to each boundary between two frames. Lists may be missing, or
// end before the words that are measured with them.
class FrameTotals {
 public:
  FrameTotals() = default;
  FrameTotals(const NBestResult& result, std::uint32_t listId);

  // Behind the last boundary nothing is added; without a list it is 0.
  std::uint32_t At(std::uint32_t boundary) const noexcept {
    return boundary < totals_.size() ? totals_[boundary] : Last();
  }
  std::uint32_t Last() const noexcept { return totals_.empty() ? 0 : totals_.back(); }
  std::span<const std::uint32_t> All() const noexcept { return totals_; }

 private:
  std::vector<std::uint32_t> totals_;
};

// Where the words of a result belong.
enum class PassFlag : std::uint32_t {
  Table = 0,    // they are looked for in the table's rows
  Grammar = 1,  // they belong to the host grammar, or enclose words of the table
};

struct FirstPassEntry {
  std::uint32_t contextKind = CTXKIND_TREE;  // of the search that made the result
  PassFlag passFlag = PassFlag::Table;
  Ref<ICtx> resultCtx;     // made the result; may be null
  Ref<ICtx> firstPassCtx;  // may be null
  Ref<NBestResult> result;
  FrameTotals anySpeech;
  FrameTotals silence;
  FrameTotals garbage;
};

// Tags may come as words; labels tell them apart.
bool IsWord(const NBestItem& item) noexcept;

class FuzzyFirstPass {
 public:
  static constexpr std::uint32_t kNoSlot = 0xFFFFFFFF;

  // A slot, by its label in the grammar, and what is assigned to it: the name of a column, or of a
  // tag that encloses words in results of the table's own first pass.
  struct SlotAssignment {
    std::uint32_t slot = 0;
    std::string name;
  };
  // Words of the table's tree that only mark where others begin and end.
  struct MarkerRange {
    std::uint32_t first = 0, end = 0;  // without `end`
    bool Contains(std::uint32_t word) const noexcept { return first <= word && word < end; }
  };

  // --- the host grammar ---
  // The grammar isn't held: it says when it goes, with ResetFirstPassContext. Columns that `table`
  // doesn't know are left out; of equal names, the last one counts.
  // NotSupportedError when `context` doesn't lend its grammar; then the former one stays.
  void SetFirstPassContext(ICtx& context, const IFuzzySearchCtx& table,
                           std::span<const SlotAssignment> columns,
                           std::span<const SlotAssignment> superwords, MarkerRange markers);
  void ResetFirstPassContext() noexcept;

  ICtx* BorrowFirstPassContext() const noexcept { return context_; }  // null: there is none
  // As it is now. REQUIRES: there is a first-pass context.
  ICtxSyntaxFstCache::Syntax FetchGrammar() const { return grammar_->FetchFst(); }
  // The slot to which the column is assigned that `keyWord` names; kNoSlot: none.
  std::uint32_t FindColumnSlot(std::uint32_t keyWord) const noexcept;
  const std::map<std::uint32_t, std::uint32_t>& GetColumnSlots() const noexcept {
    return columnSlots_;
  }
  std::optional<std::uint32_t> FindSuperword(std::string_view name) const;
  bool IsMarker(std::uint32_t word) const noexcept { return markers_.Contains(word); }
  // Of the first-pass context, or of others that share it.
  HostWords& BorrowHostWords() noexcept { return hostWords_; }

  // --- results of an utterance ---
  // `context` may be null.
  void MatchResult(Ref<NBestResult> result, PassFlag passFlag, std::uint32_t contextKind,
                   ICtx* context);
  // They stay where they are until they are released.
  const std::deque<FirstPassEntry>& BorrowFirstPassRecords() const noexcept { return entries_; }
  void ReleaseSearchRecords() noexcept { entries_.clear(); }

 private:
  ICtx* context_ = nullptr;
  const ICtxSyntaxFstCache* grammar_ = nullptr;  // of context_
  MarkerRange markers_;
  std::map<std::uint32_t, std::uint32_t> columnSlots_;  // by key word
  std::map<std::string, std::uint32_t, std::less<>> superwords_;
  HostWords hostWords_;
  std::deque<FirstPassEntry> entries_;
};

}  // namespace tessal
