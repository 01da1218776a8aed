// What a search for rows works on, and what it finds.
//
// All of it lives until the data of the search is released. Evidence and scores of candidates: the
// higher, the better.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <tuple>

#include "tessal/context/ctx_user_id.h"

namespace tessal {

struct FirstPassEntry;  // tablectx/search/first_pass.h

enum class FuzzyWordKind : std::uint8_t {
  FUZZYWORD_NONE = 0,
  FUZZYWORD_ROW = 1,     // stands in a row
  FUZZYWORD_DOMAIN = 2,  // tells the domain of a row
  FUZZYWORD_TREE = 3,    // a word of a word list that isn't looked for in rows
  FUZZYWORD_HOST = 4,    // a word of the host grammar
  FUZZYWORD_RULE = 6,    // no word: a marker of the host grammar
  FUZZYWORD_PART = 7,    // a part of a value
  FUZZYWORD_VALUE = 8,   // words that fill a slot together
};

// A word that the first pass heard.
struct FuzzySearchWord {
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  std::uint32_t wordId = kNone;           // its text in the table; of a value, its number
  std::uint32_t firstPassWordId = kNone;  // in the context of the first pass
  std::int32_t evidence = 0;              // by how much it fits better than any speech does
  std::int32_t wordScore = 0;             // of the first pass: the lower, the better
  std::uint32_t startFrame = 0;
  std::uint32_t endFrame = 0;
  std::uint32_t duration = 0;
  CtxUserId userId{};
  std::uint32_t confidence = 0;
  std::string_view text{};  // only of words of the host grammar; without data: none
  const FirstPassEntry* firstPassEntry = nullptr;
};

// A word in a candidate, with the place where it stands.
struct FuzzySearchItem {
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  static constexpr std::uint8_t kUnknown = 15;  // both cellLength and position

  const FuzzySearchWord* word = nullptr;  // null for a marker
  std::uint32_t indexedWord = kNone;      // what stands in the table: the word, or one that has it
  // The word that names the field; of a domain, the whole key; of a marker, its label.
  std::uint32_t cellKey = kNone;
  FuzzyWordKind kind = FuzzyWordKind::FUZZYWORD_NONE;
  std::uint8_t offset = 0;  // of the word in `indexedWord`
  std::uint8_t cellLength = kUnknown;
  std::uint8_t position = kUnknown;
  std::uint32_t meaning = 0;  // equal for words that say the same of their rows; 0 of a marker
};

// How words stand in an utterance.
inline auto OrderOf(const FuzzySearchItem& item) {
  const FuzzySearchWord& word = *item.word;
  return std::tie(word.startFrame, word.endFrame, word.firstPassWordId, word.wordId, item.cellKey,
                  item.indexedWord);
}

// Rows that the words fit equally well.
struct FuzzySearchCandidate {
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  std::uint32_t representativeRow = kNone;  // the first one
  std::int32_t score = 0;
  std::int32_t penalty = 0;  // for gaps and disorder; `score` is without it already
  std::uint32_t domainValue = kNone;
  std::int32_t blockScore = 0;  // what the activation of the rows gave
  std::span<const FuzzySearchItem> items{};
  std::span<const std::uint32_t> rows{};  // ascending; empty: a sentence of the host grammar alone
};

}  // namespace tessal
