#include "search/matcher/cb_matcher_result_builder.h"

#include "search/fst/fst_result_builder.h"
#include "search/matcher/cb_matcher_decoder.h"

namespace tessal {

Ref<IResult> CbMatcherResultBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                           std::uint32_t endOfSpeechFrame) {
  return FstResultBuilder().Build(dynamic_cast<CbMatcherDP&>(decoder).fst(), nbrHypotheses,
                                  endOfSpeechFrame);
}

}  // namespace tessal
