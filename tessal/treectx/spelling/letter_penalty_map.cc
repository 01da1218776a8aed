/*
 * Pairs the letters of a UTF-8 text with penalties by position and keeps them in a sorted map,
 * from which a search falls back to the caller's value.
 */
#include "tessal/treectx/spelling/letter_penalty_map.h"

#include "tessal/platform/error.h"
#include "tessal/treectx/spelling/spell_alphabet.h"

namespace tessal {

LetterPenaltyMap::LetterPenaltyMap(std::string_view letters,
                                   std::span<const std::uint32_t> penalties) {
  const std::string_view text = letters;
  for (const std::uint32_t penalty : penalties) {
    if (letters.empty()) throw ArgError("penalties : There are more than letters");
    // `letters` shrinks with each letter taken, so this is its byte offset in the whole text.
    const std::size_t offset = text.size() - letters.size();
    penalties_[TakeLetter(letters, "letters in penalty map", offset)] = penalty;
  }
}

std::uint32_t LetterPenaltyMap::Find(char32_t letter, std::uint32_t otherwise) const noexcept {
  const auto found = penalties_.find(letter);
  return found != penalties_.end() ? found->second : otherwise;
}

}  // namespace tessal
