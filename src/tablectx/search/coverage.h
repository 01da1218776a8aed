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

  void Add(const FuzzySearchItem& item);
  // What was added so far is in every row.
  void Keep() { kept_ = sum_; }
  // Only that is left.
  void Clear() { sum_ = kept_; }
  std::int64_t GetScore() const;

 private:
  static constexpr std::int64_t kUnit = 1024;  // of what a frame counts

  struct Sum {
    std::vector<std::int64_t> best;  // for each frame behind a border
    std::int64_t evidence = 0;       // of all words
    std::int64_t ofParts = 0;        // of those that are parts of others
    std::uint32_t nbrWords = 0;
  };

  // Borders of words in ascending order. Between two of them, all frames have the same words.
  std::vector<std::uint32_t> borders_;
  Sum sum_, kept_;
};

}  // namespace tessal
