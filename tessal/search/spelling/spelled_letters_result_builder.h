// Tells which letters were spelled.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

// Makes a SpelledLettersResult with all letters for each one that was said, or an NBestResult with
// the letters that fit best, as the context wants it.
class SpelledLettersResultBuilder final : public IResultBuilder {
 public:
  // Without letters the result is empty. REQUIRES: a SegmentScoreDP.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                     std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
