/*
 * Numbers words from 0 in the order in which they first come; the list by number points at the
 * keys of the map, which stay in place as it grows.
 */
#include "tessal/search/matcher/match_words.h"

#include "tessal/platform/error.h"

namespace tessal {

std::uint32_t MatchWords::FindOrAdd(MatchWord word) {
  if (const auto found = numbers_.find(word); found != numbers_.end()) return found->second;
  if (words_.size() >= kCapacity) throw LimitError("Too many words in the matches of a host");
  const auto number = static_cast<std::uint32_t>(words_.size());
  // The slot comes first: if the list can't grow, the map holds no word without one.
  words_.push_back(nullptr);
  try {
    words_.back() = &numbers_.emplace(std::move(word), number).first->first;
  } catch (...) {
    words_.pop_back();
    throw;
  }
  return number;
}

}  // namespace tessal
