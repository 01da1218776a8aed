// Types of results. A context names the one that it wants (ZR_CTX_PRIVPARAM_RESULTTYPE).
#pragma once

#include <cstdint>

#include "tessal/platform/param_db.h"

namespace tessal {

enum class ResultType : std::uint32_t {
  NBest = 0x13d9d4ae,
  Tag = 0x150ae3f9,
  Lattice = 0x7725b90a,
  SpelledLetters = 0x195e7ba7,
  UserWord = 0x29a4b9b9,
  FMSem = 0x74eeddf5,
};

// Whether a context may ask for it.
constexpr bool IsResultType(ParamValue value) {
  const auto type = static_cast<ResultType>(value);
  return type == ResultType::NBest || type == ResultType::Tag || type == ResultType::FMSem ||
         type == ResultType::SpelledLetters || type == ResultType::Lattice ||
         type == ResultType::UserWord;
}

}  // namespace tessal
