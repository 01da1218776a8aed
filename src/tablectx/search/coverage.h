// How much of an utterance the words of a row explain.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tablectx/search/heard_words.h"

namespace tessal {

// Every frame counts with the word that has most evidence for each frame there. No chain of the
// words is worth more: where its words overlap, each of them loses what it has in the common
// frames.
class Coverage {
 public:
  // For some of these words, which must stay as they are.
  explicit Coverage(const HeardWords& words);

  void Clear() noexcept;
  void Add(const FuzzySearchItem& item);
  std::int64_t GetScore() const;

 private:
  static constexpr std::int64_t kUnit = 1024;  // of what a frame counts

  // Borders of words in ascending order. Between two of them, all frames have the same words.
  std::vector<std::uint32_t> borders_;
  std::vector<std::int64_t> best_;  // for each frame behind a border
  std::int64_t evidence_ = 0;       // of all words
  std::int64_t ofParts_ = 0;        // of those that are parts of others
  std::uint32_t nbrWords_ = 0;
};

}  // namespace tessal
