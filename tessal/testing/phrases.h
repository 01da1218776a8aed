// What a grammar recognises, as a set that can be compared.
#pragma once

#include <compare>
#include <cstdint>
#include <iosfwd>
#include <set>
#include <string>
#include <vector>

#include "tessal/context/ctx.h"

namespace tessal::testing {

// One way through the network of a grammar, told without state ids, labels or offsets: the same
// phrases come out before and after saving, and whether the grammar stands alone or in another one.
struct Phrase {
  std::vector<std::uint16_t> units;  // of the acoustic model, from the grammar's dictionary
  // Words as "text=high:low", with "-" for no text and without "=high:low" for no user id; tags,
  // slots and rules as "<name>".
  std::vector<std::string> words;
  std::int64_t weight = 0;

  friend auto operator<=>(const Phrase&, const Phrase&) = default;
  friend std::ostream& operator<<(std::ostream& to, const Phrase& phrase);
};

// All phrases up to `maxLength` arcs. It searches, so the context begins a new utterance. Optional
// pauses between words are left out, and places that wait to be filled can't be passed. Throws
// std::runtime_error when there are more than `maxPhrases`, and a DataError for a network whose
// units the dictionary doesn't have.
std::set<Phrase> PhrasesOf(ICtx& ctx, std::size_t maxLength = 1000,
                           std::size_t maxPhrases = 100000);

}  // namespace tessal::testing
