/*
 * Checks which words and which status come out of lists of records, using a small model filled
 * with random mixtures. Each case of the table holds records, the expected words as strings and
 * the expected status; one loop builds an expansion for each and compares both.
 */
#include "tessal/distance/lexicon/transcription_expansion.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/ac_mod.h"

namespace tessal {
namespace {

MemoryResource* const kMemory = std::pmr::new_delete_resource();

TranscriptionItem Text(std::string_view text) { return {TranscriptionType::Text, text, {}}; }

// "abc|d": units 'a', 'b', 'c' of one item, and 'd' of the next one of a word.
std::vector<std::string> Words(const TranscriptionExpansion& expansion) {
  std::vector<std::string> words;
  for (std::size_t i = 0; i < expansion.size(); i++) {
    std::string word;
    for (const TranscriptionItem& item : expansion[i]) {
      if (!word.empty()) word += '|';
      word += item.type == TranscriptionType::Units ? "units " : "";
      // Phone 0 becomes 'a', so the list {3, 4} reads "de".
      for (const PhoneId phone : item.phones) word += static_cast<char>('a' + phone);
    }
    words.push_back(word);
  }
  return words;
}

TEST(TranscriptionExpansion, TakesRecordsAsFarAsTheyCanBeUsed) {
  authoring::ModelSpec spec;
  spec.phones = {"a", "b", "#"};  // phones 0, 1, 2
  const authoring::RandomMixtures mixtures(1, 3, 1, spec.featureDim);
  mixtures.FillIn(spec);
  const Ref<AcMod> model = authoring::LoadModel(spec);

  // Both lie beyond the model's phones 0 to 2, so "de" in a result marks an item that was passed
  // on without conversion.
  const std::vector<PhoneId> phones = {3, 4};
  const TranscriptionItem ready{TranscriptionType::Phones, {}, phones};
  const TranscriptionItem units{TranscriptionType::Units, {}, phones};
  // A type that AddItem has no case for, so it counts as a bad item.
  const TranscriptionItem unknown{static_cast<TranscriptionType>(5), {}, phones};
  const auto none = std::nullopt;
  using Items = std::vector<TranscriptionItem>;
  struct Word {
    Items items;
    bool skip = false;
  };
  // In "one bad item", Text("x") fails as item 1 of record 1, before the unknown item 2. The good
  // item still gives "de", hence {true, 1, 1}.
  const struct {
    const char* what;
    std::vector<Word> words;
    std::vector<std::string> expected;
    TranscriptionStatus status;
  } cases[] = {
      {"no records", {}, {}, {true, none, none}},
      {"ready items", {{{ready, units}}, {{ready}}}, {"de|units de", "de"}, {true, none, none}},
      {"texts", {{{Text("ab"), Text("b")}}, {{Text("a")}}}, {"ab|b", "a"}, {true, none, none}},
      {"a text with two phone lists", {{{Text("a_b")}}}, {"caccb|cacccb"}, {true, none, none}},
      {"one bad item", {{{ready}}, {{ready, Text("x"), unknown}}}, {"de", "de"}, {true, 1, 1}},
      {"only bad items", {{{ready}}, {{unknown, Text("x")}}, {{ready}}}, {"de"}, {false, 1, 0}},
      {"no items", {{{ready}}, {{}}, {{ready}}}, {"de"}, {false, 1, none}},
      {"no items after a bad one", {{{Text("x"), ready}}, {{}}}, {"de"}, {false, 0, 0}},
      {"skipped", {{{unknown}, true}, {{ready}}, {{}, true}}, {"de"}, {true, none, none}},
  };
  for (const auto& c : cases) {
    std::vector<PronunciationRecord> records;
    // A record only points at its items; they stay in the table, which outlives the expansion.
    for (const Word& word : c.words) records.push_back({word.items, word.skip});
    const TranscriptionExpansion expansion(records, *model, kMemory);
    EXPECT_EQ(Words(expansion), c.expected) << c.what;
    EXPECT_EQ(expansion.status(), c.status) << c.what;
  }
}

}  // namespace
}  // namespace tessal
