/*
 * Checks the stored form of word lists: its exact bytes, what survives writing and reading, its
 * limits, and what happens to damaged streams. StoredList is the sample that the byte and damage
 * tests share; Open and SectionOf take it apart. LoadsAndWorks loads a stream and lets Use walk
 * through all that a search would touch, so a stream counts as accepted only when the list can
 * also be worked with.
 */
#include "tessal/treectx/words/tree_context_parts.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "tessal/authoring/word_list_builder.h"
#include "tessal/platform/error.h"
#include "tessal/testing/neighbour_model.h"

namespace tessal {
namespace {

using authoring::ArchiveToBytes;
using authoring::LoadWordList;
using authoring::MakeWordList;
using authoring::WaysOf;

const Ref<AcMod>& Model() {
  static const Ref<AcMod> model = testing::LoadNeighbourModel("abcde");
  return model;
}

// A word and a phrase of two others.
const std::vector<std::byte>& StoredList() {
  // Made once and shared, so tests must copy the bytes before they change them. The user ids 7, 8
  // and 9 belong to the words "x", "y" and "z" in this order.
  static const std::vector<std::byte> bytes = [] {
    const authoring::GrammarSpec grammar = {{{"x", {"a c"}, 7}, {"y", {"a"}, 8}, {"z", {"c"}, 9}},
                                            {"x", "y z"}};
    return ArchiveToBytes(*MakeWordList(Model(), grammar));
  }();
  return bytes;
}

BlockStreamReader Open(std::span<const std::byte> bytes) {
  return {OpenMemoryReader(bytes, std::pmr::new_delete_resource()),
          std::pmr::new_delete_resource()};
}

std::vector<int> FromHex(const std::string& text) {
  std::istringstream in(text);
  std::vector<int> bytes;
  // The loop ends at the first thing that isn't a hexadecimal number, so blanks may group the
  // bytes freely.
  for (int byte; in >> std::hex >> byte;) bytes.push_back(byte);
  return bytes;
}

std::vector<int> SectionOf(std::span<const std::byte> stream, SectionId id) {
  // The section must exist: the result is used without a test.
  const std::optional<Buffer> section = Open(stream).FetchSection(id, 0, 0x10000);
  std::vector<int> bytes;
  for (const std::byte byte : section->bytes()) bytes.push_back(std::to_integer<int>(byte));
  return bytes;
}

TEST(TreeContextPartsTest, AreStoredAsTheyAlwaysWere) {
  // Entry 0 is the pause, 1 and 2 are the phones of "a c", 3 and 4 those of "a" and "c" alone.
  EXPECT_EQ(SectionOf(StoredList(), 0x135856e9),
            FromHex("00 00 00 00  08 00 00 00  12 00 00 00  02 00 00 00  01 00 00 00 "
                    "05 00 00 00  01 00 02 00  02 00 02 00 "
                    "00 00 02 00  01 80 02 80 00 40 00 00  03 80 00 80 04 80 00 60 02 00"));
  // The section begins with 152 zero bytes here; only what follows them is spelled out.
  std::vector<int> words(152);
  const std::vector<int> rest = FromHex(
      "04 00 00 00  03 00 00 00  03 00 00 00  00 00 00 00  00 00 00 00  00 00 00 00 "
      "00 00 00 00  00 00 00 00  03 01 03 01 03 00 00 00 "
      "04 00 00 00  05 00 00 00  06 00 00 00  07 00 00 00 "
      "01 00 00 00  03 00 00 00  04 00 00 00  05 00 00 00");
  words.insert(words.end(), rest.begin(), rest.end());
  EXPECT_EQ(SectionOf(StoredList(), 0x1446df01), words);
  EXPECT_EQ(SectionOf(StoredList(), kTreeIdMapSection),
            FromHex("07 00 00 00  08 00 00 00  09 00 00 00"));

  // An empty list has an empty section of ids, and is read like any other.
  const std::vector<std::byte> empty = ArchiveToBytes(*NewRef<TreeContext>(Model()));
  // An empty section differs from none: Read sets the user ids as soon as the section is there, so
  // the loaded list still says that it has them.
  EXPECT_EQ(SectionOf(empty, kTreeIdMapSection).size(), 0u);
  EXPECT_TRUE(LoadWordList(empty, Model())->HasUserIds());
}

TEST(TreeContextPartsTest, KeepLongPhrasesAndUnits) {
  const Ref<TreeContext> list = MakeWordList(Model(), {{{"x", {"a"}}}, {}});
  const HMMDict& dictionary = list->GetHmmDict();
  // Words and distances that need 1, 2 or 3 bytes.
  WordTree tree(0);
  const PrefixTree::EntryId way[] = {1};
  // A phrase of 65537 words, a number that 16 bits can't hold. All are word 5 but for three, which
  // lie at the edges of what fewer or more bytes can hold.
  std::vector<std::uint32_t> words(0x10001, 5);
  words[7] = 0x7FFF;
  words[8] = 0x8000;
  words[9] = 0x7FFFFF;
  for (const auto& phrase :
       std::vector<std::vector<std::uint32_t>>{words, {3, 4}, {5, 6, 0x10000}}) {
    tree.AddWay(way, tree.AddValue(phrase));
  }
  ByteWriter out;
  tree.Write(out);
  // The largest word is 0x7FFFFF, so a list of 0x800000 words just has it, and one word less makes
  // the same tree invalid.
  EXPECT_EQ(WaysOf(WordTree::Read(out.bytes(), dictionary, 0x800000)), WaysOf(tree));
  EXPECT_THROW(WordTree::Read(out.bytes(), dictionary, 0x7FFFFF), DataError);

  // Phones of 16 bits and units make pronunciations wider.
  const std::uint16_t symbols[] = {1, 300, 0x8002};
  const TranscriptionItem items[] = {{TranscriptionType::Phones, {}, {symbols, 1}},
                                     {TranscriptionType::Phones, {}, {symbols, 2}},
                                     {TranscriptionType::Units, {}, symbols}};
  // Each round stores one item more, so the largest symbol goes from 1 to 300 to 0x8002. In round
  // 0 the word has no pronunciation, and its range is empty. The second word never has one, and
  // must be counted all the same.
  for (std::size_t nbrItems = 0; nbrItems <= 3; ++nbrItems) {
    WordPronunciations pronunciations;
    pronunciations.AddWord({items, nbrItems});
    pronunciations.AddWord({});
    ByteWriter stored;
    pronunciations.Write(stored, 3, 4);
    std::uint32_t formatA = 0, formatB = 0;
    const auto read = WordPronunciations::Read(stored.bytes(), formatA, formatB);
    EXPECT_EQ(formatA, 3u);
    EXPECT_EQ(formatB, 4u);
    EXPECT_EQ(read.GetNbrWords(), 2u);
    EXPECT_EQ(read.GetRange(0), (std::pair<std::uint32_t, std::uint32_t>(0, nbrItems)));
    for (std::uint32_t p = 0; p < nbrItems; ++p) {
      std::vector<std::uint16_t> fetched;
      EXPECT_EQ(read.Fetch(p, fetched), items[p].type);
      EXPECT_TRUE(std::ranges::equal(fetched, items[p].phones));
    }
  }
}

// A second search says words as they stand here, and looks up the scores of their units.
TEST(TreeContextPartsTest, HaveOnlyPhonesAndUnitsOfTheModel) {
  const auto nbrStates = static_cast<std::uint16_t>(Model()->GetHeader().NbrStates());
  const auto nbrPhones =
      static_cast<std::uint16_t>(Model()->BorrowPhoneticTree().treesPerPhone.size());
  struct Case {
    TranscriptionType type;
    std::uint16_t symbol;
    bool isGood;
  };
  // For units and for phones, the last symbol that the model has and the first that it lacks.
  for (const auto& [type, symbol, isGood] :
       {Case{TranscriptionType::Units, static_cast<std::uint16_t>(nbrStates - 1), true},
        Case{TranscriptionType::Units, nbrStates, false},
        Case{TranscriptionType::Phones, static_cast<std::uint16_t>(nbrPhones - 1), true},
        Case{TranscriptionType::Phones, nbrPhones, false}}) {
    SCOPED_TRACE(symbol);
    const std::uint16_t symbols[] = {1, symbol};
    const TranscriptionItem item{type, {}, symbols};
    // Made from parts, since AddStrings would refuse a phone that the model lacks before it could
    // be stored.
    TreeContextParts parts = MakeEmptyTreeParts(*Model(), 0, 0, 1);
    parts.pronunciations.AddWord({&item, 1});
    const auto list = NewRef<TreeContext>(Model(), WordStrings(), std::move(parts));
    const std::vector<std::byte> stored = ArchiveToBytes(*list);
    const auto grown = NewRef<TreeContext>(Model());
    const auto update = [&] {
      grown->ApplyUpdate(OpenMemoryReader(stored, std::pmr::new_delete_resource()), nullptr);
    };
    if (isGood) {
      EXPECT_EQ(LoadWordList(stored, Model())->GetNbrWords(), 1u);
      update();
      grown->MergeCtx(*list, 0);
      // The word has come twice by now, once from the stored list and once from the live one.
      EXPECT_EQ(grown->GetNbrWords(), 2u);
    } else {
      EXPECT_THROW(LoadWordList(stored, Model()), DataError);
      EXPECT_THROW(update(), DataError);
      EXPECT_THROW(grown->MergeCtx(*list, 0), DataError);
      // Neither of the refused ways of growing may leave a word behind.
      EXPECT_EQ(grown->GetNbrWords(), 0u);
    }
  }
}

TEST(TreeContextPartsTest, AreRefusedBeforeTheFirstByteWhenTooLarge) {
  // Makes a tree with a single way of one entry, so that each call tests one limit.
  const auto write = [](std::initializer_list<std::uint32_t> words, std::uint16_t entry) {
    WordTree tree(0);
    tree.AddWay({&entry, 1}, tree.AddValue(words));
    ByteWriter out;
    tree.Write(out);
  };
  // A word that stands alone may go up to 0x1FFFFFFF, while in a phrase 0x800000 is too much
  // already; 0x7FFFFF was kept in one above. Entries end at 0x7FFF.
  write({0x1FFFFFFF}, 0x7FFF);
  EXPECT_THROW(write({0x20000000}, 1), LimitError);
  EXPECT_THROW(write({0x800000, 1}, 1), LimitError);
  EXPECT_THROW(write({1}, 0x8000), LimitError);

  // Words that sound the same: more than a node has room for.
  const auto list = NewRef<TreeContext>(Model());
  const TranscriptionItem item{TranscriptionType::Text, "a", {}};
  for (std::uint32_t i = 0; i < 0x4000; ++i) {
    const TreeCtxWord word{"", i, {&item, 1}};
    list->AddStrings({&word, 1});
  }
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource());
  EXPECT_THROW(list->Archive(writer), LimitError);
  // The tree is refused while it is still being written to its buffer, so no section has reached
  // the output.
  EXPECT_EQ(out.bytes().size(), 0u);
}

// Asks for everything that a search or a host may ask for.
void Use(TreeContext& list) {
  for (const authoring::WordTreeWay& way : WaysOf(list.GetTree())) {
    for (const std::uint16_t entry : way.entries) {
      // An entry without units would give a search nothing to score.
      ASSERT_FALSE(list.GetHmmDict()[entry].units().empty());
    }
    for (const std::uint32_t word : way.words) {
      list.FetchString(word);
      list.GetUserId(word);
      const auto [begin, end] = list.GetPronunciations().GetRange(word);
      std::vector<std::uint16_t> symbols;
      for (std::uint32_t p = begin; p < end; ++p) list.GetPronunciations().Fetch(p, symbols);
    }
  }
  list.Config().UpdateComputedParam(ZR_CTX_PARAM_MAXACTIVE);
  const TranscriptionItem item{TranscriptionType::Text, "a b c", {}};
  const TreeCtxWord word{"new", 1, {&item, 1}};
  // The status doesn't matter. A refused word is as good as an added one, as long as the call
  // comes back or throws an Error.
  list.AddStrings({&word, 1});
}

bool LoadsAndWorks(std::span<const std::byte> bytes) {
  try {
    Use(*LoadWordList(bytes, Model()));
    return true;
  } catch (const Error&) {
    // Only an Error is a proper refusal. Another exception, say std::bad_alloc for an absurd size,
    // leaves this function and fails the test.
    return false;
  }
}

TEST(TreeContextPartsTest, AreUsableOrRefusedWhenDamaged) {
  const std::vector<std::byte>& good = StoredList();
  ASSERT_TRUE(LoadsAndWorks(good));
  std::size_t nbrRefused = 0;
  for (std::size_t at = 0; at < good.size(); ++at) {
    // Flips the lowest bit, one in the middle, the highest one and the whole byte.
    for (const int change : {0x01, 0x40, 0x80, 0xFF}) {
      std::vector<std::byte> bytes = good;
      bytes[at] ^= static_cast<std::byte>(change);
      nbrRefused += LoadsAndWorks(bytes) ? 0 : 1;
    }
  }
  // There are four damaged streams for each byte, so more than one in eight must be refused.
  // Damage may also yield another list that works, which is why not all of them need be.
  EXPECT_GT(nbrRefused, good.size() / 2);

  // Sections that end too early.
  const BlockStreamReader stream = Open(good);
  // The section of user ids isn't among them, because Align makes up for ids that are missing at
  // its end.
  for (const SectionId id : {0x13497ddcu, 0x135856e9u, 0x1446df01u}) {
    const std::size_t size = SectionOf(good, id).size();
    for (std::size_t kept = 0; kept < size; ++kept) {
      MemoryOutputStream out;
      BlockStreamWriter writer(out, std::pmr::new_delete_resource(), stream.Type(),
                               stream.Version());
      for (std::uint32_t i = 0; i < stream.NbrSections(); ++i) {
        const Section section = stream.OpenSectionAt(i);
        const bool isCut = stream.GetSectionId(i) == id;
        // The writer makes a well-formed stream around the shortened section, so it is the reader
        // of that section that has to notice.
        writer.WriteSection(stream.GetSectionId(i), section.version(),
                            section.bytes().first(isCut ? kept : section.size()));
      }
      writer.Close();
      EXPECT_FALSE(LoadsAndWorks(out.bytes())) << id << " " << kept;
    }
  }
}

}  // namespace
}  // namespace tessal
