// Where the words of a table stand.
//
// For each word there is a list of the entries that have it, for each field apart: a column, and in
// it the length of the value and the place of the word. Words are known by the ids of their texts.
// fuzzy_search_ctx.h tells what entries are; compiler/fuzzy_index_builder.cc how all this is
// stored.
//
// Lists are decoded when somebody asks for them, or all at once, and then kept in storage that
// never moves.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory_resource>
#include <span>
#include <vector>

#include "tessal/platform/block_stream.h"
#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/store/stored_rows.h"

namespace tessal {

inline constexpr StreamType BINBLOCKFUZZYSEARCHCONTEXT_TYPE = 0x64742e9d;
inline constexpr SectionId BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEXCOMPOFFSETS = 0x9123db4d;
inline constexpr SectionId BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDLENGTH = 0x649cf938;
inline constexpr SectionId BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_SUPERWORDS = 0x649cfa02;
inline constexpr SectionId BINBLOCKFUZZYSEARCHCONTEXT_SECTIONID_WORDINDEX = 0x649cfa99;
inline constexpr StreamVersion WORDINDEX_VERSION_PLAIN = 0x20000;   // keys are only key words
inline constexpr StreamVersion WORDINDEX_VERSION_PACKED = 0x20100;  // with length and position

// The key of a group in a packed index.
struct GroupKey {
  static constexpr std::uint32_t kMaxKeyWord = 0xFFFFFF;
  static constexpr std::uint32_t kMaxLength =
      WordGroup::kMaxLength;  // others have one for all places

  static constexpr std::uint32_t Pack(std::uint32_t keyWord, std::uint32_t length,
                                      std::uint32_t position) noexcept {
    if (length > kMaxLength) length = position = WordGroup::kUnknown;
    return keyWord | (length - 1) << 24 | position << 28;
  }
  static constexpr bool IsLongValue(std::uint32_t key) noexcept { return key >> 24 == 0xFE; }
};

// The group with this key. `hasPackedKeys` as in IFuzzySearchCtx.
WordGroup MakeWordGroup(std::uint32_t key, bool hasPackedKeys,
                        std::span<const std::uint32_t> entries) noexcept;

class WordIndex {
 public:
  // `nbrEntries` is how many entries the table has. A packed index is decoded at once, kept packed,
  // or left in the stream. Throws a DataError for damaged streams; for what is decoded on demand,
  // GetGroups() may throw it.
  WordIndex(const BlockStreamReader& stream, IndexLoading mode, std::uint32_t nbrEntries);

  std::uint32_t GetNbrWords() const noexcept {
    return static_cast<std::uint32_t>(wordLengths_.size());
  }
  // Behind the last one that has words.
  std::uint32_t GetNbrEntries() const noexcept { return nbrEntries_; }
  bool HasPackedKeys() const noexcept { return hasPackedKeys_; }
  // 0 behind the last word.
  std::uint8_t GetWordLength(std::uint32_t word) const noexcept {
    return word < wordLengths_.size() ? wordLengths_[word] : std::uint8_t{0};
  }
  bool HasNoSuperWords() const noexcept { return superWords_.empty(); }
  std::span<const std::uint32_t> GetSuperWords(std::uint32_t word) const noexcept;

  // Good until ResetCache().
  std::span<const WordGroup> GetGroups(std::uint32_t word);
  // Forgets what was decoded on demand.
  void ResetCache() noexcept;

 private:
  void LoadWordLengths(const BlockStreamReader& stream);
  void LoadSuperWords(const BlockStreamReader& stream);
  void LoadPlainLists(const BlockStreamReader& stream);
  void LoadPackedLists(const BlockStreamReader& stream, IndexLoading mode);
  void CheckWordIndexHeader(std::uint32_t nbrEntries, std::uint32_t nbrWords);
  std::span<const std::byte> ReadBlock(std::uint32_t word);
  std::span<const WordGroup> Decode(std::uint32_t word);
  std::span<const WordGroup> DecodePlain(std::uint32_t word);
  std::span<const WordGroup> DecodePacked(std::span<const std::byte> block);
  void CheckEntries(std::span<const std::uint32_t> entries) const;

  std::uint32_t maxEntries_;
  std::uint32_t nbrEntries_ = 0;
  bool hasPackedKeys_ = false;
  std::vector<std::uint8_t> wordLengths_;
  // The places in the second where the lists of the words begin, and the end; empty: no word has a
  // super word.
  std::vector<std::uint32_t> superWordStarts_;
  std::vector<std::uint32_t> superWords_;

  // The stored lists. That of a word begins at its start: in bytes in a packed index, in words of
  // 32 bits in a plain one.
  bool isPacked_ = false;
  std::vector<std::uint32_t> starts_;
  Buffer stored_;
  Ref<RandomReader> onDemand_;     // null: all is in `stored_`
  std::uint64_t blockOffset_ = 0;  // of the first list in it
  std::vector<std::byte> block_;   // the last one read on demand
  std::uint32_t nbrKinds_ = 0;
  std::vector<std::uint32_t> keys_;

  // The decoded ones. `decodedAt_` has for each word its place in `decoded_` plus one; 0: not yet.
  bool keepsAll_ = false;
  std::pmr::monotonic_buffer_resource storage_{std::pmr::new_delete_resource()};
  std::vector<std::span<const WordGroup>> decoded_;
  std::vector<std::uint32_t> decodedAt_;
};

}  // namespace tessal
