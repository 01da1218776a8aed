/*
 * Keeps the followers found by a walk in one long list, with a map from each question to its part
 * of the list.
 */
#include "tessal/search/lextree/known_followers.h"

namespace tessal {

std::span<const KnownFollowers::WordId> KnownFollowers::Fetch(WordId before, WordEndId wordEnd) {
  const std::uint64_t question = std::uint64_t{before} << 32 | wordEnd;
  const auto known = answers_.find(question);
  if (known != answers_.end()) {
    return std::span(words_).subspan(known->second.firstWord, known->second.nbrWords);
  }
  // Forgetting comes before the walk, so the newest answer is kept even if it exceeds the limit.
  if (answers_.size() + words_.size() >= kMostRemembered) {
    answers_.clear();
    words_.clear();
  }
  const std::size_t firstWord = words_.size();
  walk_.FetchFollowers(before, wordEnd, words_);
  // Taken after the walk, which may move words_.
  const std::span<const WordId> words = std::span(words_).subspan(firstWord);
  answers_.emplace(question, Answer{static_cast<std::uint32_t>(firstWord),
                                    static_cast<std::uint32_t>(words.size())});
  return words;
}

}  // namespace tessal
