// Which number of a text goes into which field of a record.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>

#include "result/json/push_parser.h"

namespace tessal {

template <class Record>
struct NumberField {
  std::string_view key;
  std::uint32_t Record::*field;
};

// False: no field has the key of the token. REQUIRES: its value is an integer.
template <class Record, std::size_t kSize>
bool SetNumber(Record& record, const NumberField<Record> (&fields)[kSize], const JSONToken& token) {
  const auto* const found = std::ranges::find(fields, token.key, &NumberField<Record>::key);
  if (found == std::end(fields)) return false;
  record.*found->field = token.integer;
  return true;
}

}  // namespace tessal
