/*
 * Finds the texts behind the numbers in a search for rows. The constructor settles which contexts
 * to ask: the table, and as host the grammar of the first pass or, without one, the table itself.
 * Names of markers come from the host's lookup, while words try their own text, then the table,
 * then the context that heard them.
 */
#include "tessal/search/fuzzy/candidate_names.h"

#include <string_view>

#include "tessal/context/grammarinfo/ext_info_interfaces.h"
#include "tessal/platform/error.h"

namespace tessal {
namespace {

ICtx& FindHost(ICtx& fuzzySearchCtx) {
  auto& table = *fuzzySearchCtx.QueryInterface<IFuzzySearchCtx>();
  ICtx* const grammar = table.BorrowFirstPass().BorrowFirstPassContext();
  return grammar != nullptr ? *grammar : *fuzzySearchCtx.BorrowParentCtx();
}

std::optional<std::string> ToText(std::optional<std::string_view> text) {
  if (!text) return std::nullopt;
  return std::string(*text);
}

}  // namespace

// data_ is drawn from table_, so table_ has to stay declared before it.
CandidateNames::CandidateNames(ICtx& fuzzySearchCtx)
    : table_(*fuzzySearchCtx.BorrowParentCtx()),
      data_(*table_.QueryInterface<ITableCtxData>()),
      host_(FindHost(fuzzySearchCtx)) {
  // A table that is its own host leaves lookup_ null, which is what HasMarkers reports.
  if (&host_ == &table_) return;
  if (const auto* const view = host_.QueryInterface<ICtxFstView>()) {
    lookup_ = view->BorrowExtInfoLookup();
    grammar_ = view->BorrowExtInfo();
  }
}

std::optional<std::string> CandidateNames::FindTableText(std::uint32_t id) const {
  std::string text;
  if (!data_.BorrowTableData().FetchString(id, text)) return std::nullopt;
  return text;
}

std::optional<std::string> CandidateNames::FindText(const FuzzySearchWord& word) const {
  constexpr std::uint32_t kNoTexts = 0xaeb787ef;
  // Tests the pointer and not the length, so a text that is set but empty is returned as it is.
  if (word.text.data() != nullptr) return std::string(word.text);
  const FirstPassEntry& entry = *word.firstPassEntry;
  if (entry.passFlag == PassFlag::Table && word.wordId != FuzzySearchWord::kNone) {
    return FindTableText(word.wordId);
  }
  // A number of a word says something only to the context that heard it.
  ICtx* const context = entry.resultCtx ? entry.resultCtx.get() : entry.firstPassCtx.get();
  // The context of the result goes before that of the first pass. Having neither, or one without
  // strings, is an error, unlike a number that the context doesn't know.
  if (context == nullptr || !context->HasStrings()) throw InternalError(kNoTexts);
  return context->FetchString(word.firstPassWordId);
}

// Asks for a rule first, then a tag, and last for a plain name by the same label. The name may
// still be missing after all three.
CandidateNames::Marker CandidateNames::FindMarker(std::uint32_t label) const {
  // What is no rule may have a name, but no grammar.
  const IExtInfoLookup::RuleNames rule = lookup_->LookupRule(label);
  if (rule.grammar) return {.name = ToText(rule.rule), .userId = {}, .isRule = true};
  const IExtInfoLookup::TagName tag = lookup_->LookupTag(std::nullopt, label);
  std::optional<std::string> name = ToText(tag.name);
  if (!name && grammar_ != nullptr) name = ToText(grammar_->GetNameById(label));
  return {.name = std::move(name), .userId = tag.userId};
}

std::string CandidateNames::FindFirstRule() const {
  if (lookup_ != nullptr) {
    // Rule 0 counts as the first; if it has no name, the table's rule is used.
    if (const auto name = lookup_->GetRuleName(0)) return std::string(*name);
  }
  return GetTableRule();
}

std::uint32_t CandidateNames::FindConfidenceScale(std::uint32_t given) const {
  if (given != 0 || host_.BorrowAcMod() == nullptr) return given;
  return host_.BorrowAcMod()->GetHeader().confidenceScale;
}

}  // namespace tessal
