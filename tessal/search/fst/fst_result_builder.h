// Reads sentences out of a finished search of an FST grammar.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

// Makes an NBestResult; when the context that the host knows asks for lattices, the result also
// carries a LatticeResult.
class FstResultBuilder final : public IResultBuilder {
 public:
  // `findsWords`: each sentence has a word that none before has there (FindLatticeWords), and none
  // is much worse than the best one.
  explicit FstResultBuilder(bool findsWords = false) noexcept : findsWords_(findsWords) {}

  // REQUIRES: an FSTDP. Null for no hypotheses.
  Ref<IResult> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                     std::uint32_t endOfSpeechFrame) override;

 private:
  const bool findsWords_;
};

}  // namespace tessal
