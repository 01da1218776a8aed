// Grammars of a single sentence, to find out when each part of it was said.
#pragma once

#include "tessal/result/hypothesis.h"
#include "tessal/search/wordpair/word_pair_context.h"

namespace tessal {

// The words of a hypothesis, as they were said, with pauses where it has gaps and one at the end.
// Words whose states aren't known are left out. The search gives an ITagResult. ArgError for states
// that the model doesn't have.
Ref<WordPairContext> MakeAlignmentContext(Ref<AcMod> model, const NBestHypothesis& hypothesis);

}  // namespace tessal
