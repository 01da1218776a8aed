// Tests draw from constant seeds, so that a failure comes again.
#pragma once

#include <cstdint>
#include <cstdlib>

namespace tessal::testing {

// `seed`, moved by the number in the environment variable TESSAL_SEED if there is one. Every
// generator of a test begins with such a seed: a test has to hold for any.
inline std::uint32_t Seed(std::uint32_t seed) {
  static const std::uint32_t moved = [] {
    const char* const number = std::getenv("TESSAL_SEED");
    return number ? static_cast<std::uint32_t>(std::strtoul(number, nullptr, 10)) : 0u;
  }();
  return seed + moved * 0x9E3779B1u;
}

}  // namespace tessal::testing
