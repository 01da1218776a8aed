// The number by which a host knows a word or a tag.
#pragma once

#include <cstdint>

namespace tessal {

// All ones: none.
struct CtxUserId {
  std::uint32_t high = 0xFFFFFFFF;
  std::uint32_t low = 0xFFFFFFFF;

  friend bool operator==(const CtxUserId&, const CtxUserId&) = default;
};

}  // namespace tessal
