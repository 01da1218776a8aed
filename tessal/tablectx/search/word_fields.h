// Which columns count as one when words are chained.
#pragma once

#include <cstdint>

#include "tessal/tablectx/search/first_pass.h"

namespace tessal {

// A grammar asks only which slot a word fills, and without one any order will do: in which of the
// columns the words stand is found out row by row, where cells are looked at. Otherwise each column
// counts by itself.
class WordFields {
 public:
  WordFields(const FuzzyFirstPass& firstPass, bool readsCells)
      : firstPass_(firstPass), readsCells_(readsCells) {}

  // The same for columns that are one. `keyWord` names a column.
  std::uint32_t Find(std::uint32_t keyWord) const noexcept {
    return readsCells_ ? firstPass_.FindColumnSlot(keyWord) : keyWord;
  }

 private:
  const FuzzyFirstPass& firstPass_;
  const bool readsCells_;
};

}  // namespace tessal
