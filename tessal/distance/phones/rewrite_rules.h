// Rewrite rules: an ordered list of replacements that a text goes through.
//
// Every rule replaces all occurrences of its pattern, in the order of the list and from left to
// right, and sees what the rules before it have made. What a replacement forms together with the
// text behind it is replaced again.
//
// Models have hundreds of rules and texts a few dozen characters, so most rules find nothing. Rules
// whose patterns begin with the same three characters therefore form a group: these characters are
// looked for once, when the first rule of the group has its turn, and without them the whole group
// is skipped. This is part of what the rules mean, not only a short cut: a rule of the group isn't
// applied to what later rules make of a text that did not have the characters at that time. For the
// same reason, as long as no other group was found since, the rules of a group begin to search
// where the characters were found.
#pragma once

#include <cstdint>
#include <memory_resource>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/platform/memory.h"

namespace tessal {

class RewriteRules {
 public:
  // `rules` holds pattern, replacement, pattern, ... in fields of `width` characters that are
  // padded with NULs; it must outlive this object. Throws a DataError ("Invalid language file") for
  // an empty pattern, and for a replacement that contains its pattern: it would never end.
  RewriteRules(std::span<const char> rules, std::size_t width, MemoryResource* resource);

  bool empty() const noexcept { return rules_.empty(); }
  std::size_t size() const noexcept { return rules_.size(); }
  std::string_view Pattern(std::size_t rule) const noexcept { return rules_[rule].pattern; }

  // Rewrites `text`, which gets a space at the front if it has none. A text of which nothing is
  // left becomes ", ". Throws a LimitError when rules that feed each other blow the text up, or
  // take more steps, beyond all measure.
  void Apply(std::pmr::string& text);

 private:
  static constexpr std::uint32_t kNoGroup = 0xFFFFFFFF;
  struct Rule {
    std::string_view pattern;
    std::string_view replacement;
    std::uint32_t group = kNoGroup;
    bool startsGroup = false;
  };

  std::pmr::vector<Rule> rules_;
  // For each group: were its characters there when they were looked for? For the current text.
  std::pmr::vector<bool> groupFound_;
};

}  // namespace tessal
