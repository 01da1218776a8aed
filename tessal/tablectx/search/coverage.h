// How much of an utterance the words of a row explain.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "tessal/tablectx/search/heard_words.h"

namespace tessal {

// Every frame counts with the word that has most evidence for each frame there. No chain of the
// words is worth more: where its words overlap, each of them loses what it has in the common
// frames.
class Coverage {
 public:
  // Taken together, so that processors can compare several at once.
  static constexpr std::size_t kStep = 16;
  using Densities = std::array<std::int32_t, kStep>;

  // What some words explain together.
  struct Part {
    std::vector<Densities> best;  // for each frame behind a border
    std::int64_t evidence = 0;    // of all words
    std::int64_t ofParts = 0;     // of those that are parts of others
    std::uint32_t nbrWords = 0;
  };

  // For some of these words, which must stay as they are.
  explicit Coverage(const HeardWords& words);

  Part MakePart() const;
  // `cost`: what the word costs in every chain.
  void AddWord(const FuzzySearchItem& item, std::int32_t cost, Part& part) const;
  static void Join(const Part& other, Part& part);
  std::int64_t GetScore(const Part& part) const;

 private:
  static constexpr std::int64_t kUnit = 1024;  // of what a frame counts

  // Borders of words in ascending order. Between two of them, all frames have the same words.
  std::vector<std::uint32_t> borders_;
};

}  // namespace tessal
