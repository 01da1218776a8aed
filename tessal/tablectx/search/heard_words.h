// From the results of first passes to the words with which rows are searched.
#pragma once

#include <cstdint>
#include <map>
#include <memory_resource>
#include <string_view>
#include <tuple>
#include <vector>

#include "tessal/tablectx/fuzzy_search_ctx.h"
#include "tessal/tablectx/search/first_pass.h"
#include "tessal/tablectx/search/fuzzy_records.h"

namespace tessal {

// `firstPassWordId` of words that were made from a value.
inline constexpr std::uint32_t kValueWord = 0xFFFFFFFE;

// Of any word.
inline constexpr std::uint32_t kMaxFrame = 0x7FFFFFFF;

// Several words that fill a slot together, as a tag encloses them.
struct ValueSequence {
  std::uint32_t slot = 0;
  std::vector<std::uint32_t> parts;  // indexes into HeardWords::parts
  friend bool operator==(const ValueSequence&, const ValueSequence&) = default;
};

// The words of an utterance: first add the results, then score the words. Frames of words of a
// grammar are counted from 1, and the last one belongs to the word; a word of a word list ends
// before its last frame.
class HeardWords {
 public:
  explicit HeardWords(std::pmr::memory_resource* arena);

  // The entry must stay where it is as long as the words. A word that was heard before with the
  // same frames and score isn't taken again; a hypothesis that fits worse than any speech gives no
  // words.
  void AddFirstPassResult(const FirstPassEntry& entry, IFuzzySearchCtx& table,
                          std::int32_t frameBonus);
  // Says how well the words fit, joins values to words, and drops words of the table that fit worse
  // than any speech. From here on, words stay where they are.
  void ScoreWords(std::int32_t frameBonus);

  std::pmr::vector<FuzzySearchWord> rowWords;    // to be looked for in rows
  std::pmr::vector<FuzzySearchWord> extraWords;  // that every candidate has
  std::pmr::vector<FuzzySearchWord> parts;       // of values
  std::pmr::vector<ValueSequence> values;

  // From the first to the last frame of all words.
  std::uint32_t earliestStart = kMaxFrame;
  std::uint32_t latestEnd = 0;
  // Of the longest list of any-speech totals: how many there are, and the last one.
  std::uint32_t frameCount = 0;
  std::uint32_t totalAnySpeech = 0;
  std::uint32_t largestEndFrame = 0;
  std::uint32_t largestOwnEndFrame = 0;  // of results of the table's own first pass
  const FirstPassEntry* lastEntry = nullptr;

 private:
  // What makes a word the same as another one.
  using Key = std::tuple<FuzzyWordKind, std::uint32_t, std::int32_t, std::uint32_t, std::uint32_t,
                         std::uint32_t, std::uint32_t, std::uint32_t>;
  class Hypothesis;

  std::pmr::vector<FuzzySearchWord>& ListOf(FuzzyWordKind kind) noexcept;
  void JoinValues();

  std::pmr::map<Key, std::uint32_t> known_;  // the index in its list
};

}  // namespace tessal
