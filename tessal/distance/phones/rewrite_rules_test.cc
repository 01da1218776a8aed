/*
 * Compares RewriteRules with SlowRewrite, a plain second implementation that spells out the groups
 * as entries of a list. Rewrite packs rules into the table that the class reads and runs them once
 * on a text; the random test wants the same result from both, and the others use Rewrite alone, on
 * fixed texts and on rules that must be refused. SlowRewrite has no limits, so it needs rules that
 * come to an end.
 */
#include "tessal/distance/phones/rewrite_rules.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::size_t kWidth = 8;

struct Rule {
  std::string pattern;
  std::string replacement;
};

// A pattern of 8 characters fills its field and has no NUL behind it; a longer one would be cut.
std::string Table(const std::vector<Rule>& rules) {
  std::string table;
  for (const Rule& rule : rules) {
    std::string fields(2 * kWidth, '\0');
    rule.pattern.copy(fields.data(), kWidth);
    rule.replacement.copy(fields.data() + kWidth, kWidth);
    table += fields;
  }
  return table;
}

std::string Rewrite(const std::vector<Rule>& rules, const std::string& text) {
  // The engine keeps views into the table, so the table has to live until Apply is done.
  const std::string table = Table(rules);
  RewriteRules engine(table, kWidth, std::pmr::get_default_resource());
  std::pmr::string result(text);
  engine.Apply(result);
  return std::string(result);
}

// The definition, step by step: a list of entries in which a group's head is an entry of its own,
// right before the first rule of the group; one result for each entry; one character compared after
// the other.
std::string SlowRewrite(const std::vector<Rule>& rules, std::string text) {
  struct Entry {
    std::string pattern;
    std::string replacement;
    int head = -1;
    bool isHead = false;
  };
  std::vector<Entry> entries;
  std::vector<int> headOfRule(rules.size(), -1);
  for (std::size_t j = 0; j < rules.size(); j++) {
    // entries.size() is the index that the head is about to get. Patterns below three characters
    // count as a whole: "ab" shares a group with another "ab", but not with "abc".
    if (headOfRule[j] < 0) {
      for (std::size_t later = j + 1; later < rules.size(); later++) {
        if (rules[later].pattern.substr(0, 3) != rules[j].pattern.substr(0, 3)) continue;
        headOfRule[j] = headOfRule[later] = static_cast<int>(entries.size());
      }
      if (headOfRule[j] >= 0) entries.push_back({rules[j].pattern.substr(0, 3), "", -1, true});
    }
    entries.push_back({rules[j].pattern, rules[j].replacement, headOfRule[j], false});
  }
  // Signed arithmetic makes a pattern longer than the text give -1. So does a start beyond the
  // end, which is possible once the text has shrunk.
  const auto occurrence = [&text](const std::string& pattern, int from) {
    for (int at = from; at + static_cast<int>(pattern.size()) <= static_cast<int>(text.size());
         at++) {
      if (text.compare(static_cast<std::size_t>(at), pattern.size(), pattern) == 0) return at;
    }
    return -1;
  };

  if (text.empty() || text[0] != ' ') text = " " + text;
  std::vector<int> result(entries.size(), 0);
  int lastMatchedHead = -1;
  int matchPosition = 0;
  for (std::size_t e = 0; e < entries.size(); e++) {
    const Entry& entry = entries[e];
    if (entry.head >= 0 && result[static_cast<std::size_t>(entry.head)] == 0) continue;
    // A match that rules in between have formed in front of the head's position is passed over, as
    // in Apply.
    const int start = entry.head >= 0 && entry.head == lastMatchedHead ? matchPosition : 0;
    int at = occurrence(entry.pattern, start);
    if (entry.isHead) {
      result[e] = at >= 0;
      if (at >= 0) lastMatchedHead = static_cast<int>(e);
      // A head that isn't found resets the position but not lastMatchedHead, so rules of the group
      // found before it search from the front again.
      matchPosition = at >= 0 ? at : 0;
      continue;
    }
    // Searches again from the same place, not behind the replacement: "ab" to "a" takes " abbb "
    // to " abb ", " ab " and " a ".
    for (; at >= 0; at = occurrence(entry.pattern, at)) {
      const auto begin = static_cast<std::size_t>(at);
      text = text.substr(0, begin) + entry.replacement + text.substr(begin + entry.pattern.size());
    }
  }
  return text.empty() || text == " " ? ", " : text;
}

TEST(RewriteRules, RewritesAsDefinedOnRandomRulesAndTexts) {
  std::mt19937 random(testing::Seed(20240611));
  const auto randomText = [&random](std::size_t least, std::size_t most) {
    std::string text(least + random() % (most - least + 1), '\0');
    // With four characters, shared prefixes and matches are frequent.
    for (char& c : text) c = "ab '"[random() % 4];
    return text;
  };
  int groupsThatMatter = 0;
  for (int round = 0; round < 5000; round++) {
    std::vector<Rule> rules;
    while (rules.size() < 12) {
      Rule rule{randomText(1, 6), randomText(0, 5)};
      // The constructor would refuse the rules left out here, and SlowRewrite might not end on
      // them.
      if (rule.replacement.find(rule.pattern) == std::string::npos) rules.push_back(rule);
    }
    const std::string text = randomText(0, 20);
    const std::string expected = SlowRewrite(rules, text);
    ASSERT_EQ(Rewrite(rules, text), expected) << "round " << round << ", text '" << text << "'";

    // Each rule alone is in no group: then every rule has its turn.
    std::string ungrouped = text;
    for (const Rule& rule : rules) ungrouped = SlowRewrite({rule}, ungrouped);
    groupsThatMatter += ungrouped != expected;
  }
  // Needs a difference in at least 101 of the 5000 rounds, so rules and texts too tame to tell the
  // two ways apart fail the test.
  EXPECT_GT(groupsThatMatter, 100);
}

TEST(RewriteRules, HandWorkedTexts) {
  // In the second case " a b " becomes " b b ", then " c b " and " c c ": the middle space serves
  // both matches, as the replacement puts it back. In the fourth, " a " is looked for in " c d ",
  // before the second rule makes it.
  const struct {
    const char* what;
    std::vector<Rule> rules;
    const char* text;
    const char* expected;
  } cases[] = {
      {"a space is put in front", {{" a ", " b "}}, "a ", " b "},
      {"rules see what earlier ones made", {{" a ", " b "}, {" b ", " c "}}, " a b ", " c c "},
      {"a replacement can complete the pattern", {{"ab", "a"}}, " abbb ", " a "},
      {"the group's characters appear too late: its second rule is skipped",
       {{" a b ", " x "}, {" c ", " a "}, {" a d ", " y "}},
       " c d ",
       " a d "},
      {"the same rule alone has its turn", {{" c ", " a "}, {" a d ", " y "}}, " c d ", " y "},
      {"nothing is left", {{" a ", " "}}, " a ", ", "},
      {"a pattern as wide as its field", {{"abcdefgh", "x"}}, " abcdefgh ", " x "},
  };
  for (const auto& c : cases) EXPECT_EQ(Rewrite(c.rules, c.text), c.expected) << c.what;
}

TEST(RewriteRules, RefusesRulesThatNeverEnd) {
  const Rule endless[] = {{"", ""}, {"", "a"}, {"a", "a"}, {"a", "ab"}, {"a", "ba"}};
  // The bad rule comes second, to see that the check goes beyond the first one.
  for (const Rule& rule : endless) {
    EXPECT_THROW(Rewrite({{"x", "y"}, rule}, "a"), DataError)
        << rule.pattern << " -> " << rule.replacement;
  }
  // Each of these comes to an end, but all together double the text forty times.
  std::vector<Rule> doubling;
  for (int i = 0; i < 40; i++) {
    const std::string next(1, static_cast<char>('A' + i + 1));
    doubling.push_back({std::string(1, static_cast<char>('A' + i)), next + next});
  }
  // The budget is (40 + 64) * (1024 + 16) = 108160 steps, at 64 for a replacement. Ten rules make
  // 1023 replacements, 65472 steps; the eleventh would need 1024 more, so it throws there, before
  // the size limit of 4112 is reached.
  EXPECT_THROW(Rewrite(doubling, "A"), LimitError);
}

}  // namespace
}  // namespace tessal
