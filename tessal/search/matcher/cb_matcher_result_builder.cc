/*
 * Picks which search of a CbMatcherDP becomes the result and leaves the building to the builder of
 * that kind.
 */
#include "tessal/search/matcher/cb_matcher_result_builder.h"

#include "tessal/search/fst/fst_result_builder.h"
#include "tessal/search/matcher/cb_matcher_decoder.h"
#include "tessal/search/spelling/spelled_letters_result_builder.h"

namespace tessal {

Ref<IResult> CbMatcherResultBuilder::Build(IDecoder& decoder, std::uint32_t nbrHypotheses,
                                           std::uint32_t endOfSpeechFrame) {
  auto& search = dynamic_cast<CbMatcherDP&>(decoder);
  // Asking for letters isn't enough: if no matcher has them, the words are given.
  if (search.GivesSpelledLetters() && search.letters() != nullptr) {
    return SpelledLettersResultBuilder().Build(*search.letters(), nbrHypotheses, endOfSpeechFrame);
  }
  return FstResultBuilder().Build(search.fst(), nbrHypotheses, endOfSpeechFrame);
}

}  // namespace tessal
