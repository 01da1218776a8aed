/*
 * Replaces the raw labels of a hypothesis by what the context says about them. Transform first
 * lets AddWhatIsStored take over states and units from a stored hypothesis with the same words. It
 * then rebuilds the item list: words get their text and user id, rule markers go into grammarName
 * and startRule, and tags are looked up under that grammar name. Word labels are overwritten on
 * the way, so a hypothesis can pass through only once.
 */
#include "tessal/search/fst/fst_hyp_info.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/context/fst_context.h"
#include "tessal/context/grammarinfo/ext_info_interfaces.h"
#include "tessal/result/n_best_result.h"

namespace tessal {
namespace {

std::optional<std::string> ToText(std::optional<std::string_view> text) {
  if (!text) return std::nullopt;
  return std::string(*text);
}

std::vector<const NBestItem*> WordsOf(const NBestHypothesis& hypothesis) {
  std::vector<const NBestItem*> words;
  for (const NBestItem& item : hypothesis.items) {
    if (item.kind == ItemKind::Word) words.push_back(&item);
  }
  return words;
}

// A first search may have heard the same words, and know more of them than the second one.
void AddWhatIsStored(ICtx& context, NBestHypothesis& hypothesis) {
  auto* const grammar = dynamic_cast<FstContext*>(&context);
  if (grammar == nullptr) return;
  const auto* const stored = dynamic_cast<const NBestResult*>(grammar->GetResult().get());
  const auto isWord = [](const NBestItem& item) { return item.kind == ItemKind::Word; };
  // Words are matched place by place, so a hypothesis that still holds a tag or a rule marker is
  // left as it is.
  if (stored == nullptr || !std::ranges::all_of(hypothesis.items, isWord)) return;
  for (std::size_t n = 0; n < stored->GetNbrHypotheses(); ++n) {
    const std::vector<const NBestItem*> words = WordsOf(stored->BorrowHypothesis(n));
    const auto isSame = [](const NBestItem& item, const NBestItem* word) {
      return item.label == word->label;
    };
    // Lists of different length are unequal too, which is why the loop below may use i for both.
    if (!std::ranges::equal(hypothesis.items, words, isSame)) continue;
    for (std::size_t i = 0; i < words.size(); ++i) {
      NBestItem& item = hypothesis.items[i];
      if (item.states.empty()) item.states = words[i]->states;
      if (item.units.empty()) item.units = words[i]->units;
    }
    return;
  }
}

}  // namespace

// Rules are named by their first marker; none of theirs stays. Tags keep both.
void FstHypInfo::Transform(NBestHypothesis& hypothesis) {
  auto* const view = context_.QueryInterface<ICtxFstView>();
  const IExtInfoLookup* const lookup = view != nullptr ? view->BorrowExtInfoLookup() : nullptr;
  // Has to come before the loop, which overwrites the labels that are compared here.
  AddWhatIsStored(context_, hypothesis);
  std::vector<NBestItem> items;
  items.reserve(hypothesis.items.size());
  for (NBestItem& item : hypothesis.items) {
    if (item.kind == ItemKind::Word) {
      // Letters that were spelled are no words of the grammar, and bring their texts.
      if (item.label != kNoLabel) {
        item.text = context_.FetchString(item.label);
        item.userId = context_.GetUserId(item.label);
        item.label = item.userId.low;
      }
      items.push_back(std::move(item));
      continue;
    }
    if (lookup == nullptr) continue;
    // What is no rule may have a name, but no grammar.
    const IExtInfoLookup::RuleNames rule = lookup->LookupRule(item.label);
    if (rule.grammar) {
      if (!hypothesis.startRule) {
        hypothesis.grammarName = ToText(rule.grammar);
        hypothesis.startRule = ToText(rule.rule);
      }
      continue;
    }
    // The grammar name may have been set by a rule marker earlier in the list, so items must be
    // handled in their order.
    const IExtInfoLookup::TagName tag = lookup->LookupTag(hypothesis.grammarName, item.label);
    if (!tag.found) continue;
    item.text = ToText(tag.name);
    item.userId = tag.userId;
    items.push_back(std::move(item));
  }
  hypothesis.items = std::move(items);
  // No marker gave a rule name, so the rule with index 0 stands in for it.
  if (!hypothesis.startRule && lookup != nullptr) {
    hypothesis.startRule = ToText(lookup->GetRuleName(0));
  }
}

}  // namespace tessal
