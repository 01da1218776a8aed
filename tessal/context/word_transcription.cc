/*
 * Turns a pronunciation into dictionary entry ids, either by cutting a row of units into pairs or
 * by giving each phone its two neighbours and its place in the word.
 */
#include "tessal/context/word_transcription.h"

#include <algorithm>

#include "tessal/distance/phones/phonetic_tree.h"

namespace tessal {

std::vector<HMMDict::EntryId> MakeWordTranscription(const TranscriptionItem& item,
                                                    PhoneId neighbour, HMMDict& dictionary) {
  const std::span<const PhoneId> values = item.phones;
  std::vector<HMMDict::EntryId> entries;
  entries.reserve(values.size());
  if (item.type == TranscriptionType::Units) {
    // Five units give pairs at 0 and 2 and a single unit at 4, where the length is min(2, 5 - 4) =
    // 1.
    for (std::size_t i = 0; i < values.size(); i += 2) {
      const std::size_t length = std::min<std::size_t>(2, values.size() - i);
      entries.push_back(dictionary.AddUnitSequence(values.subspan(i, length)));
    }
    return entries;
  }
  for (std::size_t i = 0; i < values.size(); ++i) {
    const bool isFirst = i == 0;
    const bool isLast = i + 1 == values.size();
    // The only phone of a word is first and last at once: it carries both flags and has
    // `neighbour` on either side.
    const auto position =
        static_cast<PhonePosition>((isFirst ? kStartsWord : 0) | (isLast ? kEndsWord : 0));
    entries.push_back(dictionary.GetContextUnitEntry(isFirst ? neighbour : values[i - 1], values[i],
                                                     isLast ? neighbour : values[i + 1], position));
  }
  return entries;
}

}  // namespace tessal
