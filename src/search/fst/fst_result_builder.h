// Reads sentences out of a finished search of an FST grammar.
#pragma once

#include "search/decoder.h"

namespace tessal {

// Makes an NBestResult; when the context that the host knows asks for lattices, the result also
// carries a LatticeResult.
class FstResultBuilder final : public IResultBuilder {
 public:
  // REQUIRES: an FSTDP. Null for no hypotheses.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                     std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
