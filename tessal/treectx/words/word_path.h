// From the pronunciation of a word to its path in a word tree.
#pragma once

#include <cstddef>
#include <vector>

#include "tessal/distance/lexicon/hmm_dict.h"
#include "tessal/distance/phones/transcription.h"
#include "tessal/treectx/words/word_tree.h"

namespace tessal {

using WordPath = std::vector<HMMDict::EntryId>;

// The entries of phones, with the pause between words at both ends and the neighbours that the mode
// gives them in between, or of pairs of units. Phones without units are never heard, and left out.
// Adds entries that are missing. REQUIRES: `item` is a result of TranscriptionExpansion.
WordPath MakeWordPath(const TranscriptionItem& item, WordTree::ContextMode mode,
                      const PhoneticTree& phones, HMMDict& dictionary);

// Calls `visit` with every way to say the words: a pronunciation of each, with a pause between.
template <class Visit>
void ForEachWay(const std::vector<std::vector<WordPath>>& words, HMMDict::EntryId pause,
                const Visit& visit) {
  std::vector<std::size_t> choice(words.size());
  WordPath way;
  for (std::size_t turned = 1; turned != 0;) {
    way.clear();
    for (std::size_t i = 0; i < words.size(); ++i) {
      if (i != 0) way.push_back(pause);
      const WordPath& path = words[i][choice[i]];
      way.insert(way.end(), path.begin(), path.end());
    }
    visit(way);
    turned = words.size();
    while (turned != 0 && ++choice[turned - 1] == words[turned - 1].size()) choice[--turned] = 0;
  }
}

}  // namespace tessal
