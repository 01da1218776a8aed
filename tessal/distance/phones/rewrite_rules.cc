#include "tessal/distance/phones/rewrite_rules.h"

#include <unordered_map>

#include "tessal/platform/error.h"

namespace tessal {
namespace {

constexpr std::size_t kGroupPrefix = 3;

// Texts are some dozen characters long, and rules hardly change that. A text may become this much
// longer, and 16 times as long as it was.
constexpr std::size_t kMaxGrowth = 4096;
constexpr std::size_t kMaxFactor = 16;

// How far that may go on average, over all rules: with it, the steps of a conversion are limited.
constexpr std::size_t kMaxAverageGrowth = 1024;
constexpr std::size_t kStepsOfReplacement = 64;  // one step: a character that is compared

std::string_view Field(std::span<const char> rules, std::size_t index, std::size_t width) {
  const std::string_view field(rules.data() + index * width, width);
  return field.substr(0, field.find('\0'));
}

}  // namespace

RewriteRules::RewriteRules(std::span<const char> rules, std::size_t width, MemoryResource* resource)
    : rules_(resource), groupFound_(resource) {
  if (width == 0) return;
  const std::size_t count = rules.size() / (2 * width);
  rules_.reserve(count);
  std::pmr::unordered_map<std::string_view, std::size_t> firstWithPrefix(resource);
  std::uint32_t groups = 0;
  for (std::size_t i = 0; i < count; i++) {
    Rule rule{Field(rules, 2 * i, width), Field(rules, 2 * i + 1, width)};
    if (rule.replacement.find(rule.pattern) != std::string_view::npos) {  // also an empty pattern
      throw DataError("Invalid language file");
    }
    const auto [first, isNew] =
        firstWithPrefix.try_emplace(rule.pattern.substr(0, kGroupPrefix), rules_.size());
    if (!isNew) {
      Rule& head = rules_[first->second];
      if (!head.startsGroup) {
        head.startsGroup = true;
        head.group = groups++;
      }
      rule.group = head.group;
    }
    rules_.push_back(rule);
  }
  groupFound_.resize(groups);
}

void RewriteRules::Apply(std::pmr::string& text) {
  const std::size_t maxSize = kMaxGrowth + kMaxFactor * text.size();
  std::size_t steps =
      (rules_.size() + kStepsOfReplacement) * (kMaxAverageGrowth + kMaxFactor * text.size());
  const auto take = [&](std::size_t count) {
    if (count > steps || text.size() > maxSize) throw LimitError("Endless rewrite rules");
    steps -= count;
  };
  if (!text.starts_with(' ')) text.insert(0, 1, ' ');

  std::uint32_t lastFoundGroup = kNoGroup;
  std::size_t lastFoundPosition = 0;
  for (const Rule& rule : rules_) {
    if (rule.startsGroup) {
      const std::size_t found = text.find(rule.pattern.substr(0, kGroupPrefix));
      groupFound_[rule.group] = found != text.npos;
      if (found != text.npos) lastFoundGroup = rule.group;
      lastFoundPosition = found != text.npos ? found : 0;
    }
    if (rule.group != kNoGroup && !groupFound_[rule.group]) continue;

    take(text.size());
    const bool fromFound = rule.group != kNoGroup && rule.group == lastFoundGroup;
    std::size_t at = text.find(rule.pattern, fromFound ? lastFoundPosition : 0);
    while (at != text.npos) {
      text.replace(at, rule.pattern.size(), rule.replacement);
      take(kStepsOfReplacement);
      at = text.find(rule.pattern, at);
    }
  }
  if (text.empty() || text == " ") text = ", ";
}

}  // namespace tessal
