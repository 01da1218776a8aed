// What the parts of a CompositeDecoder heard.
#pragma once

#include <span>

#include "tessal/result/n_best_result.h"
#include "tessal/search/fuzzy/composite_decoder.h"

namespace tessal {

// `countParam`, of the part's own context, says how many hypotheses there may be; without it, it is
// `nbrHypotheses`.
std::uint32_t CountFor(const CompositeDecoder::Part& part, ParamId countParam,
                       std::uint32_t nbrHypotheses);

// Labels are still those of the context that was searched. Null: nothing that makes a result. The
// data of the search stay.
Ref<IResult> BuildPartResult(const CompositeDecoder::Part& part, std::uint32_t nbrHypotheses,
                             std::uint32_t endOfSpeechFrame);

// All hypotheses, the best one first; of equal ones, those of the earlier result. One result alone
// is given back as it is; null for none. NotSupportedError when there is one that isn't of words.
Ref<IResult> MergeNBestResults(std::span<const Ref<IResult>> results, ICtx& context);

}  // namespace tessal
