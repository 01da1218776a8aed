#include "tessal/authoring/grammar_builder.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <stdexcept>

#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/phrases.h"

namespace tessal::authoring {
namespace {

Ref<LayeredFstContext> MakeAndLoad(std::vector<std::string> phrases,
                                   std::vector<fst::Weight> weights = {}) {
  const std::vector<GrammarWord> words = {{"call", {"kol"}}, {"ann", {"an"}},   {"bob", {"bob"}},
                                          {"in", {"in"}},    {"rome", {"rom"}}, {"<pip>", {"pip"}}};
  const auto grammar =
      MakeGrammar(testing::LetterModel(),
                  {.words = words, .phrases = std::move(phrases), .weights = std::move(weights)});
  return testing::LoadGrammar(ArchiveToBytes(*grammar));
}

// The same as if all phrases had been written out.
TEST(GrammarBuilderTest, SlotsTakeOtherGrammars) {
  const auto grammar = MakeAndLoad(
      {"call <who>", "call <who> in <town>", "<town>", "<pip> <who> <town>"}, {0, 0, 5});
  auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
  EXPECT_EQ(slots.FetchFreeSlots(), (std::vector<std::string>{"who", "town"}));
  EXPECT_TRUE(testing::PhrasesOf(*grammar).empty());
  slots.AddGuest("who", MakeAndLoad({"ann", "bob in rome"}), false);
  EXPECT_EQ(testing::PhrasesOf(*grammar),
            testing::PhrasesOf(*MakeAndLoad({"call ann", "call bob in rome"})));
  slots.AddGuest("town", MakeAndLoad({"rome"}), false);
  EXPECT_EQ(testing::PhrasesOf(*grammar),
            testing::PhrasesOf(*MakeAndLoad(
                {"call ann", "call bob in rome", "call ann in rome", "call bob in rome in rome",
                 "rome", "<pip> ann rome", "<pip> bob in rome rome"},
                {0, 0, 0, 0, 5})));
}

TEST(GrammarBuilderTest, PhrasesThatBeginAlikeHaveTheirOwnWeights) {
  std::vector<std::int64_t> weights;
  for (const testing::Phrase& phrase :
       testing::PhrasesOf(*MakeAndLoad({"call ann", "call bob"}, {0, 5}))) {
    weights.push_back(phrase.weight);
  }
  ASSERT_EQ(weights.size(), 2u);
  EXPECT_EQ(std::abs(weights[0] - weights[1]), 5);
}

TEST(GrammarBuilderTest, OnlyWholeNamesAreSlots) {
  for (const char* word : {"<>", "<who", "who>", "<a>:<b>", "<<a>>", "who"}) {
    EXPECT_EQ(FindSlotName(word), std::nullopt) << word;
    EXPECT_THROW(MakeAndLoad({word}), std::runtime_error) << word;
  }
}

}  // namespace
}  // namespace tessal::authoring
