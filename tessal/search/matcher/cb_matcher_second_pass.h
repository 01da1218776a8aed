// After a first search: the grammar of a second one, with the answers of a host.
#pragma once

#include "tessal/search/decoder.h"

namespace tessal {

// The grammar has the sentences that the first search found best. Where one of them went through a
// slot, everything can be said that the slot's guest has: a matcher asks its host. When a host
// gives no answer, nothing can be heard.
//
// The first result stays with the grammar that was searched, for its matchers.
class CbMatcherSecondPassBuilder final : public ISecondPassBuilder {
 public:
  // REQUIRES: a CbMatcherDP. What hosts do wrong comes through as a CallbackError.
  Ref<ICtx> Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                  std::uint32_t endOfSpeechFrame) override;
};

}  // namespace tessal
