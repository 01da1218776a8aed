/*
 * Tests the dictionary on small models built in memory, whose units tell in which context a phone
 * was asked for. ExpectedUnits computes the sequences that the trees of MakeModel yield without
 * using those trees, so the two must change together. Entries are compared by centre and units as
 * Content, stored forms as bytes through Bytes and Write. The tests go from the byte format and
 * its errors over look-up, trimming and copying to merging, the limits of 65535 entries and keys,
 * and damaged sections. Where input is random, a map or set kept beside the dictionary says what
 * must come out.
 */
#include "tessal/distance/lexicon/hmm_dict.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <set>
#include <string>

#include "tessal/authoring/model_builder.h"
#include "tessal/distance/model/ac_mod.h"
#include "tessal/distance/model/ac_mod_sections.h"
#include "tessal/testing/fst_probes.h"

namespace tessal {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

using Units = std::vector<UnitId>;
using EntryId = HMMDict::EntryId;
using Content = std::pair<PhoneId, Units>;  // centre and units of an entry

constexpr PhoneId kNoPhone = ContextUnits::kNoPhone;
constexpr PhoneId kBoundary = 4;  // "#"
// The number of phones in MakeModel's model, hence the first phone that it doesn't have. It is
// also the tree's anyPhone.
constexpr PhoneId kUnknown = 5;

Ref<AcMod> Load(const authoring::ModelSpec& spec) {
  MemoryResource* const memory = std::pmr::new_delete_resource();
  const auto bytes = authoring::BuildModel(spec);
  return AcMod::FromReader(OpenMemoryReader(bytes, memory), memory);
}

// Phones 0 to 3 have units that tell in which context they were asked for; "#" has unit 40, thrice,
// or 39 where no word starts.
Units ExpectedUnits(PhoneId left, PhoneId centre, PhoneId right, PhonePosition position) {
  // A neighbour that the model doesn't have counts as even. Left 1, centre 2 and right 0 at
  // position 1 give 21 21 23 24 24.
  const auto isOdd = [](PhoneId phone) { return phone < kUnknown && phone % 2 == 1; };
  if (centre == kBoundary) return Units(3, position % 2 != 0 ? 40 : 39);
  const int base = 10 * centre;
  const auto first = static_cast<UnitId>(base + isOdd(left));
  const auto last = static_cast<UnitId>(base + 4 + isOdd(right));
  return {first, first, static_cast<UnitId>(base + 2 + position % 2), last, last};
}

Ref<AcMod> MakeModel() {
  constexpr std::int8_t kLeaf = -128;
  std::vector<PhoneticTreeNode> nodes;
  std::vector<std::uint32_t> roots;
  // Adds one tree of three nodes: a question and, one and two places behind it, the leaves for no
  // and yes. A leaf yields its unit `repeat` times, `no` or `no` + 1. So ask(-1, 0, 10, 2) gives
  // 10 10, or 11 11 behind an odd phone.
  const auto ask = [&](std::int8_t phone, std::uint16_t question, int no, int repeat) {
    roots.push_back(static_cast<std::uint32_t>(nodes.size()));
    const auto times = static_cast<std::uint16_t>(repeat);
    nodes.push_back({phone, 0, question, 1, 2});
    nodes.push_back({kLeaf, 0, static_cast<std::uint16_t>(no), times, 0});
    nodes.push_back({kLeaf, 0, static_cast<std::uint16_t>(no + 1), times, 0});
  };
  // Three trees make five units. For phone 1 these are twice 10 or 11 by the left neighbour, 12 or
  // 13 by the word start, and twice 14 or 15 by the right neighbour.
  for (int phone = 0; phone < kBoundary; ++phone) {
    ask(-1, 0, 10 * phone, 2);
    ask(0, 1, 10 * phone + 2, 1);
    ask(1, 0, 10 * phone + 4, 2);
  }
  ask(0, 1, 39, 3);
  // "#" has only one tree. The 13 roots are filled up to 15, as there are three places for each of
  // the five phones.
  roots.resize(3 * kUnknown);

  // The questions: is the phone odd, does a word start here, does one end here.
  const std::vector<std::uint8_t> answers = {0, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0};
  const std::vector<std::uint8_t> treesPerPhone = {3, 3, 3, 3, 1};
  PhoneticTree tree;
  tree.nbrPhones = kUnknown;
  tree.nbrQuestions = 3;
  tree.nbrRootsPerPhone = 3;
  tree.anyPhone = kUnknown;
  tree.pausePhone = kBoundary;
  tree.treesPerPhone = treesPerPhone;
  tree.answers = answers;
  tree.roots = roots;
  tree.nodes = nodes;

  authoring::ModelSpec spec;
  const authoring::RandomMixtures mixtures(1, 40, 1, 24);  // with the group state: units 0 to 40
  mixtures.FillIn(spec);
  spec.phones = {"x", "a", "b", "c", "#"};
  spec.tree = tree;
  return Load(spec);
}

Ref<AcMod> ModelWithPhones(std::size_t count) {
  authoring::ModelSpec spec;
  const authoring::RandomMixtures mixtures(1, static_cast<std::uint32_t>(count), 1, 24);
  mixtures.FillIn(spec);
  spec.phones.clear();
  for (std::size_t i = 0; i < count; ++i) spec.phones.push_back("p" + std::to_string(i));
  return Load(spec);
}

Content ContentOf(const HMMDictEntry& entry) {
  return {entry.centre(), Units(entry.units().begin(), entry.units().end())};
}

std::vector<Content> Contents(const HMMDict& dict) {
  std::vector<Content> contents;
  for (const HMMDictEntry& entry : dict.entries()) contents.push_back(ContentOf(entry));
  return contents;
}

std::vector<std::byte> Write(const HMMDict& dict) {
  ByteWriter out;
  dict.WriteBuffer(out);
  return {out.bytes().begin(), out.bytes().end()};
}

std::vector<std::byte> Bytes(std::initializer_list<int> values) {
  std::vector<std::byte> bytes;
  for (const int value : values) bytes.push_back(static_cast<std::byte>(value));
  return bytes;
}

// Units are little-endian: 6, 1 is 0x106 and 7, 0x80 is 0x8007. Without a model no unit is
// refused. The last narrow entry has centre 0 and no units, which is not the same as having no
// centre.
TEST(HMMDictTest, StoredFormIsTheDocumentedOne) {
  const auto narrow = Bytes({0x44, 0, 0, 0, 3, 0,     // flags without a meaning are kept
                             2, 3, 5, 0, 6, 1,        //
                             1, 0xff, 7, 0x80,        // a plain unit
                             0, 0});                  //
  const auto wide = Bytes({0x20, 0, 0, 0, 2, 0,       //
                           1, 0, 3, 2, 5, 0,          // phone 0x203
                           1, 0, 0xff, 0xff, 7, 0});  //
  const HMMDict readNarrow(narrow, nullptr);
  EXPECT_THAT(Contents(readNarrow),
              ElementsAre(Content{3, {5, 0x106}}, Content{kNoPhone, {0x8007}}, Content{0, {}}));
  EXPECT_EQ(Write(readNarrow), narrow);
  const HMMDict readWide(wide, nullptr);
  EXPECT_THAT(Contents(readWide), ElementsAre(Content{0x203, {5}}, Content{kNoPhone, {7}}));
  EXPECT_EQ(Write(readWide), wide);
  EXPECT_EQ(Write(HMMDict(nullptr)), Bytes({0, 0, 0, 0, 0, 0}));
}

// Both entries are without units, one for phone 3 and one for no phone. 255 phones leave 0xff free
// as the mark for none; with 256 it would be a phone, so what was read narrow is written wide.
TEST(HMMDictTest, WidthOfPhonesFollowsTheModelAndTheEntries) {
  const auto narrow = Bytes({0, 0, 0, 0, 2, 0, 0, 3, 0, 0xff});
  const auto wide = Bytes({0x20, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 0xff, 0xff});
  EXPECT_EQ(Write(HMMDict(narrow, ModelWithPhones(255).get())), narrow);
  EXPECT_EQ(Write(HMMDict(narrow, ModelWithPhones(256).get())), wide);
  EXPECT_THROW(HMMDict(ModelWithPhones(1024).get()), LimitError);

  // No phone is cut short when a wide dictionary comes into a narrow one.
  HMMDict merged(narrow, nullptr);
  // Phone 0xff comes from a wide section. Were the merged dictionary written narrow, it would be
  // read back as no phone.
  merged.Merge(HMMDict(Bytes({0x20, 0, 0, 0, 1, 0, 0, 0, 0xff, 0}), nullptr));
  EXPECT_EQ(Contents(HMMDict(Write(merged), nullptr)), Contents(merged));
}

TEST(HMMDictTest, RefusesSectionsThatItCannotRead) {
  // The units that the length asks for are all there, so with 254 it is the length alone that is
  // refused.
  const auto longEntry = [](int units) {
    auto section = Bytes({0, 0, 0, 0, 1, 0, units, 0xff});
    section.resize(section.size() + 2 * static_cast<std::size_t>(units));
    return section;
  };
  EXPECT_EQ(HMMDict(longEntry(253), nullptr)[0].units().size(), 253u);
  const Ref<AcMod> model = MakeModel();
  const struct {
    std::vector<std::byte> section;
    const char* message;
  } kCases[] = {
      {longEntry(254), "HMMDICT entry too large"},
      {Bytes({0x80, 0, 0, 0, 0, 0}), "Unknown type flag in HMM Dictionary header"},
      {Bytes({0, 8, 0, 0, 0, 0}), "Unknown type flag in HMM Dictionary header"},
      {Bytes({0, 0, 0, 0, 0}), "Corrupted HMMDICT section"},
      {Bytes({0, 0, 0, 0, 2, 0, 0, 0}), "Corrupted HMMDICT section"},
      {Bytes({0, 0, 0, 0, 1, 0, 2, 0, 1, 0}), "Corrupted HMMDICT section"},
      // The model's last unit is 40.
      {Bytes({0, 0, 0, 0, 1, 0, 1, 0, 41, 0}), "Corrupted HMMDICT section"},
  };
  for (const auto& c : kCases) {
    try {
      HMMDict dict(c.section, model.get());
      ADD_FAILURE() << c.message;
    } catch (const DataError& error) {
      EXPECT_STREQ(error.what(), c.message);
    }
  }
}

TEST(HMMDictTest, RandomKeysAndSequencesAgreeWithAMap) {
  const Ref<AcMod> model = MakeModel();
  for (const std::uint32_t flags :
       {0u, HMMDICT_FLAG_KEYTABLE, HMMDICT_FLAG_KEYTABLE | HMMDICT_FLAG_CENTREONLY,
        HMMDICT_FLAG_REVERSED, HMMDICT_FLAG_NOCENTRE}) {
    SCOPED_TRACE(flags);
    fst::TestRandom random(flags);
    HMMDict dict(model.get(), flags);
    std::map<Content, EntryId> expected;
    std::map<std::pair<PhonePosition, PhoneId>, EntryId> byCentre;
    const auto idOf = [&](const Content& content) {
      return expected.try_emplace(content, static_cast<EntryId>(expected.size())).first->second;
    };
    // Neighbours that the model doesn't know make more keys than are remembered by default.
    for (int step = 0; step < 20000; ++step) {
      if (random.Percent(20)) {
        Units units(random() % 4);
        for (UnitId& unit : units) unit = static_cast<UnitId>(random() % 41);
        // Plain sequences are expected as given even with HMMDICT_FLAG_REVERSED; further down only
        // the units of phones in context are turned.
        ASSERT_EQ(dict.AddUnitSequence(units), idOf({kNoPhone, units})) << step;
        continue;
      }
      const auto left = static_cast<PhoneId>(random() % (random.Percent(50) ? 8 : 2000));
      const auto centre = static_cast<PhoneId>(random() % kUnknown);
      const auto right = static_cast<PhoneId>(random() % 8);
      const auto position = static_cast<PhonePosition>(random() % 4);
      Units units = ExpectedUnits(left, centre, right, position);
      if (flags == HMMDICT_FLAG_REVERSED) std::ranges::reverse(units);
      EntryId id;
      const auto known = byCentre.find({position, centre});
      // With this flag the first context asked for a centre and position decides, whatever
      // neighbours come later.
      if ((flags & HMMDICT_FLAG_CENTREONLY) != 0 && known != byCentre.end()) {
        id = known->second;
      } else {
        id = idOf({flags == HMMDICT_FLAG_NOCENTRE ? PhoneId{0} : centre, units});
        byCentre[{position, centre}] = id;
      }
      ASSERT_EQ(dict.GetContextUnitEntry(left, centre, right, position), id) << step;
    }
    // Equal sizes mean that forgetting a key and building its units again made no second entry.
    ASSERT_EQ(dict.size(), expected.size());
    for (const auto& [content, id] : expected) ASSERT_EQ(ContentOf(dict[id]), content);
    EXPECT_EQ(Contents(HMMDict(Write(dict), model.get())), Contents(dict));
  }
}

TEST(HMMDictTest, RefusesWhatTheModelCannotSay) {
  const Ref<AcMod> model = MakeModel();
  HMMDict dict(model.get());
  EXPECT_EQ(dict.AddUnitSequence(Units{40, 0x8000 | 40}), 0);  // the upper bit is a scoring flag
  EXPECT_THROW(dict.AddUnitSequence(Units{41}), ArgError);
  EXPECT_THROW(dict.AddUnitSequence(Units(249)), LimitError);
  // Id 1 shows that the two refused sequences took no number. 248 is kMaxUnits itself.
  EXPECT_EQ(dict.AddUnitSequence(Units(248)), 1);
  EXPECT_THROW(dict.GetContextUnitEntry(0, kUnknown, 0, 0), ArgError);
  EXPECT_EQ(dict.size(), 2u);
  HMMDict withoutModel(nullptr);
  try {
    withoutModel.GetContextUnitEntry(0, 0, 0, 0);
    ADD_FAILURE();
  } catch (const InternalError& error) {
    EXPECT_EQ(error.code(), 0x7de65153u);
  }
}

// At position 0, phone 1 has the units 10 10 12 14 14 between even neighbours. Whether a side is
// trimmed depends on the pause phone as neighbour there, not on the position. "#" between two of
// its kind is 39 39 39 and keeps them all, having no other unit.
TEST(HMMDictTest, TrimsEqualUnitsAtWordBoundaries) {
  const Ref<AcMod> model = MakeModel();
  const struct {
    bool atStart, atEnd;
    PhoneId left, centre, right;
    Units expected;
  } kCases[] = {
      {true, true, kBoundary, 1, kBoundary, {12}},
      {true, true, 0, 1, 0, {10, 10, 12, 14, 14}},
      {true, false, kBoundary, 1, kBoundary, {12, 14, 14}},
      {false, true, kBoundary, 1, kBoundary, {10, 10, 12}},
      {true, true, kBoundary, 1, 2, {12, 14, 14}},
      {true, true, kBoundary, kBoundary, kBoundary, {39, 39, 39}},
  };
  for (const auto& c : kCases) {
    HMMDict dict(model.get());
    // Remembers the untrimmed entry. The setters have to forget it, or the same key would bring it
    // back below.
    dict.GetContextUnitEntry(c.left, c.centre, c.right, 0);  // must not be remembered
    if (c.atStart) dict.SetTrimAtWordStart();
    if (c.atEnd) dict.SetTrimAtWordEnd();
    const EntryId entry = dict.GetContextUnitEntry(c.left, c.centre, c.right, 0);
    EXPECT_EQ(ContentOf(dict[entry]), (Content{c.centre, c.expected}));
  }
}

TEST(HMMDictTest, FindsTheBoundaryEntryWithoutAddingIt) {
  const Ref<AcMod> model = MakeModel();
  for (const std::uint32_t flags : {0u, HMMDICT_FLAG_KEYTABLE}) {
    HMMDict dict(model.get(), flags);
    EXPECT_FALSE(dict.FindBoundaryEntry().has_value());
    EXPECT_EQ(dict.size(), 0u);
    // These are the units of "#" at a word start, but with kNoPhone as centre, which makes it
    // another entry.
    dict.AddUnitSequence(Units{40, 40, 40});
    EXPECT_FALSE(dict.FindBoundaryEntry().has_value());
    // Position 3 is the start and the end of a word at once, the context for which
    // FindBoundaryEntry looks.
    dict.GetContextUnitEntry(kUnknown, kBoundary, kUnknown, 3);
    EXPECT_EQ(dict.FindBoundaryEntry(), 1);
    EXPECT_EQ(HMMDict(Write(dict), model.get()).FindBoundaryEntry(), 1);
    EXPECT_THAT(dict.FetchCentreUnits(std::vector<EntryId>{1, 0, 1, 2}),
                ElementsAre(kBoundary, kNoPhone, kBoundary, kNoPhone));
  }
  EXPECT_FALSE(HMMDict(nullptr).FindBoundaryEntry().has_value());
  EXPECT_FALSE(HMMDict(ModelWithPhones(3).get()).FindBoundaryEntry().has_value());

  // A model may leave the names of its phones out.
  authoring::ModelSpec nameless;
  const authoring::RandomMixtures mixtures(1, 3, 1, 24);
  mixtures.FillIn(nameless);
  nameless.rawSections = {{ac_mod_sections::kPhoneSymbols, 0x10000, std::nullopt}};
  EXPECT_FALSE(HMMDict(Load(nameless).get()).FindBoundaryEntry().has_value());
}

TEST(HMMDictTest, CopiesKeepTheIdsAndMayTurnTheUnits) {
  const Ref<AcMod> model = MakeModel();
  HMMDict dict(model.get(), HMMDICT_FLAG_REVERSED | 4);
  dict.GetContextUnitEntry(0, 1, 0, 0);
  dict.AddUnitSequence(Units{1, 2, 3});
  const HMMDict same(dict, HMMDICT_FLAG_REVERSED);
  EXPECT_EQ(same.GetTypeFlags(), dict.GetTypeFlags());
  EXPECT_EQ(Contents(same), Contents(dict));
  HMMDict turned(dict, 0);
  EXPECT_EQ(turned.GetTypeFlags(), 4u);
  // The first entry was held as 14 14 12 10 10. Turning applies to plain sequences too, so 1 2 3
  // becomes 3 2 1.
  EXPECT_THAT(Contents(turned),
              ElementsAre(Content{1, {10, 10, 12, 14, 14}}, Content{kNoPhone, {3, 2, 1}}));
  // Built forward now, the phone meets the turned entry and gets its id; nothing is added.
  EXPECT_EQ(turned.GetContextUnitEntry(0, 1, 0, 0), 0);
  EXPECT_THROW(HMMDict(dict, 0x100), DataError);
}

TEST(HMMDictTest, MergingGivesTheUnionAndACorrectMap) {
  fst::TestRandom random(5);
  for (int round = 0; round < 50; ++round) {
    HMMDict a(nullptr), b(nullptr);
    for (HMMDict* dict : {&a, &b}) {
      for (std::uint32_t i = random() % 60; i > 0; --i) {
        // Up to two units out of eight make only 1 + 8 + 64 = 73 different sequences, so the two
        // dictionaries tend to share some.
        Units units(random() % 3);
        for (UnitId& unit : units) unit = static_cast<UnitId>(random() % 8);
        dict->AddUnitSequence(units);
      }
    }
    const auto before = Contents(a);
    std::set<Content> all(before.begin(), before.end());
    for (const Content& content : Contents(b)) all.insert(content);

    const std::vector<EntryId> map = a.Merge(b);
    const auto after = Contents(a);
    ASSERT_EQ(std::set<Content>(after.begin(), after.end()), all);
    ASSERT_EQ(after.size(), all.size());
    // What was in `a` keeps its place, so ids given out before a merge stay valid.
    ASSERT_TRUE(std::equal(before.begin(), before.end(), after.begin()));
    ASSERT_EQ(map.size(), b.size());
    for (std::size_t i = 0; i < map.size(); ++i) ASSERT_EQ(after[map[i]], ContentOf(b[i]));
    // What is there already adds nothing.
    a.Merge(a);
    a.Merge(HMMDict(a, 0));
    ASSERT_EQ(Contents(a), after);
  }
}

TEST(HMMDictTest, MergingForgetsWhatOtherFlagsMeant) {
  const Ref<AcMod> model = MakeModel();
  HMMDict dict(model.get(),
               HMMDICT_FLAG_KEYTABLE | HMMDICT_FLAG_CENTREONLY | HMMDICT_FLAG_REVERSED);
  const EntryId first = dict.GetContextUnitEntry(0, 2, 0, 0);
  // Remembered by centre and position only, so the neighbours 1 and 1 get the entry made for 0 and
  // 0, although their own units differ.
  EXPECT_EQ(dict.GetContextUnitEntry(1, 2, 1, 0), first);
  EXPECT_THAT(dict.Merge(HMMDict(nullptr)), IsEmpty());
  EXPECT_EQ(dict.GetTypeFlags(), HMMDICT_FLAG_REVERSED);
  EXPECT_EQ(dict.GetContextUnitEntry(0, 2, 0, 0), first);
  EXPECT_NE(dict.GetContextUnitEntry(1, 2, 1, 0), first);

  HMMDict withoutCentres(model.get(), HMMDICT_FLAG_NOCENTRE);
  // The first round enters the phone with centre 0. Merging drops the flag, and the second round
  // adds an entry with centre 2.
  for (const PhoneId centre : {0, 2}) {
    const EntryId entry = withoutCentres.GetContextUnitEntry(0, 2, 0, 0);
    EXPECT_EQ(withoutCentres.GetCentreUnit(entry), centre);
    withoutCentres.Merge(HMMDict(nullptr));
  }
}

TEST(HMMDictTest, Holds65535Entries) {
  HMMDict dict(nullptr, HMMDICT_FLAG_KEYTABLE);
  const auto sequence = [](std::size_t i) { return Units{static_cast<UnitId>(i), 7}; };
  for (std::size_t i = 0; i < 65000; ++i) ASSERT_EQ(dict.AddUnitSequence(sequence(i)), i);

  // A merge that doesn't fit changes nothing.
  HMMDict other(Bytes({0x20, 0, 0, 0, 1, 0, 0, 0, 3, 1}), nullptr);
  // With the stored entry for phone 0x103 this makes 601. Only 535 fit, so the merge fails midway
  // and has to take back those and the wide flag that the phone brought.
  for (std::size_t i = 0; i < 600; ++i) other.AddUnitSequence(Units{static_cast<UnitId>(i)});
  EXPECT_THROW(dict.Merge(other), LimitError);
  EXPECT_EQ(dict.GetTypeFlags(), HMMDICT_FLAG_KEYTABLE);
  // A leftover in ids_ would answer 65001, the place that this sequence had during the failed
  // merge.
  EXPECT_EQ(dict.AddUnitSequence(Units{0}), 65000);

  for (std::size_t i = 65001; i < 65535; ++i) ASSERT_EQ(dict.AddUnitSequence(sequence(i)), i);
  EXPECT_THROW(dict.AddUnitSequence(sequence(65535)), LimitError);
  EXPECT_EQ(dict.AddUnitSequence(sequence(64999)), 64999);
  EXPECT_EQ(Contents(HMMDict(Write(dict), nullptr)), Contents(dict));
}

TEST(HMMDictTest, KeyTableHolds65535Keys) {
  const Ref<AcMod> model = MakeModel();
  HMMDict dict(model.get(), HMMDICT_FLAG_KEYTABLE);
  // The left neighbour matters only as odd or not, and phones from 5 up count as even, so 65535
  // keys make two entries.
  for (std::size_t left = 0; left < 65535; ++left) {
    dict.GetContextUnitEntry(static_cast<PhoneId>(left), 1, 0, 0);
  }
  EXPECT_THROW(dict.GetContextUnitEntry(0, 2, 0, 0), LimitError);
  // The full table was noticed before an entry for phone 2 was added.
  EXPECT_EQ(dict.size(), 2u);
  EXPECT_EQ(dict.GetContextUnitEntry(0, 1, 0, 0), 0);
}

TEST(HMMDictTest, DamagedSectionsGiveAnErrorOrADictionary) {
  const Ref<AcMod> model = MakeModel();
  HMMDict original(model.get());
  fst::TestRandom random(6);
  for (int i = 0; i < 300; ++i) {
    // At position 0 there are at most 17 different entries: four for each of phones 0 to 3 and one
    // for "#".
    original.GetContextUnitEntry(static_cast<PhoneId>(random() % 6), static_cast<PhoneId>(i % 5),
                                 static_cast<PhoneId>(random() % 6), 0);
  }
  const auto section = Write(original);
  int readable = 0;
  for (int i = 0; i < 5000; ++i) {
    auto damaged = section;
    fst::Damage(damaged, random);
    try {
      // Without the model, units are not checked on reading, so the merge may be what refuses
      // them.
      HMMDict read(damaged, i % 2 == 0 ? model.get() : nullptr);
      original.Merge(read);
      ASSERT_EQ(Contents(HMMDict(Write(read), nullptr)), Contents(read));
      ++readable;
    } catch (const Error&) {
    }
  }
  // Keeps the test from passing with a reader that refuses nearly everything.
  EXPECT_GT(readable, 500);
}

}  // namespace
}  // namespace tessal
