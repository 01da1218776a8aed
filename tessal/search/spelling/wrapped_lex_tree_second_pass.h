// After a first search of letters: the plan of the second one, which decides each of them.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

class WrappedLexTreeSecondPassBuilder final : public ISecondPassBuilder {
 public:
  // REQUIRES: a WrappedLexTreeDP.
  Ref<ICtx> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                  std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
