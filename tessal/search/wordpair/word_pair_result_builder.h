// Reads sentences out of a finished search of word pairs.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

// Makes an NBestResult; where the search recorded units, the result also carries a TagResult.
class WordPairResultBuilder final : public IResultBuilder {
 public:
  // REQUIRES: a WordPairDP.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                     std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
