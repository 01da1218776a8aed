/*
 * Turns one pronunciation into the dictionary entries along a word's path. Units, and phones in
 * full context, go through MakeWordTranscription; other phones get their neighbours here, one by
 * one. Both ways end in the same sieve for entries without units.
 */
#include "tessal/treectx/words/word_path.h"

#include "tessal/context/word_transcription.h"

namespace tessal {

using ContextMode = WordTree::ContextMode;

std::vector<HMMDict::EntryId> MakeWordPath(const TranscriptionItem& item, ContextMode mode,
                                           const PhoneticTree& phones, HMMDict& dictionary) {
  const PhoneId pause = phones.pausePhone;
  std::vector<HMMDict::EntryId> path;
  if (item.type == TranscriptionType::Units || mode == ContextMode::Full) {
    path = MakeWordTranscription(item, pause, dictionary);
  } else {
    const PhoneId any = phones.anyPhone;
    path.reserve(item.phones.size());
    for (std::size_t i = 0; i < item.phones.size(); ++i) {
      const bool isFirst = i == 0;
      const bool isLast = i + 1 == item.phones.size();
      // In FirstRight mode the phones 5 6 7 ask for (pause, 5, 6), (any, 6, any) and (any, 7,
      // pause); a lone phone has the pause on both sides.
      const bool knowsNext = isFirst && !isLast && mode == ContextMode::FirstRight;
      const PhoneId right = isLast ? pause : knowsNext ? item.phones[i + 1] : any;
      const auto position =
          static_cast<PhonePosition>((isFirst ? kStartsWord : 0) | (isLast ? kEndsWord : 0));
      path.push_back(
          dictionary.GetContextUnitEntry(isFirst ? pause : any, item.phones[i], right, position));
    }
  }
  std::erase_if(path, [&](HMMDict::EntryId entry) { return dictionary[entry].units().empty(); });
  return path;
}

}  // namespace tessal
