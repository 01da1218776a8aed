// What the labels of a network mean that is made of several grammars.
#pragma once

#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

#include "tessal/context/grammarinfo/ext_info_interfaces.h"

namespace tessal {

// Asks one grammar after the other until one of them knows the label. The first is the host
// grammar; the labels of each guest are shifted into a range of their own.
class ExtInfoLookupChain final : public IExtInfoLookup {
 public:
  struct Entry {
    std::shared_ptr<const IExtInfoLookup> lookup;  // null: knows nothing
    std::uint32_t labelOffset = 0;
  };

  // `namesRules`: whether the host grammar's rules are found by their index. REQUIRES: there is an
  // entry.
  ExtInfoLookupChain(std::vector<Entry> entries, bool namesRules)
      : entries_(std::move(entries)), namesRules_(namesRules) {}

  RuleNames LookupRule(fst::Label label) const override;
  TagName LookupTag(std::optional<std::string_view> grammar, fst::Label label) const override;
  std::optional<std::string_view> GetRuleName(std::uint32_t index) const override;

 private:
  std::vector<Entry> entries_;
  bool namesRules_;
};

}  // namespace tessal
