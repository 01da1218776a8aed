// How a component of the engine that holds an acoustic model shares it with a handle.
#pragma once

#include <cstddef>
#include <cstdint>

#include "tessal/distance/model/ac_mod.h"

namespace tessal {

inline constexpr std::uint32_t ACMOD_SHARE_MAGIC = 0xcafeceda;

// Passed to a create function in place of a path; read there and not kept. The handle takes a
// reference of its own.
struct AcModShareRecord {
  std::uint32_t magic = ACMOD_SHARE_MAGIC;
  std::uint32_t unused = 0;
  AcMod* model = nullptr;
};
static_assert(offsetof(AcModShareRecord, model) == 8);

}  // namespace tessal
