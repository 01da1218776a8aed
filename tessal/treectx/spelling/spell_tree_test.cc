#include "tessal/treectx/spelling/spell_tree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory_resource>
#include <random>
#include <set>
#include <tuple>

#include "tessal/authoring/word_list_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/seed.h"
#include "tessal/treectx/spelling/spell_tree_search.h"

namespace tessal {
namespace {

using Bytes = std::vector<std::byte>;

Ref<SpellTree> MakeTree(std::uint32_t nbrIdBits) { return NewRef<SpellTree>(nbrIdBits); }
Ref<RandomReader> Open(std::span<const std::byte> bytes) {
  return OpenMemoryReader(bytes, std::pmr::new_delete_resource());
}
Ref<SpellTree> Load(std::span<const std::byte> bytes) {
  const BlockStreamReader stream(Open(bytes), std::pmr::new_delete_resource());
  return NewRef<SpellTree>(stream);
}
void Add(SpellTree& tree, std::string_view name, std::uint32_t id) {
  tree.AddStrings({&name, 1}, std::vector<CtxUserId>{{0, id}});
}

// Letters with one to four bytes. In UTF-16, U+FF21 comes behind U+1D11E.
const std::vector<std::string> kLetters = {"a", "b", "é", "\U0000FF21", "\U0001D11E", "\U0001D11F"};
// Names as UTF-16 sees them: letter by letter, each by its place in the order of UTF-16.
constexpr int kOrder[] = {0, 1, 2, 5, 3, 4};
using Key = std::vector<int>;

class NameSource {
 public:
  explicit NameSource(std::uint32_t seed) : random_(testing::Seed(seed)) {}
  std::uint32_t Below(std::size_t limit) { return static_cast<std::uint32_t>(random_() % limit); }
  std::pair<Key, std::string> Next(std::size_t maxLength) {
    std::pair<Key, std::string> name;
    for (std::size_t n = 1 + Below(maxLength); n > 0; --n) {
      const std::uint32_t letter = Below(kLetters.size());
      name.first.push_back(kOrder[letter]);
      name.second += kLetters[letter];
    }
    return name;
  }

 private:
  std::mt19937 random_;
};

TEST(SpellTreeTest, KeepsNamesLikeASortedMap) {
  for (std::uint32_t seed = 0; seed < 200 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    NameSource source(seed);
    Ref<SpellTree> tree = MakeTree(32);
    std::map<Key, std::string> texts;
    std::multimap<Key, std::uint32_t> names;  // ids of a name ascend
    const auto add = [&](SpellTree& to) {
      const auto [key, text] = source.Next(5);
      const std::uint32_t id = source.Below(4) == 0 ? 0xFFFFFFFF : source.Below(4);
      texts[key] = text;
      const auto [first, last] = names.equal_range(key);
      if (std::none_of(first, last, [&](const auto& one) { return one.second == id; })) {
        names.emplace_hint(
            std::find_if(first, last, [&](const auto& one) { return one.second > id; }), key, id);
      }
      const std::string_view name = text;
      const CtxUserId userId =
          id == 0xFFFFFFFF && source.Below(2) == 0 ? CtxUserId() : CtxUserId{0, id};
      to.AddStrings({&name, 1}, {&userId, 1});
    };
    for (int step = 0; step < 30; ++step) {
      if (source.Below(5) == 0) {
        const Ref<SpellTree> other = MakeTree(32);
        for (int i = 0; i < 60; ++i) add(*other);
        tree->ApplyUpdate(Open(authoring::ArchiveToBytes(*other)), nullptr);
      } else if (source.Below(5) == 0) {
        const Bytes stored = authoring::ArchiveToBytes(*tree);
        tree = Load(stored);
        EXPECT_EQ(authoring::ArchiveToBytes(*tree), stored);
      } else {
        add(*tree);
      }
    }

    for (int i = 0; i < 50; ++i) {
      auto [key, text] = source.Next(3);
      if (i == 0) key.clear(), text.clear();
      std::vector<std::pair<std::string, std::uint32_t>> expected, found;
      std::map<Key, std::vector<Key>> groups;  // by the beginning and one letter more
      for (const auto& [name, id] : names) {
        if (!std::ranges::equal(key, std::span(name).first(std::min(key.size(), name.size())))) {
          continue;
        }
        expected.emplace_back(texts[name], id);
        groups[{name.begin(), name.begin() + std::ptrdiff_t(std::min(key.size() + 1, name.size()))}]
            .push_back(name);
      }
      for (const SpellTreeMatch& match : tree->FindPartialName(text, false, true)) {
        found.emplace_back(*match.text, match.id.low);
      }
      EXPECT_EQ(found, expected) << text;
      using NameKind = SpellTree::NameKind;
      EXPECT_EQ(tree->ClassifyName(text), expected.empty()      ? NameKind::Unknown
                                          : texts.contains(key) ? NameKind::Name
                                                                : NameKind::Beginning)
          << text;

      // Ids of the name itself stand alone.
      std::vector<std::tuple<std::size_t, std::size_t, bool>> lengths, foundLengths;
      for (const auto& [begin, members] : groups) {
        if (begin.size() == key.size()) {
          lengths.insert(lengths.end(), members.size(), {texts[begin].size(), 1, false});
          continue;
        }
        const auto shared = std::ranges::mismatch(members.front(), members.back()).in1;
        std::size_t size = 0;
        for (const auto& [name, utf8] : texts) {
          const Key common(members.front().begin(), shared);
          if (name != members.front()) continue;
          std::string_view rest = utf8;
          for (std::size_t n = common.size(); n > 0; --n) TakeUtf8Character(rest);
          size = utf8.size() - rest.size();
        }
        lengths.emplace_back(size, members.size(), shared != members.front().end());
      }
      for (const SpellTreeMatch& match : tree->FindPartialName(text, true, true)) {
        foundLengths.emplace_back(match.text->size(), match.nbrNames, match.isCutShort);
      }
      EXPECT_EQ(foundLengths, lengths) << text;
    }
  }
}

// "ab" with the ids 5 and 7, "abcd", "ace" without id.
TEST(SpellTreeTest, HasAStoredForm) {
  const Ref<SpellTree> tree = MakeTree(32);
  Add(*tree, "abcd", 1);
  Add(*tree, "ab", 7);
  Add(*tree, "ab", 5);
  Add(*tree, "ab", 7);
  const std::string_view last = "ace";
  tree->AddStrings({&last, 1}, {});
  const Bytes stored = authoring::ArchiveToBytes(*tree);
  const BlockStreamReader stream(Open(stored), std::pmr::new_delete_resource());
  const auto bytesOf = [&](SectionId id) {
    std::vector<int> bytes;
    for (const std::byte byte : stream.OpenSection(id, 0)->bytes()) bytes.push_back(int(byte));
    return bytes;
  };
  EXPECT_EQ(stream.Type(), 0x17ac8d77u);
  EXPECT_EQ(bytesOf(0x17acd645), (std::vector<int>{'a', 0, 'b', 0, 'c', 0, 'd', 0, 'e', 0, 0, 0}));
  EXPECT_EQ(bytesOf(0x17acd46d),
            (std::vector<int>{0,   2,   42, 0, 0, 5,   0,   0,   0,   0, 1,  // ab
                              2,   0,   9,  0, 0, 7,   0,   0,   0,          // the same
                              2,   2,   11, 0, 0, 1,   0,   0,   0,   2, 3,  // cd
                              1,   2,   11, 0, 0, 255, 255, 255, 255, 2, 4,  // ce
                              255, 255, 0,  0, 0, 0,   0,   0,   0}));

  // What is damaged is refused, or still a tree.
  for (std::size_t i = 0; i < stored.size(); ++i) {
    for (const int flip : {1, 0x80, 0xFF}) {
      Bytes damaged = stored;
      damaged[i] ^= std::byte(flip);
      try {
        const Ref<SpellTree> read = Load(damaged);
        Add(*read, "abx", 3);
        (void)read->FindPartialName("a", true, true);
        (void)authoring::ArchiveToBytes(*read);
      } catch (const Error&) {
      }
    }
  }
}

TEST(SpellTreeTest, StoresIdsOfAnySize) {
  for (const auto& [nbrIdBits, id] :
       {std::pair{0u, CtxUserId()}, {32u, CtxUserId{0, 7}}, {64u, CtxUserId{6, 7}}}) {
    const Ref<SpellTree> tree = MakeTree(nbrIdBits);
    const std::string_view name = "ab";
    tree->AddStrings({&name, 1}, {&id, 1});
    const auto matches = Load(authoring::ArchiveToBytes(*tree))->FindPartialName("", false, false);
    ASSERT_EQ(matches.size(), 1u);
    EXPECT_EQ(matches[0].id, id);
  }
}

// A tree over the letters U+FF21 and U+1D11E, with these names.
Ref<SpellTree> LoadNames(std::initializer_list<int> names) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource(), 0x17ac8d77, 0x20000);
  const auto write = [&](SectionId id, std::initializer_list<int> numbers) {
    Bytes bytes;
    for (const int number : numbers) bytes.push_back(std::byte(number));
    writer.WriteSection(id, 0x10000, bytes);
  };
  const ParamDB noParams(std::pmr::new_delete_resource());
  writer.WriteSection(0x470d95c1, 0x10000, noParams.WriteBinaryBuffer().bytes());
  write(0x17acd46d, names);
  write(0x17acd645, {0x21, 0xFF, 0x34, 0xD8, 0x1E, 0xDD, 0, 0});
  writer.Close();
  return Load(out.bytes());
}

// In the order of character numbers, U+1D11E comes last.
TEST(SpellTreeTest, ReadsNamesInOtherOrder) {
  const Ref<SpellTree> tree = LoadNames({0,   1,   10, 0, 0, 1, 0, 0, 0, 0,  // U+FF21
                                         0,   1,   10, 0, 0, 2, 0, 0, 0, 1,  // U+1D11E
                                         255, 255, 0,  0, 0, 0, 0, 0, 0});
  Add(*tree, kLetters[3] + "a", 3);
  Add(*tree, kLetters[4] + "a", 4);
  for (const auto& [letter, ids] : {std::pair{3, std::pair{1u, 3u}}, {4, {2u, 4u}}}) {
    const std::vector<SpellTreeMatch> matches =
        tree->FindPartialName(kLetters[std::size_t(letter)], false, false);
    ASSERT_EQ(matches.size(), 2u) << letter;
    EXPECT_EQ(std::pair(matches[0].id.low, matches[1].id.low), ids);
  }
}

TEST(SpellTreeTest, CanBeSearchedWithoutNames) {
  const Ref<SpellTree> tree = LoadNames({255, 255, 0, 0, 0, 0, 0, 0, 0});
  SpellTreeSearch search;
  search.SetSpellTree(tree);
  EXPECT_FALSE(search.StartFromPrefix(""));
  search.AddLetterHypotheses(std::vector<SpellTreeSearch::Position>(9, {{0, kLetters[3]}}));
  EXPECT_TRUE(search.FetchResults(false, true, 10).empty());
  EXPECT_TRUE(search.FetchResults(true, true, 10).empty());
}

TEST(SpellTreeTest, RefusesWhatItCantHold) {
  const Ref<SpellTree> tree = MakeTree(0);
  EXPECT_THROW(Add(*tree, "a", 1), LimitError);
  const std::string longest(254, 'a'), tooLong(255, 'a');
  const std::vector<std::string_view> names = {longest, "b", tooLong, "c"};
  EXPECT_THROW(tree->AddStrings(names, {}), LimitError);
  EXPECT_EQ(tree->FindPartialName("", false, false).size(), 2u);  // those before it
  EXPECT_EQ(Load(authoring::ArchiveToBytes(*tree))->ClassifyName(longest),
            SpellTree::NameKind::Name);
  for (const std::string_view bad : {"", "\xFF"}) {
    EXPECT_THROW(tree->AddStrings({&bad, 1}, {}), DataError);
  }
  const Bytes stored = authoring::ArchiveToBytes(*tree);
  EXPECT_THROW(MakeTree(64)->ApplyUpdate(Open(stored), nullptr), NotSupportedError);
  tree->EndEdit();
  EXPECT_THROW(tree->AddStrings({&names[1], 1}, {}), StateError);
  EXPECT_THROW(tree->ApplyUpdate(Open(stored), nullptr), StateError);
  EXPECT_THROW(tree->EndEdit(), StateError);

  // 255 letters fit, and those that are refused leave no trace.
  SpellAlphabet alphabet;
  std::string text;
  for (int i = 0; i < 254; ++i) text += {char(0xC4 + i / 64), char(0x80 + i % 64)};
  alphabet.AddText(text);
  EXPECT_THROW(alphabet.AddText("ab"), LimitError);
  EXPECT_EQ(alphabet.Find("a"), std::nullopt);
  EXPECT_EQ(alphabet.AddText("b"), LetterString{254});
  const std::byte twice[] = {std::byte{'a'}, {}, std::byte{'a'}, {}, {}, {}};
  EXPECT_THROW(SpellAlphabet{twice}, DataError);
}

}  // namespace
}  // namespace tessal
