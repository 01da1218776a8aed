// Reads words out of a finished search of a word list.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

// Makes an NBestResult with one entry of the list in each hypothesis.
class TreeResultBuilder final : public IResultBuilder {
 public:
  // REQUIRES: a TreeDP.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                     std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
