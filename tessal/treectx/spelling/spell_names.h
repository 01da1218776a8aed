// A sorted list of names that is a tree at the same time.
//
// Each name is kept as what it doesn't share with the one before it: "ab", "abcd", "ace" are
//
//     depth  label  skip
//       0    ab      3     where the next name begins that shares less or as much
//       2    cd      2
//       1    ce      3
//      -1                  behind the last one
//
// All names that begin like one follow it, up to its `skip`, so a branch is left with one step.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <tuple>
#include <vector>

#include "tessal/context/ctx_user_id.h"
#include "tessal/treectx/spelling/spell_alphabet.h"

namespace tessal {

struct SpellRecord {
  std::int16_t depth = -1;   // letters shared with the name before it
  std::uint16_t length = 0;  // of the label; 0: the same name with another id
  std::uint32_t skip = 0;    // the next record whose depth is this one's at most
  std::uint32_t label = 0;   // where it begins among the letters
  CtxUserId id;

  int end() const noexcept { return depth + length; }
};

class NameOrder;

class SpellNames {
 public:
  static constexpr std::size_t kMaxLength = 254;

  struct Name {
    LetterString letters;
    CtxUserId id;
  };
  // Some letters of a record's name. Of names that share them it is the first that has them all.
  struct Place {
    std::uint32_t record = 0;
    std::uint32_t nbrLetters = 0;
  };

  SpellNames() : records_(1) {}

  // The next one. The same name with the same id isn't added twice.
  // REQUIRES: at most kMaxLength letters.
  void Append(std::span<const LetterNumber> letters, CtxUserId id);
  // Must follow the last Append.
  void Link() noexcept;
  // A single one among those that are linked, where it belongs.
  void Insert(const Name& name, const NameOrder& order);

  std::uint32_t size() const noexcept { return static_cast<std::uint32_t>(records_.size() - 1); }
  // Also of the record behind the last one.
  const SpellRecord& operator[](std::uint32_t n) const noexcept { return records_[n]; }
  // The letter at a place of the record's name. REQUIRES: depth <= at < end.
  LetterNumber GetLetter(const SpellRecord& record, int at) const noexcept {
    return letters_[record.label + static_cast<std::uint32_t>(at - record.depth)];
  }
  std::span<const LetterNumber> GetLabel(const SpellRecord& record) const noexcept {
    return {letters_.data() + record.label, record.length};
  }
  std::uint32_t GetMaxLength() const noexcept { return maxLength_; }

  // The first record behind `record` that shares fewer than `depth` letters with the names before.
  std::uint32_t EndOfBranch(std::uint32_t record, int depth) const noexcept {
    std::uint32_t next = record + 1;
    while (records_[next].depth >= depth) next = records_[next].skip;
    return next;
  }

  // Where names begin with these letters. Nothing: no name does.
  std::optional<Place> Find(std::span<const LetterNumber> letters) const noexcept;
  // The first letters of a record's name. REQUIRES: it has as many.
  LetterString FetchLetters(Place place) const;
  // All of them, in order.
  template <class Visit>  // (std::span<const LetterNumber> letters, CtxUserId id)
  void ForEach(const Visit& visit) const {
    LetterString name;
    for (std::uint32_t i = 0; i < size(); ++i) {
      const std::span<const LetterNumber> label = GetLabel(records_[i]);
      name.resize(static_cast<std::size_t>(records_[i].depth));
      name.insert(name.end(), label.begin(), label.end());
      visit(std::span<const LetterNumber>(name), records_[i].id);
    }
  }

 private:
  struct Gap {
    std::uint32_t next;  // the record behind it
    int sharedBefore;    // letters shared with the name before it
    int sharedBehind;    // and with the one behind it
    bool isTaken;        // by the same name with the same id
  };
  Gap FindGap(const Name& name, const NameOrder& order) const noexcept;

  std::vector<SpellRecord> records_;  // and one behind the last one
  LetterString letters_;
  LetterString last_;  // the name that was appended last
  std::uint32_t maxLength_ = 0;
};

// By their letters in UTF-16, then by id. Those without id are last.
class NameOrder {
 public:
  explicit NameOrder(const SpellAlphabet& alphabet) {
    for (std::size_t i = 0; i < alphabet.size(); ++i) {
      ranks_[i] = alphabet.OrderOf(static_cast<LetterNumber>(i));
    }
  }
  bool operator()(LetterNumber a, LetterNumber b) const noexcept { return ranks_[a] < ranks_[b]; }
  // When one has all letters of the other.
  bool operator()(std::size_t aLength, CtxUserId aId, std::size_t bLength,
                  CtxUserId bId) const noexcept {
    return std::tuple(aLength, aId.high, aId.low) < std::tuple(bLength, bId.high, bId.low);
  }
  bool operator()(std::span<const LetterNumber> a, CtxUserId aId, std::span<const LetterNumber> b,
                  CtxUserId bId) const noexcept {
    const auto [atA, atB] = std::ranges::mismatch(a, b);
    return atA != a.end() && atB != b.end() ? (*this)(*atA, *atB)
                                            : (*this)(a.size(), aId, b.size(), bId);
  }
  bool operator()(const SpellNames::Name& a, const SpellNames::Name& b) const noexcept {
    return (*this)(a.letters, a.id, b.letters, b.id);
  }

 private:
  std::array<std::uint32_t, SpellAlphabet::kMaxUnits> ranks_{};
};

}  // namespace tessal
