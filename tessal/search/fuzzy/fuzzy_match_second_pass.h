// From the words that were heard to the search for rows: hands them to the table, which is then
// searched in the second pass.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

class FuzzyMatchGuestSecondPassBuilder final : public ISecondPassBuilder {
 public:
  // Null when no words were heard. REQUIRES: a FuzzyMatchGuestDP.
  Ref<ICtx> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                  std::uint32_t endOfSpeechFrame) override;
};

// The table gets what the grammar heard, too.
class FuzzyMatchHostSecondPassBuilder final : public ISecondPassBuilder {
 public:
  // Null when the table heard nothing. REQUIRES: a FuzzyMatchHostDP.
  Ref<ICtx> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                  std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
