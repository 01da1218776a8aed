#include "treectx/words/word_tree.h"

#include <algorithm>

namespace tessal {

void WordTree::FetchWords(std::uint32_t value, std::vector<std::uint32_t>& words) const {
  if (!IsPhrase(value)) {
    words.push_back(value);
    return;
  }
  const auto begin = static_cast<std::ptrdiff_t>(words.size());
  for (std::uint32_t pair = value & ~kPhraseBit; pair != kNoPair; pair = pairs_[pair].previous) {
    words.push_back(pairs_[pair].word);
  }
  std::reverse(words.begin() + begin, words.end());
}

}  // namespace tessal
