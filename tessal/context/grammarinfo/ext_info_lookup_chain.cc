/*
 * Passes a label to each grammar in turn, shifted back into that grammar's own range, and returns
 * the first answer that says anything.
 */
#include "tessal/context/grammarinfo/ext_info_lookup_chain.h"

namespace tessal {

ExtInfoLookupChain::RuleNames ExtInfoLookupChain::LookupRule(fst::Label label) const {
  for (const Entry& entry : entries_) {
    // A label below the offset would wrap around to a huge number in the subtraction.
    if (!entry.lookup || entry.labelOffset > label) continue;
    const RuleNames names = entry.lookup->LookupRule(label - entry.labelOffset);
    if (names.grammar || names.rule) return names;
  }
  return {};
}

ExtInfoLookupChain::TagName ExtInfoLookupChain::LookupTag(std::optional<std::string_view> grammar,
                                                          fst::Label label) const {
  for (const Entry& entry : entries_) {
    if (!entry.lookup || entry.labelOffset > label) continue;
    // A tag without a name has a user id all the same.
    const TagName tag = entry.lookup->LookupTag(grammar, label - entry.labelOffset);
    if (tag.found) return tag;
  }
  return {};
}

std::optional<std::string_view> ExtInfoLookupChain::GetRuleName(std::uint32_t index) const {
  // Rule indexes are not shifted, so they can only mean the host's rules, and guests are not
  // asked.
  const auto& hostGrammar = entries_.front().lookup;
  return namesRules_ && hostGrammar ? hostGrammar->GetRuleName(index) : std::nullopt;
}

}  // namespace tessal
