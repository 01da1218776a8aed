// The first search of tables: it hears the words with which rows are found later.
#pragma once

#include "search/fuzzy/composite_decoder.h"

namespace tessal {

// Searches the context inside a table.
class FuzzyMatchGuestDP final : public CompositeDecoder {
 public:
  // DataError when the table has none.
  explicit FuzzyMatchGuestDP(const DecoderSetup& setup);
};

}  // namespace tessal
