// Brings phonetic text into the form that rewrite rules expect: one token after the other, each
// followed by a space, and every stress mark directly before the vowel that carries the stress.
//
//     "'Stra:s@"   becomes   "S t r ' a: s @ "
#pragma once

#include <memory_resource>
#include <string>
#include <string_view>
#include <unordered_set>

#include "tessal/platform/memory.h"

namespace tessal {

class TranscriptionNormalizer {
 public:
  explicit TranscriptionNormalizer(MemoryResource* resource);

  // Makes `token` known. It must outlive this object.
  void AddToken(std::string_view token);

  // False when `text` has a character outside printable ASCII or can't be split into known tokens;
  // `out` is then of no use. A text without tokens becomes " ".
  bool Normalize(std::string_view text, std::pmr::string& out) const;

 private:
  // The longest known token at the start of `text`; empty when there is none.
  std::string_view NextToken(std::string_view text) const;

  std::pmr::unordered_set<std::string_view> tokens_;
  std::size_t longest_ = 0;
};

}  // namespace tessal
