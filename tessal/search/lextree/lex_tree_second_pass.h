// After a search of a lexical tree: the small grammar of a second one, which hears words beside
// their neighbours, with pauses between them or without. Its words are nodes of the network, so the
// lexical tree can't be changed as long as the small grammar lives.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

class LexTreeSecondPassBuilder final : public ISecondPassBuilder {
 public:
  // REQUIRES: a LexTreeDP.
  Ref<ICtx> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                  std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
