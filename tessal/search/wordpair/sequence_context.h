// Grammars of the few word sequences that a first search has found, for a second one.
//
// Words are now heard as they sound beside each other, and with pauses between them or without.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/search/wordpair/word_pair_context.h"
#include "tessal/treectx/words/tree_ctx.h"

namespace tessal {

struct WordSequences {
  std::vector<std::vector<std::uint32_t>> sequences;  // the best one first
  // Words that stand before and behind each sequence. Equal ones: a pause does.
  std::uint32_t startWord = 0;
  std::uint32_t endWord = 0;
};

// Of the first `maxNBest` sequences. `parent` is the context of the first search. Sequences with
// words that have no pronunciations don't count; null when there are no others.
Ref<WordPairContext> MakeSequenceContext(Ref<ICtx> parent, const IWordPronunciations& words,
                                         const WordSequences& found, std::uint32_t maxNBest);

}  // namespace tessal
