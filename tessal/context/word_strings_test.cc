/*
 * Checks the texts of words and the CtxIdMap by storing them in memory streams and reading them
 * back, both from real objects and from sections written byte by byte. Stream holds the bytes, and
 * Store adds the signature that Archive leaves to its caller. Host plays a string pool behind the
 * C interface: it can run full, hold back its signature, and counts listeners and lent texts, so
 * that tests can see whether everything was given back. The tests for CtxIdMap run a table of
 * stored forms through reading, archiving and merging, then count the reads of a map that loads on
 * demand.
 */
#include "tessal/context/word_strings.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>

#include "tessal/context/ctx_id_map.h"
#include "tessal/platform/bytes.h"
#include "tessal/platform/error.h"
#include "tessal/testing/fst_probes.h"

namespace tessal {
namespace {

// Must be a version under which WordStrings fetches its sections.
constexpr StreamVersion kVersion = 0x10000;

// A stream in memory that outlives its readers.
class Stream {
 public:
  // The writer is closed here, so the bytes are complete before anyone can call Read.
  explicit Stream(const std::function<void(BlockStreamWriter&)>& fill) {
    BlockStreamWriter writer(out_, std::pmr::new_delete_resource(), 1, kVersion);
    fill(writer);
    writer.Close();
  }
  // Every call opens a new reader on the same bytes, so one stream can be read several times.
  BlockStreamReader Read() const {
    MemoryResource* const resource = std::pmr::new_delete_resource();
    return {OpenMemoryReader(out_.bytes(), resource), resource};
  }

 private:
  MemoryOutputStream out_;
};

// Archive writes only texts and keys. Without the dependency added here, the constructor would
// refuse any stream that has a pool. A flat list made here has no signature, and none is written.
Stream Store(const WordStrings& strings) {
  return Stream([&](BlockStreamWriter& writer) {
    strings.Archive(writer);
    const auto signature = strings.GetPoolSignature();
    if (signature) {
      const Dependency dependency{BINBLOCKCTX_SECTIONID_STRINGPOOL, *signature};
      writer.WriteDependencies({&dependency, 1});
    }
  });
}

std::vector<std::byte> Bytes(std::initializer_list<int> values) {
  std::vector<std::byte> bytes;
  for (const int value : values) bytes.push_back(static_cast<std::byte>(value));
  return bytes;
}

TEST(WordStringsTest, ComeBackFromTheirStream) {
  for (WordStrings strings : {WordStrings::FlatList(), WordStrings::OwnPool()}) {
    // The list has an empty text, which must not come back as none, and "one" twice, which must
    // stay two words although a pool may keep it once.
    const std::vector<std::string> texts = {"", "one", "two", "one"};
    for (std::uint32_t word = 0; word < texts.size(); ++word) {
      EXPECT_EQ(strings.Add(texts[word]), word);
    }
    const Stream stream = Store(strings);
    const WordStrings read(stream.Read(), nullptr);
    ASSERT_EQ(read.size(), texts.size());
    for (std::uint32_t word = 0; word < texts.size(); ++word) {
      EXPECT_EQ(read.Fetch(word), texts[word]);
    }
    // The first word behind the end has no text, which differs from the empty text of word 0.
    EXPECT_EQ(read.Fetch(4), std::nullopt);
  }
  EXPECT_FALSE(WordStrings().HasStrings());

  // Writes a single section by hand, without a dependency, to reach forms that Archive doesn't
  // produce.
  const auto read = [](SectionId id, std::initializer_list<int> bytes) {
    const Stream stream(
        [&](BlockStreamWriter& writer) { writer.WriteSection(id, kVersion, Bytes(bytes)); });
    return WordStrings(stream.Read(), nullptr);
  };
  EXPECT_EQ(read(BINBLOCKCTX_SECTIONID_FLATLIST, {2, 0, 0, 0, 'a', 0, 'b', 0}).Fetch(1), "b");
  // Two texts are announced and one is there: the second is none, not an error.
  EXPECT_EQ(read(BINBLOCKCTX_SECTIONID_FLATLIST, {2, 0, 0, 0, 'a', 0}).Fetch(1), std::nullopt);
  // The last text lacks its zero.
  EXPECT_THROW(read(BINBLOCKCTX_SECTIONID_FLATLIST, {2, 0, 0, 0, 'a', 0, 'b'}), DataError);
  EXPECT_THROW(read(BINBLOCKCTX_SECTIONID_FLATLIST, {2, 0, 0}), DataError);
  // The count is far larger than a section of four bytes allows, and must be refused before memory
  // is taken for it.
  EXPECT_THROW(read(BINBLOCKCTX_SECTIONID_FLATLIST, {0, 0, 0, 127}), DataError);
  // The keys have no pool, neither in the stream nor from a host.
  EXPECT_THROW(read(BINBLOCKCTX_SECTIONID_STRINGKEYMAP, {2, 0, 0, 0}), DataError);
  EXPECT_THROW(ReadIdArray(Bytes({2, 0, 0})), DataError);
}

// A pool of a host, which counts what it lends.
struct Host {
  // A text's key is its index plus 100, so that a test notices when a word is taken for a key.
  std::vector<std::string> texts;
  std::string signature = "host";
  // If set, a new listener isn't told the present signature, and the pool object doesn't know it.
  bool tellsOnlyChanges = false;
  // Goes up with each text fetched and down with each one returned; it must be 0 when a test is
  // done.
  int lent = 0;
  int listeners = 0;

  // The functions stand in the order of the interface's fields. They capture nothing, as they must
  // become plain function pointers, and find their Host through the user pointer.
  static ZR_STRINGPOOL_INTERFACE Functions() {
    return {[](void*, const char* signature, std::uint32_t* valid) {
              *valid = std::string(signature) == "host";
              return 0u;
            },
            [](void* self, const ZR_STRINGPOOL_INTERFACE::Listener* listener, void* context) {
              Host& host = *static_cast<Host*>(self);
              ++host.listeners;
              if (host.tellsOnlyChanges) return 0u;
              return listener->onSignatureChanged(context, host.signature.c_str());
            },
            [](void* self, void*) {
              --static_cast<Host*>(self)->listeners;
              return 0u;
            },
            [](void* self, const char* text, std::uint32_t* key) {
              Host& host = *static_cast<Host*>(self);
              // The text is added before the result is chosen: the fourth one fails, yet stays in
              // the list.
              host.texts.push_back(text);
              *key = 100 + static_cast<std::uint32_t>(host.texts.size() - 1);
              return host.texts.size() > 3 ? 1u : 0u;
            },
            [](void* self, std::uint32_t key, const char** text) {
              Host& host = *static_cast<Host*>(self);
              // For a key below 100 the subtraction wraps around: 7 becomes 4294967203, which is
              // beyond the list too. The call still succeeds and leaves the text pointer alone.
              if (key - 100 >= host.texts.size()) return 0u;  // there is none
              ++host.lent;
              *text = host.texts[key - 100].c_str();
              return 0u;
            },
            [](void* self, const char*) {
              --static_cast<Host*>(self)->lent;
              return 0u;
            },
            [](void*, const char*, std::uint32_t*) { return 1u; }};
  }
};

TEST(WordStringsTest, WordsOfAnotherPoolGetKeysOfThisOne) {
  Host host;
  {
    const auto pool = std::make_shared<HostStringPool>(Host::Functions(), &host);
    // The keys are crossed on purpose: word 0 is "b" with key 101, and word 1 is "a" with key 100.
    const std::uint32_t keys[] = {101, 100};
    pool->AddString("a");
    pool->AddString("b");
    const Dependency dependency{BINBLOCKCTX_SECTIONID_STRINGPOOL, "host"};
    const Stream stream([&](BlockStreamWriter& writer) {
      WriteIdArray(writer, BINBLOCKCTX_SECTIONID_STRINGKEYMAP, keys);
      writer.WriteDependencies({&dependency, 1});
    });
    WordStrings strings(stream.Read(), pool);
    EXPECT_EQ(strings.Fetch(0), "b");

    // This pool has a signature that the host doesn't accept, so Import must read the pool from
    // the stream and add "c" to the host, where it gets key 102.
    WordStrings others = WordStrings::OwnPool();
    others.Add("c");
    const Stream imported = Store(others);
    strings.Import(imported.Read());
    EXPECT_EQ(strings.size(), 3u);
    EXPECT_EQ(strings.Fetch(2), "c");
    std::uint32_t key = 0;
    // A flat list has no pool whose keys these could become.
    EXPECT_THROW(WordStrings::FlatList().ImportKeys(imported.Read(), {&key, 1}), DataError);
    // "d" would be the fourth text, for which the host reports a failure.
    EXPECT_THROW(strings.Add("d"), CallbackError);
    EXPECT_EQ(strings.GetPoolSignature(), "host");
  }
  // Checked outside the block, since the pool object must be gone before its listener can be.
  EXPECT_EQ(host.lent, 0);
  EXPECT_EQ(host.listeners, 0);
}

TEST(WordStringsTest, HaveOnePlaceForTheirTexts) {
  const auto pool = std::make_shared<StringPool>();
  // Gives the message of the refusal, or "none" if the stream can be read.
  const auto refusal = [](const Stream& stream, const std::shared_ptr<IStringPool>& hostPool) {
    try {
      WordStrings(stream.Read(), hostPool);
      return std::string("none");
    } catch (const DataError& error) {
      return std::string(error.what());
    }
  };
  // Pool and list are both empty, yet their sections are written, and that alone decides.
  const Stream withPool = Store(WordStrings::OwnPool());
  const Stream withList = Store(WordStrings::FlatList());
  // No dependency is needed here, because the clash is found before any signature is checked.
  const Stream withBoth([](BlockStreamWriter& writer) {
    WordStrings::OwnPool().Archive(writer);
    WordStrings::FlatList().Archive(writer);
  });
  EXPECT_EQ(refusal(withPool, nullptr), "none");
  EXPECT_EQ(refusal(withPool, pool), "Internal stringpool buffer exist in the buffer!");
  EXPECT_EQ(refusal(withList, nullptr), "none");
  EXPECT_EQ(refusal(withList, pool), "Internal flatlist stringmap exists in the buffer!");
  EXPECT_EQ(refusal(withBoth, nullptr), "Cannot have both flatlist and stringpool sections");
}

TEST(WordStringsTest, KeepTheSignatureOfTheirStream) {
  Host host;
  host.texts = {"a"};
  // The pool object has no signature to give, so Store can only pass on the one that was read.
  host.tellsOnlyChanges = true;
  const auto pool = std::make_shared<HostStringPool>(Host::Functions(), &host);
  const Dependency dependency{BINBLOCKCTX_SECTIONID_STRINGPOOL, "host"};
  const Stream stream([&](BlockStreamWriter& writer) {
    // Key 100 is "a"; the host has no key 7, so word 1 must have no text rather than fail.
    WriteIdArray(writer, BINBLOCKCTX_SECTIONID_STRINGKEYMAP, std::vector<std::uint32_t>{100, 7});
    writer.WriteDependencies({&dependency, 1});
  });
  const Stream again = Store(WordStrings(stream.Read(), pool));
  const WordStrings strings(again.Read(), pool);
  EXPECT_EQ(strings.Fetch(0), "a");
  EXPECT_EQ(strings.Fetch(1), std::nullopt);

  // Also when the pool isn't there, as long as words are their keys.
  const Stream keys([&](BlockStreamWriter& writer) { writer.WriteDependencies({&dependency, 1}); });
  // Without pool and key map Archive writes nothing, and only the signature goes on. With the pool
  // back, word 100 is key 100 again.
  const Stream passedOn = Store(WordStrings(keys.Read(), nullptr));
  EXPECT_EQ(WordStrings(passedOn.Read(), pool).Fetch(100), "a");
  EXPECT_EQ(host.lent, 0);
}

// Several grammars share a pool, and each is stored with the signature that it had at that time.
TEST(WordStringsTest, APoolThatHasGrownKnowsItsStreams) {
  const auto poolOf = [](std::initializer_list<const char*> texts) {
    auto pool = std::make_shared<StringPool>();
    for (const char* const text : texts) pool->AddString(text);
    return pool;
  };
  const auto pool = poolOf({"a", "b"});
  // Taken while the pool has two texts; the stream keeps it while the pool grows.
  const std::string signature = *pool->GetSignature();
  const Dependency dependency{BINBLOCKCTX_SECTIONID_STRINGPOOL, signature};
  const Stream stream([&](BlockStreamWriter& writer) {
    // Word 0 has key 1, "b", and word 1 has key 0, "a".
    WriteIdArray(writer, BINBLOCKCTX_SECTIONID_STRINGKEYMAP, std::vector<std::uint32_t>{1, 0});
    writer.WriteDependencies({&dependency, 1});
  });
  for (const char* const more : {"c", "d"}) {
    pool->AddString(more);
    WordStrings strings(stream.Read(), pool);
    EXPECT_EQ(strings.Fetch(0), "b");
    // The stream brings no pool, so this works only because the old signature is still accepted.
    // The same two words follow as 2 and 3, with their keys unchanged.
    strings.Import(stream.Read());
    EXPECT_EQ(strings.Fetch(3), "a");
  }
  // This pool lacks "b".
  EXPECT_THROW(WordStrings(stream.Read(), poolOf({"a"})), DataError);
  // All texts are there, but key 1 is now "c": the signature must also tell in which order they
  // were added.
  EXPECT_THROW(WordStrings(stream.Read(), poolOf({"a", "c", "b"})), DataError);
}

TEST(WordStringsTest, FollowAnOwnerWhoCountsItsWords) {
  for (WordStrings strings : {WordStrings::FlatList(), WordStrings::OwnPool()}) {
    strings.AddNext(0, "a");
    // Skips the words 1 and 2, which get empty texts.
    strings.AddNext(3, "b");
    EXPECT_EQ(strings.Fetch(0), "a");
    EXPECT_EQ(strings.Fetch(2), "");
    EXPECT_EQ(strings.Fetch(3), "b");
    // What fails leaves no word and no text behind.
    const auto signature = strings.GetPoolSignature();
    const auto fail = [&] {
      // Adds the words 4 and 5 as padding and "c" as word 6 before it throws, so there is
      // something to undo.
      strings.AddNext(6, "c");
      throw StateError(0, "");
    };
    EXPECT_THROW(strings.AllOrNothing(fail), StateError);
    EXPECT_EQ(strings.size(), 4u);
    // For the pool this shows that "c" is gone from it as well; the number of words alone
    // wouldn't.
    EXPECT_EQ(strings.GetPoolSignature(), signature);
  }
  // As long as nobody adds any, words may be their own keys.
  Host host;
  // These have the keys 100 to 102. The pool is full, so the next text fails.
  host.texts = {"old", "used by others", "also used"};
  const Dependency dependency{BINBLOCKCTX_SECTIONID_STRINGPOOL, "host"};
  const Stream stream(
      [&](BlockStreamWriter& writer) { writer.WriteDependencies({&dependency, 1}); });
  WordStrings strings(stream.Read(), std::make_shared<HostStringPool>(Host::Functions(), &host));
  // The host has no room for another text, and they still are.
  EXPECT_THROW(strings.AllOrNothing([&] { strings.AddNext(101, "new"); }), CallbackError);
  // The failed call had already made a key map for 101 words. It must be gone again, with words as
  // keys as before.
  EXPECT_EQ(strings.Fetch(100), "old");
  // Makes room, also taking out "new", which the failed call left in the list.
  host.texts.resize(2);
  strings.AddNext(101, "new");
  EXPECT_EQ(strings.Fetch(100), "old");
  // As a key, 101 is "used by others". The new word 101 has key 102 through the map, while the
  // words before it keep their own numbers as keys.
  EXPECT_EQ(strings.Fetch(101), "new");
}

using Words = std::vector<std::pair<std::optional<std::string>, CtxUserId>>;

// Collects text and ids of each word in order, so that whole maps can be compared at once.
Words WordsOf(CtxIdMap& map) {
  Words words;
  for (std::uint32_t word = 0; word < map.size(); ++word) {
    words.emplace_back(map.FetchString(word), map.GetUserId(word));
  }
  return words;
}

TEST(CtxIdMapTest, ReadsEveryStoredForm) {
  const auto none = std::nullopt;
  // Each case has the sections of a stream and the words that must come out of them.
  const struct {
    const char* name;
    std::map<SectionId, std::vector<std::byte>> sections;
    Words words;
  } kCases[] = {
      {"texts and ids",
       {{kCtxIdMapSection, Bytes({2, 0, 0, 0, 3, 0, 0, 0, 5, 0, 0, 0, 0, 0,   0, 0,
                                  6, 0, 0, 0, 8, 0, 0, 0, 5, 7, 0, 0, 0, 'a', 4, 'b'})}},
       {{"a", {0, 7}}, {"b", {}}}},
      {"ids of 32 bits",
       {{kCtxIdMapSection,
         Bytes({2, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 9, 0, 0, 0, 255, 255, 255, 255})}},
       {{none, {0, 9}}, {none, {}}}},
      {"both ids",
       {{kCtxIdMapSection,
         Bytes({1, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 9, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0})}},
       {{none, {2, 1}}}},
      {"texts apart",
       {{kCtxStringMapSection,
         Bytes({2, 0, 0, 0, 0, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 'a', 'b', 'c'})},
        {BINBLOCKCTX_SECTIONID_IDTABLE, Bytes({5, 0, 0, 0, 6, 0, 0, 0})}},
       {{"ab", {0, 5}}, {"c", {0, 6}}}},
      {"texts in the list",
       {{kCtxIdMapSection, Bytes({1, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0, 0, 9, 0, 0, 0})},
        {BINBLOCKCTX_SECTIONID_FLATLIST, Bytes({1, 0, 0, 0, 'x', 0})}},
       {{"x", {0, 9}}}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const Stream stream([&](BlockStreamWriter& writer) {
      for (const auto& [id, bytes] : c.sections) writer.WriteSection(id, kVersion, bytes);
    });
    // Loading on demand may change when entries are read, but not what they are.
    for (const bool onDemand : {false, true}) {
      const auto map = CtxIdMap::FromStream(stream.Read(), onDemand);
      ASSERT_TRUE(map);
      EXPECT_EQ(WordsOf(*map), c.words);
      // A word beyond the end has empty ids and is no error.
      EXPECT_EQ(map->GetUserId(100), CtxUserId());
      EXPECT_EQ(map->HasStrings(), c.words[0].first.has_value());
      EXPECT_TRUE(map->HasUserIds());
      const Stream again([&](BlockStreamWriter& writer) { map->Archive(writer); });
      // Each section must come back byte for byte, in the form in which it was read.
      for (const auto& [id, bytes] : c.sections) {
        const auto section = again.Read().FetchSection(id, 0, kVersion);
        ASSERT_TRUE(section);
        EXPECT_TRUE(std::ranges::equal(section->bytes(), bytes));
      }
    }
  }
  // What can be merged follows, whatever form it has.
  for (const std::size_t a : {0u, 1u, 2u, 4u}) {
    for (const std::size_t b : {0u, 1u, 2u, 4u}) {
      const auto read = [&](std::size_t i) {
        const Stream stream([&](BlockStreamWriter& writer) {
          for (const auto& [id, bytes] : kCases[i].sections)
            writer.WriteSection(id, kVersion, bytes);
        });
        return CtxIdMap::FromStream(stream.Read(), false);
      };
      const auto map = read(a);
      map->Merge(*read(b));
      // Words of the second map follow those of the first, and entries without a text stay without
      // one.
      Words expected = kCases[a].words;
      expected.insert(expected.end(), kCases[b].words.begin(), kCases[b].words.end());
      EXPECT_EQ(WordsOf(*map), expected) << kCases[a].name << " and " << kCases[b].name;
      EXPECT_TRUE(map->HasUserIds());
      // One side with texts is enough for the merged map to have them.
      EXPECT_EQ(map->HasStrings(), kCases[a].words[0].first || kCases[b].words[0].first);
    }
  }
  // More entries than there are bytes for, and entries that need none.
  for (const int flags : {1, 0}) {
    const Stream stream([&](BlockStreamWriter& writer) {
      writer.WriteSection(kCtxIdMapSection, kVersion,
                          Bytes({9, 0, 0, 0, 0, 0, 0, 0, flags, 0, 0, 0}));
    });
    EXPECT_THROW(CtxIdMap::FromStream(stream.Read(), false), DataError) << flags;
  }
}

TEST(CtxIdMapTest, ReadsAnEntryOnce) {
  const auto entries = Bytes({2, 0, 0, 0, 3, 0, 0, 0, 5, 0, 0, 0, 0, 0,   0, 0,
                              6, 0, 0, 0, 8, 0, 0, 0, 5, 7, 0, 0, 0, 'a', 4, 'b'});
  MemoryOutputStream out;
  BlockStreamWriter writer(out, std::pmr::new_delete_resource(), 1, kVersion);
  writer.WriteSection(kCtxIdMapSection, kVersion, entries);
  writer.Close();
  // The test keeps its own reference to the reader to watch the count while the map uses it.
  const auto reader =
      NewRef<fst::CountingReader>(std::vector<std::byte>(out.bytes().begin(), out.bytes().end()));
  const auto map = CtxIdMap::FromStream({reader, std::pmr::new_delete_resource()}, true);
  for (std::uint32_t word = 0; word < 2; ++word) {
    const auto before = reader->reads;
    map->GetUserId(word);
    const auto after = reader->reads;
    // Holds for the second word too, so reading the first must not have loaded it already.
    EXPECT_GT(after, before);
    EXPECT_EQ(map->FetchString(word), word == 0 ? "a" : "b");
    // The text comes with the ids: once an entry has been read, asking for its other part must not
    // go to the stream again.
    EXPECT_EQ(reader->reads, after);
  }
}

}  // namespace
}  // namespace tessal
