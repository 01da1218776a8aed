// The words that the first search of a table, or of a grammar with a table in its slots, heard: a
// result by itself where no second search is wanted.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

class FuzzyMatchResultBuilder final : public IResultBuilder {
 public:
  // REQUIRES: a CompositeDecoder.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                     std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
