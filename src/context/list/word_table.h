// The words of a phrase list.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "context/ctx_user_id.h"
#include "fst/indexed_set.h"
#include "platform/bytes.h"

namespace tessal {

// A word is a spelling with a user id, either of which may be missing, and is known by its index.
// Words are never removed. The first one is reserved and stands for no word.
class ListWordTable {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  ListWordTable();

  // A spelling that isn't there is empty here.
  struct Word {
    std::string spelling;
    CtxUserId userId;
    std::uint32_t nextWithId = kNone;
    std::uint32_t number = 0;  // tells equal words apart
  };

  std::uint32_t size() const noexcept { return words_.size(); }
  // REQUIRES: word < size().
  const Word& operator[](std::uint32_t word) const noexcept { return words_[word]; }

  std::uint32_t Find(std::string_view spelling, const CtxUserId& userId) const {
    return words_.Find(Key{spelling, userId, 0});
  }
  std::uint32_t FindOrAdd(std::string_view spelling, const CtxUserId& userId) {
    return FindOrAdd(Key{spelling, userId, 0});
  }

  // Calls `visit` with each word that has the user id, the newest first.
  template <class Visit>
  void ForEachWithId(const CtxUserId& userId, const Visit& visit) const {
    const auto found = newestWithId_.find(KeyOf(userId));
    if (found == newestWithId_.end()) return;
    for (std::uint32_t word = found->second; word != kNone; word = words_[word].nextWithId) {
      visit(word);
    }
  }
  bool HasUserId(const CtxUserId& userId) const { return newestWithId_.contains(KeyOf(userId)); }

  // The stored form, with user ids of 32 or 64 bits and a word of flags for the owner. Reading
  // throws a DataError for what is damaged.
  void Write(ByteWriter& out, bool hasLongIds, std::uint32_t flags) const;
  std::uint32_t Read(std::span<const std::byte> section, bool hasLongIds);

 private:
  struct Key {
    std::string_view spelling;
    CtxUserId userId;
    std::uint32_t number;
  };
  struct Hash {
    std::uint64_t operator()(const Key& key) const noexcept;
  };
  struct IsWord {
    bool operator()(const Word& word, const Key& key) const noexcept {
      return word.userId == key.userId && word.spelling == key.spelling &&
             word.number == key.number;
    }
  };
  // Words are made from their keys.
  struct Entry : Word {
    explicit Entry(const Key& key)
        : Word{std::string(key.spelling), key.userId, kNone, key.number} {}
  };

  std::uint32_t FindOrAdd(const Key& key);

  static std::uint64_t KeyOf(const CtxUserId& userId) noexcept {
    return std::uint64_t{userId.high} << 32 | userId.low;
  }

  fst::IndexedSet<Entry, Hash, IsWord> words_;
  boost::unordered_flat_map<std::uint64_t, std::uint32_t> newestWithId_;
};

}  // namespace tessal
