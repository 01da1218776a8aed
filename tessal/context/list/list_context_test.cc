#include "tessal/context/list/list_context.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>
#include <iterator>
#include <map>
#include <memory_resource>
#include <set>
#include <utility>

#include "tessal/authoring/grammar_builder.h"
#include "tessal/authoring/word_list_builder.h"
#include "tessal/context/layers/guest_merge.h"
#include "tessal/context/layers/host_slots.h"
#include "tessal/distance/model/asr_stream_info.h"
#include "tessal/fst/depth_first.h"
#include "tessal/testing/allocation_counter.h"
#include "tessal/testing/fst_probes.h"
#include "tessal/testing/full_grammar.h"
#include "tessal/testing/neighbour_model.h"
#include "tessal/testing/phrases.h"

namespace tessal {
namespace {

using namespace testing;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using ::testing::IsSupersetOf;
using ::testing::UnorderedElementsAreArray;
using Match = fst::FSTIncrementalMinimization::Match;

MemoryResource* const kMemory = std::pmr::new_delete_resource();

Ref<ListContext> MakeList(ListIds ids = ListIds::Both, std::uint32_t range = 64) {
  return NewRef<ListContext>(LetterModel(), ids, range);
}

std::vector<std::byte> Save(ListContext& list) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory);
  list.Archive(writer);
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

Ref<ListContext> Load(std::span<const std::byte> stored, const Ref<AcMod>& model = LetterModel()) {
  CtxFactory factory;
  AddListContext(factory);
  const BlockStreamReader stream(OpenMemoryReader(stored, kMemory), kMemory);
  return Ref<ListContext>(static_cast<ListContext*>(factory.Create(stream, model).get()));
}

// The sections of a stored list, by id.
using Sections = std::map<SectionId, std::vector<std::byte>>;
constexpr SectionId kDictionary = BINBLOCKFSTCONTEXT_SECTIONID_HMMDICT;
constexpr SectionId kWords = 0x4629f686;  // with long user ids
constexpr SectionId kSharedTags = 0x3a9f61c4;

Sections SectionsOf(std::span<const std::byte> stored) {
  const BlockStreamReader stream(OpenMemoryReader(stored, kMemory), kMemory);
  Sections sections;
  for (std::uint32_t i = 0; i != stream.NbrSections(); ++i) {
    const Section section = stream.OpenSectionAt(i);
    sections[stream.GetSectionId(i)].assign(section.bytes().begin(), section.bytes().end());
  }
  return sections;
}

std::vector<std::byte> Store(const Sections& sections) {
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, kListCtxStream, 0x10100);
  for (const auto& [id, bytes] : sections) {
    writer.WriteSection(id, id == BINBLOCKEXTINFO_TYPE ? 0x20000 : 0x10000, bytes);
  }
  writer.Close();
  return {out.bytes().begin(), out.bytes().end()};
}

// A word, or a tag, with how it is said.
struct Element {
  std::string spelling;
  CtxUserId userId;
  std::vector<std::string> pronunciations;  // none: a tag

  friend auto operator<=>(const Element& a, const Element& b) {
    return std::tie(a.spelling, a.userId.high, a.userId.low) <=>
           std::tie(b.spelling, b.userId.high, b.userId.low);
  }
  friend bool operator==(const Element& a, const Element& b) { return (a <=> b) == 0; }
};
using Sequence = std::vector<Element>;

// Calls `use` with the entries for a sequence.
template <class Use>
auto WithEntries(const Sequence& sequence, bool hasSpellings, const Use& use) {
  std::vector<std::vector<TranscriptionItem>> items(sequence.size());
  std::vector<ListCtxEntry> entries;
  for (std::size_t i = 0; i < sequence.size(); ++i) {
    const Element& element = sequence[i];
    for (const std::string& text : element.pronunciations) {
      items[i].push_back({TranscriptionType::Text, text, {}});
    }
    const bool isTag = items[i].empty();
    entries.push_back(
        {hasSpellings || isTag ? std::optional<std::string_view>(element.spelling) : std::nullopt,
         element.userId, items[i], isTag ? ListCtxEntry::Tag : ListCtxEntry::Word});
  }
  return use(std::span<const ListCtxEntry>(entries));
}

// What the list recognises: words and sounds.
std::set<std::string> Heard(ICtx& list) {
  std::set<std::string> heard;
  for (const Phrase& phrase : PhrasesOf(list)) {
    std::string text;
    for (const std::string& word : phrase.words) text += word + " ";
    for (const std::uint16_t unit : phrase.units) text += std::to_string(unit) + ",";
    heard.insert(text);
  }
  return heard;
}

std::set<std::string> Expect(const std::set<Sequence>& phrases, ListIds ids) {
  const bool hasStrings = ids == ListIds::Spellings || ids == ListIds::Both;
  std::set<std::string> expected;
  for (const Sequence& phrase : phrases) {
    std::vector<std::pair<std::string, std::string>> ways{{"", ""}};
    for (const Element& element : phrase) {
      const auto id = [&](std::uint32_t high) {
        return "=" + std::to_string(high) + ":" + std::to_string(element.userId.low);
      };
      std::string word = hasStrings ? element.spelling : "-";
      if (element.pronunciations.empty()) {
        word = "<" + element.spelling + ">";
        if (element.userId != CtxUserId()) word += id(element.userId.high);
      } else if (ids != ListIds::Spellings) {
        word += id(ids == ListIds::None ? 0 : element.userId.high);
      }
      std::vector<std::pair<std::string, std::string>> longer;
      for (const auto& [words, sounds] : ways) {
        if (element.pronunciations.empty()) longer.emplace_back(words + word + " ", sounds);
        for (const std::string& text : element.pronunciations) {
          std::string more = sounds;
          for (const char letter : text) more += std::to_string(UnitOf(letter)) + ",";
          longer.emplace_back(words + word + " ", more);
        }
      }
      ways = std::move(longer);
    }
    for (const auto& [words, sounds] : ways) expected.insert(words + sounds);
  }
  return expected;
}

class ListContextTest : public ::testing::TestWithParam<ListIds> {};
INSTANTIATE_TEST_SUITE_P(, ListContextTest,
                         ::testing::Values(ListIds::None, ListIds::Spellings, ListIds::UserIds,
                                           ListIds::Both));

// A std::set of phrases is the judge, at every level and after saving.
TEST_P(ListContextTest, FollowsASetOfPhrases) {
  const ListIds ids = GetParam();
  const bool hasStrings = ids == ListIds::Spellings || ids == ListIds::Both;
  for (std::uint32_t seed = 1; seed <= 12; ++seed) {
    SCOPED_TRACE(seed);
    fst::TestRandom random(seed);
    Ref<ListContext> list = MakeList(ids);
    std::vector<Element> words;
    for (std::uint32_t i = 0; i < 8; ++i) {
      // Without spellings, words differ by their ids.
      const std::uint32_t id = hasStrings ? 1 + i % 3 : 1 + i;
      std::string text(1, static_cast<char>('a' + i));
      words.push_back({hasStrings ? "w" + std::to_string(i / 2) : "", {i % 2, id}, {text}});
      if (random.Percent(50)) words.back().pronunciations.push_back(text + "z");
    }
    const Element tags[] = {{"tag", {1, 2}, {}}, {"gat", {}, {}}, {"tag", {1, 3}, {}}};
    std::set<Sequence> phrases;
    const auto check = [&](ListContext& judged) {
      ASSERT_EQ(Heard(judged), Expect(phrases, ids));
      for (const Element& word : words) {
        const bool isSaid = std::ranges::any_of(phrases, [&](const Sequence& phrase) {
          return std::ranges::any_of(phrase, [&](const Element& element) {
            return !element.pronunciations.empty() && element.userId == word.userId;
          });
        });
        EXPECT_EQ(judged.HasUserId(word.userId), isSaid && ids != ListIds::Spellings);
      }
      std::set<Element> said;
      for (const Sequence& phrase : phrases) {
        std::ranges::copy_if(phrase, std::inserter(said, said.end()), [](const Element& element) {
          return !element.pronunciations.empty() && GetParam() != ListIds::Spellings;
        });
      }
      std::vector<CtxUserId> userIds;
      for (const Element& word : said) userIds.push_back(word.userId);
      EXPECT_THAT(judged.FetchUserIds(), UnorderedElementsAreArray(userIds));
    };
    for (int step = 0; step < 120; ++step) {
      Sequence phrase;
      const std::uint32_t length = 1 + random() % 3;
      for (std::uint32_t i = 0; i < length; ++i) phrase.push_back(words[random() % words.size()]);
      if (random.Percent(20)) {
        const Element& tag = tags[random() % 3];
        phrase.insert(phrase.begin(), tag);
        phrase.push_back(tag);
      }
      if (random.Percent(60) || phrases.empty()) {
        const auto status = WithEntries(
            phrase, hasStrings, [&](const auto& entries) { return list->AddEntries(entries); });
        ASSERT_TRUE(status.complete);
        phrases.insert(phrase);
      } else {
        if (random.Percent(70)) phrase = *std::next(phrases.begin(), random() % phrases.size());
        const Match match = random.Percent(70) ? Match::Whole : Match::Beginning;
        if (match == Match::Beginning) phrase.resize(1 + random() % phrase.size());
        const auto isRemoved = [&](const Sequence& other) {
          return match == Match::Whole
                     ? other == phrase
                     : other.size() >= phrase.size() &&
                           std::equal(phrase.begin(), phrase.end(), other.begin());
        };
        const auto expected = std::erase_if(phrases, isRemoved);
        ASSERT_EQ(
            WithEntries(phrase, hasStrings,
                        [&](const auto& entries) { return list->RemoveEntries(entries, match); }),
            expected);
      }
      if (step % 10 != 9) continue;
      EXPECT_THROW(list->LoadOnRecognizer(), StateError);
      list->Commit();
      check(*list);
      check(*list);
      const auto stored = Save(*list);
      for (ParamValue level = 0; level < 4 && !phrases.empty(); ++level) {
        SCOPED_TRACE(level);
        const auto copy = Load(stored);
        EXPECT_EQ(copy->GetState(), LISTCTX_STATE_EDITABLE);
        copy->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
        copy->Commit();
        check(*copy);
        const auto again = Load(Save(*copy));
        EXPECT_EQ(again->GetState(), copy->GetState());
        check(*again);
      }
      // It may go on with what was stored.
      if (step % 20 == 9) list = Load(stored);
    }
    if (seed % 2 == 0) {
      // Now the list that was searched itself.
      list->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, 1 + seed / 2 % 3);
      list->Commit();
      check(*list);
      continue;
    }
    for (const Sequence& phrase : phrases) {
      WithEntries(phrase, hasStrings,
                  [&](const auto& entries) { return list->RemoveEntries(entries, Match::Whole); });
    }
    EXPECT_THAT(list->FetchUserIds(), IsEmpty());
  }
}

TEST(ListContextEditingTest, BadPhrasesLeaveNothingBehind) {
  const auto list = MakeList();
  const Element word{"word", {0, 1}, {"a"}};
  const Element unspeakable{"x", {0, 2}, {"!"}};
  const Element tag{"tag", {0, 3}, {}};
  const Element other{"other", {0, 3}, {}};
  const struct {
    Sequence phrase;
    std::size_t failedRecord;
    std::optional<std::size_t> failedItem;
  } kCases[] = {{{word, unspeakable}, 1, 0},
                {{word, tag, word}, 1, std::nullopt},
                {{tag, word, other}, 2, std::nullopt}};
  for (const auto& c : kCases) {
    const auto status =
        WithEntries(c.phrase, true, [&](const auto& entries) { return list->AddEntries(entries); });
    EXPECT_EQ(status, (TranscriptionStatus{false, c.failedRecord, c.failedItem}));
  }
  EXPECT_FALSE(list->HasUserId({0, 1}));
  EXPECT_EQ(list->GetNbrStrings(), 1u);
  EXPECT_EQ(list->BorrowExtInfo(), nullptr);
  // Without texts and ids of its own, a word is known by a label.
  for (const std::uint32_t noLabel : {0u, 0xFFFFFFFEu, 0xFFFFFFFFu}) {
    const Element nameless{"", {0, noLabel}, {"a"}};
    const auto status = WithEntries({word, nameless}, false, [&](const auto& entries) {
      return MakeList(ListIds::None)->AddEntries(entries);
    });
    EXPECT_EQ(status, (TranscriptionStatus{false, 1, std::nullopt})) << noLabel;
  }
  // One bad pronunciation does no harm beside a good one.
  const Element halfBad{"word", {0, 1}, {"!", "a"}};
  EXPECT_TRUE(WithEntries({halfBad}, true, [&](const auto& entries) {
                return list->AddEntries(entries);
              }).complete);
  list->Commit();
  EXPECT_EQ(Heard(*list).size(), 1u);
}

// A person may have several names.
TEST(ListContextEditingTest, FindsAllWordsWithAUserId) {
  const auto list = MakeList();
  const auto remove = [&](const char* name, bool hasSpelling) {
    return WithEntries({{name, {0, 1}, {name}}}, hasSpelling, [&](const auto& entries) {
      return list->RemoveEntries(entries, Match::Whole);
    });
  };
  for (const char* const name : {"ann", "anna", "annabel"}) {
    WithEntries({{name, {0, 1}, {name}}}, true,
                [&](const auto& entries) { return list->AddEntries(entries); });
  }
  EXPECT_EQ(remove("ann", true), 1u);
  EXPECT_TRUE(list->HasUserId({0, 1}));
  EXPECT_EQ(remove("", false), 2u);
  EXPECT_FALSE(list->HasUserId({0, 1}));
}

TEST(ListContextEditingTest, PhrasesForWhichMemoryIsShortLeaveNothingBehind) {
  const Ref<ListContext> list = MakeList();
  std::set<Sequence> phrases;
  const auto add = [&](std::uint32_t id, std::size_t nbrAllocations) {
    const std::string text(1, static_cast<char>('a' + id % 26));
    const Element tag{"tag" + text, {0, id}, {}};
    const Element word{text, {0, id}, {text, text + "z"}};
    const Sequence phrase{tag, word, tag};
    const bool isAdded = WithEntries(phrase, true, [&](const auto& entries) {
      bool hasMemory = true;
      FailGlobalAfter(nbrAllocations);
      try {
        list->AddEntries(entries);
      } catch (const std::bad_alloc&) {
        hasMemory = false;
      }
      FailGlobalAfter(SIZE_MAX);
      return hasMemory;
    });
    if (isAdded) phrases.insert(phrase);
    EXPECT_EQ(list->HasUserId(word.userId), phrases.contains(phrase));
  };
  for (std::uint32_t id = 0; id != 32; id += 2) {
    // Two take turns, with ever more memory, until both are there. What the first attempt has got
    // lets the second one come further.
    for (std::uint32_t turn = 0; phrases.size() != id + 2; ++turn) add(id + turn % 2, turn / 4);
    list->Commit();
    EXPECT_EQ(Heard(*list), Expect(phrases, ListIds::Both));
    EXPECT_EQ(Heard(*Load(Save(*list))), Expect(phrases, ListIds::Both));
  }
}

TEST(ListContextEditingTest, StoresNothingOfRemovedPhrases) {
  const auto person = [](const char* name, const char* tag, std::uint32_t id) {
    return Sequence{{tag, {id, id}, {}}, {name, {id, id + 1}, {name}}, {tag, {id, id}, {}}};
  };
  const Sequence left = person("annabel", "friend", 0x64656661);
  const Sequence removed = person("helena", "number", 0x74737271);
  const auto add = [](ListContext& list, const Sequence& phrase) {
    WithEntries(phrase, true, [&](const auto& entries) { return list.AddEntries(entries); });
  };
  const auto remove = [](ListContext& list, const Sequence& phrase) {
    WithEntries(phrase, true,
                [&](const auto& entries) { return list.RemoveEntries(entries, Match::Whole); });
  };
  const auto expectNothing = [&](std::span<const std::byte> stored) {
    const std::string_view text(reinterpret_cast<const char*>(stored.data()), stored.size());
    for (const char* const part : {"helena", "number", "qrst", "rrst"}) {
      EXPECT_EQ(text.find(part), text.npos) << part;
    }
    EXPECT_NE(text.find("annabel"), text.npos);
    EXPECT_EQ(Heard(*Load(stored)), Expect({left}, ListIds::Both));
  };
  for (const ParamValue level : {0u, 1u, 2u}) {
    SCOPED_TRACE(level);
    const auto make = [&](const std::vector<Sequence>& phrases) {
      const auto list = MakeList();
      for (const Sequence& phrase : phrases) add(*list, phrase);
      return list;
    };
    const auto commit = [&](ListContext& list) {
      list.Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
      list.Commit();
      return Save(list);
    };
    const auto list = make({removed, left});
    list->Commit();
    Sections before = SectionsOf(Save(*list));
    remove(*list, removed);
    const auto stored = commit(*list);
    expectNothing(stored);
    // No more sounds than if nobody had ever said it.
    EXPECT_EQ(SectionsOf(stored)[kDictionary].size(),
              SectionsOf(commit(*make({left})))[kDictionary].size());

    // Once, the words stayed. They go when such a list is stored again.
    Sections old = SectionsOf(stored);
    before[kWords][11] |= std::byte{0x40};  // phrases were removed
    old[kWords] = before[kWords];
    expectNothing(Save(*Load(Store(old))));
  }

  // A phone book that comes and goes again and again doesn't grow.
  Ref<ListContext> list = MakeList();
  for (int i = 0; i != 3; ++i) {
    add(*list, left);
    add(*list, removed);
    EXPECT_EQ(list->GetNbrStrings(), 3u);
    remove(*list, removed);
    if (i != 0) remove(*list, left);
    list->Commit();
    list = Load(Save(*list));
  }
}

// Whoever adds a tag may number it by how many there are.
TEST(ListContextEditingTest, StoredTagsLeaveTheNextLabelFree) {
  const auto person = [](const char* name, std::uint32_t id) {
    return Sequence{{"who", {0, id}, {}}, {name, {0, 0}, {name}}, {"who", {0, id}, {}}};
  };
  const auto add = [](ListContext& list, const Sequence& phrase) {
    WithEntries(phrase, true, [&](const auto& entries) { return list.AddEntries(entries); });
  };
  const auto remove = [](ListContext& list, const Sequence& phrase) {
    WithEntries(phrase, true,
                [&](const auto& entries) { return list.RemoveEntries(entries, Match::Whole); });
  };
  const auto save = [](ListContext& list) {
    list.Commit();
    return Save(list);
  };
  const auto readTags = [](std::span<const std::byte> stored) {
    return ExtInfo::CreateFromStream(BlockStreamReader(OpenMemoryReader(stored, kMemory), kMemory));
  };
  const auto labelsOf = [&](std::span<const std::byte> stored) {
    const auto tags = readTags(stored);
    std::set<fst::Label> labels;
    for (std::uint32_t i = 0; i != tags->GetNbrTags(); ++i) {
      labels.insert(tags->GetTagByIndex(i).label - fst::kLabelTagBit);
    }
    return labels;
  };
  const auto list = MakeList();
  for (const std::uint32_t id : {1, 2, 3, 4, 5}) add(*list, person("ann", id));
  for (const std::uint32_t id : {1, 3, 5}) remove(*list, person("ann", id));
  const auto stored = save(*list);
  EXPECT_THAT(labelsOf(stored), ElementsAre(0, 1, 2, 3));

  // Once, nothing was left of those who were removed.
  const auto tags = readTags(stored);
  ExtInfo withGaps;
  for (const fst::Label label : {fst::kLabelTagBit | 1, fst::kLabelTagBit | 3}) {
    withGaps.AddTag(label, tags->GetNameById(label), tags->FindTag(label)->userId);
  }
  MemoryOutputStream out;
  BlockStreamWriter writer(out, kMemory, kListCtxStream, 0x10100);
  withGaps.Archive(writer);
  writer.Close();
  Sections old = SectionsOf(stored);
  old[BINBLOCKEXTINFO_TYPE] = SectionsOf(out.bytes())[BINBLOCKEXTINFO_TYPE];
  for (const auto& bytes : {stored, Store(old)}) {
    const auto loaded = Load(bytes);
    EXPECT_THAT(labelsOf(save(*loaded)), ElementsAre(0, 1, 2, 3));
    // Others take their places, so that a phone book doesn't grow from year to year.
    for (const std::uint32_t id : {6, 7, 8}) add(*loaded, person("eve", id));
    remove(*loaded, person("ann", 2));
    const auto again = save(*loaded);
    EXPECT_THAT(labelsOf(again), ElementsAre(0, 1, 2, 3, 4));
    const std::set<Sequence> left = {person("ann", 4), person("eve", 6), person("eve", 7),
                                     person("eve", 8)};
    EXPECT_EQ(Heard(*Load(again)), Expect(left, ListIds::Both));
  }
}

// Nobody adds so many phrases one by one, but a damaged list may have them.
TEST(ListContextEditingTest, CountlessPhrasesTakeNoTime) {
  // Between tags stand 40 words, each a or b. In the n-th tag, the n-th word leads to other states.
  const auto load = [](std::uint32_t nbrTags) {
    const auto list = MakeList();
    list->Config().SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY);
    for (std::uint32_t id = 0; id != nbrTags; ++id) {
      const Element tag{"who", {0, id}, {}};
      for (const char* const word : {"a", "b"}) {
        WithEntries({tag, {word, {}, {word}}, tag}, true,
                    [&](const auto& entries) { return list->AddEntries(entries); });
      }
    }
    list->Commit();
    Sections sections = SectionsOf(Save(*list));
    auto& phrases = sections[BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX];
    const Ref<fst::FST> stored = fst::FSTCreateFromBuffer(phrases, fst::FSTStatePool::Create(50));
    fst::FSTFlatBuilder builder;
    const fst::StateId end = 100000;
    std::uint32_t tag = 0;
    const auto idOf = [&](std::uint32_t word, std::uint32_t way) {
      return 1 + (tag * 41 + word) * 2 + way;
    };
    for (const fst::FSTArc& opening :
         stored->FetchState(stored->GetInitialStateId(), fst::kQueryAny).Arcs()) {
      builder.AddArc(0, {idOf(0, 0), opening.input, opening.output, 0});
      const fst::FSTState words = stored->FetchState(opening.target, fst::kQueryAny);
      for (const std::uint32_t way : {0, 1}) {
        for (std::uint32_t i = 0; i != 40; ++i) {
          for (const std::uint32_t choice : {0, 1}) {
            const fst::FSTArc& word = words.Arcs()[choice];
            const fst::StateId next = idOf(i + 1, i == tag ? choice : way);
            builder.AddArc(idOf(i, way), {next, word.input, word.output, 0});
          }
        }
        builder.AddArc(idOf(40, way), {end, opening.input, opening.output, 0});
      }
      ++tag;
    }
    builder.AddState(end, fst::FSTFlagStateIsFinal);
    builder.SetInitialState(0);
    phrases = builder.Finish()->FillBuffer();
    return Load(Store(sections));
  };
  EXPECT_NE(load(2)->FetchSearchFst()->GetInitialStateId(), fst::kNoState);
  EXPECT_THROW(load(30), LimitError);
}

// Once, they stood in the first tag of that name, whatever their user ids were.
TEST(ListContextEditingTest, StoredPhrasesAreRemovedByTheIdsOfTheirTags) {
  const auto inTag = [](const char* text, std::uint32_t id) {
    return Sequence{{"who", {0, id}, {}}, {text, {0, 0}, {text}}, {"who", {0, id}, {}}};
  };
  const auto add = [](ListContext& list, const Sequence& phrase) {
    WithEntries(phrase, true, [&](const auto& entries) { return list.AddEntries(entries); });
  };
  const auto remove = [](ListContext& list, const Sequence& phrase) {
    return WithEntries(phrase, true, [&](const auto& entries) {
      return list.RemoveEntries(entries, Match::Whole);
    });
  };
  const auto list = MakeList();
  for (const char* const text : {"ann", "bob", "eve"}) add(*list, inTag(text, 1));
  EXPECT_EQ(remove(*list, inTag("bob", 2)), 0u);
  list->Commit();
  Sections sections = SectionsOf(Save(*list));
  EXPECT_EQ(remove(*Load(Store(sections)), inTag("bob", 2)), 0u);
  sections.erase(kSharedTags);
  auto loaded = Load(Store(sections));
  add(*loaded, inTag("ann", 2));
  loaded->Commit();
  loaded = Load(Save(*loaded));
  EXPECT_EQ(remove(*loaded, inTag("bob", 2)), 1u);
  EXPECT_EQ(remove(*loaded, inTag("ann", 2)), 1u);
  loaded->Commit();
  EXPECT_EQ(Heard(*loaded), Expect({inTag("ann", 1), inTag("eve", 1)}, ListIds::Both));

  // Whoever has stored several tags of a name told them apart, whatever other names there are.
  const Element other{"you", {0, 1}, {}};
  add(*list, inTag("ann", 2));
  add(*list, {other, {"ann", {0, 0}, {"ann"}}, other});
  list->Commit();
  sections = SectionsOf(Save(*list));
  sections.erase(kSharedTags);
  EXPECT_EQ(remove(*Load(Store(sections)), inTag("bob", 3)), 0u);
}

// In a slot of a grammar a list is as any other guest, but stays as it is.
TEST(ListContextEditingTest, ListsFillSlots) {
  const auto host = LoadGrammar(StoreGrammar(FullGrammar({}), Form::Words));
  auto& slots = *host->QueryInterface<ICtxHostSlots>();
  const auto list = MakeList();
  const Texts before = TextsOf(*host);
  const Sequence phrase{{"tag", {1, 2}, {}}, {"rome", {0, 1}, {"rome"}}, {"tag", {1, 2}, {}}};
  const auto add = [&] {
    return WithEntries(phrase, true,
                       [&](const auto& entries) { return list->AddEntries(entries); });
  };
  add();
  EXPECT_THROW(slots.AddGuest("town", list, false), StateError);
  EXPECT_EQ(TextsOf(*host), before);
  list->Commit();
  slots.AddGuest("town", list, false);
  Texts expected = before;
  expected.insert("to <tag>=1:2 rome=0:1 <tag>=1:2");
  EXPECT_EQ(TextsOf(*host), expected);
  EXPECT_THROW(add(), StateError);
  EXPECT_THROW(list->Commit(), StateError);
  host->LoadOnRecognizer();
  EXPECT_EQ(list->GetState(), LISTCTX_STATE_INUSE);
  EXPECT_EQ(TextsOf(*LoadGrammar(SaveGrammar(*host))), expected);
  slots.RemoveGuest("town");
  EXPECT_EQ(list->GetState(), LISTCTX_STATE_EDITABLE);
  EXPECT_TRUE(add().complete);
  host->UnloadFromRecognizer();
}

// Each list counts its tags from the same number, also where it stands in a grammar in the slot.
TEST(ListContextEditingTest, ListsInSlotsKeepTheirTagsApart) {
  const auto host = LoadGrammar(StoreGrammar(FullGrammar({}), Form::Words));
  const Texts before = TextsOf(*host);
  Texts expected = before;
  for (const std::string slot : {"name", "town"}) {
    const auto list = MakeList();
    for (const std::uint32_t id : {1u, 2u, 3u}) {
      const Element tag{slot + std::to_string(id), {0, id}, {}};
      // There are more tags than words.
      WithEntries({tag, {"x", {0, 1}, {"x"}}, tag}, true,
                  [&](const auto& entries) { return list->AddEntries(entries); });
      const std::string marker = "<" + tag.spelling + ">=0:" + std::to_string(id);
      const std::string phrase = marker + " x=0:1 " + marker;
      if (slot == "town") expected.insert("to " + phrase);
      if (slot == "town") continue;
      expected.insert("<greet> hello=0:100 " + phrase);
      expected.insert("<polite>=0:77 bye=0:101 " + phrase);
    }
    list->Commit();
    GrammarData empty;
    empty.AddWord("?");
    empty.fst.AddState(0, fst::FSTFlagStateIsTagged);
    empty.fst.SetInitialState(0);
    const auto middle = LoadGrammar(StoreGrammar(std::move(empty), Form::Words));
    middle->QueryInterface<ICtxGuestMerge>()->AddGuest(list, 0);
    host->QueryInterface<ICtxHostSlots>()->AddGuest(slot, list, false);
    EXPECT_EQ(TextsOf(*host), expected);
    host->QueryInterface<ICtxHostSlots>()->AddGuest(slot, middle, false);
    EXPECT_EQ(TextsOf(*host), expected);
  }
}

// Their numbers may look like the labels of rules and tags.
TEST(ListContextEditingTest, WordsWithoutTextsKeepTheirIdsInOtherGrammars) {
  const std::vector<std::uint32_t> ids{7, 0x40000000, 0x40000007, 0xC0000007};
  const auto list = MakeList(ListIds::None, 32);
  for (const std::uint32_t id : ids) {
    WithEntries({{"", {0, id}, {"a"}}}, false,
                [&](const auto& entries) { return list->AddEntries(entries); });
  }
  list->Commit();
  const auto load = [](GrammarData data) {
    data.words = WordStrings();
    data.ids.clear();
    return LoadGrammar(StoreGrammar(std::move(data), Form::Words));
  };
  GrammarData empty;
  empty.fst.AddState(0, fst::FSTFlagStateIsTagged);
  empty.fst.SetInitialState(0);
  const auto middle = load(std::move(empty));
  middle->QueryInterface<ICtxGuestMerge>()->AddGuest(list, 0);
  const auto outer = load(FullGrammar({}));
  outer->QueryInterface<ICtxHostSlots>()->AddGuest("town", middle, false);
  for (const Ref<ICtx>& grammar : {Ref<ICtx>(middle), Ref<ICtx>(outer)}) {
    const SearchFst network = grammar->QueryInterface<ICtxFst>()->FetchSearchFst();
    std::vector<std::uint32_t> outputs;
    for (const fst::StateId id : fst::SortTopologically(*network).finished) {
      const fst::FSTState state = network->FetchState(id, fst::kQueryAny);
      for (const fst::FSTArc& arc : state.Arcs()) outputs.push_back(arc.output);
    }
    EXPECT_THAT(outputs, IsSupersetOf(ids));
  }
}

// A host learns words as somebody says them, and drops the oldest. They have little in common.
class LearntWordsTest : public ::testing::Test {
 protected:
  Ref<ListContext> MakeList() const { return NewRef<ListContext>(model_, ListIds::Spellings, 32u); }

  void Learn(ListContext& list) {
    std::vector<UnitId> units(1600);
    for (UnitId& unit : units) {
      unit = static_cast<UnitId>(random_() % model_->GetHeader().NbrStates());
    }
    const TranscriptionItem item{TranscriptionType::Units, {}, units};
    const std::string text = std::to_string(nbrLearnt_++);
    const ListCtxEntry word{text, {}, {&item, 1}};
    list.AddEntries({&word, 1});
    words_.push_back({std::move(units), {text}});
  }
  void ForgetOldest(ListContext& list) {
    const ListCtxEntry oldest{words_.front().words[0], {}, {}};
    EXPECT_EQ(list.RemoveEntries({&oldest, 1}, Match::Whole), 1u);
    words_.pop_front();
  }
  void LearnAndForget(ListContext& list, std::size_t nbrKept) {
    Learn(list);
    if (words_.size() > nbrKept) ForgetOldest(list);
  }
  std::set<Phrase> Known() const { return {words_.begin(), words_.end()}; }

  const Ref<AcMod> model_ = LoadNeighbourModel("abcdefghijklmnopqrstuvwxyz");
  fst::TestRandom random_{1};
  std::deque<Phrase> words_;
  int nbrLearnt_ = 0;
};

TEST_F(LearntWordsTest, ListsHaveRoomForThemWhenOldOnesGo) {
  Ref<ListContext> list = MakeList();
  for (const bool commitsOften : {false, true}) {
    for (int i = 0; i != 100; ++i) {
      LearnAndForget(*list, 5);
      if (commitsOften) list->Commit();
    }
    list->Commit();
    ASSERT_EQ(PhrasesOf(*list), Known());
    list = Load(Save(*list), model_);
    ASSERT_EQ(PhrasesOf(*list), Known());
  }
  // Without removing any, it is full one day.
  EXPECT_THROW(while (true) Learn(*list), LimitError);
  EXPECT_GT(words_.size(), 50u);
  list->Commit();
  EXPECT_EQ(PhrasesOf(*list), Known());
  // Others take the places of those that go, also before the next commit.
  const std::size_t most = words_.size();
  while (words_.size() != 5) ForgetOldest(*list);
  for (std::size_t i = 0; i != most; ++i) LearnAndForget(*list, 5);
  list->Commit();
  EXPECT_EQ(PhrasesOf(*list), Known());
}

// Neither the list nor the grammar around it keeps what was forgotten.
TEST_F(LearntWordsTest, SlotsHaveRoomForThemWhenOldOnesGo) {
  const auto stored =
      StoreGrammar(SlotGrammar(model_, ".abcdefghijklmnopqrstuvwxyz", "lo", "no"), Form::Compiled);
  CtxFactory factory;
  AddLayeredFstContext(factory);
  const Ref<ICtx> grammar =
      factory.Create(BlockStreamReader(OpenMemoryReader(stored, kMemory), kMemory), model_);
  const auto save = [&] { return SaveGrammar(static_cast<LayeredFstContext&>(*grammar)); };
  const auto saved = save();
  auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
  const auto list = MakeList();
  const auto town = MakeList();
  for (int i = 0; i != 20; ++i) Learn(*town);
  town->Commit();
  const auto towns = std::exchange(words_, {});
  slots.AddGuest("town", town, false);
  for (int i = 0; i != 100; ++i) {
    slots.RemoveGuest("dish");
    LearnAndForget(*list, 1);
    list->Commit();
    slots.AddGuest("dish", list, false);
  }
  const auto spell = [&](std::string_view text) {
    std::vector<UnitId> units;
    for (const char letter : text) {
      const auto phone = static_cast<PhoneId>(letter - 'a' + 1);
      units.push_back(model_->BorrowPhoneticTree().LookupTreeUnit(phone, 0));
    }
    return units;
  };
  std::set<Phrase> expected;
  const Phrase& dish = words_.front();
  for (const Phrase& other : towns) {
    Phrase phrase{{}, {"lo=0:100", dish.words[0], "no=0:101", other.words[0]}};
    for (const auto& part : {spell("lo"), dish.units, spell("no"), other.units}) {
      phrase.units.insert(phrase.units.end(), part.begin(), part.end());
    }
    expected.insert(std::move(phrase));
  }
  EXPECT_EQ(PhrasesOf(*grammar, 2000), expected);

  // One that needs all the room itself is refused, and changes nothing.
  const auto large = MakeList();
  words_.clear();
  EXPECT_THROW(while (true) Learn(*large), LimitError);
  large->Commit();
  EXPECT_THROW(slots.AddGuest("dish", large, false), LimitError);
  EXPECT_EQ(PhrasesOf(*grammar, 2000), expected);
  // Nothing stays of those who leave.
  slots.RemoveGuest("dish");
  slots.RemoveGuest("town");
  EXPECT_EQ(save(), saved);
  // One word less is enough.
  EXPECT_THROW(slots.AddGuest("dish", large, false), LimitError);
  ForgetOldest(*large);
  large->Commit();
  slots.AddGuest("dish", large, false);
}

// Each of them has its turn after the others.
TEST_F(LearntWordsTest, ListsLeaveRoomForEachOther) {
  const auto stored = authoring::ArchiveToBytes(*authoring::MakeGrammar(
      model_, {.words = {{"lo", {"lo"}}}, .phrases = {"lo <0> lo <1> lo <2>"}}));
  CtxFactory factory;
  AddLayeredFstContext(factory);
  const Ref<ICtx> grammar =
      factory.Create(BlockStreamReader(OpenMemoryReader(stored, kMemory), kMemory), model_);
  auto& slots = *grammar->QueryInterface<ICtxHostSlots>();
  const Ref<ListContext> lists[] = {MakeList(), MakeList(), MakeList()};
  std::deque<Phrase> words[3];
  for (int i = 0; i != 120; ++i) {
    const int slot = i % 3;
    if (i >= 3) slots.RemoveGuest(std::to_string(slot));
    words_.swap(words[slot]);
    LearnAndForget(*lists[slot], 18);
    words_.swap(words[slot]);
    lists[slot]->Commit();
    ASSERT_NO_THROW(slots.AddGuest(std::to_string(slot), lists[slot], false)) << i;
  }
}

TEST(ListContextEditingTest, StatesSayWhatCanBeDone) {
  const auto list = MakeList();
  const Element word{"word", {0, 1}, {"a"}};
  const auto add = [&](ListContext& to) {
    return WithEntries({word}, true, [&](const auto& entries) { return to.AddEntries(entries); });
  };
  const auto remove = [&] {
    return WithEntries({word}, true, [&](const auto& entries) {
      return list->RemoveEntries(entries, Match::Whole);
    });
  };
  EXPECT_EQ(list->GetState(), LISTCTX_STATE_MODIFIED);
  EXPECT_THROW(list->FetchSearchFst(), StateError);
  EXPECT_THROW(list->BeginUpdate(), StateError);
  EXPECT_THROW(Save(*list), StateError);
  add(*list);
  list->Commit();
  list->BeginUpdate();
  EXPECT_EQ(list->GetState(), LISTCTX_STATE_UPDATING);
  EXPECT_THROW(add(*list), StateError);
  EXPECT_THROW(remove(), StateError);
  list->LoadOnRecognizer();
  EXPECT_EQ(list->GetState(), LISTCTX_STATE_INUSE);
  EXPECT_THROW(list->CommitUpdate(), StateError);
  EXPECT_THROW(list->Commit(), StateError);
  list->UnloadFromRecognizer();
  list->CommitUpdate();
  EXPECT_THROW(list->CommitUpdate(), StateError);

  IConfig& config = list->Config();
  EXPECT_THROW(config.SetParam(ZR_LISTCTX_PARAM_WORDPENALTY, 10), StateError);
  config.SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, 2);
  list->Commit();
  EXPECT_EQ(list->GetState(), LISTCTX_STATE_COMPACT);
  EXPECT_FALSE(config.IsParamValueValid(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, 1));
  EXPECT_TRUE(config.IsParamValueValid(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, 2));
  EXPECT_TRUE(config.IsParamValueValid(ZR_CTX_PRIVPARAM_SINGLEPASS, 1));
  EXPECT_THROW(config.SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, 1), NotSupportedError);
  EXPECT_THROW(add(*list), StateError);
  EXPECT_THROW(remove(), StateError);
  // Whatever level is stored with it: a network can't be edited.
  list->Params().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, 0);
  EXPECT_EQ(Load(Save(*list))->GetState(), LISTCTX_STATE_COMPACT);
}

// The weights are those of the word penalty or of the choice, whatever the level, once.
TEST(ListContextEditingTest, WordsWeighTheSameAtEachLevel) {
  for (const ParamValue mode : {1u, 2u}) {
    for (const ParamValue penalty : {0u, 30u, static_cast<ParamValue>(-30)}) {
      std::set<std::set<Phrase>> all;
      for (const ParamValue level : {0u, 1u, 2u, 3u}) {
        const auto list = MakeList();
        IConfig& config = list->Config();
        if (mode == 1) config.SetParam(ZR_LISTCTX_PARAM_WORDPENALTY, penalty);
        config.SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, mode);
        const Element words[] = {{"a", {0, 1}, {"a"}}, {"b", {0, 2}, {"b"}}, {"c", {0, 3}, {"c"}}};
        for (const Element& word : words) {
          WithEntries({word}, true, [&](const auto& entries) { return list->AddEntries(entries); });
        }
        config.SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
        list->Commit();
        config.SetParam(kLmFactor, 200);
        all.insert(PhrasesOf(*list));
        if (level == 2) {
          config.SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, 3);
          list->Commit();
          all.insert(PhrasesOf(*list));
        }
        all.insert(PhrasesOf(*Load(Save(*list))));
      }
      ASSERT_EQ(all.size(), 1u) << mode << ' ' << static_cast<std::int32_t>(penalty);
      const std::int64_t weight = all.begin()->begin()->weight;
      if (mode == 1) {
        EXPECT_EQ(weight, 2 * static_cast<std::int32_t>(penalty));
      } else {
        EXPECT_GT(weight, 0);
      }
    }
  }
}

// One of three is chosen, also where each stands in a tag of its own.
TEST(ListContextEditingTest, TagsWithTheSameNameAreOneChoice) {
  for (const ParamValue level : {0u, 1u, 2u}) {
    std::set<std::int64_t> weights;
    for (const bool hasTags : {false, true}) {
      const auto list = MakeList();
      list->Config().SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE,
                              ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY);
      std::set<Sequence> phrases;
      for (const std::uint32_t id : {0u, 1u, 2u}) {
        const std::string text(1, static_cast<char>('a' + id));
        Sequence phrase{{text, {0, 1}, {text}}};
        const Element tag{"who", {0, id}, {}};
        if (hasTags) phrase = {tag, phrase[0], tag};
        WithEntries(phrase, true, [&](const auto& entries) { return list->AddEntries(entries); });
        phrases.insert(phrase);
      }
      list->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
      list->Commit();
      EXPECT_EQ(Heard(*list), Expect(phrases, ListIds::Both));
      for (const Phrase& phrase : PhrasesOf(*list)) weights.insert(phrase.weight);
    }
    EXPECT_EQ(weights.size(), 1u) << level;
  }
  // It doesn't matter who was added last.
  std::set<std::set<Phrase>> all;
  for (const std::vector<const char*>& names :
       {std::vector{"who", "who", "other"}, {"other", "who", "who"}}) {
    const auto list = MakeList();
    list->Config().SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY);
    std::uint32_t nbrOfName = 0;
    for (const std::string name : names) {
      const std::uint32_t id = name == "who" ? ++nbrOfName : 0;
      const Element tag{name, {0, id}, {}};
      const std::string text(1, static_cast<char>('a' + id));
      WithEntries({tag, {text, {0, 1}, {text}}, tag}, true,
                  [&](const auto& entries) { return list->AddEntries(entries); });
    }
    list->Commit();
    all.insert(PhrasesOf(*list));
    all.insert(PhrasesOf(*Load(Save(*list))));
  }
  EXPECT_EQ(all.size(), 1u);
}

// Also when it is changed later, and together with others.
TEST(ListContextEditingTest, WordsWeighWhatWasSetLast) {
  const Ref<AcMod> model = LoadNeighbourModel("abc", 40);
  const auto make = [&](ParamValue firstMode) {
    const auto list = NewRef<ListContext>(model, ListIds::Both, 64u);
    IConfig& config = list->Config();
    config.SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, firstMode);
    for (const Element& word : {Element{"a", {0, 1}, {"a"}}, Element{"b", {0, 2}, {"b"}}}) {
      WithEntries({word}, true, [&](const auto& entries) { return list->AddEntries(entries); });
      if (word.spelling == "a") list->Commit();
    }
    config.SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, 1);
    config.SetParam(ZR_LISTCTX_PARAM_WORDPENALTY, 30);
    list->Commit();
    return PhrasesOf(*list);
  };
  EXPECT_EQ(make(2), make(1));
}

// A stored list whose setting was changed in its description.
std::vector<std::byte> ChangeStored(std::span<const std::byte> stored, ParamId id,
                                    ParamValue value) {
  const auto info = AsrStreamInfoFactory(kMemory).CreateStreamInfo(
      BlockStreamReader(OpenMemoryReader(stored, kMemory), kMemory));
  info->BorrowConfig()->SetParam(id, value);
  MemoryOutputStream changed;
  info->Archive(changed);
  return {changed.bytes().begin(), changed.bytes().end()};
}

// A setting that is changed in the description counts as if the list had been made with it, or is
// refused.
TEST(ListContextEditingTest, DescribedWordsWeighTheSame) {
  struct Change {
    ParamId id;
    ParamValue from, to;
    bool isPossibleInNetworks;
  };
  for (const std::uint16_t penalty : {0, 40}) {
    const Ref<AcMod> model = LoadNeighbourModel("abc", penalty);
    const auto make = [&](ParamValue level, ParamId id, ParamValue value) {
      const auto list = NewRef<ListContext>(model, ListIds::Both, 64u);
      for (const char* const word : {"a", "b", "c"}) {
        WithEntries({{word, {0, 1}, {word}}}, true,
                    [&](const auto& entries) { return list->AddEntries(entries); });
      }
      list->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
      list->Config().SetParam(id, value);
      list->Commit();
      return list;
    };
    for (const ParamValue level : {0u, 1u, 2u}) {
      for (const auto& [id, from, to, isPossibleInNetworks] :
           {Change{ZR_FSTCTX_PARAM_WORDSCORE_MODE, 1, 2, false},
            Change{ZR_FSTCTX_PARAM_WORDSCORE_MODE, 2, 1, false},
            Change{ZR_LISTCTX_PARAM_WORDPENALTY, 20, 60, penalty != 0}}) {
        SCOPED_TRACE(::testing::Message() << penalty << ' ' << level << ' ' << id << ' ' << to);
        const auto stored = Save(*make(level, id, from));
        if (level == 2 && !isPossibleInNetworks) {
          EXPECT_THROW(ChangeStored(stored, id, to), ArgError);
          continue;
        }
        const auto list = Load(ChangeStored(stored, id, to), model);
        EXPECT_EQ(PhrasesOf(*list), PhrasesOf(*make(level, id, to)));
      }
    }
  }
}

TEST(ListContextEditingTest, ResettingKeepsTheWordScoreMode) {
  const auto list = MakeList();
  IFactoryConfig& config = list->Config();
  // As with a model that has a word penalty.
  list->Params().SetFactoryParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY, 40);
  config.SetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE, ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY);
  config.SetParam(ZR_CTX_PARAM_BEAM, 1234);
  config.ResetAllParamsToFactorySetting();
  EXPECT_EQ(config.GetParam(ZR_CTX_PARAM_BEAM), 2500u);
  EXPECT_EQ(config.GetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE),
            ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY);
  EXPECT_EQ(config.GetParam(ZR_FSTDP_PRIVPARAM_INTERNALWORDPENALTY), 0u);

  // Also when the list is saved, with what its host wants to go back to.
  config.SetFactorySetting(ZR_CTX_PARAM_BEAM, 1500);
  list->Commit();
  const auto loaded = Load(Save(*list));
  EXPECT_EQ(loaded->Config().GetParam(ZR_CTX_PARAM_BEAM), 2500u);
  loaded->Config().ResetAllParamsToFactorySetting();
  EXPECT_EQ(loaded->Config().GetParam(ZR_CTX_PARAM_BEAM), 1500u);
  EXPECT_EQ(loaded->Config().GetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE),
            ZR_FSTCTX_WORDSCORE_MODE_BRANCHPENALTY);

  const auto changed = Load(ChangeStored(Save(*list), ZR_FSTCTX_PARAM_WORDSCORE_MODE,
                                         ZR_FSTCTX_WORDSCORE_MODE_WORDPENALTY));
  changed->Config().ResetAllParamsToFactorySetting();
  EXPECT_EQ(changed->Config().GetParam(ZR_FSTCTX_PARAM_WORDSCORE_MODE),
            ZR_FSTCTX_WORDSCORE_MODE_WORDPENALTY);
}

TEST(ListContextEditingTest, TellsWhichSectionIsEmpty) {
  struct Case {
    std::uint32_t idBits;
    ParamValue level;
    SectionId emptied;
    const char* name;
  };
  for (const auto& [idBits, level, emptied, name] :
       {Case{32, 0, 0x3a892af8, "BINBLOCKLISTCONTEXT_SECTIONID_IDMAP"},
        {64, 0, kWords, "BINBLOCKLISTCONTEXT_SECTIONID_IDMAP64"},
        {64, 0, BINBLOCKFSTCONTEXT_SECTIONID_TRANSCRIPTIONS,
         "BINBLOCKLISTCONTEXT_SECTIONID_TRANSCRIPTIONS"},
        {64, 0, BINBLOCKFSTCONTEXT_SECTIONID_FSTSYNTAX, "BINBLOCKLISTCONTEXT_SECTIONID_SYNTAX"},
        {64, 2, BINBLOCKFSTCONTEXT_SECTIONID_FST, "BINBLOCKFSTCONTEXT_SECTIONID_FST"}}) {
    const auto list = MakeList(ListIds::Both, idBits);
    const Element word{"word", {0, 1}, {"a"}};
    WithEntries({word}, true, [&](const auto& entries) { return list->AddEntries(entries); });
    list->Config().SetParam(ZR_LISTCTX_PARAM_OPTIMIZATIONLEVEL, level);
    list->Commit();
    Sections sections = SectionsOf(Save(*list));
    sections.at(emptied).clear();
    try {
      Load(Store(sections));
      ADD_FAILURE() << name;
    } catch (const DataError& error) {
      EXPECT_EQ(error.what(), "Buffer is missing section " + std::string(name) +
                                  " or section occurs more than once");
    }
  }
}

TEST(ListContextEditingTest, WordTablesHaveTheStatedBytes) {
  const auto list = MakeList(ListIds::Both, 32);
  // Some hosts give the size of a buffer for the length of the text in it.
  const Element word{std::string("ab\0c", 4), {5, 7}, {"a"}};
  WithEntries({word}, true, [&](const auto& entries) { return list->AddEntries(entries); });
  const Element same{"ab", {6, 7}, {"b"}};
  WithEntries({same}, true, [&](const auto& entries) { return list->AddEntries(entries); });
  list->Commit();
  const auto stored = Save(*list);
  const BlockStreamReader stream(OpenMemoryReader(stored, kMemory), kMemory);
  const Buffer section = *stream.FetchSection(0x3a892af8, 0, 0x10000);
  const std::string_view bytes(reinterpret_cast<const char*>(section.data()), section.size());
  using namespace std::string_view_literals;
  EXPECT_EQ(bytes,
            "\x03\0\0\0\x0d\0\0\0\x03\0\0\0"
            "\xff\xff\xff\xff__RESERVE_SILENCE_WORD_ID__\0"
            "\x07\0\0\0ab\0\xaa\x07\0\0\0ab\0\xaa"sv);
  // Short ids make two words equal, but not one.
  EXPECT_EQ(Heard(*Load(stored)), Heard(*list));

  fst::TestRandom random(4);
  int nbrLoaded = 0;
  for (int i = 0; i < 10000; ++i) {
    auto damaged = stored;
    fst::Damage(damaged, random);
    try {
      const auto loaded = Load(damaged);
      PhrasesOf(*loaded, 8, 1000);
      ++nbrLoaded;
      loaded->FetchUserIds();
    } catch (const Error&) {
    } catch (const std::runtime_error&) {
    }
  }
  EXPECT_GT(nbrLoaded, 100);
}

}  // namespace
}  // namespace tessal
