// How sure the candidates of a search for rows are.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "tessal/tablectx/search/fuzzy_search.h"

namespace tessal {

// What speech is between the words is decided by the best candidate, and holds for all.
class CandidateConfidence {
 public:
  struct Assessment {
    std::uint32_t conf = 0;            // from 0 to 10000; 0 without scores of silence and garbage
    std::uint32_t score = 0;           // of the utterance: the lower, the better
    std::uint32_t lmScore = 0;         // by how much other candidates are better, with the penalty
    std::uint32_t speechCoverage = 0;  // from 0 to 10000: how much of the speech rows explain
  };

  // `lastFrame`: behind it only words are speech. `search` must outlive this.
  CandidateConfidence(const FuzzySearch& search, std::uint32_t lastFrame, std::uint32_t scale);

  // REQUIRES: there is such a candidate.
  Assessment Assess(std::size_t candidate);

 private:
  struct Words {  // see ConfidenceSegments
    std::vector<std::uint32_t> starts, ends, scores;
    std::uint32_t nbrRowFrames = 0;  // that only words of rows cover
  };
  struct Comparison {
    std::uint32_t conf = 0;
    std::uint32_t gapFrames = 0;  // of speech that no word covers
    std::uint32_t score = 0;      // against silence
  };

  static Words CollectWords(const FuzzySearchCandidate& candidate);
  Comparison Compare(const Words& words);

  const FuzzySearch& search_;
  const std::uint32_t scale_;
  // Both reach to the last frame of any word.
  std::vector<std::uint32_t> silence_, garbage_;
  bool hasTotals_ = false;
  std::vector<std::uint32_t> flags_;
  std::vector<std::int32_t> perFrame_;
  std::uint32_t bestScore_ = 0;  // of the best candidate, against silence
};

}  // namespace tessal
