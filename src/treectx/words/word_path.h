// From the pronunciation of a word to its path in a word tree.
#pragma once

#include <vector>

#include "distance/lexicon/hmm_dict.h"
#include "distance/phones/transcription.h"
#include "treectx/words/word_tree.h"

namespace tessal {

// The entries of phones, with the pause between words at both ends and the neighbours that the mode
// gives them in between, or of pairs of units. Phones without units are never heard, and left out.
// Adds entries that are missing. REQUIRES: `item` is a result of TranscriptionExpansion.
std::vector<HMMDict::EntryId> MakeWordPath(const TranscriptionItem& item,
                                           WordTree::ContextMode mode, const PhoneticTree& phones,
                                           HMMDict& dictionary);

}  // namespace tessal
