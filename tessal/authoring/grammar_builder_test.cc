/*
 * Checks grammars in two ways. Some are stored, loaded and listed as phrases with weights, which
 * shows how slots are filled and how shared beginnings keep their weights. Others are searched
 * with score matrices in which the units said cost nothing and the rest cost 100, so a fitting
 * path costs just its phrase weights. The model for those searches has units that depend on the
 * neighbouring phones and on word edges, so a wrong context in the dictionary shows up as a higher
 * cost.
 */
#include "tessal/authoring/grammar_builder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstdlib>
#include <stdexcept>

#include "tessal/authoring/model_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/phrases.h"
#include "tessal/testing/reference_search.h"

namespace tessal::authoring {
namespace {

// Slots can be filled once a grammar has been stored and loaded, hence the way through the
// archive.
Ref<LayeredFstContext> MakeAndLoad(std::vector<std::string> phrases,
                                   std::vector<fst::Weight> weights = {}) {
  // "<pip>" is written like a slot but is in the list, so it must be treated as a word.
  const std::vector<GrammarWord> words = {{"call", {"kol"}}, {"ann", {"an"}},   {"bob", {"bob"}},
                                          {"in", {"in"}},    {"rome", {"rom"}}, {"<pip>", {"pip"}}};
  const auto grammar =
      MakeGrammar(testing::LetterModel(),
                  {.words = words, .phrases = std::move(phrases), .weights = std::move(weights)});
  return testing::LoadGrammar(ArchiveToBytes(*grammar));
}

// The same as if all phrases had been written out.
TEST(GrammarBuilderTest, SlotsTakeOtherGrammars) {
  // The 5 belongs to "<town>"; the fourth phrase has no weight given and gets 0.
  const auto grammar = MakeAndLoad(
      {"call <who>", "call <who> in <town>", "<town>", "<pip> <who> <town>"}, {0, 0, 5});
  auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
  EXPECT_EQ(slots.FetchFreeSlots(), (std::vector<std::string>{"who", "town"}));
  // Every phrase has a slot in it, so none can be completed yet.
  EXPECT_TRUE(testing::PhrasesOf(*grammar).empty());
  slots.AddGuest("who", MakeAndLoad({"ann", "bob in rome"}), false);
  // "town" is still open, so "call <who>" is the one phrase that can be completed, once for each
  // phrase of the guest.
  EXPECT_EQ(testing::PhrasesOf(*grammar),
            testing::PhrasesOf(*MakeAndLoad({"call ann", "call bob in rome"})));
  slots.AddGuest("town", MakeAndLoad({"rome"}), false);
  // With two ways to fill "who" and one for "town", the four phrases give 2 + 2 + 1 + 2 = 7.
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
  // The difference is taken without its sign, so the order in which the phrases are listed doesn't
  // matter.
  EXPECT_EQ(std::abs(weights[0] - weights[1]), 5);
}

// Its phones "a" and "b" have two units each, which are others beside an "a" and where words begin
// or end. "#" is the pause.
Ref<AcMod> LoadPreciseModel() {
  // Four full levels have 1 + 2 + 4 + 8 = 15 questions and 16 leaves below them. Three phones with
  // two parts make six trees, and so 96 units, numbered from 1.
  constexpr std::uint16_t kNbrPhones = 3, kNbrParts = 2, kNbrAsked = 15;
  ModelSpec spec;
  std::vector<PhoneticTreeNode> nodes;
  std::vector<std::uint32_t> roots;
  std::uint16_t unit = 1;
  for (int part = 0; part < kNbrPhones * kNbrParts; ++part) {
    roots.push_back(static_cast<std::uint32_t>(nodes.size()));
    // Level by level: "is the phone before it an a?", "behind it?", "does the word begin?", "end?".
    for (std::uint16_t i = 0; i < kNbrAsked; ++i) {
      constexpr std::pair<std::int8_t, std::uint16_t> kQuestions[] = {
          {-1, 0}, {1, 0}, {0, 1}, {0, 2}};
      // The bit width gives the level: node 0 asks the first question, nodes 1 and 2 the second, 3
      // to 6 the third and 7 to 14 the fourth.
      const auto [position, question] = kQuestions[std::bit_width(i + 1u) - 1];
      // The last two fields are distances from the node itself. Node 3 has 4 and 5, which lead to
      // nodes 7 and 8; node 14 leads to 29 and 30, the last two leaves.
      nodes.push_back({position, 0, question, static_cast<std::uint16_t>(i + 1),
                       static_cast<std::uint16_t>(i + 2)});
    }
    // Leaves carry a unit in the field where the nodes above carry a question.
    for (int i = 0; i <= kNbrAsked; ++i) nodes.push_back({-128, 0, unit++, 1, 0});
  }
  const std::vector<std::uint8_t> treesPerPhone(kNbrPhones, kNbrParts);
  // Four phones, "any" among them, by three questions. The one yes set here is that of phone 0,
  // "a", to question 0.
  std::vector<std::uint8_t> answers((kNbrPhones + 1) * 3);
  answers[0] = 1;
  PhoneticTree& tree = spec.tree.emplace();
  tree.nbrPhones = tree.pausePhone = 2;
  tree.nbrQuestions = 3;
  tree.nbrRootsPerPhone = kNbrParts;
  tree.anyPhone = kNbrPhones;
  tree.treesPerPhone = treesPerPhone;
  tree.answers = answers;
  tree.roots = roots;
  tree.nodes = nodes;
  // `unit` is one past the last by now, so unit - 1 is the number of units, 96.
  const RandomMixtures mixtures(1, unit - 1u, 1, spec.featureDim);
  mixtures.FillIn(spec);
  return LoadModel(spec);
}

class SpokenGrammarTest : public ::testing::Test {
 protected:
  using Scores = testing::MatrixScores::Matrix;

  // The weight 3 falls on the first phrase; a second one costs nothing.
  Ref<SimpleFstContext> Make(std::vector<std::string> phrases, bool isLoop = false) {
    return MakeGrammar(model_, {.words = {{"one", {"abba", "ba"}, 7}, {"two", {"aab"}}},
                                .phrases = std::move(phrases),
                                .isLoop = isLoop,
                                .weights = {3}});
  }
  // A frame for each unit of a word that stands between pauses; "#" is a pause.
  void Say(std::string_view phones) {
    std::vector<PhoneId> ids;
    for (const char phone : phones) ids.push_back(phone == '#' ? 2 : phone == 'a' ? 0 : 1);
    const std::uint8_t flags = phones == "#" ? 0 : kStartsWord | kEndsWord;
    // Words get the pause on both sides and both edge flags, as MakeGrammar gives them, so that
    // the same units come out of the trees.
    const PhoneId beside = phones == "#" ? 3 : 2;
    const AcModUnitSequence said = model_->BorrowPhoneticTree().FetchUnitSequence(
        ids, beside, beside, flags, std::pmr::get_default_resource());
    for (const UnitId unit : said.units) {
      // Adds a frame that costs 100 for each unit but the one said, which is free.
      scores_.emplace_back(model_->GetHeader().NbrStates(), Score{100})[unit] = 0;
    }
  }
  // What was said costs, and its words.
  static std::pair<std::int64_t, std::vector<fst::Label>> Find(SimpleFstContext& grammar,
                                                               const Scores& scores) {
    const testing::ReferencePath path =
        testing::FindBestPath(*grammar.FetchSearchFst(), *grammar.BorrowHmmDict(), scores);
    std::vector<fst::Label> words;
    for (const testing::ReferenceWord& word : path.words) words.push_back(word.label);
    return {path.cost, words};
  }

  const Ref<AcMod> model_ = LoadPreciseModel();
  Scores scores_;
};

TEST_F(SpokenGrammarTest, FitsItsPhrasesInBothDirections) {
  using Found = std::pair<std::int64_t, std::vector<fst::Label>>;
  for (const char* const way : {"abba", "ba"}) {
    // Say appends, so the frames of the previous pronunciation have to go first.
    scores_.clear();
    for (const char* const said : {"#", way, "#", "#", "aab", "#"}) Say(said);
    const Scores all = scores_;
    // The pause and "one" at two frames a phone: 2 + 8 = 10 for "abba". The recording then stops
    // before "two".
    const Scores first(all.begin(), all.begin() + 2 + 2 * std::ssize(std::string_view(way)));
    Scores back = all, firstBack = first;
    std::ranges::reverse(back);
    std::ranges::reverse(firstBack);

    const auto grammar = Make({"one two"});
    // Nothing but the phrase's weight of 3 is paid, so every frame fits.
    EXPECT_EQ(Find(*grammar, all), (Found{3, {1, 2}}));
    const Found tooShort = Find(*grammar, first);
    EXPECT_GT(tooShort.first, 3);
    EXPECT_EQ(grammar->GetUserId(1).low, 7u);
    // This changes the grammar in place, so the forward searches have to come first.
    TurnRound(*grammar);
    EXPECT_EQ(Find(*grammar, back), (Found{3, {2, 1}}));
    // Speech that doesn't fit must cost the same in both directions.
    EXPECT_EQ(Find(*grammar, firstBack).first, tooShort.first);
  }
}

TEST_F(SpokenGrammarTest, LoopsTakePhraseAfterPhrase) {
  for (const char* const said : {"aab", "ba", "aab"}) Say(said);
  // The frames say "two one two": the phrase "one" costs 3 and "two" nothing. Without the loop,
  // one phrase has to cover all three words.
  EXPECT_EQ(Find(*Make({"one", "two"}, true), scores_).first, 3);
  EXPECT_GT(Find(*Make({"one", "two"}), scores_).first, 3);
}

TEST(GrammarBuilderTest, OnlyWholeNamesAreSlots) {
  for (const char* word : {"<>", "<who", "who>", "<a>:<b>", "<<a>>", "who"}) {
    EXPECT_EQ(FindSlotName(word), std::nullopt) << word;
    // These aren't in the word list either, so a phrase made of one is an unknown word.
    EXPECT_THROW(MakeAndLoad({word}), std::runtime_error) << word;
  }
}

}  // namespace
}  // namespace tessal::authoring
