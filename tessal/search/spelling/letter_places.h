// Where the letters of a spelled word lie, as the best sentences of a first search tell it.
//
// They mostly agree, and where they don't, each opinion is a place worth a closer look. So all
// places are collected, those that nearly equal others are dropped until few are left, and what
// overlaps is taken for the same letter.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "tessal/search/lextree/lex_tree_decoder.h"
#include "tessal/search/spelling/two_ctx_context.h"

namespace tessal {

// `sentences`: the best one first; their first words, the silence at the beginning, are no letters.
// Letters last longer than `minFrames`.
LetterPlaces FindLetterPlaces(std::span<const LexTreeSentence> sentences, std::uint32_t minFrames);

}  // namespace tessal
