// The best way through a search network, found slowly and exactly.
#pragma once

#include <cstdint>
#include <limits>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/fst/flat.h"
#include "tessal/testing/matrix_scores.h"

namespace tessal::testing {

struct ReferenceWord {
  fst::Label label;
  std::uint32_t begin = kNoFrame, end = kNoFrame;  // boundaries between frames; kNoFrame: any
  friend bool operator==(const ReferenceWord&, const ReferenceWord&) = default;
};

// What costs so much can't be said. Ways may cost less than nothing.
inline constexpr std::int64_t kNoWay = std::numeric_limits<std::int64_t>::max() / 4;

struct ReferencePath {
  std::int64_t cost = kNoWay;
  std::vector<ReferenceWord> words;
};

// Looks at every arc in every stretch of frames. States can be left after each `framesPerStep`
// frames only.
ReferencePath FindBestPath(fst::FST& network, const HMMDict& dictionary,
                           const MatrixScores::Matrix& scores, std::uint32_t framesPerStep = 1);

// What the sentence costs at least when it must say exactly these words, at these times.
std::int64_t FindCostOf(fst::FST& network, const HMMDict& dictionary,
                        const MatrixScores::Matrix& scores, const std::vector<ReferenceWord>& words,
                        std::uint32_t framesPerStep = 1);

}  // namespace tessal::testing
