/*
 * Keeps what the search for rows has to know of the first pass. One half is the host grammar with
 * two maps, from key words and from tag names to slots, which SetFirstPassContext replaces as a
 * whole. The other half is the queue of results that MatchResult fills for an utterance; changing
 * the grammar doesn't touch it.
 */
#include "tessal/tablectx/search/first_pass.h"

#include <utility>

#include "tessal/fst/arc.h"
#include "tessal/platform/error.h"

namespace tessal {

FrameTotals::FrameTotals(const NBestResult& result, std::uint32_t listId) {
  if (const auto* const list = result.FindFrameScores(listId)) totals_ = list->scores;
}

bool IsWord(const NBestItem& item) noexcept {
  // An item without a label counts as a word, too, though its label isn't below the tag bit.
  return item.kind == ItemKind::Word && (item.label < fst::kLabelTagBit || item.label == kNoLabel);
}

void FuzzyFirstPass::SetFirstPassContext(ICtx& context, const IFuzzySearchCtx& table,
                                         std::span<const SlotAssignment> columns,
                                         std::span<const SlotAssignment> superwords,
                                         MarkerRange markers) {
  const auto* const grammar = context.QueryInterface<ICtxSyntaxFstCache>();
  if (grammar == nullptr) throw NotSupportedError("Context does not lend its grammar");
  std::map<std::uint32_t, std::uint32_t> columnSlots;
  for (const SlotAssignment& column : columns) {
    if (const auto keyWord = table.FindWord(column.name)) columnSlots[*keyWord] = column.slot;
  }
  std::map<std::string, std::uint32_t, std::less<>> names;
  for (const SlotAssignment& superword : superwords) names[superword.name] = superword.slot;

  // What can fail has been done by now with local maps, so an exception above leaves the former
  // grammar in place. The reset also drops the host words, which were looked up in the former
  // grammar.
  ResetFirstPassContext();
  context_ = &context;
  grammar_ = grammar;
  markers_ = markers;
  columnSlots_ = std::move(columnSlots);
  superwords_ = std::move(names);
}

void FuzzyFirstPass::ResetFirstPassContext() noexcept {
  context_ = nullptr;
  grammar_ = nullptr;
  markers_ = {};
  columnSlots_.clear();
  superwords_.clear();
  hostWords_.Clear();
}

std::uint32_t FuzzyFirstPass::FindColumnSlot(std::uint32_t keyWord) const noexcept {
  const auto found = columnSlots_.find(keyWord);
  return found != columnSlots_.end() ? found->second : kNoSlot;
}

std::optional<std::uint32_t> FuzzyFirstPass::FindSuperword(std::string_view name) const {
  const auto found = superwords_.find(name);
  if (found == superwords_.end()) return std::nullopt;
  return found->second;
}

void FuzzyFirstPass::MatchResult(Ref<NBestResult> result, PassFlag passFlag,
                                 std::uint32_t contextKind, ICtx* context) {
  // The frame totals are read through `result`, so it may be moved into the entry only after this
  // initializer. The totals are copies: frame scores that are added to the result later don't
  // reach them.
  FirstPassEntry entry{.contextKind = contextKind,
                       .passFlag = passFlag,
                       .resultCtx = Ref<ICtx>(result->BorrowCtx()),
                       .firstPassCtx = Ref<ICtx>(context),
                       .result = nullptr,
                       .anySpeech = {*result, RESULT_FRAMESCORES_ANYSPEECH},
                       .silence = {*result, RESULT_FRAMESCORES_SILENCE},
                       .garbage = {*result, RESULT_FRAMESCORES_GARBAGE}};
  entry.result = std::move(result);
  entries_.push_back(std::move(entry));
}

}  // namespace tessal
