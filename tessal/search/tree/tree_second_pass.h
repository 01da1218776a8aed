// After a search of a word list: the small grammar of a second one, which takes the neighbours of
// all phones into account and needs no pauses between words.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

class TreeSecondPassBuilder final : public ISecondPassBuilder {
 public:
  // The words and phrases in which the utterance may end; what has no pronunciations is left out.
  // REQUIRES: a TreeDP.
  Ref<ICtx> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                  std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
