// From the pronunciation of a word to the entries of a grammar's HMM dictionary.
#pragma once

#include <cstdint>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/phones/transcription.h"

namespace tessal {

// The entries of a pronunciation that TranscriptionExpansion has given: phones in their context,
// with `neighbour` before the first and behind the last one, or pairs of units. Adds entries that
// are missing.
std::vector<HMMDict::EntryId> MakeWordTranscription(const TranscriptionItem& item,
                                                    PhoneId neighbour, HMMDict& dictionary);

}  // namespace tessal
