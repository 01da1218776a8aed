#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <memory_resource>
#include <string>
#include <vector>

#include "tessal/context/grammarinfo/ext_info.h"
#include "tessal/testing/fst_probes.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;

MemoryResource* const kMemory = std::pmr::new_delete_resource();
constexpr SectionId kNames = 0x35796a53;
constexpr SectionId kSlots = 0x35796a54;
constexpr SectionId kActivatables = 0x35796a55;

// A stream that holds whatever `fill` writes.
std::vector<std::byte> Owner(const std::function<void(BlockStreamWriter&)>& fill) {
  MemoryOutputStream out;
  BlockStreamWriter owner(out, kMemory, 0x11223344, 0x10000);
  fill(owner);
  owner.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

std::unique_ptr<ExtInfo> Read(std::span<const std::byte> owner) {
  return ExtInfo::CreateFromStream(BlockStreamReader(OpenMemoryReader(owner, kMemory), kMemory));
}

// With one section of given content, and no names unless that is the section.
std::vector<std::byte> OwnerOf(SectionId id, StreamVersion version,
                               const std::vector<std::uint32_t>& words) {
  return Owner([&](BlockStreamWriter& owner) {
    BlockStreamWriter stream(owner.BeginSubStream(BINBLOCKEXTINFO_TYPE, 0x20000), kMemory,
                             BINBLOCKEXTINFO_TYPE, 0x20000);
    const std::uint32_t noNames = 0;
    if (id != kNames) stream.WriteSection(kNames, 0x10000, std::as_bytes(std::span(&noNames, 1)));
    stream.WriteSection(id, version, std::as_bytes(std::span(words)));
    stream.Close();
    owner.EndSection();
  });
}

std::vector<std::uint32_t> WordsOf(std::span<const std::byte> owner, SectionId id) {
  const BlockStreamReader reader(OpenMemoryReader(owner, kMemory), kMemory);
  const auto section = reader.OpenSubStream(BINBLOCKEXTINFO_TYPE, 0)->OpenSection(id, 0);
  std::vector<std::uint32_t> words;
  if (section)
    ByteReader(section->bytes(), "").ReadArray<std::uint32_t>(section->size() / 4, words);
  return words;
}

ExtInfo& FillSample(ExtInfo& info) {
  info.AddSlot(0x40000001, "slt", std::vector<ExtInfo::SlotEntry>{{3, 7, 50}});
  info.AddSlot(0x40000009, std::nullopt, {});
  info.AddSlot(0x40000002, "slot", std::vector<ExtInfo::SlotEntry>{{4, 8, 0}, {5, 9, 0}});
  info.AddActivatable(0x40000003, "", std::vector<fst::StateId>{7, 9});
  info.AddRule(0x40000004, "rule", 3);
  info.AddRule2(0x40000004, std::nullopt, 12);
  return info;
}

TEST(ExtInfoStreamTest, SectionsHaveTheStatedBytes) {
  ExtInfo info;
  FillSample(info);
  const auto owner = Owner([&](BlockStreamWriter& to) { info.Archive(to); });
  EXPECT_THAT(WordsOf(owner, kNames), ElementsAre(4, 0x40000001, 0x00746c73,             // "slt"
                                                  0x40000002, 0x746f6c73, 0xAAAAAA00,    // "slot"
                                                  0x40000003, 0xAAAAAA00,                // ""
                                                  0x40000004, 0x656c7572, 0xAAAAAA00));  // "rule"
  // A slot without places would make the section unreadable, unless it is the last one.
  EXPECT_THAT(WordsOf(owner, kSlots),
              ElementsAre(2, 3, 0x40000001, 0, 0x40000002, 1, 3, 7, 50, 4, 8, 0, 5, 9, 0));
  EXPECT_THAT(WordsOf(owner, kActivatables), ElementsAre(1, 2, 0x40000003, 0, 7, 9));
  const BlockStreamReader reader(OpenMemoryReader(owner, kMemory), kMemory);
  EXPECT_EQ(reader.OpenSubStream(BINBLOCKEXTINFO_TYPE, 0)->NbrSections(), 5u);

  info.AddTag(0x40000005, "tag", {1, 77});
  const auto tagged = Owner([&](BlockStreamWriter& to) { info.Archive(to); });
  EXPECT_THAT(WordsOf(tagged, 0x52a129de), ElementsAre(1, 0x40000005, 1, 77));
  EXPECT_THAT(WordsOf(tagged, 0x52a12acb), ElementsAre(1, 0x40000005));
}

// Everything that can be asked, as one text.
std::string Describe(const ExtInfo& info) {
  std::string all;
  const auto add = [&](auto... numbers) { ((all += std::to_string(numbers) + " "), ...); };
  add(info.GetMaxId(), info.GetNbrUserIds());
  for (std::uint32_t i = 0; i < info.GetNbrSlots(); ++i) {
    add(i, info.GetSlotByIndex(i).label);
    for (const auto& entry : info.GetSlotByIndex(i).entries)
      add(entry.entry, entry.exit, entry.weight);
  }
  for (std::uint32_t i = 0; i < info.GetNbrActivatables(); ++i) {
    add(i, info.GetActivatableByIndex(i).label);
    for (const fst::StateId state : info.GetActivatableByIndex(i).states) add(state);
  }
  for (std::uint32_t i = 0; i < info.GetNbrRules(); ++i) {
    add(info.GetRuleByIndex(i).label, info.GetRuleByIndex(i).state);
  }
  for (std::uint32_t i = 0; i < info.GetNbrRules2(); ++i) {
    add(info.GetRule2ByIndex(i).label, info.GetRule2ByIndex(i).state);
  }
  for (std::uint32_t i = 0; i < info.GetNbrTags(); ++i) {
    const auto tag = info.GetTagByIndex(i);
    add(tag.label, tag.userId.high, tag.userId.low);
  }
  for (const auto name : info.FetchNames(7)) all += std::string(name) + ", ";
  for (fst::Label label = 0; label < 60; ++label) {
    all += std::string(info.GetNameById(label).value_or("-")) + " ";
    const std::string name = "n" + std::to_string(label);
    if (const auto tag = info.FindTagByName(name)) add(tag->label);
    if (const auto slot = info.FindSlotByName(name)) add(slot->label);
  }
  return all;
}

TEST(ExtInfoStreamTest, CopiesAndStoredFormsAreEqual) {
  for (std::uint32_t seed = 0; seed < 20; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    ExtInfo info;
    for (int step = 0; step < 100; ++step) {
      const fst::Label label = random() % 60;
      const std::string name = "n" + std::to_string(random() % 40);
      switch (random() % 6) {
        case 0:
          info.AddRule(label, name, random());
          break;
        case 1:
          info.AddRule2(label, std::nullopt, random());
          break;
        case 2:
          info.AddTag(label, name, {random(), random()});
          break;
        case 3:
          info.AddActivatable(label, name, std::vector<fst::StateId>{random(), 5});
          break;
        case 4:
          info.AddSlot(label, name, std::vector<ExtInfo::SlotEntry>{{random(), random(), 7}});
          break;
        default:
          info.AddName(label, name);
      }
    }
    const std::string expected = Describe(info);
    ExtInfo copy(info);
    EXPECT_EQ(Describe(copy), expected);
    const auto stored = Owner([&](BlockStreamWriter& to) { copy.Archive(to); });
    EXPECT_EQ(Describe(*Read(stored)), expected);
    // The copy has names of its own.
    copy.AddName(100, "new");
    EXPECT_EQ(Describe(info), expected);
  }
}

TEST(ExtInfoStreamTest, DamagedSectionsAreNamed) {
  const struct {
    SectionId id;
    std::vector<std::uint32_t> words;
    const char* message;
  } kCases[] = {
      {kNames, {}, "ExtInfo string table section not found in buffer"},
      {kNames, {1}, "Corrupted rule string table section"},
      {kNames, {1, 5, 0x41414141}, "Corrupted rule string table section"},
      {kNames, {2, 5, 0x41, 5, 0x41}, "Corrupted rule string table section"},
      {kNames, {2, 5, 0x41, 0xFFFFFFFF, 0x41}, "Corrupted rule string table section"},
      {0x52a129de, {2, 5, 0, 1, 5, 0, 2}, "Corrupted rule user ID table section"},
      {kSlots, {2, 3, 1, 0, 2, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3}, "Corrupted slot info section"},
      {kSlots, {1, 2, 1, 1, 1, 1, 1, 2, 2, 2}, "Corrupted slot info section"},
      {kSlots, {0xFFFFFFFF, 3}, "Corrupted slot info section"},
      {kActivatables, {2, 1, 1, 0, 2, 2, 9}, "Corrupted activatable info section"},
      {kActivatables, {1, 0xFFFFFFFF, 1, 0, 9}, "Corrupted activatable info section"},
      {0x35796a56, {2, 5, 0, 5, 1}, "Corrupted rule info section"},
      {0x35796a57, {2, 5, 0, 6}, "Corrupted rule info section"},
      {0x52a12acb, {2, 5, 5}, "Corrupted tag info section"},
  };
  for (const auto& c : kCases) {
    try {
      Read(OwnerOf(c.id, c.id == kSlots ? 0x20000 : 0x10000, c.words));
      ADD_FAILURE() << c.message << " " << c.words.size();
    } catch (const DataError& error) {
      EXPECT_STREQ(error.what(), c.message);
    }
  }
  EXPECT_EQ(Read(Owner([](BlockStreamWriter&) {})), nullptr);
  EXPECT_EQ(Read(OwnerOf(kNames, 0x10000, {0}))->GetMaxId(), 0u);

  ExtInfo info;
  FillSample(info).AddTag(0x40000005, "tag", {1, 77});
  const auto good = Owner([&](BlockStreamWriter& to) { info.Archive(to); });
  fst::TestRandom random(5);
  int read = 0;
  for (int i = 0; i < 20000; ++i) {
    auto bytes = good;
    fst::Damage(bytes, random);
    try {
      if (const auto damaged = Read(bytes)) read += !Describe(*damaged).empty();
    } catch (const Error&) {
    }
  }
  EXPECT_GT(read, 1000);
}

}  // namespace
}  // namespace tessal
