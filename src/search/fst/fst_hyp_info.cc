#include "search/fst/fst_hyp_info.h"

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "context/grammarinfo/ext_info_interfaces.h"

namespace tessal {
namespace {

std::optional<std::string> ToText(std::optional<std::string_view> text) {
  if (!text) return std::nullopt;
  return std::string(*text);
}

}  // namespace

// Rules are named by their first marker; none of theirs stays. Tags keep both.
void FstHypInfo::Transform(NBestHypothesis& hypothesis) {
  auto* const view = context_.QueryInterface<ICtxFst>();
  const IExtInfoLookup* const lookup = view != nullptr ? view->BorrowExtInfoLookup() : nullptr;
  std::vector<NBestItem> items;
  items.reserve(hypothesis.items.size());
  for (NBestItem& item : hypothesis.items) {
    if (item.kind == ItemKind::Word) {
      item.text = context_.FetchString(item.label);
      item.userId = context_.GetUserId(item.label);
      item.label = item.userId.low;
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
    const IExtInfoLookup::TagName tag = lookup->LookupTag(hypothesis.grammarName, item.label);
    if (!tag.found) continue;
    item.text = ToText(tag.name);
    item.userId = tag.userId;
    items.push_back(std::move(item));
  }
  hypothesis.items = std::move(items);
  if (!hypothesis.startRule && lookup != nullptr) {
    hypothesis.startRule = ToText(lookup->GetRuleName(0));
  }
}

}  // namespace tessal
