/*
 * Compares the lists that TreeContext builds, stores and merges with what plain code derives from
 * the texts of a grammar. UnitOf and UnitsOf say which units a word must have, ExpectedWays joins
 * them to phrases, and HeardWaysOf brings the tree and dictionary of a list into the same form.
 * Describe adds names and pronunciations, and serves where a refused or failed change must leave
 * no trace. Random grammars come from a seeded generator, so the order of the draws is part of
 * each test.
 */
#include "tessal/treectx/words/tree_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <set>

#include "tessal/authoring/model_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/seed.h"

namespace tessal {
namespace {

using authoring::GrammarSpec;
using authoring::MakeWordList;
using authoring::WaysOf;
using authoring::WordTreeWay;
using ::testing::ElementsAre;

// "a" is phone 1.
constexpr PhoneId kPause = 6;
// UnitOf sees only the lowest two bits of a neighbour. So 8 counts like "d", which is 4, and the
// pause, 6, like "b", which is 2.
constexpr PhoneId kAnyPhone = 8;

const Ref<AcMod>& Model() {
  static const Ref<AcMod> model = testing::LoadNeighbourModel("abcde");
  return model;
}

// What the model says, told without it: the lowest two bits of both neighbours count.
constexpr UnitId kPauseUnit = 1;
// Every centre phone has 16 units in a row, the first from 3 on, and each neighbour picks with two
// bits, the lowest one first. "a" between pauses has the bits 0, 1, 0, 1, which make 5, so its
// unit is 3 + 5 = 8; for "b" it is 3 + 16 + 5 = 24.
UnitId UnitOf(int left, int centre, int right) {
  int unit = centre - 1;
  for (const int bit : {left, left >> 1, right, right >> 1}) unit = 2 * unit + bit % 2;
  return static_cast<UnitId>(3 + unit);
}

// A way to say some words, with the units that are heard and the pauses between the words.
struct HeardWay {
  std::vector<UnitId> units;
  std::vector<std::string> words;  // text and user id
  // Compares the units first and then the words. Sorting and the set in ExpectedWays need this
  // order, and two words that sound the same stay different ways.
  friend auto operator<=>(const HeardWay&, const HeardWay&) = default;
};

std::string NameOf(TreeContext& list, std::uint32_t word) {
  // A word without a user id reads 4294967295 here, the same as ExpectedWays prints for the id
  // 0xFFFFFFFF.
  return list.FetchString(word).value_or("") + "/" + std::to_string(list.GetUserId(word).low);
}

std::vector<HeardWay> HeardWaysOf(TreeContext& list) {
  std::vector<HeardWay> ways;
  for (const WordTreeWay& way : WaysOf(list.GetTree())) {
    HeardWay& heard = ways.emplace_back();
    for (const std::uint16_t entry : way.entries) {
      // An entry may hold several units. They are strung together, so it makes no difference how a
      // list divides them among its entries.
      for (const UnitId unit : list.GetHmmDict()[entry].units()) heard.units.push_back(unit);
    }
    for (const std::uint32_t word : way.words) heard.words.push_back(NameOf(list, word));
  }
  // The tree has an order of its own, hence the sorting. Nothing is merged: a way that is in the
  // tree twice shows up twice, and differs from what is expected.
  std::ranges::sort(ways);
  return ways;
}

// The units of phones between pauses. `treeType` is that of the list.
std::vector<UnitId> UnitsOf(const std::string& letters, std::uint32_t treeType) {
  std::vector<PhoneId> phones = {kPause};
  for (const char letter : letters) phones.push_back(static_cast<PhoneId>(letter - 'a' + 1));
  phones.push_back(kPause);
  std::vector<UnitId> units;
  for (std::size_t i = 1; i + 1 < phones.size(); ++i) {
    PhoneId left = phones[i - 1];
    PhoneId right = phones[i + 1];
    // In "a b c", type 0 hears "b" between "a" and "c". Type 1 still hears that "b" follows the
    // first phone, but "b" itself has any phone on both sides. Type 2 forgets the right neighbour
    // of "a" as well. A pause is known to its neighbours in all three types.
    if (treeType != 0 && left != kPause) left = kAnyPhone;
    if (treeType != 0 && right != kPause && !(treeType == 1 && i == 1)) {
      right = kAnyPhone;
    }
    units.push_back(UnitOf(left, phones[i], right));
  }
  return units;
}

// All ways to say the phrases of a grammar, from its texts alone.
std::vector<HeardWay> ExpectedWays(const GrammarSpec& grammar, std::uint32_t treeType) {
  // A set, because a word may have the same pronunciation twice, while the tree should have that
  // way once.
  std::set<HeardWay> all;
  for (const std::string& phrase : grammar.phrases) {
    // Starts with one empty way rather than none, so that the first word has something to extend.
    // Each word then multiplies the ways: 2 pronunciations followed by 3 make 6.
    std::vector<HeardWay> ways = {{}};
    std::istringstream texts(phrase);
    for (std::string text; texts >> text;) {
      // Every text of a phrase must be a word of the grammar with a user id set; neither is
      // tested.
      const auto word = std::ranges::find(grammar.words, text, &authoring::GrammarWord::text);
      std::vector<HeardWay> longer;
      for (const HeardWay& way : ways) {
        for (const std::string& said : word->pronunciations) {
          HeardWay& next = longer.emplace_back(way);
          // The pause stands between words only, not before the first or after the last one.
          if (!next.words.empty()) next.units.push_back(kPauseUnit);
          std::string letters = said;
          std::erase(letters, ' ');
          for (const UnitId unit : UnitsOf(letters, treeType)) next.units.push_back(unit);
          next.words.push_back(text + "/" + std::to_string(*word->userId));
        }
      }
      ways = std::move(longer);
    }
    all.insert(ways.begin(), ways.end());
  }
  return {all.begin(), all.end()};
}

// Some words have no user id.
GrammarSpec RandomGrammar(std::mt19937& random, std::size_t nbrPhrases, std::size_t maxWords,
                          std::uint32_t firstId = 100) {
  GrammarSpec grammar;
  for (std::uint32_t i = 0; i < 30; ++i) {
    // Words 3, 10, 17 and 24 are the ones without an id; the others count on from firstId.
    const std::uint32_t id = i % 7 == 3 ? 0xFFFFFFFF : firstId + i;
    authoring::GrammarWord word{"w" + std::to_string(i), {}, id};
    // One to three pronunciations of one to four phones each. With five phones, short ones often
    // coincide, within a word and between words.
    for (std::size_t n = 1 + random() % 3; n > 0; --n) {
      std::string& said = word.pronunciations.emplace_back();
      for (std::size_t length = 1 + random() % 4; length > 0; --length) {
        said += std::string(1, static_cast<char>('a' + random() % 5)) + " ";
      }
    }
    grammar.words.push_back(std::move(word));
  }
  std::set<std::string> phrases;
  // Goes on until there are enough different phrases. With maxWords 1 only 30 exist, so nbrPhrases
  // must not be more than that, or the loop never ends.
  while (phrases.size() < nbrPhrases) {
    std::string phrase;
    for (std::size_t n = 1 + random() % maxWords; n > 0; --n) {
      phrase += grammar.words[random() % 30].text + " ";
    }
    phrases.insert(phrase);
  }
  grammar.phrases.assign(phrases.begin(), phrases.end());
  return grammar;
}

std::vector<std::byte> Save(TreeContext& list) { return authoring::ArchiveToBytes(list); }
Ref<TreeContext> Load(std::span<const std::byte> bytes) {
  return authoring::LoadWordList(bytes, Model());
}

TEST(TreeContextTest, HasEveryWayToSayItsPhrasesAndNoOther) {
  std::mt19937 random(testing::Seed(1));
  for (std::uint32_t treeType = 0; treeType < 3; ++treeType) {
    SCOPED_TRACE(treeType);
    const GrammarSpec grammar = RandomGrammar(random, 100, 3);
    const Ref<TreeContext> list = MakeWordList(Model(), grammar, 0, treeType);
    EXPECT_EQ(HeardWaysOf(*list), ExpectedWays(grammar, treeType));

    // A stored list can be searched, and grows on.
    const Ref<TreeContext> loaded = Load(Save(*list));
    EXPECT_EQ(HeardWaysOf(*loaded), HeardWaysOf(*list));
    // Loading and storing again must give the same bytes, so nothing is lost or put in another
    // order on the way.
    EXPECT_EQ(Save(*loaded), Save(*list));
    const TranscriptionItem item{TranscriptionType::Text, "a e d c b", {}};
    // Some hosts count the zero at the end of a text, too.
    const TreeCtxWord word{std::string_view("new\0", 4), 7, {&item, 1}};
    // Both lists get the word, since the loaded one should grow exactly like the one that was
    // never in a file.
    ASSERT_TRUE(loaded->AddStrings({&word, 1}).complete);
    ASSERT_TRUE(list->AddStrings({&word, 1}).complete);
    EXPECT_EQ(HeardWaysOf(*loaded), HeardWaysOf(*list));
    EXPECT_EQ(HeardWaysOf(*Load(Save(*loaded))), HeardWaysOf(*list));
  }
}

TEST(TreeContextTest, SharesBeginningsAndKeepsEqualWordsApart) {
  const GrammarSpec grammar = {{{"x", {"b a", "b e", "b a"}}, {"c", {"c"}}},
                               {"x", "x c", "c", "c"}};
  const Ref<TreeContext> list = MakeWordList(Model(), grammar);
  // The root, "b", then "a" and "e", each with a leaf, a pause, a "c" and its leaf; and "c" with
  // two leaves.
  EXPECT_EQ(list->GetTree().nodes().GetNbrNodes(), 1u + 1 + 2 * 5 + 3);
  // Each phrase numbers its own words: 1 for "x", 2 for "x c" and 1 for each "c". The second "b a"
  // of "x" adds neither a word nor a node.
  EXPECT_EQ(list->GetNbrWords(), 5u);
}

// Everything that can be told of a list.
std::vector<std::string> Describe(TreeContext& list) {
  std::vector<std::string> lines;
  for (const HeardWay& way : HeardWaysOf(list)) {
    lines.push_back(::testing::PrintToString(way.units) + ::testing::PrintToString(way.words));
  }
  const IWordPronunciations& pronunciations = list.GetPronunciations();
  // Looks three words past the end, where a change that failed halfway could have left a text, an
  // id or a pronunciation.
  for (std::uint32_t word = 0; word < list.GetNbrWords() + 3; ++word) {
    std::string& line = lines.emplace_back(NameOf(list, word));
    const auto [begin, end] = pronunciations.GetRange(word);
    std::vector<std::uint16_t> symbols;
    for (std::uint32_t p = begin; p < end; ++p) {
      line += " " + std::to_string(static_cast<int>(pronunciations.Fetch(p, symbols))) +
              ::testing::PrintToString(symbols);
    }
  }
  // The ways alone wouldn't show a pair that was left over, so the number of pairs is compared,
  // too.
  lines.push_back(std::to_string(list.GetTree().pairs().size()));
  return lines;
}

// Runs `change` with ever more memory, until it is enough.
void ExpectAllOrNothing(const std::function<Ref<TreeContext>()>& make,
                        const std::function<void(TreeContext&)>& change) {
#if !defined(__SANITIZE_ADDRESS__)
  // The result of a change that nothing disturbs, with which the repeated ones are compared later.
  const Ref<TreeContext> changed = make();
  change(*changed);
  std::size_t nbrFailures = 0;
  // Each round allows one allocation more than the last, so the failure moves through the change
  // step by step until it gets through. The list is new in each round, and is described before
  // memory runs short.
  for (std::size_t allocations = 0;; ++allocations) {
    const Ref<TreeContext> list = make();
    const std::vector<std::string> before = Describe(*list);
    testing::FailGlobalAfter(allocations);
    bool hasFailed = false;
    try {
      change(*list);
    } catch (const std::bad_alloc&) {
      hasFailed = true;
    }
    // Must come before anything else is done, as Describe and the checks need memory themselves.
    testing::FailGlobalAfter(SIZE_MAX);
    if (!hasFailed) break;
    ++nbrFailures;
    ASSERT_EQ(Describe(*list), before) << allocations;
    // It can go on as if nothing had happened.
    change(*list);
    ASSERT_EQ(Describe(*list), Describe(*changed)) << allocations;
  }
  // If the change hardly ever failed, the rounds would have proved nothing.
  EXPECT_GT(nbrFailures, 5u);
#else
  // With the address sanitizer no allocation is made to fail, and the change is only run once.
  change(*make());
#endif
}

TEST(TreeContextTest, AChangeThatFailsLeavesTheListAsItWas) {
  const GrammarSpec grammar = {{{"x", {"a b"}, 1}, {"y", {"a", "c d"}, 2}}, {"x", "y x", "y"}};
  const auto make = [&] { return MakeWordList(Model(), grammar); };
  // A phrase of two words with two pronunciations each has four ways, so a failure can come with
  // some of them already in the tree.
  ExpectAllOrNothing(make, [](TreeContext& list) {
    const TranscriptionItem items[] = {{TranscriptionType::Text, "a b e e", {}},
                                       {TranscriptionType::Text, "d d", {}}};
    const TreeCtxWord words[] = {{"new", 3, items}, {"phrase", 4, items}};
    ASSERT_TRUE(list.AddStrings(words).complete);
  });
  const Ref<TreeContext> other =
      MakeWordList(Model(), {{{"z", {"a b d"}, 5}, {"u", {"c d", "b a"}, 6}}, {}});
  // "a b d" begins like a word of the list and "c d" is in it already, so the merge meets nodes
  // that exist and has to add others. The ids become 15 and 16.
  ExpectAllOrNothing(make, [&](TreeContext& list) { list.MergeCtx(*other, 10); });
}

void MergeStream(TreeContext& list, TreeContext& other) {
  const std::vector<std::byte> bytes = Save(other);
  // Goes through the stored bytes and ApplyUpdate, whereas MergeCtx takes a live list.
  list.QueryInterface<IPatchable>()->ApplyUpdate(
      OpenMemoryReader(bytes, std::pmr::new_delete_resource()), nullptr);
}

TEST(TreeContextTest, RefusesWhatItCantUse) {
  const Ref<TreeContext> list = MakeWordList(Model(), {{{"x", {"a b"}, 1}}, {}});
  const std::vector<std::string> before = Describe(*list);
  const TranscriptionItem good{TranscriptionType::Text, "c", {}};
  const TranscriptionItem bad{TranscriptionType::Text, "q", {}};
  const TreeCtxWord words[] = {{"good", 2, {&good, 1}}, {"bad", 3, {&bad, 1}}};
  // The status blames item 0 of word 1. The good word before it isn't added either, which the
  // comparison with `before` shows below.
  EXPECT_EQ(list->AddStrings(words), (TranscriptionStatus{false, 1, 0}));
  const PhoneId unknown[] = {1, 99};
  // Letters that have no phone give a status, but a phone number that the model lacks is an
  // exception.
  const TranscriptionItem phones{TranscriptionType::Phones, {}, unknown};
  const TreeCtxWord word{"unknown", 3, {&phones, 1}};
  EXPECT_THROW(list->AddStrings({&word, 1}), ArgError);

  // While a recogniser has the list, adding, both kinds of merging and storing are refused, even
  // for words that would fit. The same good word is taken once the list is unloaded.
  list->LoadOnRecognizer();
  EXPECT_THROW(list->AddStrings({words, 1}), StateError);
  EXPECT_THROW(list->MergeCtx(*MakeWordList(Model(), {{{"x", {"a b"}, 1}}, {}}), 0), StateError);
  EXPECT_THROW(MergeStream(*list, *MakeWordList(Model(), {{{"x", {"a b"}, 1}}, {}})), StateError);
  EXPECT_THROW(Save(*list), StateError);
  list->UnloadFromRecognizer();
  EXPECT_EQ(Describe(*list), before);
  EXPECT_TRUE(list->AddStrings({words, 1}).complete);

  EXPECT_THROW(TreeContext(Model(), 0, 3), NotSupportedError);
}

TEST(TreeContextTest, TakesWordsThatWereLearntAsUnits) {
  const Ref<TreeContext> list = MakeWordList(Model(), {{{"x", {"a"}}}, {}});
  const std::uint16_t units[] = {0x8003, 0x8004, 0x8005};
  const TranscriptionItem item{TranscriptionType::Units, {}, units};
  const TreeCtxWord word{"learnt", 7, {&item, 1}};
  ASSERT_TRUE(list->AddStrings({&word, 1}).complete);
  const Ref<TreeContext> loaded = Load(Save(*list));
  const std::vector<WordTreeWay> ways = WaysOf(loaded->GetTree());
  // The way of "x" comes first, so the learnt word is ways[1]. Its three units take two entries,
  // two units in the first and one in the second, and keep this form in a file.
  ASSERT_EQ(ways.size(), 2u);
  ASSERT_EQ(ways[1].entries.size(), 2u);
  EXPECT_THAT(loaded->GetHmmDict()[ways[1].entries[0]].units(), ElementsAre(0x8003, 0x8004));
  EXPECT_THAT(loaded->GetHmmDict()[ways[1].entries[1]].units(), ElementsAre(0x8005));
  EXPECT_EQ(Describe(*loaded), Describe(*list));
}

TEST(TreeContextTest, LeavesOutPhonesThatAreNeverHeard) {
  // Phone 1, "b", has no tree and thus no unit; "a" is phone 0 and the pause is phone 2.
  const std::uint8_t treesPerPhone[] = {1, 0, 1, 1};
  const std::uint32_t roots[] = {0, 0, 0, 0};
  const PhoneticTreeNode nodes[] = {{-128, 0, 1, 1, 0}};
  const std::vector<std::uint8_t> answers(10);
  authoring::ModelSpec spec;  // "a", "b", "#"
  spec.AddWakeUpSymbols();
  PhoneticTree& tree = spec.tree.emplace();
  tree.nbrPhones = tree.pausePhone = 2;
  tree.nbrQuestions = 2;
  tree.nbrRootsPerPhone = 1;
  tree.anyPhone = 4;
  tree.treesPerPhone = treesPerPhone;
  tree.answers = answers;
  tree.roots = roots;
  tree.nodes = nodes;
  const authoring::RandomMixtures mixtures(1, 1, 1, spec.featureDim);
  mixtures.FillIn(spec);
  const Ref<AcMod> model = authoring::LoadModel(spec);

  const Ref<TreeContext> list = MakeWordList(model, {{{"x", {"a b a"}}}, {}});
  const std::vector<WordTreeWay> ways = WaysOf(list->GetTree());
  ASSERT_EQ(ways.size(), 1u);
  // Of "a b a" only the two "a" are left.
  EXPECT_EQ(ways[0].entries.size(), 2u);
  // Nobody would hear it.
  const TranscriptionItem item{TranscriptionType::Text, "b", {}};
  const TreeCtxWord word{"silent", 0, {&item, 1}};
  // Names the word but no item: the text can be turned into phones, yet none of them is heard.
  EXPECT_EQ(list->AddStrings({&word, 1}), (TranscriptionStatus{false, 0, std::nullopt}));

  authoring::ModelSpec silent;  // without states
  silent.AddWakeUpSymbols();
  // This model has no phonetic tree, hence no phone for any speech, and even an empty list is
  // refused.
  EXPECT_THROW(TreeContext(authoring::LoadModel(silent)), DataError);
}

// Merging.

// The same words with other texts.
Ref<TreeContext> WithTexts(TreeContext& list, WordStrings texts) {
  // Parts own their dictionary through a unique_ptr and can't be copied, so the stored form serves
  // to get a second set of them.
  const std::vector<std::byte> bytes = Save(list);
  const BlockStreamReader stream(OpenMemoryReader(bytes, std::pmr::new_delete_resource()),
                                 std::pmr::new_delete_resource());
  return NewRef<TreeContext>(Model(), std::move(texts),
                             TreeContextParts::Read(stream, Model().get()));
}

TEST(TreeContextTest, TakesInStoredLists) {
  std::mt19937 random(testing::Seed(2));
  for (std::uint32_t treeType = 0; treeType < 3; ++treeType) {
    SCOPED_TRACE(treeType);
    // Neither list keeps the texts of its grammar. Their ids, which start at 100 and at 200, tell
    // their words apart.
    const auto list =
        WithTexts(*MakeWordList(Model(), RandomGrammar(random, 50, 3), 0, treeType), {});
    const auto other =
        WithTexts(*MakeWordList(Model(), RandomGrammar(random, 50, 3, 200), 0, treeType), {});
    // The ways are put together, not united. A way that both lists have, such as one of words
    // without an id, must be there twice afterwards, because a stored list gets leaves of its own.
    std::vector<HeardWay> expected = HeardWaysOf(*list);
    const std::vector<HeardWay> others = HeardWaysOf(*other);
    expected.insert(expected.end(), others.begin(), others.end());
    std::ranges::sort(expected);
    MergeStream(*list, *other);
    EXPECT_EQ(HeardWaysOf(*list), expected);
    EXPECT_EQ(HeardWaysOf(*Load(Save(*list))), expected);
  }
}

// With a pool of its own for the texts, as compiled lists have.
Ref<TreeContext> ListWithPool(const std::string& text) {
  // Starts empty, so that both texts enter the pool through AddStrings. The given text is word 0
  // and "both" is word 1, and the two sound the same.
  const Ref<TreeContext> list = WithTexts(*NewRef<TreeContext>(Model()), WordStrings::OwnPool());
  const TranscriptionItem item{TranscriptionType::Text, "a b", {}};
  for (const std::string& word : {text, std::string("both")}) {
    const TreeCtxWord added{word, 5, {&item, 1}};
    EXPECT_TRUE(list->AddStrings({&added, 1}).complete);
  }
  return list;
}

TEST(TreeContextTest, TakesInTheTextsOfStoredLists) {
  const Ref<TreeContext> list = ListWithPool("first");
  MergeStream(*list, *ListWithPool("second"));
  const Ref<TreeContext> loaded = Load(Save(*list));
  // The words of the second list follow as 2 and 3. "both" isn't shared between the lists: it is
  // word 1 and word 3.
  EXPECT_EQ(loaded->FetchString(0), "first");
  EXPECT_EQ(loaded->FetchString(1), "both");
  EXPECT_EQ(loaded->FetchString(2), "second");
  EXPECT_EQ(loaded->FetchString(3), "both");

  const std::vector<std::string> before = Describe(*list);
  // A list without words is taken in, and changes nothing.
  MergeStream(*list, *WithTexts(*NewRef<TreeContext>(Model()), WordStrings::OwnPool()));
  EXPECT_EQ(Describe(*list), before);
  const Ref<TreeContext> flat = MakeWordList(Model(), {{{"x", {"a"}}}, {}});
  // A list with a pool takes no words from one without, but further down the reverse works.
  EXPECT_THROW(MergeStream(*list, *flat), DataError);
  EXPECT_EQ(Describe(*list), before);
  MergeStream(*flat, *MakeWordList(Model(), {{{"y", {"b"}}}, {}}));
  // "x" and "y" are words 0 and 1 by now, so "first" becomes 2, "both" 3 and "second" 4.
  MergeStream(*flat, *list);
  EXPECT_EQ(flat->FetchString(0), "x");
  EXPECT_EQ(flat->FetchString(1), "y");
  EXPECT_EQ(flat->FetchString(4), "second");
}

TEST(TreeContextTest, TakesOnlyWhatCanBeStored) {
  // More phones mean more units to draw from, so that long random words share little.
  const Ref<AcMod> model = testing::LoadNeighbourModel("abcdefghijklmnopqrstuvwxyz");
  std::mt19937 random(testing::Seed(4));
  std::vector<std::uint16_t> units(4000);
  // Adds the units as they are, while `teach` draws new ones first. The last check relies on this
  // difference.
  const auto repeat = [&](TreeContext& list) {
    const TranscriptionItem item{TranscriptionType::Units, {}, units};
    const TreeCtxWord word{"taught", 1, {&item, 1}};
    list.AddStrings({&word, 1});
  };
  // Words that have next to nothing in common.
  const auto teach = [&](TreeContext& list) {
    for (auto& unit : units) unit = static_cast<UnitId>(random() % model->GetHeader().NbrStates());
    repeat(list);
  };
  const auto full = NewRef<TreeContext>(model);
  // Nothing but the exception ends this loop, so it also shows that a list can't grow forever.
  EXPECT_THROW(while (true) teach(*full), LimitError);
  EXPECT_GT(full->GetNbrWords(), 10u);
  // What was refused takes no room in others.
  const auto copy = NewRef<TreeContext>(model);
  // Only what is stored gets into the copy, not the dictionary entries that the refused word may
  // have left in the full list.
  MergeStream(*copy, *full);
  EXPECT_EQ(HeardWaysOf(*copy), HeardWaysOf(*full));

  const auto list = NewRef<TreeContext>(model);
  while (list->GetNbrWords() != 10) teach(*list);
  // Ten words and those of the full list don't fit together. The five words taught next would fail
  // if the refused merge had used up room.
  EXPECT_THROW(MergeStream(*list, *full), LimitError);
  // There is as much room as before.
  while (list->GetNbrWords() != 15) teach(*list);
  // Would throw if the taught list had outgrown the stored form.
  Save(*list);

  // One that has only what is in files may grow beyond that, but takes no words of its own then.
  std::vector<HeardWay> expected = HeardWaysOf(*copy);
  std::ranges::copy(HeardWaysOf(*list), std::back_inserter(expected));
  std::ranges::sort(expected);
  // AddStrings has added nothing to the copy, so all of its words are in some file, and it may
  // outgrow the stored form.
  MergeStream(*copy, *list);
  EXPECT_EQ(HeardWaysOf(*copy), expected);
  // The units are those taught last to `list`, which the copy has just taken in. Even a word that
  // sounds like one it has is refused now, and so is storing.
  EXPECT_THROW(repeat(*copy), LimitError);
  EXPECT_THROW(Save(*copy), LimitError);
}

TEST(TreeContextTest, TakesInOtherListsButForWaysThatItHas) {
  std::mt19937 random(testing::Seed(3));
  const GrammarSpec grammar = RandomGrammar(random, 20, 1);
  GrammarSpec more = grammar;
  for (authoring::GrammarWord& word : more.words) {
    // About half of the words can be said in one more way here, which must get into the list even
    // where the words are mapped.
    if (random() % 2 == 0) word.pronunciations.push_back("e d c b a");
    if (*word.userId != 0xFFFFFFFF) *word.userId += 100;
  }
  const Ref<TreeContext> list = MakeWordList(Model(), grammar);
  const Ref<TreeContext> other = MakeWordList(Model(), more);
  // Both have the same words in the same order, but half of them aren't said to be the same.
  std::vector<std::uint32_t> wordMap(other->GetNbrWords());
  // The map counts from 1, as 0 means that a word has no partner. Word 4 maps to 5, which is word
  // 4 here; odd words keep 0.
  for (std::uint32_t word = 0; word < wordMap.size(); word += 2) wordMap[word] = word + 1;

  std::multiset<WordTreeWay> expected;
  // Entry numbers mean something only with their own dictionary, so they are exchanged for units
  // before ways of two lists are compared.
  const auto entriesAsUnits = [](const TreeContext& context, WordTreeWay way) {
    for (std::uint16_t& entry : way.entries) entry = context.GetHmmDict()[entry].units()[0];
    return way;
  };
  for (const WordTreeWay& way : WaysOf(list->GetTree())) {
    expected.insert(entriesAsUnits(*list, way));
  }
  const std::multiset<WordTreeWay> before = expected;
  const std::uint32_t nbrWords = list->GetNbrWords();
  for (const WordTreeWay& way : WaysOf(other->GetTree())) {
    WordTreeWay added = entriesAsUnits(*other, way);
    // Left out only if the word is mapped and the list has this very way for it. The comparison
    // works because partners have the same number in both lists, so it must come before the number
    // is changed.
    if (wordMap[way.words[0]] != 0 && before.contains(added)) continue;
    // The 20 words of the list come first, so word 4 of the other one becomes 24. Phrases have a
    // single word here, hence words[0] is enough.
    added.words[0] += nbrWords;
    expected.insert(std::move(added));
  }
  list->MergeCtx(*other, 1000, wordMap);
  std::multiset<WordTreeWay> merged;
  for (const WordTreeWay& way : WaysOf(list->GetTree())) merged.insert(entriesAsUnits(*list, way));
  EXPECT_EQ(merged, expected);

  for (std::uint32_t word = 0; word < other->GetNbrWords(); ++word) {
    const CtxUserId id = other->GetUserId(word);
    const bool hasId = id != CtxUserId();
    // The id 200 becomes 1200, but no id stays no id; the offset isn't added to all ones.
    EXPECT_EQ(list->GetUserId(nbrWords + word), (hasId ? CtxUserId{0, id.low + 1000} : id));
    EXPECT_EQ(list->FetchString(nbrWords + word), other->FetchString(word));
    const auto [begin, end] = other->GetPronunciations().GetRange(word);
    const auto [newBegin, newEnd] = list->GetPronunciations().GetRange(nbrWords + word);
    // Words get a number and their pronunciations even where the map spares them a leaf.
    EXPECT_EQ(newEnd - newBegin, end - begin);
  }
}

TEST(TreeContextTest, RefusesListsThatDontFit) {
  const GrammarSpec grammar = {{{"x", {"a b"}}, {"y", {"c"}}}, {}};
  const Ref<TreeContext> list = MakeWordList(Model(), grammar);
  const std::vector<std::string> before = Describe(*list);
  // In order: another tree type, a list with phrases, the list itself, and an offset so close to
  // all ones, which means no id, that the ids have no room above it.
  EXPECT_THROW(list->MergeCtx(*MakeWordList(Model(), grammar, 0, 1), 0), DataError);
  EXPECT_THROW(list->MergeCtx(*MakeWordList(Model(), {grammar.words, {"x y"}}), 0),
               NotSupportedError);
  EXPECT_THROW(list->MergeCtx(*list, 0), ArgError);
  EXPECT_THROW(list->MergeCtx(*MakeWordList(Model(), grammar), 0xFFFFFFFE), LimitError);
  EXPECT_EQ(Describe(*list), before);
}

TEST(TreeContextTest, GivesWordsNewUserIds) {
  const Ref<TreeContext> list =
      MakeWordList(Model(), {{{"x", {"a"}, 2}, {"y", {"b"}, 0xFFFFFFFF}, {"z", {"c"}, 0}}, {}});
  const std::uint32_t map[] = {9, 8, 7};
  // The id 2 needs a map of three. Nothing may change then, not even "z", whose id 0 the short map
  // has.
  EXPECT_THROW(list->RemapUserIds({map, 2}), InternalError);
  EXPECT_THAT(list->BorrowIdMap(), ElementsAre(2, 0xFFFFFFFF, 0));
  list->RemapUserIds(map);
  // 2 becomes map[2] = 7 and 0 becomes map[0] = 9. The word without an id isn't looked up.
  EXPECT_THAT(list->BorrowIdMap(), ElementsAre(7, 0xFFFFFFFF, 9));
}

TEST(TreeContextTest, ListsForTablesBeginWithAnySpeech) {
  const Ref<TreeContext> list =
      MakeWordList(Model(), {{{"x", {"a"}}, {"y", {"b"}}}, {"x y"}}, TREECTX_OPT_PLACEHOLDER);
  constexpr UnitId kAnySpeechUnit = 2;
  const auto unitsOf = [&](std::uint16_t entry) { return list->GetHmmDict()[entry].units(); };
  EXPECT_THAT(unitsOf(list->GetTree().GetEntry(0)), ElementsAre(kAnySpeechUnit));
  const std::vector<WordTreeWay> ways = WaysOf(list->GetTree());
  ASSERT_EQ(ways.size(), 1u);
  // Entry 0 of the way is the phone of "x". Any speech follows it, where other lists have the
  // pause between two words.
  EXPECT_THAT(unitsOf(ways[0].entries.at(1)), ElementsAre(kAnySpeechUnit));
  const Ref<TreeContext> loaded = Load(Save(*list));
  // Both parameters must be set as values and as factory settings, in the new list as well as in
  // the one that comes from a file.
  for (const ParamId id : {kTreeKeepsRoot, kTreeCollectsWordEnds}) {
    for (TreeContext* const any : {list.get(), loaded.get()}) {
      EXPECT_EQ(any->Config().GetParam(id), 1u);
      EXPECT_EQ(any->Config().GetFactorySetting(id), 1u);
    }
  }
}

TEST(TreeContextTest, SaysHowLargeItsSearchIs) {
  const auto sizeOf = [](TreeContext& list) {
    // The parameter is computed on demand, so it has to be updated before it is read.
    list.Config().UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
    return list.Config().GetParam(ZR_CTX_PARAM_MAXACTIVE);
  };
  const GrammarSpec one = {{{"x", {"a"}}}, {}};
  // The root, the phone and the leaf count one each.
  EXPECT_EQ(sizeOf(*MakeWordList(Model(), one)), 135u + 3);
  // Without full context the estimate is half as large again: 138 + 69 = 207.
  EXPECT_EQ(sizeOf(*MakeWordList(Model(), one, 0, 2)), 138u + 69);
  EXPECT_EQ(sizeOf(*NewRef<TreeContext>(Model())), 135u);
  // With any speech at the root the size of the tree doesn't count.
  EXPECT_EQ(sizeOf(*MakeWordList(Model(), one, TREECTX_OPT_PLACEHOLDER)), 10000u);
  const Ref<TreeContext> growing = MakeWordList(Model(), one);
  EXPECT_EQ(sizeOf(*growing), 135u + 3);
  growing->MergeCtx(*MakeWordList(Model(), {{{"y", {"b"}}}, {}}), 1);
  // The root, two phones and two leaves. The size asked for above must have been forgotten in the
  // merge, or this would still be 138.
  EXPECT_EQ(sizeOf(*growing), 135u + 5);

  // Every way to say seven phones: more paths than are counted.
  authoring::GrammarWord word{"x", {""}};
  // Each round puts every phone behind every way so far: 1, 5, 25 and so on up to 78125, well
  // above the 32768 that are counted.
  for (int length = 0; length < 7; ++length) {
    std::vector<std::string> longer;
    for (const std::string& said : word.pronunciations) {
      for (const char phone : {'a', 'b', 'c', 'd', 'e'}) longer.push_back(said + phone + ' ');
    }
    word.pronunciations = std::move(longer);
  }
  const GrammarSpec many = {{word}, {}};
  EXPECT_EQ(sizeOf(*MakeWordList(Model(), many)), 135u + 32768);
  // 32903 and half of it, rounded down, are 49354. Halving the odd number first gives 16451 * 3 =
  // 49353, which the 1 makes up for.
  EXPECT_EQ(sizeOf(*MakeWordList(Model(), many, 0, 1)), (135u + 32768) / 2 * 3 + 1);
}

}  // namespace
}  // namespace tessal
