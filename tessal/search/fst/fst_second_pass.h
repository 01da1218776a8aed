// After a quick first search: the small grammar of a second one, which takes all neighbours of its
// phones into account.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

class FstSecondPassBuilder final : public ISecondPassBuilder {
 public:
  // The sentences that the first search found best, as many as its context says. REQUIRES: an
  // FSTDP.
  Ref<ICtx> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                  std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
