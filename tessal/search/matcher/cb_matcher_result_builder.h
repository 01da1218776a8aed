// Reads the first search of a grammar with a matcher, where there is no second one.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

class CbMatcherResultBuilder final : public IResultBuilder {
 public:
  // REQUIRES: a CbMatcherDP.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                     std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
