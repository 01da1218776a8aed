// How much of an utterance the words of a row explain.
#pragma once

#include <cstdint>
#include <vector>

#include "tablectx/search/fuzzy_records.h"

namespace tessal {

// Every frame counts with the word that has most evidence for each frame there. It is a quick guess
// at what the best chain of the words will be worth.
class Coverage {
 public:
  // The frames from `start` to `end`.
  Coverage(std::uint32_t start, std::uint32_t end) noexcept
      : start_(start), span_(end - start + 1) {}

  void Clear() noexcept { words_.clear(); }
  void Add(const FuzzySearchItem& item);
  // A single word counts whole. Of more words in more than 2047 frames nothing counts.
  std::int64_t GetScore();

 private:
  struct Word {
    std::int64_t density;      // evidence for each frame, times the number of all frames
    std::uint32_t first, end;  // frames from start_, without `end`
  };

  std::uint32_t start_;
  std::uint32_t span_;
  std::int64_t onlyEvidence_ = 0;  // of the word that was added last
  std::vector<Word> words_;
};

}  // namespace tessal
