// Which number of a text stands for which field of a record. Writer and reader of a record share
// its list, so what the one tells the other knows.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string_view>

#include "tessal/context/ctx_user_id.h"
#include "tessal/result/json/push_parser.h"
#include "tessal/result/json/tree.h"

namespace tessal {

template <class Record>
struct NumberField {
  std::string_view key;
  std::uint32_t Record::* field;
};

// In the order of the list.
template <class Record, std::size_t kSize>
void AddNumbers(JSONObject& object, const Record& record,
                const NumberField<Record> (&fields)[kSize]) {
  object.numbers.reserve(object.numbers.size() + kSize);
  for (const auto& [key, field] : fields) object.numbers.push_back({key, record.*field});
}

// False: no field has the key of the token. REQUIRES: its value is an integer.
template <class Record, std::size_t kSize>
bool SetNumber(Record& record, const NumberField<Record> (&fields)[kSize], const JSONToken& token) {
  const auto* const found = std::ranges::find(fields, token.key, &NumberField<Record>::key);
  if (found == std::end(fields)) return false;
  record.*found->field = token.integer;
  return true;
}

inline constexpr NumberField<CtxUserId> kUserIdNumbers[] = {{"_userID.hi32", &CtxUserId::high},
                                                            {"_userID.lo32", &CtxUserId::low}};

// Adds nothing for a record without one.
inline void AddUserId(JSONObject& object, const CtxUserId& userId) {
  if (userId != CtxUserId()) AddNumbers(object, userId, kUserIdNumbers);
}

}  // namespace tessal
