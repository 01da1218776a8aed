// The words of a phrase list.
#pragma once

#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered/unordered_flat_set.hpp>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "tessal/context/ctx_user_id.h"
#include "tessal/platform/bytes.h"

namespace tessal {

// A word is a spelling with a user id, either of which may be missing, and is known by its place.
// The first one is reserved and stands for no word.
//
// Words stay as long as the table. In the stored form only those are left that are still said. The
// others have nothing but their place there, which a new word takes when the table is read again.
class ListWordTable {
 public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  ListWordTable();
  ListWordTable(const ListWordTable&) = delete;
  ListWordTable& operator=(const ListWordTable&) = delete;

  // A spelling that isn't there is empty here.
  struct Word {
    std::string spelling;
    CtxUserId userId;
    std::uint32_t nextWithId = kNone;  // behind the last one comes the first
    std::uint32_t number = 0;          // tells equal words apart
  };

  // Also counts free places, whose words have neither spelling nor user id.
  std::uint32_t size() const noexcept { return static_cast<std::uint32_t>(words_.size()); }
  // REQUIRES: word < size().
  const Word& operator[](std::uint32_t word) const noexcept { return words_[word]; }

  std::uint32_t Find(std::string_view spelling, const CtxUserId& userId) const {
    return Find(Key{spelling, userId, 0});
  }
  std::uint32_t FindOrAdd(std::string_view spelling, const CtxUserId& userId);

  // Calls `visit` with the words that have the user id until it returns true. Returns whether it
  // did. The next call begins with the word that was found, so that who asks again and again
  // doesn't pass all words each time that are no longer said.
  template <class Visit>
  bool VisitWithId(const CtxUserId& userId, const Visit& visit) {
    const auto last = lastWithId_.find(KeyOf(userId));
    if (last == lastWithId_.end()) return false;
    std::uint32_t before = last->second;
    do {
      const std::uint32_t word = words_[before].nextWithId;
      if (visit(word)) {
        last->second = before;
        return true;
      }
      before = word;
    } while (before != last->second);
    return false;
  }

  // The stored form, with user ids of 32 or 64 bits and a word of flags for the owner. `isSaid`
  // tells which words are left, by place.
  void Write(ByteWriter& out, bool hasLongIds, std::uint32_t flags,
             const std::vector<bool>& isSaid) const;
  // Returns the flags. `isFree` is asked whether a word that has nothing but its place leaves that
  // to a new one. DataError for what is damaged.
  std::uint32_t Read(std::span<const std::byte> section, bool hasLongIds,
                     const std::function<bool(std::uint32_t place)>& isFree);

 private:
  struct Key {
    std::string_view spelling;
    CtxUserId userId;
    std::uint32_t number;
  };
  struct Hash {
    using is_transparent = void;
    using is_avalanching = void;
    const std::vector<Word>* words;

    std::uint64_t operator()(const Key& key) const noexcept;
    std::uint64_t operator()(std::uint32_t word) const noexcept {
      return (*this)(KeyOf((*words)[word]));
    }
  };
  struct IsSame {
    using is_transparent = void;
    const std::vector<Word>* words;

    bool operator()(std::uint32_t a, std::uint32_t b) const noexcept {
      return a == b || (*this)(KeyOf((*words)[a]), b);
    }
    bool operator()(const Key& key, std::uint32_t word) const noexcept {
      const Word& other = (*words)[word];
      return other.userId == key.userId && other.spelling == key.spelling &&
             other.number == key.number;
    }
    bool operator()(std::uint32_t word, const Key& key) const noexcept {
      return (*this)(key, word);
    }
  };

  static std::uint64_t KeyOf(const CtxUserId& userId) noexcept {
    return std::uint64_t{userId.high} << 32 | userId.low;
  }
  static Key KeyOf(const Word& word) noexcept { return {word.spelling, word.userId, word.number}; }

  std::uint32_t Find(const Key& key) const;
  // False: there is such a word already, and this one isn't found.
  bool Add(std::uint32_t place, const Key& key);

  std::vector<Word> words_;
  std::vector<std::uint32_t> freePlaces_;  // the first one last
  boost::unordered_flat_set<std::uint32_t, Hash, IsSame> byKey_;
  // By user id, the word before that with which the next visit begins.
  boost::unordered_flat_map<std::uint64_t, std::uint32_t> lastWithId_;
};

}  // namespace tessal
