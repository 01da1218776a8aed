#include "treectx/words/tree_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <set>

#include "testing/allocation_counter.h"
#include "testing/neighbour_model.h"
#include "testing/word_list_builder.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using testing::GrammarSpec;
using testing::MakeWordList;
using testing::WaysOf;
using testing::WordTreeWay;

// "a" is phone 1.
constexpr PhoneId kPause = 6;
constexpr PhoneId kAnyPhone = 8;

const Ref<AcMod>& Model() {
  static const Ref<AcMod> model = testing::LoadNeighbourModel("abcde");
  return model;
}

// What the model says, told without it: the lowest two bits of both neighbours count.
constexpr UnitId kPauseUnit = 1;
UnitId UnitOf(int left, int centre, int right) {
  int unit = centre - 1;
  for (const int bit : {left, left >> 1, right, right >> 1}) unit = 2 * unit + bit % 2;
  return static_cast<UnitId>(3 + unit);
}

// A way to say some words, with the units that are heard and the pauses between the words.
struct HeardWay {
  std::vector<UnitId> units;
  std::vector<std::string> words;  // text and user id
  friend auto operator<=>(const HeardWay&, const HeardWay&) = default;
};

std::string NameOf(TreeContext& list, std::uint32_t word) {
  return list.FetchString(word).value_or("") + "/" + std::to_string(list.GetUserId(word).low);
}

std::vector<HeardWay> HeardWaysOf(TreeContext& list) {
  std::vector<HeardWay> ways;
  for (const WordTreeWay& way : WaysOf(list.GetTree())) {
    HeardWay& heard = ways.emplace_back();
    for (const std::uint16_t entry : way.entries) {
      for (const UnitId unit : list.GetHmmDict()[entry].units()) heard.units.push_back(unit);
    }
    for (const std::uint32_t word : way.words) heard.words.push_back(NameOf(list, word));
  }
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
  std::set<HeardWay> all;
  for (const std::string& phrase : grammar.phrases) {
    std::vector<HeardWay> ways = {{}};
    std::istringstream texts(phrase);
    for (std::string text; texts >> text;) {
      const auto word = std::ranges::find(grammar.words, text, &testing::GrammarWord::text);
      std::vector<HeardWay> longer;
      for (const HeardWay& way : ways) {
        for (const std::string& said : word->pronunciations) {
          HeardWay& next = longer.emplace_back(way);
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

GrammarSpec RandomGrammar(std::mt19937& random, std::size_t nbrPhrases, std::size_t maxWords) {
  GrammarSpec grammar;
  for (std::uint32_t i = 0; i < 30; ++i) {
    testing::GrammarWord word{"w" + std::to_string(i), {}, 100 + i};
    for (std::size_t n = 1 + random() % 3; n > 0; --n) {
      std::string& said = word.pronunciations.emplace_back();
      for (std::size_t length = 1 + random() % 4; length > 0; --length) {
        said += std::string(1, static_cast<char>('a' + random() % 5)) + " ";
      }
    }
    grammar.words.push_back(std::move(word));
  }
  std::set<std::string> phrases;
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

std::vector<std::byte> Save(TreeContext& list) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource());
  list.Archive(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

Ref<TreeContext> Load(const std::vector<std::byte>& bytes) {
  CtxFactory factory;
  AddTreeContext(factory);
  const BlockStreamReader stream(OpenMemoryReader(bytes, std::pmr::new_delete_resource()),
                                 std::pmr::new_delete_resource());
  const Ref<ICtx> list = factory.Create(stream, Model());
  return Ref<TreeContext>(static_cast<TreeContext*>(list.get()));
}

TEST(TreeContextTest, HasEveryWayToSayItsPhrasesAndNoOther) {
  std::mt19937 random(1);
  for (std::uint32_t treeType = 0; treeType < 3; ++treeType) {
    SCOPED_TRACE(treeType);
    const GrammarSpec grammar = RandomGrammar(random, 100, 3);
    const Ref<TreeContext> list = MakeWordList(Model(), grammar, TREECTX_OPT_FLATLIST, treeType);
    EXPECT_EQ(HeardWaysOf(*list), ExpectedWays(grammar, treeType));

    // A stored list can be searched, and grows on.
    const Ref<TreeContext> loaded = Load(Save(*list));
    EXPECT_EQ(HeardWaysOf(*loaded), HeardWaysOf(*list));
    EXPECT_EQ(Save(*loaded), Save(*list));
    const TranscriptionItem item{TranscriptionType::Text, "a e d c b", {}};
    const TreeCtxWord word{"new", 7, {&item, 1}};
    ASSERT_TRUE(loaded->AddStrings({&word, 1}).complete);
    ASSERT_TRUE(list->AddStrings({&word, 1}).complete);
    EXPECT_EQ(HeardWaysOf(*loaded), HeardWaysOf(*list));
  }
}

TEST(TreeContextTest, SharesBeginningsAndKeepsEqualWordsApart) {
  const GrammarSpec grammar = {{{"x", {"b a", "b e", "b a"}}, {"c", {"c"}}},
                               {"x", "x c", "c", "c"}};
  const Ref<TreeContext> list = MakeWordList(Model(), grammar);
  // The root, "b", then "a" and "e", each with a leaf, a pause, a "c" and its leaf; and "c" with
  // two leaves.
  EXPECT_EQ(list->GetTree().nodes().GetNbrNodes(), 1u + 1 + 2 * 5 + 3);
  EXPECT_EQ(list->GetNbrWords(), 5u);
}

// Everything that can be told of a list.
std::vector<std::string> Describe(TreeContext& list) {
  std::vector<std::string> lines;
  for (const HeardWay& way : HeardWaysOf(list)) {
    lines.push_back(::testing::PrintToString(way.units) + ::testing::PrintToString(way.words));
  }
  const IWordPronunciations& pronunciations = list.GetPronunciations();
  for (std::uint32_t word = 0; word < list.GetNbrWords() + 3; ++word) {
    std::string& line = lines.emplace_back(NameOf(list, word));
    const auto [begin, end] = pronunciations.GetRange(word);
    std::vector<std::uint16_t> symbols;
    for (std::uint32_t p = begin; p < end; ++p) {
      line += " " + std::to_string(static_cast<int>(pronunciations.Fetch(p, symbols))) +
              ::testing::PrintToString(symbols);
    }
  }
  lines.push_back(std::to_string(list.GetTree().pairs().size()));
  return lines;
}

// Runs `change` with ever more memory, until it is enough.
void ExpectAllOrNothing(const std::function<Ref<TreeContext>()>& make,
                        const std::function<void(TreeContext&)>& change) {
#if !defined(__SANITIZE_ADDRESS__)
  const Ref<TreeContext> changed = make();
  change(*changed);
  std::size_t nbrFailures = 0;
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
    testing::FailGlobalAfter(SIZE_MAX);
    if (!hasFailed) break;
    ++nbrFailures;
    ASSERT_EQ(Describe(*list), before) << allocations;
    // It can go on as if nothing had happened.
    change(*list);
    ASSERT_EQ(Describe(*list), Describe(*changed)) << allocations;
  }
  EXPECT_GT(nbrFailures, 5u);
#else
  change(*make());
#endif
}

TEST(TreeContextTest, AChangeThatFailsLeavesTheListAsItWas) {
  const GrammarSpec grammar = {{{"x", {"a b"}, 1}, {"y", {"a", "c d"}, 2}}, {"x", "y x", "y"}};
  const auto make = [&] { return MakeWordList(Model(), grammar); };
  ExpectAllOrNothing(make, [](TreeContext& list) {
    const TranscriptionItem items[] = {{TranscriptionType::Text, "a b e e", {}},
                                       {TranscriptionType::Text, "d d", {}}};
    const TreeCtxWord words[] = {{"new", 3, items}, {"phrase", 4, items}};
    ASSERT_TRUE(list.AddStrings(words).complete);
  });
  const Ref<TreeContext> other =
      MakeWordList(Model(), {{{"z", {"a b d"}, 5}, {"u", {"c d", "b a"}, 6}}, {}});
  ExpectAllOrNothing(make, [&](TreeContext& list) { list.MergeCtx(*other, 10); });
}

TEST(TreeContextTest, RefusesWhatItCantUse) {
  const Ref<TreeContext> list = MakeWordList(Model(), {{{"x", {"a b"}, 1}}, {}});
  const std::vector<std::string> before = Describe(*list);
  const TranscriptionItem good{TranscriptionType::Text, "c", {}};
  const TranscriptionItem bad{TranscriptionType::Text, "q", {}};
  const TreeCtxWord words[] = {{"good", 2, {&good, 1}}, {"bad", 3, {&bad, 1}}};
  EXPECT_EQ(list->AddStrings(words), (TranscriptionStatus{false, 1, 0}));
  const PhoneId unknown[] = {1, 99};
  const TranscriptionItem phones{TranscriptionType::Phones, {}, unknown};
  const TreeCtxWord word{"unknown", 3, {&phones, 1}};
  EXPECT_THROW(list->AddStrings({&word, 1}), ArgError);

  list->LoadOnRecognizer();
  EXPECT_THROW(list->AddStrings({words, 1}), StateError);
  EXPECT_THROW(list->MergeCtx(*MakeWordList(Model(), {{{"x", {"a b"}, 1}}, {}}), 0), StateError);
  EXPECT_THROW(Save(*list), StateError);
  list->UnloadFromRecognizer();
  EXPECT_EQ(Describe(*list), before);
  EXPECT_TRUE(list->AddStrings({words, 1}).complete);

  EXPECT_THROW(TreeContext(Model(), 0, 3), NotSupportedError);
}

}  // namespace
}  // namespace tessal
