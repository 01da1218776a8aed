#include "treectx/words/word_pronunciations.h"

#include <algorithm>

#include "platform/error.h"

namespace tessal {

std::pair<std::uint32_t, std::uint32_t> WordPronunciations::GetRange(std::uint32_t word) const {
  if (word >= GetNbrWords()) return {0, 0};
  return {wordEnds_[word], wordEnds_[word + 1]};
}

TranscriptionType WordPronunciations::Fetch(std::uint32_t pronunciation,
                                            std::vector<std::uint16_t>& symbols) const {
  const auto begin = symbols_.begin() + ends_[pronunciation];
  symbols.assign(begin + 1, symbols_.begin() + ends_[pronunciation + 1]);
  return static_cast<TranscriptionType>(*begin);
}

void WordPronunciations::AddWord(std::span<const TranscriptionItem> items) {
  const std::uint32_t nbrWords = GetNbrWords();
  try {
    wordEnds_.push_back(wordEnds_.back());
    for (const TranscriptionItem& item : items) {
      if (symbols_.size() + item.phones.size() >= 0xFFFFFFFF) {
        throw LimitError("Too many pronunciations");
      }
      symbols_.push_back(static_cast<std::uint16_t>(item.type));
      symbols_.insert(symbols_.end(), item.phones.begin(), item.phones.end());
      ends_.push_back(static_cast<std::uint32_t>(symbols_.size()));
      ++wordEnds_.back();
    }
  } catch (...) {
    Truncate(nbrWords);
    throw;
  }
}

void WordPronunciations::Truncate(std::uint32_t nbrWords) noexcept {
  if (nbrWords < GetNbrWords()) wordEnds_.resize(nbrWords + 1U);
  ends_.resize(wordEnds_.back() + 1U);
  symbols_.resize(ends_.back());
}

}  // namespace tessal
