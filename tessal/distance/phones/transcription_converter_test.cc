#include "tessal/distance/phones/transcription_converter.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <utility>
#include <vector>

#include "tessal/platform/error.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

constexpr std::size_t kSymbolWidth = 3;
constexpr std::size_t kRuleWidth = 10;

// A phone alphabet with its rules, as a model holds it.
struct Alphabet {
  Alphabet(const std::vector<std::string>& phones,
           const std::vector<std::pair<std::string, std::string>>& ruleList) {
    const auto add = [](std::string& table, const std::string& text, std::size_t width) {
      table += text + std::string(width - text.size(), '\0');
    };
    for (const std::string& phone : phones) add(symbols, phone, kSymbolWidth);
    for (const auto& [pattern, replacement] : ruleList) {
      add(rules, pattern, kRuleWidth);
      add(rules, replacement, kRuleWidth);
    }
    set.nbrSymbols = static_cast<std::uint16_t>(phones.size());
    set.nbrRules = static_cast<std::uint16_t>(ruleList.size());
    set.symbolWidth = kSymbolWidth;
    set.ruleWidth = kRuleWidth;
    set.hasRules = true;
    set.hasSymbols = true;
    set.symbols = symbols;
    set.rules = rules;
  }
  std::string symbols;
  std::string rules;
  AcModPhonemeSet set;
};

const TranscriptionSettings kDefaults;

using Lists = std::vector<std::vector<PhoneId>>;

Lists Fetch(TranscriptionConverter& converter, std::string_view text) {
  Lists lists;
  for (const auto& units : converter.FetchUnits(text))
    lists.emplace_back(units.begin(), units.end());
  return lists;
}

// Phones:          0    1    2    3     4     5    6    7
const Alphabet kAlphabet({"#", "a", "t", "tS", "a:", "s", ",", "1a"},
                         {{" # # ", " # "},    // one word boundary is enough
                          {" '2 ", " ' "},     // secondary stress counts as stress
                          {" 'F ", " ' "},     // and so do falling tones
                          {" 'K ", " ' "},     //
                          {" ' a ", " 1a "},   // a stressed "a" is a phone of its own
                          {" ' ", " '"},       // other stressed vowels aren't
                          {" X ", " s t "}});  // known to the rules only

TEST(TranscriptionConverter, HandWorkedTexts) {
  TranscriptionConverter converter(kAlphabet.set, kDefaults, std::pmr::new_delete_resource());
  const struct {
    const char* text;
    Lists expected;
  } cases[] = {
      {"tat", {{2, 1, 2}}},
      {" t a t ", {{2, 1, 2}}},
      {"tSa:", {{3, 4}}},   // the longest symbol counts
      {"Xa", {{5, 2, 1}}},  // a token that only the rules know
      {"'ta", {{2, 7}}},    // the stress moves to the vowel
      {"'2ta", {{2, 7}}},   // and so does the secondary one
      {"'Fta'Kta", {{2, 7, 2, 7}}},
      {"''a", {{7}}},            // the last of several marks stays
      {"'ta:", {{2, 4}}},        // "'a:" is as good as "a:"
      {"t'2a:t", {{2, 4, 2}}},   //
      {"'a't", {{7, 2}}},        // no vowel is left for the second mark
      {"'t'a:", {{2, 4}}},       // the vowel has its own mark: the first one goes
      {"\"t\"a", {{2, 1}}},      // quotes say nothing
      {"#ta#", {{0, 2, 1, 0}}},  //
      {"t##a", {{2, 0, 1}}},     //
      {"", {{6}}},               // silence
      {"#", {{0}}},              //
      {"\"", {}},                // nothing is left
      {"tqa", {}},               // no such phone
      {"t\ta", {}},              // not printable
      {"t\xE4", {}},             //
      {"'t", {{2}}},             //
      // Parts: "#ta#" and "#t", joined directly and with one more "#" between them.
      {"ta_t", {{0, 2, 1, 0, 0, 2}, {0, 2, 1, 0, 0, 0, 2}}},
      {"ta__t", {{0, 2, 1, 0, 0, 2}, {0, 2, 1, 0, 0, 0, 2}}},
      {"# #ta#_#t", {{0, 2, 1, 0, 0, 2}, {0, 2, 1, 0, 0, 0, 2}}},
      {"ta_tq", {}},  // one part that can't be converted is enough
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Fetch(converter, c.text), c.expected) << '"' << c.text << '"';
    EXPECT_EQ(Fetch(converter, c.text), c.expected) << '"' << c.text << "\" from the cache";
  }
  // Callers may count the NUL at the end.
  EXPECT_EQ(Fetch(converter, std::string_view("ta\0", 3)), (Lists{{2, 1}}));
}

TEST(TranscriptionConverter, TokensThatRulesMake) {
  const Alphabet alphabet({"a", "b", "#"}, {{" b ", " zz "},       // no phone
                                            {" # a", " a"},        //
                                            {" a a ", " a \"x "},  // a quoted token
                                            {" a # ", " a b"}});   // the last token has no space
  TranscriptionConverter converter(alphabet.set, kDefaults, std::pmr::new_delete_resource());
  EXPECT_EQ(Fetch(converter, "ab"), Lists{});
  EXPECT_EQ(Fetch(converter, "aa"), (Lists{{0}}));
  EXPECT_EQ(Fetch(converter, "a#"), (Lists{{0}}));
}

TEST(TranscriptionConverter, ListsAreTheSameWithAndWithoutCache) {
  TranscriptionConverter cached(kAlphabet.set, kDefaults, std::pmr::new_delete_resource());
  const TranscriptionSettings fiveSlots{.cacheSize = 200}, noCache{.cacheSize = 0};
  TranscriptionConverter small(kAlphabet.set, fiveSlots, std::pmr::new_delete_resource());
  TranscriptionConverter uncached(kAlphabet.set, noCache, std::pmr::new_delete_resource());
  std::mt19937 random(testing::Seed(7));
  const std::string_view tokens[] = {"a",  "t", "tS", "a:", "s",  "'",
                                     "'2", "#", "_",  "X",  "\"", " "};
  int converted = 0;
  for (int round = 0; round < 5000; round++) {
    std::string text;
    for (std::size_t n = random() % 12; n > 0; n--) text += tokens[random() % std::size(tokens)];
    const Lists expected = Fetch(uncached, text);
    ASSERT_EQ(Fetch(cached, text), expected) << '"' << text << '"';
    ASSERT_EQ(Fetch(small, text), expected) << '"' << text << '"';
    converted += !expected.empty();
  }
  EXPECT_GT(converted, 3000);
}

TEST(TranscriptionConverter, MaxPhonesCutsBothLists) {
  TranscriptionSettings settings{.maxPhones = 3};
  TranscriptionConverter converter(kAlphabet.set, settings, std::pmr::new_delete_resource());
  EXPECT_EQ(Fetch(converter, "tatat"), (Lists{{2, 1, 2}}));
  EXPECT_EQ(Fetch(converter, "tat_a"), (Lists{{0, 2, 1}}));  // the second list is the same now
  settings.maxPhones = 5;
  EXPECT_EQ(Fetch(converter, "t_a"), (Lists{{0, 2, 0, 0, 1}, {0, 2, 0, 0, 0}}));
}

TEST(TranscriptionConverter, CachesOfAllSizes) {
  TranscriptionSettings settings;
  TranscriptionConverter converter(kAlphabet.set, settings, std::pmr::new_delete_resource());
  const std::pair<ParamValue, ParamValue> sizes[] = {{1, 20}, {39, 20}, {40, 20},       {64000, 0},
                                                     {10, 1}, {10, 3},  {200000, 65535}};
  for (const auto& [cacheSize, entrySize] : sizes) {
    settings = {.cacheSize = cacheSize, .maxStringSize = entrySize};
    converter.RebuildCache();
    for (int i = 0; i < 2; i++) {
      EXPECT_EQ(Fetch(converter, "tat"), (Lists{{2, 1, 2}})) << cacheSize << ", " << entrySize;
      EXPECT_EQ(Fetch(converter, "a"), (Lists{{1}})) << cacheSize << ", " << entrySize;
    }
  }
  settings.maxStringSize = 65536;
  EXPECT_THROW(converter.RebuildCache(), LimitError);
  EXPECT_EQ(Fetch(converter, "tat"), (Lists{{2, 1, 2}}));
}

TEST(TranscriptionConverter, SurvivesRunningOutOfMemory) {
  testing::CountingResource memory;
  {
    TranscriptionConverter converter(kAlphabet.set, kDefaults, &memory);
    const std::string_view text = "tSa:tSa:tSa:tSa:tSa:tSa:tSa:tSa:_tSa:'tSa:tSa:tSa:tSa:tSa:tSa:";
    const std::size_t globalAllocations = testing::GlobalAllocations();
    std::size_t failures = 0;
    for (bool done = false; !done;) {
      memory.FailAfter(failures);
      try {
        done = converter.FetchUnits(text).size() == 2;
      } catch (const std::bad_alloc&) {
        failures++;
      }
    }
    EXPECT_EQ(testing::GlobalAllocations(), globalAllocations);
    EXPECT_GT(failures, 5u);
    memory.FailAfter(SIZE_MAX);
    EXPECT_EQ(Fetch(converter, "tat"), (Lists{{2, 1, 2}}));
  }
  EXPECT_EQ(memory.bytesInUse(), 0u);
}

TEST(TranscriptionConverter, NeedsRulesAndSymbols) {
  Alphabet noRules({"a", "#"}, {});
  Alphabet noSymbols({}, {{" a ", " b "}});
  noRules.set.hasRules = false;
  noSymbols.set.hasSymbols = false;
  for (const Alphabet* alphabet : {&noRules, &noSymbols}) {
    TranscriptionConverter converter(alphabet->set, kDefaults, std::pmr::new_delete_resource());
    try {
      converter.FetchUnits("a");
      ADD_FAILURE() << "converted without an alphabet";
    } catch (const InternalError& error) {
      EXPECT_EQ(error.code(), 0x7de65041u);
    }
  }

  const Alphabet emptyTable({"a", "#"}, {});
  TranscriptionConverter converter(emptyTable.set, kDefaults, std::pmr::new_delete_resource());
  EXPECT_EQ(Fetch(converter, "a#a"), (Lists{{0, 1, 0}}));
}

}  // namespace
}  // namespace tessal
