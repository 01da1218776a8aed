// The texts of a grammar's words, by word.
//
// They stand in a list of their own, or in a string pool that several grammars may share; then a
// map tells the key of each word.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "tessal/context/string_pool.h"
#include "tessal/platform/block_stream.h"

namespace tessal {

inline constexpr SectionId BINBLOCKCTX_SECTIONID_FLATLIST = 0x1515dacd;
inline constexpr SectionId BINBLOCKCTX_SECTIONID_STRINGKEYMAP = 0x26a7262b;
inline constexpr SectionId BINBLOCKCTX_SECTIONID_IDTABLE = 0x19c819cb;

// A stored list of texts: u32 count, then the texts, each ended by a zero. Texts that the section
// announces but doesn't have are none. Throws a DataError for what is no such list.
std::vector<std::optional<std::string>> ReadFlatStringList(std::span<const std::byte> section);
// A stored array of numbers: nothing but the numbers.
std::vector<std::uint32_t> ReadIdArray(std::span<const std::byte> section);
void WriteIdArray(BlockStreamWriter& writer, SectionId id, std::span<const std::uint32_t> values);

// What is said of a stored grammar that has texts where it mustn't have any.
struct TextRefusals {
  const char* bothKinds;
  // Where the host's pool is used.
  const char* ownPool;
  const char* ownList;
};
inline constexpr TextRefusals kTextRefusals = {"Cannot have both flatlist and stringpool sections",
                                               "Internal stringpool buffer exist in the buffer!",
                                               "Internal flatlist stringmap exists in the buffer!"};

class WordStrings {
 public:
  // No texts at all.
  WordStrings() = default;
  static WordStrings FlatList();
  // With a pool of its own.
  static WordStrings OwnPool();
  // With a pool that came with the keys of its words and now belongs to them.
  static WordStrings FromPool(std::shared_ptr<IStringPool> pool, std::vector<std::uint32_t> keys);

  // From the sections of a stored grammar. `hostPool` may be null; else the stream has no texts, or
  // it is refused, and its keys must be good for that pool.
  WordStrings(const BlockStreamReader& stream, const std::shared_ptr<IStringPool>& hostPool,
              const TextRefusals& refusals = kTextRefusals);
  // Whether a stored grammar needs no pool of the host.
  static bool HasOwnTexts(const BlockStreamReader& stream);

  bool HasStrings() const noexcept { return pool_ != nullptr || isFlatList_; }
  bool HasHostPool() const noexcept { return pool_ != nullptr && !ownsPool_; }
  std::uint32_t size() const noexcept;
  std::optional<std::string> Fetch(std::uint32_t word) const;
  // Returns the new word. REQUIRES: HasStrings().
  std::uint32_t Add(const std::string& text);
  // The same for the owner of a list that counts its words itself: `word` is the number of those
  // that there are. Words without a text get an empty one.
  void AddNext(std::uint32_t word, const std::string& text) {
    PadTo(word);
    Add(text);
  }
  // Calls `change`. If that throws, all that has been added here since is forgotten, but for what a
  // host's pool has got.
  template <class Change>
  void AllOrNothing(const Change& change) {
    const Extent before = GetExtent();
    try {
      change();
    } catch (...) {
      ShrinkTo(before);
      throw;
    }
  }

  // From now on a word is the key of its text, whatever the stream said: for grammars that keep
  // keys themselves. REQUIRES: there are no words of another kind.
  void UseKeysAsWords() noexcept;
  // The key of a text; nothing: the pool doesn't have it.
  std::optional<std::uint32_t> FindKey(const std::string& text) const;
  // Makes keys of another stored grammar keys of this pool, which gets their texts. All ones stand
  // for no text. DataError without a pool.
  void ImportKeys(const BlockStreamReader& stream, std::span<std::uint32_t> keys);
  // Takes in the words of another stored grammar, behind its own. Keys of another pool become keys
  // of this one, or texts; that is possible when the stream brings its pool along. REQUIRES:
  // HasStrings().
  void Import(const BlockStreamReader& stream);
  // The same for the owner of a list that counts its words itself.
  void ImportNext(std::uint32_t word, const BlockStreamReader& stream) {
    PadTo(word);
    Import(stream);
  }
  // Whether it has texts, of a kind that can be taken in here. One without words may have none.
  bool CanImport(const BlockStreamReader& stream) const;

  // A copy that has only the texts of these keys, which become their keys there. All ones stand for
  // no text. A pool of the host stays as it is, and so do its keys.
  WordStrings KeepOnly(std::span<std::uint32_t> keys) const;

  // Writes texts and keys; not a pool of the host.
  void Archive(BlockStreamWriter& writer) const;
  // What a stored grammar depends on besides its model: the signature of the pool.
  std::optional<std::string> GetPoolSignature() const;

 private:
  struct Extent {
    std::size_t nbrTexts;
    std::size_t nbrKeys;
    std::size_t nbrInOwnPool;
    bool hasKeyMap;
  };
  Extent GetExtent() const noexcept;
  void ShrinkTo(const Extent& extent) noexcept;

  void CheckSignature(const BlockStreamReader& stream);
  void PadTo(std::uint32_t nbrWords);

  bool isFlatList_ = false;
  std::vector<std::optional<std::string>> texts_;  // of the flat list
  std::shared_ptr<IStringPool> pool_;
  bool ownsPool_ = false;
  bool hasKeyMap_ = false;  // else the word is its key
  std::vector<std::uint32_t> keys_;
  // Of the stream: a pool of the host may be missing, and need not tell its own unless that changes.
  std::optional<std::string> storedSignature_;
};

}  // namespace tessal
